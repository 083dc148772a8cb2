// Neighbours that may be absent: live controls, the data-presentation engine, mail, extensions, the compiler. Each is a
// table of functions that its library fills in when it is loaded; a null entry gives the documented "absent" answer.
#pragma once
#include <cstdint>
#include <string>

#include "runtime/h/value.h"

namespace kx {

struct CompilerEntries;  // runtime/h/compile.h

struct Hooks {
  // Called after a script has set a field of a built-in class that notifies.
  int32_t (*field_update)(ObThis*, OB_OBJECT_BASE*, uint32_t field, uint32_t item) = nullptr;
  const CompilerEntries* compiler = nullptr;
  // What an oleobject's component calls its value, if that is a text.
  std::u16string (*component_text)(ObThis*, OB_OBJECT_BASE*) = nullptr;
};

extern Hooks hooks;

}  // namespace kx

// What libraries that may be absent do for the runtime. Each fills in its functions when it is loaded; while one is
// null, the runtime answers as it does without that library.
#pragma once
#include <cstdint>
#include <string>

#include "runtime/h/value.h"

namespace kx {

struct CompilerEntries;  // runtime/h/compile.h

struct Hooks {
  // Called after a script has set a field of a built-in class, if windows or others want to know of that field. `item`:
  // which item of it, from 0, if the field is an array.
  int32_t (*field_update)(ObThis*, OB_OBJECT_BASE*, uint32_t field, uint32_t item) = nullptr;
  const CompilerEntries* compiler = nullptr;
  // What the component behind an `oleobject` gives as its own value, if that is a text.
  std::u16string (*component_text)(ObThis*, OB_OBJECT_BASE*) = nullptr;
};

extern Hooks hooks;

}  // namespace kx

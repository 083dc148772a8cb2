// Functions of libraries that may be absent. Each library sets its functions here when it is loaded. While a function
// is null, the runtime does without that library.
#pragma once
#include <cstdint>
#include <string>

#include "runtime/model/value.h"

namespace kx {

struct CompilerEntries;  // runtime/model/compile.h

struct Hooks {
  // Called after a script has set a field of a built-in class, if windows or other features want to know of that field.
  // `item`: the number of the item that was set, from 0, if the field is an array.
  int32_t (*field_update)(ObThis*, OB_OBJECT_BASE*, uint32_t field, uint32_t item) = nullptr;
  const CompilerEntries* compiler = nullptr;
  // What the component behind an `oleobject` gives as its own value, if that is a text.
  std::u16string (*component_text)(ObThis*, OB_OBJECT_BASE*) = nullptr;
};

extern Hooks hooks;

}  // namespace kx

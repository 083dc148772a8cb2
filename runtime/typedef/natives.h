// Tables of natives, which are the functions in C++ behind built-in classes. The build writes one for the runtime and
// one for each feature.
#pragma once
#include <span>

#include "runtime/model/native.h"

namespace kx {

struct Native {
  const char* name;
  NativeFunction function;
  QuickNative quick = nullptr;  // a second form, for natives that loops call all the time; see runtime/model/native.h
};

// Sorted by name. A feature's library exports `void kx_natives(NativeTable&)`.
using NativeTable = std::span<const Native>;

}  // namespace kx

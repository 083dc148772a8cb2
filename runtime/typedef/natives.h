// Tables of native functions by name. The build writes one for the runtime and one for each feature.
#pragma once
#include <span>

#include "runtime/h/native.h"

namespace kx {

struct Native {
  const char* name;
  NativeFunction function;
  QuickNative quick = nullptr;  // a form that spares most of the call, for some
};

// Sorted by name. A feature's library exports `void kx_natives(NativeTable&)`.
using NativeTable = std::span<const Native>;

}  // namespace kx

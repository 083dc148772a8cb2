// An object is stale if it uses objects that have changed since it was compiled.
#pragma once
#include "runtime/build/deliver.h"

namespace kx {

// Compiles the stale objects of the session's libraries again. False, with messages, when one has no source or doesn't
// compile. Stale objects in `separate` libraries, which are delivered beside the program, only lead to a warning.
bool renew_stale_objects(ObThis*, std::span<const std::u16string> separate, BuildResult&);

}  // namespace kx

// Objects that were compiled against other versions of what they use than the libraries have now.
#pragma once
#include "runtime/build/deliver.h"

namespace kx {

// Compiles the stale objects of the session's libraries again. False, with messages, when one has no source or doesn't
// compile. Those of `separate` libraries, which are delivered beside the program, are only mentioned.
bool ob_renew_stale_objects(ObThis*, std::span<const std::u16string> separate, BuildResult&);

}  // namespace kx

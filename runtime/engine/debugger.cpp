// What the debugger and the trace do before each instruction of a hooked run.
#include "runtime/engine/slow.h"

namespace kx {

const Ins* run_hook(ObThis*, const Ins* ip) { return ip + 1; }

}  // namespace kx

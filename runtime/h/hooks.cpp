#include "runtime/h/hooks.h"

namespace kx {
Hooks hooks;
}

/*
 * Defines the one shared `hooks` table.
 */
#include "runtime/model/hooks.h"

namespace kx {
// Constant-initialized to nulls, before any dynamic initializer can set it.
Hooks hooks;
}

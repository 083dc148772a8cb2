// Compiled into every feature: its table of natives. The build defines KX_FEATURE_NAME, which picks the rows.
#include "runtime/typedef/natives.h"

namespace kx {

#define NATIVE(name) int32_t name(ObThis*, uint32_t);
#define QUICK(name) NATIVE(name) bool name(QuickCall);
#include "runtime/typedef/feature_natives.inc"
#undef NATIVE
#undef QUICK

static const Native rows[] = {
#define NATIVE(name) {#name, name},
#define QUICK(name) {#name, name, name},
#include "runtime/typedef/feature_natives.inc"
#undef NATIVE
#undef QUICK
    {}};  // an array can't be empty

extern "C" void kx_natives(NativeTable& table) { table = {rows, std::size(rows) - 1}; }

}  // namespace kx

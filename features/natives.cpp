// The table of a feature's natives, the functions in C++ that scripts can call. This file is compiled into every
// feature. The build defines KX_FEATURE_NAME (with the feature's own name), which picks its rows out of
// feature_natives.inc: a line NATIVE(name) for each function, or QUICK(name) if it also has a quick form
// (runtime/model/native.h).
#include "runtime/typedef/natives.h"

namespace kx {

// The rows are included twice: first they declare the functions, and then they fill the table.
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
    {}};  // a last row without a function, since some features have no natives and an array can't be empty

extern "C" void kx_natives(NativeTable& table) { table = {rows, std::size(rows) - 1}; }

}  // namespace kx

// Runs the synchronization client, a program of its own named mirrand, and turns what it reports into events of the
// calling object. Applications declare these functions themselves; docs/pipelines.md shows how.
#pragma once
#include "runtime/model/native.h"

namespace kx {

NativeFunction find_synchronization_native(std::string_view name);

}  // namespace kx

// Asks the client that this process has started under that name to end: 0, or -1 when there is none.
extern "C" int32_t kx_cancel_mirrand(const char16_t* name);

// Extensions, which are libraries with classes in C++, as the runtime sees them. The library libkxextension runs their
// routines. It is loaded for the first call of such a routine.
#pragma once
#include <span>

#include "runtime/model/session.h"

namespace kx {

struct ExtensionRoutine {
  OB_GROUP_DATA* group;
  OB_CLASS_ENTRY* type;
  const OB_PROTOTYPE* prototype;
};

// Calls a routine of an extension. The arguments stay the caller's. False when the call has failed.
using ExtensionCall = bool(ObThis*, const ExtensionRoutine&, OB_OBJECT_BASE*, std::span<OT_EXPR_STACK_SLOT> arguments,
                           OT_EXPR_STACK_SLOT& result);
ExtensionCall call_extension;

// ---- Watching an object: the place refers to the object without keeping it alive, and is emptied when the object dies

void watch_object(OBDATA& place, OB_OBJECT_BASE&);
void stop_watching(OBDATA& place);
// Whether the object has other holders than the `listed` places: local variables, frames or native code.
bool has_unlisted_holders(const OB_OBJECT_BASE&, const HolderList& listed);

}  // namespace kx

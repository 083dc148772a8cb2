// Extensions as the runtime sees them. Their routines have no code here; libkxextension runs them, and is loaded for
// the first one.
#pragma once
#include <span>

#include "runtime/h/session.h"

namespace kx {

struct ExtensionRoutine {
  OB_GROUP_DATA* group;
  OB_CLASS_ENTRY* type;
  const OB_PROTOTYPE* prototype;
};

// The arguments stay the caller's. False when the call has failed.
using ExtensionCall = bool(ObThis*, const ExtensionRoutine&, OB_OBJECT_BASE*, std::span<OT_EXPR_STACK_SLOT> arguments,
                           OT_EXPR_STACK_SLOT& result);
ExtensionCall rt_call_extension;

// ---- Watching an object: the place is emptied when the object dies, and has no other effect on its life.

constexpr uint16_t mark_watcher = 4;
void ob_watch_object(OBDATA& place, OB_OBJECT_BASE&);
void ob_stop_watching(OBDATA& place);
// Whether a local variable, a frame or native code holds the object.
bool ob_has_unlisted_holders(const OB_OBJECT_BASE&, const HolderList& listed);

}  // namespace kx

// Dragging a control over the application's windows. While a drag runs its source has the mouse.
#pragma once
#include "features/windows/control.h"

namespace kx {

// What a window is told; a control tells its parent the codes in its class's `drag`.
enum DragMessage : uint32_t { drag_drop = 0x801, drag_enter, drag_leave, drag_within };

bool FN_IsDragAuto(CtlData&);  // whether a press on it begins a drag
bool FN_DragBegin(CtlData&);   // false: one runs already
bool FN_DragDrop(ObThis*);
bool FN_DragCancel(ObThis*);
// For FN_ControlPreProcessMessage: the mouse messages of controls drive it. True: used up.
bool FN_DragInput(CtlData&, const Message&);
void FN_FieldSetDragIcon(CtlData&, const Field&);
void forget_in_drag(CtlData&);  // it has ended

}  // namespace kx

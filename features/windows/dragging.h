// Dragging a control, the source, over the application's windows and controls, the targets. While a drag runs, all
// input of the mouse goes to the source.
#pragma once
#include "features/windows/control.h"

namespace kx {

// What a target is told: windows by these messages, controls by the codes in their class's `drag`.
enum DragMessage : uint32_t { drag_drop = 0x801, drag_enter, drag_leave, drag_within };

bool FN_IsDragAuto(CtlData&);  // whether a press on the control begins a drag
bool FN_DragBegin(CtlData&);   // false: a drag runs already
bool FN_DragDrop(ObThis*);     // drops on the target that was told last. False: no drag runs
bool FN_DragCancel(ObThis*);   // ends it without a drop
// For FN_ControlPreProcessMessage: the mouse messages of controls begin, move and end a drag. True: used up.
bool FN_DragInput(CtlData&, const Message&);
void FN_FieldSetDragIcon(CtlData&, const Field&);
void forget_in_drag(CtlData&);  // the control has ended, and a drag with it as the source

}  // namespace kx

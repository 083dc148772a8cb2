// Dragging a control, the source, over the application's windows and controls, the targets. While a drag runs, all
// input of the mouse goes to the source.
#pragma once
#include "features/windows/control.h"

namespace kx {

// Windows are told of a drag by these messages. Controls are told by the codes in their class's `drag`.
enum DragMessage : uint32_t { drag_drop = 0x801, drag_enter, drag_leave, drag_within };

bool FN_IsDragAuto(CtlData&);  // whether a press on the control begins a drag
bool FN_DragBegin(CtlData&);   // false: a drag runs already
bool FN_DragDrop(ObThis*);     // drops on the target that was told last. False: there is nothing to drop
bool FN_DragCancel(ObThis*);   // ends the drag without a drop
// What draggedobject() names: the control that is dragged, also until the event for its drop has ended.
Ref<CtlData> dragged_control(ObThis*);
// For FN_ControlPreProcessMessage: the mouse messages of controls begin, move and end a drag. True: the control doesn't
// get the message.
bool take_drag_input(CtlData&, const Message&);
void FN_FieldSetDragIcon(CtlData&, const Field&);
void forget_in_drag(CtlData&);  // the control has ended; if it was being dragged, the drag ends, too

}  // namespace kx

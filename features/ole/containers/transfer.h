// Components on their way between controls and programs: over the clipboard, or with the mouse.
#pragma once
#include "features/ole/containers/record.h"
#include "platform/com/embedding/embedding.h"

namespace kx::ole {

// ---- clipboard.cpp

// Data that somebody offers in these MIME types. The reader fetches their bytes when they are asked for. Never null.
using Reader = std::function<std::optional<std::string>(const std::string& type)>;
Ref<IDataObject> offered_data(std::vector<std::string> types, Reader);
Ref<IDataObject> clipboard_data();  // the data on the clipboard; never null
// Whether a component, or a link to one, can be made of the data in this control.
bool accepts(const KXOLEIP&, IDataObject*, bool link);
// Puts the component, or a link to it, into the control, in place of what the control has. After a failure the control
// is unchanged.
HRESULT put_in(KXOLEIP&, IDataObject*, bool link);
Ref<IDataObject> data_of_component(KXOLEIP&);  // null after a failure
// All forms of the data, and the control's picture, for other programs.
std::vector<display::Clip> clips_of(const OleRecord&, IDataObject*);

// Copying and pasting for scripts. Both functions answer the codes that scripts get.
int16_t ClipboardCopy(OleRecord&);
int16_t paste(OleRecord&, bool link);

// ---- dragging.cpp

// Lets a person drag the component to another control or program, and returns when the button is up. Answers 0 when the
// component was copied, linked or left where it was, 1: cancelled, 2: moved, negative: a failure.
int16_t DoDragDrop(OleRecord&);

}  // namespace kx::ole

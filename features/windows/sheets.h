// A frame is a window that has others within it, its sheets. They lie in an area that is called the client. Below it a
// frame can have a line of micro-help, a short text about the current menu item or whatever a script says.
#pragma once
#include "features/windows/window.h"

namespace kx {

Ref<WindowRecord> frame_of(WindowRecord&);                  // the frame of a sheet; for any other window: itself
Ref<WindowRecord> active_sheet(const WindowRecord& frame);  // null when there is none, or `frame` is no frame

void create_frame(WindowRecord&);          // makes its client and line, after its controls, before any event
void FN_FrameLayout(WindowRecord&);        // places toolbars, client and line after a change of size
ui::Rect frame_room(const WindowRecord&);  // the inside of the frame, without the line of micro-help
// The component on which people work in the window, if there is one. A frame shows that of its active sheet rather than
// its own.
Ref<const Guest> guest_within(const WindowRecord&);
// Takes this room at the edges from the sheets. A component that is worked in place in a sheet puts its own toolbars
// there.
void set_frame_border(WindowRecord&, ui::Insets);

// The micro-help of the window's frame. An empty text stands for the application's usual one. Answers 1, or -1 if the
// frame has no line for it.
int16_t FN_SetMicroHelp(WindowRecord&, std::u16string_view);
std::u16string micro_help(WindowRecord&);

}  // namespace kx

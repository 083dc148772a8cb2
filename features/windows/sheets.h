// Frames and their sheets: the client in which the sheets lie, and the line of micro-help.
#pragma once
#include "features/windows/window.h"

namespace kx {

Ref<WindowRecord> frame_of(WindowRecord&);                  // of a sheet; any other window is its own
Ref<WindowRecord> active_sheet(const WindowRecord& frame);  // null when there is none, or that is no frame

void FN_FrameCreate(WindowRecord&);                 // after its controls, before any event
void FN_FrameLayout(WindowRecord&);                 // after its size has changed
ui::Rect FN_FrameRoom(const WindowRecord&);         // the client area above the micro-help
void FN_FrameSetBorder(WindowRecord&, ui::Insets);  // takes that room from the sheets, for a guest's bars

// Of the window's frame; an empty text is the application's default. 1, or -1 without a line for it.
int16_t FN_SetMicroHelp(WindowRecord&, std::u16string_view);
std::u16string FN_GetMicroHelp(WindowRecord&);

}  // namespace kx

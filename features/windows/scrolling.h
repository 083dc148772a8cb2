// Windows and user objects with scroll bars of their own, which move their controls.
#pragma once
#include "features/windows/window.h"

namespace kx {

// The numbers of the fields that describe one scroll bar.
struct ScrollFields {
  uint16_t bar;             // whether there is one
  uint16_t units_per_line;  // the step of an arrow; 0: the usual one
  uint16_t lines_per_page;  // the step of a press beside the thumb
};

// Shows the bars that the fields ask for, and sets their ranges. Call it after a change of the container's size or of
// these fields. `designed` is the size for which the container's controls were laid out, in pixels.
void FN_SetupScrollBars(CtlData&, ScrollFields horizontal, ScrollFields vertical, ui::Size designed);
void FN_SetupScrollBars(WindowRecord&);             // by the fields of a window
void set_window_scrolling(CtlData&, const Field&);  // of a window

// For WM_HSCROLL or WM_VSCROLL from a bar of the container itself: scrolls, then runs the message's event.
int32_t scroll_window(CtlData&, const Message&);

}  // namespace kx

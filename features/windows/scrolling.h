// Windows and user objects with scroll bars of their own, which move their controls.
#pragma once
#include "features/windows/window.h"

namespace kx {

// The fields that set one bar.
struct ScrollFields {
  uint16_t bar;
  uint16_t units_per_line;
  uint16_t lines_per_page;
};

// After a change of size or of the fields. Without a length of line, the range is the size that it was designed with.
void FN_SetupScrollBars(CtlData&, ScrollFields horizontal, ScrollFields vertical, ui::Size designed);
void FN_SetupScrollBars(WindowRecord&);
void FN_FieldSetScrolling(CtlData&, const Field&);  // of a window

// WM_HSCROLL or WM_VSCROLL without a control: scrolls, then runs the message's event.
int32_t FN_WindowScroll(CtlData&, const Message&);

}  // namespace kx

// What the records of windows and controls share of keys and the focus; control.h has what classes need of it.
#pragma once
#include "features/windows/window.h"

namespace kx {

// Enter and Escape. True: a button was pressed.
bool FN_WindowDefaultKey(WindowRecord&, uint32_t key);

// A button looks like the default one while it has the focus.
void FN_ButtonFocusGained(CtlData&);
void FN_ButtonFocusLost(CtlData&);

char16_t mnemonic_of(std::u16string_view);                  // as letter_of has it; 0: none
EventArguments key_arguments(CtlData&, const ui::Notice&);  // of a notice whose item is a key

bool has_focus_within(const CtlData&);
void focus_first_tab_stop(WindowRecord&);  // or the window itself

}  // namespace kx

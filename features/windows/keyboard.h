// How a person uses a window by keys, and where the focus goes. control.h declares further functions of keyboard.cpp,
// for the classes of controls.
#pragma once
#include "features/windows/window.h"

namespace kx {

// Enter presses the window's default button, and Escape its cancel button. True: a button was pressed.
bool FN_WindowDefaultKey(WindowRecord&, uint32_t key);

// Called for every control that gets or loses the focus: a button with the focus looks like the default button, and
// Enter presses it.
void FN_ButtonFocusGained(CtlData&);
void FN_ButtonFocusLost(CtlData&);

// The arguments for an event about a key: the key, which the notice has in `item`, and the flags of the modifiers.
EventArguments key_arguments(CtlData&, const ui::Notice&);

bool has_focus_within(const CtlData&);
void focus_first_tab_stop(WindowRecord&);  // the window itself gets the focus if it has no tab stop

}  // namespace kx

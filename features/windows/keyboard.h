// Working a window by keys, and where the focus goes. control.h declares what the classes of controls need of this.
#pragma once
#include "features/windows/window.h"

namespace kx {

// Enter presses the window's default button, and Escape its cancel button. True: there was one to press.
bool FN_WindowDefaultKey(WindowRecord&, uint32_t key);

// Called for every control that gets or loses the focus: a button that has it looks like the default one, and Enter
// presses that.
void FN_ButtonFocusGained(CtlData&);
void FN_ButtonFocusLost(CtlData&);

// The letter behind "&" in a control's text, which Alt and that letter reach; 0: none. Compare it with
// letter_of(typed).
char16_t mnemonic_of(std::u16string_view text);
// The key and the flags of the modifiers, for the event of a notice that has the key in `item`.
EventArguments key_arguments(CtlData&, const ui::Notice&);

bool has_focus_within(const CtlData&);
void focus_first_tab_stop(WindowRecord&);  // the window itself gets the focus if it has no tab stop

}  // namespace kx

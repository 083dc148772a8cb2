// What somebody types belongs to the place where it was begun. That place may go in the middle of a word, as when a
// timer deletes the row of a grid. Then the rest of the word is dropped, or it would be typed into another row.
#pragma once

namespace kx::ui {

class Widget;

// To be called when this widget had the focus and the text. Until the person begins anew, with a press or with a key
// that writes nothing, such as Tab, the widget's window has no caret, and keys that write only beep there.
void drop_typing(Widget&);
bool drops_typing();  // in the active window

}  // namespace kx::ui

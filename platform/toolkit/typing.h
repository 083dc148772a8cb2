// What somebody types belongs to the place where it was begun. A timer may take that place away in the middle of a
// word, or the keyboard: it deletes the row, or opens a window. The rest of the word is dropped then, or it would
// change another row, or answer a question that nobody has read.
#pragma once

namespace kx::ui {

class Widget;

// To be called when this widget has the focus, and what was typed there has gone. Until the person begins anew, with a
// press or with a key that writes nothing, such as Tab, the widget's window has no caret, and keys that write only beep
// there.
void drop_typing(Widget&);
bool drops_typing();  // in the active window

// The desktop sees by itself that a timer gives the keyboard to another control or window. There, a pause of a second
// is enough, too.

// A box may also come up while the person is in another application. It ignores all keys until there has been such a
// pause, or a press.
bool in_another_application();
void ignore_keys();  // from now on, in the window that has the keyboard
bool is_typing();    // within the last second, or perhaps in another application

}  // namespace kx::ui

// What somebody types belongs to the place where it was begun. That place may go in the middle of a word, as when a
// timer deletes the row of a grid. Then the rest of the word is dropped, or it would be typed into another row.
#pragma once
#include <cstdint>

namespace kx::ui {

// The number of what somebody types now, or will type next. It stays the same until the person begins anew: with a key
// that writes nothing, such as Tab, with a press, or in another window.
uint32_t typing();
// Drops the rest of what has this number, if the person hasn't begun anew. Until then there is no caret in the active
// window, and keys that write only beep there.
void drop_typing(uint32_t number = typing());
bool drops_typing();

}  // namespace kx::ui

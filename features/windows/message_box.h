// Message boxes on a desktop.
#pragma once
#include <optional>

#include "runtime/events/dialogs.h"

namespace kx {

// The button that was pressed; nothing when there is nobody to see the box. `unasked`: it comes by itself, not by what
// the person has just done.
std::optional<MessageBoxButton> show_message_box(std::u16string_view title, std::u16string_view text, uint32_t style,
                                                 bool unasked = false);
// `in_session`: the end of the user's session, or of the process, closes it.
void show_error_box(std::u16string_view title, std::u16string_view text, bool in_session);

}  // namespace kx

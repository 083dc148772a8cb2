// Message boxes for people at a screen. `style` is a sum of MessageBoxStyle, which says buttons and icon.
#pragma once
#include <optional>

#include "runtime/events/dialogs.h"

namespace kx {

// The button that was pressed; nothing when there is nobody to see the box.
std::optional<MessageBoxButton> show_message_box(std::u16string_view title, std::u16string_view text, uint32_t style);
// Shows an error that ends the application. `in_session`: the box closes when the user logs out or the process is asked
// to end.
void show_error_box(std::u16string_view title, std::u16string_view text, bool in_session);

}  // namespace kx

// The pictures that applications name with a "!" at the end, such as "Save!". Letter case doesn't count.
#pragma once

#include "platform/draw/draw.h"

namespace kx::draw {

// Null for a name that isn't known. A name may be that of a picture, an icon and a pointer at the same time. Pictures
// are 16 pixels square.
ImageRef stock_picture(std::u16string_view name);
ImageRef stock_icon(std::u16string_view name, int32_t side = 32);
// The desktop's name for a stock pointer ("text" for "IBeam!"); empty for a name that isn't known.
std::string_view stock_cursor(std::u16string_view name);
ImageRef stock_pointer(std::u16string_view name, int32_t side = 32);  // the pointer as a picture

// Whether the thread paints on a dark ground, for which all these pictures have light lines.
void use_dark_ground(bool);
bool on_dark_ground();

// The names of the stock pictures in their fixed order, for tools that offer them.
std::span<const std::u16string> stock_picture_names();

// The icons of message boxes.
enum class Sign : uint8_t { information, question, warning, error };
ImageRef message_icon(Sign, int32_t side = 32);

}  // namespace kx::draw

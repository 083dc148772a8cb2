// Fonts by descriptions such as "Sans Bold 10".
#pragma once

#include "platform/draw/draw.h"

namespace kx::draw {

// ---- fonts.cpp

Font read_font(std::u16string_view description, Font base);  // what the description leaves out is as in `base`

}  // namespace kx::draw

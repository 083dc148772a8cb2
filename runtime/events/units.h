// Scripts measure windows in units that are independent of the screen. At 96 dots per inch, 32 units are 7 pixels
// across, and 4 units are one pixel down.
#pragma once
#include <cstdint>

namespace kx {

enum UnitConversion : uint16_t { pixels_to_units_x = 1, pixels_to_units_y, units_to_pixels_x, units_to_pixels_y };

int32_t FN_ConvertUnits(int32_t value, uint16_t conversion);  // rounded, halves away from zero

}  // namespace kx

#include "runtime/events/units.h"

namespace kx {

int32_t FN_ConvertUnits(int32_t value, uint16_t conversion) {
  constexpr int64_t dots = 96;  // per inch
  const int64_t v = value;
  const int64_t sign = value < 0 ? -1 : 1;
  // 32 units are 7 pixels at 96 dots per inch, so an inch has 96 * 32 / 7 = 3072 / 7 units across and 96 * 4 = 384
  // units down. Half of the divisor is added, with the value's sign, so that halves are rounded away from zero. The
  // first two fractions are doubled, so that half of the divisor is a whole number.
  switch (conversion) {
    case pixels_to_units_x: return int32_t((v * 6144 + sign * dots * 7) / (dots * 14));
    case pixels_to_units_y: return int32_t((v * 768 + sign * dots) / (dots * 2));
    case units_to_pixels_x: return int32_t((v * dots * 7 + sign * 1536) / 3072);
    case units_to_pixels_y: return int32_t((v * dots + sign * 192) / 384);
    default: return 0;
  }
}

}  // namespace kx

#include "platform/number/floating.h"

#include <bit>
#include <charconv>
#include <cmath>
#include <cstdint>
#include <cstdlib>
#include <iterator>

namespace kx {

// Nearly all doubles with more digits stay as they are, such as 2 / 3 and what somebody has measured: they are still
// found where they were read. With 3 places, half a cent is told from less up to the limit.
double without_noise(double value) {
  static constexpr double tens[] = {1, 1e1, 1e2, 1e3, 1e4, 1e5, 1e6, 1e7, 1e8, 1e9, 1e10, 1e11, 1e12, 1e13};
  constexpr int digits = 13;
  constexpr int places = 3;
  const double size = std::fabs(value);
  if (!(size < 1e12)) return value;
  int before_point = 0;
  while (before_point < digits - places && size >= tens[before_point]) ++before_point;
  const double scale = tens[digits - before_point];
  const double nearest = std::nearbyint(size * scale) / scale;
  const int64_t away = std::bit_cast<int64_t>(nearest) - std::bit_cast<int64_t>(size);  // in doubles
  return std::abs(away) <= 4 ? std::copysign(nearest, value) : value;
}

double widened(float value) {
  // No two decimals of up to 6 digits have the same real, so that most prices need no text.
  const double hundreds = std::nearbyint(double(value) * 100);
  if (std::fabs(hundreds) < 1e6 && float(hundreds / 100) == value) return hundreds / 100;
  char text[32];
  const char* const end = std::to_chars(text, std::end(text), value).ptr;
  double result = value;
  std::from_chars(text, end, result);
  return result;
}

}  // namespace kx

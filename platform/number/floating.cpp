#include "platform/number/floating.h"

#include <bit>
#include <charconv>
#include <cmath>
#include <cstdint>
#include <cstdlib>
#include <iterator>

namespace kx {

// The nearest number that has so many digits, or places, if it is no more than `noise` doubles away; else the value.
static double nearest(double value, int digits, int places, int64_t noise) {
  static constexpr double tens[] = {1, 1e1, 1e2, 1e3, 1e4, 1e5, 1e6, 1e7, 1e8, 1e9, 1e10, 1e11, 1e12, 1e13};
  const double size = std::fabs(value);
  if (!(size < 1e12)) return value;
  int before_point = 0;
  while (before_point < digits - places && size >= tens[before_point]) ++before_point;
  const double scale = tens[digits - before_point];
  const double found = std::nearbyint(size * scale) / scale;
  const int64_t away = std::bit_cast<int64_t>(found) - std::bit_cast<int64_t>(size);  // in doubles
  return std::abs(away) <= noise ? std::copysign(found, value) : value;
}

// Nearly all doubles with more digits stay as they are, such as 2 / 3 and what somebody has measured: they are still
// found where they were read. With 3 places, half a cent is told from less up to the limit.
double without_noise(double value) { return nearest(value, /*digits=*/13, /*places=*/3, /*noise=*/4); }
double sum_without_noise(double value) {
  return without_noise(nearest(value, /*digits=*/11, /*places=*/2, /*noise=*/256));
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

// How a text stands at a tab stop. TextStyle::tab_stops holds a number for each stop, mostly its place in pixels. The
// numbers that tab_stop() makes have the place in their lower bits and the alignment above it.
#pragma once
#include <cstdint>

namespace kx::draw {

enum class TabAlign : uint8_t { left, center, right, decimal };  // decimal: the text's decimal point stands at the stop

constexpr int32_t place_bits = 28;
constexpr int32_t tab_stop(int32_t place, TabAlign align) {
  const bool has_room = place > 0 && place < 1 << place_bits;
  if (!has_room) return place;
  return place | int32_t(align) << place_bits;
}
constexpr int32_t place_of_tab(int32_t stop) { return stop > 0 ? stop & ((1 << place_bits) - 1) : stop; }
constexpr TabAlign align_of_tab(int32_t stop) { return stop > 0 ? TabAlign(stop >> place_bits & 3) : TabAlign::left; }

}  // namespace kx::draw

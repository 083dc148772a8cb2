// What a few strokes look like: how much ink runs in each of four directions through each cell of a grid. The order and
// the sense of the strokes don't matter. So letters of fonts can teach the reader, and a late dot or bar does no harm.
#pragma once
#include <array>
#include <span>

#include "platform/ink/ink.h"

namespace kx::ink {

// The rectangle around some ink. At first it has none.
struct Box {
  float left = 1e9f;
  float top = 1e9f;
  float right = -1e9f;
  float bottom = -1e9f;
  void add(Point);
  void add(const Box&);
  float width() const { return right - left; }
  float height() const { return bottom - top; }
  Point middle() const { return {(left + right) / 2, (top + bottom) / 2}; }
};
Box box_of(std::span<const Point>);

constexpr int grid = 12;
constexpr int directions = 4;
using Shape = std::array<float, grid * grid * directions>;

// Ink smaller than `smallest` isn't blown up to the whole grid, so that a dot stays a dot.
Shape shape_of(std::span<const Stroke>, float smallest);

}  // namespace kx::ink

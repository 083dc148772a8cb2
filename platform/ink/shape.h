// What a few strokes look like: how much ink runs in each of four directions through each cell of a grid. It doesn't
// matter in which order the strokes were drawn, and from which end. So letters of fonts can teach the reader, and a dot
// or bar that is added late does no harm.
#pragma once
#include <array>
#include <span>

#include "platform/ink/ink.h"

namespace kx::ink {

// The rectangle around some ink. At first, without ink, the left side is far to the right, and so on, so that the first
// point moves all sides.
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

constexpr int grid = 12;       // rows, and cells in a row
constexpr int directions = 4;  // level, falling, upright and climbing
// The ink in each cell in each direction, from 0 to 1: row by row, and the directions of a cell side by side.
using Shape = std::array<float, grid * grid * directions>;

// The strokes are scaled to fill the grid, but ink smaller than `smallest` (in the unit of the strokes) fills only a
// part of it, so that a dot stays a dot.
Shape shape_of(std::span<const Stroke>, float smallest);

}  // namespace kx::ink

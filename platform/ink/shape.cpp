// Finds the shape of some strokes.
#include "platform/ink/shape.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace kx::ink {
namespace {

// Points at even steps along a stroke, smoothed: a mouse moves in stairs.
Stroke evened(const Stroke& stroke, float step) {
  Stroke result{stroke.front()};
  float to_next = step;  // how far the next point is
  for (size_t i = 1; i < stroke.size(); i++) {
    Point from = stroke[i - 1];
    const Point to = stroke[i];
    float length = std::hypot(to.x - from.x, to.y - from.y);
    while (length >= to_next) {
      const float part = to_next / length;
      from = {from.x + part * (to.x - from.x), from.y + part * (to.y - from.y)};
      result.push_back(from);
      length -= to_next;
      to_next = step;
    }
    to_next -= length;
  }
  for (int pass = 0; pass < 2; pass++) {  // each point moves towards its neighbours, twice
    for (size_t i = 1; i + 1 < result.size(); i++) {
      const Point before = result[i - 1];
      const Point here = result[i];
      const Point after = result[i + 1];
      result[i] = {(before.x + 2 * here.x + after.x) / 4, (before.y + 2 * here.y + after.y) / 4};
    }
  }
  return result;
}

// Adds ink that runs in a direction, shared among the four cells around its place.
void drop(Shape& shape, Point at, int direction, float amount) {
  // The largest place lies a little in front of the last cell, so that there is always another cell to the right and
  // below.
  const float x = std::clamp(at.x, 0.f, grid - 1.001f);
  const float y = std::clamp(at.y, 0.f, grid - 1.001f);
  const int column = int(x);
  const int row = int(y);
  const float right = x - float(column);
  const float down = y - float(row);
  float* const cell = &shape[size_t((row * grid + column) * directions + direction)];
  cell[0] += amount * (1 - right) * (1 - down);
  cell[directions] += amount * right * (1 - down);
  cell[grid * directions] += amount * (1 - right) * down;
  cell[(grid + 1) * directions] += amount * right * down;
}

// Each piece of the line counts for the two directions between which it lies. A dot has no direction, and counts for
// all.
void draw(Shape& shape, const Stroke& line) {
  if (line.size() < 3) {  // a dot; if it has two points, the short line between them is added below
    constexpr float ink_of_dot = 0.5f;
    for (int d = 0; d < directions; d++) drop(shape, line.front(), d, ink_of_dot);
  }
  for (size_t i = 1; i < line.size(); i++) {
    const Point from = line[i - 1];
    const Point to = line[i];
    // The direction of the piece, as a number from 0 to `directions`. This range is half a turn: after half a turn, a
    // line is the same again.
    float turn = std::atan2(to.y - from.y, to.x - from.x) / std::numbers::pi_v<float> * directions;
    if (turn < 0) turn += directions;
    const int direction = int(turn);
    const float part = turn - float(direction);
    const float length = std::hypot(to.x - from.x, to.y - from.y);
    const Point middle{(from.x + to.x) / 2, (from.y + to.y) / 2};
    drop(shape, middle, direction % directions, length * (1 - part));
    drop(shape, middle, (direction + 1) % directions, length * part);
  }
}

}  // namespace

void Box::add(Point p) {
  left = std::min(left, p.x);
  right = std::max(right, p.x);
  top = std::min(top, p.y);
  bottom = std::max(bottom, p.y);
}

void Box::add(const Box& b) {
  add(Point{b.left, b.top});
  add(Point{b.right, b.bottom});
}

Box box_of(std::span<const Point> points) {
  Box box;
  for (const Point p : points) box.add(p);
  return box;
}

Shape shape_of(std::span<const Stroke> strokes, float smallest) {
  Box box;
  for (const Stroke& stroke : strokes) box.add(box_of(stroke));
  const float width = box.width();
  const float height = box.height();
  const float longest = std::max({width, height, 1e-6f});
  // The longer side fills the grid, unless it is shorter than `smallest`: a dot stays small. The shorter side is
  // enlarged to the square root of its share of the longer one, so that narrow ink isn't lost.
  const float span = (grid - 1) * longest / std::max(longest, smallest);
  const float across = width > 0 ? span * std::sqrt(width / longest) / width : 0;
  const float down = height > 0 ? span * std::sqrt(height / longest) / height : 0;
  const Point middle = box.middle();
  constexpr float center = (grid - 1) / 2.f;
  constexpr float step = 0.35f;  // cells between two points

  Shape shape{};
  for (const Stroke& stroke : strokes) {
    Stroke scaled;
    for (const Point p : stroke)
      scaled.push_back({(p.x - middle.x) * across + center, (p.y - middle.y) * down + center});
    if (!scaled.empty()) draw(shape, evened(scaled, step));
  }
  for (float& ink : shape) ink = std::min(ink, 1.f);
  return shape;
}

}  // namespace kx::ink

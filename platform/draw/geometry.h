// Places, sizes and colours. Lengths are pixels of 1/96 inch, whatever the device has.
#pragma once

#include <algorithm>
#include <cstdint>

namespace kx::draw {

struct Point {
  int32_t x = 0;
  int32_t y = 0;
  constexpr Point operator+(Point p) const { return {x + p.x, y + p.y}; }
  constexpr Point operator-(Point p) const { return {x - p.x, y - p.y}; }
  bool operator==(const Point&) const = default;
};

struct Size {
  int32_t width = 0;
  int32_t height = 0;
  bool operator==(const Size&) const = default;
};

// A rectangle. Its right and bottom edges are the first pixels outside.
struct Rect {
  int32_t x = 0;
  int32_t y = 0;
  int32_t width = 0;
  int32_t height = 0;

  constexpr int32_t right() const { return x + width; }
  constexpr int32_t bottom() const { return y + height; }
  constexpr Point origin() const { return {x, y}; }
  constexpr Size size() const { return {width, height}; }
  constexpr bool empty() const { return width <= 0 || height <= 0; }
  constexpr bool contains(Point p) const {
    if (p.x < x || p.y < y) return false;
    return p.x - x < width && p.y - y < height;
  }
  constexpr bool intersects(Rect r) const { return !intersection(r).empty(); }
  bool operator==(const Rect&) const = default;

  constexpr Rect moved(int32_t dx, int32_t dy) const { return {x + dx, y + dy, width, height}; }
  constexpr Rect moved(Point by) const { return moved(by.x, by.y); }
  constexpr Rect inset(int32_t dx, int32_t dy) const {
    return {x + dx, y + dy, std::max(0, width - 2 * dx), std::max(0, height - 2 * dy)};
  }
  constexpr Rect inset(int32_t d) const { return inset(d, d); }
  // A rectangle of that size with the same centre. It may be larger: `>> 1` rounds down below 0, too.
  constexpr Rect middle(int32_t w, int32_t h) const { return {x + ((width - w) >> 1), y + ((height - h) >> 1), w, h}; }
  constexpr Rect intersection(Rect r) const {
    int32_t left = std::max(x, r.x);
    int32_t top = std::max(y, r.y);
    return {left, top, std::max(0, std::min(right(), r.right()) - left),
            std::max(0, std::min(bottom(), r.bottom()) - top)};
  }
  // The smallest rectangle that has both; an empty one adds nothing.
  constexpr Rect united(Rect r) const {
    if (empty()) return r;
    if (r.empty()) return *this;
    int32_t left = std::min(x, r.x);
    int32_t top = std::min(y, r.y);
    return {left, top, std::max(right(), r.right()) - left, std::max(bottom(), r.bottom()) - top};
  }

  // Each takes a strip of `n` pixels off this rectangle, no more than there are, and gives the strip.
  constexpr Rect cut_left(int32_t n) {
    n = std::min(n, width);
    x += n;
    width -= n;
    return {x - n, y, n, height};
  }
  constexpr Rect cut_right(int32_t n) {
    n = std::min(n, width);
    width -= n;
    return {x + width, y, n, height};
  }
  constexpr Rect cut_top(int32_t n) {
    n = std::min(n, height);
    y += n;
    height -= n;
    return {x, y - n, width, n};
  }
  constexpr Rect cut_bottom(int32_t n) {
    n = std::min(n, height);
    height -= n;
    return {x, y + height, width, n};
  }
};

struct Color {
  uint8_t red = 0;
  uint8_t green = 0;
  uint8_t blue = 0;
  uint8_t alpha = 255;

  static constexpr Color hex(uint32_t rrggbb) { return {uint8_t(rrggbb >> 16), uint8_t(rrggbb >> 8), uint8_t(rrggbb)}; }
  // The number of a colour in scripts has red in the low byte.
  static constexpr Color from_number(uint32_t n) { return {uint8_t(n), uint8_t(n >> 8), uint8_t(n >> 16)}; }
  constexpr uint32_t number() const { return uint32_t(red | green << 8 | blue << 16); }
  constexpr Color faded(double opacity) const { return {red, green, blue, uint8_t(alpha * opacity + .5)}; }
  bool operator==(const Color&) const = default;
};

constexpr Color transparent{0, 0, 0, 0};

// `part` of the way from one colour to the other.
constexpr Color mix(Color from, Color to, double part) {
  auto between = [part](uint8_t a, uint8_t b) { return uint8_t(a * (1 - part) + b * part + .5); };
  return {between(from.red, to.red), between(from.green, to.green), between(from.blue, to.blue),
          between(from.alpha, to.alpha)};
}

}  // namespace kx::draw

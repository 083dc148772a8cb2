// Ink consists of the strokes of a pen. These are painted, found, erased and read as gestures here.
#pragma once
#include "platform/toolkit/input.h"

namespace kx::ui {

struct InkStyle {
  Color color;          // may be see-through
  int32_t width = 2;    // of the tip, in pixels
  int32_t height = 2;   // of the tip, in pixels
  bool square = false;  // whether the tip is square or round
  bool smooth = true;   // whether the edges of the stroke are smooth
  bool operator==(const InkStyle&) const = default;
};

struct InkPoint {
  static constexpr uint8_t even = 128;  // the pressure at which the tip has its usual size
  Point at;
  uint8_t pressure = even;
  bool operator==(const InkPoint&) const = default;
};

// A line from pressing the pen down to lifting it.
struct Stroke {
  InkStyle style;
  std::vector<InkPoint> points;  // at least one
  bool selected = false;

  Rect bounds() const;                                       // covers all that paint() paints
  bool touches(Point, int32_t radius) const;                 // whether ink lies within that many pixels of the point
  bool lies_within(const Stroke& lasso) const;               // whether more than half of the points lie within
  std::vector<Stroke> without(Point, int32_t radius) const;  // the parts that an eraser leaves
  void move(Point by);
  void paint(Canvas&, Color) const;
  bool operator==(const Stroke&) const = default;
};
using Ink = std::vector<Stroke>;

// A stroke can be a gesture: a tap, a straight line to the left or right, or a line with one right angle (up_right: up,
// and then to the right). A straight line up or down is no gesture. Scripts see the numbers from `left` to
// `down_right`.
enum class Gesture : int8_t { none = -1, left, right, up_right, down_left, up_left, down_right, tap };
Gesture gesture_of(const Stroke&);

// The stroke that is being drawn.
class InkPen {
 public:
  InkStyle style;
  bool ignores_pressure = false;
  std::optional<Stroke> stroke;

  Rect draw_to(Point);  // begins a stroke if there is none; answers what must be painted anew
};

}  // namespace kx::ui

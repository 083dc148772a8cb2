// The working part of a scroll bar: range, geometry, mouse and look. It is no widget. Every widget has two of them at
// its edges (Widget::set_scroll), and the ScrollBar control is one that fills a widget.
#pragma once
#include <algorithm>
#include <optional>
#include <utility>

#include "platform/toolkit/input.h"

namespace kx::ui {

enum class Axis : uint8_t { horizontal, vertical };

// In the units of whoever scrolls: rows, lines or pixels.
struct ScrollRange {
  int32_t total = 0;      // how much there is
  int32_t page = 1;       // how much is seen at once
  int32_t position = 0;   // the first that is seen
  int32_t line = 1;       // the step of an arrow
  int32_t page_step = 0;  // that of a press beside the thumb; 0: a page

  int32_t last() const { return std::max(total - page, 0); }
  // Bars across count from the left, contents from where their lines begin. Turns either into the other.
  int32_t from_start(int32_t place, bool right_to_left) const { return right_to_left ? last() - place : place; }
  bool operator==(const ScrollRange&) const = default;
};

// The codes of WM_HSCROLL and WM_VSCROLL.
enum class ScrollCode : uint8_t { line_back, line_on, page_back, page_on, thumb_placed, thumb_moved, first, last, end };

// Knows where its parts are and which of them is held. Whoever has the content decides what becomes of its requests.
class Scroller {
 public:
  static constexpr int32_t thickness = 16;
  // In milliseconds: until a held arrow scrolls again, and from then on.
  static constexpr uint32_t first_repeat = 350;
  static constexpr uint32_t next_repeats = 50;
  static constexpr uint32_t repeat_timer = 1;  // of bars whose button is held
  struct Request {
    ScrollCode code;
    int32_t position = 0;  // of the thumb; the other requests have none
  };

  explicit Scroller(Axis axis) : axis_(axis) {}
  ScrollRange range;
  Rect bounds;  // in the coordinates of the canvas and of the points below

  int32_t target(Request) const;  // the position to which it leads
  void paint(Canvas&, Color back, bool enabled, bool focused = false) const;

  // The owner captures the mouse from press to release, calls `repeat` from a timer, and carries out the requests.
  std::optional<Request> press(Point);
  std::optional<Request> drag(Point);
  std::optional<Request> repeat();
  std::optional<Request> release();  // ScrollCode::end is due after it
  bool pressed() const { return pressed_ != Part::none; }
  bool hover(bool over);  // true: it looks different now

 private:
  enum class Part : uint8_t { none, line_back, line_on, page_back, page_on, thumb };
  struct Thumb {
    int32_t start;   // pixels from the bar's beginning
    int32_t length;  // pixels; 0: there is no thumb
    int32_t travel;  // how many pixels it can move
  };
  int32_t along(Point) const;
  int32_t length() const;
  int32_t arrow_length() const;
  Thumb thumb() const;
  Part part_at(Point) const;

  Axis axis_;
  Part pressed_ = Part::none;
  bool hot_ = false;
  Point pointer_;
  int32_t grip_ = 0;     // where the thumb is held: pixels from its beginning
  int32_t dragged_ = 0;  // the position under the held thumb
};

}  // namespace kx::ui

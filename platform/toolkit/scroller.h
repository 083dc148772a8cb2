// The working part of a scroll bar: range, geometry, mouse and look. It is no widget itself. Every widget can have two
// of them at its edges (Widget::set_scroll), and the ScrollBar control is a widget with nothing but one.
#pragma once
#include <algorithm>
#include <optional>
#include <utility>

#include "platform/toolkit/input.h"

namespace kx::ui {

enum class Axis : uint8_t { horizontal, vertical };

// What there is to scroll and where the view stands, in the units of whoever scrolls: rows, lines or pixels.
struct ScrollRange {
  int32_t total = 0;      // how much there is
  int32_t page = 1;       // how much is seen at once
  int32_t position = 0;   // the first that is seen
  int32_t line = 1;       // the step of an arrow
  int32_t page_step = 0;  // the step of a press beside the thumb; 0: a page

  int32_t last() const { return std::max(total - page, 0); }  // the last position; 0: there is nothing to scroll
  // For horizontal bars. They count from the left, but contents from where their lines begin, which may be on the
  // right. Turns either into the other.
  int32_t from_start(int32_t place, bool right_to_left) const { return right_to_left ? last() - place : place; }
  bool operator==(const ScrollRange&) const = default;
};

// What a person wants, and the codes of WM_HSCROLL and WM_VSCROLL. `back` is up or to the left, `on` down or to the
// right. A line is the step of an arrow, a page that of a press beside the thumb. `first` and `last` lead to the ends
// of the contents; `end` only tells that the person has let go.
enum class ScrollCode : uint8_t { line_back, line_on, page_back, page_on, thumb_placed, thumb_moved, first, last, end };

// A scroll bar, which knows where its parts are and which of them a person holds. It never scrolls anything: it answers
// the mouse with requests, and its owner decides what becomes of them.
class Scroller {
 public:
  static constexpr int32_t thickness = 16;
  // While an arrow is held, it scrolls again and again. In milliseconds: until the first time, and from then on.
  static constexpr uint32_t first_repeat = 350;
  static constexpr uint32_t next_repeats = 50;
  static constexpr uint32_t repeat_timer = 1;  // the id of the owner's timer for this
  struct Request {
    ScrollCode code;
    int32_t position = 0;  // only with thumb_placed and thumb_moved
  };

  explicit Scroller(Axis axis) : axis_(axis) {}
  ScrollRange range;
  Rect bounds;  // in the coordinates of the canvas and of the points below

  int32_t target(Request) const;  // the position to which the request leads
  void paint(Canvas&, Color back, bool enabled, bool focused = false) const;

  // The owner captures the mouse from press to release, calls `repeat` from a timer, and carries out the requests.
  std::optional<Request> press(Point);
  std::optional<Request> drag(Point);
  std::optional<Request> repeat();
  std::optional<Request> release();  // after this request, the owner also sends ScrollCode::end
  bool pressed() const { return pressed_ != Part::none; }
  bool hover(bool over);  // the pointer comes or goes; true: the bar looks different now

 private:
  enum class Part : uint8_t { none, line_back, line_on, page_back, page_on, thumb };
  struct Thumb {
    int32_t start;   // pixels from the bar's beginning
    int32_t length;  // pixels; 0: there is no thumb
    int32_t travel;  // how many pixels it can move
  };
  int32_t along(Point) const;  // pixels from the bar's beginning
  int32_t length() const;
  int32_t arrow_length() const;
  Thumb thumb() const;
  Part part_at(Point) const;

  Axis axis_;
  Part pressed_ = Part::none;
  bool hot_ = false;
  Point pointer_;        // where the mouse was last, while a part is held
  int32_t grip_ = 0;     // where the thumb is held: pixels from its beginning
  int32_t dragged_ = 0;  // the position under the held thumb
};

}  // namespace kx::ui

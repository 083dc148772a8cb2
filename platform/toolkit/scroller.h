// A scroll bar's range, geometry, look and answers to the mouse. A Scroller is no widget itself. Every widget can have
// two of them at its edges (Widget::set_scroll), and the control ScrollBar is a widget that only shows a Scroller.
#pragma once
#include <algorithm>
#include <optional>
#include <utility>

#include "platform/toolkit/input.h"

namespace kx::ui {

enum class Axis : uint8_t { horizontal, vertical };

// What there is to scroll and where the view stands, in units that the owner chooses, such as rows, lines or pixels.
struct ScrollRange {
  int32_t total = 0;      // how much there is
  int32_t page = 1;       // how much is seen at once
  int32_t position = 0;   // the first unit that is seen
  int32_t line = 1;       // the step of an arrow
  int32_t page_step = 0;  // the step of a press beside the thumb; 0 stands for a page

  int32_t last() const { return std::max(total - page, 0); }  // the last position, or 0 if there is nothing to scroll
  // A horizontal bar counts from the left, but its contents count from where lines begin, which may be on the right.
  // This function converts a position from either way of counting to the other.
  int32_t from_start(int32_t place, bool right_to_left) const { return right_to_left ? last() - place : place; }
  bool operator==(const ScrollRange&) const = default;
};

// What a person wants to do. WM_HSCROLL and WM_VSCROLL have the same codes. `back` means up or to the left, `on` means
// down or to the right. An arrow scrolls by a line, and a press beside the thumb by a page. `first` and `last` lead to
// the ends of the contents. `end` only tells that the person has released the bar.
enum class ScrollCode : uint8_t { line_back, line_on, page_back, page_on, thumb_placed, thumb_moved, first, last, end };

// A Scroller knows where the parts of the bar are, and which part a person holds. It never scrolls anything itself. It
// answers the mouse with requests, and its owner carries these out.
class Scroller {
 public:
  static constexpr int32_t thickness = 16;
  // While an arrow is held, it scrolls again and again. These are the milliseconds before the first repetition and
  // before each further one.
  static constexpr uint32_t first_repeat = 350;
  static constexpr uint32_t next_repeats = 50;
  static constexpr uint32_t repeat_timer = 1;  // the id of the owner's timer for the repetitions
  struct Request {
    ScrollCode code;
    int32_t position = 0;  // set only with thumb_placed and thumb_moved
  };

  explicit Scroller(Axis axis) : axis_(axis) {}
  ScrollRange range;
  Rect bounds;  // has the same coordinates as the canvas and the points below

  int32_t target(Request) const;  // the position to which the request leads
  void paint(Canvas&, Color back, bool enabled, bool focused = false) const;

  // The owner captures the mouse from press to release, calls `repeat` from a timer, and carries out the requests.
  std::optional<Request> press(Point);
  std::optional<Request> drag(Point);
  std::optional<Request> repeat();
  std::optional<Request> release();  // after this request, the owner also sends ScrollCode::end
  bool pressed() const { return pressed_ != Part::none; }
  bool hover(bool over);  // tells that the pointer comes or goes; true if the bar looks different now

 private:
  enum class Part : uint8_t { none, line_back, line_on, page_back, page_on, thumb };
  struct Thumb {
    int32_t start;   // pixels from the bar's beginning
    int32_t length;  // pixels; 0 means that there is no thumb
    int32_t travel;  // how many pixels the thumb can move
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
  int32_t grip_ = 0;     // where the thumb is held, in pixels from its beginning
  int32_t dragged_ = 0;  // the position under the held thumb
};

}  // namespace kx::ui

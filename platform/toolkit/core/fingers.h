// What a person means with a finger (fingers.cpp).
#pragma once
#include <deque>
#include <vector>

#include "platform/toolkit/core/inside.h"

namespace kx::ui {

class Fingers {
 public:
  explicit Fingers(Desktop::State& desktop) : desktop_(desktop) {}

  void follow(const display::Event&);
  std::deque<display::Event> as_mouse;  // what a mouse would have done: it comes before all that waits in the inbox
  void stop_gliding();                  // of what was scrolled and let go

  // What the finger that is about to press has touched. Scripts may have moved other things there since.
  Ref<const Aimed> take_aimed() { return std::exchange(finger_.aimed, nullptr); }

  // The click of a tap has been handled; false if it was no tap. Then the display is to hear of it once.
  bool end_tap() { return std::exchange(finger_.taps, false) && (has_tapped_ = true); }
  bool take_tap() { return std::exchange(has_tapped_, false); }

 private:
  struct Finger {
    // It waits while it may still become a tap, a swipe or a drag. One that halts what was gliding is no tap.
    enum Doing : uint8_t { nothing, waits, halts, presses, scrolls } doing = nothing;
    display::Event down;  // how it has touched the screen
    std::weak_ptr<Widget> touched;
    Ref<const Aimed> aimed;  // what it has touched there; null once a press has taken that over
    bool taps = false;       // the tap hasn't been handled yet
    std::weak_ptr<Widget> scrolled;
    Axis axis = Axis::vertical;
    int32_t start = 0;     // where `scrolled` stood before
    int32_t position = 0;  // where the finger has moved it
    struct Seen {
      uint32_t time;
      int32_t moved;  // pixels along the axis, since it has touched the screen
    };
    std::vector<Seen> trail;
    uint32_t glide_timer = 0;  // runs while what it has scrolled glides on
    uint32_t lifted = 0;       // when that began
    double speed = 0;          // then, in pixels a millisecond
  };

  void put_down(const display::Event&);
  void press(int32_t button, const display::Event& when);
  Ref<Widget> scrolled_by(Point way) const;
  void begin_swipe(Point way);
  void swipe(Point way, uint32_t time);
  void move_scrolled(int32_t pixels);
  void begin_gliding(uint32_t lifted);
  void glide();
  void end_scrolling();

  Desktop::State& desktop_;
  Finger finger_;
  bool has_tapped_ = false;
};

}  // namespace kx::ui

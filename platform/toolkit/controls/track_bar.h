// A thumb on a rail, with the least position at the left or at the top. When the user moves the thumb, the parent gets
// WM_HSCROLL or WM_VSCROLL.
#pragma once
#include "platform/toolkit/fingers.h"
#include "platform/toolkit/widget.h"

namespace kx::ui {

class TrackBar : public Widget, public FollowsFinger {
 public:
  enum class Ticks : uint8_t { after, before, both, none };  // after: below or at the right

  explicit TrackBar(Axis);
  void set_range(int32_t least, int32_t most);
  void set_position(int32_t);  // cut to the range
  int32_t position() const { return position_; }
  void set_selection(int32_t from, int32_t to);  // the part of the rail that is marked; none if both are the same
  // For the next four functions, 0 means the usual size: 1 from mark to mark and for a line, a fifth of the range for a
  // page, 14 pixels for the thumb.
  void set_tick_step(int32_t step) { change(tick_step_, step); }
  void set_line_step(int32_t step) { line_step_ = step; }
  void set_page_step(int32_t step) { page_step_ = step; }
  void set_thumb_size(int32_t pixels) { change(thumb_size_, pixels); }
  void set_thumb_shown(bool on) { change(thumb_shown_, on); }
  void set_ticks(Ticks ticks) { change(ticks_, ticks); }
  void describe(Accessible&) const override;

 private:
  template <class T>
  void change(T& member, T value) {
    if (value == member) return;
    member = value;
    invalidate();
  }
  void paint(Canvas&) override;
  bool on_key(Key) override;
  bool on_key_up(Key) override;
  void on_mouse(const Mouse&) override;
  void on_timer(uint32_t) override;

  // These functions calculate in pixels, as if the bar were horizontal. For a vertical bar, turned() changes such a
  // rectangle into the real one, and back.
  Rect turned(Rect) const;
  Rect rail() const;
  Rect thumb() const;
  int32_t pixel_of(int32_t position) const;
  int32_t position_at(int32_t pixel) const;
  void paint_ticks(Canvas&) const;
  void step(ScrollCode);  // moves by a line or a page, or to an end
  void page_to_pointer();
  void tell(ScrollCode);

  const Axis axis_;
  int32_t least_ = 0;
  int32_t most_ = 100;
  int32_t position_ = 0;
  int32_t selected_from_ = 0;
  int32_t selected_to_ = 0;
  int32_t tick_step_ = 0;
  int32_t line_step_ = 0;
  int32_t page_step_ = 0;
  int32_t thumb_size_ = 0;
  Ticks ticks_ = Ticks::after;
  bool thumb_shown_ = true;
  std::optional<ScrollCode> held_;  // what the held mouse button does: thumb_moved, page_back or page_on
  int32_t pointer_ = 0;             // where the pointer is along the rail
  int32_t grip_ = 0;                // from the middle of the thumb to where it was pressed
};

}  // namespace kx::ui

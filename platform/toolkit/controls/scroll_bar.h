// A scroll bar as a control. It tells its parent what a person asks for, by WM_HSCROLL or WM_VSCROLL, and moves only
// when the parent then calls `set_position`.
#pragma once
#include "platform/toolkit/fingers.h"
#include "platform/toolkit/widget.h"

namespace kx::ui {

// What a key asks of a scroll bar or track bar.
std::optional<ScrollCode> scroll_code_of(Key);

class ScrollBar : public Widget, public FollowsFinger {
 public:
  explicit ScrollBar(Axis axis) : axis_(axis), scroller_(axis) { repaints_when_hot = true; }
  Axis axis() const { return axis_; }
  void set_range(int32_t least, int32_t most);
  void set_position(int32_t);  // cut to the range
  int32_t position() const { return least_ + scroller_.range.position; }
  void describe(Accessible&) const override;

 private:
  void paint(Canvas&) override;
  void restyled() override { scroller_.bounds = client(); }
  bool on_key(Key) override;
  bool on_key_up(Key) override;
  void on_mouse(const Mouse&) override;
  bool on_wheel(Axis, const Mouse&) override;
  void on_timer(uint32_t) override;
  void tell(std::optional<Scroller::Request>);  // repaints, and sends the parent what is asked for, if anything

  const Axis axis_;
  Scroller scroller_;  // counts from 0
  int32_t least_ = 0;
};

}  // namespace kx::ui

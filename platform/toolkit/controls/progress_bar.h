// A bar that fills from the left or from below.
#pragma once
#include "platform/toolkit/widget.h"

namespace kx::ui {

class ProgressBar : public Widget {
 public:
  explicit ProgressBar(Axis axis) : axis_(axis) { opaque = false; }
  int32_t least() const { return least_; }
  int32_t most() const { return most_; }
  int32_t position() const { return position_; }
  void set_range(int32_t least, int32_t most);
  void set_position(int64_t);  // cut to the range
  void set_smooth(bool);       // false: a row of blocks
  void take_step();            // moves on by `step`; beyond one end, the bar goes on from the other
  void describe(Accessible&) const override;

  int32_t step = 10;  // how far take_step() moves the position; may be negative

 private:
  void paint(Canvas&) override;

  const Axis axis_;
  int32_t least_ = 0;
  int32_t most_ = 100;
  int32_t position_ = 0;
  bool smooth_ = false;
};

}  // namespace kx::ui

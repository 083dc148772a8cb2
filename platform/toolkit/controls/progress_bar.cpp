/*
 * Keeps a position within a range and paints the share that is done. Both set_range and take_step
 * change the position through set_position, which clamps it.
 */
#include "platform/toolkit/controls/progress_bar.h"

namespace kx::ui {

void ProgressBar::set_range(int32_t least, int32_t most) {
  least_ = least;
  most_ = std::max(least, most);
  set_position(position_);
  // Needed even if the position stays the same, since its share of the range may have changed.
  invalidate();
}

void ProgressBar::set_position(int64_t wanted) {
  const auto position = int32_t(std::clamp<int64_t>(wanted, least_, most_));
  if (position == position_) return;
  position_ = position;
  invalidate();
}

void ProgressBar::set_smooth(bool on) {
  if (on == smooth_) return;
  smooth_ = on;
  invalidate();
}

void ProgressBar::take_step() {
  const int64_t reach = int64_t(most_) - least_;
  int64_t way = int64_t(position_) - least_ + step;  // from the start of the range
  const bool is_beyond = way < 0 || way > reach;
  // In a range of 0 to 100, a step of 10 from 95 gives 105 and wraps to 5, and a step of -10 from
  // 5 wraps to 95. Exactly 100 stays. A reach of 0 would divide by zero.
  if (reach && is_beyond) way = (way % reach + reach) % reach;  // the remainder, never below 0
  set_position(least_ + way);
}

void ProgressBar::describe(Accessible& about) const {
  about.role = "progress bar";
  about.now = position_;
  about.least = least_;
  about.most = most_;
}

void ProgressBar::paint(Canvas& canvas) {
  double done = 0;
  if (most_ > least_) done = double(position_ - least_) / (most_ - least_);
  const unsigned state = enabled() ? look::normal : look::disabled;
  look::progress_bar(canvas, client(), done, smooth_, axis_ == Axis::vertical, state);
}

}  // namespace kx::ui

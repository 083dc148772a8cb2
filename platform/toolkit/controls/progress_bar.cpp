#include "platform/toolkit/controls/progress_bar.h"

namespace kx::ui {

void ProgressBar::set_range(int32_t least, int32_t most) {
  least_ = least;
  most_ = std::max(least, most);
  set_position(position_);
  invalidate();
}

void ProgressBar::set_position(int64_t wanted) {
  const auto position = int32_t(std::clamp<int64_t>(wanted, least_, most_));
  if (std::exchange(position_, position) != position) invalidate();
}

void ProgressBar::set_smooth(bool on) {
  if (std::exchange(smooth_, on) != on) invalidate();
}

void ProgressBar::take_step() {
  const int64_t reach = most_ - least_;
  const int64_t way = int64_t(position_) - least_ + step;
  set_position(least_ + (!reach || (way >= 0 && way <= reach) ? way : (way % reach + reach) % reach));
}

void ProgressBar::describe(Accessible& about) const {
  about.role = "progress bar";
  about.now = position_;
  about.least = least_;
  about.most = most_;
}

void ProgressBar::paint(Canvas& canvas) {
  const double done = most_ > least_ ? double(position_ - least_) / (most_ - least_) : 0;
  look::progress_bar(canvas, client(), done, smooth_, axis_ == Axis::vertical, look::when(!enabled(), look::disabled));
}

}  // namespace kx::ui

// Pictures and clips.
#include "platform/toolkit/controls/picture.h"

#include <utility>

#include "platform/toolkit/desktop.h"
#include "platform/toolkit/look.h"

namespace kx::ui {
namespace {

// A picture can leave copies of itself on the window, as if it were a rubber stamp (Picture::stamp). They lie behind
// the controls, until the window is painted afresh.
class Stamp final : public Widget {
 public:
  draw::ImageRef image;
  size_t frame = 0;
  Rect area;  // where the image lies within the stamp
  bool inverted = false;

 private:
  void paint(Canvas& canvas) override {
    if (image) canvas.image(*image, area, frame);
    else look::placeholder(canvas, client());
    if (inverted) canvas.invert(client());
  }
};

// Ends a stamp when it is painted for the second time. A stamp gets WM_PAINT only when everything around it is painted
// afresh, and then the stamps are to disappear. A stamp that was left on a hidden window is painted for the first time
// when the window is shown, and that first time doesn't end it.
class Wiper final : public Filter {
 public:
  explicit Wiper(Widget& stamp) : stamp_(stamp), was_seen_(stamp.showing()) {}
  int32_t procedure(const Message& message) override {
    if (message.message == WM_PAINT) {
      const bool paints_again = was_seen_;
      was_seen_ = true;
      if (paints_again) stamp_.end();
    }
    return stamp_.behave(message);
  }

 private:
  Widget& stamp_;
  bool was_seen_;
};

}  // namespace

// ---- Animator

void Animator::set(draw::ImageRef image) {
  image_ = std::move(image);
  frame_ = 0;
  played_ = 0;
  if (waiting_) {
    waiting_ = false;
    owner_.stop_timer(timer);
  }
  owner_.invalidate();
}

// Painting a frame starts the timer for the next one, unless the picture stands still or has played to its end. A
// picture whose file says 0 plays never ends.
void Animator::paint(Canvas& canvas, Rect area, bool moving) {
  if (!image_) return;
  canvas.image(*image_, area, frame_);
  if (!moving || waiting_) return;
  const bool finished = frame_ + 1 == image_->frames() && played_ + 1 == image_->plays();
  if (image_->frames() <= 1 || finished) return;
  waiting_ = true;
  owner_.start_timer(timer, image_->delay(frame_));
}

void Animator::on_timer(uint32_t id) {
  if (id != timer || !waiting_) return;
  waiting_ = false;
  owner_.stop_timer(timer);
  frame_ = (frame_ + 1) % image_->frames();
  if (frame_ == 0 && image_->plays()) ++played_;
  owner_.invalidate();
}

// ---- Picture

Picture::Picture() {
  opaque = false;
  tells_double_clicks = true;
  repaints_when_hot = false;  // unlike other buttons, it looks the same under the pointer
}

void Picture::set_stretched(bool on) {
  stretched_ = on;
  invalidate();
}
void Picture::set_inverted(bool on) {
  inverted_ = on;
  invalidate();
}
void Picture::set_shows_focus(bool on) {
  shows_focus_ = on;
  invalidate();
}

Rect Picture::picture_area() const {
  if (stretched_ || !image()) return client();
  return Rect{0, 0, image()->size().width, image()->size().height};
}

void Picture::paint(Canvas& canvas) {
  if (image()) animator_.paint(canvas, picture_area());
  else look::placeholder(canvas, client());
  if (inverted_) canvas.invert(client());
  if (shows_focus_ && focused()) look::focus_ring(canvas, client().inset(1));
}

void Picture::stamp(Point in_parent) {
  constexpr size_t most_stamps = 1000;
  const Ref<Widget> paper = parent();
  if (!paper) return;
  const Rect place = client().moved(in_parent);

  // An old stamp in the same place gives way. If there are too many stamps, the oldest one goes as well.
  bool oldest_must_go = stamps_.size() >= most_stamps;
  for (const std::weak_ptr<Widget>& entry : std::vector(stamps_)) {  // a copy, since ending a widget may run scripts
    const Ref<Widget> old = entry.lock();
    if (!old) continue;
    if (oldest_must_go || old->bounds() == place) old->end();
    oldest_must_go = false;
  }
  std::erase_if(stamps_, [](const std::weak_ptr<Widget>& entry) {
    const Ref<Widget> stamp = entry.lock();
    return !stamp || stamp->ended();
  });

  const auto stamp = std::make_shared<Stamp>();
  stamp->image = image();
  stamp->frame = animator_.frame();
  stamp->area = picture_area();
  stamp->inverted = inverted_;
  stamp->backdrop = true;
  stamp->opaque = false;
  stamp->set_bounds(place);
  stamp->begin(paper.get());  // on top of all other backdrops
  stamp->set_visible(true);
  stamp->set_filter(std::make_shared<Wiper>(*stamp));
  stamps_.push_back(stamp);
  stamp->update();  // paints at once, without the WM_PAINT that would end the stamp
}

// ---- Animation

Animation::Animation() {
  opaque = false;
  tells_double_clicks = true;
  repaints_when_hot = false;
}

void Animation::set_clip(draw::ImageRef clip) {
  stop();
  clip_ = std::move(clip);
  show(0);
}

void Animation::set_centered(bool on) {
  centered_ = on;
  invalidate();
}

bool Animation::play(int32_t from, int32_t to, int32_t times) {
  if (!clip_ || from < 0 || times == 0) return false;
  // `to` can be -1, which as a size_t is larger than any frame's number.
  const size_t last = std::min(size_t(to), clip_->frames() - 1);
  if (size_t(from) > last) return false;
  stop();
  first_ = size_t(from);
  last_ = last;
  if (first_ != last_) {
    times_ = times;
    tell(started);
  }
  show(first_);
  return true;
}

bool Animation::stop() {
  if (times_) {
    times_ = 0;
    stop_timer(Animator::timer);
    tell(stopped);
  }
  return clip_ != nullptr;
}

void Animation::show(size_t frame) {
  frame_ = frame;
  invalidate();
  // An endless clip that nobody can see mustn't keep the application alive.
  const bool endless = times_ < 0;
  const bool goes_on = endless ? desktop().has_user() : times_ > 0;
  if (goes_on) start_timer(Animator::timer, clip_->delay(frame));
}

void Animation::on_timer(uint32_t) {
  stop_timer(Animator::timer);
  if (!times_) return;
  if (frame_ < last_) return show(frame_ + 1);
  if (times_ == 1) {
    stop();
    return;
  }
  if (times_ > 0) --times_;
  show(first_);
}

void Animation::tell(Code code) {
  const Ref<Widget> around = parent();
  if (around) around->post(WM_COMMAND, uint32_t(pack_words(id, code)), int32_t(handle()));
}

void Animation::paint(Canvas& canvas) {
  if (!clip_) return;
  const auto [width, height] = clip_->size();
  Rect place{0, 0, width, height};
  if (centered_) place = client().middle(width, height);
  canvas.image(*clip_, place, frame_);
}

}  // namespace kx::ui

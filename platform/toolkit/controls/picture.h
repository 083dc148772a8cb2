// Controls that show a picture or play a clip, and the Animator, which moves animated pictures.
#pragma once
#include "platform/toolkit/controls/button.h"

namespace kx::ui {

// The picture of a widget, frame by frame if it has several. The time of a frame runs only once it has been painted, so
// a picture that nobody sees costs nothing. The widget calls `paint` and `on_timer` from its own functions of that
// name.
class Animator {
 public:
  static constexpr uint32_t timer = 13;  // its id among the widget's timers
  explicit Animator(Widget& owner) : owner_(owner) {}
  const draw::ImageRef& image() const { return image_; }
  size_t frame() const { return frame_; }
  void set(draw::ImageRef);
  void paint(Canvas&, Rect, bool moving = true);  // `moving` is false: the picture stands still at this frame
  void on_timer(uint32_t id);

 private:
  Widget& owner_;
  draw::ImageRef image_;
  size_t frame_ = 0;
  uint32_t played_ = 0;   // how often all frames have been shown; counted only if the file limits that
  bool waiting_ = false;  // the timer for the next frame is running
};

// A control with a picture. Without a picture, a dotted frame shows where it would be.
class Picture : public Button {
 public:
  Picture();
  const draw::ImageRef& image() const { return animator_.image(); }
  void set_image(draw::ImageRef image) { animator_.set(std::move(image)); }
  // True: the picture fills the client area; false: it has its own size, in the upper left corner.
  void set_stretched(bool);
  void set_inverted(bool);
  void set_shows_focus(bool);
  // Leaves a copy of the picture on the parent widget, until the whole parent is painted afresh.
  void stamp(Point in_parent);
  void describe(Accessible& about) const override { about.role = "image"; }

 protected:
  void paint(Canvas&) override;
  void on_timer(uint32_t id) override { animator_.on_timer(id); }

 private:
  Rect picture_area() const;
  Animator animator_{*this};
  std::vector<std::weak_ptr<Widget>> stamps_;  // the oldest first
  bool stretched_ = true;
  bool inverted_ = false;
  bool shows_focus_ = false;
};

// A control that plays frames of a clip when play() is called. It counts its frames itself, without an Animator.
class Animation : public Button {
 public:
  enum Code { started = 670, stopped };  // the parent gets these codes by a posted WM_COMMAND
  Animation();
  const draw::ImageRef& clip() const { return clip_; }
  void set_clip(draw::ImageRef);  // stops the old clip, and shows the first frame of the new one
  void set_centered(bool);
  // Plays the frames from `from` to `to`, `times` times. `to` is -1 or too high: up to the last frame. `times` is -1:
  // for ever. Answers false if there is no clip or no frame `from`, if `to` comes before it, or if `times` is 0. A
  // single frame is only shown, and the parent isn't told.
  bool play(int32_t from, int32_t to, int32_t times);
  bool stop();  // false without a clip
  void describe(Accessible& about) const override { about.role = "animation"; }

 protected:
  void paint(Canvas&) override;
  void on_timer(uint32_t) override;

 private:
  void show(size_t frame);
  void tell(Code);
  draw::ImageRef clip_;
  size_t frame_ = 0;
  // The frames that are played.
  size_t first_ = 0;
  size_t last_ = 0;
  // How often the frames are still to be played, including the current time; 0: the clip stands still; below 0: for
  // ever.
  int32_t times_ = 0;
  bool centered_ = true;
};

}  // namespace kx::ui

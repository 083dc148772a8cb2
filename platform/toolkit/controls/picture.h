// Controls that show a picture or play a clip, and the part that lets an animated picture move.
#pragma once
#include "platform/toolkit/controls/button.h"

namespace kx::ui {

// A widget's picture. The next frame is only called for when one has been painted, so what isn't seen costs nothing.
// The widget hands its on_timer on.
class Animator {
 public:
  static constexpr uint32_t timer = 13;
  explicit Animator(Widget& owner) : owner_(owner) {}
  const draw::ImageRef& image() const { return image_; }
  size_t frame() const { return frame_; }
  void set(draw::ImageRef);
  void paint(Canvas&, Rect, bool moving = true);
  void on_timer(uint32_t id);

 private:
  Widget& owner_;
  draw::ImageRef image_;
  size_t frame_ = 0;
  uint32_t played_ = 0;
  bool waiting_ = false;
};

// A picture of the application's. Without one, a dotted frame shows where it would be.
class Picture : public Button {
 public:
  Picture();
  const draw::ImageRef& image() const { return animator_.image(); }
  void set_image(draw::ImageRef image) { animator_.set(std::move(image)); }
  void set_stretched(bool);  // to the client area; else it has its own size, in the upper left corner
  void set_inverted(bool);
  void set_shows_focus(bool);
  // Leaves a copy of what it shows on its parent, until that is painted afresh.
  void stamp(Point in_parent);
  void describe(Accessible& about) const override { about.role = "image"; }

 protected:
  void paint(Canvas&) override;
  void on_timer(uint32_t id) override { animator_.on_timer(id); }

 private:
  Rect picture_area() const;
  Animator animator_{*this};
  std::vector<std::weak_ptr<Widget>> stamps_;
  bool stretched_ = true;
  bool inverted_ = false;
  bool shows_focus_ = false;
};

// Plays frames of a clip, when it is told to.
class Animation : public Button {
 public:
  enum Code { started = 670, stopped };  // they are posted
  Animation();
  const draw::ImageRef& clip() const { return clip_; }
  void set_clip(draw::ImageRef);  // stops, and shows its first frame
  void set_centered(bool);
  // -1: to the last frame, for ever. False without a clip or such frames. A single frame is only shown.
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
  size_t first_ = 0;
  size_t last_ = 0;
  int32_t times_ = 0;  // still to play, with the current one
  bool centered_ = true;
};

}  // namespace kx::ui

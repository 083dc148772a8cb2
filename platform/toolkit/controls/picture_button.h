// A button with a picture, which may be animated, and a text over it.
#pragma once
#include "platform/toolkit/controls/button.h"

namespace kx::ui {

class PictureButton : public PushButton {
 public:
  static constexpr int32_t margin = 3;  // around the picture
  enum class Fit : uint8_t {
    stretched,
    original,
    icon,  // beside the text, or in the middle without one; never distorted
  };

  void set_picture(draw::ImageRef, Fit);
  const draw::ImageRef& picture() const { return picture_; }
  void set_text_place(draw::Align, draw::VerticalAlign, bool wrap);

 protected:
  void paint(Canvas&) override;
  void on_timer(uint32_t) override;

 private:
  Rect take_picture_place(Rect& content) const;
  void wait_for_frame();

  draw::ImageRef picture_;
  Fit fit_ = Fit::stretched;
  draw::Label label_{.align = draw::Align::center, .mnemonic = true};
  size_t frame_ = 0;
  uint32_t played_ = 0;
};

}  // namespace kx::ui

// A button with a picture, which may be animated, and a text over it.
#pragma once
#include "platform/toolkit/controls/picture.h"

namespace kx::ui {

class PictureButton : public PushButton {
 public:
  static constexpr int32_t margin = 3;  // pixels around the picture
  enum class Fit : uint8_t {
    stretched,  // over the whole button
    original,   // in its own size, in the upper left corner
    icon,       // square, beside the text or, without one, in the middle
  };

  void set_picture(draw::ImageRef, Fit);
  void set_text_place(draw::Align, draw::VerticalAlign, bool wrap);

 protected:
  void paint(Canvas&) override;
  void on_timer(uint32_t id) override { picture_.on_timer(id); }

 private:
  Rect take_picture_place(Rect& content) const;

  Animator picture_{*this};
  Fit fit_ = Fit::stretched;
  draw::Label label_{.align = draw::Align::center, .mnemonic = true};
};

}  // namespace kx::ui

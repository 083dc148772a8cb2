// The line of text at the foot of a frame. Mouse messages over this line go to the frame.
#pragma once
#include "platform/toolkit/widget.h"

namespace kx::ui {

class StatusLine final : public Widget {
 public:
  StatusLine() { set_font({.height = 11}); }                           // pixels
  int32_t height() const { return draw::metrics(font()).height + 5; }  // with some room above and below the text
  Hit hit_test(Point) const override { return Hit::nothing; }

  void describe(Accessible& about) const override {
    about.role = "statusbar";
    about.name = text();
  }

 private:
  void paint(Canvas& canvas) override {
    const bool mirrored = parent() && parent()->right_to_left();  // follows the frame
    look::status_line(canvas, client());
    canvas.label(text(), client().inset(7, 0), font(), text_color(),
                 {.align = look::start_align(mirrored), .ellipsis = true, .right_to_left = mirrored});
  }
};

}  // namespace kx::ui

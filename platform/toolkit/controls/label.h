// A text that stands in a window, wrapped to its width. It can be clicked.
#pragma once
#include "platform/toolkit/controls/button.h"

namespace kx::ui {

class Label : public Button {
 public:
  Label();
  void assign(std::u16string_view text) { on_text(text); }  // sets the text without the message that set_text sends
  void set_align(draw::Align);
  void set_hatch(draw::Hatch);  // behind the text, in its colour
  void set_box_color(Color);    // the colour of the border `box`
  void set_shows_focus(bool);
  void set_greys_when_disabled(bool);
  void describe(Accessible&) const override;

 protected:
  void paint(Canvas& canvas) override { paint_text(canvas, font(), text_color()); }
  void paint_text(Canvas&, const Font&, Color);
  void paint_frame(Canvas&) override;

 private:
  draw::Align align_ = draw::Align::left;
  draw::Hatch hatch_ = draw::Hatch::none;
  std::optional<Color> box_color_;
  bool shows_focus_ = false;
  bool greys_ = true;
};

// A label that looks like a link: blue and underlined, unless a script has given it another colour.
class Link : public Label {
 public:
  Cursor cursor_at(Point) const override;
  void describe(Accessible&) const override;

 protected:
  void paint(Canvas&) override;
};

}  // namespace kx::ui

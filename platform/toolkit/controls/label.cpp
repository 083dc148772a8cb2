/*
 * Paints a wrapped text that can be clicked, and a link as a variant of it. Button handles the
 * presses and the focus. Label and Link both draw through paint_text, to which Link passes its own
 * font and colour unless the text colour was changed.
 */
#include "platform/toolkit/controls/label.h"

#include "platform/toolkit/look.h"

namespace kx::ui {

// A label works like a button, but doesn't look like one.
Label::Label() {
  // The second press of a double click then sends double_clicked and starts no new press, so
  // letting go sends no second click.
  tells_double_clicks = true;
  repaints_when_hot = false;
}

void Label::set_align(draw::Align align) {
  align_ = align;
  invalidate();
}
void Label::set_hatch(draw::Hatch hatch) {
  hatch_ = hatch;
  invalidate();
}
void Label::set_box_color(Color color) {
  box_color_ = color;
  invalidate();
}
void Label::set_shows_focus(bool on) {
  shows_focus_ = on;
  invalidate();
}
void Label::set_greys_when_disabled(bool on) {
  greys_ = on;
  invalidate();
}

void Label::paint_text(Canvas& canvas, const Font& font, Color color) {
  if (hatch_ != draw::Hatch::none) canvas.fill(client(), {draw::transparent, hatch_, text_color()});
  const bool greyed = greys_ && !enabled();
  // Grey replaces the link colour, too, since Link also paints through here.
  const Color ink = greyed ? Color(look::grey_text) : color;
  canvas.label(text(), client(), font, ink,
               {.align = align_,
                .vertical = draw::VerticalAlign::top,
                .wrap = true,
                .mnemonic = true,
                .right_to_left = right_to_left()});
  if (shows_focus_ && focused()) look::focus_ring(canvas, client());
}

// Unlike the border of a field, the border of a label looks the same with and without the focus.
void Label::paint_frame(Canvas& canvas) {
  Color line = look::frame;
  if (border() == Border::box && box_color_) line = *box_color_;
  look::border(canvas, {0, 0, bounds().width, bounds().height}, border(), back_color(), look::normal, line);
}

void Label::describe(Accessible& self) const { self.role = "label"; }

void Link::paint(Canvas& canvas) {
  // The colour look::ink counts as not set; with any other colour, no underline is added.
  if (text_color() != look::ink) return paint_text(canvas, font(), text_color());
  Font underlined = font();
  underlined.underline = true;
  const Color behind = ground().back_color();
  paint_text(canvas, underlined, look::link_on(behind));
}

Cursor Link::cursor_at(Point at) const {
  // A cursor that Label supplies wins over the pointer.
  const Cursor own = Label::cursor_at(at);
  if (own) return own;
  return Cursor{"pointer"};
}

void Link::describe(Accessible& self) const { self.role = "link"; }

}  // namespace kx::ui

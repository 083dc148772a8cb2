#include "platform/toolkit/controls/group_box.h"

#include "platform/toolkit/look.h"

namespace kx::ui {

void GroupBox::set_line_style(Border style) {
  const bool has_depth = style == Border::lowered || style == Border::raised;
  line_style_ = has_depth ? style : Border::box;
  invalidate();
}

void GroupBox::paint(Canvas& canvas) {
  const draw::Label style{.mnemonic = true, .ellipsis = true, .right_to_left = right_to_left()};
  // The part of the top edge that a title can use.
  Rect strip = client().inset(9, 0).cut_top(draw::metrics(font()).height);
  int32_t width = 0;
  if (!text().empty()) width = draw::measure(text(), font(), {.mnemonic = true}).width;
  const Rect title = look::cut_start(strip, width, right_to_left());
  const Rect gap = width ? title.inset(-3, 0) : Rect();
  Rect line = client();
  line.cut_top(title.height / 2);  // the line runs through the middle of the title
  look::group_box(canvas, line, gap, line_style_);
  const Color ink = enabled() ? text_color() : Color(look::grey_text);
  canvas.label(text(), title, font(), ink, style);
}

void GroupBox::describe(Accessible& self) const { self.role = "grouping"; }

}  // namespace kx::ui

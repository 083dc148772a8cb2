// A button with a picture and a text: where the two go, and painting. An animated picture stands still while the button
// is pressed.
#include "platform/toolkit/controls/picture_button.h"

#include "platform/text/text.h"
#include "platform/toolkit/look.h"

namespace kx::ui {
namespace {

// In pixels
constexpr int32_t beside_text = 2;
constexpr int32_t before_icon = 5;

}  // namespace

void PictureButton::set_picture(draw::ImageRef picture, Fit fit) {
  picture_.set(std::move(picture));
  fit_ = fit;
  invalidate();
}

void PictureButton::set_text_place(draw::Align align, draw::VerticalAlign vertical, bool wrap) {
  label_ = {.align = align, .vertical = vertical, .wrap = wrap, .mnemonic = true};
  invalidate();
}

// Where the picture is painted. `content` is the room for picture and text; if the picture stands in front of the text,
// its room is cut off `content`.
Rect PictureButton::take_picture_place(Rect& content) const {
  const Size size = picture_.image()->size();
  if (fit_ == Fit::stretched) return content;
  if (fit_ == Fit::original) return {content.x, content.y, size.width, size.height};
  const int32_t side = std::min({size.height, content.width, content.height});  // of an icon, which is square
  if (text().empty()) return content.middle(side, side);
  const int32_t text_height = draw::measure(text(), font(), label_, content.width - 2 * beside_text).height;
  const bool has_room = content.height >= side + text_height;
  if (label_.vertical != draw::VerticalAlign::middle && has_room) {
    Rect rest = content;
    if (label_.vertical == draw::VerticalAlign::top) rest.cut_top(text_height);
    else rest.cut_bottom(text_height);
    return rest.middle(side, side);
  }
  // In the middle, or without room above or below the text, the icon stands in front of it.
  content.cut_left(before_icon);
  return content.cut_left(side).middle(side, side);
}

// The default button is filled with a colour in which a picture could hardly be seen. So a default button with a
// picture has a ring instead.
void PictureButton::paint(Canvas& canvas) {
  const unsigned state = plate_state();
  const bool is_default = state & look::preferred;
  const unsigned unfilled = state & ~unsigned(look::preferred);
  const Color ink = look::button(canvas, client(), picture_.image() ? unfilled : state);
  if (picture_.image() && is_default) canvas.ring(client(), look::accent, 3);
  Rect content = client().inset(margin);
  if (picture_.image()) {
    const Canvas::Clipped clipped(canvas, content);
    const int32_t sunk = pressed() ? 1 : 0;  // pixels
    const Rect place = take_picture_place(content).moved(sunk, sunk);
    picture_.paint(canvas, place, /*moving=*/!pressed());
  }
  // A text in the middle may use the picture's margin above and below.
  const int32_t above_text = label_.vertical == draw::VerticalAlign::middle ? -margin : 2;
  draw::Label label = label_;
  label.right_to_left = runs_from_right(text());
  canvas.label(text(), content.inset(beside_text, above_text), font(), ink, label);
}

}  // namespace kx::ui

// The class picturebutton.
#include "platform/toolkit/controls/picture_button.h"

#include "features/windows/controls/command_button.h"
#include "features/windows/resources.h"
#include "platform/text/text.h"
#include "runtime/typedef/ids/picturebutton.h"

namespace kx {
namespace {

namespace f = ids::picturebutton;
using ui::PictureButton;

class PictureButtonRecord : public ButtonRecord {
 public:
  std::u16string loaded;  // the name of the picture that it shows
};

// Loads the picture for the button's state. A button with the picture's own size then takes that, too.
void set_picture(CtlData& c, const Field&) {
  using enum PictureButton::Fit;
  std::u16string& loaded = static_cast<PictureButtonRecord&>(c).loaded;
  const std::u16string name = c.text(c.flag(f::enabled) ? f::picturename : f::disabledname);
  const bool names_picture = c.assigned == f::picturename || c.assigned == f::disabledname;
  if (names_picture && same_name(name, loaded)) return;
  loaded = name;

  const auto load = c.flag(f::map3dcolors) ? FN_ResCreateBitmap3D : FN_ResCreateBitmap;
  draw::ImageRef picture;
  if (!name.empty()) picture = load(c.runtime, name);
  const bool stock = picture && name.substr(0, name.find_last_not_of(u' ') + 1).ends_with(u'!');
  PictureButton::Fit fit = c.flag(f::originalsize) ? original : stretched;
  if (stock) fit = icon;
  c.as<PictureButton>().set_picture(picture, fit);

  const bool resizes = c.assigned && c.assigned != f::enabled;
  if (!picture || !c.flag(f::originalsize)) return;
  if (!resizes) return;
  const ui::Rect now = c.bounds();
  const ui::Size size = picture->size();
  c.set_bounds({now.x, now.y, size.width + 2 * PictureButton::margin, size.height + 2 * PictureButton::margin});
}

// The values of `vtextalign`: 0 takes several lines, from the top; 1 to 3 are the top, the middle and the bottom.
void set_text_place(CtlData& c, const Field&) {
  using enum draw::VerticalAlign;
  const int32_t place = c.number(f::vtextalign);
  draw::VerticalAlign across = top;
  if (place == 2) across = middle;
  if (place == 3) across = bottom;
  c.as<PictureButton>().set_text_place(draw::Align(c.choice(f::htextalign, 2)), across, place == 0);
}

constexpr Field fields[] = {
    {set_picture, {f::picturename, f::disabledname, f::originalsize, f::map3dcolors, f::enabled}},
    {set_text_place, {f::htextalign, f::vtextalign}},
    {set<&PictureButton::set_tip>, {f::fluxtiptext}},
};

}  // namespace

extern const ControlClass picture_button{
    .make = make_control<PictureButton, PictureButtonRecord>, .base = &command_button, .fields = fields};

}  // namespace kx

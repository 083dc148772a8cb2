// The class picturebutton.
#include "platform/toolkit/controls/picture_button.h"

#include "features/windows/controls/command_button.h"
#include "features/windows/resources.h"
#include "platform/text/text.h"
#include "runtime/typedef/ids/picturebutton.h"

namespace kx {
namespace {

namespace f = ids::picturebutton;  // the fields
using ui::PictureButton;

class PictureButtonRecord : public ButtonRecord {
 public:
  std::u16string loaded;  // the name of the picture that it shows
  FileReading file;       // and its file
};

void set_picture(CtlData& control, const Field&) {
  using enum PictureButton::Fit;
  PictureButtonRecord& record = static_cast<PictureButtonRecord&>(control);
  const uint32_t shown = control.flag(f::enabled) ? f::picturename : f::disabledname;
  const std::u16string name = control.text(shown);
  const bool names_picture = control.assigned == f::picturename || control.assigned == f::disabledname;
  const bool is_new = control.assigned == shown && FN_ResHasNewPicture(control.runtime, name, record.file);
  if (names_picture && same_name(name, record.loaded) && !is_new) return;
  record.loaded = name;

  const auto load = control.flag(f::map3dcolors) ? FN_ResCreateBitmap3D : FN_ResCreateBitmap;
  draw::ImageRef picture;
  if (!name.empty()) picture = load(control.runtime, name, &record.file);
  // The names of pictures that every application has end with "!"; blanks may follow.
  const bool stock = picture && name.substr(0, name.find_last_not_of(u' ') + 1).ends_with(u'!');
  PictureButton::Fit fit = control.flag(f::originalsize) ? original : stretched;
  if (stock) fit = icon;
  control.as<PictureButton>().set_picture(picture, fit);

  // At creation the button has the size that its fields give it. It also keeps its size when it is enabled or disabled.
  const bool resizes = control.assigned && control.assigned != f::enabled;
  if (!picture || !control.flag(f::originalsize) || !resizes) return;
  const ui::Rect now = control.bounds();
  const ui::Size size = picture->size();
  control.set_bounds({now.x, now.y, size.width + 2 * PictureButton::margin, size.height + 2 * PictureButton::margin});
}

// The values of `vtextalign`: 0 takes several lines, from the top; 1 to 3 are the top, the middle and the bottom.
void set_text_place(CtlData& control, const Field&) {
  using enum draw::VerticalAlign;
  const int32_t value = control.number(f::vtextalign);
  draw::VerticalAlign vertical = top;
  if (value == 2) vertical = middle;
  if (value == 3) vertical = bottom;
  const auto horizontal = draw::Align(control.choice(f::htextalign, /*last=*/2));
  control.as<PictureButton>().set_text_place(horizontal, vertical, /*wrap=*/value == 0);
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

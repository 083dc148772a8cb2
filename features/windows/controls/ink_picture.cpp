// The class inkpicture.
#include "features/windows/controls/ink.h"
#include "features/windows/method.h"
#include "features/windows/resources.h"
#include "platform/draw/encode.h"
#include "platform/file/paths.h"
#include "platform/file/safe_update.h"
#include "platform/file/whole_file.h"
#include "platform/toolkit/ink/ink_file.h"
#include "platform/toolkit/ink/ink_pad.h"
#include "runtime/typedef/ids/inkpicture.h"
#include "runtime/typedef/ids/types.h"

namespace kx {
namespace {

namespace f = ids::inkpicture;  // the fields
using ui::InkPad;
using File = std::vector<uint8_t>;  // the bytes of a file

constexpr int32_t got_focus = 504;  // the code of the notice; losing the focus has the code that buttons have

// The event for a new size gets the control's corners in pixels, as scripts measure all that concerns ink.
class InkPictureRecord : public InkRecord {
 public:
  std::u16string ink_file;  // the file that was last loaded or saved

  int32_t procedure(const Message& m) override {
    const int32_t answer = InkRecord::procedure(m);
    if (m.message != WM_SIZE || !live) return answer;
    const ui::Rect at = widget->bounds();
    trigger(kxm_inkpsizechanged, {node_long(at.x), node_long(at.y), node_long(at.right()), node_long(at.bottom())});
    return answer;
  }
};

void set_picture(CtlData& control, const Field&) {
  const std::u16string name = control.text(f::picturefilename);
  draw::ImageRef picture;
  if (!name.empty()) picture = FN_ResCreateBitmap(control.runtime, name);
  control.as<InkPad>().set_picture(picture);
}

void set_margins(CtlData& control, const Field&) {
  control.as<InkPad>().set_margins({control.number(f::marginx), control.number(f::marginy)});
}

constexpr Field fields[] = {
    {FN_FieldSetPointer, {f::pointer}},
    {FN_FieldSetBackColor, {f::backcolor}},
    {FN_FieldSetEnabled, {f::enabled}},
    {FN_FieldSetBorder, {f::border, f::borderstyle}},
    {[](CtlData& control, const Field& row) { set_pen(control.as<InkPad>().pen, control, row); },
     {f::inkcolor, f::inktransparency, f::inkwidth, f::inkheight, f::pentip, f::inkantialiased, f::ignorepressure}},
    {set<&InkPad::set_pen_end_erases>, {f::autoerase}},
    {set<&InkPad::set_collects>, {f::collectionmode}},
    {set<&InkPad::set_shows_while_drawing>, {f::dynamicrendering}},
    {set<&InkPad::set_tool>, {f::editmode}},
    {set<&InkPad::set_erases_points>, {f::erasermode}},
    {set<&InkPad::set_eraser_width>, {f::eraserwidth}},
    {set<&InkPad::set_high_contrast>, {f::highcontrastink}},
    {set<&InkPad::set_takes_ink>, {f::inkenabled}},
    {set_margins, {f::marginx, f::marginy}},
    {set<&InkPad::set_fit>, {f::picturesizemode}},
    {set_picture, {f::picturefilename}},
    {set<&InkPad::set_tip>, {f::fluxtiptext}},
};

constexpr NoticeRow notices[] = {
    {.code = InkPad::gestured, .event = kxm_none, .after = raise_gesture<kxm_inkpgesture>},
    {InkPad::stroked, kxm_inkpstroke},
    {InkPad::selection_changing, kxm_inkpselectionchanging},
    {InkPad::selection_changed, kxm_inkpselectionchanged},
};

// ---- Loading and saving

// 1, or -1 for bytes that are no ink; then the old ink stays.
int32_t load_ink(InkPictureRecord& control, Bytes bytes, Text name) {
  std::optional<ui::Ink> ink = ui::read_ink(bytes);
  if (!ink) return -1;
  control.as<InkPad>().set_ink(std::move(*ink));
  control.ink_file = name;
  return 1;
}

int32_t show_picture(InkPad& pad, const draw::ImageRef& picture) {
  if (!picture) return -1;
  pad.set_picture(picture);
  return 1;
}

// An enumerated argument that a script may leave out.
using Choice = std::optional<int16_t>;

// A number that the enumeration doesn't have, also a negative one, counts as its first value.
File ink_bytes(const InkPad& pad, Choice format, Choice packing) {
  const auto known = [](Choice given, auto last) {
    const int16_t number = given.value_or(0);
    const bool has_value = number >= 0 && number <= int16_t(last);
    return decltype(last)(has_value ? number : 0);
  };
  return ui::write_ink(pad.ink(), known(format, ui::InkFormat::base64_gif), known(packing, ui::InkPacking::none));
}

// What can be seen, as the file of a picture. An unknown format counts as JPEG.
File picture_bytes(InkPad& pad, int16_t format, std::optional<bool> with_ink) {
  const bool has_format = format >= 0 && format <= int16_t(draw::FileType::png);
  const draw::FileType type = has_format ? draw::FileType(format) : draw::FileType::jpeg;
  return draw::encode(*pad.snapshot(with_ink.value_or(true)), type);
}

// After a failure the old file is as it was.
int32_t save_file(Text name, const File& bytes) {
  if (bytes.empty() || name.empty()) return -1;
  const bool saved = replace_file(native_path(name), {reinterpret_cast<const char*>(bytes.data()), bytes.size()});
  return saved ? 1 : -1;
}

// Puts the bytes into the variable. -1 if there are no bytes, or if the variable was null.
int32_t save_blob(ObThis* s, RefPackage* variable, const File& bytes) {
  const OBDATA* const place = variable ? referred_place(s, *variable) : nullptr;
  if (!place || place->is_null()) return -1;
  ot_assign_ref_blob(s, variable, bytes);
  return bytes.empty() ? -1 : 1;
}

}  // namespace

extern const ControlClass ink_picture{.make = make_control<InkPad, InkPictureRecord>,
                                      .base = &button_like,
                                      .fields = fields,
                                      .notices = notices,
                                      .focus = {got_focus, button_code::lost_focus}};

// ---- Functions

int32_t fnInkPictureLoadInk(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](InkPictureRecord& control, Text name) {
    const std::optional<std::string> file = read_whole_file(native_path(name));
    if (!file) return -1;
    return load_ink(control, {reinterpret_cast<const uint8_t*>(file->data()), file->size()}, name);
  });
}

int32_t fnInkPictureLoadInkBlob(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](InkPictureRecord& control, Bytes bytes) { return load_ink(control, bytes, u""); });
}

int32_t fnInkPictureLoadPicture(ObThis* s, uint32_t) {
  return method<int16_t>(s, [s](InkPad& pad, Text name) { return show_picture(pad, FN_ResCreateBitmap(s, name)); });
}

int32_t fnInkPictureLoadPictureBlob(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](InkPad& pad, Bytes bytes) { return show_picture(pad, draw::Image::decode(bytes)); });
}

int32_t fnInkPictureSave(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](InkPad& pad, Text name, int16_t format, std::optional<bool> with_ink) {
    return save_file(name, picture_bytes(pad, format, with_ink));
  });
}

int32_t fnInkPictureSaveBlob(ObThis* s, uint32_t) {
  return method<int16_t>(s, [s](InkPad& pad, RefPackage* variable, int16_t format, std::optional<bool> with_ink) {
    return save_blob(s, variable, picture_bytes(pad, format, with_ink));
  });
}

int32_t fnInkPictureSaveInk(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](InkPictureRecord& control, Text name, Choice format, Choice packing) {
    const int32_t result = save_file(name, ink_bytes(control.as<InkPad>(), format, packing));
    if (result == 1) control.ink_file = name;
    return result;
  });
}

int32_t fnInkPictureSaveInkBlob(ObThis* s, uint32_t) {
  return method<int16_t>(s, [s](InkPad& pad, RefPackage* variable, Choice format, Choice packing) {
    return save_blob(s, variable, ink_bytes(pad, format, packing));
  });
}

int32_t fnInkPictureResetInk(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](InkPad& pad) {
    pad.set_ink({});
    return 1;
  });
}

int32_t fnInkPictureResetPicture(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](InkPad& pad) {
    pad.set_picture(nullptr);
    return 1;
  });
}

// The enumeration's second value, 1, says that ink is being collected just now. The first value, 0, is also the answer
// for a control that isn't shown, where `method` would answer -1.
int32_t fnInkPictureGetStatus(ObThis* s, uint32_t) {
  const Ref<CtlData> control = FN_GetObjectWindowRecord(ot_get_curr_obinst_expr(s));
  return Arguments(s).answer(
      node_enumerated(control && control->as<InkPad>().collecting(), ids::type::inkpicstatus, /*group=*/no_group));
}

int32_t fnInkPictureGetInkFilename(ObThis* s, uint32_t) {
  return method<Text>(s, [](InkPictureRecord& control) { return control.ink_file; });
}

}  // namespace kx

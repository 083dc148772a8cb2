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

namespace f = ids::inkpicture;
using ui::InkPad;
using File = std::vector<uint8_t>;

constexpr int32_t got_focus = 504;

// Its event for a new size has the corners in pixels, as all that concerns ink.
class InkPictureRecord : public InkRecord {
 public:
  std::u16string ink_file;  // the last one that was loaded or saved

  int32_t procedure(const Message& m) override {
    const int32_t answer = InkRecord::procedure(m);
    if (m.message != WM_SIZE || !live) return answer;
    const ui::Rect at = widget->bounds();
    trigger(kxm_inkpsizechanged, {node_long(at.x), node_long(at.y), node_long(at.right()), node_long(at.bottom())});
    return answer;
  }
};

void set_picture(CtlData& c, const Field&) {
  const std::u16string name = c.text(f::picturefilename);
  draw::ImageRef picture;
  if (!name.empty()) picture = FN_ResCreateBitmap(c.runtime, name);
  c.as<InkPad>().set_picture(picture);
}

void set_margins(CtlData& c, const Field&) { c.as<InkPad>().set_margins({c.number(f::marginx), c.number(f::marginy)}); }

constexpr Field fields[] = {
    {FN_FieldSetPointer, {f::pointer}},
    {FN_FieldSetBackColor, {f::backcolor}},
    {FN_FieldSetEnabled, {f::enabled}},
    {FN_FieldSetBorder, {f::border, f::borderstyle}},
    {[](CtlData& c, const Field& row) { set_pen(c.as<InkPad>().pen, c, row); },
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

constexpr Notification notifications[] = {
    {InkPad::gestured, kxm_none, nullptr, nullptr, raise_gesture<kxm_inkpgesture>},
    {InkPad::stroked, kxm_inkpstroke},
    {InkPad::selection_changing, kxm_inkpselectionchanging},
    {InkPad::selection_changed, kxm_inkpselectionchanged},
};

// ---- Loading and saving

// 1, or -1 for bytes that are no ink; then the old ink stays.
int32_t load_ink(InkPictureRecord& c, Bytes bytes, Text name) {
  std::optional<ui::Ink> ink = ui::read_ink(bytes);
  if (!ink) return -1;
  c.as<InkPad>().set_ink(std::move(*ink));
  c.ink_file = name;
  return 1;
}

int32_t show_picture(InkPad& pad, const draw::ImageRef& picture) {
  if (!picture) return -1;
  pad.set_picture(picture);
  return 1;
}

// An enumerated argument that a script may leave out.
using Choice = std::optional<int16_t>;

// A number that an enumeration doesn't have counts as its first value.
File ink_bytes(const InkPad& pad, Choice format, Choice packing) {
  const auto up_to = [](Choice given, uint16_t last) {
    const int16_t number = given.value_or(0);
    return uint16_t(number) <= last ? number : 0;
  };
  return ui::write_ink(pad.ink(), ui::InkFormat(up_to(format, 3)), ui::InkPacking(up_to(packing, 2)));
}

// What can be seen, as the file of a picture; 1 stands for formats that there aren't.
File picture_bytes(InkPad& pad, int16_t format, std::optional<bool> with_ink) {
  constexpr uint16_t last_format = 4;
  const bool has_format = uint16_t(format) <= last_format;
  return draw::encode(*pad.snapshot(with_ink.value_or(true)), draw::FileType(has_format ? format : 1));
}

// After a failure the old file is as it was.
int32_t save_file(Text name, const File& bytes) {
  if (bytes.empty() || name.empty()) return -1;
  const bool saved = replace_file(native_path(name), {reinterpret_cast<const char*>(bytes.data()), bytes.size()});
  return saved ? 1 : -1;
}

// A variable that is null counts as a null argument.
int32_t save_blob(ObThis* s, RefPackage* variable, const File& bytes) {
  const OBDATA* const place = variable ? ot_ref_place(s, *variable) : nullptr;
  if (!place || place->is_null()) return -1;
  ot_assign_ref_blob(s, variable, bytes);
  return bytes.empty() ? -1 : 1;
}

}  // namespace

extern const ControlClass ink_picture{.make = make_control<InkPad, InkPictureRecord>,
                                      .base = &button_like,
                                      .fields = fields,
                                      .notifications = notifications,
                                      .focus = {got_focus, button_code::lost_focus}};

int32_t fnInkPictureLoadInk(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](InkPictureRecord& c, Text name) {
    const std::optional<std::string> file = read_whole_file(native_path(name));
    if (!file) return -1;
    return load_ink(c, {reinterpret_cast<const uint8_t*>(file->data()), file->size()}, name);
  });
}

int32_t fnInkPictureLoadInkBlob(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](InkPictureRecord& c, Bytes bytes) { return load_ink(c, bytes, u""); });
}

int32_t fnInkPictureLoadPicture(ObThis* s, uint32_t) {
  return method<int16_t>(s, [s](InkPad& pad, Text name) { return show_picture(pad, FN_ResCreateBitmap(s, name)); });
}

int32_t fnInkPictureLoadPictureBlob(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](InkPad& pad, Bytes bytes) { return show_picture(pad, draw::Image::decode(bytes)); });
}

int32_t fnInkPictureSave(ObThis* s, uint32_t) {
  return method<int16_t>(s, [s](InkPad& pad, Text name, int16_t format, std::optional<bool> with_ink) {
    return save_file(name, picture_bytes(pad, format, with_ink));
  });
}

int32_t fnInkPictureSaveBlob(ObThis* s, uint32_t) {
  return method<int16_t>(s, [s](InkPad& pad, RefPackage* variable, int16_t format, std::optional<bool> with_ink) {
    return save_blob(s, variable, picture_bytes(pad, format, with_ink));
  });
}

int32_t fnInkPictureSaveInk(ObThis* s, uint32_t) {
  return method<int16_t>(s, [s](InkPictureRecord& c, Text name, Choice format, Choice packing) {
    const int32_t result = save_file(name, ink_bytes(c.as<InkPad>(), format, packing));
    if (result == 1) c.ink_file = name;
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

// Whether ink is being collected just now.
int32_t fnInkPictureGetStatus(ObThis* s, uint32_t) {
  const Ref<CtlData> c = FN_GetObjectWindowRecord(ot_get_curr_obinst_expr(s));
  return Arguments(s).answer(node_enumerated(c && c->as<InkPad>().collecting(), ids::type::inkpicstatus, no_group));
}

// The file from which the ink came, or into which it went last.
int32_t fnInkPictureGetInkFilename(ObThis* s, uint32_t) {
  return method<Text>(s, [](InkPictureRecord& c) { return c.ink_file; });
}

}  // namespace kx

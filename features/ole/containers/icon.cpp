#include "features/ole/containers/icon.h"

#include "platform/com/embedding/embedding.h"
#include "platform/draw/encode.h"
#include "platform/file/paths.h"
#include "platform/file/whole_file.h"
#include "platform/text/text.h"

namespace kx::ole {
namespace {

constexpr int32_t side = 32;  // of the picture, in pixels
constexpr int32_t gap = 4;    // between the picture and the label

// Streams in the storage of a component
constexpr const OLECHAR* picture_stream = u"KXICON";
constexpr const OLECHAR* label_stream = u"KXICONLABEL";
constexpr const OLECHAR* look_stream = u"KXLOOK";

draw::ImageRef decoded(std::string_view bytes) {
  return draw::Image::decode({reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size()});
}

}  // namespace

draw::ImageRef picture_in(const std::optional<std::u16string>& path) {
  if (!path || path->empty()) return nullptr;
  const std::optional<std::string> bytes = read_whole_file(native_path(*path));
  if (!bytes) return nullptr;
  return decoded(*bytes);
}

namespace {

draw::ImageRef themed(std::string_view name) {
  const draw::ImageRef found = draw::Image::themed(name, side);
  if (found) return found;
  return draw::Image::themed("unknown", side);
}

std::u16string last_part(const std::u16string& path) { return path.substr(path.find_last_of(u"/\\") + 1); }

}  // namespace

Icon icon_of_class(const CLSID& id, std::u16string_view label) {
  const std::u16string key = com::class_key(id);
  draw::ImageRef picture = picture_in(com::class_value(key + u"\\DefaultIcon"));
  if (!picture) picture = picture_in(com::class_value(key + u"\\ToolboxBitmap32"));
  if (!picture) picture = themed(id == com::CLSID_EmbeddedFile ? "text-x-generic" : "x-office-document");
  return {picture, std::u16string(label)};
}

Icon icon_of_file(const std::u16string& path) {
  CLSID id = com::CLSID_EmbeddedFile;  // unless the file is of another class
  GetClassFile(path.c_str(), &id);
  return icon_of_class(id, last_part(path));
}

Icon icon_of(IOleObject* object) {
  if (!object) return {};
  CLSID id{};
  BSTR type = nullptr;
  object->GetUserClassID(&id);
  object->GetUserType(USERCLASSTYPE_SHORT, &type);
  std::u16string label = com::take_text(type);
  const Ref<IMoniker> source = com::moniker_of(object);
  if (source) {
    BSTR file = nullptr;
    source->GetFile(&file);
    if (file) label = last_part(com::take_text(file));
  }
  return icon_of_class(id, label);
}

void draw_icon(ui::Canvas& canvas, ui::Size size, const Icon& icon, const ui::Font& font, ui::Color text) {
  const draw::Label centred{
      .align = draw::Align::center, .vertical = draw::VerticalAlign::top, .wrap = true, .ellipsis = true};
  int32_t label_height = 0;
  if (!icon.label.empty()) label_height = gap + draw::measure(icon.label, font, centred, size.width).height;
  const int32_t top = std::max((size.height - side - label_height) / 2, 0);
  if (icon.picture) canvas.image(*icon.picture, {(size.width - side) / 2, top, side, side});
  const int32_t label_top = top + side + gap;
  canvas.label(icon.label, {0, label_top, size.width, size.height - label_top}, font, text, centred);
}

namespace {

void write_bytes(com::Element& storage, const OLECHAR* name, const std::vector<uint8_t>& bytes) {
  com::write_stream(storage, name, {reinterpret_cast<const char*>(bytes.data()), bytes.size()});
}

}  // namespace

// The picture is stored as a GIF, which takes a fraction of the time of a PNG.
void save_look(com::Element& storage, const draw::Image& look) {
  write_bytes(storage, look_stream, draw::encode(look, draw::FileType::gif));
}

draw::ImageRef load_look(const com::Element& storage) { return decoded(com::read_stream(storage, look_stream)); }

void forget_look(com::Element& storage) { storage.remove(look_stream); }

void save_icon(com::Element& storage, const Icon& icon) {
  write_bytes(storage, picture_stream, icon.picture ? icon.picture->png() : std::vector<uint8_t>());
  com::write_stream(storage, label_stream, to_utf8(icon.label));
}

std::optional<Icon> load_icon(const com::Element& storage) {
  if (!storage.find(picture_stream)) return {};
  return Icon{decoded(com::read_stream(storage, picture_stream)), to_utf16(com::read_stream(storage, label_stream))};
}

}  // namespace kx::ole

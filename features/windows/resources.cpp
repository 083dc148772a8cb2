// Finds and keeps what resources.h gives out.
#include "features/windows/resources.h"

#include <map>

#include "platform/draw/stock.h"
#include "platform/file/paths.h"
#include "platform/file/whole_file.h"
#include "platform/library/library.h"
#include "platform/text/text.h"
#include "platform/toolkit/look.h"
#include "runtime/build/resources.h"
#include "runtime/model/feature.h"
#include "runtime/objmgr/groups/loader.h"

namespace kx {
namespace {

namespace look = ui::look;
using draw::Image, draw::ImageRef, ui::Color;

constexpr uint64_t largest_file = 512 << 20;  // bytes

// The pictures of files and library entries that somebody still has.
struct PictureCache : FeatureState {
  struct Key {
    FileState file;
    std::u16string entry;  // in a library; empty: the file itself is the picture
    auto operator<=>(const Key&) const = default;
  };
  std::map<Key, std::weak_ptr<const Image>> pictures;
};

ImageRef read_picture(const std::string& file, std::u16string_view entry) {
  if (entry.empty()) {
    const std::optional<std::string> bytes = read_whole_file(file);
    if (!bytes) return nullptr;
    return Image::decode({reinterpret_cast<const uint8_t*>(bytes->data()), bytes->size()});
  }
  try {
    const Library library(file);
    const LibraryData data = library.read(entry);
    return Image::decode({reinterpret_cast<const uint8_t*>(data.bytes.data()), data.bytes.size()});
  } catch (const LibraryError&) {
    return nullptr;
  }
}

// A picture of the application's libraries, else of a file: what was built into a program comes before files that
// happen to lie around it.
ImageRef stored_picture(ObThis* s, std::u16string_view name, FileReading* reading = nullptr) {
  if (name.empty()) return nullptr;
  const std::u16string library = ob_find_lib_of_group(s, name);  // finds pictures, too: they are entries like groups
  const bool in_library = !library.empty();
  const std::string file = in_library ? native_path(library) : resource_path(s, name);
  const PictureCache::Key key{FileState::of(file), std::u16string(in_library ? name : u"")};
  if (reading) *reading = FileReading(file.empty() ? native_path(name) : file);
  if (key.file == FileState()) return nullptr;
  if (!in_library && key.file.size > largest_file) return nullptr;

  auto& pictures = state_of<PictureCache>(s).pictures;
  const auto known = pictures.find(key);
  if (known != pictures.end()) {
    if (ImageRef picture = known->second.lock()) return picture;
  }
  std::erase_if(pictures, [](const auto& old) { return old.second.expired(); });
  const bool can_be_kept = key.file.is_settled();  // asked before the file is read
  ImageRef picture = read_picture(file, key.entry);
  if (picture && can_be_kept) pictures[key] = picture;
  return picture;
}

// The names of stock pictures end with "!". Empty for other names.
std::u16string_view stock_name(std::u16string_view name) {
  name = name.substr(0, name.find_last_not_of(u' ') + 1);
  return name.ends_with(u'!') ? name : u"";
}

ImageRef stock_icon(std::u16string_view name, int32_t side) {
  if (same_name(name, u"Application!")) name = u"AppIcon!";  // the icon has both names
  return draw::stock_icon(name, side);
}

}  // namespace

Color FN_ResolveColor(int32_t value) { return look::script_color(value); }

ImageRef FN_ResCreateBitmap(ObThis* s, std::u16string_view name, FileReading* reading) {
  if (reading) *reading = {};
  if (ImageRef picture = draw::stock_picture(stock_name(name))) return picture;
  if (ImageRef icon = stock_icon(stock_name(name), 16)) return icon;
  return stored_picture(s, name, reading);
}

bool FN_ResHasNewPicture(ObThis* s, std::u16string_view name, const FileReading& last) {
  return last.is_outdated() && FN_ResCreateBitmap(s, name);
}

ImageRef map_3d_colors(const ImageRef& picture) {
  const std::pair<Color, Color> greys[] = {{Color::hex(0x000000), look::ink},
                                           {Color::hex(0x808080), look::shadow},
                                           {Color::hex(0xC0C0C0), look::face},
                                           {Color::hex(0xDFDFDF), look::light}};
  return picture ? picture->recolored(greys) : nullptr;
}

// Stock pictures have the colours of buttons already.
ImageRef FN_ResCreateBitmap3D(ObThis* s, std::u16string_view name, FileReading* reading) {
  const ImageRef picture = FN_ResCreateBitmap(s, name, reading);
  return stock_name(name).empty() ? map_3d_colors(picture) : picture;
}

ImageRef FN_ResCacheIcon(ObThis* s, std::u16string_view name, int32_t stock_side) {
  if (same_name(stock_name(name), u"None!")) return nullptr;
  if (ImageRef icon = stock_icon(stock_name(name), stock_side)) return icon;
  return FN_ResCreateBitmap(s, name);
}

ui::Cursor FN_ResCacheCursor(ObThis* s, std::u16string_view name) {
  constexpr int32_t largest = 256;  // pixels on a side
  const std::string_view stock = draw::stock_cursor(stock_name(name));
  if (!stock.empty()) return {std::string(stock)};
  const ImageRef picture = stored_picture(s, name);
  if (!picture || picture->size().width > largest || picture->size().height > largest) return {};
  return {.name = {}, .image = picture, .hot_spot = picture->hot_spot()};
}

int32_t FN_ResAddListPicture(ObThis* s, PictureList& list, std::u16string_view name, bool small) {
  const std::u16string_view stock = stock_name(name);
  const int32_t icon_side = small ? 16 : 32;
  // One name may be that of a picture, an icon and a pointer; they are tried in this order.
  ImageRef picture = draw::stock_picture(stock);
  if (!picture) picture = FN_ResCacheIcon(s, name, icon_side);
  if (!picture) picture = draw::stock_pointer(stock, icon_side);
  if (!picture) return -1;

  const bool icon = name.size() > 4 && same_name(name.substr(name.size() - 4), u".ico");
  const ui::Size natural = icon ? ui::Size{icon_side, icon_side} : picture->size();
  if (list.size.width <= 0) list.size.width = natural.width;
  if (list.size.height <= 0) list.size.height = natural.height;
  // In other pictures, the colour `mask` stands for what is transparent, unless it is the number for "none".
  const bool has_mask = stock.empty() && !icon && !(list.mask & transparent_color);
  if (has_mask) picture = picture->masked(FN_ResolveColor(list.mask));
  list.pictures.push_back(std::move(picture));
  return int32_t(list.pictures.size());
}

}  // namespace kx

// Reads a picture file of any type, which is known by its first bytes. PNG and JPEG are left to gdk-pixbuf, which is
// told the format: no file can choose one of its other loaders. It also draws the icons of the theme, which are SVG.
#include <gdk-pixbuf/gdk-pixbuf.h>

#include "platform/draw/fonts.h"
#include "platform/draw/readers/readers.h"

namespace kx::draw {
namespace {

Size size_of(GdkPixbuf* picture) { return {gdk_pixbuf_get_width(picture), gdk_pixbuf_get_height(picture)}; }

// gdk-pixbuf has three or four bytes for a pixel, which aren't premultiplied.
Bitmap bitmap_of(GdkPixbuf* picture, double opacity = 1) {
  Bitmap bitmap(size_of(picture));
  const int channels = gdk_pixbuf_get_n_channels(picture);
  for (int32_t y = 0; y < bitmap.size.height; ++y) {
    const uint8_t* pixel = gdk_pixbuf_read_pixels(picture) + ptrdiff_t(y) * gdk_pixbuf_get_rowstride(picture);
    for (int32_t x = 0; x < bitmap.size.width; ++x) {
      const uint8_t alpha = channels > 3 ? pixel[3] : uint8_t(255);
      bitmap.at(x, y) = premultiplied(Color{pixel[0], pixel[1], pixel[2], alpha}.faded(opacity));
      pixel += channels;
    }
  }
  return bitmap;
}

ImageRef still(Bitmap bitmap) {
  std::vector<Bitmap> frames;
  frames.push_back(std::move(bitmap));
  return image_of(std::move(frames));
}

// Whether a PNG or JPEG file has its end. The loaders take one that is cut short for one that is still arriving, and
// give its first rows.
bool is_whole(Bytes file, std::string_view format) {
  std::string_view text(reinterpret_cast<const char*>(file.data()), file.size());
  if (format == "png") return text.rfind("IEND") != text.npos;
  // A JPEG file consists of segments, which begin with FF, their kind and their length. FF DA stands before the pixels
  // of the main picture, FF D9 is the end; an end in front of the pixels belongs to a thumbnail.
  size_t end = text.rfind("\xFF\xD9");
  if (end == text.npos) return false;
  size_t at = 2;  // after the mark of JPEG files
  while (at + 4 <= end && file[at] == 0xFF && file[at + 1] != 0xDA) {
    const bool is_padding = file[at + 1] == 0xFF;
    if (is_padding) at += 1;
    else at += 2 + size_t(file[at + 2] << 8 | file[at + 3]);
  }
  return at + 4 <= end;
}

}  // namespace

// The size is checked before the loader takes memory for the pixels.
Bitmap read_with_pixbuf(Bytes file, const char* format, Budget& budget) {
  if (!is_whole(file, format)) throw Damaged();
  Owned<GdkPixbufLoader> loader(gdk_pixbuf_loader_new_with_type(format, nullptr));
  if (!loader) throw Damaged();
  // `+` makes a plain function of it, which GLib can call.
  auto check_size = +[](GdkPixbufLoader* loader, int width, int height, Budget* budget) {
    if (!budget->allows({width, height})) gdk_pixbuf_loader_set_size(loader, 0, 0);  // which makes it give up
  };
  g_signal_connect(loader.get(), "size-prepared", G_CALLBACK(check_size), &budget);
  bool written = gdk_pixbuf_loader_write(loader.get(), file.data(), file.size(), nullptr);
  bool closed = gdk_pixbuf_loader_close(loader.get(), nullptr);
  if (!written || !closed) throw Damaged();
  GdkPixbuf* picture = gdk_pixbuf_loader_get_pixbuf(loader.get());
  if (!picture) throw Damaged();
  budget.pay(size_of(picture));
  Owned<GdkPixbuf> upright(gdk_pixbuf_apply_embedded_orientation(picture));
  return bitmap_of(upright ? upright.get() : picture);
}

// The file comes from the system's own folders, and gdk-pixbuf finds out the format itself.
std::optional<Bitmap> render_svg(const std::string& path, Size size, double opacity) {
  Owned<GdkPixbuf> picture(gdk_pixbuf_new_from_file_at_scale(path.c_str(), size.width, size.height, false, nullptr));
  if (!picture) return std::nullopt;
  return bitmap_of(picture.get(), opacity);
}

// The name of a file says nothing here: many are wrong.
ImageRef Image::decode(Bytes file, int64_t pixel_limit) {
  using namespace std::string_view_literals;
  Budget budget(pixel_limit);
  try {
    if (begins_with(file, "\x89PNG")) return still(read_with_pixbuf(file, "png", budget));
    if (begins_with(file, "\xFF\xD8")) return still(read_with_pixbuf(file, "jpeg", budget));
    if (begins_with(file, "BM")) return read_bmp(file, budget);
    if (begins_with(file, "GIF8")) return read_gif(file, budget);
    if (begins_with(file, "RIFF")) return read_avi(file, budget);
    const bool is_icon = begins_with(file, "\0\0\1\0"sv);
    const bool is_cursor = begins_with(file, "\0\0\2\0"sv);
    if (is_icon || is_cursor) return read_icon(file, budget);
  } catch (const Damaged&) {}
  return nullptr;
}

}  // namespace kx::draw

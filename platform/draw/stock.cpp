// The stock pictures are icons of the installed Breeze theme, drawn from SVG when they are first shown in a size. A few
// are painted here.
#include "platform/draw/stock.h"

#include <glib.h>
#include <unistd.h>

#include <atomic>
#include <cstdio>
#include <map>

#include "platform/draw/paths.h"
#include "platform/draw/readers/readers.h"
#include "platform/draw/stock_names.h"
#include "platform/file/whole_file.h"
#include "platform/text/text.h"

namespace kx::draw {
namespace {

constexpr Color white = Color::hex(0xFFFFFF);
constexpr Color dark = Color::hex(0x1F242B);
constexpr Color blue = Color::hex(0x2A6BD4);
constexpr Color red = Color::hex(0xD23F3F);
constexpr Color amber = Color::hex(0xF2B01E);
constexpr Color grey = Color::hex(0x8B929C);

// Looks up what a stock name stands for. It is made from one of the texts in stock_names.h, which have the form
// "Save=document-save Open=document-open ".
struct Table {
  explicit Table(std::string_view text) {
    while (!text.empty()) {
      const size_t sign = text.find('=');
      const size_t end = text.find(' ');
      names.push_back(to_utf16(text.substr(0, sign)) + u'!');
      meanings.emplace(names.back(), text.substr(sign + 1, end - sign - 1));
      text.remove_prefix(end + 1);
    }
  }
  std::string_view find(std::u16string_view name) const {
    auto found = meanings.find(name);
    if (found == meanings.end()) return {};
    return found->second;
  }

  std::vector<std::u16string> names;  // "Save!", in the order of the text
  std::map<std::u16string, std::string_view, NameLess> meanings;
};

// Never destroyed: other threads may still draw while the process ends.
template <const std::string_view& text>
const Table& table() {
  static const Table* made = new Table(text);
  return *made;
}

// The file of an icon; empty if the theme isn't installed or lacks it. The theme has drawings for 16, 22 and 24 pixels,
// with lines on whole pixels.
std::string theme_file(std::string_view icon, int32_t side) {
  if (icon.find('/') != icon.npos) return {};  // a path, and no name of an icon
  const bool has_own_size = side == 22 || side == 24;
  const std::string own_size = has_own_size ? "/" + std::to_string(side) + "/" : "/16/";
  for (const char* const* folder = g_get_system_data_dirs(); *folder; ++folder) {
    for (const std::string& drawn_for : {own_size, std::string("/22/")}) {
      for (const char* const group : {"actions", "places", "devices", "status", "mimetypes"}) {
        std::string path = std::string(*folder) + "/icons/breeze/" + group + drawn_for + std::string(icon) + ".svg";
        if (access(path.c_str(), R_OK) == 0) return path;
      }
    }
  }
  return {};
}

// Tells an administrator why buttons show empty squares, and what to install. Once is enough, so only the first icon is
// named.
void tell_missing(std::string_view icon, const char* package) {
  static std::atomic_flag told;
  if (told.test_and_set()) return;
  std::fprintf(stderr, "The icon %.*s can't be shown: it needs the package %s\n", int(icon.size()), icon.data(),
               package);
}

// Shown in place of an icon that is missing. Like all that is painted here, it is drawn on a square of fixed size,
// which `painted` scales to the pixels that are wanted.
Bitmap empty_square(Size size) {
  return painted(size, /*side=*/16, [](Canvas& canvas) { canvas.ring({2, 2, 12, 12}, grey, 2); });
}

void trace_lines(cairo_t* cr, std::initializer_list<Point> points) {
  cairo_new_sub_path(cr);
  for (Point p : points) cairo_line_to(cr, p.x, p.y);
}

// The signs of message boxes, drawn on a square of 32.
void paint_sign(Canvas& canvas, Sign sign) {
  cairo_t* cr = canvas.cairo();
  cairo_set_line_cap(cr, CAIRO_LINE_CAP_ROUND);
  cairo_set_line_join(cr, CAIRO_LINE_JOIN_ROUND);
  Font bold{.height = 19, .weight = 700};
  if (sign == Sign::warning) {
    trace_lines(cr, {{16, 4}, {29, 27}, {3, 27}});
    cairo_close_path(cr);
    use_color(cr, amber);
    cairo_set_line_width(cr, 6);  // wide enough to round the corners
    cairo_fill_preserve(cr);
    cairo_stroke(cr);
    canvas.label(u"!", {0, 2, 32, 32}, bold, dark, {.align = Align::center});
    return;
  }
  canvas.rounded({1, 1, 30, 30}, sign == Sign::error ? red : blue, 15);
  if (sign != Sign::error) {
    canvas.label(sign == Sign::question ? u"?" : u"i", {0, 0, 32, 32}, bold, white, {.align = Align::center});
    return;
  }
  trace_lines(cr, {{11, 11}, {21, 21}});
  trace_lines(cr, {{21, 11}, {11, 21}});
  use_color(cr, white);
  cairo_set_line_width(cr, 2.6);
  cairo_stroke(cr);
}

// The icon of applications without one of their own: a window, in colours that show on any ground. It isn't an icon of
// the theme since the first window of most applications would then load the libraries for SVG, for this icon alone.
void paint_application(Canvas& canvas) {
  canvas.rounded({2, 4, 28, 24}, blue, 4);
  canvas.rounded({4, 11, 24, 15}, white, 2);
  for (const Rect line : {Rect{8, 15, 16, 2}, Rect{8, 20, 10, 2}}) canvas.fill(line, grey);
}

// An icon by its name in stock_names.h. The icons that each application shows are painted here, so that they need no
// theme.
ImageRef make_icon(std::string_view icon, int32_t side) {
  constexpr std::string_view signs[] = {"information", "question", "warning", "error"};  // in the order of `Sign`
  const auto sign = std::ranges::find(signs, icon);
  if (sign != std::end(signs)) {
    return scalable_image({side, side}, [sign = Sign(sign - signs)](Size size) {
      return painted(size, /*side=*/32, [&](Canvas& canvas) { paint_sign(canvas, sign); });
    });
  }
  if (icon == "application")
    return scalable_image({side, side}, [](Size size) { return painted(size, /*side=*/32, paint_application); });
  if (ImageRef image = Image::themed(icon, side)) return image;
  // An icon that isn't installed is an empty square, not null: scripts are told the same on every machine.
  tell_missing(icon, "breeze-icon-theme");
  return scalable_image({side, side}, empty_square);
}

// A pointer of the theme that GTK always brings.
ImageRef theme_pointer(std::string_view pointer, int32_t side) {
  for (const char* const* folder = g_get_system_data_dirs(); *folder; ++folder) {
    const auto file = read_whole_file(std::string(*folder) + "/icons/Adwaita/cursors/" + std::string(pointer));
    if (!file) continue;
    try {
      Budget budget(512 * 512);  // the most pixels that a file may have; one with more counts as damaged
      std::vector<Bitmap> frames;
      frames.push_back(read_pointer({reinterpret_cast<const uint8_t*>(file->data()), file->size()}, side, budget));
      return image_of(std::move(frames));
    } catch (const Damaged&) {}
  }
  return nullptr;
}

// An icon that all its users share; null for an empty name. `icon` must last, since the map only refers to it.
ImageRef shared_icon(std::string_view icon, int32_t side) {
  if (icon.empty()) return nullptr;
  static std::mutex lock;
  static auto* made = new std::map<std::pair<std::string_view, int32_t>, ImageRef>;
  side = std::clamp(side, 1, 256);
  std::lock_guard guard(lock);
  ImageRef& image = (*made)[{icon, side}];
  if (!image) image = make_icon(icon, side);
  return image;
}

}  // namespace

// The toolkit sets this whenever its colours change.
static thread_local bool dark_ground = false;
void use_dark_ground(bool on) { dark_ground = on; }
bool on_dark_ground() { return dark_ground; }

// On a dark ground the theme's other drawing is used, if it has one.
ImageRef Image::themed(std::string_view icon, int32_t side) {
  std::string path = theme_file(icon, side);
  if (path.empty() || side < 1) return nullptr;
  std::string for_dark = path;
  for_dark.replace(for_dark.rfind("/breeze/"), 8, "/breeze-dark/");
  return scalable_image({side, side}, [path, for_dark](Size size) {
    constexpr double opacity = .88;  // a little lighter than text
    std::optional<Bitmap> bitmap;
    if (on_dark_ground()) bitmap = render_svg(for_dark, size, opacity);
    if (!bitmap) bitmap = render_svg(path, size, opacity);
    if (bitmap) return std::move(*bitmap);
    tell_missing(path, "librsvg2-common");
    return empty_square(size);
  });
}

ImageRef stock_picture(std::u16string_view name) { return shared_icon(table<picture_table>().find(name), 16); }

ImageRef stock_icon(std::u16string_view name, int32_t side) {
  return shared_icon(table<icon_table>().find(name), side);
}

std::string_view stock_cursor(std::u16string_view name) { return table<cursor_table>().find(name); }

ImageRef stock_pointer(std::u16string_view name, int32_t side) {
  const std::string_view pointer = stock_cursor(name);
  if (pointer.empty()) return nullptr;
  side = std::clamp(side, 1, 256);
  return scalable_image({side, side}, [pointer, side](Size size) {
    const ImageRef drawn = theme_pointer(pointer, size.width);
    if (!drawn) return empty_square(size);
    return painted(size, side, [&](Canvas& canvas) { canvas.image(*drawn, {0, 0, side, side}); });
  });
}

std::span<const std::u16string> stock_picture_names() { return table<picture_table>().names; }

ImageRef message_icon(Sign sign, int32_t side) {
  constexpr std::u16string_view names[] = {u"Information!", u"Question!", u"Warning!", u"Error!"};  // as in `Sign`
  return stock_icon(names[size_t(sign)], side);
}

}  // namespace kx::draw

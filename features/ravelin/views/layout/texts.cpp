// Fonts by their descriptions, and the widths of texts.
#include <pango/pango.h>

#include "features/ravelin/views/layout/layout.h"

namespace kx::ravelin {

Font read_font(Text description, Font font) {
  PangoFontDescription* const read = pango_font_description_from_string(to_utf8(description).c_str());
  if (const char* const families = pango_font_description_get_family(read)) {
    font.face = to_utf16(families);
    font.face.resize(std::min(font.face.find(u','), font.face.size()));
    if (same_name(font.face, u"Times New")) font.face += u" Roman";  // Pango takes that word for a style
  }
  if (const float size = float(pango_font_description_get_size(read)) / PANGO_SCALE; size > 0)
    font.height = std::min(pango_font_description_get_size_is_absolute(read) ? size : size * 96 / 72, 1000.f);
  font.weight = int16_t(pango_font_description_get_weight(read));
  font.italic = pango_font_description_get_style(read) != PANGO_STYLE_NORMAL;
  pango_font_description_free(read);
  return font;
}

// Screen and paper differ by fractions.
int32_t width_of(Text text, const Font& font) {
  int32_t widest = 0;
  for (size_t at = 0; at < text.size();) {
    const Text line = text.substr(at, text.find(u'\n', at) - at);
    widest = std::max({widest, draw::measure(line, font).width, draw::measure(line, font, {.for_paper = true}).width});
    at += line.size() + 1;
  }
  return widest;
}

// Letters measured one by one are rounded up, which leaves more room than kerning ever takes.
bool surely_fits(Text text, const Font& font, int32_t width) {
  constexpr char16_t latin = 0x180;
  struct Known {
    Font font;
    std::array<int16_t, latin> widths{};
  };
  thread_local std::vector<Known> all;
  auto known = std::ranges::find(all, font, &Known::font);
  if (known == all.end()) {
    if (all.size() >= 16) all.clear();
    known = all.insert(all.end(), {font});
  }
  for (const char16_t c : text) {
    if (c < u' ' || c >= latin) return false;
    int16_t& letter = known->widths[c];
    if (!letter) letter = int16_t(std::max(width_of({&c, 1}, font), 1));
    if ((width -= letter) < 0) return false;
  }
  return true;
}

}  // namespace kx::ravelin

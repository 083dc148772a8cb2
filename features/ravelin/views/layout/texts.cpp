// The widths of texts.
#include "features/ravelin/views/layout/layout.h"

namespace kx::ravelin {

// The width of the longest line. One layout serves screen and paper, which differ by fractions, so the wider counts.
int32_t width_of(Text text, const Font& font) {
  int32_t widest = 0;
  size_t at = 0;
  while (at < text.size()) {
    const Text line = text.substr(at, text.find(u'\n', at) - at);
    const int32_t on_screen = draw::measure(line, font).width;
    const int32_t on_paper = draw::measure(line, font, {.for_paper = true}).width;
    widest = std::max({widest, on_screen, on_paper});
    at += line.size() + 1;
  }
  return widest;
}

// Letters measured one by one are rounded up, which leaves more room than kerning ever takes.
bool surely_fits(Text text, const Font& font, int32_t width) {
  constexpr char16_t latin = 0x180;  // letters from here on aren't known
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
    width -= letter;
    if (width < 0) return false;
  }
  return true;
}

}  // namespace kx::ravelin

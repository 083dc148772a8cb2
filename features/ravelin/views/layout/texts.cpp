// The widths of texts.
#include "features/ravelin/views/layout/layout.h"

namespace kx::ravelin {

// The width of the longest line, in pixels. One layout serves screen and paper, where the same text differs by
// fractions of a pixel, so the wider one counts.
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

// Adds up the widths of single letters, which are measured once for each font. They are rounded up, which leaves more
// room than kerning ever takes.
bool surely_fits(Text text, const Font& font, int32_t width) {
  constexpr char16_t latin = 0x180;  // only letters below this are measured singly: beyond it, some combine
  struct Known {
    Font font;
    std::array<int16_t, latin> widths{};  // in pixels, by letter; 0: not measured yet
  };
  thread_local std::vector<Known> all;
  auto known = std::ranges::find(all, font, &Known::font);
  if (known == all.end()) {
    if (all.size() >= 16) all.clear();  // so that a program with ever new fonts doesn't fill the memory
    known = all.insert(all.end(), {font});
  }
  for (const char16_t c : text) {
    if (c < u' ' || c >= latin) return false;
    int16_t& letter_width = known->widths[c];
    if (!letter_width) letter_width = int16_t(std::max(width_of({&c, 1}, font), 1));
    width -= letter_width;  // what is left for the next letters
    if (width < 0) return false;
  }
  return true;
}

}  // namespace kx::ravelin

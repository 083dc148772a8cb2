// Short texts in rectangles. Shaping costs several times as much as drawing, and most labels are drawn again and
// again, so each thread keeps those that it has used last.
#include <unordered_map>
#include <utility>

#include "platform/draw/fonts.h"
#include "platform/text/characters.h"
#include "platform/text/text.h"

namespace kx::draw {
namespace {

struct Key {
  std::u16string text;
  Font font;
  int32_t width;        // in which the text has to fit; 0: any
  int32_t most_height;  // likewise
  Align align;
  bool wrap;
  bool mnemonic;
  bool right_to_left;
  bool for_paper;
  bool operator==(const Key&) const = default;
};

struct KeyHash {
  size_t operator()(const Key& key) const {
    return (std::hash<std::u16string>()(key.text) * 31 + hash_of(key.font)) * 31 + size_t(key.width);
  }
};

// Such a label runs from the left in any case, or its sign would come after the digits.
bool is_signed_number(std::u16string_view text) {
  const size_t digit = text.substr(0, 3).find_first_of(u"0123456789");  // perhaps after a currency, as in -$5
  const bool has_sign = text.starts_with(u'-') || text.starts_with(u'+') || text.starts_with(u'\u2212');
  return has_sign && digit != text.npos && !runs_from_right(text);
}

// The layout of a label, new or kept, which lasts until the next call. A label of one line is cut short at `width`; one
// that wraps there is cut short at `most_height`.
const TextLayout& layout_of(std::u16string_view text, const Font& font, const Label& how, int32_t width,
                            int32_t most_height = 0) {
  // Layouts are kept in two generations, each of which holds so many, or texts of so many UTF-16 units together.
  constexpr size_t most_layouts = 512;
  constexpr size_t most_units = 64 * 1024;
  thread_local std::unordered_map<Key, TextLayout, KeyHash> young;
  thread_local std::unordered_map<Key, TextLayout, KeyHash> old;
  thread_local size_t units = 0;  // in the young generation

  Key key{.text = std::u16string(text),
          .font = font,
          .width = width,
          .most_height = most_height,
          .align = how.wrap ? how.align : Align::left,  // a single line is aligned by Canvas::label
          .wrap = how.wrap,
          .mnemonic = how.mnemonic,
          .right_to_left = how.right_to_left && !is_signed_number(text),
          .for_paper = how.for_paper};
  const auto found = young.find(key);
  if (found != young.end()) return found->second;
  // When the young generation is full, it takes the place of the old one, whose layouts end. Those that are used
  // meanwhile have moved to the young one.
  auto kept = old.extract(key);
  if (young.size() >= most_layouts || units >= most_units) {
    old = std::exchange(young, {});
    units = 0;
  }
  units += text.size();
  if (kept) return young.insert(std::move(kept)).position->second;

  TextStyle style{.align = key.align,
                  .wrap_width = width,
                  .right_to_left = key.right_to_left,
                  .mnemonic = how.mnemonic,
                  .single_line = !how.wrap,
                  .ellipsis = !how.wrap || most_height > 0,
                  .for_paper = how.for_paper,
                  .most_height = most_height};
  return young.try_emplace(std::move(key), text, font, style).first->second;
}

}  // namespace

Size measure(std::u16string_view text, const Font& font, const Label& how, int32_t width) {
  return layout_of(text, font, how, how.wrap ? width : 0).size();
}

// At first a single line is as long as its text, and wrapped lines are as many as they need. Only if that is too much
// for the area is there a second layout, which is cut short.
Rect Canvas::label(std::u16string_view words, Rect area, const Font& font, Color color, const Label& how) {
  if (words.empty() || area.empty()) return {area.x, area.y, 0, 0};
  const TextLayout* layout = &layout_of(words, font, how, how.wrap ? area.width : 0);
  if (how.ellipsis && !how.wrap) {
    if (layout->size().width > area.width) layout = &layout_of(words, font, how, area.width);
  } else if (how.ellipsis) {
    // Many forms are a few pixels too low for the last line, which can still be read.
    const int32_t room = area.height + layout->lines()[0].bounds.height / 3;
    if (layout->size().height > room) layout = &layout_of(words, font, how, area.width, room);
  }

  // A single line counts as high as its font, so that a taller letter from another font doesn't move it.
  const FontMetrics own = how.wrap ? FontMetrics() : metrics(font);
  const int32_t width = layout->size().width;
  const int32_t height = how.wrap ? layout->size().height : own.height;
  Rect place{area.x, area.y, width, height};
  // `>> 1` rounds down even where the text is larger than its area. With `+ 1` it rounds up: of an odd number of free
  // pixels, the larger part lies above the text, as in lists and edit fields.
  if (how.align == Align::center) place.x += (area.width - width) >> 1;
  if (how.align == Align::right) place.x += area.width - width;
  if (how.vertical == VerticalAlign::middle) place.y += (area.height - height + 1) >> 1;
  if (how.vertical == VerticalAlign::bottom) place.y += area.height - height;

  // Wrapped lines are aligned within the area's width already. A single one is moved: its left end to that of `place`,
  // and its baseline to where its font has it.
  const TextLine& first = layout->lines()[0];
  Point corner{area.x, place.y};
  if (!how.wrap) corner = {place.x - first.bounds.x, place.y + own.ascent - first.baseline};
  std::optional<Clipped> clipped;
  if (place.intersection(area) != place) clipped.emplace(*this, area);
  text(*layout, corner, color);
  return place;
}

}  // namespace kx::draw

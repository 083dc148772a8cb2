// Breaks a document into pages and paints them.
#include "features/richtext/layout/pages.h"

#include <algorithm>

namespace kx::richtext {

namespace {

constexpr Ink ink_on_paper;  // without the signs that can show tabs, blanks and the like

}  // namespace

// Header and footer begin halfway into their margins. Header, footer and margins can take room from the body only as
// long as a third of the page is left for it.
Pages::Pages(const Document& document, draw::Size paper, bool with_header_and_footer)
    : paper_(paper), with_header_and_footer_(with_header_and_footer) {
  constexpr int32_t gap = 8;        // between the body and the header or footer
  constexpr int32_t farthest = 48;  // from the paper's edge to the header or footer
  const PageSetup& page = document.page;
  const int32_t left = std::min(pixels(page.left), paper.width * 2 / 3);
  // The body's width has to be known now, since header and footer are as wide and are measured below. Its top and
  // height follow from them.
  body_ = {left, 0, std::max(paper.width - left - pixels(page.right), paper.width / 6), paper.height / 3};
  header_top_ = std::min(pixels(page.top) / 2, farthest);
  footer_bottom_ = paper.height - std::min(pixels(page.bottom) / 2, farthest);

  // What the body leaves free above or below: the margin, or more if the header or footer needs it.
  const auto taken = [&](Band band, int32_t margin, int32_t from_edge) {
    const int32_t height = band_height(document, band, {.page = 1, .pages = 1});
    int32_t needed = 0;
    if (height > 0) needed = from_edge + std::min(height, paper.height / 4) + gap;
    return std::max(pixels(margin), needed);
  };
  const int32_t top = std::min(taken(header, page.top, header_top_), paper.height * 2 / 3);
  const int32_t bottom = taken(footer, page.bottom, paper.height - footer_bottom_);
  body_.y = top;
  body_.height = std::max(paper.height - top - bottom, paper.height / 3);

  // The number of pages may stand in the text, and take room there. So the pages are broken again if there are more or
  // fewer than were expected; as that could go on forever, it ends after three tries.
  int32_t expected = 1;
  break_pages(document, expected);
  for (int tries = 0; count() != expected && tries < 3; ++tries) {
    expected = count();
    break_pages(document, expected);
  }
}

// Neither header nor footer gets more than a quarter of the page, and nor does a picture in them.
Room Pages::room() const { return {.width = body_.width, .height = paper_.height / 4, .is_paper = true}; }

// What is higher than the page needn't be measured to its end.
int32_t Pages::band_height(const Document& document, Band band, Numbers numbers) const {
  if (!with_header_and_footer_ || is_blank(document.bands[band])) return 0;
  int32_t height = 0;
  for (const ParagraphRef& paragraph : document.bands[band])
    if (height < paper_.height) height += shape_of(*paragraph, room(), document.values, numbers)->height();
  return height;
}

// A paragraph that doesn't begin on this page is laid out anew for the next one, whose number it may show.
void Pages::break_pages(const Document& document, int32_t expected_count) {
  Room inside = room();
  inside.height = body_.height * 9 / 10;  // a picture's line also has room below the baseline
  pages_.assign(1, {});
  int32_t y = 0;
  for (size_t index = 0; index < document.bands[detail].size(); ++index) {
    const Paragraph& paragraph = *document.bands[detail][index];
    const auto shape_here = [&] {
      // The page that is being filled is the last one so far.
      const Numbers numbers{.page = count(), .pages = expected_count};
      return shape_of(paragraph, inside, document.values, numbers);
    };
    const auto turn_page = [&] {
      pages_.emplace_back();
      y = 0;
    };

    ShapeRef shape = shape_here();
    const bool fits = y + shape->line_bounds(0).height <= body_.height;
    const bool begins_page = paragraph.format.new_page || !fits;
    if (begins_page && y > 0) {
      turn_page();
      shape = shape_here();
    }
    for (size_t line = 0; line < shape->line_count(); ++line) {
      const draw::Rect bounds = shape->line_bounds(line);
      if (y > 0 && y + bounds.height > body_.height) turn_page();
      const bool begins_piece = line == 0 || pages_.back().empty();
      if (begins_piece)
        pages_.back().push_back({.paragraph = index, .shape = shape, .first = line, .end = line, .y = y - bounds.y});
      ++pages_.back().back().end;  // the piece has this line, too
      y += bounds.height;
    }
    y += shape->gap;
  }
}

// A place is on the last page that begins in front of it, or exactly there.
int32_t Pages::page_of(Place place) const {
  const auto begins_before = [&](const std::vector<Piece>& page) {
    return Place{page[0].paragraph, page[0].shape->line_start(page[0].first)} <= place;
  };
  return std::max(int32_t(std::ranges::partition_point(pages_, begins_before) - pages_.begin()), 1);
}

// A header or footer that is too high is cut off.
void Pages::paint_band(draw::Canvas& canvas, const Document& document, Band band, Numbers numbers) const {
  const int32_t height = std::min(band_height(document, band, numbers), paper_.height / 4);
  if (!height) return;
  int32_t y = band == header ? header_top_ : footer_bottom_ - height;
  const int32_t bottom = y + height;
  const draw::Rect place{0, y, paper_.width, height};
  const draw::Canvas::Clipped clipped(canvas, place.inset(0, -3));  // accents and tails reach beyond their line
  for (const ParagraphRef& paragraph : document.bands[band]) {
    if (y >= bottom) break;
    const ShapeRef shape = shape_of(*paragraph, room(), document.values, numbers);
    shape->paint(canvas, {body_.x, y}, 0, shape->line_count(), ink_on_paper);
    y += shape->height();
  }
}

void Pages::paint(draw::Canvas& canvas, int32_t page, const Document& document) const {
  const Numbers numbers{.page = page, .pages = count()};
  paint_band(canvas, document, header, numbers);
  for (const Piece& piece : pages_[size_t(page - 1)])
    piece.shape->paint(canvas, {body_.x, body_.y + piece.y}, piece.first, piece.end, ink_on_paper);
  paint_band(canvas, document, footer, numbers);
}

}  // namespace kx::richtext

// Breaks a document into pages and paints them.
#include "features/richtext/layout/pages.h"

#include <algorithm>

namespace kx::richtext {

// Header and footer begin halfway into their margins. They, and margins, take from the body only while it keeps a
// third of the page.
Pages::Pages(const Document& document, draw::Size paper, bool with_bands) : paper_(paper), with_bands_(with_bands) {
  constexpr int32_t gap = 8;
  constexpr int32_t farthest = 48;
  const PageSetup& page = document.page;
  const int32_t left = std::min(pixels(page.left), paper.width * 2 / 3);
  body_ = {left, 0, std::max(paper.width - left - pixels(page.right), paper.width / 6), paper.height / 3};
  header_top_ = std::min(pixels(page.top) / 2, farthest);
  footer_bottom_ = paper.height - std::min(pixels(page.bottom) / 2, farthest);

  const auto taken = [&](Band band, int32_t margin, int32_t from_edge) {
    const int32_t height = band_height(document, band, {1, 1});
    int32_t needed = 0;
    if (height > 0) needed = from_edge + std::min(height, paper.height / 4) + gap;
    return std::max(pixels(margin), needed);
  };
  const int32_t top = std::min(taken(header, page.top, header_top_), paper.height * 2 / 3);
  const int32_t bottom = taken(footer, page.bottom, paper.height - footer_bottom_);
  body_.y = top;
  body_.height = std::max(paper.height - top - bottom, paper.height / 3);

  // The number of pages may stand in the text, and take room there.
  int32_t expected = 1;
  break_pages(document, expected);
  for (int tries = 0; count() != expected && tries < 3; ++tries) {
    expected = count();
    break_pages(document, expected);
  }
}

Room Pages::room() const { return {.width = body_.width, .height = paper_.height / 4, .is_paper = true}; }

int32_t Pages::band_height(const Document& document, Band band, Numbers numbers) const {
  if (!with_bands_ || is_blank(document.bands[band])) return 0;
  int32_t height = 0;
  for (const ParagraphRef& paragraph : document.bands[band])
    if (height < paper_.height) height += shape_of(*paragraph, room(), document.values, numbers)->height();
  return height;
}

// Distributes the lines over pages. A paragraph that doesn't begin on this page is laid out anew for the next one,
// whose number it may show.
void Pages::break_pages(const Document& document, int32_t expected_count) {
  Room inside = room();
  inside.height = body_.height * 9 / 10;  // a picture's line also has room below the baseline
  pages_.assign(1, {});
  int32_t y = 0;
  for (size_t index = 0; index < document.bands[detail].size(); ++index) {
    const Paragraph& paragraph = *document.bands[detail][index];
    const auto shape_here = [&] { return shape_of(paragraph, inside, document.values, {count(), expected_count}); };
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
      if (begins_piece) pages_.back().push_back({index, shape, line, line, y - bounds.y});
      ++pages_.back().back().end;
      y += bounds.height;
    }
    y += shape->gap;
  }
}

// A place is on the last page that begins before it, or there.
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
  const draw::Canvas::Clipped clipped(canvas, draw::Rect{0, y, paper_.width, height}.inset(0, -3));
  for (const ParagraphRef& paragraph : document.bands[band]) {
    if (y >= bottom) break;
    const ShapeRef shape = shape_of(*paragraph, room(), document.values, numbers);
    shape->paint(canvas, {body_.x, y}, 0, shape->line_count(), {});
    y += shape->height();
  }
}

void Pages::paint(draw::Canvas& canvas, int32_t page, const Document& document) const {
  paint_band(canvas, document, header, {page, count()});
  for (const Piece& piece : pages_[size_t(page - 1)])
    piece.shape->paint(canvas, {body_.x, body_.y + piece.y}, piece.first, piece.end, {});
  paint_band(canvas, document, footer, {page, count()});
}

}  // namespace kx::richtext

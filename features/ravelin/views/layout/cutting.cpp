// Where a band that is too high for its page may be cut.
#include "features/ravelin/charts/crosstab.h"
#include "features/ravelin/views/layout/composer.h"

namespace kx::ravelin {
namespace {

// In pixels: a cross table may count on the height of a page but for this. If one filled the page, what stands above
// and below it would have no room.
constexpr int32_t room_beside_table = 60;

// What stands in a band, but for cross tables, which say themselves where they can be cut. Of each thing, only top and
// height count.
struct Contents {
  explicit Contents(const Stripe&);
  std::vector<Rect> lines;      // of texts: those without room go on to the next page
  std::vector<Rect> beginning;  // the first line of each text
  std::vector<Rect> whole;      // pictures, drawings and marks
};

Contents::Contents(const Stripe& stripe) {
  for (const Piece& piece : stripe.pieces) {
    if (piece.table) continue;
    const Rect line{.y = piece.top_of_letters(), .height = draw::metrics(piece.look.font).height};
    if (piece.drawing || piece.image) {
      whole.push_back(piece.box);
    } else if (!piece.options.empty()) {
      whole.push_back(line);
    } else if (piece.lines) {
      for (const draw::TextLine& one : piece.lines->lines()) lines.push_back(one.bounds.moved(0, line.y));
      beginning.push_back(piece.lines->lines()[0].bounds.moved(0, line.y));
    } else if (!piece.text.empty()) {
      lines.push_back(line);
      beginning.push_back(line);
    }
  }
}

}  // namespace

int32_t top_of_part(const Stripe& stripe, int32_t from) {
  int32_t top = from;
  if (!from) return top;  // the band begins here, as nearly all do
  for (const Rect line : Contents(stripe).lines)
    if (line.y < from && line.bottom() > from) top = std::min(top, line.y);
  return std::max(top, 0);
}

int32_t cut_between_lines(const Stripe& stripe, int32_t from, int32_t limit, int32_t page) {
  const Contents contents(stripe);
  // The limit moves up to the top of whatever it would cut, until it cuts nothing.
  bool has_moved = true;
  while (has_moved && limit > from) {
    const int32_t before = limit;
    for (const Rect part : contents.whole)
      if (part.y < limit && part.bottom() > limit) limit = part.y;
    for (const Piece& piece : stripe.pieces) {
      const int32_t top = piece.box.y;
      if (!piece.table || limit <= top || limit >= piece.box.bottom()) continue;
      // The part of the table that lies at the limit and mustn't be cut, such as a line.
      const Crosstab::Stretch part =
          piece.table->whole_at(/*y=*/limit - top, /*start=*/from - top, page - room_beside_table);
      if (part.to > limit - top) limit = top + part.from;
    }
    has_moved = limit < before;
  }
  if (!from && limit < beginning_of(stripe, page)) return from;

  const auto fits = [&](Rect one) { return PagePart{from, limit}.has(one.bottom()); };
  const auto shows_table = [&](const Piece& piece) {
    return piece.table && piece.box.y < limit && piece.box.bottom() > from;
  };
  const bool shows_something = std::ranges::any_of(contents.lines, fits) || std::ranges::any_of(contents.whole, fits) ||
                               std::ranges::any_of(stripe.pieces, shows_table);
  return shows_something ? limit : from;  // a page shall not end with an empty strip of the band
}

int32_t cut_anywhere(const Stripe& stripe, int32_t from, int32_t limit) {
  const int32_t top = top_of_part(stripe, from);
  for (const Rect line : Contents(stripe).lines) {
    const bool is_next = line.y <= top && line.bottom() > from;
    if (is_next && line.bottom() > limit) return line.bottom();  // letters that are higher than the page
  }
  return limit;
}

// The topmost thing with all that begins beside it, directly or by way of others.
int32_t beginning_of(const Stripe& stripe, int32_t page) {
  const Contents contents(stripe);
  std::vector<Rect> parts = contents.beginning;
  parts.insert(parts.end(), contents.whole.begin(), contents.whole.end());
  for (const Piece& piece : stripe.pieces) {
    if (!piece.table) continue;
    const Crosstab::Stretch first = piece.table->whole_at(/*y=*/0, /*start=*/0, page - room_beside_table);
    parts.push_back({.y = piece.box.y, .height = first.to});
  }
  std::ranges::sort(parts, {}, &Rect::y);
  int32_t end = 0;  // of what has been found so far; 0: nothing yet
  for (const Rect part : parts) {
    const bool overlaps = part.y < end;
    if (!end || overlaps) end = std::max(end, part.bottom());
  }
  if (!end) return stripe.height;
  return std::min(end, stripe.height);
}

int32_t end_of_content(const Stripe& stripe) {
  const Contents contents(stripe);
  int32_t end = 0;
  for (const Rect line : contents.lines) end = std::max(end, line.bottom());
  for (const Rect part : contents.whole) end = std::max(end, part.bottom());
  for (const Piece& piece : stripe.pieces) {
    const bool framed = piece.look.rim != Rim::none || piece.look.back.alpha;
    if (piece.table || piece.block->kind == Kind::line) end = std::max(end, piece.box.bottom());
    else if (framed) end = std::max(end, piece.box.bottom() - line_room - 3);  // its foot may stand in the margin
  }
  if (stripe.band->color.alpha) return stripe.height;
  return std::min(end, stripe.height);
}

Stripe repeated_at(const Stripe& stripe, int32_t offset) {
  Stripe repeated{stripe.band, stripe.row};
  for (const Piece& piece : stripe.pieces) {
    if (!piece.table || offset <= piece.box.y || offset >= piece.box.bottom()) continue;
    const Crosstab::Stretch headings = piece.table->headings_for(offset - piece.box.y);
    if (headings.to <= headings.from) continue;
    repeated.height = std::max(repeated.height, headings.to - headings.from);
    repeated.pieces.push_back(piece);
    repeated.pieces.back().box.y = -headings.from;  // so that the headings lie at the top
  }
  return repeated;
}

}  // namespace kx::ravelin

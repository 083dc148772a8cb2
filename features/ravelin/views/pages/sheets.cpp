// A grid that is too wide for its paper is made smaller, or divided: it goes on to further sheets, with whole columns
// on each. All lengths are in pixels.
#include "features/ravelin/charts/crosstab.h"
#include "features/ravelin/views/pages/report.h"

namespace kx::ravelin {
namespace {

// A layout that is a little too wide is made smaller, but not below this scale, at which letters of 9 points have 6 and
// can still be read.
constexpr double least_scale = .7;

// The layout's width without cross tables and titles, which find room by themselves.
int32_t width_on_paper(const Layout& layout) {
  int32_t width = 1;
  for (const Band* band : layout.bands())
    for (const Item& item : band->items)
      if (item.block->kind != Kind::crosstab && !item.wraps_on_paper()) width = std::max(width, item.bounds.right());
  return width;
}

// Where the columns end that each sheet shows: those up to the divider of the screen, or else the first column if that
// isn't a number, since it tells the rows apart. Of several columns, only those are repeated that end within `most`.
int32_t repeated_columns(const Layout& layout, int32_t most) {
  const double divider_in_units = layout.definition->root().number(u"split");
  const int32_t divider = int32_t(std::lround(divider_in_units * layout.definition->pixels_per_unit()));
  int32_t right = 0;
  for (const Item& item : layout.detail.items) {
    if (!item.cell) continue;
    const bool is_first = item.bounds.x == 0;
    bool repeats = is_first && !is_numeric(layout.definition->field(item.field).type);
    if (divider > 0) repeats = item.bounds.right() <= divider && (is_first || item.bounds.right() <= most);
    if (repeats) right = std::max(right, item.bounds.right());
  }
  return right;
}

class Divider {
 public:
  Divider(const Layout& layout, int32_t paper, const Sheets* before, size_t reached)
      : layout_(layout), width_(width_on_paper(layout)), before_(before), reached_(reached) {
    sheets_.scale = std::min(1., double(paper) / width_);
    const bool is_too_wide = sheets_.scale < least_scale || start_of_columns_to_come() < width_;
    if (is_too_wide && !layout.form) divide(paper);  // a form has no columns to end a sheet after
    sheets_.ends.push_back(std::max(width_, layout.width));
    for (const Item& item : layout.detail.items) {
      const auto has_it = [&](int32_t end) { return item.bounds.x < end; };
      if (item.cell)
        sheets_.sheet_of[item.field] = size_t(std::ranges::find_if(sheets_.ends, has_it) - sheets_.ends.begin());
    }
  }
  Sheets take() { return std::move(sheets_); }

 private:
  // Ends each sheet after a whole column. If even a single part is too wide for that, the layout stays in one and is
  // made as small as needed.
  void divide(int32_t paper) {
    const int32_t half = paper / 2;  // which the repeated columns may take, so that others have room beside them
    sheets_.repeated = repeated_columns(layout_, half);
    sheets_.repeated_room = std::min(sheets_.repeated, half);
    if (double(paper) / widest_part() < least_scale) sheets_.repeated = sheets_.repeated_room = 0;
    double scale = std::min(1., double(paper) / widest_part());
    if (scale < least_scale) return;
    // The first sheet has the repeated columns in their whole width, and at least one more beside them if that is
    // possible.
    const double with_another = double(paper) / end_of_first_beside();
    if (with_another >= least_scale) scale = std::min(scale, with_another);
    sheets_.scale = scale;
    const int32_t room = int32_t(paper / scale);
    int32_t from = 0;
    int32_t limit = std::min(room, start_of_columns_to_come());
    while (limit < width_) {
      // Best between all items, else only between columns, else wherever the paper ends.
      int32_t end = last_gap(std::max(from, sheets_.repeated - 1), limit, /*only_cells=*/false);
      if (!end) end = last_gap(std::max(from, sheets_.repeated - 1), limit, /*only_cells=*/true);
      if (!end) end = std::max(limit, from);
      sheets_.ends.push_back(end);
      from = end;
      limit = std::min(from + room - sheets_.repeated_room, start_of_columns_to_come());
    }
  }

  // Where the next sheet must end at last.
  int32_t start_of_columns_to_come() const {
    const size_t sheet = sheets_.ends.size();
    int32_t start = INT32_MAX;
    if (!before_ || sheet > reached_) return start;
    for (const Item& item : layout_.detail.items) {
      const auto known = item.cell ? before_->sheet_of.find(item.field) : before_->sheet_of.end();
      if (known != before_->sheet_of.end() && known->second > sheet) start = std::min(start, item.bounds.x);
    }
    return start;
  }

  // Where the first column after the repeated ones ends.
  int32_t end_of_first_beside() const {
    int32_t end = width_;
    for (const Item& item : layout_.detail.items)
      if (item.cell && item.bounds.x >= sheets_.repeated) end = std::min(end, item.bounds.right());
    return end;
  }

  // The width of the widest thing that can't be divided, with the columns that are repeated in front of it.
  int32_t widest_part() const {
    int32_t widest = 1;
    for (const Band* band : layout_.bands()) {
      for (const Item& item : band->items) {
        if (item.wraps_on_paper()) continue;
        if (item.block->kind == Kind::label) {
          // Of a label only the text counts, for which its box may be too wide.
          widest = std::max(widest, width_of(item.text, item.look.font) + 2 * text_margin);
        } else if (item.cell || item.block->kind == Kind::graph || item.block->kind == Kind::picture) {
          const int32_t in_front = item.bounds.x >= sheets_.repeated ? sheets_.repeated_room : 0;
          widest = std::max(widest, item.bounds.width + in_front);
        }
      }
    }
    return widest;
  }

  // Where a sheet can end: the last right edge of a column, after `from` and not beyond `limit`, that goes through no
  // item. With `only_cells` it may go through items that are no columns. 0: there is no such edge.
  int32_t last_gap(int32_t from, int32_t limit, bool only_cells) const {
    int32_t found = 0;
    for (const Item& cell : layout_.detail.items) {
      const int32_t x = cell.bounds.right();
      if (!cell.cell || x <= std::max(from, found) || x > limit) continue;
      const auto is_parted = [&](const Item& item) {
        if (item.bounds.x >= x || item.bounds.right() <= x) return false;
        // What begins at the left edge or in a repeated column stands on every sheet, cut to its room.
        const bool is_repeated = item.bounds.x < std::max(sheets_.repeated, 1);
        return item.cell || (!only_cells && !is_repeated);
      };
      const auto has_parted = [&](const Band* band) { return std::ranges::any_of(band->items, is_parted); };
      if (std::ranges::none_of(layout_.bands(), has_parted)) found = x;
    }
    return found;
  }

  const Layout& layout_;
  const int32_t width_;
  const Sheets* const before_;
  const size_t reached_;
  Sheets sheets_;
};

}  // namespace

Sheets sheets_for(const Layout& layout, int32_t paper, const Sheets* before, size_t reached) {
  return Divider(layout, paper, before, reached).take();
}

bool Sheets::has(const Band& band, size_t sheet) const {
  return std::ranges::any_of(band.items, [&](const Item& item) {
    return item.bounds.x >= std::max(start(sheet), 1) && item.bounds.x < ends[sheet];
  });
}

// Texts at the left edge, such as titles and the names of groups, stand on each sheet, as far as there is room.
Stripe Sheets::part(Stripe stripe, size_t sheet, int32_t room) const {
  if (ends.size() == 1) return stripe;
  const auto is_on_all = [&](const Piece& piece) {
    return piece.box.x < std::max(repeated, 1) && !is_drawing(piece.block->kind);
  };
  const int32_t from = start(sheet);
  const int32_t shift = sheet ? repeated_room - from : 0;
  std::vector<Piece> own;
  std::vector<Piece> common;
  for (Piece& piece : stripe.pieces) {
    if (sheet && is_on_all(piece)) {
      common.push_back(std::move(piece));
    } else if (piece.box.x >= from && piece.box.x < ends[sheet]) {
      piece.box.x += shift;
      own.push_back(std::move(piece));
    }
  }
  // Makes a piece end at `right`. False for a number that would be cut.
  const auto narrow = [&](Piece& piece, int32_t right) {
    if (piece.box.right() <= right) return true;
    piece.box.width = std::max(right - piece.box.x, 0);
    return !piece.number || surely_fits(piece.text, piece.look.font, piece.inner().width);
  };
  stripe.pieces.clear();
  for (Piece& piece : common) {
    int32_t right = room;
    for (const Piece& other : own) {
      const bool beside = other.box.y < piece.box.bottom() && other.box.bottom() > piece.box.y;
      if (beside) right = std::min(right, other.box.x);
    }
    if (!narrow(piece, right)) continue;
    // Lines that are too long now become one, which ends in dots, not within a letter.
    if (piece.cell && piece.lines && piece.lines->size().width > piece.inner().width) piece.lines = nullptr;
    stripe.pieces.push_back(std::move(piece));
  }
  for (Piece& piece : own) {
    narrow(piece, room);  // even a number that is cut stays: its own sheet must show it
    stripe.pieces.push_back(std::move(piece));
  }
  return stripe;
}

}  // namespace kx::ravelin

// The order in which bands follow each other: for each row the headers of the groups that begin there, its detail, the
// footers of those that end, and last the totals. Nothing here takes longer for more rows, once the groups are known.
// Groups lie within each other; a level is the number of a group from the outermost, which is 1.
#pragma once
#include "features/ravelin/views/layout/layout.h"

namespace kx::ravelin {

// One band for one row. Without rows there are only the totals, in row 0.
struct Spot {
  int32_t row = 0;
  int step = 0;  // which of the row's bands, in the order above, also counting those that the row doesn't have
  auto operator<=>(const Spot&) const = default;
};

// A height in the flow: so many pixels below the top of a band.
struct Mark {
  Spot spot;
  int32_t offset = 0;
  auto operator<=>(const Mark&) const = default;
};

class Flow {
 public:
  Flow(Store&, const Layout&, int32_t rows);

  int32_t rows() const { return rows_; }
  Spot first() const { return first_of(std::min(rows_, 1)); }
  Spot end() const { return {rows_ + 1}; }
  Spot first_of(int32_t row) const { return first_from({row}); }
  Spot detail_of(int32_t row) const { return {row, levels_}; }  // after a header for each level
  Spot first_from(Spot) const;                                  // the first band from this spot on that exists
  Spot next(Spot spot) const { return first_from({spot.row, spot.step + 1}); }
  Spot prior(Spot) const;  // not before the first

  const Band& band(Spot) const;
  // Whether no page shall part two neighbours: headers of groups and the first row, the last row and footers or totals.
  bool belong_together(Spot spot, Spot next) const {
    return next != end() && (spot.step < levels_ || next.step > levels_);
  }
  // Whether it is the first band of a group with `ownpage`.
  bool begins_page(Spot) const;
  Spot spot_of(const Band&, int32_t row) const;  // where that band stands for the row
  // The first and last row of the band's group; for a band of no group, those of all rows.
  std::pair<int32_t, int32_t> rows_of(const Band&, int32_t row) const;

  // Heights in pixels from the start, as if no band grew.
  int64_t distance(Spot) const;
  Mark at_distance(int64_t) const;

 private:
  bool exists(Spot) const;
  bool begins(int level, int32_t row) const;
  int totals_step() const { return 2 * levels_ + 1; }

  const Layout& layout_;
  const int32_t rows_;
  const int levels_;
  std::vector<std::shared_ptr<const std::vector<int32_t>>> starts_;  // the first rows of the groups, by level - 1
};

}  // namespace kx::ravelin

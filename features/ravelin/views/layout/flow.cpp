// The step of a Spot counts the group headers from the outermost, the detail, the footers from the innermost, the
// totals. With two levels of groups, 0 and 1 are headers, 2 is the detail, 3 and 4 are footers, 5 the totals.
#include "features/ravelin/views/layout/flow.h"

namespace kx::ravelin {

Flow::Flow(Store& store, const Layout& layout, int32_t rows)
    : layout_(layout), rows_(rows), levels_(int(layout.group_headers.size())) {
  for (int level = 1; level <= levels_; ++level) starts_.push_back(store.group_starts(level));
}

bool Flow::begins(int level, int32_t row) const { return std::ranges::binary_search(*starts_[size_t(level - 1)], row); }

const Band& Flow::band(Spot spot) const {
  if (spot.step < levels_) return layout_.group_headers[size_t(spot.step)];
  if (spot.step == levels_) return layout_.detail;
  if (spot.step >= totals_step()) return layout_.totals;
  return layout_.group_footers[size_t(2 * levels_ - spot.step)];
}

// Whether the row has that band: headers only where a group begins, footers where one ends.
bool Flow::exists(Spot spot) const {
  if (spot.step == levels_) return spot.row > 0;
  const Band& there = band(spot);
  if (!there.height && !there.grows) return false;
  if (spot.step == totals_step()) return spot.row == rows_;
  if (spot.step < levels_) return begins(there.level, spot.row);
  return spot.row && (spot.row == rows_ || begins(there.level, spot.row + 1));
}

Spot Flow::first_from(Spot spot) const {
  for (; spot.row <= rows_; spot = {spot.row + 1})
    for (; spot.step <= totals_step(); ++spot.step)
      if (exists(spot)) return spot;
  return end();
}

Spot Flow::prior(Spot spot) const {
  if (spot.row > rows_) spot = {rows_, totals_step() + 1};  // from the end: after all bands of the last row
  for (; spot.row >= 0; spot = {spot.row - 1, totals_step() + 1}) {
    while (spot.step > 0) {
      --spot.step;
      if (exists(spot)) return spot;
    }
  }
  return first();
}

// The first band of the row can be the header of another group, which begins there, too.
bool Flow::begins_page(Spot spot) const {
  if (spot.step > levels_) return false;
  for (int level = 1; level <= levels_; ++level) {
    const bool has_own_page = layout_.definition->groups()[size_t(level - 1)]->on(u"ownpage");
    if (has_own_page && begins(level, spot.row)) return spot == first_of(spot.row);
  }
  return false;
}

std::pair<int32_t, int32_t> Flow::rows_of(const Band& of, int32_t row) const {
  if (!of.level) return {1, rows_};
  const std::vector<int32_t>& starts = *starts_[size_t(of.level - 1)];
  const auto next = std::ranges::upper_bound(starts, row);
  const int32_t first = next == starts.begin() ? 1 : next[-1];
  const int32_t last = next == starts.end() ? rows_ : *next - 1;
  return {first, last};
}

Spot Flow::spot_of(const Band& of, int32_t row) const {
  if (&of == &layout_.totals) return {rows_, totals_step()};
  if (!of.level) return detail_of(row);
  const auto [first_row, last_row] = rows_of(of, row);
  if (of.block->kind == Kind::header) return {first_row, of.level - 1};
  return {last_row, totals_step() - of.level};
}

// The bands above are counted, not visited: so many details, and for each level so many headers and footers of groups.
int64_t Flow::distance(Spot spot) const {
  if (spot.row > rows_) spot = {rows_, totals_step() + 1};
  int64_t sum = int64_t(std::max(spot.row - 1, 0)) * layout_.detail.height;
  for (size_t level = 0; level < starts_.size(); ++level) {
    const std::vector<int32_t>& starts = *starts_[level];
    // `begun` counts the groups that begin in earlier rows, and `ended` the groups that end in earlier rows. Of all
    // groups that begin up to this row, all but the last have ended before it.
    const int64_t begun = std::ranges::lower_bound(starts, spot.row) - starts.begin();
    const int64_t ended = std::max<int64_t>(std::ranges::upper_bound(starts, spot.row) - starts.begin() - 1, 0);
    sum += begun * layout_.group_headers[level].height + ended * layout_.group_footers[level].height;
  }
  // And the bands of the row itself that stand above the spot.
  for (Spot before{spot.row}; before < spot; ++before.step)
    if (exists(before)) sum += band(before).height;
  return sum;
}

// Searches for the last row that begins up to that distance, and then for its band.
Mark Flow::at_distance(int64_t wanted) const {
  int32_t low = std::min(rows_, 1);
  int32_t high = rows_;
  while (low < high) {
    const int32_t middle = high - (high - low) / 2;
    if (distance({middle}) <= wanted) low = middle;
    else high = middle - 1;
  }
  Spot spot = first_of(low);
  for (Spot after = next(spot); after.row == low && distance(after) <= wanted; after = next(after)) spot = after;
  return {spot, int32_t(std::clamp<int64_t>(wanted - distance(spot), 0, INT32_MAX))};
}

}  // namespace kx::ravelin

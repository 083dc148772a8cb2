// Low bands scroll whole, tall ones by a few pixels.
#include "features/ravelin/views/control/viewport.h"

namespace kx::ravelin {
namespace {

// In pixels.
constexpr int32_t step = 20;  // by which a tall band scrolls
constexpr int32_t tall = 64;  // higher bands are tall, and in a low window those that don't fit into it

}  // namespace

Viewport::Viewport(Composer& composer, int32_t height, int32_t only_row)
    : composer_(composer), flow_(composer.flow()), height_(std::max(height, 1)), one_row_(only_row != 0),
      first_(only_row ? flow_.first_of(only_row) : flow_.first()),
      end_(only_row ? flow_.first_of(only_row + 1) : flow_.end()), unit_(1 + flow_.distance(flow_.end()) / (1 << 30)),
      last_(ending_at({end_})) {}

bool Viewport::is_tall(Spot spot) { return spot < end_ && composer_.height(spot) > std::min(tall, height_); }

// Goes so many pixels down from a mark, or up if they are negative, as far as there are bands.
Mark Viewport::moved(Mark at, int32_t pixels) {
  at.offset += pixels;
  while (at.offset < 0 && at.spot > first_) {
    at.spot = flow_.prior(at.spot);
    at.offset += composer_.height(at.spot);
  }
  if (at.offset <= 0) return {at.spot};
  for (; at.spot < end_; at.spot = flow_.next(at.spot)) {
    const int32_t height = composer_.height(at.spot);
    if (at.offset < height) return at;  // it lies within this band
    at.offset -= height;
  }
  return {end_};
}

// Moves a mark to the edge of the band in which it lies, unless that is tall: to the lower edge with a direction of 1,
// else to the upper one.
Mark Viewport::snapped(Mark at, int direction) {
  if (!at.offset || is_tall(at.spot)) return at;
  if (direction <= 0) return {at.spot};
  const Spot next = flow_.next(at.spot);
  return {next < end_ ? next : at.spot};
}

// The same band if it is still there, else the next one.
Mark Viewport::settled(Mark at) {
  const Spot spot = flow_.first_from(at.spot);
  // If only one row is shown, the old top can lie in another row. Then the window begins with the first band again.
  if (spot < first_ || (one_row_ && spot >= end_)) return first();
  const bool keeps_offset = spot == at.spot && is_tall(spot);
  if (!keeps_offset) return std::min(Mark{spot}, last_);
  return std::min(moved({spot}, at.offset), last_);
}

// A single pixel is enough to get into the next band, and then snaps to its edge.
Mark Viewport::line(Mark from, int direction) {
  Mark to = moved(from, direction);
  if (is_tall(to.spot)) to = moved(from, direction * step);
  return std::min(snapped(to, direction), last_);
}

// A row that was cut at the window's edge is seen whole afterwards.
Mark Viewport::page(Mark from, int direction) {
  const Mark to = std::min(snapped(moved(from, direction * height_), -direction), last_);
  if (to == from) return line(from, direction);  // where there is no page to turn, there may still be a line
  return to;
}

Mark Viewport::revealing(Mark now, int32_t row, int32_t top, int32_t bottom, bool context) {
  const Spot detail = flow_.detail_of(row);
  // What shall be seen from where to where, the best first: all bands of the row, the detail with those above it, the
  // detail alone.
  const std::pair<Mark, Mark> wishes[] = {{{flow_.first_of(row)}, {flow_.first_of(row + 1)}},
                                          {{flow_.first_of(row)}, {flow_.next(detail)}},
                                          {{detail}, {flow_.next(detail)}}};
  for (const auto& [from, to] : std::span(wishes).subspan(context ? 0 : 2)) {
    const Mark least = ending_at(to);  // the uppermost top from which `to` is seen
    if (least <= from) return std::min(std::clamp(now, least, from), last_);
  }
  // The row is higher than the window, so only the wanted part of it can be shown.
  const Mark least = ending_at({detail, bottom});
  const Mark most = snapped({detail, std::max(top, 0)}, -1);
  return std::min({std::max(now, least), most, last_});
}

// ---- The scroll bar

// The bar counts in steps of `unit_` pixels, since its numbers have 32 bits. A height within a band counts in
// proportion to the band's usual height. Within the last band, the bar goes on pixel by pixel, so that its end is the
// end of the rows.
int32_t Viewport::position(Mark at) {
  int64_t within = at.offset;
  if (at.offset && at.spot != last_.spot) {
    const int64_t usual = std::max(flow_.band(at.spot).height, 1);
    const int64_t real = std::max(composer_.height(at.spot), 1);
    within = at.offset * usual / real;
  }
  return int32_t((flow_.distance(at.spot) - flow_.distance(first_) + within) / unit_);
}

Mark Viewport::at_position(int32_t wanted) {
  if (wanted >= position(last_)) return last_;
  const int64_t distance = wanted * unit_ + flow_.distance(first_);
  if (distance >= flow_.distance(last_.spot))
    return snapped({last_.spot, int32_t(distance - flow_.distance(last_.spot))}, -1);
  Mark at = flow_.at_distance(distance);
  at.offset = int32_t(int64_t(at.offset) * composer_.height(at.spot) / std::max(flow_.band(at.spot).height, 1));
  return std::clamp(snapped(at, -1), first(), last_);
}

}  // namespace kx::ravelin

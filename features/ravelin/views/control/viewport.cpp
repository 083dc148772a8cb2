// Low bands scroll whole, tall ones by a few pixels.
#include "features/ravelin/views/control/viewport.h"

namespace kx::ravelin {
namespace {

constexpr int32_t step = 20;
constexpr int32_t tall = 64;

}  // namespace

Viewport::Viewport(Composer& composer, int32_t height, int32_t only_row)
    : composer_(composer), flow_(composer.flow()), height_(std::max(height, 1)), one_row_(only_row),
      first_(only_row ? flow_.first_of(only_row) : flow_.first()),
      end_(only_row ? flow_.first_of(only_row + 1) : flow_.end()), unit_(1 + flow_.distance(flow_.end()) / (1 << 30)),
      last_(ending_at({end_})) {}

bool Viewport::is_tall(Spot spot) { return spot < end_ && composer_.height(spot) > std::min(tall, height_); }

Mark Viewport::moved(Mark at, int32_t pixels) {
  at.offset += pixels;
  while (at.offset < 0 && at.spot > first_) {
    at.spot = flow_.prior(at.spot);
    at.offset += composer_.height(at.spot);
  }
  if (at.offset <= 0) return {at.spot};
  for (; at.spot < end_; at.spot = flow_.next(at.spot)) {
    const int32_t height = composer_.height(at.spot);
    if (at.offset < height) return at;
    at.offset -= height;
  }
  return {end_};
}

Mark Viewport::snapped(Mark at, int direction) {
  if (!at.offset || is_tall(at.spot)) return at;
  if (direction <= 0) return {at.spot};
  const Spot next = flow_.next(at.spot);
  return {next < end_ ? next : at.spot};
}

Mark Viewport::settled(Mark at) {
  const Spot spot = flow_.settled(at.spot);
  if (spot < first_ || (one_row_ && spot >= end_)) return first();
  const bool keeps_offset = spot == at.spot && is_tall(spot);
  return std::min(keeps_offset ? moved({spot}, at.offset) : Mark{spot}, last_);
}

Mark Viewport::line(Mark from, int direction) {
  const Mark near = moved(from, direction);
  return std::min(snapped(is_tall(near.spot) ? moved(from, direction * step) : near, direction), last_);
}

// A row that was cut at the edge is seen whole afterwards.
Mark Viewport::page(Mark from, int direction) {
  const Mark to = std::min(snapped(moved(from, direction * height_), -direction), last_);
  return to == from ? line(from, direction) : to;
}

Mark Viewport::revealing(Mark now, int32_t row, int32_t top, int32_t bottom, bool context) {
  const Spot detail = flow_.detail_of(row);
  const std::pair<Mark, Mark> wishes[] = {{{flow_.first_of(row)}, {flow_.first_of(row + 1)}},
                                          {{flow_.first_of(row)}, {flow_.next(detail)}},
                                          {{detail}, {flow_.next(detail)}}};
  for (const auto& [from, to] : std::span(wishes).subspan(context ? 0 : 2))
    if (const Mark least = ending_at(to); least <= from) return std::min(std::clamp(now, least, from), last_);
  return std::min({std::max(now, ending_at({detail, bottom})), snapped({detail, std::max(top, 0)}, -1), last_});
}

// ---- The scroll bar

int32_t Viewport::position(Mark at) {
  const int64_t usual = at.offset ? std::max(flow_.band(at.spot).height, 1) : 0;
  const int64_t real = at.offset ? std::max(composer_.height(at.spot), 1) : 1;
  const int64_t within = at.spot == last_.spot ? at.offset : at.offset * usual / real;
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

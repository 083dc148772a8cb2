// Geometry, mouse and look of a scroll bar.
#include "platform/toolkit/scroller.h"

#include "platform/toolkit/look.h"

namespace kx::ui {
namespace {

constexpr int32_t shortest_thumb = 18;  // pixels

}  // namespace

int32_t Scroller::target(Request request) const {
  const int64_t now = range.position;
  const int64_t page = range.page_step ? range.page_step : std::max(range.page, 1);
  int64_t wanted = now;
  switch (request.code) {
    case ScrollCode::line_back: wanted = now - range.line; break;
    case ScrollCode::line_on: wanted = now + range.line; break;
    case ScrollCode::page_back: wanted = now - page; break;
    case ScrollCode::page_on: wanted = now + page; break;
    case ScrollCode::thumb_placed:
    case ScrollCode::thumb_moved: wanted = request.position; break;
    case ScrollCode::first: wanted = 0; break;
    case ScrollCode::last: wanted = range.last(); break;
    default: break;
  }
  return int32_t(std::clamp<int64_t>(wanted, 0, range.last()));
}

int32_t Scroller::along(Point p) const { return axis_ == Axis::vertical ? p.y - bounds.y : p.x - bounds.x; }
int32_t Scroller::length() const { return axis_ == Axis::vertical ? bounds.height : bounds.width; }
int32_t Scroller::arrow_length() const { return std::min(thickness, length() / 2); }

Scroller::Thumb Scroller::thumb() const {
  const int32_t track = length() - 2 * arrow_length();
  if (!range.last() || track < shortest_thumb / 2) return {length() / 2, 0, 0};
  const int32_t shortest = std::min(shortest_thumb, track * 2 / 3);
  const int32_t size = std::max(int32_t(int64_t(track) * range.page / range.total), shortest);
  const int32_t travel = track - size;
  // While a person drags the thumb, the thumb stays under the pointer, even if the contents don't follow.
  const int32_t shown = pressed_ == Part::thumb ? dragged_ : range.position;
  const int64_t position = std::clamp(shown, 0, range.last());
  const int64_t from_arrow = (position * travel + range.last() / 2) / range.last();  // rounded
  return {arrow_length() + int32_t(from_arrow), size, travel};
}

Scroller::Part Scroller::part_at(Point p) const {
  if (!bounds.contains(p) || !range.last()) return Part::none;
  const int32_t at = along(p);
  if (at < arrow_length()) return Part::line_back;
  if (at >= length() - arrow_length()) return Part::line_on;
  const Thumb t = thumb();
  if (at < t.start) return Part::page_back;
  if (at >= t.start + t.length) return Part::page_on;
  return Part::thumb;
}

void Scroller::paint(Canvas& canvas, Color back, bool enabled, bool focused) const {
  using enum look::Direction;
  const bool vertical = axis_ == Axis::vertical;
  unsigned state = look::when(hot_ || focused, look::hot);
  if (!enabled || !range.last()) state = look::disabled;
  const auto state_of = [&](Part part) { return state | look::when(pressed_ == part, look::pressed); };
  const auto strip = [&](int32_t start, int32_t size) {
    if (vertical) return Rect{bounds.x, bounds.y + start, bounds.width, size};
    return Rect{bounds.x + start, bounds.y, size, bounds.height};
  };
  const look::Direction back_way = vertical ? up : left;
  const look::Direction on_way = look::opposite(back_way);
  const int32_t arrow = arrow_length();
  look::scroll_track(canvas, bounds, back);
  look::scroll_arrow(canvas, strip(0, arrow), back_way, state_of(Part::line_back));
  look::scroll_arrow(canvas, strip(length() - arrow, arrow), on_way, state_of(Part::line_on));
  if (const Thumb t = thumb(); t.length && enabled)
    look::scroll_thumb(canvas, strip(t.start, t.length), vertical, state_of(Part::thumb));
  if (focused) look::focus_ring(canvas, bounds);
}

// The first step comes at once.
std::optional<Scroller::Request> Scroller::press(Point p) {
  pointer_ = p;
  grip_ = along(p) - thumb().start;
  dragged_ = range.position;
  pressed_ = part_at(p);
  return repeat();
}

// There is a request only when the thumb has reached another position.
std::optional<Scroller::Request> Scroller::drag(Point p) {
  const bool moved = along(p) != along(pointer_);
  pointer_ = p;
  const Thumb t = thumb();
  if (pressed_ != Part::thumb || !t.travel || !moved) return {};
  const int64_t from_arrow = std::clamp(along(p) - grip_ - arrow_length(), 0, t.travel);
  const auto position = int32_t((from_arrow * range.last() + t.travel / 2) / t.travel);  // rounded
  if (position == dragged_) return {};
  dragged_ = position;
  return Request{ScrollCode::thumb_moved, position};
}

// Paging stops when the thumb has reached the pointer.
std::optional<Scroller::Request> Scroller::repeat() {
  if (pressed_ == Part::none || pressed_ == Part::thumb) return {};
  if (part_at(pointer_) != pressed_) return {};
  // The four steps have the same order in ScrollCode and Part.
  const auto code = ScrollCode(int(pressed_) - int(Part::line_back));
  return Request{code, 0};
}

std::optional<Scroller::Request> Scroller::release() {
  const Part released = std::exchange(pressed_, Part::none);
  if (released != Part::thumb) return {};
  return Request{ScrollCode::thumb_placed, dragged_};
}

bool Scroller::hover(bool over) {
  const bool differs = over != hot_;
  hot_ = over;
  return differs;
}

}  // namespace kx::ui

#include "platform/toolkit/controls/track_bar.h"

#include "platform/toolkit/controls/scroll_bar.h"

namespace kx::ui {
namespace {

// In pixels
constexpr int32_t usual_thumb = 14;
constexpr int32_t rail_thickness = 4;
constexpr int32_t tick_length = 3;
constexpr int32_t tick_room = 6;      // the distance from the thumb to the far end of a mark
constexpr int32_t closest_ticks = 4;  // the least distance between two marks

}  // namespace

TrackBar::TrackBar(Axis axis) : axis_(axis) {
  takes_focus = true;
  repaints_when_hot = true;
  opaque = false;
}

void TrackBar::set_range(int32_t least, int32_t most) {
  least_ = least;
  most_ = std::max(least, most);
  set_position(position_);
  invalidate();
}

void TrackBar::set_position(int32_t position) { change(position_, std::clamp(position, least_, most_)); }

void TrackBar::set_selection(int32_t from, int32_t to) {
  change(selected_from_, from);
  change(selected_to_, to);
}

void TrackBar::describe(Accessible& about) const {
  about.role = "slider";
  about.now = position_;
  about.least = least_;
  about.most = most_;
}

// ---- Measures

Rect TrackBar::turned(Rect r) const {
  if (axis_ == Axis::horizontal) return r;
  return {r.y, r.x, r.height, r.width};
}

// The rail lies in the middle of the room that the marks leave. It is short enough for the thumb to stand at both ends.
Rect TrackBar::rail() const {
  Rect room = turned(client());
  if (ticks_ == Ticks::before || ticks_ == Ticks::both) room.cut_top(tick_room);
  if (ticks_ == Ticks::after || ticks_ == Ticks::both) room.cut_bottom(tick_room);
  const int32_t thumb_size = thumb_size_ > 0 ? thumb_size_ : usual_thumb;
  const int32_t margin = thumb_size / 2 + 3;  // half a thumb, and some pixels for its ring
  return room.middle(std::max(room.width - 2 * margin, 1), rail_thickness);
}

// A square with its middle on the rail, where the position is.
Rect TrackBar::thumb() const {
  const int32_t size = thumb_size_ > 0 ? thumb_size_ : usual_thumb;
  return Rect{pixel_of(position_), rail().y, 0, rail_thickness}.middle(size, size);
}

int32_t TrackBar::pixel_of(int32_t position) const {
  const int64_t reach = std::max(most_ - least_, 1);
  const int64_t way = std::clamp(position, least_, most_) - least_;
  return rail().x + int32_t((way * (rail().width - 1) + reach / 2) / reach);
}

int32_t TrackBar::position_at(int32_t pixel) const {
  const int64_t length = std::max(rail().width - 1, 1);
  const int64_t way = std::clamp<int64_t>(pixel - rail().x, 0, length);
  return least_ + int32_t((way * (most_ - least_) + length / 2) / length);
}

// ---- The look

// If the marks would be too close to each other, only every fifth is painted, or every tenth, fiftieth and so on.
void TrackBar::paint_ticks(Canvas& canvas) const {
  int32_t step = std::max(tick_step_, 1);
  int32_t factor = 5;
  while (int64_t(step) * rail().width < int64_t(most_ - least_) * closest_ticks) {
    step *= factor;
    factor = factor == 5 ? 2 : 5;
  }
  const int32_t before = thumb().y - tick_room;
  const int32_t after = thumb().bottom() + tick_room - tick_length;
  const auto mark = [&](int32_t position) {
    const int32_t at = pixel_of(position);
    if (ticks_ != Ticks::after) canvas.fill(turned({at, before, 1, tick_length}), look::outline);
    if (ticks_ != Ticks::before) canvas.fill(turned({at, after, 1, tick_length}), look::outline);
  };
  for (int32_t position = least_; position < most_; position += step) mark(position);
  mark(most_);
}

void TrackBar::paint(Canvas& canvas) {
  unsigned state = look::normal;
  if (!enabled()) state |= look::disabled;
  if (hot()) state |= look::hot;
  if (focused()) state |= look::focused;
  if (held_ == ScrollCode::thumb_moved) state |= look::pressed;

  // The filled part of the rail is the selection. Without a selection, it is the way from the start to the thumb.
  int32_t from = rail().x;
  int32_t to = thumb_shown_ ? pixel_of(position_) : from;
  if (selected_from_ < selected_to_) {
    from = pixel_of(selected_from_);
    to = pixel_of(selected_to_) + 1;
  }
  look::track_rail(canvas, turned(rail()), turned({from, rail().y, to - from, rail_thickness}), state);
  if (ticks_ != Ticks::none) paint_ticks(canvas);
  if (thumb_shown_) look::track_thumb(canvas, turned(thumb()), state);
  else if (focused()) look::focus_ring(canvas, client());  // if there is a thumb, the thumb shows the focus
}

// ---- What a person does

void TrackBar::tell(ScrollCode code) {
  const bool of_thumb = code == ScrollCode::thumb_moved || code == ScrollCode::thumb_placed;
  const int32_t position = of_thumb ? position_ : 0;
  if (parent()) send_scroll(*parent(), axis_, {code, position}, handle());
}

// A scroller of the same range works out where the step leads.
void TrackBar::step(ScrollCode code) {
  const int32_t usual_page = std::max((most_ - least_) / 5, 1);
  Scroller scroller(axis_);
  scroller.range = {.total = most_ - least_, .page = 0, .position = position_ - least_, .page_step = usual_page};
  if (line_step_) scroller.range.line = line_step_;
  if (page_step_) scroller.range.page_step = page_step_;
  set_position(least_ + scroller.target({code}));
  tell(code);
}

bool TrackBar::on_key(Key key) {
  const std::optional<ScrollCode> code = scroll_code_of(key);
  if (code) step(*code);
  return code.has_value();
}

bool TrackBar::on_key_up(Key key) {
  if (scroll_code_of(key)) tell(ScrollCode::end);
  return false;
}

// While the mouse is held down beside the thumb, the thumb comes nearer by pages, and stops at the pointer.
void TrackBar::page_to_pointer() {
  const int32_t wanted = position_at(pointer_);
  const bool lies_before = held_ == ScrollCode::page_back && wanted < position_;
  const bool lies_behind = held_ == ScrollCode::page_on && wanted > position_;
  if (lies_before || lies_behind) step(*held_);
}

// All repeats have the same interval. Those of a scroll bar become quicker after the first one.
void TrackBar::on_timer(uint32_t) {
  start_timer(Scroller::repeat_timer, Scroller::first_repeat);
  page_to_pointer();
}

void TrackBar::on_mouse(const Mouse& mouse) {
  // When the thumb is dragged out of the bar, `leave` comes first, and then the move itself, with the same point. If
  // `leave` changed `pointer_`, the move would look as if the mouse had stood still.
  if (mouse.action == Mouse::leave) return;
  const int32_t before = pointer_;
  pointer_ = axis_ == Axis::vertical ? mouse.at.y : mouse.at.x;
  if (mouse.presses()) {
    grip_ = pointer_ - pixel_of(position_);
    const bool on_thumb = thumb_shown_ && pointer_ >= thumb().x && pointer_ < thumb().right();
    held_ = grip_ < 0 ? ScrollCode::page_back : ScrollCode::page_on;
    if (on_thumb) held_ = ScrollCode::thumb_moved;
    capture_mouse();
    invalidate();
    if (!on_thumb) on_timer(Scroller::repeat_timer);  // moves by a page at once, and by further pages with the timer
  } else if (held_ == ScrollCode::thumb_moved && mouse.action == Mouse::move) {
    const int32_t wanted = position_at(pointer_ - grip_);
    if (pointer_ == before || wanted == position_) return;
    set_position(wanted);
    tell(ScrollCode::thumb_moved);
  } else if (held_ && mouse.lets_go()) {
    const bool dragged = held_ == ScrollCode::thumb_moved;
    held_.reset();
    stop_timer(Scroller::repeat_timer);
    release_mouse();
    invalidate();
    if (dragged) tell(ScrollCode::thumb_placed);
    tell(ScrollCode::end);
  }
}

}  // namespace kx::ui

// The scroll bars at a widget's edges, and scrolling a widget into sight.
#include "platform/toolkit/core/inside.h"

namespace kx::ui {
namespace {

constexpr int32_t lines_a_notch = 3;

// The position nearest to `wanted` at which this part of the contents is in sight or, if it is too long, fills the
// room.
int32_t position_showing(int32_t start, int32_t length, int32_t room, int32_t wanted) {
  const auto [first, last] = std::minmax({start, start + length - room});
  return std::clamp(wanted, first, last);
}

// Where the lines begin that people read: their labels are there.
int32_t reading_start(const Widget& w, Axis axis) {
  if (axis == Axis::vertical || !w.right_to_left()) return 0;
  int32_t end = 0;
  for (const Ref<Widget>& child : Inside::children(w))
    if (child->visible() && !child->outside_client) end = std::max(end, child->bounds().right());
  return w.scroll(axis).position + end - w.client().width;
}

void damage_bar(Widget& w, Axis axis) {
  if (const Scroller* bar = Inside::placed_scroller(w, axis)) Inside::damage(w, bar->bounds);
}

}  // namespace

// A message that a script has sent has no ScrollNotice, and so only 16 bits of the position.
Scroller::Request scroll_request(const Message& m) {
  if (const auto* notice = m.attached<ScrollNotice>()) return notice->request;
  // `end` is the last code; a script may send any number.
  const uint32_t code = std::min(m.wparam & 0xFFFF, uint32_t(ScrollCode::end));
  return {ScrollCode(code), uint16_t(m.wparam >> 16)};
}

int32_t send_scroll(Widget& to, Axis axis, Scroller::Request request, uint32_t control) {
  const auto notice = std::make_shared<ScrollNotice>();
  notice->request = request;
  const uint32_t number = axis == Axis::horizontal ? WM_HSCROLL : WM_VSCROLL;
  return to.send(number, pack_words(int(request.code), request.position), int32_t(control), notice);
}

Bar Widget::bar(Axis axis) const { return extras_ ? extras_->bars[int(axis)] : Bar::never; }
ScrollRange Widget::scroll(Axis axis) const { return extras_ ? extras_->scrollers[int(axis)].range : ScrollRange(); }

bool Widget::bar_shown(Axis axis) const {
  if (!extras_) return false;
  if (bar(axis) == Bar::always) return true;
  return bar(axis) == Bar::when_needed && scroll(axis).last() > 0;
}

// `restyled` may set another scroll range. Then a scroll bar may appear or disappear, which changes the client area,
// and restyle() is called again. A script that fits a user object to the maximized grid in it has the same effect. So
// the depth of these calls is limited.
void Inside::restyle(Widget& w) {
  constexpr uint8_t deepest = 3;
  if (w.restyling_ >= deepest) return;
  const Ref<Widget> keep = w.weak_from_this().lock();  // null in the widget's constructor
  ++w.restyling_;
  w.restyled();
  --w.restyling_;
}

void Widget::set_bar(Axis axis, Bar mode) {
  if (mode == bar(axis)) return;
  Inside::extras(*this).bars[int(axis)] = mode;
  reframe();
}

void Widget::set_scroll(Axis axis, ScrollRange range) {
  range.total = std::max(range.total, 0);
  range.page = std::max(range.page, 0);
  range.position = std::clamp(range.position, 0, range.last());
  if (range == scroll(axis)) return;
  const bool shown = bar_shown(axis);
  Inside::extras(*this).scrollers[int(axis)].range = range;
  if (shown != bar_shown(axis)) reframe();
  else damage_bar(*this, axis);
}

bool Widget::drop_bars(Size lacking) {
  if (std::max(lacking.width, lacking.height) > Scroller::thickness) return false;
  for (const Axis axis : {Axis::horizontal, Axis::vertical})
    if (bar(axis) != Bar::when_needed || !bar_shown(axis)) return false;
  for (Scroller& bar : extras_->scrollers) bar.range = {};
  reframe();
  return true;
}

bool Widget::scroll_to(Axis axis, int32_t position) {
  position = std::clamp(position, 0, scroll(axis).last());
  const int32_t way = scroll(axis).position - position;
  if (!way) return false;
  extras_->scrollers[int(axis)].range.position = position;
  damage_bar(*this, axis);
  if (scrolls_children) move_children(axis == Axis::horizontal ? way : 0, axis == Axis::vertical ? way : 0);
  on_scroll(axis, position);
  return true;
}

bool Widget::on_wheel(Axis axis, const Mouse& mouse) {
  const ScrollRange range = scroll(axis);
  if (!range.last()) return false;
  const int32_t lines_seen = range.page / std::max(range.line, 1);
  const int32_t steps = std::abs(mouse.notches) * std::clamp(lines_seen, 1, lines_a_notch);
  const ScrollCode way = mouse.notches > 0 ? ScrollCode::line_back : ScrollCode::line_on;
  for (int32_t step = 0; step < steps; ++step) send_scroll(*this, axis, {way});
  return true;
}

Scroller* Inside::placed_scroller(const Widget& w, Axis axis) {
  if (!w.bar_shown(axis)) return nullptr;
  Rect room = shrunk({0, 0, w.bounds_.width, w.bounds_.height}, w.frame_insets());
  const int32_t foot = w.bar_shown(Axis::horizontal) ? Scroller::thickness : 0;
  const int32_t side = w.bar_shown(Axis::vertical) ? Scroller::thickness : 0;
  Rect column = look::cut_end(room, side, w.right_to_left_);
  Scroller& bar = w.extras_->scrollers[int(axis)];
  if (axis == Axis::vertical) bar.bounds = column.cut_top(std::max(column.height - foot, 0));
  else bar.bounds = room.cut_bottom(foot);
  return &bar;
}

void Inside::paint_bars(Widget& w, Canvas& canvas) {
  const Scroller* across = placed_scroller(w, Axis::horizontal);
  const Scroller* down = placed_scroller(w, Axis::vertical);
  for (const Scroller* bar : {across, down})
    if (bar && canvas.shows(bar->bounds)) bar->paint(canvas, w.back_color_, w.enabled_);
  if (!across || !down) return;
  const Rect corner{down->bounds.x, across->bounds.y, down->bounds.width, across->bounds.height};
  look::scroll_track(canvas, corner, w.back_color_);
}

void Inside::hover_bars(Widget& w, Hit hit) {
  if (!w.extras_) return;
  auto& [across, down] = w.extras_->scrollers;
  if (across.hover(hit == Hit::hscroll)) damage_bar(w, Axis::horizontal);
  if (down.hover(hit == Hit::vscroll)) damage_bar(w, Axis::vertical);
}

// Scrolls all that is around the widget until that, or what has the focus in it, can be seen, with as much as fits of
// the sheet or group in which it is.
void Widget::bring_into_sight() {
  // What somebody presses mustn't move away.
  if (state().queue->key_down(key_left_button) || state().queue->key_down(key_right_button)) return;
  Ref<Widget> within = desktop().focus();
  if (!within || !contains(*within)) within = ref();
  Rect place = within->client();
  // Of a text that is larger than the room, people have to see what is around the caret.
  const Rect caret = within->extras_ && within->extras_->caret ? *within->extras_->caret : Rect();
  constexpr Insets around_caret{200, 40, 200, 40};  // pixels
  if (place.intersects(caret)) place = place.intersection(grown(caret, around_caret));

  for (Ref<Widget> around; (around = within->parent()); within = around) {
    place = place.moved(within->to_screen({}) - around->to_screen({}));
    for (const Axis axis : {Axis::horizontal, Axis::vertical}) {
      const ScrollRange now = around->scroll(axis);
      if (!around->scrolls_children || !now.last() || contains(*around)) continue;
      const auto showing = [&](Rect r, int32_t wanted) {
        if (axis == Axis::horizontal) return position_showing(now.position + r.x, r.width, now.page, wanted);
        return position_showing(now.position + r.y, r.height, now.page, wanted);
      };
      if (showing(place, now.position) == now.position) continue;
      around->scroll_to(axis, showing(place, showing(within->bounds(), reading_start(*around, axis))));
      const int32_t way = now.position - around->scroll(axis).position;
      place = axis == Axis::horizontal ? place.moved(way, 0) : place.moved(0, way);
    }
    // Of a cell's editor that waits outside its grid, the grid is to be seen.
    place = place.intersection(around->client());
    if (place.empty()) place = around->client();
  }
}

// From the press until the release, a tracker moves the thumb or repeats the step. The functions given to the tracker
// may refer to the widget: the tracker ends with the widget, which lives on during each call.
void Inside::press_bar(Widget& w, Axis axis, Point on_screen) {
  Scroller* const bar = placed_scroller(w, axis);
  if (!bar) return;
  const auto carry_out = [&w, axis](std::optional<Scroller::Request> request) {
    damage_bar(w, axis);
    if (request) send_scroll(w, axis, *request);
  };
  const auto follow = [&w, axis, bar, carry_out](const Mouse& mouse) {
    if (mouse.action == Mouse::move) return carry_out(bar->drag(mouse.at - w.screen_bounds().origin()));
    w.stop_timer(repeat_timer);
    carry_out(bar->release());
    send_scroll(w, axis, {ScrollCode::end});
  };
  const auto repeat = [&w, bar, carry_out] {
    w.start_timer(repeat_timer, Scroller::next_repeats);
    carry_out(bar->repeat());
  };
  Desktop::State::of_thread().track({.widget = w.ref(), .follow = follow, .repeat = repeat});
  w.start_timer(repeat_timer, Scroller::first_repeat);
  carry_out(bar->press(on_screen - w.screen_bounds().origin()));
}

}  // namespace kx::ui

// What a person means with a finger: a tap is a click, a swipe scrolls, holding and lifting is the right button, and
// what is held first can be dragged. All but the scrolling becomes events of a mouse, so no widget knows of fingers.
#include "platform/toolkit/fingers.h"

#include "platform/toolkit/core/inside.h"

namespace kx::ui {
namespace {

using display::Event;
constexpr int32_t tremble = 8;         // pixels that a resting finger may move
constexpr int32_t time_to_hold = 500;  // milliseconds
// A list that is let go while it moves glides on. The last movements tell how fast, and friction slows it down; both as
// GTK has them.
constexpr int32_t last_movements = 150;  // milliseconds
constexpr double friction = 0.004;       // the part of the speed that is lost in each millisecond
constexpr double slowest = 0.02;         // pixels a millisecond: there it stands
constexpr uint32_t glide_step = 16;      // milliseconds

// Whether the press needn't wait. An open menu or something that is being dragged has the pointer anyway. The cursor
// tells of borders that can be moved.
bool follows_at_once(const Widget& w, Point on_screen) {
  if (desktop().capture()) return true;
  const Point at = w.from_screen(on_screen);
  if (w.hit_test(at) != Hit::client) return true;
  const auto* const follower = dynamic_cast<const FollowsFinger*>(&w);
  return (follower && follower->follows_finger(at)) || w.cursor_at(at).name.ends_with("-resize");
}

// Each step is a thumb that is moved and let go, since some widgets wait for either.
void drag_thumb(Widget& w, Axis axis, int32_t position) {
  for (const ScrollCode code : {ScrollCode::thumb_moved, ScrollCode::thumb_placed})
    if (!w.ended()) send_scroll(w, axis, {code, position});
}

}  // namespace

// The innermost widget around the finger that can scroll this way or, when all are at their ends, any that scrolls. A
// form whose bar leads from row to row isn't scrolled: another row is a new focus.
Ref<Widget> Desktop::State::scrolled_by(Point way) const {
  const bool on = finger.axis == Axis::horizontal ? way.x < 0 : way.y < 0;
  Ref<Widget> at_end;
  for (Ref<Widget> around = finger.touched.lock(); around; around = around->parent()) {
    const auto* const follower = dynamic_cast<const FollowsFinger*>(around.get());
    Ref<Widget> w = follower ? follower->scrolled_at(around->from_screen(pointer), finger.axis) : nullptr;
    if (!w) w = around;
    const ScrollRange range = w->scroll(finger.axis);
    if (!range.last() || range.page <= 1) continue;
    if (on ? range.position < range.last() : range.position > 0) return w;
    if (!at_end) at_end = w;
  }
  return at_end;
}

// The second tap of a double tap seldom meets the same place, so it counts where the first one was.
void Desktop::State::press_by_finger(int32_t button, const Event& when) {
  Event& down = finger.down;
  const Point apart = last_click.at.value_or(pointer) - pointer;
  const bool is_near = std::abs(apart.x) <= tremble && std::abs(apart.y) <= tremble;
  const bool is_soon = int32_t(when.time - last_click.time) <= screen.value_or(display::Screen()).double_click_time;
  if (last_click.widget && is_near && is_soon) down.at = down.at.moved(apart);
  down.device = Event::mouse;
  down.code = button;
  down.time = when.time;
  next_events.push_back(down);
}

void Desktop::State::follow_finger(const Event& event) {
  const auto as_mouse = [&](Event::Kind kind, uint32_t held) {
    Event same = event;
    same.device = Event::mouse;
    same.kind = kind;
    same.modifiers = (event.modifiers & ~display::left_button) | held;
    next_events.push_back(same);
  };
  if (event.kind == Event::pointer_down) return put_down_finger(event);
  if (finger.doing == Finger::nothing) return;

  const Point way = event.at.origin() - finger.down.at.origin();
  const bool has_held = int32_t(event.time - finger.down.time) >= time_to_hold;
  const bool is_down = event.modifiers & display::left_button;  // else it has come up, and nobody has told
  if (event.kind == Event::pointer_move && is_down) {
    const bool has_moved = std::max(std::abs(way.x), std::abs(way.y)) > tremble;
    if (has_moved && (finger.doing == Finger::waits || finger.doing == Finger::halts)) {
      if (!has_held || finger.doing == Finger::halts) begin_swipe(way);
      if (finger.doing != Finger::scrolls) {
        finger.doing = Finger::presses;
        press_by_finger(1, Event(finger.down));
      }
    }
    if (finger.doing == Finger::presses) as_mouse(Event::pointer_move, display::left_button);
    if (finger.doing == Finger::scrolls) swipe(way, event.time);
    return;
  }

  // The finger comes up, or the desktop takes it for itself.
  const Finger::Doing did = std::exchange(finger.doing, Finger::nothing);
  const bool is_up = event.kind == Event::pointer_up;
  if (did == Finger::scrolls) begin_gliding(event.time);
  if (did == Finger::presses) {
    // A movement without a button tells that the press has ended somewhere else.
    if (is_up) as_mouse(Event::pointer_up, display::left_button);
    else as_mouse(Event::pointer_move, 0);
  }
  if (did == Finger::waits && is_up) {
    const int32_t button = has_held ? 3 : 1;
    press_by_finger(button, has_held ? event : Event(finger.down));
    as_mouse(Event::pointer_up, has_held ? display::right_button : display::left_button);
    next_events.back().code = button;
    next_events.back().at = finger.down.at;
    finger.taps = !has_held;
  } else if (did != Finger::presses) finger.aimed = nullptr;
  as_mouse(Event::pointer_leave, 0);  // nothing stays lit up under a finger that is gone
}

void Desktop::State::put_down_finger(const Event& event) {
  const Ref<Widget> glides = finger.glide_timer ? finger.scrolled.lock() : nullptr;
  stop_gliding();
  finger = {.doing = Finger::waits, .down = event};
  const Ref<Widget> window = Widget::find(event.window);
  if (!window) return;
  pointer = Inside::content(*window).origin() + event.at.origin();
  const Ref<Widget> touched = capture.expired() ? under_pointer(*window) : capture.lock();
  finger.touched = touched;
  if (!touched || follows_at_once(*touched, pointer)) {
    finger.doing = Finger::presses;
    return press_by_finger(1, event);
  }
  // Scripts may move the rows before the finger comes up.
  finger.aimed = std::make_shared<Aimed>(touched->handle(), touched->aim_at(touched->from_screen(pointer)));
  if (glides && (touched->contains(*glides) || glides->contains(*touched))) finger.doing = Finger::halts;
  dismiss_popups(touched.get());
}

// Where nothing scrolls, a movement draws, selects or drags as that of a mouse does. But what may have scroll bars, or
// has items, is held before anything in it is dragged, however little there is in it now.
void Desktop::State::begin_swipe(Point way) {
  const Ref<Widget> touched = finger.touched.lock();
  if (!touched) return;
  finger.axis = std::abs(way.x) > std::abs(way.y) ? Axis::horizontal : Axis::vertical;
  const Ref<Widget> scrolled = scrolled_by(way);
  const bool may_scroll = touched->bar(Axis::horizontal) != Bar::never || touched->bar(Axis::vertical) != Bar::never;
  if (!scrolled && !may_scroll && !(finger.aimed && finger.aimed->aim.item)) return;
  finger.doing = Finger::scrolls;
  finger.aimed = nullptr;
  finger.scrolled = scrolled;
  if (scrolled) finger.start = finger.position = scrolled->scroll(finger.axis).position;
}

// The contents follow the finger, as far as their unit allows.
void Desktop::State::swipe(Point way, uint32_t time) {
  const int32_t moved = finger.axis == Axis::horizontal ? way.x : way.y;
  finger.trail.push_back({time, moved});
  move_scrolled(moved);
}

// A position counts pixels, or lines if an arrow goes on by a single unit.
void Desktop::State::move_scrolled(int32_t pixels) {
  const Ref<Widget> w = finger.scrolled.lock();
  if (!w || w->ended()) return;
  const ScrollRange range = w->scroll(finger.axis);
  const int32_t length = finger.axis == Axis::horizontal ? w->client().width : w->client().height;
  const double unit = range.line > 1 ? 1 : std::max(length / std::max(range.page, 1), 1);
  const int32_t position = std::clamp(finger.start - int32_t(std::lround(pixels / unit)), 0, range.last());
  if (std::exchange(finger.position, position) != position) drag_thumb(*w, finger.axis, position);
}

// ---- Gliding

void Desktop::State::begin_gliding(uint32_t lifted) {
  std::erase_if(finger.trail, [&](const auto& seen) { return int32_t(lifted - seen.time) > last_movements; });
  if (finger.trail.empty()) return end_scrolling();
  const auto [time, moved] = finger.trail.front();
  finger.speed = double(finger.trail.back().moved - moved) / std::max(int32_t(lifted - time), 1);
  finger.lifted = queue->ticks();
  finger.glide_timer =
      queue->set_timer(/*window=*/0, /*id=*/0, glide_step, [](uint32_t, uint32_t, uint32_t) { of_thread().glide(); });
}

void Desktop::State::glide() {
  const Ref<Widget> w = finger.scrolled.lock();
  const double speed_left = std::exp(-friction * int32_t(queue->ticks() - finger.lifted));
  const double farther = finger.speed / friction * (1 - speed_left);
  move_scrolled(finger.trail.back().moved + int32_t(std::lround(farther)));
  const bool is_at_end = !w || finger.position == 0 || finger.position == w->scroll(finger.axis).last();
  if (is_at_end || std::abs(finger.speed) * speed_left < slowest) stop_gliding();
}

void Desktop::State::stop_gliding() {
  if (!finger.glide_timer) return;
  queue->kill_timer(/*window=*/0, std::exchange(finger.glide_timer, 0));
  end_scrolling();
}

void Desktop::State::end_scrolling() {
  const Ref<Widget> w = finger.scrolled.lock();
  if (w && !w->ended()) send_scroll(*w, finger.axis, {ScrollCode::end});
}

}  // namespace kx::ui

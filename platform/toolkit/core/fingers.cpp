// What a person means with a finger: a tap is a click, a swipe scrolls, holding and lifting is the right button, and
// what is held first can be dragged. All but the scrolling becomes events of a mouse, so no widget knows of fingers.
#include "platform/toolkit/core/fingers.h"

#include "platform/toolkit/fingers.h"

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
Ref<Widget> Fingers::scrolled_by(Point way) const {
  const bool on = finger_.axis == Axis::horizontal ? way.x < 0 : way.y < 0;
  Ref<Widget> at_end;
  for (Ref<Widget> around = finger_.touched.lock(); around; around = around->parent()) {
    const auto* const follower = dynamic_cast<const FollowsFinger*>(around.get());
    Ref<Widget> w = follower ? follower->scrolled_at(around->from_screen(desktop_.pointer), finger_.axis) : nullptr;
    if (!w) w = around;
    const ScrollRange range = w->scroll(finger_.axis);
    if (!range.last() || range.page <= 1) continue;
    if (on ? range.position < range.last() : range.position > 0) return w;
    if (!at_end) at_end = w;
  }
  return at_end;
}

// The second tap of a double tap seldom meets the same place, so it counts where the first one was.
void Fingers::press(int32_t button, const Event& when) {
  Event& down = finger_.down;
  const Point apart = desktop_.last_click.at.value_or(desktop_.pointer) - desktop_.pointer;
  const bool is_near = std::abs(apart.x) <= tremble && std::abs(apart.y) <= tremble;
  const bool is_soon =
      int32_t(when.time - desktop_.last_click.time) <= desktop_.screen.value_or(display::Screen()).double_click_time;
  if (desktop_.last_click.widget && is_near && is_soon) down.at = down.at.moved(apart);
  down.device = Event::mouse;
  down.code = button;
  down.time = when.time;
  as_mouse.push_back(down);
}

void Fingers::follow(const Event& event) {
  const auto add = [&](Event::Kind kind, uint32_t held) {
    Event same = event;
    same.device = Event::mouse;
    same.kind = kind;
    same.modifiers = (event.modifiers & ~display::left_button) | held;
    as_mouse.push_back(same);
  };
  if (event.kind == Event::pointer_down) return put_down(event);
  if (finger_.doing == Finger::nothing) return;

  const Point way = event.at.origin() - finger_.down.at.origin();
  const bool has_held = int32_t(event.time - finger_.down.time) >= time_to_hold;
  const bool is_down = event.modifiers & display::left_button;  // else it has come up, and nobody has told
  if (event.kind == Event::pointer_move && is_down) {
    const bool has_moved = std::max(std::abs(way.x), std::abs(way.y)) > tremble;
    if (has_moved && (finger_.doing == Finger::waits || finger_.doing == Finger::halts)) {
      if (!has_held || finger_.doing == Finger::halts) begin_swipe(way);
      if (finger_.doing != Finger::scrolls) {
        finger_.doing = Finger::presses;
        press(1, Event(finger_.down));
      }
    }
    if (finger_.doing == Finger::presses) add(Event::pointer_move, display::left_button);
    if (finger_.doing == Finger::scrolls) swipe(way, event.time);
    return;
  }

  // The finger comes up, or the desktop takes it for itself.
  const Finger::Doing did = std::exchange(finger_.doing, Finger::nothing);
  const bool is_up = event.kind == Event::pointer_up;
  if (did == Finger::scrolls) begin_gliding(event.time);
  if (did == Finger::presses) {
    // A movement without a button tells that the press has ended somewhere else.
    if (is_up) add(Event::pointer_up, display::left_button);
    else add(Event::pointer_move, 0);
  }
  if (did == Finger::waits && is_up) {
    const int32_t button = has_held ? 3 : 1;
    press(button, has_held ? event : Event(finger_.down));
    add(Event::pointer_up, has_held ? display::right_button : display::left_button);
    as_mouse.back().code = button;
    as_mouse.back().at = finger_.down.at;
    finger_.taps = !has_held;
  } else if (did != Finger::presses) finger_.aimed = nullptr;
  add(Event::pointer_leave, 0);  // nothing stays lit up under a finger that is gone
}

void Fingers::put_down(const Event& event) {
  const Ref<Widget> glides = finger_.glide_timer ? finger_.scrolled.lock() : nullptr;
  stop_gliding();
  finger_ = {.doing = Finger::waits, .down = event};
  const Ref<Widget> window = Widget::find(event.window);
  if (!window) return;
  desktop_.pointer = Inside::content(*window).origin() + event.at.origin();
  const Ref<Widget> touched = desktop_.capture.expired() ? desktop_.under_pointer(*window) : desktop_.capture.lock();
  finger_.touched = touched;
  if (!touched || follows_at_once(*touched, desktop_.pointer)) {
    finger_.doing = Finger::presses;
    return press(1, event);
  }
  // Scripts may move the rows before the finger comes up.
  finger_.aimed = std::make_shared<Aimed>(touched->handle(), touched->aim_at(touched->from_screen(desktop_.pointer)));
  if (glides && (touched->contains(*glides) || glides->contains(*touched))) finger_.doing = Finger::halts;
  desktop_.dismiss_popups(touched.get());
}

// Where nothing scrolls, a movement draws, selects or drags as that of a mouse does. But what may have scroll bars, or
// has items, is held before anything in it is dragged, however little there is in it now.
void Fingers::begin_swipe(Point way) {
  const Ref<Widget> touched = finger_.touched.lock();
  if (!touched) return;
  finger_.axis = std::abs(way.x) > std::abs(way.y) ? Axis::horizontal : Axis::vertical;
  const Ref<Widget> scrolled = scrolled_by(way);
  const bool may_scroll = touched->bar(Axis::horizontal) != Bar::never || touched->bar(Axis::vertical) != Bar::never;
  if (!scrolled && !may_scroll && !(finger_.aimed && finger_.aimed->aim.item)) return;
  finger_.doing = Finger::scrolls;
  finger_.aimed = nullptr;
  finger_.scrolled = scrolled;
  if (scrolled) finger_.start = finger_.position = scrolled->scroll(finger_.axis).position;
}

// The contents follow the finger, as far as their unit allows.
void Fingers::swipe(Point way, uint32_t time) {
  const int32_t moved = finger_.axis == Axis::horizontal ? way.x : way.y;
  finger_.trail.push_back({time, moved});
  move_scrolled(moved);
}

// A position counts pixels, or lines if an arrow goes on by a single unit.
void Fingers::move_scrolled(int32_t pixels) {
  const Ref<Widget> w = finger_.scrolled.lock();
  if (!w || w->ended()) return;
  const ScrollRange range = w->scroll(finger_.axis);
  const int32_t length = finger_.axis == Axis::horizontal ? w->client().width : w->client().height;
  const double unit = range.line > 1 ? 1 : std::max(length / std::max(range.page, 1), 1);
  const int32_t position = std::clamp(finger_.start - int32_t(std::lround(pixels / unit)), 0, range.last());
  if (std::exchange(finger_.position, position) != position) drag_thumb(*w, finger_.axis, position);
}

// ---- Gliding

void Fingers::begin_gliding(uint32_t lifted) {
  std::erase_if(finger_.trail, [&](const auto& seen) { return int32_t(lifted - seen.time) > last_movements; });
  if (finger_.trail.empty()) return end_scrolling();
  const auto [time, moved] = finger_.trail.front();
  finger_.speed = double(finger_.trail.back().moved - moved) / std::max(int32_t(lifted - time), 1);
  finger_.lifted = desktop_.queue->ticks();
  finger_.glide_timer = desktop_.queue->set_timer(/*window=*/0, /*id=*/0, glide_step, [](uint32_t, uint32_t, uint32_t) {
    Desktop::State::of_thread().fingers->glide();
  });
}

void Fingers::glide() {
  const Ref<Widget> w = finger_.scrolled.lock();
  const double speed_left = std::exp(-friction * int32_t(desktop_.queue->ticks() - finger_.lifted));
  const double farther = finger_.speed / friction * (1 - speed_left);
  move_scrolled(finger_.trail.back().moved + int32_t(std::lround(farther)));
  const bool is_at_end = !w || finger_.position == 0 || finger_.position == w->scroll(finger_.axis).last();
  if (is_at_end || std::abs(finger_.speed) * speed_left < slowest) stop_gliding();
}

void Fingers::stop_gliding() {
  if (!finger_.glide_timer) return;
  desktop_.queue->kill_timer(/*window=*/0, std::exchange(finger_.glide_timer, 0));
  end_scrolling();
}

void Fingers::end_scrolling() {
  const Ref<Widget> w = finger_.scrolled.lock();
  if (w && !w->ended()) send_scroll(*w, finger_.axis, {ScrollCode::end});
}

}  // namespace kx::ui

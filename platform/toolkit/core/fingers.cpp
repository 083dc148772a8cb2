// What a person means with a finger: a tap is a click, a swipe scrolls, holding and lifting is the right button, and
// what is held first can be dragged. All but the scrolling becomes events of a mouse, so no widget knows of fingers.
#include "platform/toolkit/fingers.h"

#include "platform/toolkit/core/inside.h"

namespace kx::ui {
namespace {

using display::Event;
constexpr int32_t tremble = 8;         // pixels that a resting finger may move
constexpr int32_t time_to_hold = 500;  // milliseconds

// Whether the press needn't wait. An open menu or something that is being dragged has the pointer anyway. The cursor
// tells of borders that can be moved.
bool follows_at_once(const Widget& w, Point on_screen) {
  if (desktop().capture()) return true;
  const Point at = w.from_screen(on_screen);
  if (w.hit_test(at) != Hit::client) return true;
  const auto* const follower = dynamic_cast<const FollowsFinger*>(&w);
  return (follower && follower->follows_finger(at)) || w.cursor_at(at).name.ends_with("-resize");
}

// The innermost widget around the finger that can scroll this way or, when all are at their ends, any that scrolls.
Ref<Widget> scrolled_by_swipe(Ref<Widget> from, Axis axis, bool on) {
  Ref<Widget> at_end;
  for (Ref<Widget> w = std::move(from); w; w = w->parent()) {
    const ScrollRange range = w->scroll(axis);
    if (!range.last()) continue;
    if (on ? range.position < range.last() : range.position > 0) return w;
    if (!at_end) at_end = w;
  }
  return at_end;
}

}  // namespace

// The second tap of a double tap seldom meets the same place, so it counts where the first one was.
void Desktop::State::press_by_finger(int32_t button, const Event& when) {
  Event& down = finger.down;
  const Point apart = last_click.at - pointer;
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
  const Ref<Widget> window = Widget::find(event.window);
  if (event.kind == Event::pointer_down) {
    finger = {.doing = Finger::waits, .down = event};
    if (!window) return;
    pointer = Inside::content(*window).origin() + event.at.origin();
    const Ref<Widget> touched = capture.expired() ? under_pointer(*window) : capture.lock();
    finger.touched = touched;
    if (touched && !follows_at_once(*touched, pointer)) return;
    finger.doing = Finger::presses;
    return press_by_finger(1, event);
  }

  const Point way = event.at.origin() - finger.down.at.origin();
  const bool has_held = int32_t(event.time - finger.down.time) >= time_to_hold;
  if (event.kind == Event::pointer_move) {
    if (finger.doing == Finger::waits && std::max(std::abs(way.x), std::abs(way.y)) > tremble) {
      finger.doing = Finger::presses;
      if (!has_held) begin_swipe(way);
      if (finger.doing == Finger::presses) press_by_finger(1, Event(finger.down));
    }
    if (finger.doing == Finger::presses) as_mouse(Event::pointer_move, display::left_button);
    if (finger.doing == Finger::scrolls) swipe(way, ScrollCode::thumb_moved);
    return;
  }

  // The finger comes up, or the desktop takes it for itself.
  const Finger::Doing did = std::exchange(finger.doing, Finger::nothing);
  const bool is_up = event.kind == Event::pointer_up;
  if (did == Finger::scrolls) swipe(way, ScrollCode::thumb_placed);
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
  }
  as_mouse(Event::pointer_leave, 0);  // nothing stays lit up under a finger that is gone
}

// Where nothing scrolls, a movement draws, selects or drags as that of a mouse does. But what may have scroll bars, or
// has items, is held before anything in it is dragged, however little there is in it now.
void Desktop::State::begin_swipe(Point way) {
  const Ref<Widget> touched = finger.touched.lock();
  if (!touched) return;
  finger.axis = std::abs(way.x) > std::abs(way.y) ? Axis::horizontal : Axis::vertical;
  const bool on = finger.axis == Axis::horizontal ? way.x < 0 : way.y < 0;
  const Ref<Widget> scrolled = scrolled_by_swipe(touched, finger.axis, on);
  const Ref<Widget> window = touched->top_level();
  const Point at = Inside::content(*window).origin() + finger.down.at.origin();
  const bool may_scroll = touched->bar(Axis::horizontal) != Bar::never || touched->bar(Axis::vertical) != Bar::never;
  if (!scrolled && !may_scroll && !touched->aim_at(touched->from_screen(at)).item) return;
  finger.doing = Finger::scrolls;
  finger.scrolled = scrolled;
  if (scrolled) finger.start = finger.position = scrolled->scroll(finger.axis).position;
}

// The contents follow the finger, as far as their unit allows.
void Desktop::State::swipe(Point way, ScrollCode code) {
  const Ref<Widget> w = finger.scrolled.lock();
  if (!w || w->ended()) return;
  const ScrollRange range = w->scroll(finger.axis);
  const bool across = finger.axis == Axis::horizontal;
  const int64_t length = std::max(across ? w->client().width : w->client().height, 1);
  const int64_t moved = int64_t(across ? way.x : way.y) * range.page / length;
  const auto position = int32_t(std::clamp<int64_t>(finger.start - moved, 0, range.last()));
  const bool ends = code == ScrollCode::thumb_placed;
  if (position == finger.position && !ends) return;
  finger.position = position;
  send_scroll(*w, finger.axis, {code, position});
  if (ends && !w->ended()) send_scroll(*w, finger.axis, {ScrollCode::end});
}

}  // namespace kx::ui

// The order of windows, activation, the focus and the capture of the mouse.
#include "platform/toolkit/core/inside.h"
#include "platform/toolkit/frames/mdi_client.h"

namespace kx::ui {
namespace {

constexpr Rect unseen_screen{0, 0, 1280, 800};

// How much of a place a monitor shows; below 0, how far it is away.
int64_t share_of(const display::Monitor& monitor, Rect place) {
  const Rect all = monitor.bounds, seen = all.intersection(place);
  if (!seen.empty()) return int64_t(seen.width) * seen.height;
  const int64_t across = std::max({all.x - place.right(), place.x - all.right(), 0});
  const int64_t down = std::max({all.y - place.bottom(), place.y - all.bottom(), 0});
  return -across - down;
}

uint32_t handle_of(const Ref<Widget>& w) { return w ? w->handle() : 0; }

Ref<Widget> owning_window(const Widget& w) {
  const Ref<Widget> owner = w.owner();
  return owner ? owner->top_level() : nullptr;
}

bool owned_by(const Widget& w, const Widget& owner) {
  const Ref<Widget> next = owning_window(w);
  return next && (next.get() == &owner || owned_by(*next, owner));
}

int layer(const Widget& w) {
  if (never_active(w)) return w.role() == Role::tip ? 3 : 2;
  const auto* window = dynamic_cast<const Window*>(&w);
  const Ref<Widget> owner = owning_window(w);
  if (window && window->topmost()) return 1;
  return owner ? layer(*owner) : 0;
}

// Borders and the captions of child windows show whether the focus is within.
void repaint_for_focus(Widget& w, const Widget* other) {
  w.invalidate();
  for (Ref<Widget> around = w.parent(); around && around->parent(); around = around->parent())
    if (!other || !around->contains(*other)) Inside::damage_frame(*around);
}

// For a thread that has no runtime.
void plain_loop(const std::function<bool()>& done) {
  MessageQueue& queue = *MessageQueue::of_thread();
  Event never;
  for (Message m; !done();) {
    if (!queue.peek(m, true)) queue.wait(never);
    else if (m.message == WM_QUIT) return queue.post_quit(int32_t(m.wparam));
    else dispatch_message(m);
  }
}

}  // namespace

bool can_be_active(const Ref<Widget>& w) {
  const auto* window = dynamic_cast<const Window*>(w.get());
  const bool minimized = window && window->state() == Window::State::minimized;
  return w && w->visible() && w->enabled() && !minimized && !w->ending() && !never_active(*w);
}

Desktop::Desktop() : run_until(plain_loop), state_(std::make_unique<State>(*this)) {}
Desktop::~Desktop() = default;
Desktop::State::State(Desktop& desktop) : desktop(desktop) { queue->set_source(this); }
Desktop::State::~State() { queue->set_source(nullptr); }

void Desktop::join_session(Desktop* in_place_of) {
  state_->joins_session = true;
  state_->relieved = in_place_of;
}

Desktop& Desktop::of_thread() {
  static thread_local Desktop desktop;
  return desktop;
}

std::vector<Ref<Widget>> Desktop::windows() const { return state_->windows; }
Ref<Widget> Desktop::focus() const { return state_->focus.lock(); }
Ref<Widget> Desktop::active() const { return state_->active.lock(); }
Ref<Widget> Desktop::capture() const { return state_->capture.lock(); }
Point Desktop::pointer() const { return state_->pointer; }
Stylus Desktop::stylus() const { return state_->stylus; }
uint32_t Desktop::input_time() const { return state_->input_time.value_or(state_->queue->ticks()); }
display::Display* Desktop::display() const { return state_->open_display(); }
Rect Desktop::screen() const { return display() ? display()->screen().monitors[0].bounds : unseen_screen; }

Rect Desktop::work_area() const {
  const Ref<Widget> window = active();
  return work_area(window ? window->bounds() : Rect());
}

Rect Desktop::work_area(Rect place) const {
  display::Display* const display = this->display();
  if (!display) return unseen_screen;
  const display::Screen screen = display->screen();
  if (const Ref<Widget> window = screen.has_positions ? nullptr : active())
    return display->monitor_of(window->handle()).work_area;
  place.width = std::max(place.width, 1);
  place.height = std::max(place.height, 1);
  const auto share = [place](const display::Monitor& monitor) { return share_of(monitor, place); };
  return std::ranges::max_element(screen.monitors, {}, share)->work_area;
}
bool Desktop::has_user() const { return state_->test_user ? state_->test_user() : display() != nullptr; }

// ---- Order and activation

void Desktop::State::raise(Widget& top) {
  if (const Ref<Widget> owner = owning_window(top); owner && !never_active(top)) raise(*owner);
  const auto rank = [&](const Ref<Widget>& w) {
    int rises = w.get() == &top ? 1 : 0;
    if (owned_by(*w, top)) rises = 2;
    return std::pair(layer(*w), rises);
  };
  std::ranges::stable_sort(windows, std::greater(), rank);
}

// Each message may run a script that activates yet another window, which then has the last word.
void Desktop::State::change_active(Widget* to) {
  const Ref<Widget> next = to ? to->ref() : nullptr, old = active.lock();
  if (old == next) return;
  active = next;
  const auto overtaken = [&] { return active.lock() != next; };
  if (old) {
    desktop.cancel_modes();
    old->send(WM_NCACTIVATE, 0, int32_t(handle_of(next)));
    old->send(WM_ACTIVATE, 0, int32_t(handle_of(next)));
  }
  if (overtaken()) return;
  if (!old || !next)
    for (const Ref<Widget>& window : desktop.windows()) window->send(WM_ACTIVATEAPP, next != nullptr);
  if (!next) return overtaken() ? void() : desktop.set_focus(nullptr);
  if (overtaken()) return;
  raise(*next);
  next->send(WM_NCACTIVATE, 1, int32_t(handle_of(old)));
  if (!overtaken()) next->send(WM_ACTIVATE, 1, int32_t(handle_of(old)));
  if (const Ref<Widget> now = focus.lock(); !overtaken() && (!now || !next->contains(*now)))
    desktop.set_focus(next->enabled() ? next.get() : nullptr);
}

void Desktop::activate(Widget& widget) {
  const Ref<Widget> top = widget.top_level();
  if (top->ended() || top->ending() || never_active(*top)) return;
  state_->raise(*top);
  state_->to_activate = top->handle();
  state_->damaged = true;
  state_->change_active(top.get());
}

void Desktop::State::release_input(Widget& w) {
  const auto within = [&](const std::weak_ptr<Widget>& role) {
    const Ref<Widget> holder = role.lock();
    return holder && w.contains(*holder);
  };
  if (tracker && within(tracker->widget)) end_tracking(Mouse::cancel);
  if (within(capture)) change_capture(nullptr, false);
  if (within(hot)) set_hot(nullptr);
  for (const Ref<Widget>& window : desktop.windows())
    if (never_active(*window) && window->visible() && within(window->owner())) window->on_dismiss();
}

void Desktop::State::withdraw(Widget& w) {
  release_input(w);
  if (auto* client = dynamic_cast<MdiClient*>(w.parent_)) client->withdraw(w);
  if (active.lock().get() == &w) {
    Ref<Widget> next = owning_window(w);
    if (!can_be_active(next)) {
      const auto found = std::ranges::find_if(windows, can_be_active);
      next = found == windows.end() ? nullptr : *found;
    }
    if (next) desktop.activate(*next);
    else change_active(nullptr);
  }
  if (const Ref<Widget> now = focus.lock(); now && w.contains(*now)) {
    Ref<Widget> heir = w.parent();
    if (!heir && never_active(w)) heir = w.owner();
    desktop.set_focus(heir && heir->usable() && !heir->ending() ? heir.get() : nullptr);
  }
}

// ---- Focus

void Desktop::set_focus(Widget* widget) {
  State& s = *state_;
  const Ref<Widget> next = widget ? widget->ref() : nullptr;
  if (next) {
    if (next->ended() || next->ending() || !next->usable()) return;
    const Ref<Widget> top = next->top_level();
    if (!never_active(*top) && top != active()) {
      Inside::pane(*top).last_focus = next;
      activate(*top);
      if (top != active() || next->ended()) return;
    }
  }
  const Ref<Widget> old = focus();
  if (old == next) return;
  s.focus = next;
  if (old) {
    old->stop_timer(caret_timer);
    repaint_for_focus(*old, next.get());
    old->send(WM_KILLFOCUS, handle_of(next));
  }
  if (!next || focus() != next) return;
  Inside::pane(*next->top_level()).last_focus = next;
  repaint_for_focus(*next, old.get());
  s.restart_caret();
  next->send(WM_SETFOCUS, handle_of(old));
}

// ---- Modes

void Desktop::State::change_capture(Widget* to, bool willingly) {
  const Ref<Widget> old = capture.lock(), next = to && !to->ended() ? to->ref() : nullptr;
  if (old == next) return;
  capture = next;
  // The attachment tells the widget that it needn't be told.
  if (old)
    old->send(WM_CAPTURECHANGED, 0, int32_t(handle_of(next)), willingly ? std::make_shared<Attachment>() : nullptr);
}

void Desktop::set_capture(Widget* widget) { state_->change_capture(widget, false); }
void Desktop::grab_keys(Widget* widget) { state_->key_grab = widget && !widget->ended() ? widget->ref() : nullptr; }

void Desktop::cancel_modes() {
  state_->end_tracking(Mouse::cancel);
  state_->alt_alone = false;
  const Ref<Widget> grab = state_->key_grab.lock();
  if (grab) grab->send(WM_CANCELMODE);
  if (const Ref<Widget> holder = capture(); holder && holder != grab) holder->send(WM_CANCELMODE);
  set_capture(nullptr);
  state_->dismiss_popups();
}

Ref<Desktop::Watcher> Desktop::watch_input(Watcher watcher) {
  const auto kept = std::make_shared<Watcher>(std::move(watcher));
  std::erase_if(state_->watchers, [](const auto& other) { return other.expired(); });
  state_->watchers.push_back(kept);
  return kept;
}

}  // namespace kx::ui

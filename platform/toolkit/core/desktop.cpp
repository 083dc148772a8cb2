// The order of windows, activation, the focus and the capture of the mouse.
#include "platform/toolkit/core/drops.h"
#include "platform/toolkit/core/fingers.h"
#include "platform/toolkit/core/inside.h"
#include "platform/toolkit/core/tips.h"
#include "platform/toolkit/frames/mdi_client.h"
#include "platform/toolkit/typing.h"

namespace kx::ui {
namespace {

constexpr Rect unseen_screen{0, 0, 1280, 800};  // the screen that a program without a display sees

// How many pixels of a place the monitor shows. If it shows none, the answer is negative: the distance between the
// place and the monitor.
int64_t share_of(const display::Monitor& monitor, Rect place) {
  const Rect all = monitor.bounds;
  const Rect seen = all.intersection(place);
  if (!seen.empty()) return int64_t(seen.width) * seen.height;
  const int64_t across = std::max({all.x - place.right(), place.x - all.right(), 0});
  const int64_t down = std::max({all.y - place.bottom(), place.y - all.bottom(), 0});
  return -across - down;
}

uint32_t handle_of(const Ref<Widget>& w) { return w ? w->handle() : 0; }

// The owner itself may be a control in that window.
Ref<Widget> owning_window(const Widget& w) {
  const Ref<Widget> owner = w.owner();
  return owner ? owner->top_level() : nullptr;
}

// Directly or through windows in between.
bool owned_by(const Widget& w, const Widget& owner) {
  const Ref<Widget> next = owning_window(w);
  if (!next) return false;
  return next.get() == &owner || owned_by(*next, owner);
}

// The sheet in which a widget lies, or which it is itself; null: it lies in none.
Ref<Window> sheet_around(const Widget& w) {
  for (Ref<Widget> around = std::const_pointer_cast<Widget>(w.shared_from_this()); around; around = around->parent()) {
    const Ref<Window> window = std::dynamic_pointer_cast<Window>(around);
    if (window && window->client_around()) return window;
  }
  return nullptr;
}

// A window never covers one of a higher layer. A window that belongs to a topmost window stays on top, too.
int layer(const Widget& w) {
  if (w.role() == Role::tip) return 3;
  if (w.role() == Role::popup) return 2;
  const auto* window = dynamic_cast<const Window*>(&w);
  if (window && window->topmost()) return 1;
  const Ref<Widget> owner = owning_window(w);
  return owner ? layer(*owner) : 0;
}

// Borders and the captions of child windows show whether the focus is within them. `other` is the widget from which the
// focus comes, or to which it goes. Widgets around both look as before, and aren't repainted.
void repaint_for_focus(Widget& w, const Widget* other) {
  w.invalidate();
  for (Ref<Widget> around = w.parent(); around && around->parent(); around = around->parent())
    if (!other || !around->contains(*other)) Inside::damage_frame(*around);
}

// How a thread waits for `done` as long as the runtime hasn't given it a loop of its own (Desktop::run_until).
void plain_loop(const std::function<bool()>& done) {
  MessageQueue& queue = *MessageQueue::of_thread();
  Event never;  // nobody sets it, so only messages end the wait
  Message m;
  while (!done()) {
    if (!queue.take(m)) {
      queue.wait(never);
      continue;
    }
    // The request to quit is posted again, since the loop that has called this one must end as well.
    if (m.message == WM_QUIT) return queue.post_quit(int32_t(m.wparam));
    dispatch_message(m);
  }
  Work::now().go_on();
}

}  // namespace

bool can_be_active(const Ref<Widget>& w) {
  if (!w || w->ending() || never_active(*w)) return false;
  if (!w->visible() || !w->enabled()) return false;
  const auto* window = dynamic_cast<const Window*>(w.get());
  return !window || window->state() != Window::State::minimized;
}

Desktop::Desktop() : run_until(plain_loop), state_(std::make_unique<State>(*this)) {}
Desktop::~Desktop() = default;
Desktop::State::State(Desktop& desktop)
    : desktop(desktop), fingers(std::make_unique<Fingers>(*this)), drops(std::make_unique<Drops>(*this)),
      tips(std::make_unique<Tips>()) {
  queue->set_source(this);
}
Desktop::State::~State() { queue->set_source(nullptr); }

void Desktop::join_session(Desktop* in_place_of) {
  state_->joins_session = true;
  state_->waits_for_us = in_place_of;
}

Desktop& Desktop::of_thread() {
  static thread_local Desktop desktop;
  return desktop;
}

std::vector<Ref<Widget>> Desktop::windows() const { return state_->windows; }
Ref<Widget> Desktop::focus() const { return state_->focus.lock(); }
Ref<Widget> Desktop::active() const { return state_->active.lock(); }
uint32_t Desktop::activations() const { return state_->activations; }
Ref<Widget> Desktop::capture() const { return state_->capture.lock(); }
Point Desktop::pointer() const { return state_->pointer; }
Stylus Desktop::stylus() const { return state_->stylus; }
uint32_t Desktop::word() const { return state_->word; }
uint32_t Desktop::input_time() const { return state_->input_time.value_or(state_->queue->ticks()); }
display::Display* Desktop::display() const { return state_->open_display(); }

Rect Desktop::screen() const {
  display::Display* const display = this->display();
  return display ? display->screen().monitors[0].bounds : unseen_screen;
}

Rect Desktop::work_area() const {
  const Ref<Widget> window = active();
  return work_area(window ? window->bounds() : Rect());
}

Rect Desktop::work_area(Rect place) const {
  display::Display* const display = this->display();
  if (!display) return unseen_screen;
  const display::Screen screen = display->screen();
  if (!screen.has_positions) {
    // We can't tell on which monitor the place lies, but the desktop knows where it has the active window.
    if (const Ref<Widget> window = active()) return display->monitor_of(window->handle()).work_area;
  }
  place.width = std::max(place.width, 1);  // share_of() needs a place that isn't empty
  place.height = std::max(place.height, 1);
  const auto share = [place](const display::Monitor& monitor) { return share_of(monitor, place); };
  return std::ranges::max_element(screen.monitors, {}, share)->work_area;
}

bool Desktop::has_user() const {
  if (state_->test_user) return state_->test_user();
  return display() != nullptr;
}

// ---- Who waits for whom
//
// A window gets a number, its turn, when it comes up: when it is first active, or when its opening is over. A dialog
// gets another one whenever it becomes active again. All windows wait for the dialog with the highest turn, except
// those that belong to it, and those that have come up since. So there is always one that waits for nobody.

bool Inside::waits(const Widget& w) {
  if (!w.began_) return false;  // a control or a popup
  const Widget* newest = nullptr;
  for (const Ref<Widget>& window : state().windows) {
    if (window->role_ != Role::dialog || window->ending_ || !window->turn_) continue;
    if (!newest || newest->turn_ < window->turn_) newest = window.get();
  }
  if (!newest || owned_by(w, *newest)) return false;
  // A window that is still being opened waits only for what has come up meanwhile, such as a question of its event
  // `open`.
  return w.turn_ ? w.turn_ < newest->turn_ : w.began_ < newest->began_;
}

// Some desktops keep a dialog above its owner, but let other dialogs of the owner cover it, also those that wait for
// it. So a dialog lies above the next older one, if that is newer than the owner.
Ref<Widget> Inside::window_below(const Widget& w) {
  Ref<Widget> below = owning_window(w);
  if (!below || w.role_ != Role::dialog) return below;
  for (const Ref<Widget>& other : state().windows) {
    const bool is_open = other->role_ == Role::dialog && other->visible_ && !other->ending_;
    const bool lies_between = other->turn_ < w.turn_ && other->turn_ > below->turn_;
    if (is_open && lies_between && !owned_by(*other, w)) below = other;
  }
  return below;
}

void Desktop::take_turn(Widget& window) {
  window.turn_ = ++state_->last_turn;
  state_->update_waiting();
}

void Desktop::State::update_waiting() {
  for (const Ref<Widget>& window : desktop.windows()) window->update_enabled();
}

void Desktop::comes_up(Widget& window) { window.turn_ = 0; }

void Desktop::opened(Widget& window) {
  if (window.turn_ || window.ended() || window.ending()) return;  // it has been active already
  take_turn(window);
  if (window.role() == Role::dialog && window.visible()) activate(window);
}

void Inside::end_owned_windows(const Widget& leaving) {
  const auto can_own = [&](const Widget& w, const Widget& box) {
    const bool stays = w.visible_ && !w.ending_ && !leaving.contains(w) && !owned_by(w, leaving);
    return stays && !never_active(w) && !w.outlives_owner && !owned_by(w, box);
  };
  const std::vector<Ref<Widget>> all = desktop().windows();
  for (const Ref<Widget>& window : all) {
    const Ref<Widget> owner = window->owner();
    if (!owner || !leaving.contains(*owner)) continue;
    const auto heir = std::ranges::find_if(all, [&](const Ref<Widget>& w) { return can_own(*w, *window); });
    if (window->outlives_owner && heir != all.end()) window->owner_ = *heir;
    else window->end();
  }
}

// ---- Order and activation

// Brings a window to the top of its layer. Its owner rises, too, and stays below the window. The windows that it owns
// stay above it.
void Desktop::State::raise(Widget& top) {
  const Ref<Widget> owner = owning_window(top);
  if (owner && !never_active(top)) raise(*owner);
  const auto rank = [&](const Ref<Widget>& w) {
    int rises = 0;
    if (w.get() == &top) rises = 1;
    else if (owned_by(*w, top)) rises = 2;
    return std::pair(layer(*w), rises);
  };
  std::ranges::stable_sort(windows, std::greater(), rank);
}

// Each message may run a script that activates yet another window. Then that window stays active, and this function
// returns.
void Desktop::State::change_active(Widget* to) {
  const Ref<Widget> next = to ? to->ref() : nullptr;
  const Ref<Widget> old = active.lock();
  if (old == next) return;
  end_composing();  // whoever hears that the window is left finds the whole word
  if (active.lock() != old || (next && next->ended())) return;  // by its scripts
  // What people do and type in other applications, nobody here knows.
  const bool leaves = !next || inbox->tells_of_leaving(handle_of(old), awaited_focus);
  const auto is_other = [&](const Ref<Widget>& window) { return window != next && window->visible(); };
  if ((!old || leaves) && std::ranges::any_of(windows, is_other)) {
    if (leaves) Deed::begin(Asks::nothing);
    queue->last_done = queue->ticks();
  }
  if (next && !next->turn_ && next->role() == Role::dialog) wait_for_pause(*next);
  ++activations;
  active = next;
  awaited_focus = 0;
  if (next && !next->turn_) desktop.take_turn(*next);
  const auto overtaken = [&] { return active.lock() != next; };
  if (old) {
    desktop.cancel_modes();
    old->send(WM_NCACTIVATE, 0, int32_t(handle_of(next)));
    old->send(WM_ACTIVATE, 0, int32_t(handle_of(next)));
  }
  if (overtaken()) return;

  // If no window was active before, or none is now, the whole application becomes active or inactive.
  const bool whole_application = !old || !next;
  if (whole_application)
    for (const Ref<Widget>& window : desktop.windows()) window->send(WM_ACTIVATEAPP, next != nullptr);
  if (overtaken()) return;
  if (!next) return desktop.set_focus(nullptr);

  raise(*next);
  next->send(WM_NCACTIVATE, 1, int32_t(handle_of(old)));
  if (!overtaken()) next->send(WM_ACTIVATE, 1, int32_t(handle_of(old)));
  if (overtaken()) return;
  // The window takes the focus itself unless a script has given it to something within.
  const Ref<Widget> focused = focus.lock();
  if (focused && next->contains(*focused)) return;
  desktop.set_focus(next->enabled() ? next.get() : nullptr);
}

// A window that is hidden is activated when it is shown.
// The window comes to the top even if it is active already. If it waits for a dialog, that comes with it, and keeps the
// keyboard. The display is told later, by present().
void Desktop::activate(Widget& widget) {
  Ref<Widget> top = widget.top_level();
  if (top->ended() || top->ending() || never_active(*top) || !top->visible()) return;
  state_->raise(*top);
  if (Inside::waits(*top)) {
    top = usable_window(top);
    if (!top) return;  // a script has hidden the dialog
    state_->raise(*top);
  }
  state_->to_activate = top->handle();
  state_->must_present();
  state_->change_active(top.get());
}

// Takes the mouse from the widget and from all widgets in it, and closes their menus, lists and tips.
void Desktop::State::release_input(Widget& w) {
  const auto within = [&](const std::weak_ptr<Widget>& other) {
    const Ref<Widget> widget = other.lock();
    return widget && w.contains(*widget);
  };
  if (tracker && within(tracker->widget)) end_tracking(Mouse::cancel);  // a person drags its frame or a scroll bar
  if (within(capture)) change_capture(nullptr, /*willingly=*/false);
  if (within(hot)) set_hot(nullptr);
  for (const Ref<Widget>& window : desktop.windows())
    if (never_active(*window) && window->visible() && within(window->owner())) window->on_dismiss();
}

void Desktop::State::withdraw(Widget& w) {
  release_input(w);
  if (const auto client = std::dynamic_pointer_cast<MdiClient>(w.parent())) client->withdraw(w);

  if (active.lock().get() == &w) {
    Ref<Widget> next = owning_window(w);
    if (!can_be_active(next)) {
      const auto found = std::ranges::find_if(windows, can_be_active);
      next = found == windows.end() ? nullptr : *found;
    }
    if (next) desktop.activate(*next);
    else change_active(nullptr);
  }

  const Ref<Widget> focused = focus.lock();
  if (!focused || !w.contains(*focused)) return;
  Ref<Widget> heir = w.parent();
  if (!heir && never_active(w)) heir = w.owner();
  const bool can_have_it = heir && heir->usable() && !heir->ending();
  desktop.set_focus(can_have_it ? heir.get() : nullptr);
}

// ---- Focus

namespace {

// With large letters, the widget that gets the focus may lie beyond an edge. But what somebody has scrolled stays when
// a window gets its focus back, and when a timer moves it.
void show_next_stop(const Widget& old, Widget& next) {
  const bool is_elsewhere = !old.contains(next) && !next.contains(old);
  const bool is_next_stop = is_elsewhere && next.top_level()->contains(old) && Work::is_asked_for(Asks::nothing);
  const Ref<Widget> now = desktop().focus();
  if (is_next_stop && now && next.contains(*now)) next.bring_into_sight();
}

}  // namespace

void Desktop::set_focus(Widget* widget) {
  const Ref<Widget> next = widget ? widget->ref() : nullptr;
  if (next) {
    if (next->ended() || next->ending() || !next->usable()) return;
    const Ref<Widget> top = next->top_level();
    const Ref<Widget> before = focus();
    if (!never_active(*top) && top != active()) {
      // When the window becomes active, it gives the focus to its `last_focus`, so `next` is stored there first.
      Inside::pane(*top).last_focus = next;
      activate(*top);
      if (top != active() || next->ended()) return;
    }
    // In the same way, a sheet becomes the active one of its frame.
    const Ref<Window> sheet = sheet_around(*next);
    if (sheet && sheet->visible()) {
      const Ref<MdiClient> client = sheet->client_around();
      client->activate(*sheet);
      if (client->active() != sheet || top != active() || next->ended()) return;
    }
    // What has become active may have handed the focus on to a control within `next`.
    const Ref<Widget> now = focus();
    if (now && now != before && next->contains(*now)) return;
  }

  if (focus() == next) return;
  const Ref<Widget> typist = state_->composing.lock();
  if (typist && next && next->contains(*typist) && typist->showing()) {
    // A grid hands the focus back to its editor. Then nothing has come in the middle of the word.
    state_->composing.reset();
    set_focus(widget);
    state_->composing = typist;
    if (focus() != typist) state_->end_composing();
    return;
  }
  state_->end_composing();  // which may run scripts
  if (next && (next->ended() || next->ending())) return;
  const Ref<Widget> old = focus();
  if (old == next) return;
  state_->focus = next;
  ++state_->word;
  // While a widget hears of its loss, a script may show a box, which takes the focus and gives it back. The next widget
  // hears nothing of that: it is told once, afterwards.
  const Ref<Widget> waits = state_->next_to_tell.lock();
  if (old) {
    old->stop_timer(caret_timer);
    repaint_for_focus(*old, next.get());
  }
  if (old && old != waits) {
    const auto before = std::exchange(state_->next_to_tell, next);
    old->send(WM_KILLFOCUS, handle_of(next));
    state_->next_to_tell = before;
  }
  if (!next || focus() != next) return;  // no widget has the focus now, or a script has given it to another widget
  if (next == waits) return;
  Inside::pane(*next->top_level()).last_focus = next;
  repaint_for_focus(*next, old.get());
  state_->restart_caret();
  next->send(WM_SETFOCUS, handle_of(old));
  if (old) show_next_stop(*old, *next);
}

// ---- Modes, in which one widget has the mouse or the keys to itself

void Desktop::State::change_capture(Widget* to, bool willingly) {
  const Ref<Widget> old = capture.lock();
  Ref<Widget> next;
  if (to && !to->ended()) next = to->ref();
  if (old == next) return;
  capture = next;
  if (!old) return;
  // The message has an attachment if the widget has let go of the mouse itself. Then its on_mouse() doesn't get
  // `cancel`.
  const auto told = willingly ? std::make_shared<Attachment>() : nullptr;
  old->send(WM_CAPTURECHANGED, 0, int32_t(handle_of(next)), told);
}

// The old widget loses the mouse without having wished it: to let go willingly, it calls Widget::release_mouse().
void Desktop::set_capture(Widget* widget) { state_->change_capture(widget, /*willingly=*/false); }

void Desktop::grab_keys(Widget* widget) {
  state_->key_grab.reset();
  if (widget && !widget->ended()) state_->key_grab = widget->ref();
  if (widget) wait_for_pause(*widget);
}

// Called when something new begins: a menu opens, a message box comes up, or another window becomes active.
void Desktop::cancel_modes() {
  state_->end_tracking(Mouse::cancel);
  state_->alt_alone = false;  // to let go of Alt no longer opens the menu
  const Ref<Widget> grab = state_->key_grab.lock();
  if (grab) grab->send(WM_CANCELMODE);
  const Ref<Widget> holder = capture();
  if (holder && holder != grab) holder->send(WM_CANCELMODE);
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

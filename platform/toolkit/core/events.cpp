// Turns what the display reports into messages for widgets. Each event waits until its turn has come: those before it
// may move the focus or open a window, so nobody knows earlier whom it is for. In comments, the desktop is the user's,
// with the windows of all programs, and "we" are this program.
#include "platform/text/text.h"
#include "platform/toolkit/core/inside.h"
#include "platform/toolkit/frames/window.h"

namespace kx::ui {

// In place of a disabled window, which waits for another, the topmost one that takes input.
Ref<Widget> usable_window(const Ref<Widget>& wanted) {
  if (wanted->enabled()) return wanted;
  for (const Ref<Widget>& window : state().windows) {
    if (never_active(*window)) continue;
    if (window->enabled() && window->visible()) return window;
  }
  return nullptr;
}

namespace {

using display::Event;
constexpr uint32_t focus_patience = 500;  // milliseconds for which we wait for the window that we have activated
constexpr uint32_t focus_gap = 60;        // between leaving one of our windows and entering the next

// The desktop has given the window another state or place. A script may object to a new state; then the window is shown
// as before.
void configure(Window& window, Window::State wanted, Rect content) {
  if (wanted == window.state() || window.agrees_to(wanted)) return window.configured(wanted, content);
  if (window.ended()) return;
  Inside::pane(window).shown.reset();  // so the display is told again how the window should be
  state().damaged = true;
}

void stop_focus_timer() {
  Desktop::State& s = state();
  s.queue->kill_timer(/*window=*/0, s.focus_out_timer);
  s.focus_out_timer = 0;
}

// Whether a report of the focus only tells what we have done ourselves. Such reports come late, and must not undo what
// has happened since.
bool is_echo(const Event& event) {
  Desktop::State& s = state();
  if (s.to_activate) return true;  // we are about to give the focus to a window ourselves
  if (!s.awaited_focus) return false;
  const bool has_come = event.kind == Event::focus_in && event.window == s.awaited_focus;
  if (!has_come && s.queue->ticks() - s.awaited_since <= focus_patience) return true;
  s.awaited_focus = 0;
  return false;
}

// A window of ours has got the focus. A disabled one passes it on to the window for which it waits.
void focus_in(const Ref<Widget>& window) {
  stop_focus_timer();
  const Ref<Widget> usable = usable_window(window);
  if (usable == window) state().change_active(window.get());
  else if (usable) desktop().activate(*usable);
}

// A window of ours has lost the focus. The person has only left the application if no other window of ours gets it
// soon.
void focus_out() {
  stop_focus_timer();
  Desktop::State& s = state();
  s.focus_out_timer = s.queue->set_timer(/*window=*/0, /*id=*/0, focus_gap, [](uint32_t, uint32_t, uint32_t) {
    stop_focus_timer();
    state().queue->release_keys();
    if (!state().to_activate) state().change_active(nullptr);
  });
}

// Whether all windows agree that the application ends. Windows that wait for others are asked, too.
bool agree_to_end(bool logout) {
  for (const Ref<Widget>& window : desktop().windows()) {
    if (window->ended()) continue;
    const bool agrees = window->send(WM_QUERYENDSESSION, /*wparam=*/0, logout);
    if (!agrees && !window->ended()) return false;
  }
  return true;
}

void answer_end(display::Display::Farewell answer) {
  if (state().display) state().display->answer_end(answer);
}

// Ends the application in its own way, if it has one, and closes all windows that are open afterwards.
void end_all(bool logout) {
  if (const auto end = desktop().end_applications) end(logout);
  for (const Ref<Widget>& window : desktop().windows()) window->end();
}

// The display is gone. Dialogs count as cancelled, since nobody can answer them any more, and the application ends.
void lose_display() {
  Desktop::State& s = state();
  s.display.reset();
  for (auto& [request, answer] : s.dialogs) answer.emplace();
  end_all(/*logout=*/true);
}

// The desktop's settings have changed, such as its colours. Windows hear of that, and tell their controls.
void settings_changed() {
  Desktop::State& s = state();
  if (!s.display) return;
  const look::Palette before = look::palette();
  s.take_screen();
  const bool recolored = before != look::palette();
  for (const Ref<Widget>& window : desktop().windows()) {
    if (recolored) window->send(WM_SYSCOLORCHANGE);
    window->send(WM_SETTINGCHANGE);
  }
}

}  // namespace

// We have asked for the keyboard for a window. The desktop may leave it to another application; then none of our
// windows may go on looking as if it had the keyboard.
void Desktop::State::await_focus(uint32_t window) {
  constexpr uint32_t refusal = 2000;  // milliseconds, since a busy desktop takes its time
  awaited_focus = window;
  awaited_since = queue->ticks();
  queue->kill_timer(/*window=*/0, refusal_timer);
  refusal_timer = queue->set_timer(/*window=*/0, /*id=*/0, refusal, [](uint32_t, uint32_t, uint32_t) {
    State& s = of_thread();
    s.queue->kill_timer(/*window=*/0, s.refusal_timer);
    s.refusal_timer = 0;
    const bool refused = s.awaited_focus != 0;
    s.awaited_focus = 0;
    if (refused && !s.to_activate) s.change_active(nullptr);
  });
}

void Desktop::State::Inbox::put(Event event) {
  // The age is a guess, so an event may seem to be older than the one before it. Whoever compares their times must
  // expect a difference below 0.
  event.time = queue->ticks() - event.age;
  {
    const std::lock_guard lock(mutex);
    // Of several movements in a row, the last one is enough.
    const bool moves =
        event.kind == Event::pointer_move || event.kind == Event::configure || event.kind == Event::dragged_over;
    if (moves && !events.empty()) {
      const Event& last = events.back();
      if (last.kind == event.kind && last.window == event.window) events.pop_back();
    }
    events.push_back(std::move(event));
  }
  queue->wake();
}

// The next message from the display. What an event means is found out only when it is removed; whoever just looks gets
// an empty message, which tells that there is one. An event that means nothing to a widget stays an empty message.
bool Desktop::State::next_input(Message& message, bool remove) {
  if (!characters.empty()) {
    message = characters.front();
    if (remove) characters.pop_front();
    return true;
  }
  std::unique_lock lock(inbox->mutex);
  if (inbox->events.empty()) return false;
  message = {};
  if (!remove) return true;
  const Event event = std::move(inbox->events.front());
  inbox->events.pop_front();
  lock.unlock();
  const std::optional<Message> made = translate(event);
  if (!made) return true;
  characters.push_back(*made);  // behind what an earlier key has typed, which translate() may just have put there
  message = characters.front();
  characters.pop_front();
  return true;
}

std::optional<Message> Desktop::State::translate(const Event& event) {
  const bool from_hand = event.kind <= Event::key_up;  // the kinds of the mouse and the keys come first
  if (!from_hand) return call_message([this, event] { handle(event); });
  // A cursor that was set only until somebody does something ends here.
  if (forced_until_input) {
    forced_until_input = false;
    forced_cursor = {};
    choose_cursor();
  }
  queue->set_key(key_shift, event.modifiers & display::shift);
  queue->set_key(key_control, event.modifiers & display::control);
  queue->set_key(key_alt, event.modifiers & display::alt);
  std::optional<Message> message;
  if (event.kind >= Event::key_down) message = key_message(event);
  else message = mouse_message(event);
  if (!dialogs.empty()) return {};  // one of the desktop's own dialogs is open, and our windows wait for it
  if (message) {
    message->from_person = true;
    message->time = event.time;
  }
  return message;
}

// Handles all events that aren't input: first those for the whole application, then those that need a visible window.
void Desktop::State::handle(const Event& event) {
  const Ref<Widget> window = Widget::find(event.window);
  const Ref<Widget> typist = key_target();
  switch (event.kind) {
    case Event::preedit:
      if (typist) Inside::compose(*typist, to_utf16(event.text), size_t(std::max(event.code, 0)));
      return;
    case Event::commit:
      if (!typist) return;
      type_what_waits(*typist);  // what an earlier key types, if scripts are still busy with that key
      return type(*typist, to_utf16(event.text), /*system=*/false, event.time);
    case Event::dismiss: return desktop.cancel_modes();
    case Event::may_end: {
      using enum display::Display::Farewell;
      answer_end(asking);  // at once, since asking a person may take long
      const bool all_agree = agree_to_end(event.code);
      return answer_end(all_agree ? agreed : refused);
    }
    case Event::ends: return end_all(event.code);
    case Event::drag_ended: return drag_ended(event.code);
    case Event::lost: return lose_display();
    case Event::settings: return settings_changed();
    case Event::answered:
      if (dialogs.contains(event.code)) dialogs[event.code] = event.choice;
      return;
    default: break;
  }
  if (!window || !window->visible()) return;
  switch (event.kind) {
    case Event::focus_in:
      if (!never_active(*window) && !is_echo(event)) focus_in(window);
      return;
    case Event::focus_out:
      if (window == active.lock() && !is_echo(event)) focus_out();
      return;
    case Event::close:
      if (!window->enabled() || !dialogs.empty()) return;
      desktop.cancel_modes();
      return void(window->send(WM_SYSCOMMAND, SC_CLOSE));
    case Event::configure:
      if (auto* framed = dynamic_cast<Window*>(window.get())) configure(*framed, Window::State(event.code), event.at);
      else window->set_bounds(event.at);
      return;
    case Event::invoke: return invoke(*window, uint32_t(event.code));
    case Event::dragged_over:
    case Event::dragged_away:
    case Event::dropped: return drag(window, event);
    case Event::rescaled:
      Inside::pane(*window).scale = event.scale;
      damaged = true;
      return;
    default: return;
  }
}

// Shows input to all who watch it. True if one of them has taken it, so that it must not reach its widget.
bool Desktop::State::taken_by_watcher(Widget& target, const Message& message) {
  for (const auto& entry : std::vector(watchers)) {
    const Ref<Watcher> watcher = entry.lock();
    if (watcher && (*watcher)(target, message)) return true;
  }
  return target.ended();
}

// Handles a message of the keyboard or mouse that has come from the queue with `input` attached. Without its attachment
// the message then goes to the widget itself, and doesn't come here again.
int32_t Desktop::State::deliver(Widget& target, Message message, Input input) {
  message.attachment.reset();
  const bool is_key = message.message >= WM_KEYDOWN && message.message <= WM_SYSCHAR;
  if (is_key) {
    put_tip_away();
    return deliver_key(target, message, input);
  }
  // A script may say that the pointer is on the window's frame. Its answer may also end the widget.
  if (!move_to_frame(target, message, input)) return 0;
  return deliver_mouse(target, message, input);
}

}  // namespace kx::ui

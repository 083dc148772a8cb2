// Finds the control that takes what is dragged over a window, and lets a person drag things away from one.
#include "platform/toolkit/core/drops.h"

#include <sstream>

namespace kx::ui {

// A drag that began in this thread. The toolkit can follow the drag only within our own windows. So as soon as the
// mouse has moved a little, the display takes the drag over, if it can: it also knows the windows of other programs,
// and which window lies on top.
struct Outgoing {
  Cargo cargo;
  std::vector<display::Clip> forms;
  bool at_display = false;      // the display follows the drag
  bool has_ended = false;       // the drag is over, by a drop or in another way
  bool dropped = false;         // the toolkit has seen the drop
  Modifiers keys;               // the keys that were held at the drop
  std::optional<Drop> outcome;  // nothing: the person has cancelled the drag
};

namespace {

using display::Event;
constexpr int32_t hesitation = 3;  // pixels that the mouse moves before the display is asked to follow the drag

DropTarget* target_of(const Ref<Filter>& filter) { return dynamic_cast<DropTarget*>(filter.get()); }

Ref<Filter> filter_at(Widget& window, Point on_screen, const Cargo& cargo) {
  if (!window.enabled()) return nullptr;
  for (Ref<Widget> w = Inside::descendant_at(window, on_screen); w; w = w->parent()) {
    const Ref<Filter> filter = w->filter();
    const DropTarget* const target = target_of(filter);
    if (target && target->wants(cargo)) return filter;
  }
  return nullptr;
}

Drop asked_for(uint32_t modifiers) {
  if (!(modifiers & display::control)) return Drop::move;
  if (modifiers & display::shift) return Drop::link;
  return Drop::copy;
}

// Each line of `types` is a form that the other program offers.
Cargo foreign_cargo(const std::string& types) {
  Cargo cargo;
  std::istringstream lines(types);
  for (std::string type; std::getline(lines, type);) cargo.types.push_back(type);
  cargo.read = [](const std::string& type) {
    display::Display* const display = desktop().display();
    if (!display) return std::optional<std::string>();
    return display->dropped(type);
  };
  return cargo;
}

Cargo own_cargo(Widget& source, const std::vector<display::Clip>& forms) {
  Cargo cargo{.source = source.filter()};
  for (const display::Clip& form : forms) cargo.types.push_back(form.type);
  cargo.read = [forms](const std::string& type) {
    const auto found = std::ranges::find(forms, type, &display::Clip::type);
    if (found == forms.end()) return std::optional<std::string>();
    return std::optional(found->bytes);
  };
  return cargo;
}

// Makes the event that the display would send if it followed the drag.
void drag_by_toolkit(Event::Kind kind, Modifiers keys) {
  Desktop::State& s = Desktop::State::of_thread();
  Event event{.kind = kind};
  if (keys.shift) event.modifiers |= display::shift;
  if (keys.control) event.modifiers |= display::control;
  const Ref<Widget> under = desktop().widget_at(s.pointer);
  if (!under) {
    event.kind = Event::dragged_away;
    return s.drops->drag(nullptr, event);
  }
  const Ref<Widget> window = under->top_level();
  const Point at = s.pointer - Inside::content(*window).origin();
  event.at = {at.x, at.y, 0, 0};
  s.drops->drag(window, event);
}

void move_by_toolkit(const Cursor& icon) {
  drag_by_toolkit(Event::dragged_over, desktop().modifiers());
  constexpr const char* names[] = {"not-allowed", "copy", "move", "alias"};  // by Drop
  const Drop effect = Desktop::State::of_thread().drops->effect;
  if (effect != Drop::none && icon) desktop().force_cursor(icon);
  else desktop().force_cursor(Cursor{names[size_t(effect)]});
}

}  // namespace

// The window is null when the pointer is over none of our windows. The program from which the cargo comes must be told
// how a drop has ended, also when no control takes the cargo.
void Drops::drag(const Ref<Widget>& window, const Event& event) {
  if (window) desktop_.pointer = Inside::content(*window).origin() + event.at.origin();
  const Cargo cargo = outgoing ? outgoing->cargo : foreign_cargo(event.text);
  const Drop by_keys = asked_for(event.modifiers);
  const Ref<Filter> before = std::exchange(target_, {}).lock();  // the control over which the cargo was until now
  const Drop effect_before = std::exchange(effect, Drop::none);
  const auto end_drop = [&](Drop how) {
    if (outgoing) outgoing->outcome = how;
    const bool display_waits = !outgoing || outgoing->at_display;
    if (desktop_.display && display_waits) desktop_.display->end_drop(how);
  };

  // The cargo is dropped on a control that has agreed to take it.
  if (event.kind == Event::dropped && before && effect_before != Drop::none) {
    bool taken = false;
    target_of(before)->dropped(cargo, by_keys, [&](Drop how) {
      taken = true;
      end_drop(how);
    });
    if (!taken) end_drop(Drop::none);
    return;
  }

  // In all other cases, the cargo has moved. The control that it leaves is told so, and the control that it is over now
  // says what a drop would do.
  const bool over = event.kind == Event::dragged_over;
  Ref<Filter> now;
  if (over && window) now = filter_at(*window, desktop_.pointer, cargo);
  if (before && before != now) target_of(before)->dragged_away(cargo);
  target_ = now;
  const bool has_just_come = now != before;
  if (now) effect = target_of(now)->dragged_over(cargo, by_keys, has_just_come);
  if (event.kind == Event::dropped) end_drop(Drop::none);
  if (over && desktop_.display) desktop_.display->welcome(effect);
}

// The display tells how a drag has ended: `outcome` is a Drop, or negative if the person has cancelled the drag. If one
// of our own widgets has taken the cargo, that widget has told the outcome already, and its answer counts.
void Drops::ended(int32_t outcome) {
  if (!outgoing) return;
  outgoing->has_ended = true;
  if (outcome < 0) {
    outgoing->outcome.reset();
    return;
  }
  const Drop known = outgoing->outcome.value_or(Drop::none);
  if (known == Drop::none) outgoing->outcome = Drop(outcome);
}

std::optional<Drop> drag_away(Widget& widget, std::vector<display::Clip> forms, const Cursor& icon) {
  Desktop::State& s = Desktop::State::of_thread();
  if (s.drops->outgoing) return {};
  const Ref<Widget> source = widget.ref();
  Outgoing drag{.cargo = own_cargo(widget, forms), .forms = std::move(forms)};

  // The drag exists only in this function. So however the function ends, `s.drops->outgoing` is cleared.
  const std::shared_ptr<void> forgotten(nullptr, [&](void*) { s.drops->outgoing = nullptr; });
  s.drops->outgoing = &drag;
  desktop().cancel_modes();
  desktop().set_capture(source.get());

  // Until the button is up, all input belongs to the drag.
  const auto watcher = desktop().watch_input([&, start = s.pointer](Widget&, const Message& m) {
    if (drag.has_ended) return false;
    // While the display follows the drag, we don't get the release of the button. If the release comes here, the
    // display hasn't taken the drag.
    if (drag.at_display && m.message != WM_LBUTTONUP) return true;
    const Point way = s.pointer - start;
    const bool moved = m.message == WM_MOUSEMOVE && std::max(std::abs(way.x), std::abs(way.y)) > hesitation;
    drag.keys = desktop().modifiers();
    if (m.message == WM_LBUTTONUP) {
      drag.has_ended = true;
      drag.dropped = true;
    } else if (m.message == WM_KEYDOWN && m.wparam == key_escape) {
      drag.has_ended = true;
    } else if (moved && s.drag_by_display(*source, drag.forms, icon)) {
      drag.at_display = true;
    } else if (m.message == WM_MOUSEMOVE || m.message == WM_KEYDOWN || m.message == WM_KEYUP) {
      move_by_toolkit(icon);
    }
    return true;
  });
  move_by_toolkit(icon);
  const auto run_until = desktop().run_until;  // a copy, since the runtime may put in another loop meanwhile
  run_until([&] {
    if (drag.has_ended || source->ended()) return true;
    return !drag.at_display && !source->has_mouse();  // something else has taken the mouse
  });

  if (drag.dropped && drag.at_display) {  // the display hasn't taken the drag after all
    drag.at_display = false;
    move_by_toolkit(icon);
  }
  if (!drag.at_display) {
    if (drag.dropped) drag.outcome = Drop::none;  // drag_by_toolkit() changes this if a control takes the cargo
    drag_by_toolkit(drag.dropped ? Event::dropped : Event::dragged_away, drag.keys);
  }
  desktop().force_cursor({});
  if (source->has_mouse()) desktop().set_capture(nullptr);
  return drag.outcome;
}

}  // namespace kx::ui

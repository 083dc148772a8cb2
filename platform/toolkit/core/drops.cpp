// Finds the control that takes files which are dragged here from another program.
#include "platform/toolkit/drops.h"

#include "platform/toolkit/core/inside.h"

namespace kx::ui {
namespace {

FileTarget* target_of(const Ref<Filter>& filter) { return dynamic_cast<FileTarget*>(filter.get()); }

Ref<Filter> filter_at(Widget& window, Point on_screen) {
  if (!window.enabled()) return nullptr;
  for (Ref<Widget> w = Inside::descendant_at(window, on_screen, false); w; w = w->parent())
    if (Ref<Filter> filter = w->filter(); target_of(filter) && target_of(filter)->wants_files()) return filter;
  return nullptr;
}

}  // namespace

// Any of the calls may close the window.
void Desktop::State::drag_files(const Ref<Widget>& window, const display::Event& event) {
  using display::Event;
  pointer = Inside::content(*window).origin() + event.at.origin();
  const bool link = event.modifiers & display::shift && event.modifiers & display::control;
  const Ref<Filter> before = std::exchange(files_for, {}).lock();
  if (event.kind == Event::files_dropped && before && files_welcome)
    return target_of(before)->files_dropped(event.text, link);
  const bool over = event.kind == Event::files_over;
  const Ref<Filter> now = over && dialogs.empty() ? filter_at(*window, pointer) : nullptr;
  if (before && before != now) target_of(before)->files_left();
  files_for = now;
  files_welcome = now && target_of(now)->files_over(now != before);
  using Welcome = display::Display::Welcome;
  if (over && display) display->welcome_files(!files_welcome ? Welcome::none : link ? Welcome::link : Welcome::copy);
}

}  // namespace kx::ui

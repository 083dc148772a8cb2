// Keeps the display in step with the top-level windows. The display is told only when the application has no messages
// to handle, and only what has changed. So a script that moves and sizes a window ten times causes one request.
#include <dlfcn.h>

#include <algorithm>
#include <cstdlib>

#include "platform/file/program.h"
#include "platform/library/modules.h"
#include "platform/text/text.h"
#include "platform/toolkit/core/fingers.h"
#include "platform/toolkit/core/inside.h"
#include "platform/toolkit/frames/window.h"
#include "platform/toolkit/text/edit.h"

namespace kx::ui {
namespace {

// An empty variable counts as missing.
bool is_set(const char* variable) {
  const char* value = std::getenv(variable);
  return value && *value;
}

display::Pixels pixels_of(const draw::Surface& s) {
  return {s.data(), s.device_size().width, s.device_size().height, s.stride(), s.scale()};
}

// The pixels exist only during the call of `use`.
template <class Use>
void with_pixels(const draw::Image& image, Size size, Use use) {
  draw::Surface surface(size);
  surface.canvas().image(image, {0, 0, size.width, size.height});
  use(pixels_of(surface));
}

display::WindowSpec spec_of(Widget& top) {
  display::WindowSpec spec{
      .role = display::Role(top.role()), .content = Inside::content(top), .beside = Inside::pane(top).beside};
  spec.content.width = std::max(spec.content.width, 1);
  spec.content.height = std::max(spec.content.height, 1);
  const Ref<Widget> below = Inside::window_below(top);
  if (below && Inside::pane(*below).shown) {
    spec.owner = below->handle();
    // The desktop must know this when the dialog comes up, or it won't put the dialog over that window.
    spec.modal = top.role() == Role::dialog;
  }
  const auto* window = dynamic_cast<const Window*>(&top);
  const WindowParts parts = window ? window->parts() : WindowParts();
  spec.title = to_utf8(window ? window->title() : top.text());
  spec.application = to_utf8(desktop().application_name);
  spec.framed = parts.caption;
  spec.resizable = parts.edge == WindowParts::sizing;
  spec.closable = parts.control_menu;
  spec.minimizable = parts.minimize_box;
  spec.maximizable = parts.maximize_box;
  spec.topmost = window && window->topmost();
  if (window) spec.state = display::State(window->state());
  return spec;
}

// The desktop wants the icon in one size, and makes all others from that.
void present_icon(display::Display& display, Widget& top) {
  const auto* window = dynamic_cast<const Window*>(&top);
  if (!window) return;
  Pane& pane = Inside::pane(top);
  if (pane.icon == window->icon()) return;
  pane.icon = window->icon();
  if (!window->icon()) return;
  with_pixels(*window->icon(), {48, 48}, [&](display::Pixels pixels) { display.set_icon(top.handle(), pixels); });
}

// Tells the display where the caret is and what is typed there. The caret comes first: an input method opens its window
// beside it, and a keyboard on the screen mustn't cover it.
void present_typing(display::Display& display, Widget& focus) {
  const Ref<Widget> top = focus.top_level();
  Pane& pane = Inside::pane(*top);
  if (!pane.shown) return;
  const Inside::Extras* extras = Inside::extras_if_any(focus);
  if (extras && extras->caret) {
    const Rect caret = extras->caret->moved(focus.to_screen({}) - Inside::content(*top).origin());
    if (std::exchange(pane.caret, caret) != caret) display.set_caret(top->handle(), caret);
  }
  const display::Typing typing = Inside::typing(focus);
  if (std::exchange(pane.typing, typing) != typing) display.set_typing(top->handle(), typing);
  const bool has_tapped = state().fingers->take_tap();
  const bool on_text = focus.cursor_at(focus.from_screen(desktop().pointer())).name == "text";
  if (has_tapped && on_text && typing != display::Typing::nothing) display.show_keyboard(top->handle());
}

}  // namespace

// Whoever shows a caret is typed in, unless it is only there to select something.
display::Typing Inside::typing(const Widget& w) {
  if (w.composes()) return display::Typing::words;
  const Extras* const extras = extras_if_any(w);
  const auto* const edit = dynamic_cast<const Edit*>(&w);
  const bool has_caret = extras && extras->caret;
  return has_caret && !(edit && edit->read_only()) ? display::Typing::letters : display::Typing::nothing;
}

// GTK can serve only one user in a process, so it stays out of programs that aren't ours.
void* load_display() {
  if (!is_embedded()) return load_own_library("libkxdisplay.so");
  void* const library = load_own_library("libkxdisplay_remote.so");
  const auto can_open = library ? reinterpret_cast<bool (*)()>(dlsym(library, "kx_can_open_display")) : nullptr;
  return can_open && can_open() ? library : nullptr;
}

// The display's libraries are loaded only when the program first shows something.
display::Display* Desktop::State::open_display() {
  if (display_tried) return display.get();
  display_tried = true;
  if (!is_set("DISPLAY") && !is_set("WAYLAND_DISPLAY")) return display.get();
  void* const library = load_display();
  if (!library) return display.get();
  const auto open = reinterpret_cast<decltype(&kx_open_display)>(dlsym(library, "kx_open_display"));
  if (open) display.reset(open([inbox = inbox](display::Event event) { inbox->put(std::move(event)); }));
  if (display) take_screen();
  return display.get();
}

bool Desktop::State::reopen_display() {
  constexpr uint32_t too_soon = 10'000;  // milliseconds
  if (!is_embedded()) return false;      // GTK can't find the desktop a second time within a process
  const std::optional<uint32_t> before = std::exchange(lost_at, queue->ticks());
  if (before && *lost_at - *before < too_soon) return false;
  for (const Ref<Widget>& top : desktop.windows()) take_off_screen(*top);
  display_tried = false;
  if (!open_display()) return false;
  if (const Ref<Widget> last = active.lock()) to_activate = last->handle();
  desktop.paint_now();
  for (const auto& [request, dialog] : dialogs)
    if (!dialog.answer) dialog.start();
  return true;
}

// Our colours follow the desktop's theme, but not in a test (`test_user`).
void Desktop::State::take_screen() {
  screen = display->screen();
  const look::Palette palette = look::palette_of(screen->theme);
  if (test_user || palette == look::palette()) return;
  look::use_palette(palette);
  for (const Ref<Widget>& window : desktop.windows()) Inside::repaint_with_palette(*window);
}

// Children come first, since a tab has the colour of its page.
void Inside::repaint_with_palette(Widget& w) {
  for (const Ref<Widget>& child : w.children()) repaint_with_palette(*child);
  w.on_palette();
  if (w.filter_) w.filter_->palette_changed();  // the filter may have set colours of its own
  w.invalidate();
}

void Desktop::State::present() {
  damaged = false;
  const bool anything_visible = std::ranges::any_of(windows, &Widget::visible);
  if (!anything_visible || !open_display()) {
    to_activate = 0;
    return;
  }
  if (joins_session) {
    joins_session = false;
    display->join_session();
    if (waits_for_us && waits_for_us->state().display) waits_for_us->state().display->leave_session();
  }

  // From the bottom upwards, so that owners come before the windows that they own.
  std::vector<Ref<Widget>> tops = desktop.windows();
  std::ranges::reverse(tops);
  for (const Ref<Widget>& top : tops) {
    if (!top->visible_) continue;
    std::vector<Rect> repainted;
    if (!test_user && (top->redraw_ || !Inside::pane(*top).surface)) {
      const Ref<draw::Surface> surface = pixels(*top, &repainted);  // paints what has changed, and tells where
      if (!top->visible_) continue;  // an extension has closed the window while it painted
      if (!repainted.empty()) display->present(top->handle(), pixels_of(*surface), repainted);
    }
    Pane& pane = Inside::pane(*top);
    const display::WindowSpec spec = spec_of(*top);
    if (spec != pane.shown) {
      pane.shown = spec;
      display->show(top->handle(), *pane.shown);
    }
    if (!test_user) present_icon(*display, *top);
    if (!repainted.empty() && display->wants_descriptions()) describe(*top);
  }

  hand_over_keyboard();
  to_activate = 0;
  if (const Ref<Widget> typist = focus.lock()) present_typing(*display, *typist);
  show_cursor();
}

// This is also done right after a window has gone, since the script that has closed the window may run on for long.
void Desktop::State::hand_over_keyboard() {
  const Ref<Widget> top = Widget::find(to_activate);
  if (!display || !top) return;
  if (!top->visible_ || !Inside::pane(*top).shown) return;
  to_activate = 0;
  display->activate(top->handle());
  if (!test_user) awaited_focus = top->handle();
}

// Forgets what the display was told of the window. When the window is shown again, the display is told everything anew.
void Desktop::State::take_off_screen(Widget& top) {
  if (!top.extras_ || !top.extras_->pane) return;
  Pane& pane = *top.extras_->pane;
  if (pane.shown && display) display->hide(top.handle());
  pane = {.overlay = std::move(pane.overlay), .last_focus = pane.last_focus, .beside = pane.beside};
}

// Each window has a cursor of its own on the display. All windows of ours show the same cursor.
void Desktop::State::show_cursor() {
  if (!display || !cursor) return;
  for (const Ref<Widget>& top : windows) {
    Pane& pane = Inside::pane(*top);
    const bool shows_it = pane.cursor.name == cursor.name && pane.cursor.image == cursor.image;
    if (!pane.shown || shows_it) continue;
    pane.cursor = cursor;
    if (!cursor.image) {
      display->set_cursor(top->handle(), cursor.name);
      continue;
    }
    with_pixels(*cursor.image, cursor.image->size(),
                [&](display::Pixels pixels) { display->set_cursor(top->handle(), pixels, cursor.hot_spot); });
  }
}

// The display only takes a drag while the button is still down.
bool Desktop::State::drag_by_display(Widget& source, const std::vector<display::Clip>& forms, const Cursor& icon) {
  const uint32_t window = source.top_level()->handle();
  if (!display || !queue->key_down(key_left_button)) return false;
  if (!icon.image) return display->drag(window, forms, /*picture=*/{}, /*hot_spot=*/{});
  bool begun = false;
  with_pixels(*icon.image, icon.image->size(),
              [&](display::Pixels pixels) { begun = display->drag(window, forms, pixels, icon.hot_spot); });
  return begun;
}

}  // namespace kx::ui

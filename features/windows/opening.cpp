// The life of a script window: it is made, shown, closed, and ends with its object.
#include "features/windows/menus/menus.h"
#include "features/windows/toolbars/toolbars.h"
#include "features/windows/keyboard.h"
#include "features/windows/sheets.h"
#include "platform/library/modules.h"
#include "platform/toolkit/desktop.h"
#include "platform/toolkit/frames/mdi_client.h"
#include "runtime/objmgr/sessions/run.h"
#include "runtime/objmgr/sessions/sessions.h"
#include "runtime/typedef/ids/application.h"
#include "runtime/typedef/ids/window.h"

namespace kx {
namespace {

namespace f = ids::window;

// The field `windowtype` tells two kinds of frame apart, with and without micro-help.
WindowKind kind_of(OB_OBJECT_BASE* object) {
  const uint16_t type = ob_get_uint_field(object, f::windowtype);
  if (type < uint16_t(WindowKind::frame)) return WindowKind(type);
  return WindowKind::frame;
}

// Child windows, popups and response windows belong to the application's current window, if none was named.
Ref<ui::Widget> default_parent(const AppInfo& app, WindowKind kind) {
  const Ref<ui::Widget> helper = ui::Widget::find(app.helperWindow);
  if (kind == WindowKind::main || kind == WindowKind::frame) return helper;
  const Ref<CtlData> current = FN_GetWindowRecord(app.mainWindow);
  if (current && !current->widget->ending()) return current->widget;
  return helper;
}

void begin_widget(WindowRecord& w, ui::Widget* parent) {
  if (!w.top_level()) {
    w.widget->begin(parent);
    return w.widget->place_on_top();
  }
  ui::desktop().application_name = FN_ApplicationName(w.runtime);
  const ui::Role role = w.kind == WindowKind::response ? ui::Role::dialog : ui::Role::window;
  w.widget->begin_top_level(role, parent);
}

// Windows on a desktop need a library that is only opened when one is to be seen, and GTK with it. False after an
// error.
bool can_present(ObThis* s) {
  const auto is_set = [](const char* variable) {
    const char* const value = std::getenv(variable);
    return value && *value;
  };
  if (!is_set("DISPLAY") && !is_set("WAYLAND_DISPLAY")) return true;
  static std::atomic<bool> loads;
  if (!loads) loads = load_own_library("libkxdisplay.so") != nullptr;
  if (!loads) rt_error(s, err_external_library, missing_library(u"libkxdisplay.so"));
  return loads;
}

// Owned windows are only told here; they end with their owner.
void run_close_events(WindowRecord& w) {
  if (w.closing) return;
  w.closing = true;
  w.trigger(kxm_close);
  for (const Ref<WindowRecord>& owned : Windows::of(w.runtime).owned_by(w)) run_close_events(*owned);
}

bool can_come_forward(const ui::Widget& top) {
  const auto* const window = dynamic_cast<const ui::Window*>(&top);
  if (!window) return false;
  if (!top.visible() || !top.enabled()) return false;
  return window->state() != ui::Window::State::minimized;
}

// How the host wants the application's first window, in the values of `windowstate`.
void take_first_state(WindowRecord& w) {
  enum { shown_minimized = 2, shown_maximized, minimized = 6, minimized_inactive };
  const int32_t command = w.runtime->app_info->firstShowCommand;
  if (Windows::of(w.runtime).all().size() != 1) return;
  if (command == shown_maximized) w.store_number(f::windowstate, 2);
  const bool minimizes = command == shown_minimized || command == minimized || command == minimized_inactive;
  if (minimizes) w.store_number(f::windowstate, 1);
}

// Opens a response window, and returns when that has closed.
int32_t run_response_window(ObThis* s, OB_OBJECT_BASE* object, ui::Widget* parent) {
  if (const Ref<ui::Widget> focus = ui::desktop().focus()) focus->send(WM_CANCELMODE);
  ui::desktop().cancel_modes();
  ++s->app_info->responseCount;
  const Ref<WindowRecord> w = FN_WindowCreate(s, object, WindowKind::response, parent);
  if (w) {
    const ReentryMark mark(s);
    FN_ShowOpenedWindow(*w);
    Windows::of(s).enable_script_windows();
    FN_DoMessageLoop(s, [&] { return w->widget->ended(); });
  }
  --s->app_info->responseCount;
  return w ? 1 : -1;
}

}  // namespace

std::u16string FN_ApplicationName(ObThis* s) {
  if (!s || !s->app_info) return {};
  OB_OBJECT_BASE* const application = s->app_info->applicationObject.object;
  if (!application) return {};
  const std::u16string_view shown = ob_get_string_field(application, ids::application::displayname);
  if (!shown.empty()) return std::u16string(shown);
  return std::u16string(ob_get_string_field(application, ids::application::appname));
}

Ref<WindowRecord> FN_WindowCreate(ObThis* s, OB_OBJECT_BASE* object, WindowKind kind, ui::Widget* parent,
                                  const std::function<void(WindowRecord&)>& prepare) {
  if (s->engine.halt_flag() || s->engine.pending_exception) return nullptr;
  if (FN_GetObjectWindowRecord(object)) return nullptr;  // it is open already
  if (parent && (parent->ended() || parent->ending())) return nullptr;
  if (!can_present(s)) return nullptr;

  const auto w = std::dynamic_pointer_cast<WindowRecord>(FN_NewRecord(s, object));
  if (!w) return nullptr;
  w->kind = kind;
  if (const Ref<CtlData> around = FN_FindRecordOfWindowOrParent(parent)) w->owner = around->window();
  begin_widget(*w, parent);
  Windows::of(s).add(w);
  if (w->top_level()) s->app_info->mainWindow = w->widget->handle();
  if (!FN_FillRecord(*w, object)) {
    w->widget->end();
    return nullptr;
  }

  // All that belongs to the window is there before its first event runs.
  if (kind == WindowKind::frame) FN_FrameCreate(*w);
  if (prepare) prepare(*w);
  FN_MenuAttach(*w);
  // A frame is to hear of its own toolbars, but a sheet not of the size that they leave it.
  if (kind == WindowKind::sheet) FN_ToolBarAttach(*w);
  FN_BringToLife(*w);
  if (kind == WindowKind::frame) FN_ToolBarAttach(*w);
  if (const std::vector<Ref<CtlData>> stops = FN_BuildTabOrder(*w); !stops.empty())
    w->remembered_focus = stops[0]->widget;

  // The script that opens a response window is as good as over: it can't catch what the window's events throw.
  std::optional<ReentryMark> mark;
  if (kind == WindowKind::response) mark.emplace(s);
  w->trigger_on_controls(kxm_constructor);
  w->trigger(kxm_open);
  return w->widget->ended() ? nullptr : w;
}

// A window that is larger than the room begins at its upper left corner.
void FN_CenterWindow(WindowRecord& w) {
  const Ref<ui::Widget> parent = w.widget->parent();
  const ui::Rect room = parent ? parent->client() : ui::desktop().work_area();
  const ui::Rect old = w.frame().normal_bounds();
  const ui::Rect middle = room.middle(old.width, old.height);
  w.frame().set_normal_bounds({std::max(middle.x, room.x), std::max(middle.y, room.y), middle.width, middle.height});
}

void bring_to_top(WindowRecord& w) {
  const Ref<ui::MdiClient> client = w.frame().client_around();
  if (client && w.widget->visible()) return client->activate(w.frame());
  w.widget->place_on_top();
  const bool is_seen = w.widget->visible() && !w.minimized();
  if (w.top_level() && is_seen) ui::desktop().activate(*w.widget);
}

void FN_ShowOpenedWindow(WindowRecord& w) {
  if (w.flag(f::center) && w.kind != WindowKind::sheet) FN_CenterWindow(w);  // a sheet had its place before `open`
  take_first_state(w);
  const bool show = w.flag(f::visible);
  // Scripts lay their controls out in `resize`, so it runs once in any case. Another state brings it along.
  if (!show || w.number(f::windowstate) == int32_t(w.frame().state())) {
    const ui::Rect client = w.widget->client();
    w.widget->send(WM_SIZE, uint32_t(w.frame().state()), pack_words(client.width, client.height));
  }
  if (show && w.flag(f::visible)) w.set_visible(true);  // unless `resize` has hidden it
  // No activation comes to a child window. A plug-in leaves the focus to its host.
  const bool takes_focus = w.kind == WindowKind::child && !w.runtime->plugin;
  if (takes_focus && w.widget->showing()) FN_RestoreFocusControl(w);
  w.opened = true;
  w.widget->update();
}

int32_t FN_OpenWindow(ObThis* s, OB_OBJECT_BASE* object, ui::Widget* given_parent) {
  if (!s->app_info) return -1;
  const WindowKind kind = kind_of(object);
  const Ref<ui::Widget> parent = given_parent ? given_parent->ref() : default_parent(*s->app_info, kind);
  if (kind == WindowKind::child && !parent) return -1;
  const bool is_main = kind == WindowKind::main || kind == WindowKind::frame;
  if (s->plugin && is_main) return -1;  // the main window is the host's
  if (kind == WindowKind::response) return run_response_window(s, object, parent.get());
  const Ref<WindowRecord> w = FN_WindowCreate(s, object, kind, parent.get());
  if (w) FN_ShowOpenedWindow(*w);
  return w ? 1 : -1;
}

// ---- Closing

void FN_CloseWindow(WindowRecord& w) {
  if (w.closing) return;
  const Ref<WindowRecord> keep = w.self();
  const Ref<WindowRecord> owner = w.owner.lock();
  // The owner's window comes forward if that was possible before the events, and still is.
  const bool has_heir = w.top_level() && owner;
  const Ref<ui::Widget> heir = has_heir ? owner->widget->top_level() : nullptr;
  const bool raises_heir = heir && can_come_forward(*heir);
  run_close_events(w);
  // While a person works in another program, nothing pushes in.
  if (raises_heir && can_come_forward(*heir) && ui::desktop().active()) ui::desktop().activate(*heir);
  Windows::of(w.runtime).enable_script_windows();

  const bool had_focus = has_focus_within(w);
  w.widget->end();
  if (w.kind != WindowKind::child || !owner) return;
  if (!owner->live) return;
  // The focus may also have come back to it from a popup of its own, on the way out.
  if (had_focus || owner->widget->focused()) focus_first_tab_stop(*owner);
}

// All windows hear of the end first; then those that are still there are closed.
void FN_EndSession(ObThis* s, bool logout) {
  std::vector<Ref<WindowRecord>> windows = Windows::of(s).all();
  std::erase_if(windows, [](const Ref<WindowRecord>& window) { return !window->top_level(); });
  for (const Ref<WindowRecord>& window : windows) {
    for (const Ref<WindowRecord>& owned : Windows::of(s).owned_by(*window)) run_close_events(*owned);
    window->widget->send(WM_ENDSESSION, 1, logout);
  }
  for (const Ref<WindowRecord>& window : windows) {
    window->deactivate_in_place();
    if (!window->widget->ended()) FN_CloseWindow(*window);
  }
}

void WindowRecord::trigger_on_controls(SystemEvent event) {
  for (const Ref<CtlData>& child : std::vector(children)) child->trigger_on_controls(event);
}

// Asks all controls within the container, until one refuses.
static bool deactivate_within(const CtlData& container, uint32_t then) {
  for (const Ref<CtlData>& child : std::vector(container.children)) {
    if (!child->deactivate_in_place(then)) return false;
    if (!deactivate_within(*child, then)) return false;
  }
  return true;
}

bool WindowRecord::deactivate_in_place(uint32_t then) { return deactivate_within(*this, then); }

// The widget is about to end, for whatever reason: the last events run, and then the window is silent.
void WindowRecord::ending() {
  closing = true;
  trigger_on_controls(kxm_destructor);
  drop_items();
  silence(*this);
  if (WindowTalk* talk = Windows::of(runtime).talk) talk->window_ends(widget->handle());
  FN_MenuDetach(*this);
}

void WindowRecord::ended() {
  const Ref<CtlData> keep = self();
  Windows& windows = Windows::of(runtime);
  windows.remove(*this);
  openedAtRunTime = !windows.dropping_all();  // so CtlData::ended destroys the object
  CtlData::ended();
  if (kind == WindowKind::response && !windows.dropping_all()) windows.enable_script_windows();
}

}  // namespace kx

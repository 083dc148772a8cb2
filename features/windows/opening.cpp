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

namespace f = ids::window;  // the fields of a window

// The field `windowtype` has the values of WindowKind, but two for a frame: without and with a line of micro-help.
WindowKind kind_of(OB_OBJECT_BASE* object) {
  const uint16_t type = ob_get_uint_field(object, f::windowtype);
  if (type < uint16_t(WindowKind::frame)) return WindowKind(type);
  return WindowKind::frame;
}

// The parent of a window for which the script has named none: for main windows and frames a window of the host's, if
// there is one, and for all others the application's window that was opened or activated last.
Ref<ui::Widget> default_parent(const AppInfo& app, WindowKind kind) {
  const Ref<ui::Widget> helper = ui::Widget::find(app.helperWindow);
  if (kind == WindowKind::main || kind == WindowKind::frame) return helper;
  const Ref<CtlData> latest = FN_GetWindowRecord(app.mainWindow);
  if (latest && !latest->widget->ending()) return latest->widget;
  return helper;
}

void begin_widget(WindowRecord& window, ui::Widget* parent) {
  if (!window.top_level()) {
    window.widget->begin(parent);
    return window.widget->place_on_top();
  }
  ui::desktop().application_name = name_of_application(window.runtime);
  const ui::Role role = window.kind == WindowKind::response ? ui::Role::dialog : ui::Role::window;
  window.widget->begin_top_level(role, parent);
}

// Windows on a desktop need libkxdisplay, and GTK with it, which is only loaded when the first window is opened.
// Without a display nobody sees the windows, and the library isn't needed. False after an error.
bool can_present(ObThis* s) {
  const auto is_set = [](const char* variable) {
    const char* const value = std::getenv(variable);
    return value && *value;
  };
  if (!is_set("DISPLAY") && !is_set("WAYLAND_DISPLAY")) return true;
  static std::atomic<bool> is_loaded;
  if (!is_loaded) is_loaded = ui::load_display() != nullptr;
  if (!is_loaded) rt_error(s, err_external_library, missing_library(u"libkxdisplay.so"));
  return is_loaded;
}

// The owned windows end later, together with their owner.
void run_close_events(WindowRecord& window) {
  if (window.closing) return;
  window.closing = true;
  window.trigger(kxm_close);
  for (const Ref<WindowRecord>& owned : Windows::of(window.runtime).owned_by(window)) run_close_events(*owned);
}

bool can_come_forward(const ui::Widget& top) {
  const auto* const window = dynamic_cast<const ui::Window*>(&top);
  if (!window) return false;
  if (!top.visible() || !top.enabled()) return false;
  return window->state() != ui::Window::State::minimized;
}

// The host can say in which state the application's first window is to appear.
void take_first_state(WindowRecord& window) {
  enum { shown_minimized = 2, shown_maximized, minimized = 6, minimized_inactive };  // the commands that matter here
  const int32_t command = window.runtime->app_info->firstShowCommand;
  if (Windows::of(window.runtime).all().size() != 1) return;
  if (command == shown_maximized) window.store_number(f::windowstate, int32_t(ui::Window::State::maximized));
  const bool minimizes = command == shown_minimized || command == minimized || command == minimized_inactive;
  if (minimizes) window.store_number(f::windowstate, int32_t(ui::Window::State::minimized));
}

int32_t run_response_window(ObThis* s, OB_OBJECT_BASE* object, ui::Widget* parent) {
  // No list or menu stays open behind the new window, and nobody keeps the mouse.
  if (const Ref<ui::Widget> focus = ui::desktop().focus()) focus->send(WM_CANCELMODE);
  ui::desktop().cancel_modes();
  ++s->app_info->responseCount;
  const Ref<WindowRecord> window = FN_WindowCreate(s, object, WindowKind::response, parent);
  if (window) {
    const ReentryMark mark(s);  // what events throw from now on doesn't reach the script that waits here
    FN_ShowOpenedWindow(*window);
    FN_DoMessageLoop(s, [&] { return window->widget->ended(); });
  }
  --s->app_info->responseCount;
  return window ? 1 : -1;
}

}  // namespace

std::u16string name_of_application(ObThis* s) {
  if (!s || !s->app_info) return {};
  OB_OBJECT_BASE* const application = s->app_info->applicationObject.object;
  if (!application) return {};
  const std::u16string_view shown = string_field(application, ids::application::displayname);
  if (!shown.empty()) return std::u16string(shown);
  return std::u16string(string_field(application, ids::application::appname));
}

Ref<WindowRecord> FN_WindowCreate(ObThis* s, OB_OBJECT_BASE* object, WindowKind kind, ui::Widget* parent,
                                  const std::function<void(WindowRecord&)>& prepare) {
  if (s->engine.halt_flag() || s->engine.pending_exception) return nullptr;
  if (FN_GetObjectWindowRecord(object)) return nullptr;  // it is open already
  if (parent && (parent->ended() || parent->ending())) return nullptr;
  if (!can_present(s)) return nullptr;

  const auto window = std::dynamic_pointer_cast<WindowRecord>(new_record(s, object));
  if (!window) return nullptr;
  window->kind = kind;
  if (const Ref<CtlData> around = FN_FindRecordOfWindowOrParent(parent)) window->owner = around->window();
  begin_widget(*window, parent);
  Windows::of(s).add(window);
  if (window->top_level()) s->app_info->mainWindow = window->widget->handle();
  if (!fill_record(*window, object)) {
    window->widget->end();
    return nullptr;
  }

  // All that belongs to the window is there before its first event runs.
  if (kind == WindowKind::frame) create_frame(*window);
  if (prepare) prepare(*window);
  attach_menu(*window);
  // A frame gets its toolbars when it is alive, so that its events hear of them. A sheet gets its toolbars before, so
  // that its events don't hear of the size that the toolbars leave to it.
  if (kind == WindowKind::sheet) attach_toolbar(*window);
  bring_to_life(*window);
  if (kind == WindowKind::frame) attach_toolbar(*window);
  if (const std::vector<Ref<CtlData>> stops = FN_BuildTabOrder(*window); !stops.empty())
    window->remembered_focus = stops[0]->widget;

  // The script that opens a response window can't catch what the window's events throw.
  std::optional<ReentryMark> mark;
  if (kind == WindowKind::response) mark.emplace(s);
  window->trigger_on_controls(kxm_constructor);
  window->trigger(kxm_open);
  return window->widget->ended() ? nullptr : window;
}

// A window that is larger than the room begins at its upper left corner.
void center_window(WindowRecord& window) {
  const Ref<ui::Widget> parent = window.widget->parent();
  const ui::Rect room = parent ? parent->client() : ui::desktop().work_area();
  const ui::Rect old = window.window_widget().normal_bounds();
  const ui::Rect middle = room.middle(old.width, old.height);
  window.window_widget().set_normal_bounds(
      {std::max(middle.x, room.x), std::max(middle.y, room.y), middle.width, middle.height});
}

void bring_to_top(WindowRecord& window) {
  const Ref<ui::MdiClient> client = window.window_widget().client_around();
  if (client && window.widget->visible()) return client->activate(window.window_widget());
  window.widget->place_on_top();
  const bool is_seen = window.widget->visible() && !window.minimized();
  if (window.top_level() && is_seen) ui::desktop().activate(*window.widget);
}

void restore_window(WindowRecord& window) {
  for (Ref<WindowRecord> one = window.self(); one; one = one->owner.lock()) one->window_widget().restore();
}

void FN_ShowOpenedWindow(WindowRecord& window) {
  if (window.top_level()) ui::desktop().comes_up(*window.widget);
  const bool has_place = window.kind == WindowKind::sheet;  // sheets get their place before the event `open`
  if (window.flag(f::center) && !has_place) center_window(window);
  take_first_state(window);
  const bool show = window.flag(f::visible);
  // Scripts lay their controls out in the event `resize`, so that runs once in any case. If the window is about to be
  // shown in another state, the change of state brings the event along.
  if (!show || window.number(f::windowstate) == int32_t(window.window_widget().state())) {
    const ui::Rect client = window.widget->client();
    window.widget->send(WM_SIZE, uint32_t(window.window_widget().state()), pack_words(client.width, client.height));
  }
  if (show && window.flag(f::visible)) window.set_visible(true);  // unless `resize` has hidden it
  // Other windows get the focus when they are activated, which a child window never is. A plug-in leaves the focus to
  // its host.
  const bool takes_focus = window.kind == WindowKind::child && !window.runtime->plugin;
  if (takes_focus && window.widget->showing()) FN_RestoreFocusControl(window);
  window.opened = true;
  if (window.top_level()) ui::desktop().opened(*window.widget);
  window.widget->update();
}

int32_t FN_OpenWindow(ObThis* s, OB_OBJECT_BASE* object, ui::Widget* given_parent) {
  if (!s->app_info) return -1;
  const WindowKind kind = kind_of(object);
  const Ref<ui::Widget> parent = given_parent ? given_parent->ref() : default_parent(*s->app_info, kind);
  if (kind == WindowKind::child && !parent) return -1;
  const bool is_main = kind == WindowKind::main || kind == WindowKind::frame;
  if (s->plugin && is_main) return -1;  // the main window is the host's
  if (kind == WindowKind::response) return run_response_window(s, object, parent.get());
  const Ref<WindowRecord> window = FN_WindowCreate(s, object, kind, parent.get());
  if (window) FN_ShowOpenedWindow(*window);
  return window ? 1 : -1;
}

// ---- Closing

void FN_CloseWindow(WindowRecord& window) {
  if (window.closing) return;
  const Ref<WindowRecord> keep = window.self();
  const Ref<WindowRecord> owner = window.owner.lock();
  // The heir is the owner's top-level window. It comes forward if that was possible before the events, and still is.
  const bool has_heir = window.top_level() && owner;
  const Ref<ui::Widget> heir = has_heir ? owner->widget->top_level() : nullptr;
  const bool raises_heir = heir && can_come_forward(*heir);
  run_close_events(window);
  // While a person works in another program, no window of ours is active, and none comes forward.
  if (raises_heir && can_come_forward(*heir) && ui::desktop().active()) ui::desktop().activate(*heir);

  const bool had_focus = has_focus_within(window);
  window.widget->end();
  if (window.kind != WindowKind::child || !owner) return;
  if (!owner->live) return;
  // The focus was in the child window, or in a popup of the child's and has come back to the owner.
  if (had_focus || owner->widget->focused()) focus_first_tab_stop(*owner);
}

// All windows hear of the end first; then those that are still there are closed.
void end_desktop_session(ObThis* s, bool logout) {
  std::vector<Ref<WindowRecord>> windows = Windows::of(s).all();
  std::erase_if(windows, [](const Ref<WindowRecord>& window) { return !window->top_level(); });
  for (const Ref<WindowRecord>& window : windows) {
    for (const Ref<WindowRecord>& owned : Windows::of(s).owned_by(*window)) run_close_events(*owned);
    // Sent as a message, it would also run the event `close` of windows that the events above have opened, which close
    // below.
    const Message end{.window = window->widget->handle(), .message = WM_ENDSESSION, .wparam = 1, .lparam = logout};
    if (!window->widget->ended()) window->dispatch(end);
  }
  for (const Ref<WindowRecord>& window : windows) {
    window->deactivate_in_place();
    if (!window->widget->ended()) FN_CloseWindow(*window);
  }
}

void WindowRecord::trigger_on_controls(SystemEvent event) {
  for (const Ref<CtlData>& child : std::vector(children)) child->trigger_on_controls(event);
}

// Asks all controls in the container, until one refuses.
static bool deactivate_within(const CtlData& container, uint32_t message_to_repeat) {
  for (const Ref<CtlData>& child : std::vector(container.children)) {
    if (!child->deactivate_in_place(message_to_repeat)) return false;
    if (!deactivate_within(*child, message_to_repeat)) return false;
  }
  return true;
}

bool WindowRecord::deactivate_in_place(uint32_t message_to_repeat) {
  return deactivate_within(*this, message_to_repeat);
}

// The widget is about to end, for whatever reason: the last events run, and then the window is silent.
void WindowRecord::ending() {
  closing = true;
  trigger_on_controls(kxm_destructor);
  drop_items();  // of lists and trees, which may have an event for that
  silence(*this);
  if (WindowTalk* talk = Windows::of(runtime).talk) talk->window_ends(widget->handle());
  detach_menu(*this);
}

void WindowRecord::ended() {
  const Ref<CtlData> keep = self();
  Windows& windows = Windows::of(runtime);
  windows.remove(*this);
  // If this is set, CtlData::ended destroys the object. When the application drops all its windows, the objects stay.
  openedAtRunTime = !windows.dropping_all();
  CtlData::ended();
}

}  // namespace kx

#include "runtime/events/host_windows.h"

#include <algorithm>

#include "platform/message/endpoint.h"
#include "runtime/engine/engine.h"
#include "runtime/events/desktop_services.h"
#include "runtime/events/window_layer.h"
#include "runtime/objmgr/objects/objects.h"
#include "runtime/objmgr/sessions/run.h"
#include "runtime/objmgr/sessions/sessions.h"
#include "runtime/typedef/ids/types.h"
#include "runtime/typedef/ids/window.h"
#include "runtime/values/values.h"

namespace kx {
namespace {

using Shown = WindowLayer::Shown;  // an open window, or a control in one

std::vector<Shown> shown(ObThis* s) {
  if (any_window_open(s)) return s->app_info->windows->shown();
  return {};
}

// Null for a control, and for a window whose object is destroyed.
OB_OBJECT_BASE* window_object(const Shown& one) { return one.system_class == ids::type::window ? one.object : nullptr; }

OB_OBJECT_BASE* menu_object(const Shown& one) {
  if (!window_object(one)) return nullptr;
  return ob_get_inst_field(one.object, ids::window::menuid);
}

}  // namespace

uint32_t FN_RtActiveWnd(ObThis* s) {
  if (!any_window_open(s)) return 0;
  return main_window(s);
}

bool FN_RtHandle(ObThis* s, uint32_t window) {
  return std::ranges::any_of(shown(s), [&](const Shown& one) { return one.handle == window; });
}

void FN_RtBroadcast(ObThis* s, uint16_t system_class, uint32_t message, uint32_t wparam, int32_t lparam) {
  for (const Shown& one : shown(s)) {
    if (one.system_class != system_class) continue;
    Endpoint::send({.window = one.handle, .message = message, .wparam = wparam, .lparam = lparam});
  }
}

bool is_key_or_mouse(const Message& m) {
  if (!m.window) return false;
  const bool is_key = m.message >= WM_KEYDOWN && m.message <= WM_SYSCHAR;
  const bool is_mouse = m.message >= WM_MOUSEMOVE && m.message <= WM_MOUSEHWHEEL;
  return is_key || is_mouse;
}

bool FN_PreTranslateMessage(ObThis* s, const Message& m) {
  if (!is_key_or_mouse(m) || !any_window_open(s)) return false;
  return s->app_info->windows->translate(m);
}

std::vector<OB_OBJECT_BASE*> FN_RtWndInfo(ObThis* s) {
  std::vector<OB_OBJECT_BASE*> windows;
  for (const Shown& one : shown(s))
    if (OB_OBJECT_BASE* const window = window_object(one)) windows.push_back(window);
  return windows;
}

OB_OBJECT_BASE* FN_RtWndMenu(ObThis* s, uint32_t window) {
  for (const Shown& one : shown(s))
    if (one.handle == window) return menu_object(one);
  return nullptr;
}

bool FN_RunForm(ObThis* s, std::u16string_view window_class, uint32_t sheet) {
  const ThreadBinding binding(s);  // until this function ends, the thread works for this session
  const RtLevelGuard outside(s);   // an exception that is pending when the outermost call ends is settled
  if (!s->app_info) return false;
  DesktopServices* const desktop = desktop_services(s);
  if (!desktop) return false;
  const KeptValue kept(s, rt_create_obinst(s, window_class));
  if (!kept.value.object) return false;
  if (desktop->open_form(s, kept.value.object, sheet)) return true;
  // The scripts that have run may have destroyed the window.
  if (kept.value.object) kept.value.object->destroy();
  return false;
}

}  // namespace kx

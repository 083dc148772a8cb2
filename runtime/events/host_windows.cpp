#include "runtime/events/host_windows.h"

#include "platform/message/endpoint.h"
#include "runtime/engine/engine.h"
#include "runtime/events/desktop_services.h"
#include "runtime/events/window_layer.h"
#include "runtime/objmgr/objects/objects.h"
#include "runtime/objmgr/sessions/run.h"
#include "runtime/objmgr/sessions/sessions.h"
#include "runtime/sql/sql.h"
#include "runtime/typedef/ids/menu.h"
#include "runtime/typedef/ids/types.h"
#include "runtime/typedef/ids/window.h"
#include "runtime/values/values.h"

namespace kx {
namespace {

using Shown = WindowLayer::Shown;

std::vector<Shown> shown(ObThis* s) {
  return any_window_open(s) ? s->app_info->windows->shown() : std::vector<Shown>();
}

OB_OBJECT_BASE* window_object(const Shown& one) { return one.system_class == ids::type::window ? one.object : nullptr; }

OB_OBJECT_BASE* menu_object(const Shown& one) {
  return window_object(one) ? ob_get_inst_field(one.object, ids::window::menuid) : nullptr;
}

std::vector<NamedObject> named(ObThis* s, OB_OBJECT_BASE* (*pick)(const Shown&)) {
  std::vector<NamedObject> list;
  for (const Shown& one : shown(s))
    if (OB_OBJECT_BASE* object = pick(one); object && ob_get_global_object(s, object->getClassName()) == object)
      list.push_back({std::u16string(object->getClassName()), object});
  return list;
}

}  // namespace

uint32_t FN_RtActiveWnd(ObThis* s) { return any_window_open(s) ? main_window(s) : 0; }

bool FN_RtHandle(ObThis* s, uint32_t window) {
  return std::ranges::any_of(shown(s), [&](const Shown& one) { return one.handle == window; });
}

ObThis* FN_GetWindowRuntime(uint32_t window) {
  DesktopServices* const desktop = Endpoint::is_own(window) ? desktop_services(nullptr) : nullptr;
  return desktop ? desktop->runtime_of(window) : nullptr;
}

void FN_RtBroadcast(ObThis* s, uint16_t system_class, uint32_t message, uint32_t wparam, int32_t lparam) {
  for (const Shown& one : shown(s))
    if (one.system_class == system_class)
      Endpoint::send({.window = one.handle, .message = message, .wparam = wparam, .lparam = lparam});
}

bool is_key_or_mouse(const Message& m) {
  return m.window && ((m.message >= WM_KEYDOWN && m.message <= WM_SYSCHAR) ||
                      (m.message >= WM_MOUSEMOVE && m.message <= WM_MOUSEHWHEEL));
}

bool FN_PreTranslateMessage(ObThis* s, const Message& m) {
  return is_key_or_mouse(m) && any_window_open(s) && s->app_info->windows->translate(m);
}

std::vector<NamedObject> FN_RtWndInfo(ObThis* s) { return named(s, window_object); }
std::vector<NamedObject> FN_RtMenuInfo(ObThis* s) { return named(s, menu_object); }

OB_OBJECT_BASE* FN_RtWndMenu(ObThis* s, uint32_t window) {
  for (const Shown& one : shown(s))
    if (one.handle == window) return menu_object(one);
  return nullptr;
}

std::optional<std::u16string> FN_RtWndMenuSelect(ObThis* s, const Message& m) {
  OB_OBJECT_BASE* const item = any_window_open(s) ? s->app_info->windows->menu_item_of(m) : nullptr;
  if (!item) return {};
  return std::u16string(ob_get_string_field(item, ids::menu::microhelp));
}

bool FN_RunForm(ObThis* s, const FormRecord& form) {
  const ThreadBinding binding(s);
  const RtLevelGuard level(s);
  DesktopServices* const desktop = s->app_info ? desktop_services(s) : nullptr;
  const KeptValue kept(s, desktop ? rt_create_obinst(s, form.window_class) : nullptr);
  if (!kept.value.object) return false;
  if (OB_OBJECT_BASE* sqlca = ob_get_global_object(s, u"sqlca"); sqlca && form.connection)
    rtdb_set_transaction(s, sqlca, form.connection, form.autocommit);
  if (desktop->open_form(s, kept.value.object, form.sheet)) return true;
  if (kept.value.object) kept.value.object->destroy(true);
  return false;
}

}  // namespace kx

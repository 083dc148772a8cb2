#include "runtime/events/app_info.h"

#include "platform/file/program.h"
#include "platform/message/endpoint.h"
#include "platform/message/queue.h"
#include "runtime/events/window_layer.h"
#include "runtime/typedef/ids/graphicobject.h"
#include "runtime/values/values.h"

namespace kx {

AppInfo* FN_Init(ObThis* s, bool hosted) {
  s->app_info = std::make_shared<AppInfo>();
  s->app_info->hosted = hosted;
  if (!hosted) set_own_program();
  return s->app_info.get();
}

void FN_Uninit(ObThis* s) { s->app_info.reset(); }

void FN_CloseAllWindows(ObThis* s, bool suspend) {
  s->engine.set_halt_flag(true);
  if (!s->app_info) return;
  s->app_info->suspended = suspend;
  s->app_info->ended |= suspend;
  if (s->app_info->windows) s->app_info->windows->close_all();
  MessageQueue::of_thread()->wake();  // a box or dialog may wait while the application has no window of its own
}

void FN_RtTerminate(ObThis* s) { FN_CloseAllWindows(s, /*suspend=*/true); }

bool any_window_open(const ObThis* s) {
  if (!s->app_info || !s->app_info->windows) return false;
  return s->app_info->windows->any_open();
}

uint32_t window_of(OB_OBJECT_BASE* object) {
  if (!object) return 0;
  const uint32_t handle = ob_get_ulong_field(object, ids::graphicobject::__hwnd);
  return Endpoint::exists(handle) ? handle : 0;
}

uint32_t main_window(ObThis* s) {
  if (!s->app_info) return 0;
  const uint32_t window = s->app_info->mainWindow;
  return Endpoint::exists(window) ? window : 0;
}

}  // namespace kx

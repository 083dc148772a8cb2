/*
 * Keeps the application state in a shared pointer on the ObThis; closing sets the engine's halt
 * flag first, so the halt is requested even when that state is absent.
 */
#include "runtime/windows/app_info.h"

namespace kx {

AppInfo* FN_Init(ObThis* s, bool hosted) {
  s->app_info = std::make_shared<AppInfo>();
  s->app_info->hosted = hosted;
  return s->app_info.get();
}

void FN_Uninit(ObThis* s) { s->app_info.reset(); }

void FN_CloseAllWindows(ObThis* s, bool suspend) {
  s->engine.set_halt_flag(true);
  if (!s->app_info) return;
  s->app_info->suspended = suspend;
  if (suspend) s->app_info->active = false;
}

void FN_RtTerminate(ObThis* s, bool suspend) { FN_CloseAllWindows(s, suspend); }

}  // namespace kx

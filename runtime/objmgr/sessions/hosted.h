// Applications that run beside a host's own work: helpers on threads of their own, plug-ins on the host's thread.
#pragma once
#include <memory>

#include "runtime/objmgr/sessions/run.h"

namespace kx {

// ---- Helper applications

// The open event runs on the new thread, which then serves the application's posts and timers. Null when the runtime
// can't be made. From now on the host only adds requests to it. One of that name that has a window is brought to the
// top instead.
ObThis* FN_RunHelperApp(const RuntimeOptions&, std::u16string_view command_line = {});
// Each does what is in its queue and destroys its runtime. Ten at a time are known; further ones are the host's to end,
// with ob_deactivate_session.
void FN_TerminateHelperApps();
// A native for scripts that try this out: it starts the helper "beep" of the library "beep.kxl", if there is one.
int32_t rt_debug_export(ObThis*, uint32_t);

// ---- Plug-ins. Their scripts can't reach files, the registry, mail or other libraries.

struct PluginOptions {
  RuntimeOptions runtime;
  std::u16string_view command_line = {};
  std::u16string_view object_class = {};  // of an object to be made after the open event
  // That object is a window, to be opened in the host's window and to fill so many pixels of it.
  bool create_window = false;
  uint32_t parent = 0;
  int32_t width = 0;
  int32_t height = 0;
  std::function<void(ObThis*)> prepare = {};  // called before the open event
};

// Stays where it is from start to stop.
struct Plugin {
  ObThis* runtime = nullptr;
  OBDATA object;  // a holder
  uint32_t window = 0;
};

enum PluginStatus : int32_t {
  plugin_started = 0,
  plugin_no_runtime = -2,
  plugin_no_window = -3,
  plugin_no_object = -4
};

// The host's message loop runs what the application posts. A plug-in that has a runtime must be stopped.
PluginStatus FN_PluginStart(const PluginOptions&, Plugin&);
// Without an application object any more, the runtime is left to the host.
void FN_PluginStop(Plugin&);
// Lends the thread to the plug-in until WM_USER is posted to the thread, or the request to quit.
void FN_PluginPollLoop(ObThis*);

}  // namespace kx

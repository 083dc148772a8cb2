// Applications that run beside a host's own work: helpers on threads of their own, plug-ins on the host's thread.
#pragma once
#include <memory>

#include "runtime/objmgr/sessions/run.h"

namespace kx {

// ---- Helper applications

// Starts an application on a new thread, which runs the application's open event and then serves its posts and timers.
// The host may only add requests to the runtime that this answers; null when no runtime could be made. If an
// application of that name runs already and has a window, that window is brought to the top instead.
ObThis* FN_RunHelperApp(const RuntimeOptions&, std::u16string_view command_line = {});
// Ends the helpers: each one does what is in its queue and destroys its runtime. Only ten helpers at a time are listed
// for this. The host has to end further ones with ob_deactivate_session.
void FN_TerminateHelperApps();
// A native for scripts that try out helpers: it starts the helper "beep" of the library "beep.kxl", if there is one.
int32_t rt_debug_export(ObThis*, uint32_t);

// ---- Plug-ins. Their scripts can't reach files, the registry, mail or other libraries.

struct PluginOptions {
  RuntimeOptions runtime;
  std::u16string_view command_line = {};
  std::u16string_view object_class = {};  // of an object to be made after the open event
  // Whether that object is a window. It is opened in the host's window with the handle `parent`, and is `width` pixels
  // wide and `height` pixels high.
  bool create_window = false;
  uint32_t parent = 0;
  int32_t width = 0;
  int32_t height = 0;
  std::function<void(ObThis*)> prepare = {};  // called before the open event
};

// A plug-in that runs. This struct must stay at its address from start to stop, since the plug-in's object knows the
// address of `object`, which holds it.
struct Plugin {
  ObThis* runtime = nullptr;
  OBDATA object;        // holds the object of PluginOptions::object_class
  uint32_t window = 0;  // that object's handle, if it is a window
};

enum PluginStatus : int32_t {
  plugin_started = 0,
  plugin_no_runtime = -2,
  plugin_no_window = -3,
  plugin_no_object = -4
};

// The host's message loop runs what the application posts. A plug-in that has a runtime must be stopped, also after a
// failure.
PluginStatus FN_PluginStart(const PluginOptions&, Plugin&);
// Ends the plug-in and its runtime. If the application object has ended before, the runtime stays, and the host has to
// destroy it.
void FN_PluginStop(Plugin&);
// Lends the thread to the plug-in until WM_USER is posted to the thread, or the thread is asked to quit.
void FN_PluginPollLoop(ObThis*);

}  // namespace kx

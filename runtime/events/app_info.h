// The record of one application's run that windows, events and built-in functions share.
#pragma once
#include <atomic>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "runtime/h/session.h"

namespace kx {

class WindowLayer;  // window_layer.h

struct AppInfo {
  int32_t firstShowCommand = -1;  // how the host wants the first window shown; -1: as it likes
  int32_t loopDepth = 0;          // message loops running inside each other
  int32_t responseCount = 0;      // response windows open
  bool restart = false;           // the run loop starts the application again
  bool active = false;            // the application runs
  bool suspended = false;         // no event runs
  bool hosted = false;            // somebody else's program

  std::shared_ptr<WindowLayer> windows;  // from the first one on
  int32_t listeners = 0;       // sockets and buses through which work can arrive while nobody is at the screen
  uint32_t currentWindow = 0;  // in whose context the running event executes
  std::atomic<uint32_t> mainWindow = 0;  // last opened or activated; hosts ask from other threads
  uint32_t helperWindow = 0;             // the host's, for messages that the runtime doesn't handle

  bool idleTimerOn = false;
  uint32_t idleTimerId = 0;
  uint32_t idleSeconds = 0;
  uint32_t idleClock = 0;   // ticks at the last keyboard or mouse input
  uint32_t startTicks = 0;  // at the application's start

  uint32_t runFlags = 0;
  std::u16string commandLine;
  std::vector<std::u16string> libraryList;  // searched for resources while the application runs
  OBDATA applicationObject, messageObject;  // holders
  OB_CLASS_HNDL applicationClass = class_handle(0, no_class);
  std::optional<OB_CLASS_HNDL> hostClass;  // the host's own application, while another one runs in its runtime
  OBDATA hostObject;
  uint32_t ddeTimeout = 20000;  // milliseconds
};

AppInfo* FN_Init(ObThis*, bool hosted);
void FN_Uninit(ObThis*);

// The application is ending: its windows go without events, and no event runs any more, unless it is to go on.
void FN_CloseAllWindows(ObThis*, bool suspend);

// To a script window: the focus goes to the window or control in wparam.
constexpr uint32_t set_focus_message = 0x800;

// Handles; 0 when there is no such window now.
uint32_t window_of(OB_OBJECT_BASE* graphic_object);
uint32_t main_window(ObThis*);
bool any_window_open(const ObThis*);

}  // namespace kx

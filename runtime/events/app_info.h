// AppInfo: what windows, events and built-in functions know together of one application's run. Windows are named by
// their handles (platform/message/endpoint.h), 0 for none.
#pragma once
#include <atomic>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "runtime/model/session.h"

namespace kx {

class WindowLayer;  // window_layer.h

struct AppInfo {
  int32_t firstShowCommand = -1;  // how the host wants the first window shown; -1: the host hasn't said
  int32_t loopDepth = 0;          // message loops running inside each other
  int32_t responseCount = 0;      // response windows open
  bool restart = false;           // the run loop starts the application again
  bool suspended = false;         // no event runs
  bool ended = false;             // by a halt, an error or the host; the last scripts may still run
  bool hosted = false;            // within somebody else's program

  std::shared_ptr<WindowLayer> windows;  // null until the application opens its first window
  int32_t listeners = 0;       // sockets and buses through which work can arrive while nobody is at the screen
  uint32_t currentWindow = 0;  // the window around the object whose event runs
  std::atomic<uint32_t> mainWindow = 0;  // opened or activated last; hosts ask for it from other threads
  uint32_t helperWindow = 0;             // a window of the host, for messages that the runtime doesn't handle

  bool idleTimerOn = false;
  uint32_t idleTimerId = 0;
  uint32_t idleSeconds = 0;  // after so many seconds without input, the event `idle` runs
  uint32_t idleClock = 0;    // when the last keyboard or mouse input came, in milliseconds as tick_count() counts them
  uint16_t lastPointer = 0;  // that a script has set, a value of the enumeration `pointer`
  uint32_t startTicks = 0;   // when the application started, as tick_count() counts

  uint32_t runFlags = 0;  // as the host gives them, see ApplicationRun
  std::u16string commandLine;
  std::vector<std::u16string> libraryList;  // searched for resources while the application runs
  OBDATA applicationObject, messageObject;  // hold the application's object, and that of the global variable `message`
  OB_CLASS_HNDL applicationClass = class_handle(0, no_class);
  // The host's own application, while a run that the host has started takes its place: its class, and its object, which
  // is kept.
  std::optional<OB_CLASS_HNDL> hostClass;
  OBDATA hostObject;
  pthread_t hostThread = 0;     // the session's owner before that run
  uint32_t ddeTimeout = 20000;  // milliseconds
};

AppInfo* FN_Init(ObThis*, bool hosted);
void FN_Uninit(ObThis*);

// As FN_RtTerminate(), but without `suspend` the application's events can still run.
void FN_CloseAllWindows(ObThis*, bool suspend);

// A message to a window of the application: the focus goes to the window or control whose handle is in wparam.
constexpr uint32_t set_focus_message = 0x800;

// The window of an object that is shown, and the main window of the application; 0 when there is no such window now.
uint32_t window_of(OB_OBJECT_BASE* graphic_object);
uint32_t main_window(ObThis*);
bool any_window_open(const ObThis*);

}  // namespace kx

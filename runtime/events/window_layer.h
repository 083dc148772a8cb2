// WindowLayer: all that the runtime asks of an application's windows. The feature `windows` makes one at the first
// `open`, and AppInfo keeps it. Until then, the runtime treats the application as one without windows.
#pragma once
#include <optional>
#include <vector>

#include "platform/message/message.h"
#include "runtime/events/system_events.h"
#include "runtime/model/session.h"

namespace kx {

class WindowLayer {
 public:
  virtual ~WindowLayer() = default;
  virtual bool any_open() const = 0;
  virtual bool has_user() const = 0;  // whether somebody is at the screen and can use the windows
  virtual void close_all() = 0;       // without asking and without events: the run is ending
  virtual bool agree_to_end() = 0;    // the process is to end: asks the windows, of which each may refuse
  virtual void end_all() = 0;         // they have agreed
  // A script has set the field: the window shows the change.
  virtual void field_assigned(OB_OBJECT_BASE*, uint32_t field) = 0;
  virtual bool translate(const Message&) = 0;  // a key or mouse message; true: a shortcut or control has taken it
  // The handle of the window in which the object lies, or which it is.
  virtual uint32_t window_around(OB_OBJECT_BASE*) = 0;
  virtual uint32_t handle_of(OB_OBJECT_BASE*) = 0;
  // For events whose arguments only a window or control knows.
  virtual std::optional<std::vector<OBDATA>> event_arguments(OB_OBJECT_BASE*, SystemEvent, const Message&) = 0;
  virtual std::vector<OB_OBJECT_BASE*> children_of(OB_OBJECT_BASE*) = 0;  // such as the pages of a tab

  struct Shown {
    uint32_t handle;
    uint16_t system_class;   // the built-in class from which the object's class descends
    OB_OBJECT_BASE* object;  // null once it is destroyed
  };
  virtual std::vector<Shown> shown() = 0;  // every window, each followed by its controls
};

}  // namespace kx

// WindowLayer: all that the runtime asks of an application's windows. The feature `windows` makes one at the first
// `open`, and AppInfo keeps it. Until then, whoever would ask does as for an application without windows.
#pragma once
#include <optional>
#include <vector>

#include "platform/message/message.h"
#include "runtime/events/system_events.h"
#include "runtime/h/session.h"

namespace kx {

class WindowLayer {
 public:
  virtual ~WindowLayer() = default;
  virtual bool any_open() const = 0;
  virtual bool has_user() const = 0;  // whether somebody is at the screen, who can work them
  virtual void close_all() = 0;       // without asking and without events: the run is ending
  virtual void field_assigned(OB_OBJECT_BASE*, uint32_t field) = 0;  // by a script: shows what has changed
  virtual bool translate(const Message&) = 0;  // of a key or the mouse; true: a shortcut or control has taken it
  virtual uint32_t window_around(OB_OBJECT_BASE*) = 0;  // the handle of the window that has the object, or is it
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

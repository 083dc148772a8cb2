// All that the runtime asks of an application's windows. AppInfo has one from the first `open` on; without it the
// answers are those of an application without windows.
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
  virtual bool has_user() const = 0;  // somebody can work them
  virtual void close_all() = 0;       // without asking and without events: the run is ending
  virtual void field_assigned(OB_OBJECT_BASE*, uint32_t field) = 0;
  virtual bool translate(const Message&) = 0;           // input in the pump; true: a shortcut has taken it
  virtual uint32_t window_around(OB_OBJECT_BASE*) = 0;  // current while the object's event runs
  virtual uint32_t handle_of(OB_OBJECT_BASE*) = 0;
  // For events whose arguments only a window or control knows.
  virtual std::optional<std::vector<OBDATA>> event_arguments(OB_OBJECT_BASE*, SystemEvent, const Message&) = 0;
  virtual std::vector<OB_OBJECT_BASE*> children_of(OB_OBJECT_BASE*) = 0;  // those that are shown: a tab's pages

  struct Shown {
    uint32_t handle;
    uint16_t system_class;
    OB_OBJECT_BASE* object;  // null once it is destroyed
  };
  virtual std::vector<Shown> shown() = 0;  // every window, each followed by its controls
};

}  // namespace kx

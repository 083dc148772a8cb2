// What follows a finger as soon as that touches the screen, such as a slider. Elsewhere a finger may also want to
// scroll or to hold, so its press waits until it is known.
#pragma once
#include "platform/toolkit/widget.h"

namespace kx::ui {

class FollowsFinger {
 public:
  virtual ~FollowsFinger() = default;
  virtual bool follows_finger(Point /*in_client*/) const { return true; }
  // What a finger scrolls there if that isn't the widget itself, such as one of two panes.
  virtual Ref<Widget> scrolled_at(Point /*in_client*/, Axis) const { return nullptr; }
};

}  // namespace kx::ui

// What follows a finger as soon as that touches the screen, such as a slider. Elsewhere a finger may also want to scroll
// or to hold, so its press waits until it is known.
#pragma once
#include "platform/toolkit/input.h"

namespace kx::ui {

class FollowsFinger {
 public:
  virtual ~FollowsFinger() = default;
  virtual bool follows_finger(Point /*in_client*/) const { return true; }
};

}  // namespace kx::ui

// The class commandbutton, for those that are based on it.
#pragma once
#include "features/windows/control.h"
#include "platform/toolkit/controls/button.h"

namespace kx {

// The record of a push button, which shows whether Enter would press it.
class ButtonRecord : public CtlData {
 public:
  bool show_default(bool on) override {
    as<ui::PushButton>().set_default(on);
    return true;
  }
};

extern const ControlClass command_button;

}  // namespace kx

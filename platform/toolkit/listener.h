// For controls that others use as parts of themselves: such an owner can set a listener, which is told in place of the
// parent what a person has done.
#pragma once
#include <functional>

#include "platform/toolkit/widget.h"

namespace kx::ui {

template <class Code>
void tell_owner(Widget& widget, const std::function<void(Code)>& listener, Code code) {
  if (widget.ended()) return;
  const Ref<Widget> keep = widget.ref();
  const std::function<void(Code)> hears = listener;  // a copy, since it may replace itself or end the widget
  if (hears) hears(code);
  else widget.command(code);
}

}  // namespace kx::ui

// Dragging data from control to control with the mouse, within this program and to and from other programs.
#pragma once
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "platform/display/display.h"
#include "platform/toolkit/widget.h"

namespace kx::ui {

using display::Drop;

// The data that is dragged.
struct Cargo {
  std::vector<std::string> types;  // the forms in which its data can be had, such as "text/uri-list"
  // Answers the data in one of the forms; only after the drop.
  std::function<std::optional<std::string>(const std::string& type)> read;
  // What gets the messages of the control from which the cargo comes (`Filter` in widget.h); null: the cargo comes from
  // another program.
  Ref<Filter> source;
  bool has(std::string_view type) const { return std::ranges::count(types, type); }
};

// A control on which things can be dropped has a filter that is also a DropTarget. Of several controls around the
// pointer, the innermost one that wants the cargo gets it. `by_keys` is what the person asks for with Ctrl and Shift:
// `move` without these keys, or if Wayland doesn't tell which keys are held.
class DropTarget {
 public:
  virtual bool wants(const Cargo&) const = 0;
  // Answers what a drop here would do. `first`: the cargo has just come to this control.
  virtual Drop dragged_over(const Cargo&, Drop by_keys, bool first) = 0;
  virtual void dragged_away(const Cargo&) = 0;
  // Called only if dragged_over has agreed to a drop. The program that offers the cargo waits until it is told what has
  // become of the cargo. So call `taken` before any script runs. If `taken` isn't called, the control hasn't taken the
  // cargo.
  virtual void dropped(const Cargo&, Drop by_keys, const std::function<void(Drop)>& taken) = 0;

 protected:
  ~DropTarget() = default;
};

// Lets a person drag something away from a widget, and returns when the mouse button is up. The clips are forms of the
// same data, the best form first. Answers what has become of the data; nothing when the person has cancelled. `copy`
// may also mean that nobody has taken the data. The cursor, if it isn't empty, is shown at places where the data can be
// dropped.
std::optional<Drop> drag_away(Widget& source, std::vector<display::Clip>, const Cursor&);

}  // namespace kx::ui

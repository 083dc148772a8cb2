// What a person drags from control to control: within this program, and to and from others.
#pragma once
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "platform/display/display.h"
#include "platform/toolkit/widget.h"

namespace kx::ui {

using display::Drop;

// What is dragged.
struct Cargo {
  std::vector<std::string> types;  // the forms in which its data can be had, such as "text/uri-list"
  std::function<std::optional<std::string>(const std::string& type)> read;  // works once the cargo has been dropped
  Ref<Filter> source;  // of the control from which it was dragged; null: it comes from another program
  bool has(std::string_view type) const { return std::ranges::count(types, type); }
};

// The filter of a control that takes what is dropped on it is a DropTarget as well. Of several controls around the
// pointer, the innermost one that wants the cargo gets it. `by_keys` is what the person asks for with Ctrl and Shift:
// `move` without them, or where Wayland doesn't tell of them.
class DropTarget {
 public:
  virtual bool wants(const Cargo&) const = 0;
  // Answers what a drop here would do. `first`: the cargo has just come to this control.
  virtual Drop dragged_over(const Cargo&, Drop by_keys, bool first) = 0;
  virtual void dragged_away(const Cargo&) = 0;
  // Comes only where dragged_over has agreed. The program that offers the cargo waits until it hears what has become of
  // it, so call `taken` before any script runs. Without that call, nothing was taken.
  virtual void dropped(const Cargo&, Drop by_keys, const std::function<void(Drop)>& taken) = 0;

 protected:
  ~DropTarget() = default;
};

// Lets a person drag something away from a widget, and returns when the mouse button is up. The clips are forms of the
// same data, the best first. Answers what has become of it; nothing when the person has cancelled. The cursor, if any,
// is shown where the data can be dropped.
std::optional<Drop> drag_away(Widget& source, std::vector<display::Clip>, const Cursor&);

}  // namespace kx::ui

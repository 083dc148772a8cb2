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

struct Cargo {
  std::vector<std::string> types;                                           // of its data, such as "text/uri-list"
  std::function<std::optional<std::string>(const std::string& type)> read;  // once it has been dropped
  Ref<Filter> source;  // the control that it comes from; null: it is another program's
  bool has(std::string_view type) const { return std::ranges::count(types, type); }
};

// A control takes things by being one of these beside a filter; of several around the pointer the innermost that wants
// any. `by_keys` is what the person asks for with Ctrl and Shift, which Wayland doesn't always tell: `move` without.
class DropTarget {
 public:
  virtual bool wants(const Cargo&) const = 0;
  virtual Drop dragged_over(const Cargo&, Drop by_keys, bool first) = 0;  // what would become of it here now
  virtual void dragged_away(const Cargo&) = 0;
  // Where it was welcome. The other program waits until it hears what has become of it: `taken` comes before any
  // script; if it never does, nothing was taken.
  virtual void dropped(const Cargo&, Drop by_keys, const std::function<void(Drop)>& taken) = 0;

 protected:
  ~DropTarget() = default;
};

// Lets a person drag these forms away from a widget, the best first, until the button is up. Answers what has become of
// them; nothing when the person has thought better of it. The cursor, if any, is shown where they can be dropped.
std::optional<Drop> drag_away(Widget& source, std::vector<display::Clip>, const Cursor&);

}  // namespace kx::ui

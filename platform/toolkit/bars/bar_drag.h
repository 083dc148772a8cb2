// A toolbar that a person is dragging. An outline follows the pointer, in the shape that the bar would have if it were
// dropped there.
#pragma once
#include "platform/toolkit/bars/tool_set.h"
#include "platform/toolkit/desktop.h"

namespace kx::ui {

// A BarDrag lasts from the press on a group of tools until the mouse button is let go. Points are on the screen.
class BarDrag {
 public:
  // `give_up` is called for Escape, and ends the drag.
  BarDrag(Ref<ToolSet>, Ref<ToolGroup>, Point, std::function<void()> give_up);
  ~BarDrag();

  const ToolGroup& group() const { return *group_; }
  void move(Point);
  void drop(Point);

 private:
  std::optional<Alignment> zone_at(Point) const;
  Size shape(Alignment) const;
  void dock(Alignment);

  const Ref<ToolSet> set_;
  const Ref<ToolGroup> group_;
  Ref<Desktop::Watcher> escape_;
  Alignment target_;  // where the bar would go now
  // The members below count from the corner of the frame's client area.
  Rect outline_;
  Point first_;  // where the pointer was at first
  Point last_;   // where the pointer is now
  bool moved_ = false;
};

}  // namespace kx::ui

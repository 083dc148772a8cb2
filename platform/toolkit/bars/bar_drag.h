// A toolbar on its way. An outline follows the pointer, in the shape that the bar would have there.
#pragma once
#include "platform/toolkit/bars/tool_set.h"
#include "platform/toolkit/desktop.h"

namespace kx::ui {

class BarDrag {
 public:
  // Points are on the screen. `give_up` is called for Escape.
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
  Alignment target_;
  Rect outline_;  // these three in the frame
  Point first_;
  Point last_;
  bool moved_ = false;
};

}  // namespace kx::ui

// A floating toolbar: one group of tools in a small window within the frame. Its buttons wrap to the width that the bar
// is given. Then the bar shrinks to fit the buttons.
#pragma once
#include "platform/toolkit/bars/tool_bar.h"

namespace kx::ui {

class FloatingBar final : public ToolBar {
 public:
  FloatingBar(Ref<ToolSet> set, const Ref<BarPlace>& place)
      : ToolBar(std::move(set), Alignment::floating), place_(place) {}

  static Size size_for(const ToolGroup&, const ToolMetrics&, int32_t width);  // what its buttons need at that width
  bool lay_out(ToolGroup&);  // true: the bar has another place or size now
  Cursor cursor_at(Point) const override;

 private:
  enum class Part : uint8_t { inside, caption, close, left_edge, right_edge };  // what can be pointed at

  std::vector<Ref<ToolGroup>> groups() const override;
  void paint(Canvas&) override;
  void on_mouse(const Mouse&) override;
  void go_on_holding(const ToolGroup&, const Mouse&);  // moves the edge that is held, or closes the bar
  Part part_at(Point) const;
  Rect caption() const;
  Rect close_box() const { return as_seen(caption().cut_right(18)); }

  std::weak_ptr<BarPlace> place_;  // where the bar lies in the frame, its title, and the group that it shows
  Part hot_part_ = Part::inside;   // under the pointer
  Part held_ = Part::inside;       // the edge or close box that a person holds; `inside`: none
  // Both as they were when the person began to hold that part.
  Rect held_bounds_;
  int32_t held_x_ = 0;  // the pointer's x on the screen
};

}  // namespace kx::ui

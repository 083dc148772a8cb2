// The widget for the groups of tools at one edge of a frame, or for a single group that floats. It paints them and
// takes the mouse for them.
#pragma once
#include <utility>

#include "platform/toolkit/bars/tool_set.h"

namespace kx::ui {

class BarDrag;

// The bar keeps no list of its groups: ToolSet knows where each group lies.
class ToolBar : public Widget {
 public:
  ToolBar(Ref<ToolSet>, Alignment);
  ~ToolBar() override;

  Alignment alignment() const { return alignment_; }
  void laid_out();  // called when the set has placed the bar and its groups: shows them
  // Layouts count from the left. In a frame that reads from the right, this turns a place of the layout into the one on
  // the screen, and back.
  Rect as_seen(Rect) const;

  Aim aim_at(Point) const override;
  std::u16string tip_at(Point) const override;
  void describe(Accessible&) const override;
  void on_invoke(uint16_t part) override;

 protected:
  // The groups that the bar shows, in their order.
  virtual std::vector<Ref<ToolGroup>> groups() const { return set_->shown_at(alignment_); }
  void paint(Canvas&) override;
  void paint_items(Canvas&, const ToolGroup&) const;
  void paint_line_between(Canvas&, Rect previous, Rect next) const;
  void on_mouse(const Mouse&) override;
  void on_timer(uint32_t) override;
  void on_end() override;
  int32_t on_other(const Message&) override;  // in context_menu.cpp
  void begin_drag(const Ref<ToolGroup>&, Point);

  const Ref<ToolSet> set_;

 private:
  // What lies under a point: nothing, a group, or one of its items.
  struct Spot {
    Ref<ToolGroup> group;
    Ref<ToolItem> item;
    bool on_drop_part = false;  // where a press opens the item's drop-down
  };
  Spot spot_at(Point) const;
  Spot spot_of(const Mouse&) const;  // the item that the mouse has pressed, if it is still there
  bool means_pressed(const Mouse&) const;
  std::vector<Spot> spots() const;  // of all items that can be seen
  Ref<ToolGroup> nearest_group(Point) const;
  void hover(const Ref<ToolItem>&);
  void press(const Mouse&);
  void press_item(const Spot&);
  void show_pressed(bool down);
  void release(const Mouse&);
  void cancel();
  void click(const Spot&);
  void drop_down(const Spot&);

  const Alignment alignment_;
  Ref<ToolItem> hot_;       // the item under the mouse
  bool tip_shown_ = false;  // the tip of that item is shown, and the help line explains the item
  Spot pressed_;
  bool refused_ = false;           // the pressed item is disabled, so the press does nothing
  bool drop_part_down_ = false;    // the arrow of the pressed item looks pressed
  std::unique_ptr<BarDrag> drag_;  // while a group is moved
};

}  // namespace kx::ui

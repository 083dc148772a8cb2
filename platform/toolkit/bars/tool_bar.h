// The widget for the groups of tools at one edge of a frame. It paints all of them and takes the mouse for them.
#pragma once
#include <utility>

#include "platform/toolkit/bars/tool_set.h"

namespace kx::ui {

class BarDrag;

// The tool set says at each layout which groups the bar has, so the bar itself keeps no list of them.
class ToolBar : public Widget {
 public:
  ToolBar(Ref<ToolSet>, Alignment);
  ~ToolBar() override;

  Alignment alignment() const { return alignment_; }
  void laid_out();  // the set has placed the bar and its groups: shows them
  // Layouts count from the left. In a frame that reads from the right, this mirrors them, both ways.
  Rect as_seen(Rect) const;

  std::u16string tip_at(Point) const override;
  void describe(Accessible&) const override;
  void on_invoke(uint16_t part) override;

 protected:
  virtual std::vector<Ref<ToolGroup>> groups() const { return set_->shown_at(alignment_); }
  void paint(Canvas&) override;
  void paint_items(Canvas&, const ToolGroup&) const;
  void paint_line_between(Canvas&, Rect previous, Rect next) const;
  void on_mouse(const Mouse&) override;
  void on_timer(uint32_t) override;
  void on_end() override;
  int32_t on_other(const Message&) override;
  void begin_drag(const Ref<ToolGroup>&, Point);

  const Ref<ToolSet> set_;

 private:
  // What lies under a point: nothing, a group, or one of its items.
  struct Spot {
    Ref<ToolGroup> group;
    Ref<ToolItem> item;
    bool on_drop_part = false;
    bool operator==(const Spot&) const = default;
  };
  Spot spot_at(Point) const;
  std::vector<Spot> spots() const;
  Ref<ToolGroup> nearest_group(Point) const;
  void hover(const Ref<ToolItem>&);
  void press(const Mouse&);
  void press_item(const Spot&);
  void show_pressed(bool);
  void release(Point);
  void cancel();
  void click(const Spot&);
  void drop_down(const Spot&);

  const Alignment alignment_;
  Ref<ToolItem> hot_;  // under the mouse
  bool tip_shown_ = false;
  Spot pressed_;
  bool refused_ = false;           // the pressed item is disabled: it takes the press, and does nothing
  bool drop_part_down_ = false;    // of the pressed item
  std::unique_ptr<BarDrag> drag_;  // while a group is moved
};

}  // namespace kx::ui

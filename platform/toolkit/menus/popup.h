// An open menu. It is a window of its own with a row for each item, and has several columns if the screen is too low.
#pragma once
#include "platform/toolkit/menus/tracker.h"

namespace kx::ui {

class MenuPopup final : public MenuWidget<Widget> {
 public:
  static constexpr int32_t margin = 3;  // pixels around all rows

  // The anchor is the place on the screen beside which the menu opens, such as the item that it belongs to.
  void open(Widget& owner, Ref<MenuItem>, Rect anchor, look::Direction side);
  void refresh() override;
  bool is_bar() const override { return false; }
  void describe(Accessible&) const override;
  void on_invoke(uint16_t part) override;

 private:
  void paint(Canvas&) override;
  void paint_row(Canvas&, const Row&) const;
  Size lay_out();  // answers the size of the whole popup

  Rect anchor_;
  look::Direction side_ = look::Direction::down;
};

}  // namespace kx::ui

// A titled line around controls that belong together. The controls are siblings of the box, not its children.
#pragma once
#include "platform/toolkit/widget.h"

namespace kx::ui {

class GroupBox : public Widget {
 public:
  GroupBox() { surrounds = true; }
  void set_line_style(Border);  // lowered, raised, or else plain
  void describe(Accessible&) const override;

 protected:
  void paint(Canvas&) override;
  void on_enable(bool) override { invalidate(); }

 private:
  Border line_style_ = Border::lowered;
};

}  // namespace kx::ui

// A line, oval or rectangle behind the controls of a window.
#pragma once
#include "platform/toolkit/widget.h"

namespace kx::ui {

class Shape : public Widget {
 public:
  enum Kind : uint8_t { line, oval, rectangle };
  explicit Shape(Kind kind) : kind_(kind) {
    backdrop = true;
    opaque = false;
  }

  // The ends of a line, or two opposite corners of another shape, in the parent's client area. set_ends() also sets the
  // widget's bounds.
  Point from() const { return bounds().origin() + from_; }
  Point to() const { return bounds().origin() + to_; }
  void set_ends(Point from, Point to);
  void set_look(const draw::Pen&, const draw::Fill&, Size corners);

 protected:
  void paint(Canvas&) override;

 private:
  const Kind kind_;
  // Both points count from the shape's own corner, so that they move with the shape when the window scrolls.
  Point from_;
  Point to_;
  draw::Pen pen_;
  draw::Fill fill_;
  Size corners_;
};

}  // namespace kx::ui

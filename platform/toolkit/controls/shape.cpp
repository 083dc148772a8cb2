#include "platform/toolkit/controls/shape.h"

#include <cstdlib>

namespace kx::ui {

// All that is painted must lie within the bounds. So the bounds of a line need room for half its thickness on each
// side.
void Shape::set_ends(Point from, Point to) {
  Rect area{std::min(from.x, to.x), std::min(from.y, to.y), std::abs(to.x - from.x), std::abs(to.y - from.y)};
  if (kind_ == line) area = area.inset(-(pen_.width / 2 + 2));  // and two pixels to spare
  const Point corner = area.origin();
  if (area == bounds() && from_ == from - corner && to_ == to - corner) return;
  from_ = from - corner;
  to_ = to - corner;
  set_bounds(area);
  invalidate();
}

// A thicker line needs larger bounds.
void Shape::set_look(const draw::Pen& pen, const draw::Fill& fill, Size corners) {
  pen_ = pen;
  fill_ = fill;
  corners_ = corners;
  set_ends(from(), to());
  invalidate();
}

void Shape::paint(Canvas& canvas) {
  switch (kind_) {
    case line: return canvas.line(from_, to_, pen_);
    case oval: return canvas.ellipse(client(), pen_, fill_);
    case rectangle: return canvas.rectangle(client(), pen_, fill_, corners_);
  }
}

}  // namespace kx::ui

// The classes line, oval, rectangle and roundrectangle.
#include "features/windows/control.h"
#include "platform/toolkit/controls/shape.h"
#include "runtime/typedef/ids/line.h"
#include "runtime/typedef/ids/roundrectangle.h"
#include "runtime/typedef/ids/types.h"

namespace kx {
namespace {

namespace f = ids::roundrectangle;  // the others have the first of its fields
using ui::Point, ui::Rect, ui::Shape;

// In the bounds that scripts see, a line has its end point where the other shapes have their size.
class ShapeRecord final : public CtlData {
 public:
  Rect bounds() const override {
    const Point from = as<Shape>().from();
    const Point to = as<Shape>().to();
    if (is_line()) return {from.x, from.y, to.x, to.y};
    return {from.x, from.y, to.x - from.x, to.y - from.y};
  }
  void set_bounds(Rect r) override {
    const Point from = r.origin();
    const Point second{r.width, r.height};
    as<Shape>().set_ends(from, is_line() ? second : from + second);
  }
  // Its widget's moves aren't the script's: the fields keep what was assigned, also when the window scrolls.
  int32_t procedure(const Message& message) override { return widget->behave(message); }

 private:
  bool is_line() const { return classId == ids::type::line; }
};

template <Shape::Kind kind>
Ref<CtlData> make_shape() {
  const auto record = std::make_shared<ShapeRecord>();
  record->widget = std::make_shared<Shape>(kind);
  return record;
}

// An assignment counts only for its own field: the window may have scrolled, and then the others are out of date.
void set_place(CtlData& c, const Field& row) {
  const uint16_t x = row.ids[0];
  const uint16_t y = row.ids[1];
  const uint16_t width = row.ids[2];
  const uint16_t height = row.ids[3];
  const auto changes = [&](uint16_t field) { return !c.assigned || c.assigned == field; };
  Rect r = c.bounds();
  if (changes(x)) r.x = pixels_x(c.number(x));
  if (changes(y)) r.y = pixels_y(c.number(y));
  if (changes(width) || changes(height)) {
    r.width = pixels_x(c.number(width));
    r.height = pixels_y(c.number(height));
  }
  c.set_bounds(r);
}

// Only the thinnest pen has a style.
draw::Pen pen_of(const CtlData& c) {
  constexpr int32_t no_line = 5;
  const int32_t width = std::max(1, pixels_y(c.number(f::linethickness)));
  const int32_t style = width > 1 ? 0 : c.number(f::linestyle);
  return {c.color(f::linecolor), style == no_line ? 0 : width, draw::Dashes(style)};
}

// A pattern has the colour of the outline.
draw::Fill fill_of(const CtlData& c) {
  const auto hatch = draw::Hatch(c.number(f::fillpattern));
  const ui::Color lines = c.color(f::linecolor);
  const bool has_pattern = hatch != draw::Hatch::none;
  if (has_pattern && !lines.alpha) return draw::Fill();  // which can't be seen then
  return draw::Fill(c.color(f::fillcolor), hatch, lines);
}

void set_look(CtlData& c, const Field&) {
  ui::Size corners;
  if (c.classId == ids::type::roundrectangle)
    corners = {pixels_x(c.number(f::cornerwidth)), pixels_y(c.number(f::cornerheight))};
  c.as<Shape>().set_look(pen_of(c), c.classId == ids::type::line ? draw::Fill() : fill_of(c), corners);
}

constexpr Field line_fields[] = {
    {set_look, {f::linecolor, f::linestyle, f::linethickness}},
    {set_place, {ids::line::beginx, ids::line::beginy, ids::line::endx, ids::line::endy}},
    {FN_FieldSetVisible, {f::visible}},
};

constexpr Field shape_fields[] = {
    {set_look, {f::linecolor, f::linestyle, f::linethickness, f::fillcolor, f::fillpattern}},
    {set_place, {f::x, f::y, f::width, f::height}},
    {FN_FieldSetVisible, {f::visible}},
};

constexpr Field corner_fields[] = {{set_look, {f::cornerheight, f::cornerwidth}, Field::when_assigned}};

}  // namespace

extern const ControlClass line_shape{
    .make = make_shape<Shape::line>, .fields = line_fields, .position = ids::line::beginx, .drawn = true};
extern const ControlClass rectangle_shape{
    .make = make_shape<Shape::rectangle>, .fields = shape_fields, .position = f::x, .drawn = true};
extern const ControlClass oval_shape{.make = make_shape<Shape::oval>, .base = &rectangle_shape};
extern const ControlClass round_rectangle_shape{.base = &rectangle_shape, .fields = corner_fields};

}  // namespace kx

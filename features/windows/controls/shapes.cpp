// The classes line, oval, rectangle and roundrectangle.
#include "features/windows/control.h"
#include "platform/toolkit/controls/shape.h"
#include "runtime/typedef/ids/line.h"
#include "runtime/typedef/ids/roundrectangle.h"
#include "runtime/typedef/ids/types.h"

namespace kx {
namespace {

namespace f = ids::roundrectangle;  // the fields; the other classes have the first of these fields, too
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
    const Point end_or_size{r.width, r.height};
    as<Shape>().set_ends(from, is_line() ? end_or_size : from + end_or_size);
  }
  // The records of other controls store the widget's new place in the fields when the widget has moved. The fields of a
  // shape keep what a script has assigned, also when the window scrolls.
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

// When a script has assigned one of the four fields, only that one is used: the window may have scrolled since the
// others were set.
void set_place(CtlData& control, const Field& row) {
  const uint16_t x = row.ids[0];
  const uint16_t y = row.ids[1];
  const uint16_t width = row.ids[2];
  const uint16_t height = row.ids[3];
  const auto changes = [&](uint16_t field) { return !control.assigned || control.assigned == field; };
  Rect r = control.bounds();
  if (changes(x)) r.x = pixels_x(control.number(x));
  if (changes(y)) r.y = pixels_y(control.number(y));
  if (changes(width)) r.width = pixels_x(control.number(width));
  if (changes(height)) r.height = pixels_y(control.number(height));
  control.set_bounds(r);
}

// Only a line of one pixel can be dashed. The last style draws no line.
draw::Pen pen_of(const CtlData& control) {
  constexpr int32_t no_line = 5;
  const int32_t width = std::max(1, pixels_y(control.number(f::linethickness)));
  constexpr int32_t solid = int32_t(draw::Dashes::solid);
  const int32_t style = width > 1 ? solid : control.number(f::linestyle);
  return {control.color(f::linecolor), style == no_line ? 0 : width, draw::Dashes(style)};
}

// A pattern has the colour of the outline.
draw::Fill fill_of(const CtlData& control) {
  const auto hatch = draw::Hatch(control.number(f::fillpattern));
  const ui::Color lines = control.color(f::linecolor);
  if (hatch != draw::Hatch::none && !lines.alpha) return draw::Fill();  // a transparent pattern fills nothing
  return draw::Fill(control.color(f::fillcolor), hatch, lines);
}

void set_look(CtlData& control, const Field&) {
  ui::Size corners;
  if (control.classId == ids::type::roundrectangle)
    corners = {pixels_x(control.number(f::cornerwidth)), pixels_y(control.number(f::cornerheight))};
  control.as<Shape>().set_look(pen_of(control), control.classId == ids::type::line ? draw::Fill() : fill_of(control),
                               corners);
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

// When the shape is made, the row of `shape_fields` for set_look also sets the corners.
constexpr Field corner_fields[] = {{set_look, {f::cornerheight, f::cornerwidth}, Field::when_assigned}};

}  // namespace

extern const ControlClass line_shape{
    .make = make_shape<Shape::line>, .fields = line_fields, .position = ids::line::beginx, .drawn = true};
extern const ControlClass rectangle_shape{
    .make = make_shape<Shape::rectangle>, .fields = shape_fields, .position = f::x, .drawn = true};
extern const ControlClass oval_shape{.make = make_shape<Shape::oval>, .base = &rectangle_shape};
extern const ControlClass round_rectangle_shape{.base = &rectangle_shape, .fields = corner_fields};

}  // namespace kx

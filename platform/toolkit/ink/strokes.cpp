#include "platform/toolkit/ink/strokes.h"

#include <cmath>

#include "platform/draw/paths.h"
#include "platform/toolkit/desktop.h"

namespace kx::ui {
namespace {

double distance(Point a, Point b) { return std::hypot(a.x - b.x, a.y - b.y); }

// The distance from `p` to the nearest place on the line from `a` to `b`.
double distance_to_segment(Point p, Point a, Point b) {
  const double dx = b.x - a.x;
  const double dy = b.y - a.y;
  const double square = dx * dx + dy * dy;
  double part = 0;  // how far along the line that place lies, from 0 to 1
  if (square > 0) part = std::clamp(((p.x - a.x) * dx + (p.y - a.y) * dy) / square, 0., 1.);
  return std::hypot(p.x - a.x - part * dx, p.y - a.y - part * dy);
}

// How large the tip is at that point. At the pressure `even`, which the mouse always has, the tip has its usual size.
// At the lightest touch, it has a quarter of that.
double weight_of(const InkPoint& point) { return .25 + .75 * point.pressure / InkPoint::even; }

// No ink lies farther than this from a point of the stroke, even where pressure makes the tip 1.75 times as large.
int32_t reach_of(const InkStyle& style) { return std::max(style.width, style.height) + 2; }

// Answers 'l', 'r', 'u' or 'd' if the points run straight to the left, right, up or down, else 0.
char heading(std::span<const InkPoint> points) {
  const Point from = points.front().at;
  const Point to = points.back().at;
  const Point way = to - from;
  const double length = distance(from, to);
  const int32_t aside = std::min(std::abs(way.x), std::abs(way.y));
  if (length < 16 || aside > length * .35) return 0;
  for (const InkPoint& point : points)
    if (distance_to_segment(point.at, from, to) > length * .15) return 0;
  if (std::abs(way.x) > std::abs(way.y)) return way.x < 0 ? 'l' : 'r';
  return way.y < 0 ? 'u' : 'd';
}

}  // namespace

Rect Stroke::bounds() const {
  Rect all;
  for (const InkPoint& point : points) all = all.united({point.at.x, point.at.y, 1, 1});
  return all.inset(-reach_of(style));
}

bool Stroke::touches(Point at, int32_t radius) const {
  const double reach = radius + style.width / 2.;
  Point from = points[0].at;
  for (const InkPoint& point : points) {
    if (distance_to_segment(at, from, point.at) <= reach) return true;
    from = point.at;
  }
  return false;
}

bool Stroke::lies_within(const Stroke& lasso) const {
  // A point lies within if a line from it to the right crosses the lasso an odd number of times.
  const auto inside = [&](const InkPoint& point) {
    const Point p = point.at;
    bool odd = false;
    Point a = lasso.points.back().at;
    for (const InkPoint& corner : lasso.points) {
      const Point b = corner.at;
      const bool passes_its_height = (a.y > p.y) != (b.y > p.y);
      if (passes_its_height) {
        const double crossing = a.x + double(b.x - a.x) * (p.y - a.y) / (b.y - a.y);
        if (p.x < crossing) odd = !odd;
      }
      a = b;
    }
    return odd;
  };
  return size_t(std::ranges::count_if(points, inside)) * 2 > points.size();
}

// If the eraser touches the line between two points, each pixel of that line is checked.
std::vector<Stroke> Stroke::without(Point at, int32_t radius) const {
  const double reach = radius + style.width / 2.;
  std::vector<Stroke> pieces;
  bool in_piece = false;
  const auto visit = [&](InkPoint point) {
    const bool stays = distance(point.at, at) > reach;
    if (stays && !in_piece) pieces.push_back({style, {}});
    if (stays) pieces.back().points.push_back(point);
    in_piece = stays;
  };
  Point from = points[0].at;
  for (const InkPoint& point : points) {
    const Point way = point.at - from;
    const bool near = distance_to_segment(at, from, point.at) <= reach;
    const int64_t steps = near ? std::max(std::abs(way.x), std::abs(way.y)) : 0;
    for (int64_t step = 1; step < steps; ++step) {
      const Point part{int32_t(way.x * step / steps), int32_t(way.y * step / steps)};
      visit({from + part, point.pressure});
    }
    visit(point);
    from = point.at;
  }
  return pieces;
}

void Stroke::move(Point by) {
  for (InkPoint& point : points) point.at = point.at + by;
}

// The shape of the tip is painted at every point and joined to the next one. All shapes have the same direction and are
// filled at once, so that see-through ink isn't darker where shapes overlap.
void Stroke::paint(Canvas& canvas, Color color) const {
  cairo_t* const cr = canvas.cairo();
  cairo_save(cr);
  cairo_set_antialias(cr, style.smooth ? CAIRO_ANTIALIAS_GOOD : CAIRO_ANTIALIAS_NONE);
  cairo_translate(cr, style.width % 2 * .5, style.height % 2 * .5);  // the middle of an odd width lies within a pixel
  for (size_t i = 0; i < points.size(); ++i) {
    const InkPoint& to = points[i];
    const InkPoint& from = i > 0 ? points[i - 1] : points[0];
    const double half_width = style.width / 2.;
    const double half_height = style.height / 2.;
    const double weight = weight_of(to);
    const double weight_before = weight_of(from);
    const double round = style.square ? 0 : weight;
    draw::trace_box(cr, to.at.x - half_width * weight, to.at.y - half_height * weight, 2 * half_width * weight,
                    2 * half_height * weight, half_width * round, half_height * round);
    if (from.at == to.at) continue;
    // This is the point of the tip that lies farthest to the side of the line.
    const double across_x = to.at.y - from.at.y;
    const double across_y = from.at.x - to.at.x;
    const double length = std::hypot(half_width * across_x, half_height * across_y);
    double side_x = half_width * half_width * across_x / length;
    double side_y = half_height * half_height * across_y / length;
    if (style.square) {
      side_x = std::copysign(half_width, across_x);
      side_y = std::copysign(half_height, across_y);
    }
    cairo_move_to(cr, from.at.x + side_x * weight_before, from.at.y + side_y * weight_before);
    cairo_line_to(cr, to.at.x + side_x * weight, to.at.y + side_y * weight);
    cairo_line_to(cr, to.at.x - side_x * weight, to.at.y - side_y * weight);
    cairo_line_to(cr, from.at.x - side_x * weight_before, from.at.y - side_y * weight_before);
    cairo_close_path(cr);
  }
  draw::use_color(cr, color);
  cairo_fill(cr);
  cairo_restore(cr);
}

Gesture gesture_of(const Stroke& stroke) {
  const std::span points(stroke.points);
  const Point from = points.front().at;
  const Point to = points.back().at;
  const auto is_near_start = [&](const InkPoint& p) { return distance(p.at, from) <= 3; };
  if (std::ranges::all_of(points, is_near_start)) return Gesture::tap;
  switch (heading(points)) {
    case 0: break;
    case 'l': return Gesture::left;
    case 'r': return Gesture::right;
    default: return Gesture::none;
  }

  // The corner is the point that is farthest from the line between the ends. The parts before and after the corner have
  // to be straight.
  const auto off_line = [&](const InkPoint& p) { return distance_to_segment(p.at, from, to); };
  const size_t corner = size_t(std::ranges::max_element(points, {}, off_line) - points.begin());
  const char first = heading(points.first(corner + 1));
  const char second = heading(points.subspan(corner));
  const bool begins_upright = first == 'u' || first == 'd';
  const bool ends_sideways = second == 'l' || second == 'r';
  if (!begins_upright || !ends_sideways) return Gesture::none;
  if (first == 'u') return second == 'l' ? Gesture::up_left : Gesture::up_right;
  return second == 'l' ? Gesture::down_left : Gesture::down_right;
}

Rect InkPen::draw_to(Point at) {
  const Stylus stylus = desktop().stylus();
  uint8_t pressure = InkPoint::even;
  if (stylus.pen && !ignores_pressure) pressure = stylus.pressure;
  if (!stroke) stroke = Stroke{style, {}};
  const Point last = stroke->points.empty() ? at : stroke->points.back().at;
  if (stroke->points.empty() || last != at) stroke->points.push_back({at, pressure});
  return Stroke{stroke->style, {{last}, {at}}}.bounds();
}

}  // namespace kx::ui

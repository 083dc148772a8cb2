#include "platform/toolkit/ink/strokes.h"

#include <cmath>

#include "platform/draw/paths.h"
#include "platform/toolkit/desktop.h"

namespace kx::ui {
namespace {

double distance(Point a, Point b) { return std::hypot(a.x - b.x, a.y - b.y); }

double distance_to_segment(Point p, Point a, Point b) {
  const double dx = b.x - a.x;
  const double dy = b.y - a.y;
  const double square = dx * dx + dy * dy;
  const double part = square > 0 ? std::clamp(((p.x - a.x) * dx + (p.y - a.y) * dy) / square, 0., 1.) : 0;
  return std::hypot(p.x - a.x - part * dx, p.y - a.y - part * dy);
}

// A light touch still leaves a quarter of the tip.
double weight_of(const InkPoint& point) { return .25 + .75 * point.pressure / InkPoint::even; }

int32_t reach_of(const InkStyle& style) { return std::max(style.width, style.height) + 2; }

// 'l', 'r', 'u' or 'd' when the points run straight that way, else 0.
char heading(std::span<const InkPoint> points) {
  const Point from = points.front().at;
  const Point to = points.back().at;
  const Point way = to - from;
  const double length = distance(from, to);
  if (length < 16 || std::min(std::abs(way.x), std::abs(way.y)) > length * .35) return 0;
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
  for (size_t i = 0; i < points.size(); ++i)
    if (distance_to_segment(at, points[i ? i - 1 : 0].at, points[i].at) <= radius + style.width / 2.) return true;
  return false;
}

bool Stroke::lies_within(const Stroke& lasso) const {
  const auto inside = [&](const InkPoint& point) {
    bool odd = false;
    Point a = lasso.points.back().at;
    for (const InkPoint& corner : lasso.points) {
      const Point b = corner.at;
      const Point p = point.at;
      if ((a.y > p.y) != (b.y > p.y)) odd ^= p.x < a.x + double(b.x - a.x) * (p.y - a.y) / (b.y - a.y);
      a = b;
    }
    return odd;
  };
  return size_t(std::ranges::count_if(points, inside)) * 2 > points.size();
}

// Where the eraser comes near a segment, it is walked pixel by pixel.
std::vector<Stroke> Stroke::without(Point at, int32_t radius) const {
  const double reach = radius + style.width / 2.;
  std::vector<Stroke> pieces;
  bool open = false;
  const auto visit = [&](InkPoint point) {
    const bool stays = distance(point.at, at) > reach;
    if (stays && !open) pieces.push_back({style, {}});
    if (stays) pieces.back().points.push_back(point);
    open = stays;
  };
  for (size_t i = 0; i < points.size(); ++i) {
    const Point from = points[i ? i - 1 : 0].at;
    const Point way = points[i].at - from;
    const bool near = distance_to_segment(at, from, points[i].at) <= reach;
    const int64_t steps = near ? std::max(std::abs(way.x), std::abs(way.y)) : 0;
    for (int64_t step = 1; step < steps; ++step)
      visit({from + Point{int32_t(way.x * step / steps), int32_t(way.y * step / steps)}, points[i].pressure});
    visit(points[i]);
  }
  return pieces;
}

void Stroke::move(Point by) {
  for (InkPoint& point : points) point.at = point.at + by;
}

// The tip is stamped at every point and joined to the next. All shapes turn the same way and are filled at once, so
// that ink which lets the paper through isn't darker where they overlap.
void Stroke::paint(Canvas& canvas, Color color) const {
  cairo_t* const cr = canvas.cairo();
  cairo_save(cr);
  cairo_set_antialias(cr, style.smooth ? CAIRO_ANTIALIAS_GOOD : CAIRO_ANTIALIAS_NONE);
  cairo_translate(cr, style.width % 2 * .5, style.height % 2 * .5);
  for (size_t i = 0; i < points.size(); ++i) {
    const InkPoint& to = points[i];
    const InkPoint& from = points[i ? i - 1 : 0];
    const double w = style.width / 2.;
    const double h = style.height / 2.;
    const double k = weight_of(to);
    const double j = weight_of(from);
    const double round = style.square ? 0 : k;
    draw::trace_box(cr, to.at.x - w * k, to.at.y - h * k, 2 * w * k, 2 * h * k, w * round, h * round);
    if (from.at == to.at) continue;
    // The point of the tip that lies farthest to the side.
    const double nx = to.at.y - from.at.y;
    const double ny = from.at.x - to.at.x;
    const double length = std::hypot(w * nx, h * ny);
    const double x = style.square ? std::copysign(w, nx) : w * w * nx / length;
    const double y = style.square ? std::copysign(h, ny) : h * h * ny / length;
    cairo_move_to(cr, from.at.x + x * j, from.at.y + y * j);
    cairo_line_to(cr, to.at.x + x * k, to.at.y + y * k);
    cairo_line_to(cr, to.at.x - x * k, to.at.y - y * k);
    cairo_line_to(cr, from.at.x - x * j, from.at.y - y * j);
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
  if (std::ranges::all_of(points, [&](const InkPoint& p) { return distance(p.at, from) <= 3; })) return Gesture::tap;
  switch (heading(points)) {
    case 0: break;
    case 'l': return Gesture::left;
    case 'r': return Gesture::right;
    default: return Gesture::none;
  }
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
  const uint8_t pressure = stylus.pen && !ignores_pressure ? stylus.pressure : InkPoint::even;
  if (!stroke) stroke = Stroke{style, {}};
  const Point last = stroke->points.empty() ? at : stroke->points.back().at;
  if (stroke->points.empty() || last != at) stroke->points.push_back({at, pressure});
  return Stroke{stroke->style, {{last}, {at}}}.bounds();
}

}  // namespace kx::ui

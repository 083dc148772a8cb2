// Shapes on a canvas. Edges that run along the pixels cover whole pixels of the device, so they are sharp at any scale.
#include <cmath>

#include "platform/draw/draw.h"
#include "platform/draw/paths.h"

namespace kx::draw {
namespace {

// The farthest coordinate that is drawn. Cairo's coordinates wrap at 2^23 device pixels, and a surface has up to 8
// device pixels to a pixel.
constexpr int32_t reach = 1 << 20;

// The part of a rectangle that Cairo can draw.
Rect tamed(Rect r) {
  const auto edge = [](int64_t at) { return int32_t(std::clamp<int64_t>(at, -reach, reach)); };
  const int32_t x = edge(r.x);
  const int32_t y = edge(r.y);
  const int32_t right = edge(int64_t(r.x) + r.width);
  const int32_t bottom = edge(int64_t(r.y) + r.height);
  return {x, y, std::max(0, right - x), std::max(0, bottom - y)};
}

// Moves edges onto whole pixels of the device where they would lie between two: at a scale such as 1.25.
class Grid {
 public:
  // Edges stay where they are on paper, on a canvas that is turned, and where they lie on whole pixels anyway.
  explicit Grid(cairo_t* cr) {
    cairo_surface_t* const surface = cairo_get_group_target(cr);
    if (cairo_surface_get_type(surface) != CAIRO_SURFACE_TYPE_IMAGE) return;  // paper
    cairo_matrix_t canvas;
    cairo_get_matrix(cr, &canvas);
    double across = 1;
    double down = 1;
    cairo_surface_get_device_scale(surface, &across, &down);
    const double scale = canvas.xx * across;
    const bool is_turned = canvas.xy != 0 || canvas.yx != 0;
    const bool is_stretched = scale != canvas.yy * down;
    if (is_turned || is_stretched) return;
    // At less than a tenth, a pen of one device pixel would cover more than ten of ours.
    if (scale < .1 || scale == std::round(scale)) return;
    scale_ = scale;
    left_ = canvas.x0 * across;
    top_ = canvas.y0 * down;
  }
  double x(double at) const { return whole(at, left_); }
  double y(double at) const { return whole(at, top_); }
  // The width of a pen, which covers at least one pixel of the device.
  double width(double pen) const {
    if (!scale_) return pen;
    return std::max(std::round(pen * scale_), 1.) / scale_;
  }

 private:
  // The nearest edge of a pixel; `origin` is where the canvas begins on the device.
  double whole(double at, double origin) const {
    if (!scale_) return at;
    return (std::round(at * scale_ + origin) - origin) / scale_;
  }

  double scale_ = 0;  // device pixels to a pixel; 0: edges stay where they are
  double left_ = 0;   // where the canvas begins, in device pixels
  double top_ = 0;
};

// Makes a path around the rectangle, `inset` pixels inside it. `across` and `down` are the radii of the corners.
void trace(cairo_t* cr, Rect r, double inset = 0, double across = 0, double down = 0) {
  r = tamed(r);
  const Grid grid(cr);
  const double x = grid.x(r.x) + inset;
  const double y = grid.y(r.y) + inset;
  const double right = grid.x(r.right()) - inset;
  const double bottom = grid.y(r.bottom()) - inset;
  trace_box(cr, x, y, right - x, bottom - y, across - inset, down - inset);
}

bool draws(const Pen& pen) { return pen.width > 0 && pen.color.alpha; }

// Draws along the path, which is used up. The patterns, in the order of `Dashes`, have the lengths of dashes and gaps,
// in widths of the pen.
void stroke(cairo_t* cr, const Pen& pen, double dash_offset = 0) {
  const double width = Grid(cr).width(pen.width);
  static const std::vector<double> patterns[] = {{}, {6, 3}, {1, 2}, {6, 2, 1, 2}, {6, 2, 1, 2, 1, 2}};
  const size_t kind = size_t(pen.dashes) < std::size(patterns) ? size_t(pen.dashes) : 0;
  std::vector<double> dashes = patterns[kind];
  for (double& length : dashes) length *= width;
  use_color(cr, pen.color);
  cairo_set_line_width(cr, width);
  cairo_set_dash(cr, dashes.data(), int(dashes.size()), dash_offset);
  cairo_stroke(cr);
  cairo_set_dash(cr, nullptr, /*count=*/0, /*offset=*/0);
}

// Draws lines eight pixels apart within the path, which is used up. They begin at multiples of 8, so that they don't
// move when only a part of the area is painted anew.
void hatch(cairo_t* cr, Hatch kind, Color color) {
  cairo_save(cr);
  cairo_clip(cr);
  double left, top, right, bottom;
  cairo_clip_extents(cr, &left, &top, &right, &bottom);
  left = std::floor(left / 8) * 8;
  top = std::floor(top / 8) * 8;
  double height = std::ceil((bottom - top) / 8) * 8;
  auto line = [&](double x, double y, double dx, double dy) {
    cairo_move_to(cr, x, y);
    cairo_rel_line_to(cr, dx, dy);
  };
  const bool crosses = kind == Hatch::cross;
  const bool crosses_slanted = kind == Hatch::diagonal_cross;
  // Half a pixel more is the middle of a pixel, so level and upright lines are sharp.
  if (kind == Hatch::horizontal || crosses) {
    for (double y = top + 3.5; y < bottom; y += 8) line(left, y, right - left, 0);
  }
  if (kind == Hatch::vertical || crosses) {
    for (double x = left + 3.5; x < right; x += 8) line(x, top, 0, height);
  }
  if (kind == Hatch::falling || crosses_slanted) {
    for (double x = left - height; x < right; x += 8) line(x, top, height, height);
  }
  if (kind == Hatch::rising || crosses_slanted) {
    for (double x = left; x < right + height; x += 8) line(x, top, -height, height);
  }
  stroke(cr, {.color = color});
  cairo_restore(cr);
}

// Fills the path, which is used up.
void fill_path(cairo_t* cr, const Fill& fill) {
  if (fill.color.alpha) {
    use_color(cr, fill.color);
    cairo_fill_preserve(cr);
  }
  if (fill.hatch != Hatch::none) hatch(cr, fill.hatch, fill.hatch_color);
  cairo_new_path(cr);
}

void box(cairo_t* cr, Rect r, const Pen& pen, const Fill& fill, double across, double down) {
  if (r.empty()) return;
  // The pen stays inside, so a wide one covers all from both sides.
  const bool is_all_pen = draws(pen) && pen.width >= (std::min(r.width, r.height) + 1) / 2;
  if (is_all_pen) {
    trace(cr, r, /*inset=*/0, across, down);
    return fill_path(cr, pen.color);
  }
  // Under a smoothed curve the filling would shine through beside the pen.
  const double inset = draws(pen) && across > 0 ? .5 : 0;
  trace(cr, r, inset, across, down);
  fill_path(cr, fill);
  if (!draws(pen)) return;
  const double half = Grid(cr).width(pen.width) / 2;
  trace(cr, r, half, across, down);
  stroke(cr, pen, /*dash_offset=*/half);  // as if the first dash had begun at the edge of the rectangle
}

// Makes a path of lines from point to point: through the centres of pixels when the pen's width is odd, else along
// their edges.
void trace_points(cairo_t* cr, std::span<const Point> points, const Pen& pen) {
  const double half = draws(pen) && pen.width % 2 ? .5 : 0;
  for (const Point p : points) {
    cairo_line_to(cr, std::clamp(p.x, -reach, reach) + half, std::clamp(p.y, -reach, reach) + half);
  }
}

}  // namespace

Canvas::Canvas(cairo_surface_t* surface) : cairo_(cairo_create(surface)) {}
Canvas::Canvas(cairo_t* context) : cairo_(cairo_reference(context)) {}
Canvas::~Canvas() { cairo_destroy(cairo_); }

Canvas::Clipped::Clipped(Canvas& canvas, Rect r) : Clipped(canvas, std::span<const Rect>(&r, 1)) {}

Canvas::Clipped::Clipped(Canvas& canvas, std::span<const Rect> parts) : canvas_(canvas) {
  cairo_save(canvas.cairo_);
  for (Rect r : parts) trace(canvas.cairo_, r);
  cairo_clip(canvas.cairo_);
}

Canvas::Clipped::~Clipped() { cairo_restore(canvas_.cairo_); }

Canvas::Within::Within(Canvas& canvas, Rect r) : Clipped(canvas, r) { canvas.translate(r.x, r.y); }

void Canvas::translate(double dx, double dy) { cairo_translate(cairo_, dx, dy); }
void Canvas::rotate(double degrees) { cairo_rotate(cairo_, degrees * std::numbers::pi / 180); }

void Canvas::scale(double factor) {
  if (factor > 1e-4 && factor < 1e4) cairo_scale(cairo_, factor, factor);  // 0 would spoil the context for good
}

Rect Canvas::clip() const {
  double left, top, right, bottom;
  cairo_clip_extents(cairo_, &left, &top, &right, &bottom);
  const auto whole = [](double at) { return int32_t(std::clamp(at, -1e9, 1e9)); };  // their differences fit, too
  const int32_t x = whole(std::floor(left));
  const int32_t y = whole(std::floor(top));
  return {x, y, whole(std::ceil(right)) - x, whole(std::ceil(bottom)) - y};
}

void Canvas::fill(Rect r, const Fill& fill) {
  if (r.empty()) return;
  trace(cairo_, r);
  fill_path(cairo_, fill);
}

void Canvas::rounded(Rect r, Color color, double radius) {
  box(cairo_, r, {.color = transparent}, color, radius, radius);
}
void Canvas::ring(Rect r, Color color, double radius) { box(cairo_, r, {.color = color}, /*fill=*/{}, radius, radius); }

void Canvas::rectangle(Rect r, const Pen& pen, const Fill& fill, Size corners) {
  box(cairo_, r, pen, fill, std::min(corners.width, r.width) / 2., std::min(corners.height, r.height) / 2.);
}

void Canvas::ellipse(Rect r, const Pen& pen, const Fill& fill) { rectangle(r, pen, fill, r.size()); }

// Level and upright lines cover whole pixels; all others are smoothed.
void Canvas::line(Point from, Point to, const Pen& pen) {
  if (!draws(pen) || from == to) return;
  const bool is_upright = from.x == to.x;
  const bool is_level = from.y == to.y;
  if (!is_upright && !is_level) {
    const Point ends[] = {from, to};
    trace_points(cairo_, ends, pen);
    return stroke(cairo_, pen);
  }
  const Grid grid(cairo_);
  const double half = grid.width(pen.width) / 2;
  const int32_t before = pen.width / 2;  // pixels of the pen on the near side of the line
  const auto within_reach = [](int32_t at) { return std::clamp(at, -reach, reach); };
  // A line covers the pixel of its start and not that of its end: from 0 to 5 it covers the pixels 0 to 4, and from 5
  // to 0 the pixels 5 to 1. So the ends of a line that runs to the left or up lie a pixel further right or down.
  const int32_t leftward = from.x > to.x ? 1 : 0;
  const int32_t upward = from.y > to.y ? 1 : 0;
  for (const Point p : {from, to}) {
    const int32_t x = within_reach(p.x);
    const int32_t y = within_reach(p.y);
    double at_x = grid.x(x + leftward);
    double at_y = grid.y(y + upward);
    // Across its direction, the line runs through the middle of the pen.
    if (is_upright) at_x = grid.x(x - before) + half;
    if (is_level) at_y = grid.y(y - before) + half;
    cairo_line_to(cairo_, at_x, at_y);
  }
  stroke(cairo_, pen);
}

void Canvas::polygon(std::span<const Point> points, const Pen& pen, const Fill& fill) {
  trace_points(cairo_, points, pen);
  fill_path(cairo_, fill);
  if (!draws(pen)) return;
  trace_points(cairo_, points, pen);
  cairo_close_path(cairo_);
  stroke(cairo_, pen);
}

void Canvas::invert(Rect r) {
  cairo_set_operator(cairo_, CAIRO_OPERATOR_DIFFERENCE);  // the difference from white is the opposite colour
  fill(r, Color::hex(0xFFFFFF));
  cairo_set_operator(cairo_, CAIRO_OPERATOR_OVER);
}

}  // namespace kx::draw

// Bars, areas, lines and points within the box of a plot, flat or with depth.
#include "features/ravelin/charts/plot.h"

namespace kx::ravelin {
namespace {

using Series = Plotted::Series;

// The part of the box's depth that a series takes, from 0 at the front to 1 at the back. In a flat graph, both ends are
// 0.
struct Depth {
  double front = 0;
  double back = 0;
};

// Whether a place lies between 0 and 1, where the box begins and ends. Calculating may have moved it by a hair.
bool in_range(double place) { return std::abs(place - .5) <= .5 + 1e-9; }
bool in_box(ScenePoint p) { return in_range(p.x) && in_range(p.y); }
double into_range(double place) { return std::clamp(place, 0., 1.); }

// The part of a line that lies in the box.
std::optional<std::pair<ScenePoint, ScenePoint>> clipped(ScenePoint a, ScenePoint b) {
  // Where the part begins and ends, from 0 at `a` to 1 at `b`.
  double first = 0;
  double last = 1;
  // Along the categories, then along the values: where the line begins, and how far it goes.
  for (const auto& [from, way] : {std::pair(a.x, b.x - a.x), std::pair(a.y, b.y - a.y)}) {
    if (!way) {
      if (!in_range(from)) return {};
      continue;
    }
    const double at_0 = -from / way;
    const double at_1 = (1 - from) / way;
    first = std::max(first, std::min(at_0, at_1));
    last = std::min(last, std::max(at_0, at_1));
  }
  if (first > last) return {};
  // An end within the box stays the same in every digit: add_run() compares ends to see which parts join.
  const ScenePoint start = first > 0 ? a + (b - a) * first : a;
  const ScenePoint end = last < 1 ? a + (b - a) * last : b;
  return std::pair(start, end);
}

// The colour of a solid's top, which gets more light than its sides.
Color lit(Color color) { return mix(color, Color::hex(0xFFFFFF), .25); }

class Marks {
 public:
  explicit Marks(const Plot& plot) : plot_(plot), data_(plot.data), project_(plot.project) {}

  void add() {
    const bool share_a_row = data_.form == Plotted::bar && !data_.in_rows;  // bars beside or on each other
    if (share_a_row) add_bars(data_.series, depth_of(/*row=*/0, /*rows=*/1));
    else add_series_by_series();
    for (const Series& series : data_.overlays) add_line(series, {});
  }

 private:
  void add_series_by_series() {
    for (const size_t row : order_of_painting()) {
      const Series& series = data_.series[row];
      const Depth z = depth_of(row, data_.series.size());
      if (data_.form == Plotted::area) add_area(series, z);
      else if (data_.form == Plotted::bar) add_bars({&series, 1}, z);
      else add_line(series, z);
    }
  }

  // Series that stand behind each other are painted from the back on; flat areas from the largest on, so that the
  // smaller ones stay in sight.
  std::vector<size_t> order_of_painting() const {
    std::vector<size_t> order;
    std::vector<double> sizes;
    for (const Series& series : data_.series) {
      order.push_back(order.size());
      double& size = sizes.emplace_back();
      for (const Plotted::Point& p : series.points)
        if (!std::isnan(p.value)) size += std::abs(p.value);
    }
    if (data_.in_rows) {
      std::ranges::reverse(order);
    } else if (data_.form == Plotted::area) {
      std::ranges::stable_sort(order, std::greater(), [&](size_t i) { return sizes[i]; });
    }
    return order;
  }

  // A place in the box is a ScenePoint, too: x lies along the categories and y along the values. seen() projects it.
  ScenePoint place_of(const Plotted::Point& p) const { return {plot_.categories.at(p.x), plot_.values.at(p.value)}; }
  static bool shown(ScenePoint place) { return !std::isnan(place.x) && !std::isnan(place.y); }
  ScenePoint seen(ScenePoint place, double z) const { return project_(place.x, place.y, z); }
  Outline seen(Outline places, double z) const {
    for (ScenePoint& place : places) place = seen(place, z);
    return places;
  }
  // The part of the axis that one category has.
  double slot() const { return 1 / double(std::max<size_t>(plot_.model.categories().size(), 1)); }
  // The length of the categories' axis in pixels. In a lying graph, this axis runs down and that of the values across.
  double length() const { return project_.lying ? project_.front.height : project_.front.width; }
  void add_shape(Shape shape) { plot_.scene.shapes.push_back(std::move(shape)); }

  // A row is as deep as 3/5 of its share, so that a gap parts it from the next.
  Depth depth_of(size_t row, size_t rows) const {
    if (project_.flat()) return {};
    return {(double(row) + .2) / double(rows), (double(row) + .8) / double(rows)};
  }

  Paint paint_of(const Series& series, size_t point, const Paint& usual) const {
    if (plot_.model.has_own_style(series.index, point)) return {plot_.model, series.index, point};
    Paint paint = usual;
    paint.hit = {GraphPart::data, usual.hit.series, int32_t(point) + 1};
    return paint;
  }

  // Solids and their sides are sorted by this value for painting. What lies farther from the vanishing point is hidden
  // by what lies nearer, so the farther one comes first. The distance along the categories counts before that along the
  // values.
  std::pair<double, double> turn_of(ScenePoint place) const {
    const ScenePoint off = seen(place, 0) - project_.vanishing_point();
    if (project_.lying) return {-std::abs(off.y), -std::abs(off.x)};
    return {-std::abs(off.x), -std::abs(off.y)};
  }

  // Adds the sides that a line gets when it is drawn out into the depth. For a solid, `facing` is the area of its
  // front, and only the sides that one sees from outside are drawn. For a ribbon, which has an upper and a lower side,
  // `facing` is 0.
  void add_sides(const Outline& line, Depth z, const Paint& paint, double facing) {
    std::vector<std::pair<std::pair<double, double>, Shape>> sides;
    for (size_t i = 1; i < line.size(); ++i) {
      Outline side{seen(line[i], z.front), seen(line[i - 1], z.front), seen(line[i - 1], z.back),
                   seen(line[i], z.back)};
      Color color = paint.shade;
      if (facing) {
        if (signed_area(side) * facing <= 0) continue;  // seen from inside
        const ScenePoint way = side[0] - side[1];
        // One looks from above, so a side that is rather level is a top.
        const bool is_top = std::abs(way.x) > std::abs(way.y) * .5;
        if (is_top) color = lit(paint.color);
      } else if (signed_area(side) > 0) {  // the ribbon's upper side is seen
        color = paint.color;
      }
      const Stroke edge{draw::Dashes::solid, color, facing ? .4 : 1.2};  // closes the gaps between sides
      sides.push_back({turn_of((line[i] + line[i - 1]) * .5),
                       {.points = std::move(side), .fill = color, .stroke = edge, .hit = paint.hit}});
    }
    std::ranges::stable_sort(sides, {}, [](const auto& side) { return side.first; });
    for (auto& [turn, side] : sides) add_shape(std::move(side));
  }

  void add_solid(Outline places, Depth z, const Paint& paint) {
    Outline front = seen(places, z.front);
    if (z.back > z.front) {
      places.push_back(places.front());  // the last side leads back to the start
      const double area = signed_area(front);
      add_sides(places, z, paint, area ? area : 1);  // 0 would mean a ribbon, not a solid without height
    }
    add_shape({.points = std::move(front), .fill = paint.fill, .stroke = paint.edge, .hit = paint.hit});
  }

  void add_drop_lines(ScenePoint place, double z) {
    const GraphLook& look = plot_.look;
    if (!in_box(place)) return;
    plot_.scene.add_line(seen(place, z), seen({place.x, 0}, z), {look.category.drop, look.faint(.3)});
    plot_.scene.add_line(seen(place, z), seen({0, place.y}, z), {look.values.drop, look.faint(.3)});
    if (!project_.flat()) plot_.scene.add_line(seen(place, z), seen(place, 1), {look.series.drop, look.faint(.3)});
  }

  // ---- Bars

  struct Bar {
    double left;  // places along the categories
    double right;
    double foot;  // places along the values
    double end;
    Paint paint;
    std::pair<double, double> turn = {};  // when it is painted: see turn_of()
  };

  // Bars that are wide enough get edges on whole pixels. With `apart`, a pixel is left free beside the next bar.
  void add_flat_bar(const Bar& bar, bool apart) {
    ScenePoint a = seen({bar.left, bar.foot}, 0);
    ScenePoint b = seen({bar.right, bar.end}, 0);
    const double& near = project_.lying ? a.y : a.x;
    double& far = project_.lying ? b.y : b.x;
    if (far - near >= 4) {
      if (!plot_.scene.for_paper) {
        a = {std::round(a.x), std::round(a.y)};
        b = {std::round(b.x), std::round(b.y)};
      }
      if (apart) far -= 1;
    }
    add_shape({.points = {a, {a.x, b.y}, b, {b.x, a.y}},
               .fill = bar.paint.fill,
               .stroke = bar.paint.edge,
               .hit = bar.paint.hit});
  }

  void add_bars(std::span<const Series> all, Depth z) {
    // Both are in widths of a bar: `step` leads from one bar of a category to its next, and `together` from the left of
    // its first bar to the right of its last.
    const double step = data_.stacked ? 0 : 1 - plot_.look.overlap;
    const double together = 1 + (double(all.size()) - 1) * step;
    const bool touching = step == 1 && all.size() > 1;
    // If the script has chosen no spacing, a bar is at most 80 pixels wide, so that a lone bar doesn't fill the graph.
    const double widest = plot_.look.gap == GraphLook::usual_gap ? 80 / length() : 1;
    const double width = std::min(slot() / (together + plot_.look.gap), widest);
    std::vector<Bar> bars;
    for (size_t i = 0; i < all.size(); ++i) {
      const Paint usual(plot_.model, all[i].index, {});
      for (size_t point = 0; point < all[i].points.size(); ++point) {
        const ScenePoint place = place_of(all[i].points[point]);
        if (!shown(place)) continue;
        const double left = place.x + width * (double(i) * step - together / 2);
        const double middle = left + width / 2;
        double foot = plot_.values.at(all[i].points[point].foot);
        foot = std::isnan(foot) ? plot_.values.origin() : into_range(foot);
        Bar& bar =
            bars.emplace_back(Bar{left, left + width, foot, into_range(place.y), paint_of(all[i], point, usual)});
        bar.turn = turn_of({middle, (bar.foot + bar.end) / 2});
        add_drop_lines({middle, place.y}, z.front);
      }
    }
    if (!project_.flat()) std::ranges::stable_sort(bars, {}, &Bar::turn);
    for (const Bar& bar : bars) {
      if (project_.flat()) {
        add_flat_bar(bar, touching);
        continue;
      }
      add_solid({{bar.left, bar.foot}, {bar.left, bar.end}, {bar.right, bar.end}, {bar.right, bar.foot}}, z, bar.paint);
    }
  }

  // ---- Areas

  // The area between points without a gap and the origin. Where the line of the points leaves the box or crosses the
  // origin, it gets a corner; and what lies above the origin is another piece than what lies below.
  void add_area_run(const Outline& run, Depth z, const Paint& paint) {
    const double origin = plot_.values.origin();
    Outline outline{{run.front().x, origin}};
    std::vector<Outline> pieces;
    // Ends a piece at the place `u` of the origin, where the next piece begins.
    const auto finish = [&](double u) {
      if (outline.back() != ScenePoint{u, origin}) outline.push_back({u, origin});
      if (outline.size() > 2) pieces.push_back(outline);
      outline = {{u, origin}};
    };
    for (size_t i = 0; i < run.size(); ++i) {
      const ScenePoint from = run[i ? i - 1 : 0];  // no line leads to the first point
      const ScenePoint to = run[i];
      // The edges of the box and the origin, in the order in which the line meets them.
      const bool rises = to.y > from.y;
      const bool falls = to.y < from.y;
      for (const double level : {falls ? 1. : 0., origin, rises ? 1. : 0.}) {
        const bool crosses = (from.y - level) * (to.y - level) < 0;
        if (!crosses) continue;
        const double u = std::lerp(from.x, to.x, (level - from.y) / (to.y - from.y));
        if (level == origin) finish(u);
        else outline.push_back({u, level});
      }
      if (into_range(to.y) == origin) finish(to.x);
      else outline.push_back({to.x, into_range(to.y)});
    }
    finish(run.back().x);
    // Each piece begins at the origin, so its second corner tells better where it lies.
    if (!project_.flat()) std::ranges::sort(pieces, {}, [this](const Outline& piece) { return turn_of(piece[1]); });
    for (const Outline& piece : pieces) add_solid(piece, z, paint);
  }

  // A point without a value parts the area in two.
  void add_area(const Series& series, Depth z) {
    const Paint usual(plot_.model, series.index, {});
    Paint paint = usual;
    if (project_.flat() && data_.series.size() > 1)
      paint.fill.color = paint.fill.color.faded(.75);  // so that no area hides another
    Outline run;
    // One step more than there are points: the end of the series is a gap, too, and draws the last run.
    for (size_t point = 0; point <= series.points.size(); ++point) {
      ScenePoint place{NAN};
      if (point < series.points.size()) place = place_of(series.points[point]);
      if (shown(place)) {
        run.push_back(place);
        continue;
      }
      // A single point between gaps would have no area, so it gets half the width of its category.
      if (run.size() == 1) run = {run[0] - ScenePoint{slot() / 4}, run[0] + ScenePoint{slot() / 4}};
      if (!run.empty()) add_area_run(run, z, paint);
      if (project_.flat() && !run.empty()) add_run(run, {}, usual, {draw::Dashes::solid, usual.color, 1.5});
      run.clear();
    }
    add_points(series, z.front, usual, /*with_symbols=*/false);
  }

  // ---- Lines and points

  // A line through points without a gap, as far as it lies in the box. With depth it is a ribbon.
  void add_run(const Outline& run, Depth z, const Paint& paint, Stroke stroke) {
    if (!stroke.dashes) return;  // the style of the line is "none"
    Outline piece;
    const auto finish = [&] {
      const bool is_line = piece.size() > 1;
      const bool is_ribbon = is_line && z.back > z.front;
      if (is_ribbon) add_sides(piece, z, paint, /*facing=*/0);
      else if (is_line) add_shape({.points = seen(piece, 0), .closed = false, .stroke = stroke, .hit = paint.hit});
      piece.clear();
    };
    for (size_t i = 1; i < run.size(); ++i) {
      const auto part = clipped(run[i - 1], run[i]);
      const bool goes_on = part && !piece.empty() && piece.back() == part->first;
      if (!goes_on) finish();
      if (!part) continue;
      if (piece.empty()) piece.push_back(part->first);
      piece.push_back(part->second);
    }
    finish();
  }

  // Adds a series as a line. The style of a single point holds for the stretch of the line that leads to this point.
  void add_line(const Series& series, Depth z) {
    const Paint usual(plot_.model, series.index, {});
    Outline run;
    for (size_t point = 0; point < series.points.size(); ++point) {
      const ScenePoint place = place_of(series.points[point]);
      if (!shown(place) || plot_.model.has_own_style(series.index, point)) {
        add_run(run, z, usual, usual.line);
        if (shown(place) && !run.empty()) {
          const Paint own = paint_of(series, point, usual);
          add_run({run.back(), place}, z, own, own.line);
        }
        run.clear();
      }
      if (shown(place)) run.push_back(place);
    }
    add_run(run, z, usual, usual.line);

    // Symbols would hide a ribbon, and a line whose points are less than 12 pixels apart.
    const bool crowded = data_.form != Plotted::scatter && slot() * length() < 12;
    const bool is_ribbon = z.back != z.front;
    const bool with_symbols = !usual.line.dashes || (!crowded && !is_ribbon);
    add_points(series, (z.front + z.back) / 2, usual, with_symbols);
  }

  // Adds the points of a series. If `with_symbols` is false, only points with a style of their own, and those that no
  // line reaches, have a symbol. The pointer finds points without a symbol, too.
  void add_points(const Series& series, double z, const Paint& usual, bool with_symbols) {
    constexpr double radius = 3.2;  // of a symbol, in pixels
    // For the first point, `point - 1` is a vast number, for which the answer is false.
    const auto is_shown = [&](size_t point) {
      return point < series.points.size() && shown(place_of(series.points[point]));
    };
    for (size_t point = 0; point < series.points.size(); ++point) {
      const ScenePoint place = place_of(series.points[point]);
      if (!shown(place) || !in_box(place)) continue;
      const bool alone = data_.form != Plotted::area && !is_shown(point - 1) && !is_shown(point + 1);
      const Paint paint = paint_of(series, point, usual);
      const bool marked = with_symbols || alone || plot_.model.has_own_style(series.index, point);
      add_drop_lines(place, z);
      const int symbol = marked ? paint.symbol : 0;  // symbol 0 is invisible
      plot_.scene.add_symbol(seen(place, z), symbol, paint.color, radius, paint.hit);
    }
  }

  const Plot& plot_;
  const Plotted& data_;
  const Projection& project_;
};

}  // namespace

void add_marks(const Plot& plot) { Marks(plot).add(); }

}  // namespace kx::ravelin

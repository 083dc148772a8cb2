// Making room for the axes, and drawing them with their labels and grids.
#include "features/ravelin/charts/plot.h"

#include <numbers>

namespace kx::ravelin {
namespace {

// In pixels.
constexpr int32_t label_gap = 6;  // between an axis and its labels
constexpr int32_t title_gap = 3;
constexpr int32_t neighbour_gap = 6;  // at least, between the labels of an axis

bool is_one_of(GraphType type, std::initializer_list<GraphType> types) { return std::ranges::count(types, type); }

void accumulate(std::vector<Plotted::Point>& points) {
  double sum = 0;
  for (Plotted::Point& p : points) {
    if (std::isnan(p.value)) continue;
    sum += p.value;
    p.value = sum;
  }
}

// Each value becomes its percentage of all values, whatever their signs.
void as_shares(std::vector<Plotted::Point>& points) {
  double total = 0;
  for (const Plotted::Point& p : points)
    if (!std::isnan(p.value)) total += std::abs(p.value);
  if (!total) return;
  for (Plotted::Point& p : points) p.value = p.value / total * 100;
}

// Piles up the series of one category: positive values upwards and negative ones downwards.
void stack(std::vector<Plotted::Series>& all, size_t category, bool in_percent) {
  double total = 0;
  for (const Plotted::Series& series : all) {
    const double value = series.points[category].value;
    if (!std::isnan(value)) total += std::abs(value);
  }
  double top = 0;
  double bottom = 0;
  for (Plotted::Series& series : all) {
    Plotted::Point& p = series.points[category];
    if (std::isnan(p.value)) continue;
    double size = p.value;
    if (in_percent && total) size = size / total * 100;
    double& end = p.value < 0 ? bottom : top;
    if (end) p.foot = end;  // the first part begins at the origin, as bars outside of stacks do
    end += size;
    p.value = end;
  }
}

// Adds a tick where a mark meets its axis. `out` leads away from the picture, and is as long as the tick.
void add_tick(Scene& scene, ScenePoint foot, ScenePoint out, AxisLook::Ticks ticks, Color color) {
  const ScenePoint inner = ticks == AxisLook::outside ? foot : foot - out;
  const ScenePoint outer = ticks == AxisLook::inside ? foot : foot + out;
  scene.add_line(inner, outer, {draw::Dashes::solid, color});
}

// One of the two axes at the front: the one below the box or the one beside it, where the side wall is. Its title and
// labels take their room from the graph before the box is placed; all is drawn afterwards.
class Axis {
 public:
  Axis(Scene& scene, const GraphLook& graph, const AxisLook& look, bool below, GraphPart part)
      : scene_(scene), graph_(graph), look_(look), below_(below), right_(!below && graph.is_3d() && graph.rotation < 0),
        part_(part) {}

  Rect cut_beside(Rect& room, int32_t width) const { return right_ ? room.cut_right(width) : room.cut_left(width); }

  // A title that would take more than a quarter of the room is left out.
  void add_title(Rect& room) const {
    const GraphPart part = part_ == GraphPart::values_axis ? GraphPart::values_label : GraphPart::category_label;
    const int32_t longest = below_ ? room.width : room.height;
    Caption title = scene_.caption(look_.label_text.shown(look_.label), look_.label_text, longest, {part});
    if (!below_ && !title.degrees) title.degrees = 90;
    const draw::Size size = title.extent();
    if (title.text.empty()) return;
    const double along = int(title.align) / 2.;  // 0 at the axis' start, 1 at its end
    if (below_) {
      if (size.height > room.height / 4) return;
      const Rect strip = room.cut_bottom(size.height + title_gap);
      title.middle.x = strip.x + (strip.width - size.width) * along + size.width / 2.;
      title.middle.y = strip.bottom() - size.height / 2.;
    } else {
      if (size.width > room.width / 4) return;
      const Rect strip = cut_beside(room, size.width + title_gap);
      title.middle.x = strip.x + (right_ ? title_gap : 0) + size.width / 2.;
      title.middle.y = strip.bottom() - (strip.height - size.height) * along - size.height / 2.;
    }
    scene_.add_if_free(std::move(title));
  }

  // Chooses labels that fit along an axis of `length` pixels. If they don't fit level, they are broken into two lines
  // or slanted, and if that isn't enough, only some of the marks have a label. The labels may reach `deepest` pixels
  // away from the axis.
  void choose_labels(const Scale& scale, double length, int32_t deepest) {
    const std::vector<double>& marks = scale.marks();
    double pitch = length;  // from one mark to the next
    if (marks.size() > 1) pitch = length * std::abs(scale.at(marks[1]) - scale.at(marks[0]));
    const double line = draw::metrics(look_.text.font).height;
    // If each label needs `needed` pixels of the axis, one mark in so many has a label. The answer is a multiple of
    // `every`, which the script has chosen. 1e-6 and 1e7 keep the quotient finite and within a size_t.
    const auto stride_for = [&](double needed) {
      const auto stride = size_t(std::min(std::ceil(needed / std::max(pitch, 1e-6) / look_.every), 1e7));
      return std::max<size_t>(stride, 1) * size_t(look_.every);
    };
    size_t stride = stride_for(line);
    const bool runs_along = below_ && !look_.text.degrees;  // else the text leads away from the axis
    make_labels(scale, stride, runs_along ? int32_t(length) : deepest, look_.text.degrees);
    if (runs_along && scale.of_categories()) {
      const double room = pitch * double(stride);
      // Very short labels stay level: slanting them would gain little.
      const bool crowded = largest().width > 2.5 * line && step_needed() > room;
      const bool all_shown = stride == size_t(look_.every);
      if (crowded && all_shown && deepest >= 2 * line && break_labels(room)) return;
      // At 45 degrees, a text of this length reaches as far as `deepest`. Longer texts are cut short only if all labels
      // can be shown in this way.
      const int32_t longest = int32_t((deepest - line * .7) * std::numbers::sqrt2);
      const auto all_fit_slanted = [&] { return stride_for((line + 1) * std::numbers::sqrt2) == size_t(look_.every); };
      if (crowded && (largest().width <= longest || all_fit_slanted()))
        make_labels(scale, stride, longest, /*degrees=*/45);
    }
    // With a larger stride, other marks have a label, and their labels may be wider than those that were measured.
    while (!labels_.empty()) {
      const size_t wider = stride_for(step_needed());
      if (wider <= stride) break;
      stride = wider;
      make_labels(scale, stride, widest_, labels_[0].caption.degrees);
    }
  }

  // How many pixels the labels reach away from the axis.
  int32_t depth() const {
    if (labels_.empty()) return 0;
    const draw::Size size = largest();
    return label_gap + (below_ ? size.height : size.width);
  }
  // How far the last label may reach beyond the end of the axis.
  int32_t overhang(double length) const {
    if (labels_.empty()) return 0;
    const Label& last = labels_.back();
    if (below_ && last.caption.degrees > 0) return 0;  // the label hangs to the left of its mark
    const draw::Size size = last.caption.extent();
    const int32_t length_along = below_ ? size.width : size.height;
    return std::max(0, int32_t(length_along / 2. + 1 - (1 - last.place) * length));
  }

  void add_grid(const Projection& p, const Scale& scale) const {
    if (look_.minor_grid)
      for (const double place : scale.places_between(look_.minor_divisions))
        add_across(p, place, {look_.minor_grid, graph_.ink.faded(.05)});
    for (const double place : major_places(scale)) add_across(p, place, {look_.major_grid, graph_.ink.faded(.1)});
  }

  void add_lines(const Projection& p, const Scale& scale) const {
    const Color color = graph_.faint(.38);
    scene_.add_line(at(p, 0, 0, 0), at(p, 1, 0, 0), {look_.primary, color}, {part_});
    scene_.add_line(at(p, 0, 1, 1), at(p, 1, 1, 1), {look_.secondary, color});
    const bool zero_is_free = scale.origin() > 0 || p.flat();  // in a graph with depth, the floor may lie at zero
    if (scale.has_zero() && zero_is_free) add_across(p, scale.origin(), {look_.origin, color});
    const auto add_ticks = [&](AxisLook::Ticks ticks, double length, const std::vector<double>& places) {
      if (!ticks) return;
      for (const double place : places) add_tick(scene_, at(p, place, 0, 0), outward() * length, ticks, color);
    };
    add_ticks(look_.major_ticks, 4, major_places(scale));
    if (look_.minor_ticks) add_ticks(look_.minor_ticks, 2, scale.places_between(look_.minor_divisions));
  }

  // A label that would touch another text is left out.
  void add_labels(const Projection& p) {
    const int32_t column = largest().width;
    for (Label& label : labels_) {
      Caption& caption = label.caption;
      const ScenePoint foot = at(p, label.place, 0, 0);
      if (below_ && caption.degrees) {
        hang(caption, foot + ScenePoint{0, label_gap});
      } else if (below_) {
        // Depending on its alignment, a label begins, ends or has its middle below its mark.
        const double half = caption.size.width / 2.;
        const double across = (1 - int(caption.align)) * half;
        caption.middle = foot + ScenePoint{across, label_gap + 1 + caption.size.height / 2.};
        // A label that would leave the picture moves in.
        caption.middle.x = std::max(std::min(caption.middle.x, scene_.area.right() - half), half);
      } else {
        // The labels beside the box share a column. The far side of this column is the left one, unless the axis is at
        // the right.
        const double half = caption.extent().width / 2.;
        const draw::Align far_side = right_ ? draw::Align::right : draw::Align::left;
        const double to_middle = caption.align == far_side ? column - half : half;
        caption.middle = foot + outward() * (label_gap + to_middle);
      }
      scene_.add_if_free(caption);
    }
  }

 private:
  struct Label {
    Caption caption;
    double place;  // along the axis, from 0 to 1
  };

  // Makes a label for one mark in `stride`, at most `widest` pixels long. Where the format makes the same text of
  // several numbers or moments, only the first has it.
  void make_labels(const Scale& scale, size_t stride, int32_t widest, double degrees) {
    labels_.clear();
    widest_ = widest;
    std::u16string before;
    for (size_t i = 0; i < scale.marks().size(); i += stride) {
      const double mark = scale.marks()[i];
      GraphHit hit{part_};
      if (scale.of_categories()) hit = {.part = GraphPart::category, .point = int32_t(i) + 1};
      const std::u16string text = scale.label(mark, look_.text);
      if (!scale.of_categories() && !labels_.empty() && text == before) continue;
      before = text;
      labels_.push_back({scene_.caption(text, look_.text, widest, hit), scale.at(mark)});
      labels_.back().caption.degrees = degrees;
    }
  }

  // Breaks each label that needs it in two lines, at the blank nearest to its middle. False, and nothing changes, if
  // a label is still too wide.
  bool break_labels(double room) {
    std::vector<Label> broken = labels_;
    for (Label& label : broken) {
      if (label.caption.size.width + neighbour_gap <= room) continue;
      std::u16string text = label.caption.text;
      const size_t middle = text.size() / 2;
      const size_t before = text.rfind(u' ', middle);
      const size_t after = text.find(u' ', middle);
      if (before == text.npos && after == text.npos) return false;
      const bool is_after = before == text.npos || after - middle < middle - before;
      const size_t blank = is_after ? after : before;
      text[blank] = u'\n';
      label.caption = scene_.caption(std::move(text), look_.text, widest_, label.caption.hit);
      if (label.caption.size.width + neighbour_gap > room) return false;
    }
    labels_ = std::move(broken);
    return true;
  }

  draw::Size largest() const {
    draw::Size most;
    for (const Label& label : labels_)
      most = {std::max(most.width, label.caption.extent().width), std::max(most.height, label.caption.extent().height)};
    return most;
  }

  // How far neighbouring labels must be from each other along the axis, so that none touches another.
  double step_needed() const {
    double needed = 0;
    for (size_t i = 0; i < labels_.size(); ++i) {
      const Caption& c = labels_[i].caption;
      const Caption& next = labels_[std::min(i + 1, labels_.size() - 1)].caption;
      const double angle = (c.degrees + (below_ ? 0 : 90)) * std::numbers::pi / 180;  // from the axis to the text
      const bool centred = !c.degrees && c.align == draw::Align::center;
      const double width = centred ? (c.size.width + next.size.width) / 2. : c.size.width;
      // Slanted labels don't touch if there is a gap between them either along their text or across it.
      const double along_text = (width + neighbour_gap) / std::abs(std::cos(angle));
      const double across_text = (c.size.height + .5) / std::abs(std::sin(angle));
      needed = std::max(needed, std::min(along_text, across_text));
    }
    return needed;
  }

  // Places a slanted label so that it points at `foot` with its upper end. At the picture's edge it is cut short.
  void hang(Caption& caption, ScenePoint foot) const {
    const double angle = caption.degrees * std::numbers::pi / 180;
    const double sin = std::abs(std::sin(angle));
    const double cos = std::abs(std::cos(angle));
    const bool leftward = std::sin(angle) * std::cos(angle) > 0;
    const double to_edge = leftward ? foot.x : scene_.area.right() - foot.x;
    const double room = to_edge - caption.size.height * sin / 2 - 1;
    draw::Size& size = caption.size;
    size.width = int32_t(std::max(1., std::min<double>(size.width, room / std::max(cos, .01))));
    const double across = (leftward ? -cos : cos) * size.width / 2;
    caption.middle = foot + ScenePoint{across, (size.width * sin + size.height * cos) / 2};
  }

  // The places of grid lines and ticks: on an axis of categories where the labels are, on any other axis at all marks,
  // but at no more than some 500.
  std::vector<double> major_places(const Scale& scale) const {
    std::vector<double> places;
    if (scale.of_categories()) {
      for (const Label& label : labels_) places.push_back(label.place);
      return places;
    }
    const std::vector<double>& marks = scale.marks();
    const size_t stride = marks.size() / 500 + 1;
    for (size_t i = 0; i < marks.size(); i += stride) places.push_back(scale.at(marks[i]));
    return places;
  }

  // A place in the box by its distance along the axis and away from it, and its depth `z`. All go from 0 to 1.
  ScenePoint at(const Projection& p, double along, double away, double z) const {
    if (p.lying && !below_) along = 1 - along;  // categories beside the box run down
    if (below_) return p.in_box(along, away, z);
    return p.in_box(right_ ? 1 - away : away, along, z);
  }
  ScenePoint outward() const {
    if (below_) return {0, 1};
    return {right_ ? 1. : -1., 0};
  }

  // A line away from the axis: over the back wall, and on to the front over the floor or the side wall.
  void add_across(const Projection& p, double place, Stroke stroke) const {
    scene_.add_line(at(p, place, 0, 1), at(p, place, 1, 1), stroke);
    if (!p.flat()) scene_.add_line(at(p, place, 0, 0), at(p, place, 0, 1), stroke);
  }

  Scene& scene_;
  const GraphLook& graph_;
  const AxisLook& look_;
  const bool below_;      // else the axis stands beside the box
  const bool right_;      // the axis stands at the right of the box
  const GraphPart part_;  // what scripts hear when the pointer is on the axis
  std::vector<Label> labels_;
  int32_t widest_ = 0;  // the `widest` with which the labels were made
};

// Adds the walls of the box. The axis of the values says how the back wall looks, that of the categories the floor, and
// that of the series the side wall.
void add_walls(Scene& scene, const GraphLook& look, const Projection& p) {
  const double side = p.side_wall();
  const auto add = [&](const AxisLook& axis, Outline wall, Color usual) {
    scene.shapes.push_back({.points = wall, .fill = axis.shaded ? look.shade : usual});
    for (size_t i = 0; i < 4; ++i) scene.add_line(wall[i], wall[(i + 1) % 4], {axis.frame, look.faint(.38)});
  };
  const Outline back{p.in_box(0, 0, 1), p.in_box(0, 1, 1), p.in_box(1, 1, 1), p.in_box(1, 0, 1)};
  add(look.values, back, draw::transparent);
  if (p.flat()) return add(look.category, back, draw::transparent);
  add(look.category, {p.in_box(0, 0, 0), p.in_box(0, 0, 1), p.in_box(1, 0, 1), p.in_box(1, 0, 0)}, look.faint(.07));
  add(look.series, {p.in_box(side, 0, 0), p.in_box(side, 1, 0), p.in_box(side, 1, 1), p.in_box(side, 0, 1)},
      look.faint(.025));
}

// The axis that runs into the depth, along the edge of the floor that has no side wall. Flat graphs have none.
class SeriesAxis {
 public:
  SeriesAxis(Scene& scene, const GraphModel& model, const GraphLook& look, const Plotted& data, int32_t widest)
      : scene_(scene), graph_(look), look_(look.series), rows_(data.in_rows ? data.series.size() : 0) {
    if (!look.is_3d()) return;
    const size_t stride = (rows_ / 50 + 1) * size_t(look_.every);  // at most 50 labels
    for (size_t row = 0; row < rows_; row += stride) {
      const size_t index = data.series[row].index;
      const std::u16string name = look_.text.formatted(model.series()[index].label);
      labels_.emplace_back(scene.caption(look_.text.shown(name, {.series = name}), look_.text, widest,
                                         {GraphPart::series_axis, int32_t(index) + 1}),
                           (double(row) + .5) / double(rows_));
    }
    if (!look_.label.empty())
      title_ = scene.caption(look_.label_text.shown(look_.label), look_.label_text, widest, {GraphPart::series_label});
  }

  // How many pixels the labels and the title need beyond the edge of the back wall, which lies `shift` beside the
  // front.
  int32_t room_needed(double shift) const {
    double most = 0;
    if (title_) most = title_->extent().width + label_gap;
    for (const auto& [label, z] : labels_)
      most = std::max(most, label.extent().width + 2 * label_gap - std::abs(shift) * (1 - z));
    return int32_t(most);
  }

  void add_grid(const Projection& p) const {
    const double side = p.side_wall();  // the axis stands at the other side
    for (const auto& [label, z] : labels_) {
      scene_.add_line(p.in_box(0, 0, z), p.in_box(1, 0, z), {look_.major_grid, graph_.faint(.15)});
      const ScenePoint out{side ? -4. : 4., 0};
      if (look_.major_ticks) add_tick(scene_, p.in_box(1 - side, 0, z), out, look_.major_ticks, graph_.faint(.38));
    }
    if (p.flat()) return;
    scene_.add_line(p.in_box(1 - side, 0, 0), p.in_box(1 - side, 0, 1), {look_.primary, graph_.faint(.38)},
                    {GraphPart::series_axis});
    scene_.add_line(p.in_box(side, 1, 0), p.in_box(side, 1, 1), {look_.secondary, graph_.faint(.38)});
  }

  void add_labels(const Projection& p) {
    const double side = p.side_wall();
    const double outward = side ? -1 : 1;
    // Sets a text at the depth `z`, `gap` pixels beside the axis and `down` pixels lower.
    const auto add = [&](Caption caption, double z, double gap, double down) {
      const double across = outward * (gap + caption.extent().width / 2.);
      caption.middle = p.in_box(1 - side, 0, z) + ScenePoint{across, down};
      scene_.add_if_free(std::move(caption));
    };
    for (const auto& [label, z] : labels_) add(label, z, 2 * label_gap - 2, 2);
    if (title_) add(*title_, 1, label_gap - 2, -title_->extent().height);
  }

 private:
  Scene& scene_;
  const GraphLook& graph_;
  const AxisLook& look_;
  const size_t rows_;
  std::vector<std::pair<Caption, double>> labels_;  // with their depths
  std::optional<Caption> title_;
};

// How far the back of the box is shifted from the front. The more series stand behind each other, the farther it is, up
// to a third of the room.
ScenePoint depth_shift(const GraphLook& look, const Plotted& data, Rect room) {
  if (!look.is_3d()) return {};
  const double rows = data.in_rows ? std::clamp<double>(double(data.series.size()), 1, 4) : 1;
  const double length = std::min(room.width, room.height) * .2 * rows * look.depth;
  const ScenePoint shift{length * std::sin(look.rotation), -length * std::sin(look.elevation)};
  // A shift of 0 divides to infinity, which is no limit.
  return shift * std::min({1., room.width * .35 / std::abs(shift.x), room.height * .35 / std::abs(shift.y)});
}

}  // namespace

ScenePoint Projection::in_box(double across, double up, double z) const {
  const ScenePoint middle{front.x + front.width / 2., front.y + front.height / 2.};
  return middle + ScenePoint{(across - .5) * front.width, (.5 - up) * front.height} * (1 - shrink * z) + shift * z;
}

ScenePoint Projection::vanishing_point() const { return in_box(.5, .5, 0) + shift * (1 / std::max(shrink, 1e-4)); }

// `xs` and `values` turn whatever is plotted into numbers: moments and texts, too.
Plotted::Plotted(const GraphModel& model, const GraphLook& look) {
  using enum GraphType;
  const GraphType type = look.type;
  if (is_one_of(type, {GraphType::area, area_3d})) form = Form::area;
  else if (is_one_of(type, {GraphType::line, line_3d})) form = Form::line;
  else if (type == GraphType::scatter) form = Form::scatter;
  else form = Form::bar;
  lying = is_one_of(type, {GraphType::bar, stacked_bar, bar_3d, stacked_bar_3d});
  stacked = is_one_of(type, {stacked_bar, stacked_column, stacked_bar_3d, stacked_column_3d});
  in_rows = is_one_of(type, {area_3d, bar_3d, column_3d, line_3d});

  for (size_t index = 0; index < model.series().size(); ++index) {
    const bool overlay = model.style(index, /*point=*/{}, Style::overlay);
    std::vector<Series>& list = overlay ? overlays : series;
    std::vector<Point>& points = list.emplace_back(Series{index, {}}).points;
    for (size_t i = 0; i < model.point_count(index); ++i) {
      const double x = form == Form::scatter ? xs.number_of(model.x(index, i)) : double(i);
      points.push_back({x, values.number_of(model.value(index, i))});
    }
  }

  const bool all_null = values.type == type_void;
  const bool numbers = values.type == type_double || all_null;
  if (!numbers) stacked = false;  // moments and texts have no sum
  const auto prepare = [&](std::vector<Point>& points, bool part_of_stack) {
    for (Point& p : points)
      if (look.nulls_as_zero && std::isnan(p.value)) p.value = 0;
    if (look.values.percent && !part_of_stack) as_shares(points);
    if (look.values.cumulative) accumulate(points);
  };
  if (numbers) {
    for (Series& each : series) prepare(each.points, /*part_of_stack=*/stacked);
    for (Series& each : overlays) prepare(each.points, /*part_of_stack=*/false);
  }
  if (stacked)
    for (size_t i = 0; i < model.categories().size(); ++i) stack(series, i, look.values.percent);

  for (const auto* list : {&series, &overlays}) {
    for (const Series& each : *list) {
      for (const Point& p : each.points) {
        xs.include(p.x);
        values.include(p.value);
      }
    }
  }
}

// First titles, depth and labels take their room, then all is drawn from the back to the front.
void add_plot(Scene& scene, const GraphModel& model, const GraphLook& look, Rect room) {
  const Plotted data(model, look);
  Axis categories(scene, look, look.category, /*below=*/!data.lying, GraphPart::category_axis);
  Axis values(scene, look, look.values, /*below=*/data.lying, GraphPart::values_axis);
  Axis& below = data.lying ? values : categories;
  Axis& beside = data.lying ? categories : values;
  below.add_title(room);
  beside.add_title(room);

  // Labels may reach half way into the margin, but no more than 4 pixels.
  const int32_t edge = room.right() + std::min(4, (scene.area.right() - room.right()) / 2);
  const ScenePoint shift = depth_shift(look, data, room);
  SeriesAxis series(scene, model, look, data, room.width / 5);
  const int32_t sideways = int32_t(std::abs(shift.x));
  const int32_t line = draw::metrics(look.values.text.font).height;
  if (shift.x >= 0) room.cut_right(sideways + series.room_needed(shift.x));
  else room.cut_left(sideways + series.room_needed(shift.x));
  room.cut_top(int32_t(-shift.y) + line / 2);

  const int32_t steps_across = room.width / (5 * line);
  const int32_t steps_up = room.height / (2 * line);
  const bool from_zero = data.form == Plotted::bar || data.form == Plotted::area;
  const bool is_scatter = data.form == Plotted::scatter;
  Plot plot{.scene = scene,
            .model = model,
            .look = look,
            .data = data,
            .project = {},  // set below, when the labels have taken their room
            .categories = is_scatter ? Scale(data.xs, look.category, /*from_zero=*/false, steps_across)
                                     : Scale(model.categories()),
            .values = Scale(data.values, look.values, from_zero, data.lying ? steps_across : steps_up)};
  const Scale& below_scale = data.lying ? plot.values : plot.categories;
  const Scale& beside_scale = data.lying ? plot.categories : plot.values;

  // Each axis is shortened by the other's labels, so those beside the box are chosen twice: first as if the labels
  // below had a single line, which they usually have, and again when their height is known.
  const int32_t widest = room.width / 3;
  beside.choose_labels(beside_scale, room.height - line - label_gap, widest);
  beside.cut_beside(room, beside.depth());
  below.choose_labels(below_scale, room.width, room.height * 2 / 5);
  if (const int32_t beyond = below.overhang(room.width) - (edge - room.right()); beyond > 0) {
    room.cut_right(beyond);
    below.choose_labels(below_scale, room.width, room.height * 2 / 5);
  }
  room.cut_bottom(std::max(below.depth(), line / 2));
  beside.choose_labels(beside_scale, room.height, std::min(widest, beside.depth()));
  if (room.empty()) return;

  plot.project = {.front = room, .lying = data.lying, .shift = shift, .shrink = look.is_3d() ? look.perspective : 0};
  add_walls(scene, look, plot.project);
  categories.add_grid(plot.project, plot.categories);
  values.add_grid(plot.project, plot.values);
  series.add_grid(plot.project);
  categories.add_lines(plot.project, plot.categories);
  values.add_lines(plot.project, plot.values);
  add_marks(plot);
  values.add_labels(plot.project);
  categories.add_labels(plot.project);
  series.add_labels(plot.project);
}

}  // namespace kx::ravelin

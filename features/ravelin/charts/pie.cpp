// Pies, one for each series. Only positive values have a slice.
#include <numbers>

#include "features/ravelin/charts/scene.h"

namespace kx::ravelin {
namespace {

constexpr double full_turn = 2 * std::numbers::pi;

// The pie of one series. Its outermost slices and their labels decide how large it can be.
class Pie {
 public:
  Pie(Scene& scene, const GraphModel& model, const GraphLook& look, size_t series)
      : scene_(scene), model_(model), look_(look), series_(series) {}

  void add(Rect room) {
    cut_slices();
    make_labels(room.width / 4);
    fit(room);
    if (radius_ < 2) return;
    if (slices_.empty()) {
      const Outline ring = rim(/*tip=*/{}, 0, full_turn);
      scene_.shapes.push_back({.points = ring, .stroke = {draw::Dashes::solid, look_.faint(.15)}});
      return;
    }
    if (thickness_) add_sides();
    for (const Slice& slice : slices_) add_top(slice);
    add_labels();
  }

 private:
  struct Slice {
    size_t point;
    double from;  // angles in radians, with the clock from the top
    double to;
    double out;  // how far the slice is pulled out of the pie, in radii of the pie
    std::optional<Caption> label = {};
    double middle() const { return (from + to) / 2; }
    double share() const { return (to - from) / full_turn; }
  };

  void cut_slices() {
    const size_t count = model_.series().empty() ? 0 : model_.point_count(series_);
    // Each value is divided first, so that the sum of vast ones is still a number.
    const auto size = [&](size_t i) {
      const Datum& value = model_.value(series_, i);
      if (value.type != type_double) return 0.;
      return std::max(value.number, 0.) / double(count);
    };
    double total = 0;
    for (size_t i = 0; i < count; ++i) total += size(i);
    double angle = look_.rotation;
    for (size_t i = 0; i < count; ++i) {
      if (!size(i)) continue;
      const double from = angle;
      angle += size(i) / total * full_turn;
      slices_.push_back({i, from, angle, model_.style(series_, i, Style::explode) / 100.});
    }
  }

  // Each slice shows its amount, and its name unless a legend tells that. Slivers have no label.
  void make_labels(int32_t widest) {
    const TextLook& look = look_.pie_text;
    if (widest < 2 * look.font.height) return;
    const Text format = look.format;
    const bool in_percent = format.empty() || format.find(u'%') != format.npos;
    for (Slice& slice : slices_) {
      if (slice.share() < .01) continue;
      const double value = model_.value(series_, slice.point).number;
      const std::u16string name = look_.category.text.formatted(model_.categories()[slice.point]);
      std::u16string text = look.formatted(in_percent ? slice.share() : value, u"0%");
      if (!look_.legend && !name.empty()) {
        text = name + u' ' + text;
        if (draw::measure(text, look.font).width > widest) text[name.size()] = u'\n';
      }
      const TextAbout about{model_.series()[series_].name, name, value, slice.share() * 100};
      const GraphHit hit{GraphPart::category, int32_t(series_) + 1, int32_t(slice.point) + 1};
      slice.label = scene_.caption(look.shown(text, about), look, widest, hit);
    }
  }

  // Around the pie there must be room for the largest label on each side.
  void fit(Rect room) {
    draw::Size label;  // as wide as the widest and as high as the highest
    double out = 0;
    for (const Slice& slice : slices_) {
      out = std::max(out, slice.out);
      if (!slice.label) continue;
      const draw::Size size = slice.label->extent();
      label = {std::max(label.width, size.width), std::max(label.height, size.height)};
    }
    double side = 0;  // the height of the pie's side in the picture, in radii
    if (look_.is_3d()) {
      squash_ = std::max(std::sin(look_.elevation), .1);
      shrink_ = look_.perspective / 2;
      side = .22 * look_.depth * std::cos(look_.elevation);
    }
    const double reach = (1 + out) * (1 + shrink_);  // in radii, from the middle to the farthest slice
    // Some pixels stay free around the labels.
    const double by_width = (room.width / 2. - label.width - 6) / reach;
    const double by_height = (room.height - 2 * label.height - 8) / (2 * reach * squash_ + side);
    radius_ = std::min(by_width, by_height);
    // The pie gets no smaller than about half of what it would be without labels. Labels that then find no room are
    // left out.
    const double least = std::min(room.width, room.height) / (2 * reach + side) * .55;
    if (radius_ < least) radius_ = least;
    thickness_ = side * radius_;
    middle_ = {room.x + room.width / 2., room.y + (room.height - thickness_) / 2};
  }

  // Where a place on the pie's top lies in the picture. Places on the top are counted in radii from its middle.
  ScenePoint seen(ScenePoint p) const {
    return middle_ + ScenePoint{p.x * (1 + shrink_ * p.y), p.y * squash_} * radius_;
  }
  static ScenePoint toward(double angle) { return {std::sin(angle), -std::cos(angle)}; }
  // The corner of a slice that lies in the middle of the pie, unless the slice is pulled out.
  static ScenePoint tip(const Slice& slice) {
    const bool is_all = slice.share() > .9999;  // there is nothing to pull it out of
    return toward(slice.middle()) * (is_all ? 0 : slice.out);
  }

  // The round edge of a slice, with more corners the longer it is.
  Outline rim(ScenePoint tip, double from, double to) const {
    const int steps = int((to - from) * std::sqrt(radius_) * 2) + 1;
    Outline points;
    for (int i = 0; i <= steps; ++i) points.push_back(seen(tip + toward(std::lerp(from, to, double(i) / steps))));
    return points;
  }

  // Adds the sides that face the front, the farthest first. A slice's outline runs with the clock, so its edge leads to
  // the left above such a side.
  void add_sides() {
    std::vector<std::pair<double, Shape>> sides;
    for (const Slice& slice : slices_) {
      const Paint paint(model_, series_, slice.point);
      Outline edge = rim(tip(slice), slice.from, slice.to);
      edge.insert(edge.begin(), seen(tip(slice)));
      edge.push_back(seen(tip(slice)));
      for (size_t i = 1; i < edge.size(); ++i) {
        const ScenePoint a = edge[i - 1];
        const ScenePoint b = edge[i];
        const ScenePoint down{0, thickness_};
        const bool faces_front = a.x > b.x;
        if (!faces_front) continue;
        // The faces where the slice was cut reach far back, and so come before the outer sides beside them.
        const bool is_cut = i == 1 || i + 1 == edge.size();
        const double order = is_cut ? std::min(a.y, b.y) : std::max(a.y, b.y);
        const Stroke stroke{draw::Dashes::solid, paint.shade, 1.2};
        sides.push_back(
            {order, {.points = {a, b, b + down, a + down}, .fill = paint.shade, .stroke = stroke, .hit = paint.hit}});
      }
    }
    std::ranges::stable_sort(sides, {}, [](const auto& side) { return side.first; });
    for (auto& [depth, side] : sides) scene_.shapes.push_back(std::move(side));
  }

  void add_top(const Slice& slice) {
    const Paint paint(model_, series_, slice.point);
    Outline outline = rim(tip(slice), slice.from, slice.to);
    if (slices_.size() > 1) outline.push_back(seen(tip(slice)));  // a lone slice is a full circle
    // Flat slices that aren't too narrow are parted by a line in the colour of the ground.
    const bool parted = !thickness_ && slice.share() * full_turn * radius_ > 6;
    Stroke edge = paint.edge;
    if (!edge.dashes && parted) edge = {draw::Dashes::solid, look_.back};
    scene_.shapes.push_back({.points = std::move(outline), .fill = paint.fill, .stroke = edge, .hit = paint.hit});
  }

  // The labels of the largest slices are placed first, since a label is left out if there is no room for it.
  void add_labels() {
    std::ranges::stable_sort(slices_, std::greater(), &Slice::share);
    for (Slice& slice : slices_) {
      if (slice.label) add_label(slice);
    }
  }

  // Where another label is in the way, this one moves along the edge, or away from it, and a line leads to it.
  void add_label(Slice& slice) {
    const double own = slices_.size() > 1 ? slice.middle() : full_turn / 4;  // a lone label stands at the right
    const ScenePoint start = edge_of(slice, own);
    const draw::Size size = slice.label->extent();
    for (const double away : {0., 1., 2.}) {  // in heights of the label
      for (const double turn : {0., .12, -.12, .24, -.24, .36, -.36, .48, -.48}) {
        const ScenePoint way = toward(own + turn);
        // The label touches the edge with its nearest side or corner.
        const double across = std::clamp(way.x * 2, -1., 1.) * (size.width / 2. + 4);
        const double down = std::clamp(way.y * 1.5, -1., 1.) * (size.height / 2. + 3);
        const ScenePoint middle = edge_of(slice, own + turn) + ScenePoint{across, down} + way * (away * size.height);
        slice.label->middle = middle;
        if (!scene_.add_if_free(*slice.label)) continue;
        const bool moved = away || turn;
        const ScenePoint end{std::clamp(start.x, middle.x - size.width / 2., middle.x + size.width / 2.),
                             std::clamp(start.y, middle.y - size.height / 2., middle.y + size.height / 2.)};
        if (moved) scene_.add_line(start, end, {draw::Dashes::solid, look_.faint(.38)});
        return;
      }
    }
  }

  // Where a label touches the pie. In front of a pie with depth, labels stand below its side.
  ScenePoint edge_of(const Slice& slice, double angle) const {
    const ScenePoint way = toward(angle);
    const double below = way.y > 0 ? thickness_ * std::min(1., way.y * 4) : 0;
    return seen(tip(slice) + way) + ScenePoint{0, below};
  }

  Scene& scene_;
  const GraphModel& model_;
  const GraphLook& look_;
  const size_t series_;
  std::vector<Slice> slices_;
  ScenePoint middle_;
  double radius_ = 0;
  double squash_ = 1;     // the height of the round top in the picture, for a width of 1
  double shrink_ = 0;     // how much narrower the far edge is: .1 for a tenth
  double thickness_ = 0;  // in pixels; 0: flat
};

}  // namespace

// Sets the pies in rows, so many beside each other that they become as large as they can.
void add_pies(Scene& scene, const GraphModel& model, const GraphLook& look, Rect room) {
  const int32_t count = std::max(int32_t(model.series().size()), 1);  // without series, an empty ring
  const auto rows_for = [count](int32_t columns) { return (count + columns - 1) / columns; };
  const auto side_for = [&](int32_t columns) {
    return std::min(room.width / columns, room.height / rows_for(columns));
  };
  int32_t columns = 1;
  for (int32_t tried = 2; tried <= count; ++tried)
    if (side_for(tried) > side_for(columns)) columns = tried;
  const draw::Size size{room.width / columns, room.height / rows_for(columns)};
  for (int32_t i = 0; i < count; ++i) {
    const int32_t column = i % columns;
    const int32_t row = i / columns;
    Rect cell{room.x + column * size.width, room.y + row * size.height, size.width, size.height};
    if (count > 1 && size.height > 50) {
      const std::u16string name = look.series.text.formatted(model.series()[size_t(i)].label);
      Caption caption = scene.caption(look.series.text.shown(name, {.series = name}), look.series.text, size.width - 4,
                                      {GraphPart::series, i + 1});
      // A high cell keeps only its middle, so that the name stands close to the pie.
      cell = cell.middle(cell.width, std::min(cell.height, cell.width + caption.extent().height));
      const Rect strip = cell.cut_top(caption.extent().height);
      caption.middle = {strip.x + strip.width / 2., strip.y + strip.height / 2.};
      scene.add_if_free(std::move(caption));
    }
    Pie(scene, model, look, size_t(i)).add(cell);
  }
}

}  // namespace kx::ravelin

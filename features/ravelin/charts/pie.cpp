// Pies, one for each series. Only positive values have a slice.
#include <numbers>

#include "features/ravelin/charts/scene.h"

namespace kx::ravelin {
namespace {

constexpr double full_turn = 2 * std::numbers::pi;

class Pie {
 public:
  Pie(Scene& scene, const GraphModel& model, const GraphLook& look, size_t series)
      : scene_(scene), model_(model), look_(look), series_(series) {}

  void add(Rect room) {
    cut_slices();
    make_labels(room.width / 4);
    fit(room);
    if (radius_ < 2) return;
    if (slices_.empty())
      return scene_.shapes.push_back({rim({}, 0, full_turn), true, {}, {draw::Dashes::solid, look_.faint(.15)}});
    if (thickness_) add_sides();
    for (const Slice& slice : slices_) add_top(slice);
    add_labels();
  }

 private:
  struct Slice {
    size_t point;
    double from;  // angles with the clock from the top
    double to;
    double out;  // how far it is pulled out, in radii
    std::optional<Caption> label = {};
    double middle() const { return (from + to) / 2; }
    double share() const { return (to - from) / full_turn; }
  };

  void cut_slices() {
    const size_t count = model_.series().empty() ? 0 : model_.point_count(series_);
    // Each is divided first, so that vast values have a sum.
    const auto size = [&](size_t i) {
      const Datum& value = model_.value(series_, i);
      return value.type == type_double ? std::max(value.number, 0.) / double(count) : 0;
    };
    double total = 0;
    double angle = look_.rotation;
    for (size_t i = 0; i < count; ++i) total += size(i);
    for (size_t i = 0; i < count; ++i) {
      if (!size(i)) continue;
      const double from = angle;
      angle += size(i) / total * full_turn;
      slices_.push_back({i, from, angle, model_.style(series_, i, Style::explode) / 100.});
    }
  }

  // The legend tells the names; without one the labels do.
  void make_labels(int32_t widest) {
    for (Slice& slice : slices_) {
      if (slice.share() < .01 || widest < 2 * look_.pie_text.font.height) continue;
      const double value = model_.value(series_, slice.point).number;
      const std::u16string name = look_.category.text.formatted(model_.categories()[slice.point]);
      const Text format = look_.pie_text.format;
      const bool in_percent = format.empty() || format.find(u'%') != format.npos;
      const std::u16string amount = look_.pie_text.formatted(in_percent ? slice.share() : value, u"0%");
      std::u16string text = look_.legend || name.empty() ? amount : name + u' ' + amount;
      if (text != amount && draw::measure(text, look_.pie_text.font).width > widest) text[name.size()] = u'\n';
      slice.label =
          scene_.caption(look_.pie_text.shown(text, {model_.series()[series_].name, name, value, slice.share() * 100}),
                         look_.pie_text, widest, {GraphPart::category, int32_t(series_) + 1, int32_t(slice.point) + 1});
    }
  }

  void fit(Rect room) {
    draw::Size label;
    double out = 0;
    for (const Slice& slice : slices_) {
      out = std::max(out, slice.out);
      if (!slice.label) continue;
      const draw::Size size = slice.label->extent();
      label = {std::max(label.width, size.width), std::max(label.height, size.height)};
    }
    double side = 0;  // in radii
    if (look_.is_3d()) {
      squash_ = std::max(std::sin(look_.elevation), .1);
      shrink_ = look_.perspective / 2;
      side = .22 * look_.depth * std::cos(look_.elevation);
    }
    const double reach = (1 + out) * (1 + shrink_);
    radius_ = std::min((room.width / 2. - label.width - 6) / reach,
                       (room.height - 2 * label.height - 8) / (2 * reach * squash_ + side));
    // Labels that leave less than this are rather lost than the pie.
    const double least = std::min(room.width, room.height) / (2 * reach + side) * .55;
    if (radius_ < least) radius_ = least;
    thickness_ = side * radius_;
    middle_ = {room.x + room.width / 2., room.y + (room.height - thickness_) / 2};
  }

  // Of a place on the pie's top, in radii from its middle.
  ScenePoint seen(ScenePoint p) const {
    return middle_ + ScenePoint{p.x * (1 + shrink_ * p.y), p.y * squash_} * radius_;
  }
  static ScenePoint toward(double angle) { return {std::sin(angle), -std::cos(angle)}; }
  static ScenePoint tip(const Slice& slice) { return toward(slice.middle()) * (slice.share() > .9999 ? 0 : slice.out); }

  Outline rim(ScenePoint tip, double from, double to) const {
    const int steps = int((to - from) * std::sqrt(radius_) * 2) + 1;
    Outline points;
    for (int i = 0; i <= steps; ++i) points.push_back(seen(tip + toward(std::lerp(from, to, double(i) / steps))));
    return points;
  }

  // The sides that face the front, from the back on.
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
        const bool cut_face = i == 1 || i + 1 == edge.size();
        if (a.x > b.x)
          sides.push_back(
              {cut_face ? std::min(a.y, b.y) : std::max(a.y, b.y),
               {{a, b, b + down, a + down}, true, paint.shade, {draw::Dashes::solid, paint.shade, 1.2}, paint.hit}});
      }
    }
    std::ranges::stable_sort(sides, {}, [](const auto& side) { return side.first; });
    for (auto& [depth, side] : sides) scene_.shapes.push_back(std::move(side));
  }

  void add_top(const Slice& slice) {
    const Paint paint(model_, series_, slice.point);
    Outline outline = rim(tip(slice), slice.from, slice.to);
    if (slices_.size() > 1) outline.push_back(seen(tip(slice)));
    const bool parted = !thickness_ && slice.share() * full_turn * radius_ > 6;
    const bool has_edge = paint.edge.dashes || !parted;
    const Stroke edge = has_edge ? paint.edge : Stroke{draw::Dashes::solid, look_.back};
    scene_.shapes.push_back({std::move(outline), true, paint.fill, edge, paint.hit});
  }

  // The largest slices come first to where there is room.
  void add_labels() {
    std::ranges::stable_sort(slices_, std::greater(), &Slice::share);
    for (Slice& slice : slices_) {
      if (!slice.label) continue;
      const ScenePoint way = toward(slices_.size() > 1 ? slice.middle() : full_turn / 4);
      const draw::Size size = slice.label->extent();
      const double below = way.y > 0 ? thickness_ * std::min(1., way.y * 4) : 0;
      const ScenePoint edge = seen(tip(slice) + way) + ScenePoint{0, below};
      slice.label->middle = edge + ScenePoint{std::clamp(way.x * 2, -1., 1.) * (size.width / 2. + 4),
                                              std::clamp(way.y * 1.5, -1., 1.) * (size.height / 2. + 3)};
      scene_.add_if_free(*slice.label);
    }
  }

  Scene& scene_;
  const GraphModel& model_;
  const GraphLook& look_;
  const size_t series_;
  std::vector<Slice> slices_;
  ScenePoint middle_;
  double radius_ = 0;
  double squash_ = 1;
  double shrink_ = 0;
  double thickness_ = 0;
};

}  // namespace

void add_pies(Scene& scene, const GraphModel& model, const GraphLook& look, Rect room) {
  const int32_t count = std::max(int32_t(model.series().size()), 1);  // an empty ring for none
  const auto rows_for = [count](int32_t columns) { return (count + columns - 1) / columns; };
  const auto side_for = [&](int32_t columns) {
    return std::min(room.width / columns, room.height / rows_for(columns));
  };
  int32_t columns = 1;
  for (int32_t tried = 2; tried <= count; ++tried)
    if (side_for(tried) > side_for(columns)) columns = tried;
  for (int32_t i = 0; i < count; ++i) {
    const draw::Size size{room.width / columns, room.height / rows_for(columns)};
    Rect cell{room.x + i % columns * size.width, room.y + i / columns * size.height, size.width, size.height};
    if (count > 1 && size.height > 50) {
      const std::u16string name = look.series.text.formatted(model.series()[size_t(i)].label);
      Caption caption = scene.caption(look.series.text.shown(name, {.series = name}), look.series.text, size.width - 4,
                                      {GraphPart::series, i + 1});
      cell = cell.middle(cell.width, std::min(cell.height, cell.width + caption.extent().height));
      const Rect strip = cell.cut_top(caption.extent().height);
      caption.middle = {strip.x + strip.width / 2., strip.y + strip.height / 2.};
      scene.add_if_free(std::move(caption));
    }
    Pie(scene, model, look, size_t(i)).add(cell);
  }
}

}  // namespace kx::ravelin

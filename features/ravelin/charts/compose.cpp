// Composes a graph: first the title and the legend, which all types have, then the data in the room that is left.
#include "features/ravelin/charts/scene.h"

namespace kx::ravelin {
namespace {

// In pixels.
constexpr int32_t swatch_room = 15;      // for the swatch in front of a name: a bit of line or a little square
constexpr double swatch_middle = 5;      // from the left of that room
constexpr int32_t entry_gap = 14;        // between entries of the legend that share a row
constexpr int32_t row_gap = 3;           // between rows of the legend
constexpr int32_t gap_beside_data = 10;  // between the data and a legend to their left or right
constexpr int32_t gap_above_data = 6;    // between the data and a title or legend above or below them

bool is_pie(GraphType type) { return type == GraphType::pie || type == GraphType::pie_3d; }

// How much of the spare room lies to the left of a text or box with that alignment.
int32_t aligned(draw::Align align, int32_t spare) {
  if (align == draw::Align::left) return 0;
  if (align == draw::Align::center) return spare / 2;
  return spare;
}

// A title that would take more than half of the graph is left out.
void add_title(Scene& scene, const GraphLook& look, Rect& room) {
  Caption title = scene.caption(look.title_text.shown(look.title), look.title_text, room.width, {GraphPart::title});
  const draw::Size size = title.extent();
  if (title.text.empty() || size.height > room.height / 2) return;
  title.middle = {room.x + aligned(title.align, room.width - size.width) + size.width / 2., room.y + size.height / 2.};
  if (scene.add_if_free(std::move(title))) room.cut_top(size.height + gap_above_data);
}

// Shows which colour belongs to which series or, in pies, to which category. If there isn't room for all, the last
// entry tells how many are missing.
class Legend {
 public:
  Legend(Scene& scene, const GraphModel& model, const GraphLook& look) : scene_(scene), model_(model), look_(look) {}

  void add(Rect& room) {
    const bool beside = look_.legend == GraphLook::left || look_.legend == GraphLook::right;
    if (beside) fill_beside(room);
    else fill_rows({room.width, room.height / 4}, /*own_rows=*/false);
    if (rows_.empty()) return;

    draw::Size size;
    for (const Row& row : rows_) {
      size.width = std::max(size.width, row.width);
      size.height += row.height;
    }
    const Rect strip = cut_strip(room, size);
    const int32_t spare = strip.width - size.width;  // only the gap, if the legend stands beside the data
    int32_t x = spare / 2;
    if (!beside) x = aligned(look_.legend_text.align, spare);
    const Rect box{strip.x + x, strip.y + (strip.height - size.height) / 2, size.width, size.height};
    // An invisible shape lets the pointer find the legend between its texts, too.
    scene_.shapes.push_back({.points = outline_of(box), .hit = {GraphPart::legend}});
    int32_t y = box.y;
    for (Row& row : rows_) {
      int32_t indent = 0;
      if (!beside) indent = aligned(look_.legend_text.align, box.width - row.width);
      place(row, box.x + indent, y + row.height / 2.);
      y += row.height;
    }
  }

 private:
  struct Entry {
    Caption caption;
    std::optional<size_t> index;  // of the series or category whose swatch stands in front of the text
    int32_t width() const { return caption.extent().width + (index ? swatch_room : 0); }
  };
  struct Row {
    std::vector<Entry> entries;
    int32_t width = 0;
    int32_t height = 0;
  };

  Rect cut_strip(Rect& room, draw::Size size) const {
    switch (look_.legend) {
      case GraphLook::left: return room.cut_left(size.width + gap_beside_data);
      case GraphLook::right: return room.cut_right(size.width + gap_beside_data);
      case GraphLook::top: return room.cut_top(size.height + gap_above_data);
      default: return room.cut_bottom(size.height + gap_above_data);
    }
  }

  size_t count() const {
    const bool by_category = is_pie(look_.type) && !model_.series().empty();
    if (by_category) return model_.categories().size();
    return model_.series().size();
  }

  Entry entry(size_t index, int32_t widest) const {
    const bool pie = is_pie(look_.type);
    const Datum& label = pie ? model_.categories()[index] : model_.series()[index].label;
    const std::u16string name = look_.legend_text.formatted(label);
    TextAbout about;
    GraphHit hit{GraphPart::legend};  // what scripts hear when the pointer is on the entry; they count from 1
    if (pie) {
      about.category = name;
      hit.point = int32_t(index) + 1;
    } else {
      about.series = name;
      hit.series = int32_t(index) + 1;
    }
    const std::u16string text = look_.legend_text.shown(name, about);
    return {scene_.caption(text, look_.legend_text, widest - swatch_room, hit), index};
  }

  // False if there is no room for the entry.
  bool append(Entry entry, draw::Size most, bool own_row) {
    const int32_t height = entry.caption.extent().height + row_gap;
    const bool fits_behind = !rows_.empty() && rows_.back().width + entry_gap + entry.width() <= most.width;
    if (own_row || !fits_behind) {
      int32_t used = height;
      for (const Row& row : rows_) used += row.height;
      if (used > most.height) return false;
      rows_.emplace_back();
    }
    Row& row = rows_.back();
    row.width += entry.width() + (row.entries.empty() ? 0 : entry_gap);
    row.height = std::max(row.height, height);
    row.entries.push_back(std::move(entry));
    return true;
  }

  void drop_last() {
    Row& row = rows_.back();
    row.width -= row.entries.back().width() + entry_gap;  // the first entry has no gap, but its row is dropped with it
    row.entries.pop_back();
    if (row.entries.empty()) rows_.pop_back();
  }

  void fill_rows(draw::Size most, bool own_rows) {
    // An entry without a swatch.
    const auto plain = [&](std::u16string text, const TextLook& how, GraphPart part) {
      return Entry{.caption = scene_.caption(std::move(text), how, most.width, {part}), .index = {}};
    };
    // The legend begins with the label of the series, unless the series have an axis, as in graphs with depth.
    const AxisLook& series = look_.series;
    const bool has_series = count() && !is_pie(look_.type);
    if (has_series && !series.label.empty() && !look_.is_3d()) {
      const std::u16string label = series.label_text.shown(series.label);
      append(plain(label, series.label_text, GraphPart::series_label), most, own_rows);
    }
    size_t shown = 0;
    while (shown < count() && append(entry(shown, most.width), most, own_rows)) ++shown;

    // If some entries are missing, the last ones that are shown make room for a text such as "5 more".
    const auto append_rest = [&] {
      const std::u16string rest = format_text(u"%d more", count() - shown);
      return append(plain(rest, look_.legend_text, GraphPart::legend), most, own_rows);
    };
    while (shown && shown < count() && !append_rest()) {
      drop_last();
      --shown;
    }
  }

  // A legend beside the graph gets half of the room if that shows all names whole. If some are cut anyway, a third has
  // to be enough.
  void fill_beside(Rect room) {
    const int32_t half = room.width / 2;
    fill_rows({half, room.height}, /*own_rows=*/true);
    if (std::ranges::none_of(rows_, [&](const Row& row) { return row.width >= half; })) return;
    rows_.clear();
    fill_rows({room.width / 3, room.height}, /*own_rows=*/true);
  }

  // Adds the entries of a row to the scene, from `x` to the right. `y` is the middle of their height.
  void place(Row& row, int32_t x, double y) {
    for (Entry& each : row.entries) {
      if (each.index) add_swatch(*each.index, {x + swatch_middle, y}, each.caption.hit);
      x += each.width();
      each.caption.middle = {x - each.caption.extent().width / 2., y};  // the name ends where its entry does
      scene_.add_if_free(std::move(each.caption));
      x += entry_gap;
    }
  }

  void add_swatch(size_t index, ScenePoint at, GraphHit hit) {
    const bool pie = is_pie(look_.type);
    const Paint paint = pie ? Paint(model_, /*series=*/0, /*point=*/index) : Paint(model_, index, /*point=*/{});
    const bool is_overlay = !pie && model_.style(index, {}, Style::overlay);
    const bool is_line = look_.type == GraphType::line || look_.type == GraphType::scatter || is_overlay;
    if (is_line) {
      // The line is a hair off the horizontal: add_line() would move an exactly horizontal line away from the symbol's
      // middle.
      const Stroke line{.dashes = paint.line.dashes, .color = paint.color, .width = 2};
      scene_.add_line(at - ScenePoint{6, .01}, at + ScenePoint{6, 0}, line, hit);
      return scene_.add_symbol(at, paint.symbol, paint.color, /*radius=*/3, hit);
    }
    const Rect square{int32_t(at.x) - 4, int32_t(at.y) - 4, 9, 9};
    const Stroke edge{.dashes = paint.edge.dashes, .color = paint.edge.color};
    scene_.shapes.push_back({.points = outline_of(square), .fill = paint.fill, .stroke = edge, .hit = hit});
  }

  Scene& scene_;
  const GraphModel& model_;
  const GraphLook& look_;
  std::vector<Row> rows_;
};

}  // namespace

// Only a scatter graph shows series that are lists of points. For all other types, the lists are made into a table
// first.
Scene compose(const GraphModel& model, const GraphLook& look, draw::Size size) {
  if (model.is_lists() && look.type != GraphType::scatter) return compose(model.as_table(), look, size);
  constexpr int32_t longest_side = 30'000;  // in pixels
  const Rect area{0, 0, std::min(size.width, longest_side), std::min(size.height, longest_side)};
  Scene scene{.area = area, .back = look.back, .for_paper = look.for_paper};
  // A margin of 1 to 10 pixels, as the size allows.
  Rect room = scene.area.inset(std::clamp(std::min(size.width, size.height) / 25, 1, 10));
  add_title(scene, look, room);
  if (look.legend != GraphLook::no_legend) Legend(scene, model, look).add(room);
  if (room.width < 8 || room.height < 8) return scene;  // too small for any data
  if (is_pie(look.type)) add_pies(scene, model, look, room);
  else add_plot(scene, model, look, room);
  return scene;
}

}  // namespace kx::ravelin

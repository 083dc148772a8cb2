// What a graph shows: series by categories with a value or null at each crossing, or series that are lists of x and y.
// Places count from 0 here. A function that can't do its work answers nothing or false, and changes nothing.
#pragma once
#include <map>
#include <memory>
#include <unordered_map>
#include <vector>

#include "features/ravelin/graphs/datum.h"

namespace kx::ravelin {

// The enumerations that scripts have for these, in their order.
// clang-format off
enum class GraphType : uint8_t {
  area = 1, bar, column, line, pie, scatter, stacked_bar, stacked_column,
  area_3d, bar_3d, column_3d, line_3d, pie_3d, stacked_bar_3d, stacked_column_3d, block_3d
};
enum class GraphPart : uint8_t {
  itself, series, category, data, title, legend, series_axis, category_axis, values_axis,
  series_label, category_label, values_label
};
// clang-format on
enum class Order : uint8_t { unsorted, ascending, descending };
constexpr GraphType graph_type(int code) {
  const bool exists = code >= int(GraphType::area) && code <= int(GraphType::block_3d);
  return exists ? GraphType(code) : GraphType::column;
}
constexpr Order order_of(int code) {
  const bool exists = code == 1 || code == 2;
  return exists ? Order(code) : Order::unsorted;
}

// What a script has chosen for a series or a point. `shade` is the colour of sides and outlines. A series with
// `overlay` is a line over the others.
struct Style {
  enum Key { foreground, background, shade, fill, symbol, line, width, explode, overlay, keys };
  std::optional<int32_t> chosen[keys];
};

// Styles are kept by the names of series and points, so that they outlast data that is built anew.
struct SeriesStyles {
  Style own;
  std::unordered_map<std::u16string, Style> points;
};
using Styles = std::map<std::u16string, SeriesStyles>;

struct TableMeasures;  // charts/crosstab.cpp

class GraphModel {
 public:
  using Place = std::optional<size_t>;
  static constexpr size_t most_crossings = 2'000'000;

  struct Point {
    Datum value;
    Datum x;         // x and id only in lists
    int32_t id = 0;  // tells points apart that have the same x
  };
  struct Series {
    Datum label;
    std::u16string name;
    std::vector<Point> points;  // crossings beyond them are null
  };
  struct Settings {
    GraphType type = GraphType::column;
    Order series_order = Order::unsorted;
    Order category_order = Order::unsorted;
    AxisType series_type = AxisType::any;
    AxisType category_type = AxisType::any;
    AxisType value_type = AxisType::any;
  };

  explicit GraphModel(std::shared_ptr<Styles> styles = std::make_shared<Styles>()) : styles_(std::move(styles)) {}
  const Settings& settings() const { return settings_; }
  void configure(const Settings&);  // sorts what is there
  // Whether the series are lists. An empty model has the shape that its type wants; a model with data keeps the shape
  // in which the data came.
  bool is_lists() const { return lists_; }
  GraphModel as_table() const;  // lists with their x as categories

  const std::vector<Series>& series() const { return series_; }
  const std::vector<Datum>& categories() const { return categories_; }
  size_t point_count(size_t series) const {
    if (lists_) return series_[series].points.size();
    return categories_.size();
  }
  bool has_point(size_t series, size_t point) const { return series < series_.size() && point < point_count(series); }
  const Datum& value(size_t series, size_t point) const;
  const Datum& x(size_t series, size_t point) const {
    if (lists_) return series_[series].points[point].x;
    return categories_[point];
  }
  Place find_series(Text name) const;
  Place find_category(const Datum&) const;

  // Without a place, a label that exists is found, and a new label goes to the end. With a place, the label must be
  // new. In a sorted graph the sort decides over any place.
  Place add_series(const Datum& label, Place = {});
  void hide_label(size_t series) { series_[series].label = Datum(Text()); }  // people don't see the series' name
  Place add_category(const Datum&, Place = {});
  // `key` is the category, or x in lists. Without a key, the value follows the last one of the series.
  Place add_value(size_t series, const Datum& value, const std::optional<Datum>& key, int32_t id = 0);
  Place insert_value(size_t series, size_t point, const Datum& value, const std::optional<Datum>& key);
  bool change_value(size_t series, size_t point, const Datum& value, const std::optional<Datum>& key);
  void remove_series(size_t);
  void remove_category(size_t);
  void remove_value(size_t series, size_t point);  // a crossing becomes null
  void clear(bool series, bool categories);        // the values always go

  // The style of a point or, without a point, that of the series. A point without a choice of its own has the style of
  // its series, and a series without one has the usual style.
  int32_t style(size_t series, Place point, Style::Key) const;
  bool has_own_style(size_t series, size_t point) const;
  Style& own_style(size_t series, Place point);

  // A model can also be shown as a table of figures (charts/crosstab.h), which keeps its column widths here.
  std::shared_ptr<const TableMeasures> measures;

 private:
  std::optional<Datum> admit_value(const Datum&) const;
  std::optional<Datum> admit_key(const Datum&) const;
  bool has_room(size_t series, size_t categories) const { return series * categories <= most_crossings; }
  Place add_numbered_category();
  void rename_category(size_t, const Datum&);
  void put(size_t series, size_t point, Datum);
  void sort();
  void settle_shape();
  std::u16string point_key(size_t series, size_t point) const;

  Settings settings_;
  bool lists_ = false;
  std::vector<Series> series_;
  std::vector<Datum> categories_;
  mutable std::unordered_map<std::u16string, size_t> category_places_;  // by name; empty: to be made
  // The first value, and an x of a list. All others lie on the same scale: numbers, texts, times or dates.
  Datum some_value_;
  Datum some_x_;
  int32_t last_id_ = 0;
  std::shared_ptr<Styles> styles_;
};

}  // namespace kx::ravelin

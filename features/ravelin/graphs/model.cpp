// The data of a graph, and its styles. A "key" is a category or, in lists, an x.
#include "features/ravelin/graphs/model.h"

#include <algorithm>
#include <numeric>

#include "platform/text/text.h"

namespace kx::ravelin {
namespace {

bool before(Order order, const Datum& a, const Datum& b) {
  if (order == Order::descending) return precedes(b, a);
  return precedes(a, b);
}

template <class List>
auto at(List& list, size_t index) {
  return list.begin() + ptrdiff_t(index);
}

// Colours that people can tell apart in print, even when they are colour-blind. After the last colour, the same colours
// follow lighter, and then darker.
int32_t usual_color(size_t index) {
  constexpr uint32_t first[] = {0x3B7DDD, 0xF0A03C, 0x3BA88B, 0xD9534F, 0x8E6BC8,
                                0x4FB6D8, 0xA3B83C, 0xD670A8, 0x7A8699, 0xA6744A};
  const size_t round = index / std::size(first) % 3;
  int32_t color = 0;
  for (int part = 0; part < 3; ++part) {  // red, green and blue, which scripts have the other way round
    int32_t level = first[index % std::size(first)] >> (16 - 8 * part) & 0xFF;
    if (round == 1) level = (level * 3 + 0xFF * 2) / 5;  // mixed with white, three parts to two
    if (round == 2) level = level * 2 / 3;
    color |= level << 8 * part;
  }
  return color;
}

// The type that a text gets on an axis for any type. It is the type of the data that are there, of which `some` is one.
// If there are no data yet, `some` is null. Then a text that is a number becomes a number, and any other text stays a
// text, since Datum::as changes nothing for type_void.
uint16_t type_for_text(const Datum& some, Text text) {
  if (!some.null()) return some.type;
  return is_number(text) ? type_double : type_void;
}

}  // namespace

void GraphModel::configure(const Settings& settings) {
  const Settings old = std::exchange(settings_, settings);
  settle_shape();
  const bool has_new_order = old.series_order != settings.series_order || old.category_order != settings.category_order;
  if (has_new_order) sort();
}

// A model without data can take data of other types than before.
void GraphModel::settle_shape() {
  const bool is_empty = std::ranges::all_of(series_, [](const Series& s) { return s.points.empty(); });
  if (!is_empty) return;
  some_value_ = {};
  some_x_ = {};
  lists_ = settings_.type == GraphType::scatter && categories_.empty();
}

void GraphModel::sort() {
  const Order series_order = settings_.series_order;
  const auto by_label = [&](const Series& a, const Series& b) { return before(series_order, a.label, b.label); };
  if (series_order != Order::unsorted) std::ranges::stable_sort(series_, by_label);

  const Order order = settings_.category_order;
  if (order == Order::unsorted) return;
  if (lists_) {
    for (Series& s : series_)
      std::ranges::stable_sort(s.points, [order](auto& a, auto& b) { return before(order, a.x, b.x); });
    return;
  }

  // Has the old index for each place in the new order, since the points of all series move together with their
  // categories.
  std::vector<size_t> old_indexes(categories_.size());
  std::iota(old_indexes.begin(), old_indexes.end(), 0);
  std::ranges::stable_sort(old_indexes,
                           [&](size_t a, size_t b) { return before(order, categories_[a], categories_[b]); });
  const auto rearrange = [&old_indexes](auto& list) {
    auto old = std::exchange(list, {});
    old.resize(old_indexes.size());  // a series can end in front of the last categories
    for (const size_t index : old_indexes) list.push_back(std::move(old[index]));
  };
  rearrange(categories_);
  for (Series& s : series_) rearrange(s.points);
  category_places_.clear();
}

GraphModel GraphModel::as_table() const {
  GraphModel table(styles_);
  table.settings_.type = settings_.type == GraphType::scatter ? GraphType::column : settings_.type;
  for (const Series& s : series_) {
    const Place place = table.add_series(s.label);
    for (const Point& p : s.points)
      if (place) table.add_value(*place, p.value, p.x);
  }
  table.settings_.category_order = Order::ascending;
  table.sort();
  return table;
}

const Datum& GraphModel::value(size_t series, size_t point) const {
  static const Datum none;
  const std::vector<Point>& points = series_[series].points;
  return point < points.size() ? points[point].value : none;
}

GraphModel::Place GraphModel::find_series(Text name) const {
  const auto found = std::ranges::find(series_, name, &Series::name);
  if (found == series_.end()) return {};
  return size_t(found - series_.begin());
}

GraphModel::Place GraphModel::find_category(const Datum& given) const {
  if (category_places_.empty())
    for (size_t i = 0; i < categories_.size(); ++i) category_places_.emplace(categories_[i].name(), i);
  const Datum category = given.as(item_type(settings_.category_type)).value_or(given);
  const auto found = category_places_.find(category.name());
  if (found == category_places_.end()) return {};
  return found->second;
}

// The value in the form that its axis takes; nothing if it can't stand on one axis with the values that are there. A
// text that is a number counts as a number, unless the axis is for texts.
std::optional<Datum> GraphModel::admit_value(const Datum& given) const {
  uint16_t wanted = item_type(settings_.value_type);
  if (!wanted && given.type == type_string) wanted = type_for_text(some_value_, given.text);
  const std::optional<Datum> value = given.as(wanted);
  if (!value || !value->shares_scale_with(some_value_)) return {};
  return value;
}

// The category or x in the form that its axis takes. Categories can be of several types, but the x of all points share
// a scale.
std::optional<Datum> GraphModel::admit_key(const Datum& given) const {
  uint16_t wanted = item_type(settings_.category_type);
  if (lists_ && !wanted && given.type == type_string) wanted = type_for_text(some_x_, given.text);
  const std::optional<Datum> key = given.as(wanted);
  if (!key || (lists_ && !key->shares_scale_with(some_x_))) return {};
  return key;
}

GraphModel::Place GraphModel::add_series(const Datum& given, Place place) {
  const std::optional<Datum> label = given.as(item_type(settings_.series_type));
  const bool is_beyond = place && *place > series_.size();
  if (!label || is_beyond) return {};
  // Scripts find a series by the text that they have given, even if it is sorted as a value of another type.
  std::u16string name = given.name();
  const Place known = find_series(name);
  if (known && place) return {};
  if (known) return known;
  if (series_.size() >= INT16_MAX) return {};  // scripts number series with integers
  if (!has_room(series_.size() + 1, categories_.size())) return {};
  auto where = at(series_, place.value_or(series_.size()));
  const Order order = settings_.series_order;
  const auto stays_before = [&](const Series& other) { return !before(order, *label, other.label); };
  if (order != Order::unsorted) where = std::ranges::partition_point(series_, stays_before);
  where = series_.insert(where, {.label = *label, .name = std::move(name), .points = {}});
  return size_t(where - series_.begin());
}

GraphModel::Place GraphModel::add_category(const Datum& given, Place place) {
  const bool has_points_with_x = lists_ && !some_x_.null();
  if (has_points_with_x) return {};
  const std::optional<Datum> category = given.as(item_type(settings_.category_type));
  const bool is_beyond = place && *place > categories_.size();
  if (!category || is_beyond) return {};
  const Place known = find_category(*category);
  if (known && place) return {};
  if (known) return known;
  if (!has_room(series_.size(), categories_.size() + 1)) return {};
  lists_ = false;  // with its first category, an empty model becomes a table
  size_t index = place.value_or(categories_.size());
  const Order order = settings_.category_order;
  const auto stays_before = [&](const Datum& other) { return !before(order, *category, other); };
  if (order != Order::unsorted)
    index = size_t(std::ranges::partition_point(categories_, stays_before) - categories_.begin());

  // Categories after the new one move on, with the points of all series.
  if (index < categories_.size()) {
    for (auto& [name, other] : category_places_)
      if (other >= index) ++other;
  }
  category_places_.emplace(category->name(), index);
  categories_.insert(at(categories_, index), *category);
  for (Series& s : series_)
    if (index < s.points.size()) s.points.insert(at(s.points, index), Point());
  return index;
}

GraphModel::Place GraphModel::add_numbered_category() {
  double number = double(categories_.size() + 1);
  while (find_category(number)) ++number;
  return add_category(number);
}

// Sets a value that admit_value() has answered.
void GraphModel::put(size_t series, size_t point, Datum value) {
  std::vector<Point>& points = series_[series].points;
  if (point >= points.size()) points.resize(point + 1);
  if (some_value_.null()) some_value_ = value;
  points[point].value = std::move(value);
}

// Nulls at the end of a series don't count when a new value is to follow its last value.
static void drop_last_nulls(std::vector<GraphModel::Point>& points) {
  while (!points.empty() && points.back().value.null()) points.pop_back();
}

GraphModel::Place GraphModel::add_value(size_t series, const Datum& given, const std::optional<Datum>& key,
                                        int32_t id) {
  if (series >= series_.size()) return {};
  std::vector<Point>& points = series_[series].points;
  if (lists_) {
    const Place place = insert_value(series, points.size(), given, key);
    if (place && id) points[*place].id = id;  // without an id, insert_value() has given it one
    return place;
  }
  const std::optional<Datum> value = admit_value(given);
  if (!value) return {};
  Place place;
  if (key) {
    place = add_category(*key);
  } else {  // the value goes after the last one of its series
    drop_last_nulls(points);
    place = points.size();
    if (*place >= categories_.size()) place = add_numbered_category();
  }
  if (place) put(series, *place, *value);
  return place;
}

GraphModel::Place GraphModel::insert_value(size_t series, size_t point, const Datum& given,
                                           const std::optional<Datum>& key) {
  const std::optional<Datum> value = admit_value(given);
  if (!value || series >= series_.size() || point > point_count(series)) return {};
  std::vector<Point>& points = series_[series].points;
  Place place = point;
  if (lists_) {
    const std::optional<Datum> x = admit_key(key.value_or(double(point + 1)));  // without an x, points are numbered
    if (!x || x->null() || points.size() >= most_crossings) return {};
    const Order order = settings_.category_order;
    const auto stays_before = [&](const Point& other) { return !before(order, *x, other.x); };
    if (order != Order::unsorted) place = size_t(std::ranges::partition_point(points, stays_before) - points.begin());
    some_x_ = *x;
    ++last_id_;
    points.insert(at(points, *place), {.value = {}, .x = *x, .id = last_id_});
  } else if (key) {  // `key` is a new category; in all series, the values after it move on
    place = add_category(*key, point);
  } else {  // the series' later values move on by one category
    drop_last_nulls(points);
    // The last value can move after the last category, or the new value can stand there itself.
    const bool needs_category = std::max(points.size(), point) == categories_.size();
    std::vector<Point> moved = std::exchange(points, {});  // a new category in a sorted graph mustn't move them, too
    const bool has_room = !needs_category || add_numbered_category();
    if (has_room && point < moved.size()) moved.insert(at(moved, point), Point());
    points = std::move(moved);
    if (!has_room) return {};
  }
  if (place) put(series, *place, *value);
  return place;
}

bool GraphModel::change_value(size_t series, size_t point, const Datum& given, const std::optional<Datum>& key) {
  const std::optional<Datum> value = admit_value(given);
  if (!value || !has_point(series, point)) return false;
  if (!key) {
    put(series, point, *value);
    return true;
  }
  const std::optional<Datum> new_key = admit_key(*key);
  if (!new_key) return false;
  const bool names_another = !lists_ && find_category(*new_key).value_or(point) != point;
  if (names_another) return false;
  put(series, point, *value);
  if (lists_) series_[series].points[point].x = *new_key;
  else rename_category(point, *new_key);
  sort();
  return true;
}

// The styles of a category's points are kept by its name, and so move to the new name.
void GraphModel::rename_category(size_t index, const Datum& category) {
  for (auto& [name, styles] : *styles_) {
    auto style = styles.points.extract(categories_[index].name());
    if (!style) continue;
    style.key() = category.name();
    styles.points.insert(std::move(style));
  }
  categories_[index] = category;
  category_places_.clear();
}

void GraphModel::remove_series(size_t index) {
  styles_->erase(series_[index].name);
  series_.erase(at(series_, index));
  settle_shape();
}

void GraphModel::remove_category(size_t index) {
  for (auto& [name, styles] : *styles_) styles.points.erase(categories_[index].name());
  for (Series& s : series_)
    if (index < s.points.size()) s.points.erase(at(s.points, index));
  categories_.erase(at(categories_, index));
  category_places_.clear();
  settle_shape();
}

void GraphModel::remove_value(size_t series, size_t point) {
  (*styles_)[series_[series].name].points.erase(point_key(series, point));
  std::vector<Point>& points = series_[series].points;
  if (lists_) points.erase(at(points, point));
  else if (point < points.size()) points[point] = {};
  settle_shape();
}

void GraphModel::clear(bool series, bool categories) {
  for (Series& s : series_) s.points.clear();
  for (auto& [name, styles] : *styles_) styles.points.clear();
  if (series) {
    series_.clear();
    styles_->clear();
  }
  if (categories) {
    categories_.clear();
    category_places_.clear();
  }
  settle_shape();
}

// ---- Styles

// In lists, several points can have the same x, so the point's id is used.
std::u16string GraphModel::point_key(size_t series, size_t point) const {
  if (lists_) return u'#' + longlong_text(series_[series].points[point].id);
  return categories_[point].name();
}

Style& GraphModel::own_style(size_t series, Place point) {
  SeriesStyles& styles = (*styles_)[series_[series].name];
  if (!point) return styles.own;
  return styles.points[point_key(series, *point)];
}

bool GraphModel::has_own_style(size_t series, size_t point) const {
  const auto styles = styles_->find(series_[series].name);
  if (styles == styles_->end() || styles->second.points.empty()) return false;
  return styles->second.points.contains(point_key(series, point));
}

// In the usual style, colours and symbols differ from series to series.
int32_t GraphModel::style(size_t series, Place point, Style::Key key) const {
  const bool is_pie = settings_.type == GraphType::pie || settings_.type == GraphType::pie_3d;
  const bool is_slice = point && is_pie;
  const auto styles = styles_->find(series_[series].name);
  if (styles != styles_->end()) {
    if (point && has_own_style(series, *point)) {
      const Style& own = styles->second.points.at(point_key(series, *point));
      if (own.chosen[key]) return *own.chosen[key];
    }
    // Slices in the colour of their series couldn't be told apart.
    const bool holds_for_all = !is_slice || key != Style::foreground;
    if (holds_for_all && styles->second.own.chosen[key]) return *styles->second.own.chosen[key];
  }

  switch (key) {
    case Style::foreground: return usual_color(is_slice ? *point : series);
    case Style::background: return 0xFFFFFF;
    case Style::shade: {
      const int32_t color = style(series, point, Style::foreground) & 0xFFFFFF;
      return color - (color >> 2 & 0x3F3F3F);  // three quarters of each part
    }
    case Style::symbol: {
      constexpr int32_t circle_box_diamond_arrows[] = {2, 1, 3, 4, 5};  // as grsymboltype numbers them
      return circle_box_diamond_arrows[series % 5];
    }
    case Style::line: {
      constexpr int32_t continuous = 0;  // of linestyle
      constexpr int32_t none = 5;
      const bool is_line = settings_.type == GraphType::line || settings_.type == GraphType::line_3d;
      return is_line || style(series, {}, Style::overlay) ? continuous : none;
    }
    case Style::width: return 2;
    default: return 0;  // 0 means a solid filling, a slice in its place, and no overlay
  }
}

}  // namespace kx::ravelin

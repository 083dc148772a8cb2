// Where a list view's items lie. Their cells are all of one size and follow from their indexes, so nothing is kept for
// each item and nothing takes longer when there are many; only icons that have been moved must be searched.
#include <utility>

#include "platform/toolkit/lists/list_view.h"
#include "platform/toolkit/text/edit.h"

namespace kx::ui {
namespace {

// In pixels
constexpr int32_t around_items = 4;
constexpr int32_t label_padding = 3;   // on both sides of the text
constexpr int32_t widest_label = 300;  // beyond that, a label is cut short
constexpr int32_t farthest_across = 1'000'000;
constexpr int32_t farthest_down = 100 * farthest_across;  // many icons may stand below each other

}  // namespace

// From the layout, which is reckoned from the left, to the client area as people see it, or back.
Rect ListView::seen(Rect r) const {
  if (right_to_left()) r.x = client().width - r.right();
  return r;
}

Point ListView::seen(Point p) const { return seen(Rect{p.x, p.y, 1, 1}).origin(); }

// ---- The header

// Only reports with columns have a header.
int32_t ListView::header_height() const {
  if (options_.view != View::report || !options_.shows_header || columns_.empty()) return 0;
  return line_height_ + 7;  // pixels
}

// Where the title of a column lies, which also says from where to where the column goes. Without columns, the first
// text has the whole width.
Rect ListView::header_bounds(int32_t column) const {
  if (columns_.empty()) return client().cut_top(0);
  int32_t x = -offset_.x;
  for (size_t i = 0; shown_order_[i] != column; ++i) x += columns_[shown_order_[i]].width;
  return {x, 0, columns_[column].width, header_height()};
}

// The column at this distance from the left; -1: that is beyond the last one.
int32_t ListView::column_at(int32_t x) const {
  x += offset_.x;
  for (const int32_t column : shown_order_) {
    x -= columns_[column].width;
    if (x < 0) return column;
  }
  return -1;
}

// All columns together.
int32_t ListView::report_width() const {
  int32_t width = columns_.empty() ? client().width : 0;
  for (const Column& column : columns_) width += column.width;
  return width;
}

Rect ListView::body() const {
  Rect rest = client();
  rest.cut_top(header_height());
  return rest;
}

// By how much a cell has to be moved to where it lies in the client area.
Point ListView::shift() const { return Point{0, header_height()} - offset_; }

// ---- Cells

// The room for a check box or a state picture.
Size ListView::state_room() const {
  if (options_.check_boxes) return Size{look::mark_size + 2, look::mark_size};
  return pictures_[states].room();
}

// Large icons stand over their labels; in all other views the label is beside the picture.
Size ListView::cell_size() const {
  const Size picture = pictures().room();
  const Size state = state_room();
  if (options_.view == View::large_icons) {
    const int32_t lines = options_.wraps_labels ? 2 : 1;
    const int32_t pictures_width = picture.width + 2 * state.width + around_items;  // the picture stays in the middle
    // Labels may be wider than the picture, by as much as four lines are high. Small pictures count as 32 pixels wide.
    const int32_t label_width = std::max(picture.width, 32) + 4 * line_height_;
    const int32_t pictures_height = std::max(picture.height, state.height);
    return {std::max(pictures_width, label_width), pictures_height + lines * line_height_ + 3 * around_items};
  }
  const int32_t height = std::max({line_height_ + 3, picture.height + 2, state.height + 2});  // pixels around each
  if (options_.view == View::report) return {std::max(report_width(), 1), height};
  return {state.width + picture.width + widest_ + 2 * label_padding + 4 * around_items, height};
}

// How many cells a line has; at least one, however narrow the view.
int32_t ListView::per_line() const {
  if (options_.view == View::report) return 1;
  const Size cell = cell_size();
  const int32_t fitting = shows_icons() ? client().width / cell.width : client().height / cell.height;
  return std::max(fitting, 1);
}

// The cell with this number. They follow each other line by line; in a list, lines run down and not across.
Rect ListView::grid_cell(int32_t slot) const {
  const Size cell = cell_size();
  int32_t across = slot % per_line();
  int32_t down = slot / per_line();
  if (options_.view == View::list) std::swap(across, down);
  return {across * cell.width, down * cell.height, cell.width, cell.height};
}

// Icons that have been moved lie at their own places.
Rect ListView::cell_of(int32_t index) const {
  if (placed_) return grid_cell(0).moved(item(index).place);
  return grid_cell(index);
}

// Where the parts of an item lie. Those of a large icon are in the middle of its cell; in all other views they stand
// side by side, and in a report within the first column.
ListView::Parts ListView::parts_of(int32_t index) const {
  const Size picture = pictures().room();
  const Size state = state_room();
  const int32_t text_width = ruler_.of(column_text(item(index).label, 0)) + 2 * label_padding;
  Parts parts{.cell = cell_of(index).moved(shift())};
  Rect rest = parts.cell;
  if (options_.view == View::large_icons) {
    rest.cut_top(around_items);
    const Rect top = rest.cut_top(std::max(picture.height, state.height));
    parts.picture = top.middle(picture.width, picture.height);
    parts.state = {parts.picture.x - state.width - 1, top.bottom() - state.height, state.width, state.height};
    parts.label = rest.inset(1, around_items / 2);
    const bool wraps = options_.wraps_labels && text_width > parts.label.width;
    const int32_t lines = wraps ? 2 : 1;
    parts.text = parts.label.middle(std::min(text_width, parts.label.width), parts.label.height);
    parts.text.height = lines * line_height_ + 2;
    return parts;
  }
  if (options_.view == View::report) {
    rest.x = header_bounds(0).x;
    rest.width = header_bounds(0).width;
  }
  rest.cut_left(label_padding);
  if (state.width) parts.state = rest.cut_left(state.width + 2).middle(state.width, state.height);
  const int32_t picture_room = picture.width ? picture.width + 2 : 0;
  parts.picture = rest.cut_left(picture_room).middle(picture.width, picture.height);
  parts.label = rest;
  parts.text = rest;
  const bool has_columns = options_.view == View::report && !columns_.empty();
  const bool begins_at_left = !has_columns || columns_[0].align == draw::Align::left;
  if (begins_at_left) parts.text.width = std::min(text_width, rest.width);
  return parts;
}

// The items whose cells touch this area, which doesn't depend on scrolling, as the cells don't.
std::vector<int32_t> ListView::cells_in(Rect area) const {
  std::vector<int32_t> found;
  const Size cell = cell_size();
  if (placed_) {
    int32_t index = 0;
    items_.find(0, [&](const Ref<Item>& it) {  // goes through all, since the answer is always false
      if (area.intersects({it->place.x, it->place.y, cell.width, cell.height})) found.push_back(index);
      ++index;
      return false;
    });
    return found;
  }
  // Only the lines that the area touches are looked at.
  const bool by_columns = options_.view == View::list;
  const int32_t step = by_columns ? cell.width : cell.height;
  const int32_t line = per_line();
  const int32_t from = std::max(by_columns ? area.x : area.y, 0);
  const int32_t to = by_columns ? area.right() : area.bottom();
  const int32_t first = from / step * line;
  const int32_t end = std::min((to / step + 1) * line, count());
  for (int32_t index = first; index < end; ++index)
    if (grid_cell(index).intersects(area)) found.push_back(index);
  return found;
}

// The items whose cells touch an area of the client area, as people see it.
std::vector<int32_t> ListView::items_in(Rect r) const {
  return cells_in(seen(r).intersection(body()).moved(Point() - shift()));
}

// The item at this point, on its pictures or its text; -1: none. Later icons lie on earlier ones, so they are asked
// first.
int32_t ListView::item_at(Point p) const {
  const std::vector<int32_t> near = items_in({p.x, p.y, 1, 1});
  for (auto index = near.rbegin(); index != near.rend(); ++index) {
    if (options_.view == View::report && options_.full_rows) return *index;
    const Parts parts = parts_of(*index);
    const Rect label = options_.view == View::report ? parts.label : parts.text;
    if (label.united(parts.picture).united(parts.state).contains(seen(p))) return *index;
  }
  return -1;
}

// The next item on that side; -1: there is none. Of icons that have been moved the nearest, those straight ahead first.
int32_t ListView::neighbour(int32_t index, look::Direction to) const {
  using enum look::Direction;
  if (!has(index)) return -1;
  const bool sideways = to == left || to == right;
  const bool onwards = to == right || to == down;
  const int32_t sign = onwards ? 1 : -1;
  if (!placed_) {
    const int32_t line = per_line();
    const bool lines_run_across = options_.view != View::list;
    const bool along = sideways == lines_run_across;
    const int32_t step = along ? 1 : line;
    const int32_t target = index + sign * step;
    if (!has(target)) return -1;
    const bool same_line = target / line == index / line;
    if (along && !same_line) return -1;
    return target;
  }
  int32_t nearest = -1;
  int32_t at = 0;
  int64_t least = INT64_MAX;
  const Point from = item(index).place;
  items_.find(0, [&](const Ref<Item>& it) {  // goes through all, since the answer is always false
    const Point way = it->place - from;
    const int64_t ahead = sign * (sideways ? way.x : way.y);
    const int64_t aside = std::abs(sideways ? way.y : way.x);
    const int64_t distance = ahead + 3 * aside;  // what lies straight ahead seems nearer
    if (ahead > 0 && distance < least) {
      least = distance;
      nearest = at;
    }
    ++at;
    return false;
  });
  return nearest;
}

// ---- Moving icons

// Scripts know the place of an icon apart from scrolling, and that of all other items in the client area.
Point ListView::place_of(int32_t index) const {
  const Point place = cell_of(index).origin();
  return shows_icons() ? place : place + shift();
}

// The first icon that is moved gives all of them places of their own, since the rows no longer tell where they are.
void ListView::move_item(int32_t index, Point to) {
  if (!has(index) || !shows_icons() || options_.auto_arrange) return;
  if (!placed_ && to == place_of(index)) return;
  const auto put = [&](Item& it, Point at) {
    it.place = {std::clamp(at.x, 0, farthest_across), std::clamp(at.y, 0, farthest_down)};
    placed_extent_ = {std::max(placed_extent_.width, it.place.x), std::max(placed_extent_.height, it.place.y)};
  };
  if (!placed_) {
    placed_ = true;
    next_slot_ = 0;
    items_.each([&](const Ref<Item>& it) {
      put(*it, grid_cell(next_slot_).origin());
      ++next_slot_;
    });
  }
  put(*items_[index], to);
  set_scroll_ranges();
  invalidate(client());
}

void ListView::move_selected(Point by) {
  if (!shows_icons()) return;
  if (right_to_left()) by.x = -by.x;  // the layout is mirrored
  for (int32_t i = next(-1, selected); i >= 0; i = next(i, selected)) move_item(i, place_of(i) + by);
}

// Icons go back into rows, by their indexes.
void ListView::arrange() {
  placed_ = false;
  placed_extent_ = {};
  measure_labels();
  set_scroll_ranges();
  invalidate(client());
}

// ---- Measuring and scrolling

// Remembers the width of an item's label if it is the widest so far. In a list and with small icons, all cells are as
// wide as that needs.
void ListView::note_width(const Item& it) {
  if (options_.view != View::list && options_.view != View::small_icons) return;
  const int32_t width = std::min(ruler_.of(column_text(it.label, 0)), widest_label);
  if (width > widest_) {
    widest_ = width;
    invalidate(client());
  }
}

// Finds the widest label, also when the one that was has gone.
void ListView::measure_labels() {
  widest_ = 0;
  items_.each([&](const Ref<Item>& it) { note_width(*it); });
}

// Tells the scroll bars how much there is to scroll: rows of a report, else pixels. A bar that comes or goes changes
// the client area, and calls this again.
void ListView::set_scroll_ranges() {
  const auto extent = [&] {  // asked twice, since the vertical bar may have changed it for the other one
    const Size cell = cell_size();
    if (!options_.scrolls) return Size();
    if (placed_) return Size{placed_extent_.width + cell.width, placed_extent_.height + cell.height};
    const int32_t lines = (count() + per_line() - 1) / per_line();
    switch (options_.view) {
      case View::list: return Size{lines * cell.width, 0};
      case View::report: return Size{cell.width, lines * cell.height};
      default: return Size{0, lines * cell.height};
    }
  };
  const int32_t unit = options_.view == View::report ? cell_size().height : 1;
  const int32_t total = extent().height / unit;
  const int32_t page = std::max(body().height / unit, 1);
  const int32_t line = unit == 1 ? line_height_ + 3 : 1;
  set_scroll(Axis::vertical, {.total = total, .page = page, .position = offset_.y / unit, .line = line});
  ScrollRange across{.total = extent().width, .page = client().width, .position = offset_.x, .line = 2 * line_height_};
  offset_ = {std::min(offset_.x, across.last()), scroll(Axis::vertical).position * unit};
  across.position = across.from_start(offset_.x, right_to_left());  // bars count from the left
  set_scroll(Axis::horizontal, across);
  if (editor_) place_editor();
}

// Font, client area, pictures or columns have changed. What was measured holds only for the same font.
void ListView::restyled() {
  line_height_ = std::max(draw::metrics(font()).height, 1);
  if (ruler_.font() != font()) {
    ruler_ = TextWidths(font());
    measure_labels();
  }
  set_scroll_ranges();
  invalidate();
}

void ListView::on_scroll(Axis axis, int32_t position) {
  const int32_t unit = options_.view == View::report ? cell_size().height : 1;
  if (axis == Axis::vertical) offset_.y = position * unit;
  else offset_.x = scroll(axis).from_start(position, right_to_left());
  hot_ = -1;
  if (editor_) place_editor();
  invalidate(client());
}

// A list goes on in the next column, so it scrolls sideways.
bool ListView::on_wheel(Axis axis, const Mouse& mouse) {
  return Widget::on_wheel(options_.view == View::list ? Axis::horizontal : axis, mouse);
}

// Brings an item into sight. Scrolls as little as is needed, in a report only up and down.
void ListView::reveal(int32_t index) {
  if (!has(index)) return;
  const Rect cell = cell_of(index);
  if (options_.view == View::report) {
    const ScrollRange rows = scroll(Axis::vertical);
    scroll_to(Axis::vertical, std::clamp(rows.position, index - rows.page + 1, index));
    return;
  }
  scroll_to(Axis::vertical, std::min(std::max(offset_.y, cell.bottom() - client().height), cell.y));
  const int32_t x = std::min(std::max(offset_.x, cell.right() - client().width), cell.x);
  scroll_to(Axis::horizontal, scroll(Axis::horizontal).from_start(x, right_to_left()));
}

void ListView::invalidate_item(int32_t index) {
  if (has(index)) invalidate(seen(cell_of(index).moved(shift())));
}

// Lays the field for a label over the label. It is wider than its text, and grows with it as far as there is room.
void ListView::place_editor() {
  const int32_t index = index_of(edited_.lock().get(), focus_);
  if (index < 0) return;
  const Parts parts = parts_of(index);
  const int32_t wanted = std::max(ruler_.of(editor_->text()) + 2 * line_height_, parts.text.width);
  Rect r = parts.text.middle(std::min(wanted, client().width), line_height_ + 4);
  if (options_.view == View::large_icons) r.y = parts.text.y - 1;
  else r.x = parts.text.x - 1;
  r.x = std::max(std::min(r.x, client().width - r.width), 0);
  editor_->set_bounds(seen(r));
}

}  // namespace kx::ui

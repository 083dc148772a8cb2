// Where a list view's items lie. All cells have the same size, and an item's index tells where its cell lies. So
// nothing has to be stored for each item. Only icons that have been moved have places of their own, and must be
// searched one by one.
#include <utility>

#include "platform/toolkit/lists/list_view.h"
#include "platform/toolkit/text/label_edit.h"

namespace kx::ui {
namespace {

// In pixels
constexpr int32_t around_items = 4;
constexpr int32_t label_padding = 3;  // on both sides of the text
constexpr int32_t label_limit = 300;  // beyond that, a label is cut short
constexpr int32_t farthest_across = 1'000'000;
constexpr int32_t farthest_down = 100 * farthest_across;  // many icons may stand below each other

}  // namespace

Rect ListView::seen(Rect r) const {
  if (right_to_left()) r.x = client().width - r.right();
  return r;
}

Point ListView::seen(Point p) const { return seen(Rect{p.x, p.y, 1, 1}).origin(); }

// ---- The header

int32_t ListView::header_height() const {
  if (options_.view != View::report || !options_.shows_header || columns_.empty()) return 0;
  return line_height_ + 7;  // pixels
}

// Where the title of a column lies. The column itself lies below its title and is as wide. Without columns, the first
// text of an item has the whole width.
Rect ListView::header_bounds(int32_t column) const {
  if (columns_.empty()) return {0, 0, client().width, 0};
  int32_t x = -offset_.x;
  for (size_t i = 0; shown_order_[i] != column; ++i) x += columns_[shown_order_[i]].width;
  return {x, 0, columns_[column].width, header_height()};
}

// The column at this distance from the left, or -1 beyond the last column.
int32_t ListView::column_at(int32_t x) const {
  x += offset_.x;
  for (const int32_t column : shown_order_) {
    x -= columns_[column].width;
    if (x < 0) return column;
  }
  return -1;
}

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

Point ListView::shift() const { return Point{0, header_height()} - offset_; }

// ---- Cells

Size ListView::state_room() const {
  if (options_.check_boxes) return Size{look::mark_size + 2, look::mark_size};
  return pictures_[states].room();
}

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
  return {state.width + picture.width + widest_label_ + 2 * label_padding + 4 * around_items, height};
}

int32_t ListView::per_line() const {
  if (options_.view == View::report) return 1;
  const Size cell = cell_size();
  const int32_t fitting = shows_icons() ? client().width / cell.width : client().height / cell.height;
  return std::max(fitting, 1);
}

// The cell with this number. Cells are numbered line by line. In the list view, a line of cells runs down; in all other
// views it runs across.
Rect ListView::grid_cell(int32_t slot) const {
  const Size cell = cell_size();
  int32_t across = slot % per_line();
  int32_t down = slot / per_line();
  if (options_.view == View::list) std::swap(across, down);
  return {across * cell.width, down * cell.height, cell.width, cell.height};
}

Rect ListView::cell_of(int32_t index) const {
  if (placed_) return grid_cell(0).moved(item(index).place);
  return grid_cell(index);
}

// The parts of a large icon lie in the middle of its cell. In all other views the parts stand side by side, and in a
// report they lie within the first column.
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

std::vector<int32_t> ListView::items_in(Rect r) const {
  return cells_in(seen(r).intersection(body()).moved(Point() - shift()));
}

// The item whose pictures or text lie at this point, or -1. Later icons cover earlier ones, so the search begins with
// the last.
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

Aim ListView::aim_at(Point p) const {
  const int32_t index = item_at(p);
  if (index < 0 || p.y < header_height()) return {};
  const Parts parts = parts_of(index);
  Aim aim{.item = item(index).number, .part = beside_label, .place = seen(parts.cell)};
  if (seen(parts.text).contains(p)) aim.part = on_label;
  if (options_.check_boxes && seen(parts.state).contains(p)) aim.part = on_box;
  return aim;
}

// The next item in that direction, or -1. If icons have been moved, this is the nearest icon in that direction.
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
    const int64_t distance = ahead + 3 * aside;  // so icons straight ahead are preferred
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

// The place of an item as scripts know it. An icon's place stays the same when the view scrolls. The place of any other
// item is where it is seen in the client area.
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
      ++next_slot_;  // an icon that is added later goes to this cell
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

void ListView::arrange() {
  placed_ = false;
  placed_extent_ = {};
  measure_labels();
  set_scroll_ranges();
  invalidate(client());
}

// ---- Measuring and scrolling

// In the list view and with small icons, all cells are wide enough for the widest label.
void ListView::note_width(const Item& it) {
  if (options_.view != View::list && options_.view != View::small_icons) return;
  const int32_t width = std::min(ruler_.of(column_text(it.label, 0)), label_limit);
  if (width > widest_label_) {
    widest_label_ = width;
    invalidate(client());
  }
}

// Finds the widest label anew, since the old one may have gone.
void ListView::measure_labels() {
  widest_label_ = 0;
  items_.each([&](const Ref<Item>& it) { note_width(*it); });
}

// A report counts rows, all other views count pixels. When a scroll bar appears or disappears, the client area changes,
// and this function is called again.
void ListView::set_scroll_ranges() {
  const auto extent = [&] {  // called for each bar, since the vertical bar may change the width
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
  if (drop_bars({extent().width - client().width, extent().height - body().height})) return;
  const int32_t unit = options_.view == View::report ? cell_size().height : 1;
  const int32_t total = extent().height / unit;
  const int32_t page = std::max(body().height / unit, 1);
  const int32_t line = unit == 1 ? line_height_ + 3 : 1;
  set_scroll(Axis::vertical, {.total = total, .page = page, .position = offset_.y / unit, .line = line});
  ScrollRange across{.total = extent().width, .page = client().width, .position = offset_.x, .line = 2 * line_height_};
  offset_ = {std::min(offset_.x, across.last()), scroll(Axis::vertical).position * unit};
  // Scroll bars always count from the left, but `offset_` counts from where lines begin, which may be on the right.
  across.position = across.from_start(offset_.x, right_to_left());
  set_scroll(Axis::horizontal, across);
  if (editor_) place_editor();
}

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

// A list view continues in the next column, so it scrolls sideways.
bool ListView::on_wheel(Axis axis, const Mouse& mouse) {
  return Widget::on_wheel(options_.view == View::list ? Axis::horizontal : axis, mouse);
}

// A report scrolls only up and down.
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
  const int32_t index = index_of(edited_, /*guess=*/focus_);
  if (index < 0) return;
  const Parts parts = parts_of(index);
  const int32_t wanted = std::max(ruler_.of(editor_->seen_text()) + 2 * line_height_, parts.text.width);
  Rect r = parts.text.middle(std::min(wanted, client().width), line_height_ + 4);
  if (options_.view == View::large_icons) r.y = parts.text.y - 1;
  else r.x = parts.text.x - 1;
  r.x = std::max(std::min(r.x, client().width - r.width), 0);
  editor_->set_bounds(seen(r));
}

}  // namespace kx::ui

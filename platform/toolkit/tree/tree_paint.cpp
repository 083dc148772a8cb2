// A tree's rows: their measures, their look, and what a screen reader hears of them. The horizontal scroll bar reaches
// as far as the widest row that has been seen (`widest_`), since measuring all labels would take as long as painting
// them all.
#include "platform/toolkit/tree/tree_view.h"

namespace kx::ui {
namespace {

// In pixels
constexpr int32_t beside_tree = 2;
constexpr int32_t part_gap = 2;
constexpr int32_t beside_label = 3;
constexpr int32_t smallest_indent = 12;
constexpr int32_t largest_indent = 1000;

const draw::Image* picture_in(const TreeView::Pictures& list, int32_t number) {
  if (number < 1 || size_t(number) > list.images.size()) return nullptr;
  return list.images[size_t(number) - 1].get();
}

}  // namespace

TreeView::TreeView() : entries_(1) {  // the top level, around all items
  takes_focus = true;
  set_back_color(look::window);
  set_hscrollbar(true);
  set_vscrollbar(true);
}

void TreeView::set_style(const Style& style) {
  if (style.check_boxes && !style_.check_boxes)
    for (Entry& entry : entries_) entry.content.state_picture = std::max<uint8_t>(entry.content.state_picture, 1);
  style_ = style;
  widest_ = 0;
  restyled();
}

void TreeView::set_indent(int32_t pixels) {
  indent_ = std::clamp(pixels, smallest_indent, largest_indent);
  widest_ = 0;
  restyled();
}

void TreeView::set_pictures(Pictures list) {
  pictures_ = std::move(list);
  widest_ = 0;
  restyled();
}
void TreeView::set_state_pictures(Pictures list) {
  state_pictures_ = std::move(list);
  widest_ = 0;
  restyled();
}
void TreeView::set_overlay(int32_t overlay, int32_t picture) {
  overlays_[overlay & 15] = int16_t(picture);
  invalidate();
}

// ---- Measures

// When the direction changes, the rows begin at the other side, and the tree stays scrolled equally far away from that
// side.
void TreeView::restyled() {
  constexpr int32_t lowest_row = 17;
  if (measured_font_ != font()) {
    measured_font_ = font();
    widest_ = 0;
  }
  if (was_right_to_left_ != right_to_left()) {
    was_right_to_left_ = right_to_left();
    ScrollRange across = scroll(Axis::horizontal);
    across.position = across.last() - across.position;
    set_scroll(Axis::horizontal, across);
  }
  row_height_ = std::max(draw::metrics(font()).height + 4, lowest_row);
  for (const Pictures* list : {&pictures_, &state_pictures_})
    if (!list->images.empty()) row_height_ = std::max(row_height_, list->size.height + 2);
  refresh();
}

// To be called after any change of the rows.
void TreeView::refresh() {
  if (drop_bars({widest_ - client().width, branches_.rows() * row_height_ - client().height})) return;
  const int32_t position = scroll(Axis::vertical).position;
  set_scroll(Axis::vertical, {.total = branches_.rows(), .page = page_rows(), .position = position});
  invalidate(client());
  place_edit();
}

void TreeView::measure_page() {
  const int32_t first = scroll(Axis::vertical).position;
  const int32_t way = shift();
  for (int32_t number = first; number <= first + page_rows(); ++number) {
    const Item item = branches_.at_row(number);
    if (!item) continue;
    // row() has mirrored the label in a tree from right to left. Mirrored back, it is as far from the left edge as it
    // is from the side where the rows begin.
    const int32_t right = mirrored(row(item, number).label).right();
    widest_ = std::max(widest_, right + way + beside_tree);
  }
  ScrollRange range{.total = widest_, .page = client().width, .line = indent_};
  range.position = range.from_start(way, right_to_left());
  set_scroll(Axis::horizontal, range);
  if (shift() != way) invalidate(client());
}

int32_t TreeView::shift() const {
  const ScrollRange range = scroll(Axis::horizontal);
  return range.from_start(range.position, right_to_left());
}

// WM_PAINT comes before the painting itself, when the scroll bar can still change.
int32_t TreeView::on_other(const Message& m) {
  if (m.message == WM_PAINT) measure_page();
  return Widget::on_other(m);
}

Font TreeView::font_of(Item item) const {
  Font result = font();
  if (content(item).bold) result.weight = std::max<int16_t>(result.weight, 700);
  if (style_.tracks && item == hot_) result.underline = true;
  return result;
}

Rect TreeView::mirrored(Rect r) const {
  if (right_to_left()) r.x = client().width - r.right();
  return r;
}

// Where the button of an item of that level begins.
int32_t TreeView::column_x(int32_t level) const {
  constexpr int32_t deepest = 1'000'000;
  const bool root_column = style_.at_root && (style_.buttons || style_.lines);
  // Levels count from 1. If the top level has no buttons, their column lies outside, left of the edge.
  int32_t columns = std::min(level, deepest) - 2;
  if (root_column) ++columns;
  return beside_tree + columns * indent_ - shift();
}

TreeView::Row TreeView::row(Item item, int32_t number) const {
  const Content& shown = content(item);
  // Rows far out of the view needn't have their exact place, which might be too large a number.
  const int32_t y = std::clamp(number - scroll(Axis::vertical).position, -1000, 100'000) * row_height_;
  const int32_t level = branches_.level(item);
  int32_t x = column_x(level);
  const auto take = [&](int32_t width) {
    const Rect part{x, y, width, row_height_};
    x += width;
    return mirrored(part);
  };
  Row r{.whole = {0, y, client().width, row_height_}, .button = take(indent_)};
  const bool outermost = level == 1 && !style_.at_root;
  if (!style_.buttons || !shown.has_children || outermost) r.button = {};
  if (shown.state_picture && !state_pictures_.images.empty()) r.state = take(state_pictures_.size.width + part_gap);
  else if (shown.state_picture && style_.check_boxes) r.state = take(look::mark_size + 3 * part_gap);
  if (!pictures_.images.empty()) r.picture = take(pictures_.size.width + part_gap);
  r.label = take(draw::measure(shown.label, font_of(item)).width + 2 * beside_label);
  return r;
}

TreeView::Item TreeView::item_at(Point p) const {
  if (!client().contains(p)) return none;
  return branches_.at_row(scroll(Axis::vertical).position + p.y / row_height_);
}

// ---- The look

// While an item is pressed, it looks selected in place of the item that is.
bool TreeView::looks_selected(Item item) const {
  if (press_ && alive(press_->on)) {
    if (item == press_->on.item) return true;
    if (item == current_) return false;
  }
  const bool has_focus = told_focus_;  // the tree itself, or the edit of a label
  return content(item).selected && (!style_.hides_selection || has_focus);
}

void TreeView::paint_pictures(Canvas& canvas, Item item, const Row& r) const {
  const Content& shown = content(item);
  const auto draw = [&](const Pictures& list, int32_t number, Rect room) {
    const draw::Image* const image = picture_in(list, number);
    if (!image) return;
    const Rect place = room.middle(list.size.width, list.size.height);
    if (shown.cut) canvas.faded_image(*image, place, .45);
    else canvas.image(*image, place, /*frame=*/0, /*disabled=*/!enabled());
  };
  if (!state_pictures_.images.empty()) {
    draw(state_pictures_, shown.state_picture, r.state);
  } else if (!r.state.empty()) {
    const Rect mark = r.state.middle(look::mark_size, look::mark_size);
    unsigned state = look::normal;
    if (shown.state_picture == 2) state |= look::on;
    if (!enabled()) state |= look::disabled;
    look::check_mark(canvas, mark, state);
  }
  draw(pictures_, shown.selected ? shown.selected_picture : shown.picture, r.picture);
  if (shown.overlay) draw(pictures_, overlays_[shown.overlay & 15], r.picture);
}

void TreeView::paint_row(Canvas& canvas, Item item, const Row& r) const {
  const Content& shown = content(item);
  const bool target = shown.drop_highlighted;
  const bool chosen = target || looks_selected(item);
  unsigned state = look::normal;
  if (chosen) state |= look::on;
  if (style_.tracks && item == hot_) state |= look::hot;
  if (!enabled()) state |= look::disabled;
  const Color back = look::field_back(state, back_color());
  // Pictures and buttons are made for a light ground, so a whole row is only tinted.
  if (style_.full_row) look::row(canvas, r.whole, state, back);
  // While there is a drop target, it has the strong colour in place of the selected item.
  const bool strong = target || (focused() && !drop_target_);
  const unsigned label_state = strong ? state | look::focused : state;
  const Color ink = look::row(canvas, r.label, label_state, back, text_color(), /*radius=*/2);
  const bool is_marked = chosen || press_;
  if (item == current_ && focused() && !is_marked) look::focus_ring(canvas, r.label);

  // A line runs down from each item that is open, beside its descendants.
  const int32_t level = branches_.level(item);
  const int32_t width = client().width;
  if (style_.lines) {
    const int32_t outermost = style_.at_root ? 1 : 2;
    for (int32_t outer = outermost; outer < level && column_x(outer) < width; ++outer)
      canvas.fill(mirrored({column_x(outer) + indent_ / 2, r.whole.y, 1, row_height_}), look::branch_line);
  }
  if (!r.button.empty()) {
    look::Direction way = right_to_left() ? look::Direction::left : look::Direction::right;
    if (branches_.is_open(item)) way = look::Direction::down;
    look::chevron(canvas, r.button, way, look::frame, /*reach=*/3);
  }
  paint_pictures(canvas, item, r);
  const Color label_ink = shown.cut ? mix(ink, back, .4) : ink;
  canvas.label(shown.label, r.label.inset(beside_label - 1, 0), font_of(item), label_ink,
               {.align = draw::Align::center, .right_to_left = style_.reads_right_to_left});
}

void TreeView::paint(Canvas& canvas) {
  const Rect area = canvas.clip();
  if (!enabled()) canvas.fill(area, look::field_back(look::disabled, back_color()));
  const int32_t first = scroll(Axis::vertical).position;
  for (int32_t number = first + area.y / row_height_; (number - first) * row_height_ < area.bottom(); ++number) {
    const Item item = branches_.at_row(number);
    if (item) paint_row(canvas, item, row(item, number));
  }
}

// The picture and the label on a plate, twice as fine as the screen. `bounds` says where they are.
draw::ImageRef TreeView::drag_image(Item item, Rect& bounds) const {
  if (!branches_.has(item) || branches_.row_of(item) < 0) return nullptr;
  Row r = row(item);
  r.state = {};
  bounds = r.label.united(r.picture).intersection(r.whole);
  if (bounds.empty()) return nullptr;
  draw::Surface surface(bounds.size(), 2);
  Canvas canvas = surface.canvas();
  canvas.translate(-bounds.x, -bounds.y);
  canvas.rounded(bounds, mix(look::window, look::accent, .17), /*radius=*/2);
  const draw::Image* const image = picture_in(pictures_, content(item).picture);
  if (image) canvas.image(*image, r.picture.middle(pictures_.size.width, pictures_.size.height));
  canvas.label(content(item).label, r.label, font_of(item), look::ink, {.align = draw::Align::center});
  return surface.image();
}

// The label of an item that is cut short.
std::u16string TreeView::tip_at(Point p) const {
  if (!style_.tips || edit_) return u"";
  const Item item = item_at(p);
  if (!item) return u"";
  const Rect label = row(item).label;
  const bool cut_short = label.intersection(client()).width < label.width;
  if (label.contains(p) && cut_short) return content(item).label;
  return u"";
}

// The parts are the rows in the view, counted from 1.
void TreeView::describe(Accessible& self) const {
  self.role = "tree";
  const int32_t first = scroll(Axis::vertical).position;
  const auto describe_row = [&](int32_t number) {
    const Item item = branches_.at_row(number);
    const Content& shown = content(item);
    return Accessible{.role = "tree item",
                      .name = shown.label,
                      .checked = style_.check_boxes && shown.state_picture == 2,
                      .selected = shown.selected,
                      .focused = item == current_ && focused(),
                      .expandable = shown.has_children,
                      .expanded = branches_.is_open(item),
                      .bounds = row(item, number).label.intersection(client()),
                      .part = uint16_t(number - first + 1),
                      .place = number + 1,
                      .level = branches_.level(item)};
  };
  for (int32_t i = 0; i < page_rows() && first + i < branches_.rows(); ++i)
    self.parts.push_back(describe_row(first + i));
  // Adds the rows that are scrolled away, unless they are too many. In that case only the items around the first
  // visible item are added: otherwise nobody could tell how deep that item lies.
  describe_unseen(self, branches_.rows(), describe_row);
  if (!self.unseen.empty() || self.parts.empty()) return;
  for (Item above = branches_.parent(branches_.at_row(first)); above; above = branches_.parent(above)) {
    self.unseen.push_back(describe_row(branches_.row_of(above)));
    self.unseen.back().bounds = {};
  }
}

}  // namespace kx::ui

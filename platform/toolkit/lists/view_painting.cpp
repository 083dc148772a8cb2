// Paints a list view, and describes it to screen readers.
#include "platform/toolkit/lists/list_view.h"

namespace kx::ui {

// How a text is aligned. `left` stands for the side where lines begin, which may be the right one.
draw::Label ListView::label_style(draw::Align align) const {
  using enum draw::Align;
  draw::Align seen_align = align;
  if (right_to_left() && align == left) seen_align = right;
  if (right_to_left() && align == right) seen_align = left;
  return {.align = seen_align, .ellipsis = true, .right_to_left = options_.text_right_to_left};
}

Font ListView::font_of(int32_t index) const {
  Font own = font();
  if (!options_.one_click && !options_.two_clicks) return own;
  const bool underlined = index == hot_ ? options_.underlines_hot : options_.underlines_cold;
  if (underlined) own.underline = true;
  return own;
}

void ListView::paint(Canvas& canvas) {
  if (!enabled()) canvas.fill(client(), look::field_back(look::disabled, back_color()));
  if (canvas.shows(client().cut_top(header_height()))) paint_header(canvas);
  const Canvas::Clipped clipped(canvas, body());
  if (options_.view == View::report && options_.grid_lines) paint_grid(canvas);
  for (const int32_t index : items_in(canvas.clip())) paint_item(canvas, index);
  if (press_.kind == Press::band && !press_.covered.empty())
    canvas.rectangle(seen(press_.covered.moved(shift())), {look::accent}, look::accent.faded(.12));
}

void ListView::set_text_back(Color color) {
  text_back_ = color;
  invalidate();
}

void ListView::paint_item(Canvas& canvas, int32_t index) const {
  const Item& it = item(index);
  const Parts parts = parts_of(index);
  const bool report = options_.view == View::report;
  const bool active = focused() || editor_;  // while a label is edited, its field has the focus
  const bool shows_selection = active || !options_.hides_selection;
  const bool target = it.state & drop_target;
  const bool marked = target || (it.state & selected && shows_selection);
  unsigned state = look::normal;
  if (marked) state |= look::on;
  if (active || target) state |= look::focused;
  if (index == hot_) state |= look::hot;
  if (!enabled()) state |= look::disabled;

  Color usual = text_color();
  if (text_back_.alpha && enabled()) {
    canvas.fill(seen(parts.text), text_back_);
    usual = look::readable(text_color(), text_back_);
  }

  const bool whole_row = report && options_.full_rows;
  const Rect mark = seen(whole_row ? parts.cell : parts.text);
  const double radius = whole_row ? 0 : 2;  // pixels: a label's mark has round corners
  const bool edited = editor_ && edited_ == it.number;
  const bool covered_by_edit = edited && !whole_row;
  const unsigned mark_state = covered_by_edit ? look::normal : state;
  const Color ink = look::row(canvas, mark, mark_state, ground(), usual, radius);
  const bool on_dark = whole_row && marked && state & look::focused;
  const bool has_pictures = !parts.picture.empty() || !parts.state.empty();
  if (on_dark && has_pictures) lighten(canvas, parts.picture.united(parts.state), parts.cell);
  if (index == focus_ && focused() && !marked) look::focus_ring(canvas, mark);

  {
    const Rect first = report ? header_bounds(0) : parts.cell;
    const Canvas::Clipped clipped(canvas, seen({first.x, parts.cell.y, first.width, parts.cell.height}));
    paint_pictures(canvas, it, parts);
    if (!edited) paint_label(canvas, index, parts, ink);
  }
  const Color other_ink = whole_row ? ink : look::ink_for(state, text_color());
  const int32_t columns = report ? int32_t(columns_.size()) : 1;
  for (int32_t column = 1; column < columns; ++column) {
    const Rect head = header_bounds(column);
    const Rect cell{head.x, parts.cell.y, head.width, parts.cell.height};
    if (canvas.shows(seen(cell))) paint_further_column(canvas, index, column, cell, other_ink, on_dark);
  }
}

void ListView::paint_further_column(Canvas& canvas, int32_t index, int32_t column, Rect cell, Color ink,
                                    bool on_dark) const {
  const Item& it = item(index);
  Rect rest = cell.inset(6, 0);
  if (const draw::Image* image = pictures().at(it.picture_in(column))) {
    const Size room = pictures().room();
    const Rect place = rest.cut_left(room.width + 4).middle(room.width, room.height);
    const Canvas::Clipped clipped(canvas, seen(cell));
    if (on_dark) lighten(canvas, place, cell);
    canvas.image(*image, seen(place), /*frame=*/0, /*disabled=*/!enabled());
  }
  const std::u16string_view text = column_text(it.label, column);
  if (text.empty()) return;
  const Font own = options_.full_rows ? font_of(index) : font();
  canvas.label(text, seen(rest), own, ink, label_style(columns_[column].align));
}

// Pictures are made for a light background, but a selected row is dark while the view has the focus. So the part of the
// row behind the pictures gets the pale colour of a selected row without the focus.
void ListView::lighten(Canvas& canvas, Rect pictures, Rect cell) const {
  look::row(canvas, seen({pictures.x - 4, cell.y, pictures.width + 6, cell.height}), look::on, ground());
}

void ListView::paint_pictures(Canvas& canvas, const Item& it, const Parts& parts) const {
  if (options_.check_boxes) {
    const Rect mark = seen(parts.state).middle(look::mark_size, look::mark_size);
    unsigned mark_state = look::normal;
    if (it.ticked()) mark_state |= look::on;
    if (!enabled()) mark_state |= look::disabled;
    look::check_mark(canvas, mark, mark_state);
  } else if (const draw::Image* image = pictures_[states].at(it.state_number())) {
    canvas.image(*image, seen(parts.state), /*frame=*/0, /*disabled=*/!enabled());
  }

  const int16_t overlaid = overlays_[it.overlay_number()];
  for (const int32_t number : {it.picture, overlaid}) {
    const draw::Image* const image = pictures().at(number);
    if (!image) continue;
    if (it.state & cut) canvas.faded_image(*image, seen(parts.picture), .4);
    else canvas.image(*image, seen(parts.picture), /*frame=*/0, /*disabled=*/!enabled());
  }
}

// The label has one line beside the picture, or up to two lines below a large icon.
void ListView::paint_label(Canvas& canvas, int32_t index, const Parts& parts, Color ink) const {
  std::u16string_view text = column_text(item(index).label, 0);
  if (item(index).state & cut) ink = ink.faded(.6);
  if (options_.view != View::large_icons) {
    const bool in_column = options_.view == View::report && !columns_.empty();
    const draw::Align align = in_column ? columns_[0].align : draw::Align::left;
    canvas.label(text, seen(parts.label).inset(3, 0), font_of(index), ink, label_style(align));
    return;
  }
  draw::Label style = label_style(draw::Align::center);
  style.vertical = draw::VerticalAlign::top;
  Rect room{parts.label.x + 2, parts.text.y + 1, parts.label.width - 4, parts.text.height - 2};
  // If there is room for two lines, the first line ends where the text would wrap. The second line has the rest of the
  // text, which is cut short if it is too long.
  if (room.height > line_height_) {
    constexpr size_t enough = 256;  // so many characters show where the second line begins
    const draw::TextLayout layout(text.substr(0, enough), font(), {.wrap_width = room.width});
    const size_t end = layout.lines().size() > 1 ? layout.lines()[1].start : text.size();
    std::u16string_view first = text.substr(0, end);
    // A blank at the end would move the line out of the middle.
    first = first.substr(0, first.find_last_not_of(u' ') + 1);
    canvas.label(first, seen(room.cut_top(line_height_)), font_of(index), ink, style);
    text.remove_prefix(end);
  }
  canvas.label(text, seen(room), font_of(index), ink, style);
}

void ListView::paint_grid(Canvas& canvas) const {
  const Rect area = body();
  const Color line = draw::mix(ground(), look::shadow, .25);
  for (int32_t y = area.y + cell_size().height; y <= area.bottom(); y += cell_size().height)
    canvas.fill({0, y - 1, area.width, 1}, line);
  for (const int32_t column : shown_order_)
    canvas.fill(seen({header_bounds(column).right() - 1, area.y, 1, area.height}), line);
}

void ListView::paint_header(Canvas& canvas) const {
  constexpr int32_t narrowest_with_arrow = 48;
  const unsigned usual = enabled() ? look::normal : look::disabled;
  // An empty title fills the rest of the width after the last column. Its ends lie outside of the view.
  look::header(canvas, {-1, 0, client().width + 2, header_height()}, {}, {}, font(), usual);
  const bool title_held = press_.kind == Press::header || press_.kind == Press::header_drag;
  for (const int32_t number : shown_order_) {
    const Column& column = columns_[number];
    const Rect place = seen(header_bounds(number));
    if (!canvas.shows(place)) continue;
    unsigned state = usual;
    if (options_.header_buttons) {
      if (title_held && press_.column == number) state |= look::pressed;
      else if (number == hot_column_) state |= look::hot;
    }
    look::Sorted sorted = look::Sorted::no;
    const bool has_room = column.width >= narrowest_with_arrow;
    if (order_ && order_->column == number && has_room) {
      sorted = look::Sorted::ascending;
      if (order_->descending) sorted = look::Sorted::descending;
    }
    look::header(canvas, place, column.title, label_style(column.align).align, font(), state, sorted);
  }
  if (press_.kind == Press::header_drag)
    look::drag_outline(canvas, seen(header_bounds(press_.column)).moved(press_.now.x - press_.at.x, 0));
}

// The picture has twice the usual resolution, for screens with very small pixels.
draw::ImageRef ListView::image_of(int32_t index) const {
  const Rect all = picture_bounds(index).united(label_bounds(index));
  draw::Surface surface(all.size(), /*scale=*/2);
  {
    Canvas canvas = surface.canvas();
    canvas.translate(-all.x, -all.y);
    const Parts parts = parts_of(index);
    paint_pictures(canvas, item(index), parts);
    const Color ink = look::row(canvas, seen(parts.text), look::on, look::window, look::ink, /*radius=*/2);
    paint_label(canvas, index, parts, ink);
  }
  return surface.image();
}

Cursor ListView::cursor_at(Point at) const {
  const bool on_edge = press_.kind == Press::none && edge_at(at) >= 0;
  if (press_.kind == Press::header_edge || on_edge) return {"ew-resize"};
  const bool links = options_.one_click || options_.two_clicks || options_.selects_hot;
  if (links && item_at(at) >= 0) return {"pointer"};
  return Widget::cursor_at(at);
}

std::u16string ListView::tip_at(Point at) const {
  if (editor_) return Widget::tip_at(at);
  const int32_t index = item_at(at);
  if (index < 0 || !seen(parts_of(index).label).contains(at)) return Widget::tip_at(at);
  const std::u16string_view text = column_text(item(index).label, 0);
  const bool cut_short = ruler_.of(text) > parts_of(index).label.width - 6;  // three pixels are left free on each side
  if (cut_short) return std::u16string(text);
  return Widget::tip_at(at);
}

// The parts are the titles of the columns, followed by the items that are in sight.
void ListView::describe(Accessible& self) const {
  self.role = "list";
  const auto add = [&](Accessible part, Rect bounds) {
    part.bounds = bounds.intersection(client());
    part.disabled = self.disabled;
    part.part = uint16_t(self.parts.size() + 1);
    self.parts.push_back(std::move(part));
  };
  const size_t headers = header_height() ? columns_.size() : 0;
  for (size_t column = 0; column < headers; ++column)
    add({.role = "column header", .name = columns_[column].title}, seen(header_bounds(int32_t(column))));
  const size_t told_columns = options_.view == View::report ? columns_.size() : 0;  // only a report shows its columns
  const auto describe_item = [&](int32_t index) {
    const Item& it = item(index);
    Accessible part{.role = options_.check_boxes ? "check box" : "list item",
                    .name = std::u16string(column_text(it.label, 0))};
    for (size_t column = 1; column < told_columns; ++column) {
      if (column > 1) part.description += u", ";
      part.description += columns_[column].title + u": ";
      part.description += column_text(it.label, int32_t(column));
    }
    part.checked = options_.check_boxes && it.ticked();
    part.selected = it.state & selected;
    part.focused = self.focused && index == focus_;
    part.disabled = self.disabled;
    part.place = index + 1;
    return part;
  };
  for (const int32_t index : items_in(client())) add(describe_item(index), label_bounds(index));
  describe_unseen(self, count(), describe_item);
}

void ListView::on_invoke(uint16_t part) {
  const size_t headers = header_height() ? columns_.size() : 0;
  const std::vector<int32_t> shown = items_in(client());
  const size_t place = part - headers - 1;  // a huge number for the view itself and for a header
  const int32_t row = place < shown.size() ? shown[place] : -1;
  const uint32_t number = number_of(row);
  focus();  // this may run a script that changes the items
  if (part == 0) return;
  if (part <= headers) {
    if (options_.header_buttons) tell(column_clicked, /*item=*/-1, /*column=*/part - 1);
    return;
  }
  const int32_t index = index_of(number, row);
  if (index >= 0) select_only(index);
}

}  // namespace kx::ui

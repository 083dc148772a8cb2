// Keeps the items of a list box and their selection, paints them, and handles keys and the mouse. A function tells the
// parent last, since a script may then change or end the list.
#include "platform/toolkit/lists/list_box.h"

#include <utility>

#include "platform/text/letters.h"
#include "platform/text/text.h"
#include "platform/toolkit/listener.h"

namespace kx::ui {
namespace {

constexpr int32_t beside_entries = 3;  // pixels
constexpr int32_t picture_gap = 2;
constexpr uint32_t drag_timer = 1;
constexpr uint32_t drag_interval = 60;  // milliseconds

// The next item after `after` that fits. After the last item, the search goes on with the first.
template <class Items, class Test>
int32_t find_round(const Items& items, int32_t after, const Test& fits) {
  const int32_t found = items.find(after + 1, fits);
  if (found >= 0 || after == -1) return found;
  return items.find(0, fits);
}

}  // namespace

ListBox::ListBox() {
  takes_focus = true;
  set_back_color(look::window);
  set_vscrollbar(true);
}

// ---- Settings

void ListBox::set_sorted(bool on) {
  const bool was_sorted = sorted_;
  sorted_ = on;
  if (was_sorted || !on) return;
  std::vector<Item> all = items_.take_all();
  std::vector<int32_t> order(all.size());
  for (size_t i = 0; i < order.size(); ++i) order[i] = int32_t(i);
  std::ranges::stable_sort(order,
                           [&](int32_t a, int32_t b) { return compare_text_nocase(all[a].text, all[b].text) < 0; });
  for (const int32_t from : order) items_.insert(count(), std::move(all[from]));
  if (current_ >= 0) current_ = int32_t(std::ranges::find(order, current_) - order.begin());
  anchor_ = current_;
  reveal(current_);
  invalidate();
}

// When a list for one selected item becomes one for several, or the other way round, only the first selected item stays
// selected.
void ListBox::set_selection_mode(Selection mode) {
  if (mode == mode_) return;
  const bool both_take_several = mode != Selection::single && mode_ != Selection::single;
  if (both_take_several) {  // the selection doesn't change
    mode_ = mode;
    return;
  }
  const int32_t first = first_selected();
  select_all(false);
  mode_ = mode;
  set_current(first);
}

void ListBox::set_tab_stops(std::vector<int32_t> in_letters) {
  tab_stops_ = std::move(in_letters);
  restyled();
}

void ListBox::set_pictures(ItemPictures pictures) {
  pictures_ = std::move(pictures);
  restyled();
}
void ListBox::set_scrolls_across(bool on) {
  scrolls_across_ = on;
  restyled();
}

// ---- Items

int32_t ListBox::add(std::u16string_view text, int16_t picture) {
  if (!sorted_) return insert(count(), text, picture);
  const auto comes_after = [&](const Item& other) { return compare_text_nocase(other.text, text) > 0; };
  return insert(items_.place(comes_after), text, picture);
}

int32_t ListBox::insert(int32_t index, std::u16string_view text, int16_t picture) {
  if (index < 0 || index > count()) return -1;
  items_.insert(index, {.text = std::u16string(text), .picture = picture, .number = numbers_.next(text)});
  if (ruler_) ++widths_[width_of(text)];
  current_ = after_insertion(current_, index);
  anchor_ = after_insertion(anchor_, index);
  set_scroll_ranges();
  if (index <= top() + scroll(Axis::vertical).page) invalidate(client());
  return index;
}

// If the item was selected, no other one is selected in its place.
bool ListBox::remove(int32_t index) {
  if (!has(index)) return false;
  lose_number(items_[index]);
  const Item gone = items_.remove(index);
  if (ruler_) {
    const int32_t width = width_of(gone.text);
    --widths_[width];
    if (widths_[width] <= 0) widths_.erase(width);
  }
  if (gone.selected) --selected_;
  current_ = after_removal(current_, index);
  anchor_ = after_removal(anchor_, index);
  set_scroll_ranges();
  invalidate(client());
  return true;
}

void ListBox::lose_number(const Item& item) {
  numbers_.lose(item.number, item.text, [&] {
    return items_.find(0, [&](const Item& it) { return &it != &item && it.text == item.text; }) < 0;
  });
}

void ListBox::clear() {
  const int32_t aimed = index_of(aimed_item(), current_);
  if (aimed >= 0) lose_number(items_[aimed]);
  items_ = {};
  widths_.clear();
  current_ = -1;
  anchor_ = -1;
  selected_ = 0;
  set_scroll_ranges();
  invalidate(client());
}

int32_t ListBox::find(std::u16string_view prefix, int32_t after) const {
  if (prefix.empty()) return -1;
  return find_round(items_, after, [&](const Item& it) { return begins_with(it.text, prefix); });
}

int32_t ListBox::find_exact(std::u16string_view text, int32_t after) const {
  return find_round(items_, after, [&](const Item& it) { return same_letters(it.text, text); });
}

LabelOf ListBox::labels() const {
  return [this](int32_t index) -> std::u16string_view { return items_[index].text; };
}

int32_t ListBox::find_typed(std::u16string_view text) const {
  return text.empty() ? -1 : ui::find_typed(text, /*from=*/0, count(), labels());
}

// ---- Selection

// Only programs call this. When a person selects an item, go_to() is called.
bool ListBox::set_current(int32_t index) {
  if (index != -1 && !has(index)) return false;
  select_all(false);
  current_ = index;
  anchor_ = index;
  set_selected(index, true);
  reveal(index);
  invalidate(client());
  return true;
}

bool ListBox::selected(int32_t index) const {
  if (!has(index)) return false;
  if (mode_ == Selection::single) return index == current_;
  return items_[index].selected;
}

void ListBox::set_selected(int32_t index, bool on) {
  if (mode_ == Selection::single || !has(index)) return;
  Item& item = items_[index];
  if (on && !item.selected) ++selected_;
  if (!on && item.selected) --selected_;
  item.selected = on;
  invalidate(item_bounds(index));
}

void ListBox::select_all(bool on) {
  const int32_t wanted = on ? count() : 0;
  if (mode_ == Selection::single || selected_ == wanted) return;
  items_.each([on](Item& it) { it.selected = on; });
  selected_ = wanted;
  invalidate(client());
}

int32_t ListBox::first_selected() const {
  if (mode_ == Selection::single) return current_;
  if (!selected_) return -1;
  return items_.find(0, [](const Item& it) { return it.selected; });
}

int32_t ListBox::selected_count() const {
  if (mode_ != Selection::single) return selected_;
  return current_ >= 0 ? 1 : 0;
}

// ---- Measures

void ListBox::set_airy() {
  airy_ = true;
  restyled();
}

// If the list has a font of its own, a row is as high as a line of text, since forms are laid out for that.
int32_t ListBox::row_height() const {
  if (!line_height_) {
    int32_t height = draw::metrics(font()).height;
    const bool just_a_line = font().height && !airy_;
    if (!just_a_line) height += 3;
    line_height_ = std::max(height, 1);
  }
  return std::max(line_height_, picture_room().height);
}

std::vector<int32_t> ListBox::tab_stops() const {
  if (right_to_left()) return {};
  return look::tab_stops(tab_stops_, font());
}

// A tab leads to the next stop. After the last stop, further stops follow every eight letters.
int32_t ListBox::width_of(std::u16string_view text) {
  size_t tab = text.find(u'\t');
  if (tab == text.npos) return ruler_->of(text);
  const int32_t usual = std::max(8 * draw::metrics(font()).mean_width, 1);
  int32_t width = 0;
  while (tab != text.npos) {
    width += ruler_->of(text.substr(0, tab));
    const auto stop = std::ranges::upper_bound(measured_stops_, width);
    if (stop != measured_stops_.end()) width = *stop;
    else width = (width / usual + 1) * usual;
    text.remove_prefix(tab + 1);
    tab = text.find(u'\t');
  }
  return width + ruler_->of(text);
}

// Counts how many items have each width, so that the greatest width is still known when items are added or removed.
void ListBox::measure_all() {
  ruler_.emplace(font());
  measured_stops_ = tab_stops();
  widths_.clear();
  items_.each([&](const Item& it) { ++widths_[width_of(it.text)]; });
}

int32_t ListBox::widest() {
  if (!ruler_ || ruler_->font() != font()) measure_all();
  if (widths_.empty()) return 0;
  return widths_.rbegin()->first + picture_room().width + 2 * picture_gap + 2 * beside_entries;
}

int32_t ListBox::hidden_across() const {
  const ScrollRange range = scroll(Axis::horizontal);
  return range.from_start(range.position, right_to_left());
}

// When a scroll bar appears, the client area gets smaller, and this function is called again.
void ListBox::set_scroll_ranges() {
  if (scrolls_across_ && drop_bars({widest() - client().width, count() * row_height() - client().height})) return;
  int32_t page = 1;
  if (count()) page = std::max(client().height / row_height(), 1);
  set_scroll(Axis::vertical, {count(), page, top()});
  const bool scrolled_before = scroll(Axis::horizontal).total > 0;
  if (!scrolls_across_ && !scrolled_before) return;
  ScrollRange across{.page = client().width, .line = 8};
  if (scrolls_across_) across.total = widest();
  // The list stays scrolled by as much as before. from_start() converts that into a position of the bar.
  across.position = across.from_start(hidden_across(), right_to_left());
  set_scroll(Axis::horizontal, across);
}

void ListBox::restyled() {
  line_height_ = 0;
  // With another direction, tabs lead to other stops.
  if (ruler_ && (ruler_->font() != font() || measured_stops_ != tab_stops())) measure_all();
  set_scroll_ranges();
  invalidate();
}

// The point may also lie below the client area, as if the rows went on there.
int32_t ListBox::item_at(Point p) const {
  const int32_t index = top() + p.y / row_height();
  if (p.y >= 0 && has(index)) return index;
  return -1;
}

Aim ListBox::aim_at(Point p) const {
  const int32_t index = item_at(p);
  if (index < 0) return {};
  return {.item = items_[index].number, .place = item_bounds(index).intersection(client())};
}

int32_t ListBox::index_of(uint32_t number, int32_t guess) const {
  if (!number) return -1;
  if (has(guess) && items_[guess].number == number) return guess;
  return items_.find(0, [number](const Item& it) { return it.number == number; });
}

Rect ListBox::item_bounds(int32_t index) const {
  return {0, (index - top()) * row_height(), client().width, row_height()};
}

// Scrolls as little as is needed.
void ListBox::reveal(int32_t index) {
  if (!has(index)) return;
  const int32_t first_that_shows_it = index - scroll(Axis::vertical).page + 1;
  scroll_to(Axis::vertical, std::clamp(top(), first_that_shows_it, index));
}

// ---- Painting

void ListBox::paint(Canvas& canvas) {
  if (!enabled()) canvas.fill(client(), look::field_back(look::disabled, back_color()));
  const Rect damage = canvas.clip();
  const int32_t first = top() + std::max(damage.y, 0) / row_height();
  for (int32_t i = first; has(i); ++i) {
    const Rect row = item_bounds(i);
    if (row.y >= damage.bottom()) break;
    paint_row(canvas, i, row);
  }

  // The current item, on which keys work, gets a ring. It needs none if it is the only selected item.
  if (!focused()) return;
  const int32_t caret = std::max(current_, 0);
  if (!selected(caret)) look::focus_ring(canvas, item_bounds(caret));
  else if (selected_count() != 1) canvas.ring(item_bounds(caret).inset(1), look::selected_text.faded(.7), 1);
}

void ListBox::paint_row(Canvas& canvas, int32_t index, Rect row) const {
  unsigned state = look::normal;
  if (selected(index)) state |= look::on;
  if (focused()) state |= look::focused;
  if (!enabled()) state |= look::disabled;
  const Color ink = look::row(canvas, row, state, look::ground(back_color()), text_color());
  paint_item(canvas, index, scrolled(row), ink);
}

Rect ListBox::scrolled(Rect row) const {
  row.width += hidden_across();
  if (right_to_left()) return row;
  return row.moved(-hidden_across(), 0);
}

void ListBox::paint_item(Canvas& canvas, int32_t index, Rect row, Color ink) const {
  const Item& it = items_[index];
  const bool mirrored = right_to_left();
  const Size room = picture_room();
  if (room.width) {
    const Rect strip = look::cut_start(row, room.width + 2 * picture_gap, mirrored);
    const int32_t height = std::min(room.height, strip.height);
    const int32_t width = room.width * height / std::max(room.height, 1);
    const bool on_dark = ink == look::selected_text && ink != text_color();
    if (on_dark) look::row(canvas, strip, look::on);  // pictures are made for a light background
    const draw::Image* const image = pictures_.at(it.picture);
    if (image) canvas.image(*image, strip.middle(width, height), 0, ink == look::grey_text);
  }
  look::cut_start(row, beside_entries, mirrored);

  // Only texts with tabs need a layout of their own.
  const draw::Align align = look::start_align(mirrored);
  if (it.text.find(u'\t') == it.text.npos) {
    canvas.label(it.text, row, font(), ink, {.align = align, .right_to_left = mirrored});
    return;
  }
  const std::vector<int32_t> stops = tab_stops();
  const draw::TextLayout layout(
      it.text, font(),
      {.wrap_width = row.width, .right_to_left = mirrored, .tab_stops = stops, .single_line = true, .ellipsis = true});
  const Canvas::Clipped clipped(canvas, row);
  const Size size = layout.size();
  const int32_t left = mirrored ? row.right() - size.width : row.x;
  canvas.text(layout, {left, row.y + (row.height - size.height + 1) / 2}, ink);
}

// Parts for screen readers are numbered from the top row.
void ListBox::describe(Accessible& self) const {
  self.role = "list box";
  const auto item = [&](int32_t i) {
    return Accessible{.role = "list item",
                      .name = items_[i].text,
                      .selected = selected(i),
                      .focused = self.focused && i == current_,
                      .disabled = self.disabled,
                      .bounds = item_bounds(i).intersection(client()),
                      .part = uint16_t(i - top() + 1),
                      .place = i + 1};
  };
  for (int32_t i = top(); has(i) && item_bounds(i).y < client().height; ++i) self.parts.push_back(item(i));
  describe_unseen(self, count(), item);  // the items above and below, unless they are too many
}

void ListBox::on_invoke(uint16_t part) {
  const int32_t row = top() + part - 1;
  const uint32_t number = part && has(row) ? items_[row].number : 0;
  if (takes_focus) focus();  // this may run a script that changes the list
  const int32_t index = index_of(number, row);
  if (index < 0) return;
  press(index, {});
  tell(selection_changed);
}

// ---- Keys and the mouse

void ListBox::tell(Code code) { tell_owner(*this, listener, code); }

int32_t ListBox::key_target(Key key, int32_t from) const {
  if (key.with.alt || !count()) return -1;
  const int32_t page = std::max(scroll(Axis::vertical).page - 1, 1);
  const auto by = [&](int32_t rows) { return std::clamp(from + rows, 0, count() - 1); };
  switch (key.code) {
    case key_up:
    case key_left: return by(-1);
    case key_down:
    case key_right: return by(1);
    case key_page_up: return by(-page);
    case key_page_down: return by(page);
    case key_home: return by(-count());
    case key_end: return by(count());
    default: return -1;
  }
}

// The item to which the typed letters lead, or -1.
int32_t ListBox::typed_target(char16_t c, int32_t from) {
  if (!type_ahead_.takes(c)) return -1;
  return type_ahead_.type(c, from, count(), labels());
}

// Called when a person goes to another item.
void ListBox::go_to(int32_t index, Modifiers with) {
  const bool adds = with.shift || with.control;
  const bool selects_only_it = mode_ == Selection::single || (mode_ == Selection::extended && !adds);
  if (selects_only_it) {
    set_current(index);
    return;
  }
  if (mode_ == Selection::extended && with.shift) {
    if (anchor_ < 0) anchor_ = index;
    if (!with.control) select_all(false);
    for (int32_t i = std::min(anchor_, index); i <= std::max(anchor_, index); ++i) {
      if (!items_[i].selected) ++selected_;
      items_[i].selected = true;
    }
  }
  current_ = index;
  reveal(index);
  invalidate(client());
}

// A person presses an item, with the mouse or the space bar. In some modes a press selects or deselects this item, and
// doesn't change the others.
void ListBox::press(int32_t index, Modifiers with) {
  go_to(index, with);
  const bool adds_one = mode_ == Selection::extended && with.control && !with.shift;
  if (mode_ != Selection::multiple && !adds_one) return;
  set_selected(index, !selected(index));
  anchor_ = index;
}

bool ListBox::on_key(Key key) {
  const bool sideways = key.code == key_left || key.code == key_right;
  if (sideways && !key.with.alt && scroll(Axis::horizontal).last()) {
    const ScrollCode way = key.code == key_left ? ScrollCode::line_back : ScrollCode::line_on;
    send_scroll(*this, Axis::horizontal, {way, 0});
    return true;
  }
  const bool presses_space = key.code == key_space && !key.with.alt && !type_ahead_.under_way();
  if (key == Key{'A', {.control = true}} && mode_ != Selection::single) {
    select_all(true);
  } else if (presses_space && count()) {
    press(std::max(current_, 0), key.with);
  } else {
    const int32_t target = key_target(key, current_);
    if (target < 0) return false;
    if (target == current_ && selected(target)) {  // the selection hasn't changed
      reveal(target);
      return true;
    }
    go_to(target, key.with);
  }
  tell(selection_changed);
  return true;
}

void ListBox::on_character(char16_t c) {
  const int32_t target = typed_target(c, current_);
  if (target < 0) return;
  if (target == current_ && selected(target)) return;
  go_to(target, {});
  tell(selection_changed);
}

// The mouse has moved with its button held, and the selection follows it to the item under it. While the mouse is above
// or below the list, a timer extends the selection by one row at a time.
void ListBox::follow(Point at, uint32_t item) {
  press_->at = at;
  const int32_t page = scroll(Axis::vertical).page;
  const int32_t row = at.y < 0 ? -1 : std::min(at.y / row_height(), page);
  const bool stays = item && item == press_->item;  // even if it was scrolled, or a script has selected another one
  const bool outside = !stays && (row < 0 || row == page);
  if (outside) start_timer(drag_timer, drag_interval);
  else stop_timer(drag_timer);
  press_->item = outside ? 0 : item;
  int32_t index = std::min(std::max(top() + row, 0), count() - 1);
  if (item && !outside) index = index_of(item, index);
  if (stays || index < 0 || index == current_ || mode_ == Selection::multiple) return;
  anchor_ = index_of(press_->anchor, anchor_);
  go_to(index, {.shift = true});
}

void ListBox::finish_press() {
  if (!press_) return;
  press_.reset();
  stop_timer(drag_timer);
  tell(selection_changed);
}

// The parent is told when the button is released.
void ListBox::on_mouse(const Mouse& mouse) {
  if (mouse.presses()) {
    const auto pressed_item = [&] { return index_of(mouse.aim.item, item_at(mouse.at)); };
    if (pressed_item() < 0) return;
    if (mouse.action == Mouse::double_click && pressed_item() == current_) return tell(double_clicked);
    capture_mouse();  // the widget that loses the mouse may run a script that removes items
    const int32_t index = pressed_item();
    if (index < 0) return release_mouse();
    press(index, mouse.with);
    press_ = {.at = mouse.at, .item = mouse.aim.item, .anchor = has(anchor_) ? items_[anchor_].number : 0};
  } else if (!press_) {
    return;
  } else if (mouse.action == Mouse::move) {
    if (mouse.at != press_->at) follow(mouse.at, mouse.aim.item);
  } else if (mouse.lets_go()) {
    release_mouse();
    finish_press();
  }
}

void ListBox::on_timer(uint32_t) {
  if (press_) follow(press_->at, /*item=*/0);
}

}  // namespace kx::ui

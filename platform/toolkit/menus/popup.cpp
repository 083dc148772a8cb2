// Measuring and painting an open menu.
#include "platform/toolkit/menus/popup.h"

#include "platform/text/letters.h"
#include "platform/toolkit/desktop.h"

namespace kx::ui {
namespace {

// In pixels
constexpr int32_t least_width = 120;
constexpr int32_t most_width = 600;
constexpr int32_t column_gap = 28;   // between the labels and the shortcuts
constexpr int32_t arrow_width = 20;  // of the arrow that shows that an item opens a popup
constexpr int32_t right_margin = 8;

int32_t width_of(std::span<const Ref<MenuItem>> items) {
  int32_t labels = 0;
  int32_t keys = 0;
  for (const Ref<MenuItem>& item : items) {
    if (!item->visible) continue;
    labels = std::max(labels, draw::measure(label_of(*item), font_of(*item), {.mnemonic = true}).width);
    keys = std::max(keys, draw::measure(keys_of(*item), look::font()).width);
  }
  return std::clamp(look::menu_mark_width + labels + column_gap + keys + right_margin, least_width, most_width);
}

}  // namespace

// The popup gets its size and place from `refresh` before it is shown, so that nobody sees it jump.
void MenuPopup::open(Widget& owner, Ref<MenuItem> menu, Rect anchor, look::Direction side) {
  anchor_ = anchor;
  side_ = side;
  show_menu(std::move(menu));
  refresh();
  begin_top_level(Role::popup, &owner);
  set_visible(true);
}

// New or hidden items change the size of the popup.
void MenuPopup::refresh() {
  desktop().place_popup(*this, anchor_, lay_out(), side_, right_to_left());
  if (current_ && !current_->visible) current_.reset();
  invalidate();
}

Size MenuPopup::lay_out() {
  const int32_t width = width_of(menu_->items);
  const int32_t lowest = desktop().work_area(anchor_).height - margin;
  Point at{margin, margin};
  int32_t bottom = margin;
  rows_.clear();
  for (const Ref<MenuItem>& item : menu_->items) {
    if (!item->visible) continue;
    const int32_t height = item->is_line() ? look::menu_separator_height : look::menu_row_height;
    if (at.y + height > lowest) at = {at.x + width, margin};
    rows_.push_back({item, {at.x, at.y, width, height}});
    at.y += height;
    bottom = std::max(bottom, at.y);
  }
  const Size size{at.x + width + margin, bottom + margin};
  if (right_to_left())
    for (Row& row : rows_) row.bounds.x = size.width - row.bounds.right();
  return size;
}

void MenuPopup::paint(Canvas& canvas) {
  look::popup(canvas, client());
  for (const Row& row : rows_) {
    if (row.item->is_line()) look::separator(canvas, row.bounds.inset(4, 0));
    else if (canvas.shows(row.bounds)) paint_row(canvas, row);
  }
}

void MenuPopup::paint_row(Canvas& canvas, const Row& row) const {
  const MenuItem& item = *row.item;
  const bool mirrored = right_to_left();
  unsigned state = look::normal;
  if (row.item == current_) state |= look::hot;
  if (!item.enabled) state |= look::disabled;
  const Color ink = look::menu_row(canvas, row.bounds, state);
  const Color faint = look::ink_for(state, look::frame);
  Rect rest = row.bounds;
  const auto cut_start = [&](int32_t width) { return look::cut_start(rest, width, mirrored); };
  const auto cut_end = [&](int32_t width) { return look::cut_end(rest, width, mirrored); };

  const Rect mark = cut_start(look::menu_mark_width);
  if (item.checked) look::tick(canvas, mark, ink);
  else if (item.picture) canvas.image(*item.picture, mark.middle(16, 16), /*frame=*/0, /*disabled=*/!item.enabled);

  const std::u16string keys = keys_of(item);
  if (item.has_popup()) {
    const look::Direction onwards = mirrored ? look::Direction::left : look::Direction::right;
    look::chevron(canvas, cut_end(arrow_width), onwards, faint);
  } else if (!keys.empty()) {
    cut_end(right_margin);
    const int32_t width = draw::measure(keys, look::font()).width;
    canvas.label(keys, cut_end(width), look::font(), faint);
  }
  canvas.label(label_of(item), rest, font_of(item), ink,
               {.align = look::start_align(mirrored), .mnemonic = true, .ellipsis = true, .right_to_left = mirrored});
}

void MenuPopup::describe(Accessible& node) const {
  node.role = "menu";
  node.name = without_mnemonic(label_of(*menu_));
  node.focused = true;  // unless an item is the current one
  describe_rows(node);
}

void MenuPopup::on_invoke(uint16_t part) {
  const Ref<MenuTracker> tracker = tracker_;
  if (!tracker || part < 1 || part > rows_.size()) return;
  const Ref<MenuItem> item = rows_[part - 1].item;
  if (!item->is_line()) tracker->invoke(*this, item);
}

}  // namespace kx::ui

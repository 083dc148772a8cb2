// Laying out, painting and entering the menu bar.
#include "platform/toolkit/menus/menu_bar.h"

namespace kx::ui {
namespace {

constexpr int32_t indent = 2;   // of each row, in pixels
constexpr int32_t padding = 8;  // on both sides of a label

}  // namespace

// A menu that is still open belongs to the old items, so it is closed first.
void MenuBar::set_menu(Ref<MenuItem> menu) {
  if (menu == menu_) return;
  on_dismiss();
  show_menu(std::move(menu));
  refresh();
}

// If the bar now needs more or fewer rows, its window has to lay itself out anew.
void MenuBar::refresh() {
  restyled();
  if (current_ && !current_->visible) on_dismiss();
  const auto window = std::dynamic_pointer_cast<Window>(parent());
  const bool needs_other_height = height_for(bounds().width) != bounds().height;
  if (window && needs_other_height) window->set_menu_bar(window->menu_bar());  // makes room for the bar
}

void MenuBar::restyled() {
  rows_ = rows_for(bounds().width);
  invalidate();
}

std::vector<MenuView::Row> MenuBar::rows_for(int32_t width) const {
  std::vector<Row> rows;
  if (!menu_) return rows;
  Point at{indent, 0};
  for (const Ref<MenuItem>& item : menu_->items) {
    if (!item->visible) continue;
    const int32_t needed = draw::measure(label_of(*item), font_of(*item), {.mnemonic = true}).width + 2 * padding;
    const bool full = at.x > indent && at.x + needed > width;
    if (full) at = {indent, at.y + look::menu_bar_height};
    const int32_t left = right_to_left() ? width - at.x - needed : at.x;
    rows.push_back({item, {left, at.y, needed, look::menu_bar_height}});
    at.x += needed;
  }
  return rows;
}

int32_t MenuBar::height_for(int32_t width) const {
  const std::vector<Row> rows = rows_for(width);
  if (rows.empty()) return look::menu_bar_height;
  return rows.back().bounds.bottom();
}

void MenuBar::paint(Canvas& canvas) {
  for (const Row& row : rows_) {
    unsigned state = look::normal;
    if (row.item == current_) state |= look::on;
    if (row.item == hot_ && !tracker_) state |= look::hot;
    if (!row.item->enabled) state |= look::disabled;
    const Color ink = look::menu_bar_item(canvas, row.bounds, state);
    canvas.label(label_of(*row.item), row.bounds, font_of(*row.item), ink,
                 {.align = draw::Align::center, .mnemonic = true, .right_to_left = right_to_left()});
  }
}

Ref<MenuTracker> MenuBar::enter() {
  if (tracker_) return tracker_;
  const Ref<Widget> window = parent();
  const auto tracker = std::make_shared<MenuTracker>(*window, [window](const Ref<MenuItem>& chosen) {
    if (!chosen) return;
    send_choice_later(*window, [chosen] { return chosen->visible && chosen->enabled ? chosen->command : uint16_t(0); });
  });
  hot_.reset();
  tracker->begin_in_bar({ref(), this});  // a reference to the MenuView in this widget, which keeps the widget
  return tracker;
}

// Alt alone only lights the first item.
bool MenuBar::open_by_key(char16_t mnemonic) {
  if (ended() || rows_.empty()) return false;
  if (!mnemonic) {
    const Ref<MenuTracker> tracker = enter();
    tracker->select(*this, neighbour(/*from=*/nullptr, to_next));
    return true;
  }
  if (std::ranges::none_of(items_for(mnemonic), &MenuItem::enabled)) return false;
  enter()->character(mnemonic);
  return true;
}

Aim MenuBar::aim_at(Point at) const {
  if (tracker_) return MenuWidget::aim_at(at);
  return aim_in(at);
}

void MenuBar::on_mouse(const Mouse& mouse) {
  if (tracker_) return MenuWidget::on_mouse(mouse);
  const Ref<MenuItem> item = mouse.action == Mouse::leave ? nullptr : item_at(mouse.at);
  if (item != hot_) {
    hot_ = item;
    invalidate();
  }
  if (mouse.aim.item && mouse.presses()) enter()->mouse(mouse, to_screen(mouse.at));
}

void MenuBar::describe(Accessible& node) const {
  node.role = "menu bar";
  describe_rows(node);
}

void MenuBar::on_invoke(uint16_t part) {
  if (ended() || part < 1 || part > rows_.size()) return;
  const Ref<MenuItem> item = rows_[part - 1].item;
  if (item->enabled) enter()->invoke(*this, item);
}

}  // namespace kx::ui

// The cells of a drop-down, and choosing one.
#include "platform/toolkit/bars/grid_popup.h"

#include "platform/toolkit/desktop.h"

namespace kx::ui {
namespace {

constexpr int32_t around_cells = 2;  // pixels

}  // namespace

void GridPopup::open(Widget& owner, Rect button, look::Direction side) {
  const auto count = int32_t(cells_.size());
  const int32_t most_columns = desktop().work_area(button).width / cell_size_.width - 1;
  columns_ = std::clamp(columns_, 1, std::max(1, most_columns));
  const int32_t rows = (count + columns_ - 1) / columns_;  // the last one may not be full
  const Size size{columns_ * cell_size_.width + 2 * around_cells, rows * cell_size_.height + 2 * around_cells};
  desktop().place_popup(*this, button, size, side);
  begin_top_level(Role::popup, &owner);
  set_visible(true);
  keys_ = desktop().watch_input([this](Widget&, const Message& message) { return take_key(message); });
}

Rect GridPopup::bounds_of(int32_t cell) const {
  const int32_t column = cell % columns_;
  const int32_t row = cell / columns_;
  return {around_cells + column * cell_size_.width, around_cells + row * cell_size_.height, cell_size_.width,
          cell_size_.height};
}

// The cell under a point, or no_cell.
int32_t GridPopup::cell_at(Point at) const {
  for (int32_t cell = 0; size_t(cell) < cells_.size(); ++cell)
    if (bounds_of(cell).contains(at)) return cell;
  return no_cell;
}

void GridPopup::paint(Canvas& canvas) {
  look::popup(canvas, client());
  for (int32_t cell = 0; size_t(cell) < cells_.size(); ++cell) {
    unsigned state = look::normal;
    if (cell == hot_ && can_choose(cell)) state |= look::hot;
    if (cell == selected_) state |= look::pressed;
    paint_cell(canvas, size_t(cell), bounds_of(cell), state);
  }
}

std::u16string GridPopup::tip_at(Point at) const {
  const int32_t cell = cell_at(at);
  if (cell == no_cell) return u"";
  return cells_[size_t(cell)].tip;
}

// Doesn't choose the cell yet.
void GridPopup::select(int32_t cell) {
  if (!can_choose(cell)) return;
  selected_ = cell;
  invalidate();
  selected(size_t(cell));
}

// With no_cell, nothing is chosen.
void GridPopup::choose(int32_t cell) {
  if (ended()) return;
  const Ref<Widget> kept = ref();  // end() may let go of the last reference
  end();
  selected({});
  if (can_choose(cell)) chosen(size_t(cell));
}

void GridPopup::on_mouse(const Mouse& mouse) {
  const int32_t cell = mouse.action == Mouse::leave ? no_cell : cell_at(mouse.at);
  if (cell != hot_) {
    hot_ = cell;
    invalidate();
  }
  if (mouse.presses() && can_choose(cell)) {
    held_ = true;
    capture_mouse();
    select(cell);
  } else if (held_ && mouse.action == Mouse::move && cell != selected_) {
    select(cell);
  } else if (held_ && mouse.lets_go()) {
    choose(mouse.releases() ? cell : no_cell);
  }
}

// The popup doesn't take the focus, so it watches all keys. True: the popup has used the key.
bool GridPopup::take_key(const Message& message) {
  const Ref<Widget> kept = ref();
  const auto code = int32_t(message.wparam);
  if (message.message != WM_KEYDOWN) return false;
  if (code == key_enter || code == key_escape) {
    choose(code == key_enter ? hot_ : no_cell);
    return true;
  }
  if (code < key_left || code > key_down) return false;
  const int32_t steps[] = {-1, -columns_, 1, columns_};  // left, up, right, down
  int32_t next = std::max(selected_, 0);  // the first press of an arrow key goes to the selected cell, or to cell 0
  if (hot_ != no_cell) next = hot_ + steps[code - key_left];
  if (next >= 0 && size_t(next) < cells_.size()) hot_ = next;
  invalidate();
  return true;
}

void GridPopup::describe(Accessible& whole) const {
  whole.role = "menu";
  for (int32_t cell = 0; size_t(cell) < cells_.size(); ++cell)
    whole.parts.push_back({.role = "menu item",
                           .name = cells_[size_t(cell)].tip,
                           .selected = cell == selected_,
                           .focused = cell == hot_,
                           .disabled = !can_choose(cell),
                           .bounds = bounds_of(cell),
                           .part = uint16_t(cell + 1)});
}

}  // namespace kx::ui

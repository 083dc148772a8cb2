// The buttons of a definition. Usually the current item has the keys: what is typed goes to it. A button can have them
// instead. Meanwhile there is no editor, and the current item stays what it was.
#include "features/ravelin/views/control/viewer.h"

namespace kx::ravelin {

// The button that has the keys, as the scene's layout has it now; null without one.
const Item* Viewer::focused_button() const {
  if (!button_.band || !scene_.layout) return nullptr;
  const std::vector<Item>& items = (*scene_.layout.*button_.band).items;
  for (const Item& item : items) {
    if (item.block->kind != Kind::button || item.block->name() != button_.name) continue;
    const bool has_name = !button_.name.empty();
    if (has_name || &item - items.data() == button_.index) return &item;
  }
  return nullptr;
}

void Viewer::focus_button(Band Layout::*band, const Item& item, int32_t row) {
  const StorePtr store = store_;
  // Accepting the text can run a script that changes the layout and ends `item`, so what is needed of it is copied
  // first.
  const ButtonPlace place{band, std::u16string(item.block->name()), &item - (*scene_.layout.*band).items.data()};
  const Rect box = item.bounds;
  if (!store->accept_text() || !shows(store)) return;
  if (band == &Layout::detail && !move_to(row, store->current_column())) return;
  // The totals stand below all rows. With `by_rows`, a row of a form is seen whole, and nothing has to scroll.
  if (band == &Layout::totals && !scene_.by_rows) scroll_down({ui::ScrollCode::last, 0});
  // Scrolls across, just as far as it takes to see the button.
  int32_t& left = panes_[active_pane_].left;
  left = std::min(std::max(left, box.right() - pane_area(active_pane_).width), box.x);
  button_ = place;
  make_stale();
  refresh();
}

void Viewer::leave_button() {
  const bool had_keys = button_.band != nullptr;
  button_ = {};
  if (had_keys) make_stale();
}

// What a key does while a button has the keys. False: the key then does what it does without a button. An arrow up or
// down gives the keys back to the current item; from a button in a row it then moves to another row as usual.
bool Viewer::key_for_button(ui::Key key) {
  const LayoutPtr layout = scene_.layout;
  const Item* const button = focused_button();
  const Band& band = *layout.*button_.band;
  const int32_t row = &band == &layout->detail ? store_->current_row() : 0;  // 0: the button belongs to no row
  const bool backward = (key.code == ui::key_left) != right_to_left();       // for the arrows to the left and right
  switch (key.code) {
    case ui::key_space:
    case ui::key_enter:
      // A button that is hidden in this row is no stop, and can't be pressed.
      if (std::ranges::count(tab_stops(band, store_->current_row()), button))
        push_button({*button, layout, &band, /*band_row=*/row, /*row=*/row}, store_->bookmark(store_->current_row()));
      return true;
    case ui::key_left:
    case ui::key_right: go_to_stop(button_.band, store_->current_row(), backward, button); return true;
    case ui::key_up:
    case ui::key_down: leave_button(); return !row;
    default: return false;
  }
}

// The button works for the row where it was pressed, whatever a timer does until it is let go, or while the event asks
// "Really delete it?". Outside of the rows, that is the row which was the current one.
//
// A button whose action moves to another row keeps the keys, so that it can be pressed again. But a new row wants to be
// filled in, so the keys go there.
void Viewer::push_button(Found button, const Bookmark& row) {
  const StorePtr store = store_;
  const Ref<Widget> keep = ref();  // scripts may close the window
  const bool in_row = button.row;
  if (in_row) button.row = store->row_of(row);
  if (in_row && !button.row) return;
  if (in_row && button.row != store->current_row() && !move_to(button.row, store->current_column())) return;
  if (raise_at(kxm_zqnbuttonclicking, button, {}) || !shows(store)) return;
  const Action action = button.block->choice<Action>(u"runs");
  const ButtonPlace focused = action == Action::insertrow ? ButtonPlace() : button_;
  const int32_t result = store->run_action(action, row);
  if (!shows(store)) return;
  button_ = focused;
  make_stale();
  raise_at(kxm_zqnbuttonclicked, button, {node_long(result)});
}

}  // namespace kx::ravelin

// The buttons of a definition. Usually the current item has the keys: what is typed goes to it. A button can have them
// instead. Meanwhile there is no editor, and the current item stays what it was.
#include "features/ravelin/views/control/viewer.h"

namespace kx::ravelin {

// The button that has the keys, as the scene's layout has it now; null without one.
const Item* Viewer::focused_button() const {
  if (!button_.band || !scene_.layout || !store_) return nullptr;
  const bool in_row = button_.band == &Layout::detail;
  if (in_row && store_->row_of(button_.row) != store_->current_row()) return nullptr;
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
  ButtonPlace place{band, std::u16string(item.block->name()), &item - (*scene_.layout.*band).items.data(), nullptr};
  const Rect box = item.bounds;
  if (!store->accept_text() || !shows(store)) return;
  if (band == &Layout::detail && !move_to(row, store->current_column())) return;
  // The totals stand below all rows. With `by_rows`, a row of a form is seen whole, and nothing has to scroll.
  if (band == &Layout::totals && !scene_.by_rows) scroll_down({ui::ScrollCode::last, 0});
  // Scrolls across, just as far as it takes to see the button.
  int32_t& left = panes_[active_pane_].left;
  left = std::min(std::max(left, box.right() - pane_area(active_pane_).width), box.x);
  place.row = store->bookmark(store->current_row());
  button_ = place;
  make_stale();
  refresh();
}

// What is typed goes to the current item again.
void Viewer::return_keys() {
  button_ = {};
  spared_ = {};
  rows_chosen_ = false;
  make_stale();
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
      push_button({*button, layout, &band, /*band_row=*/row, /*row=*/row}, store_->bookmark(store_->current_row()));
      return true;
    case ui::key_left:
    case ui::key_right: go_to_stop(button_.band, store_->current_row(), backward, button); return true;
    case ui::key_up:
    case ui::key_down: return_keys(); return !row;
    default: return false;
  }
}

// Whether the button can be seen in that row. Scripts may have hidden it since it was pressed, such as one that checks
// a text which this very press has ended.
bool Viewer::is_seen(const Found& button) const {
  const StorePtr store = store_;
  const Block* block = button.block;
  const bool is_changed = button.layout->definition != store->hold_definition();
  if (is_changed && !button.name().empty()) block = store->definition().named(button.name());
  if (!block) return false;
  Calculator calculator(*store);
  return calculator.number(*block, u"visible", calculator.place(button.row ? button.row : button.band_row)) != 0;
}

// The button works for the row where it was pressed, whatever a timer does until it is let go, or while the event asks
// "Really delete it?". Outside of the rows, that is the row which was the current one.
//
// A button whose action moves to another row keeps the keys, so that it can be pressed again. But a new row wants to be
// filled in, so the keys go there.
void Viewer::push_button(Found button, const Bookmark& row) {
  if (Work::now().deed.presses_nothing) return;
  const StorePtr store = store_;
  const Ref<Widget> keep = ref();  // scripts may close the window
  const bool in_row = button.row;
  // Takes the number that the row has by now. False: the row has gone.
  const auto find_row = [&] {
    const int32_t now = in_row ? find_again(row) : 0;
    if (now) button.row = now;
    return now || !in_row;
  };
  if (!find_row()) return;
  const Action action = button.block->choice<Action>(u"runs");
  // These actions accept the text. That comes first, since its scripts may hide the button.
  const bool ends_text = action == Action::insertrow || action == Action::update || action >= Action::scrollnextpage;
  if (ends_text && !lead_on()) return;
  if (in_row && button.row != store->current_row() && !move_to(button.row, store->current_column())) return;
  if (!find_row() || !is_seen(button) || !shows(store)) return;
  if (raise_at(kxm_zqnbuttonclicking, button, {})) return;
  if (!shows(store) || !find_row()) return;
  const ButtonPlace focused = action == Action::insertrow ? ButtonPlace() : button_;
  const int32_t result = store->run_action(action, row);
  if (!shows(store)) return;
  if (ends_text) follow_with_selection(store, row);
  button_ = focused;
  button_.row = store->bookmark(store->current_row());
  make_stale();
  find_row();  // a row that the action has deleted keeps its number for the event
  raise_at(kxm_zqnbuttonclicked, button, {node_long(result)});
  if (shows(store) && !store->can_take_back()) lead_on();  // the script may have accepted the text, as to save it
}

}  // namespace kx::ravelin

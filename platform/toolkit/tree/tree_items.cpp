// A tree's items: inserting, removing, sorting, opening and selecting them, and the notices that go with that.
//
// A notice may run a script, which can remove any item. So whoever sends a notice takes a mark of the item before, and
// afterwards asks whether the marked item is still alive.
#include "platform/text/text.h"
#include "platform/toolkit/tree/tree_view.h"

namespace kx::ui {
namespace {

using Item = TreeView::Item;

// A merge sort, which ends whatever the comparison answers: the comparison of a script may contradict itself. Items
// that are in order already cost one comparison each.
template <class Precedes>
void merge_sort(std::span<Item> items, const Precedes& precedes) {
  if (items.size() < 2) return;
  const size_t middle = items.size() / 2;
  merge_sort(items.first(middle), precedes);
  merge_sort(items.subspan(middle), precedes);
  if (!precedes(items[middle], items[middle - 1])) return;
  if (items.size() == 2) return std::swap(items[0], items[1]);
  // The first half is copied, to be joined with the second one in place.
  const std::vector<Item> left(items.begin(), items.begin() + middle);
  size_t from_left = 0;
  size_t from_right = middle;
  for (size_t to = 0; from_left < left.size(); ++to) {
    if (from_right < items.size() && precedes(items[from_right], left[from_left])) {
      items[to] = items[from_right];
      ++from_right;
    } else {
      items[to] = left[from_left];
      ++from_left;
    }
  }
}

}  // namespace

int32_t TreeView::tell(Code code, Item item, Item other, std::optional<std::u16string> text) {
  Notice notice;
  notice.code = code;
  notice.item = item;
  notice.other_item = other;
  notice.text = std::move(text);
  return notify(notice);
}

// If the tree stands at its very top, it stays there, and new first rows are seen.
template <class Change>
void TreeView::keeping_top(const Change& change) {
  Mark first;
  if (scroll(Axis::vertical).position > 0) first = mark(top());
  change();
  int32_t number = -1;
  if (alive(first)) number = branches_.row_of(first.item);
  if (number >= 0) {
    ScrollRange range = scroll(Axis::vertical);
    range.total = branches_.rows();
    range.position = number;
    set_scroll(Axis::vertical, range);
  }
  refresh();
}

// ---- Inserting and changing

Item TreeView::insert(Item parent, Where where, Content content, Item after) {
  const bool takes_items = !parent || (branches_.has(parent) && !entries_[parent].doomed);
  if (ended() || !takes_items) return none;
  if (where == Where::after) {
    const bool is_sibling = branches_.has(after) && branches_.parent(after) == parent;
    if (!is_sibling) return none;
  }

  // Finds the sibling `after` which the item goes. For a sorted place, the children are taken to be in that order.
  Order order = Order::any;
  if (where == Where::ascending) order = Order::ascending;
  if (where == Where::descending) order = Order::descending;
  if (where == Where::first) after = none;
  if (where == Where::last) after = branches_.last(parent);
  if (order != Order::any)
    after = branches_.last_preceding(parent, [&](Item other) {
      const int sign = compare_text_nocase(entries_[other].content.label, content.label);
      return order == Order::ascending ? sign <= 0 : sign >= 0;
    });

  if (entries_[parent].order != order) entries_[parent].order = Order::any;
  entries_[parent].content.has_children = true;
  if (style_.check_boxes && !content.state_picture) content.state_picture = 1;  // an empty box

  Item item = none;
  keeping_top([&] {
    item = branches_.add(parent, after);
    entries_.resize(size_t(branches_.limit()));  // the item may have a number that is new
    entries_[item] = {.content = std::move(content), .birth = new_item_number()};
  });
  return item;
}

// With another label, the item may no longer be in order among its siblings.
void TreeView::set_content(Item item, Content content) {
  if (content.label != entries_[item].content.label) entries_[branches_.parent(item)].order = Order::any;
  entries_[item].content = std::move(content);
  if (item == drop_target_ && !entries_[item].content.drop_highlighted) drop_target_ = none;
  invalidate();
}

void TreeView::set_open(Item item, bool open) {
  if (open == branches_.is_open(item)) return;
  if (!open) widest_ = 0;  // the widest row may be going, so measuring begins anew
  keeping_top([&] { branches_.set_open(item, open); });
}

bool TreeView::set_drop_target(Item item) {
  if (item && !branches_.has(item)) return false;
  entries_[drop_target_].content.drop_highlighted = false;
  drop_target_ = item;
  entries_[item].content.drop_highlighted = true;
  invalidate();
  return true;
}

// ---- Removing

// A parent whose last child goes is closed, and looks like an item that never had any.
void TreeView::erase(Item item) {
  const Item parent = branches_.parent(item);
  for (Item* role : {&current_, &drop_target_, &hot_})
    if (*role == item) *role = none;
  widest_ = 0;
  keeping_top([&] {
    branches_.remove(item);
    entries_[item] = {};
  });
  if (parent && !branches_.first(parent)) {
    entries_[parent].content.has_children = false;
    branches_.set_open(parent, false);
  }
  if (forget) forget(item);  // whoever made the tree may keep something for the item
}

// Removes an item with all items below it, children before their parents. Each item is still there when its notice is
// sent. Scripts can put no more items into those that are about to go: otherwise this might never end.
void TreeView::remove_branch(Mark branch) {
  Mark at = branch;
  while (alive(branch)) {
    if (!alive(at)) at = branch;  // a script has removed that item, so the search begins again
    Entry& entry = entries_[at.item];
    entry.doomed = true;
    const Item child = branches_.first(at.item);
    if (child) {
      at = mark(child);
    } else if (!entry.told_deleted) {
      entry.told_deleted = true;
      tell(deleted, at.item);
    } else {
      const Item leaf = at.item;
      at = mark(branches_.parent(leaf));
      erase(leaf);
    }
  }
}

bool TreeView::remove(Item item) {
  const Ref<Widget> keep = ref();
  const bool loses_edited = !item || (branches_.has(item) && branches_.contains(item, edited_.item));
  if (edit_ && loses_edited) cancel_edit();
  if (!item) {
    std::vector<Mark> all;
    for (const Item root : branches_.children(none)) all.push_back(mark(root));
    for (const Mark root : all) remove_branch(root);
    return true;
  }
  if (!branches_.has(item)) return false;
  // The item that is selected afterwards: the next one, or else the previous one, or else the parent. The loop ends
  // with the best of them.
  Mark heir;
  if (current_ && branches_.contains(item, current_)) {
    for (const Item near : {branches_.parent(item), branches_.previous(item), branches_.next(item)})
      if (near) heir = mark(near);
  }
  remove_branch(mark(item));
  if (!current_ && alive(heir) && !entries_[heir.item].doomed) select(heir.item);
  return true;
}

// ---- Sorting

void TreeView::sort(Item parent, Order order) {
  if (order == Order::any || entries_[parent].order == order) return;
  std::vector<Item> items = branches_.children(parent);
  merge_sort(items, [&](Item a, Item b) {
    const int sign = compare_text_nocase(content(a).label, content(b).label);
    return order == Order::ascending ? sign < 0 : sign > 0;
  });
  branches_.reorder(parent, items);
  entries_[parent].order = order;
  refresh();
}

void TreeView::sort(Item parent, const std::function<bool(Item, Item)>& precedes) {
  const std::vector<Item> before = branches_.children(parent);
  if (before.size() < 2) return;
  std::vector<Item> items = before;
  merge_sort(items, precedes);
  if (parent && !branches_.has(parent)) return;
  if (branches_.children(parent) != before || items == before) return;
  branches_.reorder(parent, items);
  entries_[parent].order = Order::any;
  refresh();
}

// ---- Opening and closing

// Opens an item. The first time, a script may put children into the item; each time, a script may refuse. True: the
// item is open.
bool TreeView::expand(Item item) {
  if (!branches_.has(item)) return false;
  if (branches_.is_open(item)) return true;
  if (!content(item).has_children && !branches_.first(item)) return false;
  // A script that fills the item may select one of the new children, which calls this function again.
  if (entries_[item].opening) return true;
  const Mark marked = mark(item);
  entries_[item].opening = true;
  if (!content(item).expanded_once) tell(populate, item);
  if (!alive(marked)) return false;
  const bool refused = tell(expanding, item);
  if (!alive(marked)) return false;
  entries_[item].opening = false;
  if (refused || !branches_.first(item)) return false;
  entries_[item].content.expanded_once = true;
  set_open(item, true);
  tell(expanded, item);
  return true;
}

// Opens an item and all items below it, also those that scripts put in meanwhile.
void TreeView::expand_all(Item branch) {
  const Mark whole = mark(branch);
  for (Item item = branch; item; item = branches_.following(item, branch, /*descend=*/branches_.is_open(item))) {
    const Mark marked = mark(item);
    expand(item);
    if (!alive(marked) || !alive(whole)) return;
  }
}

// The label that is being edited may go out of sight, so the editing ends first.
bool TreeView::collapse(Item item, bool may_refuse) {
  if (!branches_.has(item) || !branches_.is_open(item)) return false;
  const Mark marked = mark(item);
  accept_edit();
  if (!alive(marked)) return false;
  if (may_refuse) {
    const bool refused = tell(collapsing, item);
    if (refused || !alive(marked)) return false;
  }
  set_open(item, false);
  if (!may_refuse) tell(collapsing, item);
  if (alive(marked)) tell(collapsed, item);
  if (!alive(marked) || current_ == item) return true;
  // An item that was selected within the closed one can't be seen any more.
  if (branches_.contains(item, current_) && !branches_.is_open(item)) select(item);
  return true;
}

// ---- Selecting

void TreeView::reveal(Item item) {
  std::vector<Mark> closed;
  for (Item around = branches_.parent(item); around; around = branches_.parent(around))
    if (!branches_.is_open(around)) closed.push_back(mark(around));
  while (!closed.empty()) {
    const Mark outermost = closed.back();
    closed.pop_back();
    if (alive(outermost)) expand(outermost.item);
  }
}

void TreeView::scroll_into_view(Item item) {
  const int32_t number = branches_.row_of(item);
  if (number < 0) return;
  const int32_t first_that_shows_it = number - page_rows() + 1;
  const int32_t position = scroll(Axis::vertical).position;
  scroll_to(Axis::vertical, std::clamp(position, first_that_shows_it, number));
}

// False: the item lies in one that can't be opened.
bool TreeView::scroll_to_top(Item item) {
  if (!branches_.has(item)) return false;
  const Mark marked = mark(item);
  reveal(item);
  if (!alive(marked)) return false;
  const int32_t number = branches_.row_of(item);
  if (number < 0) return false;
  scroll_to(Axis::vertical, number);
  return true;
}

// Closes the old item and those around it, up to the first that has the new item in it.
void TreeView::close_others(Mark old, Item now) {
  const Mark stays = mark(now);
  while (alive(old) && alive(stays) && !branches_.contains(old.item, now)) {
    const Item open = old.item;
    old = mark(branches_.parent(open));
    collapse(open);
  }
}

// Scripts may run when the editing of a label ends, when they are asked whether they refuse, and when items open. Each
// of these scripts may end the item.
bool TreeView::select(Item item) {
  if (item && !branches_.has(item)) return false;
  // A script can take the mark `selected` off the current item. Such an item is selected anew.
  if (item == current_ && (!item || content(item).selected)) {
    scroll_to_current();
    return true;
  }
  const Mark marked = mark(item);
  const auto gone = [&] { return item && !alive(marked); };
  accept_edit();
  if (gone()) return false;
  const bool refused = tell(selecting, item, current_);
  if (refused || gone()) return false;

  const Mark old = mark(current_);  // perhaps `none`
  current_ = item;
  entries_[old.item].content.selected = false;
  entries_[old.item].content.focused = false;
  entries_[item].content.selected = true;
  invalidate();
  scroll_to_current();
  if (style_.single_expand && alive(marked)) {
    close_others(old, item);
    if (alive(marked)) expand(item);
  }
  if (!gone()) tell(selected, item, alive(old) ? old.item : none);
  return true;
}

void TreeView::scroll_to_current() {
  reveal(current_);
  scroll_into_view(current_);
}

}  // namespace kx::ui

// Keeps the search trees of siblings balanced and their counts of rows right.
#include "platform/toolkit/tree/branches.h"

namespace kx::ui {
namespace {

using Item = Branches::Item;

// In a search tree, items with a higher rank lie nearer to the top. The trees stay low as long as ranks have nothing to
// do with the order of the items, so a rank is the item's number with its bits mixed.
uint32_t rank(Item item) {
  uint32_t bits = uint32_t(item);
  bits = (bits ^ (bits >> 16)) * 0x7FEB352D;
  bits = (bits ^ (bits >> 15)) * 0x846CA68B;
  return bits ^ (bits >> 16);
}

}  // namespace

// ---- Walking

Item Branches::outermost(Item top, bool side) const {
  while (top && nodes_[top].below[side]) top = nodes_[top].below[side];
  return top;
}

// The nearest node below the item on that side. If there is none, the first node above the item that lies on that side.
Item Branches::beside(Item item, bool side) const {
  const Item nearest = nodes_[item].below[side];
  if (nearest) return outermost(nearest, !side);
  Item above = nodes_[item].above;
  while (above && nodes_[above].below[side] == item) {
    item = above;
    above = nodes_[above].above;
  }
  return above;
}

std::vector<Item> Branches::children(Item parent) const {
  std::vector<Item> all;
  for (Item child = first(parent); child; child = next(child)) all.push_back(child);
  return all;
}

bool Branches::contains(Item branch, Item item) const {
  while (level(item) > level(branch)) item = parent(item);
  return item == branch;
}

Item Branches::following(Item item, Item within, bool descend) const {
  if (descend && nodes_[item].children) return first(item);
  while (item && item != within) {
    const Item sibling = next(item);
    if (sibling) return sibling;
    item = parent(item);
  }
  return none;
}

// ---- Rows

// Counts the item and the siblings before it, with all that is open in them. Does the same for the parent, and so on up
// to the top level.
int32_t Branches::row_of(Item item) const {
  int32_t row = -1;  // rows count from 0, and the item itself is counted, too
  for (; item; item = parent(item)) {
    if (!is_open(parent(item))) return -1;
    row += 1 + nodes_[nodes_[item].below[left]].rows;
    Item at = item;
    while (const Item above = nodes_[at].above) {
      const bool lies_before = nodes_[above].below[right] == at;
      if (lies_before) row += nodes_[above].rows - nodes_[at].rows;  // `above` and what lies before it
      at = above;
    }
  }
  return row;
}

Item Branches::at_row(int32_t row) const {
  if (row < 0 || row >= rows()) return none;
  Item at = nodes_[none].children;  // `none` is the parent of the top level
  while (true) {
    const Node& node = nodes_[at];
    const int32_t before = nodes_[node.below[left]].rows;
    const int32_t own = own_rows(at);
    if (row == before) return at;
    if (row < before) {
      at = node.below[left];
    } else if (row < before + own) {
      row -= before + 1;
      at = node.children;
    } else {
      row -= before + own;
      at = node.below[right];
    }
  }
}

// Adds `count` rows to the item and to everything above it, up to an item that is closed.
void Branches::add_rows(Item from, int32_t count) {
  Item at = from;
  while (at) {
    Node& node = nodes_[at];
    node.rows += count;
    if (node.above) at = node.above;
    else at = is_open(node.parent) ? node.parent : none;
  }
}

void Branches::set_open(Item item, bool open) {
  if (open == is_open(item)) return;
  nodes_[item].open = open;
  const int32_t inner = nodes_[nodes_[item].children].rows;
  add_rows(item, open ? inner : -inner);
}

// ---- Changing

// The member by which the node above refers to this item or, if there is none, the member of the parent.
Item& Branches::link_to(Item item) {
  const Node& node = nodes_[item];
  if (!node.above) return nodes_[node.parent].children;
  Node& above = nodes_[node.above];
  return above.below[right] == item ? above.below[right] : above.below[left];
}

// The item changes places with the node above it (a rotation). The order of the siblings stays.
void Branches::lift(Item item) {
  const Item old_top = nodes_[item].above;
  Node& node = nodes_[item];
  Node& top = nodes_[old_top];
  const bool side = top.below[right] == item;
  const Item inner = node.below[!side];
  link_to(old_top) = item;
  node.above = top.above;
  node.below[!side] = old_top;
  top.above = item;
  top.below[side] = inner;
  if (inner) nodes_[inner].above = old_top;
  const int32_t all = top.rows;
  top.rows += nodes_[inner].rows - node.rows;
  node.rows = all;
}

// Puts the item into the search tree of its siblings: at first below a neighbour, and from there it is lifted to the
// height of its rank.
void Branches::link(Item item, Item after) {
  Node& node = nodes_[item];
  node.below[left] = none;
  node.below[right] = none;
  node.rows = 0;

  // The siblings below `after` that come after it. If there are any, the item goes before the first of them. Otherwise
  // the item goes right after `after`. If there is no `after` either, the item is the only child.
  Item& children = nodes_[node.parent].children;
  const Item behind = after ? nodes_[after].below[right] : children;
  if (behind) {
    node.above = outermost(behind, left);
    nodes_[node.above].below[left] = item;
  } else if (after) {
    node.above = after;
    nodes_[after].below[right] = item;
  } else {
    node.above = none;
    children = item;
  }
  add_rows(item, own_rows(item));
  while (node.above && rank(item) > rank(node.above)) lift(item);
}

Item Branches::add(Item parent, Item after) {
  if (free_.empty()) {
    free_.push_back(limit());
    nodes_.emplace_back();
  }
  const Item item = free_.back();
  free_.pop_back();
  nodes_[item] = {.parent = parent, .level = level(parent) + 1};
  link(item, after);
  return item;
}

void Branches::remove(Item item) {
  const Node& node = nodes_[item];
  // The nodes below the item are lifted over it, the one with the higher rank first, until none is left there.
  while (node.below[left] || node.below[right]) {
    Item higher = node.below[left] ? node.below[left] : node.below[right];
    if (node.below[left] && node.below[right] && rank(node.below[right]) > rank(node.below[left]))
      higher = node.below[right];
    lift(higher);  // this changes `node`
  }
  add_rows(item, -1);
  link_to(item) = none;
  nodes_[item] = {};
  free_.push_back(item);
}

// The parent is closed meanwhile. Otherwise every child would be added to the counts of its ancestors, which have
// counted all children already.
void Branches::reorder(Item parent, const std::vector<Item>& all_children) {
  const bool open = is_open(parent);
  nodes_[parent].open = false;
  nodes_[parent].children = none;
  Item after = none;
  for (const Item child : all_children) {
    link(child, after);
    after = child;
  }
  nodes_[parent].open = open;
}

}  // namespace kx::ui

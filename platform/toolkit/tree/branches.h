// The shape of a tree: which items there are, how they hang together, and in which row each is seen.
//
// The children of an item form a balanced search tree of their own (a treap), ordered by position. Each child knows the
// number of rows below it in that tree. So inserting anywhere, finding a row and finding a sorted place all take
// logarithmic time, and nothing is ever counted through.
#pragma once
#include <cstddef>
#include <cstdint>
#include <vector>

namespace kx::ui {

// Knows only the numbers of items. The control keeps their labels and everything else.
class Branches {
 public:
  // Numbers count from 1. A number that has become free is given out again; the last one to become free comes first.
  using Item = int32_t;
  static constexpr Item none = 0;  // as a parent: the top level

  Branches() : nodes_(1) { nodes_[none].open = true; }

  bool has(Item item) const { return item > 0 && size_t(item) < nodes_.size() && nodes_[item].level; }
  Item limit() const { return Item(nodes_.size()); }  // all numbers are below it
  Item add(Item parent, Item after);                  // `after` none: the item becomes the first child
  void remove(Item childless);
  void reorder(Item parent, const std::vector<Item>& all_children);

  Item parent(Item item) const { return nodes_[item].parent; }
  int32_t level(Item item) const { return nodes_[item].level; }  // from 1
  Item first(Item parent) const { return outermost(nodes_[parent].children, left); }
  Item last(Item parent) const { return outermost(nodes_[parent].children, right); }
  Item next(Item item) const { return beside(item, right); }
  Item previous(Item item) const { return beside(item, left); }
  std::vector<Item> children(Item parent) const;
  bool contains(Item branch, Item) const;  // whether the item is `branch` itself or a descendant
  // The next item on a walk through the branch `within`, or none at the end. Parents come before their children,
  // whether they are open or not. Without `descend` the children of the item are left out.
  Item following(Item, Item within, bool descend = true) const;

  // For children that are in order: the last child for which `precedes` is true, or none. `precedes` tells whether a
  // child comes before the place that is looked for.
  template <class Precedes>
  Item last_preceding(Item parent, const Precedes& precedes) const {
    Item found = none;
    for (Item at = nodes_[parent].children; at;) {
      const bool comes_before = precedes(at);
      if (comes_before) found = at;
      at = nodes_[at].below[comes_before ? right : left];
    }
    return found;
  }

  bool is_open(Item item) const { return nodes_[item].open; }
  void set_open(Item, bool);
  int32_t rows() const { return nodes_[nodes_[none].children].rows; }
  int32_t row_of(Item) const;      // -1: within a closed item
  Item at_row(int32_t row) const;  // none beyond the ends

 private:
  // The two sides of a node in a search tree: siblings before the item are on the left, siblings after it on the
  // right.
  static constexpr bool left = false;
  static constexpr bool right = true;
  // `parent` and `children` are those of the tree that a person sees; `below` and `above` belong to the search tree
  // that the item makes with its siblings.
  struct Node {
    Item parent = none;
    Item children = none;  // the top of the children's search tree
    Item below[2] = {};    // the nodes below it, on the left and on the right
    Item above = none;     // the node above it; none: it is the top
    int32_t rows = 0;      // of the item and all siblings below it, with all that is open in them
    int32_t level = 0;     // 0: free
    bool open = false;
  };

  int32_t own_rows(Item item) const {  // with all that is open in it
    const int32_t inner = nodes_[item].open ? nodes_[nodes_[item].children].rows : 0;
    return 1 + inner;
  }
  Item outermost(Item top, bool side) const;  // of all nodes below `top`
  Item beside(Item, bool side) const;         // the next sibling on that side
  Item& link_to(Item);
  void lift(Item);
  void link(Item, Item after);
  void add_rows(Item from, int32_t count);

  std::vector<Node> nodes_;  // by number. That of `none` is the parent of the top level, and always has 0 rows
  std::vector<Item> free_;   // numbers to be given out again
};

}  // namespace kx::ui

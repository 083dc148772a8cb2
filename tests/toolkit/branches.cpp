// The shape of a tree under random changes, beside plain lists that are counted through.
#include "platform/toolkit/tree/branches.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <random>

namespace kx::ui {
namespace {

using Item = Branches::Item;
using Lists = std::map<Item, std::vector<Item>>;

void add_rows(const Branches& tree, Lists& lists, Item parent, std::vector<Item>& rows) {
  for (const Item child : lists[parent]) {
    rows.push_back(child);
    if (tree.is_open(child)) add_rows(tree, lists, child, rows);
  }
}

TEST(Branches, RowsAndSiblingsSurviveRandomChanges) {
  std::mt19937 random(1);
  Branches tree;
  Lists lists{{Branches::none, {}}};
  for (int step = 0; step < 1500; ++step) {
    const Item item = random() % 4 ? std::next(lists.begin(), random() % lists.size())->first : Branches::none;
    std::vector<Item>& children = lists[item];
    if (const unsigned what = random() % 10; what < 4) {
      const size_t at = random() % (children.size() + 1);
      const Item added = tree.add(item, at ? children[at - 1] : Branches::none);
      children.insert(children.begin() + at, added);
      lists[added];
    } else if (what < 5) {
      std::ranges::shuffle(children, random);
      tree.reorder(item, children);
    } else if (item && what < 7) {
      tree.set_open(item, !tree.is_open(item));
    } else if (item && children.empty()) {
      std::erase(lists[tree.parent(item)], item);
      lists.erase(item);
      tree.remove(item);
    }

    std::vector<Item> rows;
    add_rows(tree, lists, Branches::none, rows);
    ASSERT_EQ(tree.rows(), int32_t(rows.size())) << step;
    for (int32_t row = 0; row < tree.rows(); ++row) ASSERT_EQ(tree.at_row(row), rows[row]) << step;
    for (const auto& [parent, list] : lists) {
      const auto found = std::ranges::find(rows, parent);
      ASSERT_EQ(tree.row_of(parent), found == rows.end() ? -1 : found - rows.begin()) << step;
      ASSERT_EQ(tree.children(parent), list) << step;
    }
  }
}

}  // namespace
}  // namespace kx::ui

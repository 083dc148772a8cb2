// The class treeview. The numbers of the widget's items are the handles that scripts know.
#pragma once
#include "features/windows/control.h"
#include "features/windows/held_value.h"
#include "features/windows/resources.h"
#include "platform/toolkit/tree/tree_view.h"

namespace kx {

// The record of a tree view: its pictures, the values that scripts have given to items, and sorting.
class TreeRecord final : public CtlData {
 public:
  using Item = ui::TreeView::Item;
  enum class Sort : uint16_t { unsorted, ascending, descending, by_script };
  // The numbers of the pictures for the items of one level, in the lists below; 0: none.
  struct LevelPictures {
    int16_t picture = 0;
    int16_t selected_picture = 0;
    int16_t state_picture = 0;
    int16_t overlay = 0;
  };

  PictureList pictures;
  PictureList state_pictures;
  std::vector<LevelPictures> levels;  // for new items that name no pictures of their own

  ui::TreeView& tree() const { return as<ui::TreeView>(); }
  bool has(Item item) const { return tree().branches().has(item); }  // `branches`: which items there are, and where

  int32_t add_picture(PictureList&, std::u16string_view name);  // its number, or -1
  void show_pictures();                                         // after a change of either list

  OBDATA data(Item item) const { return size_t(item) < data_.size() ? data_[item].get() : node_null(type_any); }
  void set_data(Item, HeldValue);
  bool remove(Item);                 // with all items below it
  void sort(Item parent, Sort);      // the items just below the parent
  void sort_all(Item branch, Sort);  // all items below the branch, level by level

  bool begin() override;       // before the widget gets its properties
  void drop_items() override;  // before the control ends: removes all items if a script listens for that
  void ended() override;
  DragShape drag_shape() override;  // the picture that follows the pointer while an item is dragged

 private:
  std::vector<HeldValue> data_;      // by handle
  std::vector<HeldValue> orphaned_;  // of deleted items: ending a value may run a script, which has to wait
};

}  // namespace kx

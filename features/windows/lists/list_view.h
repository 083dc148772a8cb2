// The record of a list view. list_view.cpp has its fields and events, view_functions.cpp its functions.
#pragma once
#include "features/windows/lists/lists.h"
#include "platform/toolkit/lists/list_view.h"

namespace kx {

enum class SortType : uint16_t { unsorted, ascending, descending, by_script };

// A list view with the pictures that its items name by numbers.
class ListViewRecord : public CtlData {
 public:
  ListViewRecord();
  ui::ListView& view() const { return as<ui::ListView>(); }

  NamedPictures pictures[3];  // by ListView::PictureKind
  void show_pictures(ui::ListView::PictureKind kind) { view().set_pictures(kind, pictures[kind].shown()); }

  int32_t insert(int32_t index, ui::ListView::Item);  // sorted as `sorttype` says; gives where it lies then
  bool sort(SortType, int32_t column);                // false: that is no way to sort

  void drag_from_press();  // with `dragauto`, it begins
  void item_dropped();
  DragShape drag_shape() override;
  void drop_items() override;
  void ended() override;

  std::optional<ui::Point> pressed;  // while the event that may begin a drag runs

 private:
  ui::Point drag_start_;
};

int32_t FN_ListViewItemAtPointer(const ui::ListView&);  // from 1

}  // namespace kx

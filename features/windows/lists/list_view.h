// The record of a list view. list_view.cpp has its fields and events, view_functions.cpp its functions.
#pragma once
#include "features/windows/lists/lists.h"
#include "platform/toolkit/lists/list_view.h"

namespace kx {

enum class SortType : uint16_t { unsorted, ascending, descending, by_script };

// The record of a list view, with the pictures that its items name by numbers.
class ListViewRecord : public CtlData {
 public:
  ListViewRecord();
  ui::ListView& view() const { return as<ui::ListView>(); }

  NamedPictures pictures[3];  // by ListView::PictureKind
  void show_pictures(ui::ListView::PictureKind kind) { view().set_pictures(kind, pictures[kind].shown()); }

  // All indexes count from 0. Answers the item's index, which can differ from `index` if the field `sorttype` asks for
  // an order.
  int32_t insert(int32_t index, ui::ListView::Item);
  bool sort(SortType, int32_t column);  // false: the type doesn't sort

  void drag_from_press();  // a person pulls items: begins a drag if the field `dragauto` is on
  void item_dropped();     // something was dropped on this view, perhaps its own items
  DragShape drag_shape() override;
  void drop_items() override;
  void ended() override;

  // Where the mouse was pressed, while the event runs in which a script may begin a drag.
  std::optional<ui::Point> pressed;

 private:
  ui::Point drag_start_;  // where the mouse took hold of the items, in the client area
};

int32_t FN_ListViewItemAtPointer(const ui::ListView&);  // from 1; -1: none

}  // namespace kx

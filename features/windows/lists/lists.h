// What the classes of list boxes, drop-down lists and list views share.
#pragma once
#include "features/windows/control.h"
#include "features/windows/resources.h"
#include "platform/toolkit/lists/list_box.h"

namespace kx {

// The pictures behind four fields in a row: names, width, height, mask colour. The size is settled by the first one.
class NamedPictures {
 public:
  explicit NamedPictures(uint16_t names, bool small = true) : names_(names), small_(small) {}

  void load(CtlData&);  // those of the field; a missing one gets a stand-in, so that the others keep their numbers
  int32_t add(CtlData&, std::u16string_view name);  // its number, or -1
  bool remove(int32_t number);
  bool clear();  // false: there are none
  ui::ItemPictures shown() const { return {list_.size, list_.pictures}; }

 private:
  PictureList list_;
  uint16_t names_;
  bool small_;
};

// The first items. One empty text stands for none.
std::vector<std::u16string> first_items(const CtlData&, uint16_t field);

bool is_dragged(const CtlData&);

// The record of a list box or drop-down list, with or without pictures.
class ListRecord : public CtlData {
 public:
  explicit ListRecord(uint16_t picture_names) : pictures(picture_names) {}
  NamedPictures pictures;  // stay empty in a class without pictures

  virtual ui::ListBox& list() const = 0;
  virtual void clear() { list().clear(); }
  virtual void items_changed() {}
  virtual void pictures_changed() { list().set_pictures(pictures.shown()); }

  void fill(uint16_t items, uint16_t picture_numbers);  // at creation; 0: a class without pictures
};

}  // namespace kx

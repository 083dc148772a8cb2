// What the classes of list boxes, drop-down lists and list views share.
#pragma once
#include "features/windows/control.h"
#include "features/windows/resources.h"
#include "platform/toolkit/lists/list_box.h"

namespace kx {

// The pictures that a list can show beside its items. Four fields of the list's class describe them, one after the
// other: the names, the width, the height, and the colour that counts as transparent (mask). Pictures are numbered
// from 1.
class NamedPictures {
 public:
  // `names` is the first of the four fields. `small`: icons are loaded with 16 pixels, not 32.
  explicit NamedPictures(uint16_t names, bool small = true) : names_(names), small_(small) {}

  // Adds the pictures that the field names. In place of a missing picture another one is shown, so that the others keep
  // their numbers.
  void load(CtlData&);
  int32_t add(CtlData&, std::u16string_view name);  // answers the picture's number, or -1
  bool remove(int32_t number);
  bool clear();  // false: there were no pictures
  ui::ItemPictures shown() const { return {list_.size, list_.pictures}; }

 private:
  PictureList list_;
  uint16_t names_;
  bool small_;
};

// The texts that a list begins with, from a field that is an array. An array with one empty text counts as empty.
std::vector<std::u16string> first_items(const CtlData&, uint16_t field);

bool is_dragged(const CtlData&);  // also in the event for its drop

// The record of a list box or drop-down list, with or without pictures.
class ListRecord : public CtlData {
 public:
  explicit ListRecord(uint16_t picture_names) : pictures(picture_names) {}
  NamedPictures pictures;  // stay empty in a class without pictures

  virtual ui::ListBox& list() const = 0;  // the widget itself, or the list that drops down from it
  virtual void clear() { list().clear(); }
  virtual void items_changed() {}                                             // call this after removing an item
  virtual void pictures_changed() { list().set_pictures(pictures.shown()); }  // call this after changing `pictures`

  // Adds the first items when the control is created. The arguments are the numbers of two fields: the field with the
  // items' texts, and the field with the numbers of their pictures; 0: the class has no pictures.
  void fill(uint16_t items, uint16_t picture_numbers);
};

}  // namespace kx

// The pictures and first items of lists, and the functions that list boxes and drop-down lists share.
#include "features/windows/lists/lists.h"

#include "features/windows/dragging.h"
#include "features/windows/method.h"

namespace kx {

// ---- Pictures

void NamedPictures::load(CtlData& control) {
  for (const std::u16string& name : first_items(control, names_))
    if (add(control, name) < 0) add(control, u"NotFound!");
}

int32_t NamedPictures::add(CtlData& control, std::u16string_view name) {
  constexpr int32_t largest = 1024;  // pixels on a side
  const uint16_t width = names_ + 1;
  const uint16_t height = names_ + 2;
  const uint16_t mask = names_ + 3;
  if (list_.pictures.empty())
    list_.size = {std::min(control.number(width), largest), std::min(control.number(height), largest)};
  list_.mask = control.number(mask);
  const int32_t number = FN_ResAddListPicture(control.runtime, list_, name, small_);
  if (number == 1) {
    control.store_number(width, list_.size.width);
    control.store_number(height, list_.size.height);
  }
  return number;
}

bool NamedPictures::remove(int32_t number) {
  if (!list_.at(number)) return false;
  list_.pictures.erase(list_.pictures.begin() + number - 1);
  return true;
}

bool NamedPictures::clear() {
  const bool had_some = !list_.pictures.empty();
  list_.pictures.clear();
  return had_some;
}

// ---- Records

std::vector<std::u16string> first_items(const CtlData& control, uint16_t field) {
  std::vector<std::u16string> texts = control.texts(field);
  if (texts.size() == 1 && texts[0].empty()) texts.clear();
  return texts;
}

bool is_dragged(const CtlData& control) { return control.live && dragged_control(control.runtime).get() == &control; }

void ListRecord::fill(uint16_t items, uint16_t picture_numbers) {
  const std::vector<std::u16string> all = first_items(*this, items);
  std::vector<int32_t> shown;
  if (picture_numbers) shown = numbers(picture_numbers);
  shown.resize(all.size());
  for (size_t i = 0; i < all.size(); ++i) list().add(all[i], int16_t(shown[i]));
  if (!picture_numbers) return;
  pictures.load(*this);
  pictures_changed();
}

// ---- Functions

// Answers the new item's index, from 1: a sorted list chooses the place itself.
int32_t fnLISTAddItem(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](ListRecord& control, Text text, std::optional<int16_t> picture) {
    return from_one(control.list().add(text, picture.value_or(0)));
  });
}

// Answers how many items are left, or -1 when there was no such item.
int32_t fnLISTDeleteItem(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](ListRecord& control, int16_t index) {
    if (!control.list().remove(index - 1)) return -1;
    control.items_changed();
    return control.list().count();
  });
}

// Answers the next item after `after` that begins with the text. After the last item comes the first.
int32_t fnLISTFindItem(ObThis* s, uint32_t) {
  return method<int16_t>(
      s, [](ListRecord& control, Text text, int16_t after) { return from_one(control.list().find(text, after - 1)); });
}

int32_t fnLISTReset(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](ListRecord& control) {
    control.clear();
    return 1;
  });
}

int32_t fnLISTText(ObThis* s, uint32_t) {
  return method<Text>(s, [](ListRecord& control, int16_t index) { return control.list().item(index - 1); });
}

int32_t fnLISTTotalItems(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](ListRecord& control) { return control.list().count(); });
}

int32_t fnPLBAddPicture(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](ListRecord& control, Text name) {
    const int32_t number = control.pictures.add(control, name);
    control.pictures_changed();
    return number;
  });
}

int32_t fnPLBDeletePicture(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](ListRecord& control, int16_t number) {
    if (!control.pictures.remove(number)) return -1;
    control.pictures_changed();
    return 1;
  });
}

int32_t fnPLBDeletePictures(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](ListRecord& control) {
    if (!control.pictures.clear()) return -1;
    control.pictures_changed();
    return 1;
  });
}

// The other classes have names of their own for the same functions: PLB stands for list boxes with pictures, COMBO for
// drop-down lists, and PDD for drop-down lists with pictures.
int32_t fnPLBAddItem(ObThis* s, uint32_t count) { return fnLISTAddItem(s, count); }
int32_t fnCOMBOAddItem(ObThis* s, uint32_t count) { return fnLISTAddItem(s, count); }
int32_t fnCOMBODeleteItem(ObThis* s, uint32_t count) { return fnLISTDeleteItem(s, count); }
int32_t fnCOMBOFindItem(ObThis* s, uint32_t count) { return fnLISTFindItem(s, count); }
int32_t fnCOMBOReset(ObThis* s, uint32_t count) { return fnLISTReset(s, count); }
int32_t fnCOMBOText(ObThis* s, uint32_t count) { return fnLISTText(s, count); }
int32_t fnCOMBOTotalItems(ObThis* s, uint32_t count) { return fnLISTTotalItems(s, count); }
int32_t fnPDDAddItem(ObThis* s, uint32_t count) { return fnLISTAddItem(s, count); }
int32_t fnPDDAddPicture(ObThis* s, uint32_t count) { return fnPLBAddPicture(s, count); }
int32_t fnPDDDeletePicture(ObThis* s, uint32_t count) { return fnPLBDeletePicture(s, count); }
int32_t fnPDDDeletePictures(ObThis* s, uint32_t count) { return fnPLBDeletePictures(s, count); }

}  // namespace kx

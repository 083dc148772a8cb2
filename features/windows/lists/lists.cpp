// The pictures and first items of lists, and the functions that list boxes and drop-down lists have alike.
#include "features/windows/lists/lists.h"

#include "features/windows/method.h"
#include "features/windows/window.h"

namespace kx {

// ---- Pictures

void NamedPictures::load(CtlData& c) {
  for (const std::u16string& name : first_items(c, names_))
    if (add(c, name) < 0) add(c, u"NotFound!");
}

// The fields of the size are read for the first picture, which may settle them.
int32_t NamedPictures::add(CtlData& c, std::u16string_view name) {
  constexpr int32_t largest = 1024;  // pixels
  const uint16_t width = names_ + 1;
  const uint16_t height = names_ + 2;
  const uint16_t mask = names_ + 3;
  if (list_.pictures.empty()) list_.size = {std::min(c.number(width), largest), std::min(c.number(height), largest)};
  list_.mask = c.number(mask);
  const int32_t number = FN_ResAddListPicture(c.runtime, list_, name, small_);
  if (number == 1) {
    c.store_number(width, list_.size.width);
    c.store_number(height, list_.size.height);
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

std::vector<std::u16string> first_items(const CtlData& c, uint16_t field) {
  std::vector<std::u16string> texts = c.texts(field);
  if (texts.size() == 1 && texts[0].empty()) texts.clear();
  return texts;
}

// Whether the control itself is being dragged at the moment.
bool is_dragged(const CtlData& c) { return c.live && Windows::of(c.runtime).dragSource.lock().get() == &c; }

// The items that the script's field has from the beginning, with their pictures if the list shows any.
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

// Where the item lies now, from 1: a sorted list finds its own place.
int32_t fnLISTAddItem(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](ListRecord& c, Text text, std::optional<int16_t> picture) {
    return from_one(c.list().add(text, picture.value_or(0)));
  });
}

// How many items are left, or -1 when there was no such item.
int32_t fnLISTDeleteItem(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](ListRecord& c, int16_t index) {
    if (!c.list().remove(index - 1)) return -1;
    c.items_changed();
    return c.list().count();
  });
}

// The next item behind `after` that begins with the text. The search goes round.
int32_t fnLISTFindItem(ObThis* s, uint32_t) {
  return method<int16_t>(
      s, [](ListRecord& c, Text text, int16_t after) { return from_one(c.list().find(text, after - 1)); });
}

int32_t fnLISTReset(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](ListRecord& c) {
    c.clear();
    return 1;
  });
}

int32_t fnLISTText(ObThis* s, uint32_t) {
  return method<Text>(s, [](ListRecord& c, int16_t index) { return c.list().item(index - 1); });
}

int32_t fnLISTTotalItems(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](ListRecord& c) { return c.list().count(); });
}

int32_t fnPLBAddPicture(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](ListRecord& c, Text name) {
    const int32_t number = c.pictures.add(c, name);
    c.pictures_changed();
    return number;
  });
}

int32_t fnPLBDeletePicture(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](ListRecord& c, int16_t number) {
    if (!c.pictures.remove(number)) return -1;
    c.pictures_changed();
    return 1;
  });
}

int32_t fnPLBDeletePictures(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](ListRecord& c) {
    if (!c.pictures.clear()) return -1;
    c.pictures_changed();
    return 1;
  });
}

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

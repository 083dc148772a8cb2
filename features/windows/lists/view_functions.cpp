// The functions of listview, and its items as the structure listviewitem.
#include "features/windows/held_value.h"
#include "features/windows/lists/list_view.h"
#include "features/windows/method.h"
#include "runtime/typedef/ids/listviewitem.h"
#include "runtime/typedef/ids/types.h"

namespace kx {
namespace {

namespace f = ids::listviewitem;  // the fields of the structure
using ui::ListView;

constexpr int32_t result(bool done) { return done ? 1 : -1; }

// ---- The structure

constexpr std::pair<uint16_t, ListView::State> flags[] = {{f::hasfocus, ListView::has_focus},
                                                          {f::selected, ListView::selected},
                                                          {f::cuthighlighted, ListView::cut},
                                                          {f::drophighlighted, ListView::drop_target}};

// An item's state has its flags in the low byte, the overlay picture in the next four bits, and the state picture in
// the highest four.
ListView::Item item_from_object(ObThis* s, OB_OBJECT_BASE* object) {
  const auto number = [object](uint16_t field) {
    const OBDATA value = ob_get_field(object, field);
    return value.is_null() ? int16_t(0) : int16_t(value.u);
  };
  const int32_t overlay = number(f::overlaypictureindex) & 15;
  const int32_t state_picture = number(f::statepictureindex) & 15;
  ListView::Item item{.label = std::u16string(string_field(object, f::label)),
                      .picture = number(f::pictureindex),
                      .state = uint16_t(overlay << 8 | state_picture << 12),
                      .place = {pixels_x(number(f::itemx)), pixels_y(number(f::itemy))}};
  for (const auto& [field, bit] : flags)
    if (number(field)) item.state |= bit;
  HeldValue data(s, ob_get_field(object, f::data));
  if (data) item.data = std::make_shared<HeldValue>(std::move(data));
  return item;
}

// Fills the structure with the text and the picture of one column. The states are those of the whole item.
void item_to_object(ObThis* s, const ListView& view, int32_t index, int32_t column, OB_OBJECT_BASE* object) {
  const ListView::Item& item = view.item(index);
  for (const auto& [field, bit] : flags) ob_set_field(object, field, node_boolean(item.state & bit));
  set_string_field(object, f::label, ui::column_text(item.label, column));
  ob_set_int_field(object, f::pictureindex, item.picture_in(column));
  ob_set_int_field(object, f::overlaypictureindex, item.overlay_number());
  ob_set_int_field(object, f::statepictureindex, item.state_number());
  ob_set_int_field(object, f::itemx, int16_t(units_x(view.place_of(index).x)));
  ob_set_int_field(object, f::itemy, int16_t(units_y(view.place_of(index).y)));
  // This comes last, since the old value of the field may have a destructor, which is a script. If the item's value is
  // a structure, the script gets a copy of it.
  HeldValue copy;
  if (item.data) copy = HeldValue(s, static_cast<HeldValue*>(item.data.get())->get());
  ob_set_field(object, f::data, copy.get());
}

// ---- Items

// Scripts give a structure alone, or a label with a picture. Answers the new item's index, which depends on how the
// view is sorted.
int32_t insert(ListViewRecord& record, int32_t index, const OBDATA& given, std::optional<int16_t> picture) {
  if (picture) return from_one(record.insert(index, {.label = std::u16string(text_of(given)), .picture = *picture}));
  if (!given.is_object() || !given.object) return -1;
  ListView::Item item = item_from_object(record.runtime, given.object);
  const ui::Point place = item.place;
  index = record.insert(index, std::move(item));
  const bool names_place = place != ui::Point();  // a new structure has 0 in both fields
  if (names_place) record.view().move_item(index, place);
  return from_one(index);
}

int32_t get_item(ObThis* s, const ListView& view, int32_t index, int32_t column, RefPackage* into) {
  const OBDATA* const place = into ? referred_place(s, *into) : nullptr;
  if (!view.has(index) || column < 0) return -1;
  if (!place || !place->is_object()) return -1;
  if (!place->object) return -1;
  item_to_object(s, view, index, column, place->object);
  return 1;
}

// Changes one column of an item to what the structure says. The item moves only if the script has changed the
// structure's place: the place in the structure has only 16 bits, so an item that lies far away would jump.
int32_t set_item(ObThis* s, ListView& view, int32_t index, int32_t column, OB_OBJECT_BASE* object) {
  if (!object) return -1;
  ListView::Item item = item_from_object(s, object);
  if (!view.has(index) || column < 0) return -1;
  const ui::Point place = item.place;
  const ui::Point before = view.place_of(index);
  const bool has_new_x = ob_get_int_field(object, f::itemx) != int16_t(units_x(before.x));
  const bool has_new_y = ob_get_int_field(object, f::itemy) != int16_t(units_y(before.y));

  // The structure has the text and the picture of this column alone. The texts and pictures of the other columns stay
  // as they are in the view.
  const std::u16string given_text = item.label;
  const int16_t given_picture = item.picture;
  const ListView::Item& old = view.item(index);
  item.label = old.label;
  item.more_pictures = old.more_pictures;
  if (column > 0) {
    item.picture = old.picture;
    item.set_picture(column, given_picture);
    item.state = old.state;  // the state belongs to the whole item, and only the first column changes it
  }
  if (!ui::set_column_text(item.label, column, given_text)) return -1;
  if (!view.replace(index, std::move(item))) return -1;
  if (has_new_x || has_new_y) view.move_item(index, place);
  return 1;
}

// ---- Columns

ListView::Column column_of(Text title, draw::Align align, int16_t width) {
  if (align > draw::Align::right) align = draw::Align::left;  // columns have no other alignments
  return {std::u16string(title), align, std::max(pixels_x(width), 0)};
}

// ---- Pictures

// Answers the picture's number, or -1.
int32_t add_picture(ObThis* s, ListView::PictureKind kind) {
  return method<int16_t>(s, [=](ListViewRecord& record, Text name) {
    const int32_t number = record.pictures[kind].add(record, name);
    record.show_pictures(kind);
    return number;
  });
}

int32_t delete_picture(ObThis* s, ListView::PictureKind kind) {
  return method<int16_t>(s, [=](ListViewRecord& record, std::optional<int16_t> number) {
    bool done;
    if (number) done = record.pictures[kind].remove(*number);
    else done = record.pictures[kind].clear();
    record.show_pictures(kind);
    return result(done);
  });
}

}  // namespace

int32_t fnLVAddLargePicture(ObThis* s, uint32_t) { return add_picture(s, ListView::large); }
int32_t fnLVAddSmallPicture(ObThis* s, uint32_t) { return add_picture(s, ListView::small); }
int32_t fnLVAddStatePicture(ObThis* s, uint32_t) { return add_picture(s, ListView::states); }
int32_t fnLVDeleteLargePicture(ObThis* s, uint32_t) { return delete_picture(s, ListView::large); }
int32_t fnLVDeleteSmallPicture(ObThis* s, uint32_t) { return delete_picture(s, ListView::small); }
int32_t fnLVDeleteStatePicture(ObThis* s, uint32_t) { return delete_picture(s, ListView::states); }
int32_t fnLVDeleteLargePictures(ObThis* s, uint32_t) { return delete_picture(s, ListView::large); }
int32_t fnLVDeleteSmallPictures(ObThis* s, uint32_t) { return delete_picture(s, ListView::small); }
int32_t fnLVDeleteStatePictures(ObThis* s, uint32_t) { return delete_picture(s, ListView::states); }

int32_t fnLVSetOverlayPicture(ObThis* s, uint32_t) {
  return method<int16_t>(
      s, [](ListView& view, int16_t number, int16_t picture) { return result(view.set_overlay(number, picture)); });
}

int32_t fnLVAddItem(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](ListViewRecord& record, OBDATA given, std::optional<int16_t> picture) {
    return insert(record, record.view().count(), given, picture);
  });
}

int32_t fnLVInsertItem(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](ListViewRecord& record, int16_t index, OBDATA given, std::optional<int16_t> picture) {
    return insert(record, index - 1, given, picture);
  });
}

int32_t fnLVDeleteItem(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](ListView& view, int16_t index) { return result(view.remove(index - 1)); });
}

int32_t fnLVDeleteItems(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](ListView& view) {
    view.clear();
    return 1;
  });
}

// getitem(index [, column], structure)
int32_t fnLVGetItem1(ObThis* s, uint32_t count) {
  if (count == 2)
    return method<int16_t>(
        s, [s](ListView& view, int16_t index, RefPackage* into) { return get_item(s, view, index - 1, 0, into); });
  return method<int16_t>(s, [s](ListView& view, int16_t index, int16_t column, RefPackage* into) {
    return get_item(s, view, index - 1, column - 1, into);
  });
}

// getitem(index, column, label)
int32_t fnLVGetItem2(ObThis* s, uint32_t) {
  return method<int16_t>(s, [s](ListView& view, int16_t index, int16_t column, RefPackage* into) {
    if (!view.has(index - 1)) return -1;
    const std::u16string& label = view.item(index - 1).label;
    if (ui::column_start(label, column - 1) == Text::npos) return -1;
    ot_assign_ref_string(s, into, ui::column_text(label, column - 1));
    return 1;
  });
}

// setitem(index [, column], structure)
int32_t fnLVSetItem1(ObThis* s, uint32_t count) {
  if (count == 2)
    return method<int16_t>(
        s, [s](ListView& view, int16_t index, OB_OBJECT_BASE* item) { return set_item(s, view, index - 1, 0, item); });
  return method<int16_t>(s, [s](ListView& view, int16_t index, int16_t column, OB_OBJECT_BASE* item) {
    return set_item(s, view, index - 1, column - 1, item);
  });
}

int32_t fnLVSetItem2(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](ListView& view, int16_t index, int16_t column, Text text) {
    return result(view.set_text(index - 1, column - 1, text));
  });
}

int32_t fnLVGetItemAtPointer(ObThis* s, uint32_t) {
  return method<int32_t>(s, [](ListView& view) { return FN_ListViewItemAtPointer(view); });
}

// finditem(after, label, partly, round): finds the next item with this label. With `partly`, the item's label need only
// begin with this text. With `round`, the search goes on at the first item after the last one.
int32_t fnLVFindItem1(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](ListView& view, int16_t after, Text label, bool partly, bool round) {
    return from_one(view.find(label, after - 1, partly, round));
  });
}

// finditem(after, way, focused, selected, cut, target): the next item that has all these states. `way` is one of the
// four directions on the screen; any other value means the order of the items.
int32_t fnLVFindItem2(ObThis* s, uint32_t) {
  enum class Way : uint16_t {};  // `method` reads an enumerated value only if the parameter has an enum type
  return method<int16_t>(
      s, [](ListView& view, int16_t after, Way way, bool focused, bool selected, bool cut, bool target) {
        using enum ui::look::Direction;
        constexpr ui::look::Direction directions[] = {left, up, right, down};
        uint16_t states = 0;
        if (focused) states |= ListView::has_focus;
        if (selected) states |= ListView::selected;
        if (cut) states |= ListView::cut;
        if (target) states |= ListView::drop_target;
        const auto direction = size_t(way);
        if (direction >= std::size(directions)) return from_one(view.next(after - 1, states));
        return from_one(view.next(after - 1, states, directions[direction]));
      });
}

int32_t fnLVEditLabel(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](ListView& view, int16_t index) {
    view.focus();
    return result(view.edit_label(index - 1));
  });
}

int32_t fnLVSelectedIndex(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](ListView& view) { return from_one(view.next(-1, ListView::selected)); });
}

int32_t fnLVTotalItems(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](ListView& view) { return view.count(); });
}

int32_t fnLVTotalSelected(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](ListView& view) { return view.selected_count(); });
}

int32_t fnLVAddColumn(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](ListView& view, Text title, draw::Align align, int16_t width) {
    if (align > draw::Align::right) return -1;
    return from_one(view.add_column(column_of(title, align, width)));
  });
}

int32_t fnLVInsertColumn(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](ListView& view, int16_t index, Text title, draw::Align align, int16_t width) {
    return from_one(view.insert_column(index - 1, column_of(title, align, width)));
  });
}

int32_t fnLVDeleteColumn(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](ListView& view, int16_t index) { return result(view.remove_column(index - 1)); });
}

int32_t fnLVDeleteColumns(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](ListView& view) {
    if (view.columns().empty()) return -1;
    view.remove_columns();
    return 1;
  });
}

int32_t fnLVGetColumn(ObThis* s, uint32_t) {
  return method<int16_t>(
      s, [s](ListView& view, int16_t index, RefPackage* title, RefPackage* align, RefPackage* width) {
        if (index < 1 || size_t(index) > view.columns().size()) return -1;
        const ListView::Column column = view.columns()[size_t(index) - 1];
        ot_assign_ref_string(s, title, column.title);
        ot_assign_ref_any(s, align, node_enumerated(uint16_t(column.align), ids::type::alignment, s->typedef_group_id));
        ot_assign_ref_int(s, width, int16_t(units_x(column.width)));
        return 1;
      });
}

int32_t fnLVSetColumn(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](ListView& view, int16_t index, Text title, draw::Align align, int16_t width) {
    view.set_column(index - 1, column_of(title, align, width));
    return 1;
  });
}

int32_t fnLVTotalColumns(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](ListView& view) { return view.columns().size(); });
}

int32_t fnLVArrange(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](ListView& view) {
    view.arrange();
    return 1;
  });
}

// How far a view of icons is scrolled; other views answer -1.
int32_t fnLVGetOrigin(ObThis* s, uint32_t) {
  return method<int16_t>(s, [s](ListView& view, RefPackage* x, RefPackage* y) {
    if (!view.shows_icons()) return -1;
    ot_assign_ref_int(s, x, int16_t(units_x(view.origin().x)));
    ot_assign_ref_int(s, y, int16_t(units_y(view.origin().y)));
    return 1;
  });
}

// After sorting by text, the first selected item has the focus. A script's own order leaves the focus alone.
int32_t fnLVSort(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](ListViewRecord& record, SortType type, std::optional<int16_t> column) {
    if (!record.sort(type, column.value_or(1) - 1)) return -1;
    if (type == SortType::by_script) return 1;
    const int32_t first_selected = record.view().next(-1, ListView::selected);  // -1: none, and the focus stays
    record.view().set_state(first_selected, ListView::has_focus, ListView::has_focus);
    return 1;
  });
}

}  // namespace kx

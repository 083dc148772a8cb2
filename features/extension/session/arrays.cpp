// Making arrays for extensions, and finding their items.
#include <algorithm>

#include "features/extension/session/operations.h"
#include "runtime/objmgr/groups/loader.h"

namespace kx::extension {

// Null when there is no such type, or the bounds make no array.
KXArray* new_array(Context& context, OB_CLASS_HNDL item_class, std::span<const KXArrayBound> given) {
  const uint16_t type = handle_class(item_class);
  // The numbers of simple types run from integer to datetime, but two came later and stand apart.
  const bool is_in_row = type >= type_integer && type <= type_datetime;
  const bool is_simple = is_in_row || type == type_character || type == type_longlong;
  const bool is_class = type >= first_class_type && class_place(context.s, item_class);
  if (!is_simple && !is_class) return nullptr;

  std::vector<ArrayBound> bounds;
  uint64_t count = 1;
  for (const KXArrayBound& dimension : given) {
    const ArrayBound bound{dimension.lower, dimension.upper};
    bounds.push_back(bound);
    count *= bound.extent();
    if (count == 0 || count > ScriptArray::max_items) return nullptr;
  }
  const OBDATA made = ob_init_array(context.s, {.unbounded = bounds.empty(), .bounds = bounds}, item_class);
  Value& value = context.give_to_frame(made);
  if (!value.own.array) return nullptr;
  return as<KXArray>(context.handles.of(value));
}

const ScriptArray* array_of(Context& context, KXArray* handle) {
  const Place place = typed_place(context, handle, code::Array);
  if (!place) return nullptr;
  return place.node->array;
}

// Describes the array in one block, which the extension gives back: a head, and the bounds of each dimension.
KXArrayInfo* array_info(Context& context, KXArray* handle) {
  const ScriptArray* const array = array_of(context, handle);
  if (!array) return nullptr;
  ClassPlace type;
  if (array->empty.is_class()) type = class_place(context.s, array->item_class());
  const uint16_t item_type = type ? type.id() : array->item_type();
  const KXArrayInfo head{.unbounded = array->unbounded,
                         .itemGroup = Context::handle(type.group),
                         .itemType = item_type,
                         .dimensions = array->dimensions,
                         .bounds = {}};
  std::string record(reinterpret_cast<const char*>(&head), offsetof(KXArrayInfo, bounds));
  for (const ArrayBound& bound : ob_get_array_info(*array)) {
    const KXArrayBound dimension{.upper = bound.upper, .lower = bound.lower};
    record.append(reinterpret_cast<const char*>(&dimension), sizeof dimension);
  }
  record.resize(std::max(record.size(), sizeof head));  // the extension may copy the structure as a whole
  return static_cast<KXArrayInfo*>(context.lend(record.data(), record.size()));
}

Place item_place(Context& context, KXArray* handle, const int32_t* index, bool grow) {
  const Place whole = typed_place(context, handle, code::Array);
  ScriptArray* const array = whole ? whole.node->array : nullptr;
  if (!array || !index) return {};
  const bool can_grow = grow && array->unbounded && !whole.readonly;
  const bool is_beyond = *index > 0 && uint32_t(*index) > array->count;
  if (can_grow && is_beyond) {
    const uint32_t wanted = uint32_t(*index);
    if (wanted > ScriptArray::max_items || !grow_array(context.s, *array, wanted)) return {};
    return item_place(context, handle, index);  // looked up anew, since constructors may have run
  }
  const int64_t number = ob_array_get_index_from_subs(*array, {index, array->dimensions});
  if (number < 0) return {};
  const Part part{.whole = token(handle), .index = uint32_t(number)};
  return {.node = array->at(part.index), .part = part, .readonly = whole.readonly};
}

// What can go wrong is found out first: an array doesn't grow for a value that it refuses.
int32_t store_item(Context& context, KXArray* handle, const int32_t* index, std::optional<OBDATA> value) {
  const Place whole = typed_place(context, handle, code::Array);
  // Without a place, store() drops the value and answers what is wrong.
  if (!whole || !whole.node->array || !index || !value) return store(context, /*place=*/{}, value);
  if (!fits(context, whole.node->array->empty, *value)) {
    drop(context, *value);
    return KXR_TYPE_MISMATCH;
  }
  if (whole.readonly) {
    drop(context, *value);
    return KXR_READ_ONLY;
  }
  return store(context, item_place(context, handle, index, /*grow=*/true), value);
}

}  // namespace kx::extension

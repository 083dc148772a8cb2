// Arrays: making, growing, copying and freeing them. Values can nest as deep as a script likes, so nothing here calls
// itself for an inner array.
#include <algorithm>

#include "runtime/objmgr/objects/objects.h"
#include "runtime/values/internal.h"

namespace kx {
namespace {

constexpr uint32_t smallest_chunk = 8;  // items
// Each further chunk doubles the array, so this many chunks lead from the smallest chunk to the largest array.
constexpr int most_chunks = std::bit_width(ScriptArray::max_items) - std::bit_width(smallest_chunk) + 1;

// Whether items may own something, such as a text or an object, that is copied and freed with them.
bool can_own(const ScriptArray& array) { return ot_type_loc(array.empty) || array.empty.type == type_any; }

// Whether a new item needs more than a copy of `empty`: a structure gets an object, a blob of declared length its
// bytes.
bool begins_with_value(const OBDATA& empty) {
  if (empty.is_object()) return empty.flags & flag_autoinstantiate;
  return empty.type == type_blob && empty.style() == style_long;
}

// An array whose items are still to be filled in. A bounded array has them in its own block, after the bounds. An
// unbounded one (`count` is 0) gets memory for them from make_room().
ScriptArray* new_array(SubPool& pool, const OBDATA& empty, std::span<const ArrayBound> bounds, uint32_t count) {
  const size_t head = sizeof(ScriptArray) + bounds.size_bytes();
  auto* array = new (pool.alloc(head + count * sizeof(OBDATA))) ScriptArray;
  array->empty = empty;
  array->unbounded = bounds.empty();
  array->dimensions = bounds.empty() ? 1 : uint16_t(bounds.size());
  std::copy(bounds.begin(), bounds.end(), array->bounds().begin());
  if (!bounds.empty()) {
    array->items = reinterpret_cast<OBDATA*>(reinterpret_cast<char*>(array) + head);
    array->count = count;
    array->first_size = count;
  }
  return array;
}

// How many items an unbounded array has memory for: those of its first chunk, and then always twice as many.
uint32_t room(const ScriptArray& array) {
  if (!array.items) return 0;
  return std::max(array.first_size, std::bit_ceil(array.count));
}

// Memory comes in chunks that never move, so that places of items stay valid.
void make_room(SubPool& pool, ScriptArray& array, uint32_t count) {
  if (!array.items) {
    const uint32_t size = std::max(smallest_chunk, std::bit_ceil(count));
    array.items = static_cast<OBDATA*>(pool.alloc(size * sizeof(OBDATA)));
    array.first_size = size;
  }
  if (count <= array.first_size) return;
  if (!array.chunks) {
    array.chunks = static_cast<OBDATA**>(pool.alloc(most_chunks * sizeof(OBDATA*)));
    std::fill_n(array.chunks, most_chunks, nullptr);
  }
  uint32_t size = array.first_size;
  for (uint32_t i = 0; size < count; ++i) {
    if (!array.chunks[i]) array.chunks[i] = static_cast<OBDATA*>(pool.alloc(size * sizeof(OBDATA)));
    size *= 2;  // a chunk holds as many items as all before it
  }
}

void free_memory(ScriptArray* array) {
  if (array->unbounded && array->owns_items) {
    pool_free(array->items);
    for (int i = 0; array->chunks && i < most_chunks; ++i) pool_free(array->chunks[i]);
    pool_free(array->chunks);
  }
  pool_free(array);
}

// Frees what the items own. Inner arrays are only put into the list, and the caller frees them.
void free_items(ObThis* s, ScriptArray& array, std::vector<ScriptArray*>& inner) {
  for (uint32_t i = 0; i < array.count; ++i) {
    OBDATA& item = *array.at(i);
    WatchedPlace::ends(s, item);  // for whoever is about to store something into the item
    if (item.is_reference()) {    // the array is a list of arguments, and this one was passed by reference
      free_ref_package(s, item.mark == mark_owned ? item.ref : nullptr);
      continue;
    }
    const bool is_own_array = item.is_array() && item.mark == mark_owned && item.array;
    if (is_own_array && !item.array->further_owners) inner.push_back(item.array);
    else ot_free_out_node(s, item);
  }
}

// A copy that still shares the payloads of its items.
ScriptArray* shallow_copy(SubPool& pool, const ScriptArray& source) {
  ScriptArray* copy = new_array(pool, source.empty, source.bounds(), source.unbounded ? 0 : source.count);
  if (source.unbounded && source.count) make_room(pool, *copy, source.count);
  copy->count = source.count;
  for (uint32_t i = 0; i < source.count; ++i) *copy->at(i) = *source.at(i);
  return copy;
}

}  // namespace

OBDATA empty_item(ObThis* s, OB_CLASS_HNDL item, uint16_t flags, uint32_t length) {
  OBDATA empty = ot_init_node_for_type(s, item);
  // Where the length of blobs isn't known, they may have any.
  if (flags && (empty.type != type_blob || length)) empty.flags = flags & (style_mask | places_mask);
  if (empty.type == type_blob && empty.style() == style_long) empty.u = length;
  return empty;
}

uint32_t count_items(std::span<const ArrayBound> bounds) {
  uint64_t count = 1;
  for (const ArrayBound& dimension : bounds) count = std::min<uint64_t>(count * dimension.extent(), UINT32_MAX);
  return uint32_t(count);
}

ScriptArray* make_array(ObThis* s, const OBDATA& empty, std::span<const ArrayBound> bounds, uint32_t count,
                        uint32_t left_to_caller) {
  if (count > ScriptArray::max_items) {
    rt_error(s, err_no_memory);
    return nullptr;
  }
  ScriptArray* array = new_array(*s->lvalue_subpool, empty, bounds, bounds.empty() ? 0 : count);
  if (count && bounds.empty()) make_room(*s->lvalue_subpool, *array, count);
  array->count = count;
  for (uint32_t i = 0; i < count; ++i) *array->at(i) = empty;
  if (!begins_with_value(empty)) return array;

  // Constructors run, so the array must be known to the collector.
  const KeptValue kept(s, array_node(array));
  for (uint32_t i = left_to_caller; i < count; ++i) ot_init_var_node(s, *array->at(i));
  return array;
}

ScriptArray* ot_array_create_bounded(ObThis* s, OB_CLASS_HNDL item, uint16_t item_flags,
                                     std::span<const ArrayBound> bounds) {
  return make_array(s, empty_item(s, item, item_flags), bounds, count_items(bounds), /*left_to_caller=*/0);
}

ScriptArray* ot_array_create_unbounded(ObThis* s, OB_CLASS_HNDL item, uint16_t item_flags, uint32_t count) {
  return make_array(s, empty_item(s, item, item_flags), /*bounds=*/{}, count, /*left_to_caller=*/0);
}

bool grow_array(ObThis* s, ScriptArray& array, uint64_t wanted) {
  if (wanted <= array.count) return true;
  if (!array.unbounded) {
    rt_error(s, err_array_boundary);
    return false;
  }
  if (wanted > ScriptArray::max_items) {
    rt_error(s, err_no_memory);
    return false;
  }
  const uint32_t count = uint32_t(wanted);
  if (count > room(array)) {
    try {
      make_room(*s->lvalue_subpool, array, count);
    } catch (const std::bad_alloc&) {
      rt_error(s, err_no_memory);
      return false;
    }
  }
  const uint32_t old = array.count;
  for (uint32_t i = old; i < count; ++i) *array.at(i) = array.empty;
  array.count = count;
  if (!begins_with_value(array.empty)) return true;

  // Constructors run, which may end the array.
  const WatchedPlace last(s, *array.at(count - 1));
  for (uint32_t i = old; i < count && last.exists(); ++i) ot_init_var_node(s, *array.at(i));
  if (last.exists()) return true;
  rt_error(s, err_array_boundary);
  return false;
}

OBDATA array_node(ScriptArray* array) {
  if (!array) return node_array(nullptr, type_any);
  OBDATA node = node_array(array, array->item_type(), array->empty.group);
  node.flags |= array->empty.flags & places_mask;
  return node;
}

OBDATA ob_init_array(ObThis* s, const ArrayBounds& declared, OB_CLASS_HNDL item) {
  const OBDATA empty = empty_item(s, item, declared.item_flags, declared.item_length);
  const uint32_t count = declared.unbounded ? 0 : count_items(declared.bounds);
  return array_node(make_array(s, empty, declared.bounds, count, /*left_to_caller=*/0));
}

// Arrays within the array wait in a list until the array itself has been freed.
void ob_array_free(ObThis* s, ScriptArray* array) {
  if (array && array->further_owners) {
    --array->further_owners;
    return;
  }
  std::vector<ScriptArray*> inner;
  while (array) {
    if (array->owns_items && can_own(*array)) free_items(s, *array, inner);
    free_memory(array);
    if (inner.empty()) return;
    array = inner.back();
    inner.pop_back();
  }
}

// Each array is copied as it is, and then its items are made independent, one array after the other.
ScriptArray* ot_copy_array(ObThis* s, const ScriptArray& source) {
  ScriptArray* result = shallow_copy(*s->lvalue_subpool, source);
  std::vector<ScriptArray*> inner;
  ScriptArray* array = result;
  for (;;) {
    const uint32_t shared = can_own(*array) ? array->count : 0;  // items that may share something with the source
    for (uint32_t i = 0; i < shared; ++i) {
      OBDATA& item = *array->at(i);
      // In a list of arguments, an item can be a variable that was passed by reference. Such a variable is lent to one
      // call only, so the copy has a null instead.
      if (item.is_reference()) item = node_null(type_any);
      if (!item.is_array() || !item.array) {
        ot_copy_data_node(s, item);
        continue;
      }
      item.array = shallow_copy(*s->lvalue_subpool, *item.array);
      item.mark = mark_owned;
      inner.push_back(item.array);
    }
    if (inner.empty()) return result;
    array = inner.back();
    inner.pop_back();
  }
}

ScriptArray* lent_items(ObThis* s, ScriptArray& source) {
  ScriptArray* const view = new_array(*s->lvalue_subpool, source.empty, {}, 0);
  view->items = source.items;
  view->count = source.count;
  view->first_size = source.count;
  view->owns_items = false;
  return view;
}

void ot_reset_array(ObThis* s, OBDATA& node, uint32_t count) {
  if (!node.is_array() || !node.array) return;
  ScriptArray* fresh = make_array(s, node.array->empty, /*bounds=*/{}, count, /*left_to_caller=*/0);
  ot_assign_lvalue_array(s, node, array_node(fresh));
}

int64_t ob_array_get_index_from_subs(const ScriptArray& array, std::span<const int32_t> subscripts) {
  const ArrayBound whole{1, int32_t(array.count)};
  const auto bounds = array.unbounded ? std::span(&whole, 1) : array.bounds();
  if (subscripts.size() != bounds.size()) return -1;
  int64_t index = 0;
  int64_t stride = 1;
  for (size_t i = 0; i < bounds.size(); ++i) {
    if (subscripts[i] < bounds[i].lower || subscripts[i] > bounds[i].upper) return -1;
    index += stride * (int64_t(subscripts[i]) - bounds[i].lower);
    stride *= bounds[i].extent();
  }
  return index;
}

std::vector<ArrayBound> ob_get_array_info(const ScriptArray& array) {
  if (array.unbounded) return {{1, int32_t(array.count)}};
  return {array.bounds().begin(), array.bounds().end()};
}

std::u16string ob_format_array_bounds(const ArrayBounds& declared) {
  std::u16string text = u"[";
  if (!declared.unbounded) {
    for (const ArrayBound& dimension : declared.bounds) {
      if (text.size() > 1) text += u", ";
      if (dimension.lower != 1) text += longlong_text(dimension.lower) + u" TO ";
      text += longlong_text(dimension.upper);
    }
  }
  text += u"]";
  return text;
}

// ---- Arrays of characters

OBDATA ot_create_chararray_from_string(ObThis* s, std::u16string_view text) {
  ScriptArray* array = ot_array_create_unbounded(s, class_handle(no_group, type_character), 0, uint32_t(text.size()));
  for (uint32_t i = 0; array && i < array->count; ++i) *array->at(i) = node_character(text[i]);
  return array_node(array);
}

OBDATA ot_create_bounded_chararray_from_string(ObThis* s, std::u16string_view text, ArrayBound bound) {
  ScriptArray* array = ot_array_create_bounded(s, class_handle(no_group, type_character), 0, {&bound, 1});
  for (uint32_t i = 0; array && i < std::min<size_t>(array->count, text.size()); ++i) {
    array->items[i] = node_character(text[i]);
  }
  return array_node(array);
}

std::u16string ot_get_string_from_chararray(const ScriptArray& array) {
  std::u16string text;
  for (uint32_t i = 0; i < array.count; ++i) {
    const char16_t c = char16_t(array.at(i)->u);
    if (!c || array.at(i)->is_null()) break;
    text += c;
  }
  return text;
}

}  // namespace kx

// Makes, copies and frees what nodes point to: payloads, arrays, and the holds on objects.
#include <algorithm>
#include <cstring>

#include "runtime/objmgr/groups/loader.h"
#include "runtime/objmgr/objects/objects.h"
#include "runtime/values/internal.h"

namespace kx {

char16_t* ob_alloc_string(ObThis* s, size_t length) {
  auto* text = static_cast<char16_t*>(s->lvalue_subpool->alloc((length + 1) * sizeof(char16_t)));
  text[length] = 0;
  return text;
}

char16_t* ob_dup_string(ObThis* s, std::u16string_view text) { return s->lvalue_subpool->dup(text); }

uint8_t* ob_alloc_blob(ObThis* s, size_t length) {
  constexpr size_t further_bytes = length_bytes + 1;
  if (length > UINT32_MAX - further_bytes) throw std::bad_alloc();
  auto* blob = static_cast<uint8_t*>(s->lvalue_subpool->alloc(length + further_bytes));
  *reinterpret_cast<uint32_t*>(blob) = uint32_t(length);
  blob[length_bytes + length] = 0;
  return blob;
}

uint8_t* ob_dup_blob(ObThis* s, std::span<const uint8_t> bytes) {
  uint8_t* blob = ob_alloc_blob(s, bytes.size());
  std::copy(bytes.begin(), bytes.end(), blob + length_bytes);
  return blob;
}

OBDATA node_string(ObThis* s, std::u16string_view text) {
  if (text.empty()) return node_empty(type_string);
  return node_string(ob_dup_string(s, text));
}
OBDATA node_blob(ObThis* s, std::span<const uint8_t> bytes) {
  if (bytes.empty()) return node_empty(type_blob);
  return node_blob(ob_dup_blob(s, bytes));
}
OBDATA node_decimal(ObThis* s, const Decimal& value) {
  return node_decimal(static_cast<Decimal*>(s->lvalue_subpool->dup(&value, sizeof value)));
}
OBDATA node_date(ObThis* s, const DateTime& value, uint16_t type) {
  return node_date(static_cast<DateTime*>(s->lvalue_subpool->dup(&value, sizeof value)), type);
}

void hold_object(ObThis*, OBDATA& place, OB_OBJECT_BASE* object) {
  place.object = object;
  if (object) object->addHolder(&place, Holder::inside);
}

void free_value(ObThis* s, OBDATA value) {
  const bool is_pointer = value.u && ot_type_loc(value);
  if (!is_pointer) return;
  const bool is_argument = value.flags & mode_mask;  // by reference or readonly, so the value belongs to the caller
  if (value.mark != mark_owned || is_argument) return;
  if (value.is_array()) ob_array_free(s, value.array);
  else if (!value.is_class()) ot_free_val_ptr(value);
  else if (!value.object->holder_count) ob_clear_instance_ref(s, &value);
}

// A copy of a text or blob shares the memory of the original, which counts its owners. Decimals, dates and arrays are
// really copied.
OBDATA own_value(ObThis* s, OBDATA value) {
  if (is_view(value) && value.mark == mark_owned) {
    // The items of a view belong to another array, so they are copied before the view is freed.
    const OBDATA own = own_value(s, node_borrowed(value));
    ob_array_free(s, value.array);
    return own;
  }
  const bool is_argument = value.flags & mode_mask;  // a readonly one, which belongs to the caller
  const bool is_own_array = value.is_array() && value.mark == mark_owned && !is_argument;
  const bool has_other_owners = is_own_array && value.array && value.array->further_owners;
  if (value.mark != mark_borrowed && !is_argument && !has_other_owners) return value;
  if (value.is_reference() || value.style() == style_constant) return value;
  value.mark = mark_owned;
  value.flags &= ~mode_mask;
  if (!value.u || !ot_type_loc(value) || value.is_object()) return value;
  if (has_other_owners) --value.array->further_owners;  // this value leaves the array to them
  if (value.is_array()) value.array = ot_copy_array(s, *value.array);
  else if (value.type == type_string || value.type == type_blob) value.p = s->lvalue_subpool->share(value.p);
  else value.p = s->lvalue_subpool->dup(value.p, value.type == type_decimal ? sizeof(Decimal) : sizeof(DateTime));
  return value;
}

void free_out_node_slow(ObThis* s, OBDATA& n) {
  if (n.is_object() && !n.is_reference()) return ob_clear_instance_ref(s, &n);
  // The node is emptied first: freeing an array can run scripts, which may look at the node.
  const OBDATA old = std::exchange(n, make_node(0, n.flags, n.type, n.group));
  if (owns_payload(old)) return pool_free(old.p);
  const bool is_own_array = old.is_array() && old.mark == mark_owned && !(old.flags & mode_mask);
  if (is_own_array && old.style() != style_constant) ob_array_free(s, old.array);
}

void ot_copy_data_node(ObThis* s, OBDATA& n) {
  if (!n.u || !ot_type_loc(n) || n.is_reference()) return;
  if (!n.is_object()) {
    n.mark = mark_borrowed;  // as a bit copy may say that it owns the value, and then nothing would be copied
    n = own_value(s, n);
    return;
  }
  OB_OBJECT_BASE* object = n.flags & flag_autoinstantiate ? ob_copy_rtinst(s, n.object) : n.object;
  n.object = nullptr;
  hold_object(s, n, object);
}

void ot_init_var_node(ObThis* s, OBDATA& n) {
  // A variable of type any: its first value lies in the group's pool, together with that value's own type.
  if (is_any_constant(n)) {
    const OB_GROUP_DATA* group = ob_group_data_srch(s, n.group);
    std::optional<OBDATA> first;
    if (group) first = get_any_constant(group->constants, uint32_t(n.u));
    n = node_empty(type_any);
    if (!first) return;
    if (first->is_class()) first->group = group->id;
    ot_assign_lvalue_any(s, n, constant_value(s, group->constants, *first));
    return;
  }

  // A blob with a declared length, which stands in place of the address.
  if (n.type == type_blob && n.style() == style_long) {
    const size_t length = uint32_t(n.u);
    n.blob = ob_alloc_blob(s, length);
    std::memset(n.blob + length_bytes, 0, length);
    n.flags = uint16_t((n.flags & ~style_mask) | style_heap << style_shift);
    return;
  }

  // A structure: the place begins with an object of its own.
  if (!is_structure(n) || n.object) return;
  if (s->mode == SessionMode::extension_import) return;  // in this mode only first values are made, and no objects
  const WatchedPlace place(s, n);
  OB_OBJECT_BASE* const object = ob_create_object(s, class_handle(n.group, n.type));
  // The object's constructor may have ended the place, or may have put another object there.
  if (place.exists() && !n.object) {
    // No script has run while a `silent` object was made, so no temporary can refer to the object.
    if (object && object->type->silent) object->stacked = false;
    hold_object(s, n, object);
  } else if (object) {
    release_object(s, object);
  }
}

namespace {

// Stored arrays hardly ever lie in other arrays. A library that nests them deeper than this is damaged.
constexpr int deepest_constant = 8;

OBDATA live_value(ObThis* s, const ConstPool& pool, const OBDATA& stored, int depth);

ScriptArray* live_array(ObThis* s, const ConstPool& pool, const OBDATA& stored, int depth) {
  const auto constant = get_array_constant(pool, uint32_t(stored.u));
  if (!constant || depth > deepest_constant) return nullptr;
  const OB_CLASS_HNDL item_class = class_handle(stored.group, stored.type);
  const OBDATA empty = empty_item(s, item_class, constant->item_flags, constant->item_length);
  const uint32_t filled = uint32_t(constant->items.size());
  const uint32_t count = constant->unbounded ? filled : count_items(constant->bounds);
  ScriptArray* array = make_array(s, empty, constant->bounds, count, std::min(filled, count));
  for (uint32_t i = 0; array && i < std::min(filled, count); ++i) {
    OBDATA& item = *array->at(i);
    item = own_value(s, live_value(s, pool, constant->items[i], depth + 1));
    if (empty.is_class()) item.type = empty.type;  // as this group names it
    if (item.is_class()) item.group = stored.group;
    ot_init_var_node(s, item);
  }
  return array;
}

OBDATA live_value(ObThis* s, const ConstPool& pool, const OBDATA& stored, int depth) {
  // The value of a cursor or procedure is where the pool has its declaration, also in scripts.
  const bool is_declaration = stored.type == type_cursor || stored.type == type_dbproc;
  if (stored.style() != style_constant || is_declaration) return stored;
  OBDATA value = stored;
  value.u = 0;
  value.flags = uint16_t((stored.flags & ~style_mask) | style_heap << style_shift);
  if (stored.is_array()) {
    value.array = live_array(s, pool, stored, depth);
    if (!value.is_class()) value.group = no_group;
  } else if (stored.type == type_double || stored.type == type_longlong) {
    const uint8_t* bytes = pool.at(uint32_t(stored.u), sizeof value.u);
    if (bytes) std::memcpy(&value.u, bytes, sizeof value.u);
  } else if (held_by_pointer(stored.type)) {
    value.p = payload_constant(pool, uint32_t(stored.u), stored.type);
    value.mark = mark_borrowed;
  }
  return value;
}

}  // namespace

OBDATA constant_value(ObThis* s, const ConstPool& pool, const OBDATA& stored) {
  return live_value(s, pool, stored, /*depth=*/0);
}

}  // namespace kx

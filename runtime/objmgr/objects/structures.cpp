// Copies structures. Scripts assign structures all the time, in sorts above all. So a structure that the place has
// already is filled instead of being replaced, as long as nobody can tell the difference.
#include <cstring>

#include "runtime/objmgr/objects/objects.h"
#include "runtime/values/values.h"

namespace kx {
namespace {

bool has_parts(const OBDATA& n) { return n.is_array() || (n.is_class() && !n.is_enumerated()); }

// Whether the value is an array of numbers, texts and the like, so that no object ends with it.
bool is_array_without_objects(const OBDATA& value) {
  if (!value.is_array()) return false;
  if (!value.array) return true;
  const uint16_t type = value.array->item_type();
  return type < type_code_count && type != type_any;
}

// Flags and type in one word, so that they can be compared at once.
uint32_t kind_of(const OBDATA& n) {
  uint32_t kind;
  std::memcpy(&kind, &n.flags, sizeof kind);
  return kind;
}

// Copies a value for another field. A text is shared.
inline OBDATA own_copy(ObThis* s, OBDATA from) {
  if (!from.u || !held_by_pointer(from.type)) return from;
  // A borrowed value is a first value, which belongs to the class, so it needs no copy. Only a borrowed decimal can
  // also lie in a stack slot.
  if (from.mark == mark_borrowed && from.type != type_decimal) return from;
  if (from.type == type_string) {
    from.p = s->lvalue_subpool->share(from.p);
    return from;
  }
  from.mark = mark_borrowed;  // own_value copies only what is borrowed
  return own_value(s, from);
}

// Whether `to` can get the fields of `from` without anybody noticing. No object may end by that, and `to` mustn't be
// lent to a read-only parameter, which has to stay as it was. `let_go` counts the objects that would lose a holder,
// since several fields may hold the same object.
bool is_replaceable(const OB_OBJECT_BASE* to, const OB_OBJECT_BASE* from, int32_t& let_go) {
  if (!to || !from || to->type != from->type) return false;
  if (!to->type->silent || to->holder_count > 1) return false;
  if (to->type->flat || to == from) return true;
  const OBDATA* old = static_cast<const OB_OBJECT_LOCAL*>(to)->fields();
  const OBDATA* value = static_cast<const OB_OBJECT_LOCAL*>(from)->fields();
  for (const OBDATA* end = old + to->type->shared->field_count(); old != end; ++old, ++value) {
    if (!has_parts(*old) && !has_parts(*value)) continue;
    if (is_structure(*old) && is_structure(*value)) {
      if (!is_replaceable(old->object, value->object, let_go)) return false;
    } else if (old->is_object() && value->is_object()) {
      if (!old->object) continue;
      ++let_go;
      if (old->object->holder_count <= let_go) return false;
    } else if (!is_array_without_objects(*old) || !is_array_without_objects(*value)) {
      return false;
    }
  }
  return true;
}

// Sorts spend much of their time here, so the simple cases are tested first: equal fields, then fields that own
// nothing, since their values aren't addresses (`ot_type_loc`).
void replace_fields(ObThis* s, OB_OBJECT_LOCAL& to, const OB_OBJECT_LOCAL& from) {
  OBDATA* field = to.fields();
  const OBDATA* value = from.fields();
  for (const OBDATA* end = field + to.type->shared->field_count(); field != end; ++field, ++value) {
    const bool same_kind = kind_of(*field) == kind_of(*value);
    if (same_kind && field->u == value->u) continue;
    if (!ot_type_loc(*value) && (same_kind || !ot_type_loc(*field))) {
      *field = *value;
    } else if (is_structure(*field)) {
      field->flags = value->flags;  // they say whether the structure is null
      replace_fields(s, static_cast<OB_OBJECT_LOCAL&>(*field->object), static_cast<OB_OBJECT_LOCAL&>(*value->object));
    } else if (field->type == type_decimal && value->type == type_decimal && !field->is_array()) {
      ot_assign_lvalue_dec(s, *field, decimal_of(*value), value->is_null());
    } else if (!has_parts(*field) && !has_parts(*value)) {
      const OBDATA old = std::exchange(*field, own_copy(s, *value));
      if (old.u && owns_payload(old)) pool_free(old.p);
    } else {
      OBDATA old = *field;
      if (old.is_object() && old.object) {
        old.object->removeHolder(field);  // others still hold the object, as is_replaceable has made sure
        old.u = 0;
      }
      *field = *value;
      ot_copy_data_node(s, *field);
      ot_free_out_node(s, old);
    }
  }
}

}  // namespace

void copy_flat_fields(ObThis* s, OBDATA* to, const OBDATA* from, uint32_t count) {
  for (const OBDATA* end = from + count; from != end; ++from, ++to) *to = own_copy(s, *from);
}

bool fill_structure_from(ObThis* s, OB_OBJECT_BASE* structure, OB_OBJECT_BASE& source) {
  int32_t let_go = 0;
  if (!is_replaceable(structure, &source, let_go)) return false;
  if (structure != &source)
    replace_fields(s, static_cast<OB_OBJECT_LOCAL&>(*structure), static_cast<OB_OBJECT_LOCAL&>(source));
  return true;
}

}  // namespace kx

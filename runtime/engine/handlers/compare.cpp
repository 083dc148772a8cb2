// Comparisons of everything but plain numbers, which the loop compares itself. Temporary operands are released here.
#include "runtime/engine/compute_values.h"
#include "runtime/engine/handlers/handlers.h"
#include "runtime/engine/slow.h"
#include "runtime/values/relation.h"
#include "runtime/values/values.h"

namespace kx {
namespace {

// Puts the result in the place of both operands, and ends an operand's object if nobody else holds it. `null`: the
// operands can't be compared.
int32_t answer(ObThis* s, Slot* top, bool value, bool null) {
  drop_temporary_with_object(s, top[-1]);
  drop_temporary_with_object(s, top[-2]);
  top[-2].node = node_boolean(value && !null);
  if (null) top[-2].node.flags |= flag_null;
  return 1;  // the run goes on
}

// An operand that has another type than `type` counts as null.
template <Relation relation, uint16_t type>
int32_t compare(ObThis* s, Slot* top, const uint16_t*) {
  const OBDATA& a = top[-2].node;
  const OBDATA& b = top[-1].node;
  const auto is_missing = [](const OBDATA& value) { return value.is_null() || value.type != type || value.is_array(); };
  const bool null = is_missing(a) || is_missing(b);
  return answer(s, top, !null && holds(relation, compare_values(a, b)), null);
}

// `equal`: whether the operator is = or <>.
template <bool equal>
int32_t compare_arrays(ObThis* s, Slot* top, const uint16_t*) {
  const OBDATA& a = top[-2].node;
  const OBDATA& b = top[-1].node;
  bool null = !a.is_array() || !b.is_array();  // ot_is_array_eq sets it if it finds a null in the arrays
  const bool same = !null && ot_is_array_eq(s, a.array, b.array, null);
  return answer(s, top, same == equal, null);
}

// Objects by identity, structures by their fields.
template <bool equal>
int32_t compare_objects(ObThis* s, Slot* top, const uint16_t*) {
  const OBDATA& a = top[-2].node;
  const OBDATA& b = top[-1].node;
  const bool objects = a.is_object() && b.is_object();
  bool null = !objects || a.is_null() || b.is_null();  // ot_is_struct_eq sets it if it finds a null in the fields
  bool same = false;
  if (!null) {
    const bool structures = (a.flags | b.flags) & flag_autoinstantiate;
    same = structures ? ot_is_struct_eq(s, a.object, b.object, null) : a.object == b.object;
  }
  return answer(s, top, same == equal, null);
}

}  // namespace

// compare_values() looks at whole seconds.
int compare_moments(const OBDATA& a, const OBDATA& b, Relation relation) {
  const int order = compare_values(a, b);
  if (order) return order;
  const bool fraction = a.type == type_datetime || (a.type == type_time && relation == Relation::ne);
  return fraction ? time_diff_micro(date_of(a), date_of(b)) : 0;
}

void add_compare_handlers(Handler* by_opcode) {
#define OP KX_ADD_HANDLER
#define IN_COMPARE(...) __VA_ARGS__
#include "runtime/engine/opcodes.inc"
}

}  // namespace kx

// Instructions for arrays: subscripts, items, literals, and arrays of one shape for variables of another.
#include "runtime/distrib/distrib.h"
#include "runtime/engine/engine.h"
#include "runtime/engine/handlers/handlers.h"
#include "runtime/engine/slow.h"
#include "runtime/model/error.h"
#include "runtime/values/values.h"

namespace kx {
namespace {

// Subscripts become the item's place counted from 0; this stands for no item.
constexpr uint32_t no_item = 0xFFFFFFFF;

// A number in two operand words, the lower half first.
uint32_t operand32(const uint16_t* op, int first) { return op[first] | uint32_t(op[first + 1]) << 16; }

// Leaves the item's place, or no_item, for the instruction that uses it.
int32_t put_index(Slot& slot, uint32_t index, bool null = false) {
  slot.node = node_ulong(index);
  if (null) slot.node.flags |= flag_null;
  return 1;
}

// Replaces a subscript by the item's place, if it lies within the bounds.
int32_t check_subscript(ObThis* s, Slot& slot, int32_t lower, int32_t upper) {
  if (slot.node.is_null()) {
    put_index(slot, no_item, /*null=*/true);
    return rt_error(s, err_null_subscript);
  }
  const int32_t subscript = int32_t(slot.node.u);
  if (subscript < lower || subscript > upper) {
    put_index(slot, no_item);
    return rt_error(s, err_array_boundary);
  }
  return put_index(slot, uint32_t(subscript) - uint32_t(lower));
}

int32_t unbounded_subscript(ObThis* s, Slot* top, const uint16_t*) { return check_subscript(s, top[-1], 1, INT32_MAX); }
int32_t simple_subscript(ObThis* s, Slot* top, const uint16_t* op) {
  return check_subscript(s, top[-1], 1, int32_t(operand32(op, 1)));
}

// One of several subscripts, each of which adds to the item's place. On the stack: [place so far,] subscript, lower and
// upper bound of its dimension. The stride says how many items lie between two that are neighbours in the dimension.
int32_t complex_subscript(ObThis* s, Slot* top, const uint16_t* op) {
  const bool has_index = op[3];
  const uint32_t stride = operand32(op, 1);
  Slot& subscript = top[-3];
  Slot& result = has_index ? top[-4] : subscript;
  const OBDATA before = has_index ? top[-4].node : node_ulong(0);
  if (before.is_null() || uint32_t(before.u) == no_item) return put_index(result, no_item, before.is_null());
  const int32_t go_on = check_subscript(s, subscript, int32_t(top[-2].node.u), int32_t(top[-1].node.u));
  const OBDATA index = subscript.node;
  if (uint32_t(index.u) == no_item) result.node = index;
  else put_index(result, uint32_t(before.u) + stride * uint32_t(index.u));
  return go_on;
}

// ---- Items

uint32_t index_of(const Slot& slot) { return slot.node.is_null() ? no_item : uint32_t(slot.node.u); }

// Puts a null value, of the type of the items, in the array's place.
int32_t no_value(ObThis* s, Slot& slot) {
  OBDATA node = slot.node;
  drop_temporary(s, slot);  // releases what the slot owns, but ends no object
  node.u = 0;
  node.flags = uint16_t((node.flags & ~flag_array) | flag_null);
  node.mark = mark_owned;  // the array may have been borrowed
  slot.node = node;
  return 1;
}

// Puts the item in the place of its array. An array that nobody else has, such as a function's result, ends here, so
// its item is copied first.
int32_t read_item(ObThis* s, Slot& slot, ScriptArray& items, uint32_t index) {
  const bool ends = owns_something(slot.node);
  slot.set(node_borrowed(*items.at(index)));
  if (!ends) return 1;
  // A decimal has just been copied into the slot by set().
  if (!is_single(slot.node, type_decimal)) slot.node = own_value(s, slot.node);
  if (slot.node.is_object() && slot.node.object) slot.node.object->stacked = true;  // only the slot may have it now
  ob_array_free(s, &items);
  return 1;
}

int32_t read_far_item(ObThis* s, Slot& slot, uint32_t index, bool to_change) {
  if (index == no_item) {
    slot.set(node_null(type_any));
    return 1;
  }
  const OBDATA* item = far_item(slot, index, to_change);
  slot.set(item ? node_borrowed(*item) : node_null(type_any));
  return item || s->engine.pending_exception;
}

// An item to be read or changed: an unbounded array grows until it has it.
int32_t item(ObThis* s, Slot* top, const uint16_t*) {
  const OBDATA& array = top[-2].node;
  const uint32_t index = index_of(top[-1]);
  if (far_array(top[-2])) return read_far_item(s, top[-2], index, /*to_change=*/true);
  if (!array.is_array() || !array.array || index == no_item) return no_value(s, top[-2]);
  ScriptArray& items = *array.array;
  if (!ot_array_index(s, items, index)) {
    no_value(s, top[-2]);
    return s->engine.pending_exception != nullptr;
  }
  return read_item(s, top[-2], items, index);
}

int32_t checked_item(ObThis* s, Slot* top, const uint16_t*) {
  const OBDATA& array = top[-2].node;
  const uint32_t index = index_of(top[-1]);
  if (far_array(top[-2])) return read_far_item(s, top[-2], index, /*to_change=*/false);
  if (!array.is_array() || !array.array || index == no_item) return no_value(s, top[-2]);
  if (index < array.array->count) return read_item(s, top[-2], *array.array, index);
  no_value(s, top[-2]);
  return rt_error(s, err_array_boundary);
}

// The array stays in its slot, with the index after it; the item is looked up when something is stored. For an array
// in another session, the slot gets the place of the item at once.
int32_t item_to_store(ObThis* s, Slot* top, const uint16_t*) {
  const uint32_t index = index_of(top[-1]);
  if (far_array(top[-2]) && index != no_item) return put_far_item(s, /*result=*/top[-2], /*array=*/top[-2], index);
  top[-2].payload = {index, 0};  // for the instruction that stores something
  return 1;
}

// A package for an item of the variable that has this array. That is a variable of the running routine, one that it got
// by reference, or one of a group. Null when none has the array.
RefPackage* package_with(ObThis* s, const ScriptArray* array, uint32_t item) {
  const auto has_it = [array](const OBDATA* variable) {
    if (!variable || !variable->is_array() || variable->is_reference()) return false;
    return variable->array == array;
  };
  const Frame& frame = *s->engine.frame;
  for (uint16_t slot : frame.routine->frame.variable_slot) {
    const uint16_t mode = frame.routine->frame.initial[slot - 1].flags & mode_mask;  // `initial` begins with slot 1
    if (mode == mode_readonly) continue;  // such a parameter only looks at the array of another variable
    OBDATA& variable = frame.base[slot].node;
    if (has_it(&variable)) return build_item_ref(s, variable, item);
    if (!variable.is_reference() || !variable.is_array() || !variable.ref) continue;
    RefPackage& ref = *variable.ref;
    const bool leads_somewhere = ref.kind == RefPackage::a_node || ref.target.object;
    if (leads_somewhere && has_it(referred_place(s, ref))) return build_item_ref(s, ref, item);
  }
  for (GroupSlot& group : s->group_table) {
    for (LookupEntry& variable : group.shared) {
      if (has_it(&variable.node)) return build_item_ref(s, variable.node, item);
    }
  }
  return nullptr;
}

// For an item passed by reference. Its package names the variable, and each use looks the item up there.
int32_t item_package(ObThis* s, Slot* top, const uint16_t*) {
  Slot& array = top[-2];
  const uint32_t index = index_of(top[-1]);
  RefPackage* ref = nullptr;
  if (array.node.is_array() && index != no_item) ref = package_with(s, array.node.array, index);
  if (!ref) {
    if (!s->engine.pending_exception) rt_error(s, err_subscript);
    return 0;  // the script can't go on without the package, but can still catch the exception
  }
  drop_temporary(s, array);
  array.node = node_reference(ref, ref->flags, ref->type, ref->group);
  return 1;
}

// ---- Literals

// The group in which a type of items has its number; simple types have none.
uint16_t item_group(ObThis* s, uint16_t type) {
  if (type < first_class_type) return no_group;
  return class_kind(type) == ClassKind::system ? s->typedef_group_id : running_group(s)->id;
}

// Puts the values from `first` on into a new array, and the array in their place. After an error the remaining values
// are only released.
int32_t fill(ObThis* s, ScriptArray* array, Slot* first, uint32_t count, uint16_t type) {
  if (!array) return 0;
  int32_t go_on = 1;
  for (uint32_t i = 0; i < count; ++i) {
    OBDATA& value = first[i].node;
    const bool has_room = i < array->count;
    if (has_room && value.is_reference()) {
      // The list has the arguments of a call, and this argument is passed by reference.
      if (value.ref && value.mark == mark_owned) take_out_ref_package(*value.ref);
      *array->at(i) = take(first[i]);
    } else if (has_room && go_on) {
      go_on = ot_set_lvalue(s, *array->at(i), take(first[i]));
    } else {
      drop_temporary(s, first[i]);
    }
  }
  first->node = node_array(array, type, array->empty.group);
  return go_on;
}

// The operands of both kinds of literals: the type of the items, their flags (the items don't get the bit of
// style_constant), and how many there are.
int32_t unbounded_list(ObThis* s, Slot* top, const uint16_t* op) {
  const uint16_t flags = uint16_t(op[2] & ~(style_constant << style_shift));
  ScriptArray* array = ot_array_create_unbounded(s, class_handle(item_group(s, op[1]), op[1]), flags, op[3]);
  return fill(s, array, top - op[3], op[3], op[1]);
}

int32_t bounded_list(ObThis* s, Slot* top, const uint16_t* op) {
  const ArrayBound bound{.lower = 1, .upper = int32_t(operand32(op, 4))};
  const uint16_t flags = uint16_t(op[2] & ~(style_constant << style_shift));
  ScriptArray* array = ot_array_create_bounded(s, class_handle(item_group(s, op[1]), op[1]), flags, {&bound, 1});
  return fill(s, array, top - op[3], op[3], op[1]);
}

// ---- Shapes

// Makes an array of another shape or type of items. Without `bounds`, the new array is unbounded.
int32_t convert_array(ObThis* s, Slot& slot, uint16_t type, std::span<const ArrayBound> bounds) {
  const OBDATA source = take(slot);
  ScriptArray* array = array_converted_to(s, source, class_handle(item_group(s, type), type), bounds);
  slot.node = node_array(array, type, item_group(s, type));
  return array || s->engine.pending_exception;
}

int32_t to_unbounded(ObThis* s, Slot* top, const uint16_t* op) { return convert_array(s, top[-1], op[1], {}); }

// On the stack: the array, then for each dimension its upper and lower bound, those of the first dimension on top. An
// array with a single dimension from 1 on can have its upper bound in the instruction instead.
int32_t to_bounded(ObThis* s, Slot* top, const uint16_t* op) {
  std::vector<ArrayBound> bounds;
  for (const Slot* pair = top; bounds.size() < op[2]; pair -= 2)
    bounds.push_back({.lower = int32_t(pair[-1].node.u), .upper = int32_t(pair[-2].node.u)});
  if (bounds.empty()) bounds.push_back({.lower = 1, .upper = int32_t(operand32(op, 3))});
  return convert_array(s, top[-1 - 2 * int(op[2])], op[1], bounds);
}

// The upper and lower bound of a dimension, for to_bounded.
int32_t push_bounds(ObThis*, Slot* top, const uint16_t* op) {
  top[0].node = node_long(int32_t(operand32(op, 3)));
  top[1].node = node_long(int32_t(operand32(op, 1)));
  return 1;
}

// The lower or upper bound of a dimension; -1: there is no such dimension. op[1] says how many values are on the stack:
// the array, and perhaps the number of the dimension, which is else the first.
template <bool upper>
int32_t bound(ObThis* s, Slot* top, const uint16_t* op) {
  Slot& slot = top[-int(op[1])];
  // Of an array that stays in another session, only the upper bound is ever asked for (Decoder::needs_only_part).
  if (OB_OBJECT_REMOTE* far = far_array(slot)) {
    const auto field = uint32_t(slot.payload.head);  // where the object has the array
    slot.node = far->getUpperBound(field);
    return 1;
  }
  const OBDATA dimension = op[1] == 2 ? top[-1].node : node_integer(1);
  const bool null = dimension.is_null() || slot.node.is_null();
  const int number = int16_t(dimension.u);
  int32_t result = -1;
  if (slot.node.is_array()) {
    const ScriptArray* array = slot.node.array;
    ArrayBound bounds{.lower = 1, .upper = 0};  // of an array variable without an array
    bool exists = true;
    if (array && array->unbounded) {
      bounds.upper = int32_t(array->count);
      exists = number == 1;
    } else if (array) {
      exists = number >= 1 && number <= array->dimensions;
      if (exists) bounds = array->bounds()[number - 1];
    }
    if (exists) result = upper ? bounds.upper : bounds.lower;
  }
  drop_temporary(s, slot);
  slot.node = node_long(result);
  if (null) slot.node.flags |= flag_null;
  return 1;
}

}  // namespace

void add_array_handlers(Handler* by_opcode) {
#define OP KX_ADD_HANDLER
#define IN_ARRAY(...) __VA_ARGS__
#include "runtime/engine/opcodes.inc"
}

}  // namespace kx

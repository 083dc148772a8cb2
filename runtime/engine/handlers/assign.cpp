// Assignments, increments and compound assignments. assign_value and change_value store the result, for the
// interpreter's loop too.
#include <cfloat>
#include <cmath>

#include "runtime/engine/compute_numbers.h"
#include "runtime/engine/decode/known_type.h"
#include "runtime/engine/handlers/handlers.h"
#include "runtime/engine/slow.h"
#include "runtime/model/error.h"
#include "runtime/objmgr/objects/objects.h"
#include "runtime/values/values.h"

namespace kx {
namespace {

// What an opcode does to its target. opcode_info says that, too, but decimals are assigned so often that its call
// counts.
struct Action {
  TargetChange change = TargetChange::assign;
  uint16_t stored = unknown_type;
};
// By opcode. A row of opcodes.def without the word STORE makes an Action with the values above.
constexpr Action actions[] = {
#define OP(number, name, operands, takes, leaves, family, facts, how, ...) {how __VA_ARGS__},
#define STORE(change, type) TargetChange::change, type
#include "runtime/engine/opcodes.inc"
};

// Whether a number of that type can be stored in the target as it is.
bool takes_number(const OBDATA& target, uint16_t type) {
  if (target.is_array() || target.is_reference()) return false;
  return width_of(target.is_enumerated() ? known_enumerated : target.type) == width_of(type);
}

// Stores a number. The target keeps its type.
void set_word(OBDATA& target, const OBDATA& value) {
  target.u = value.u;
  target.flags = uint16_t((target.flags & ~flag_null) | (value.flags & flag_null));
}

// A value that belongs to a variable stays there; any other is given away.
OBDATA taken(Slot& value, bool of_variable) { return of_variable ? node_borrowed(value.node) : take(value); }

[[gnu::always_inline]] inline bool both_objects(const OBDATA& target, const OBDATA& value) {
  return target.is_object() && value.is_object() && value.object && !value.is_null();
}

// The variable behind a ref parameter can be an array of a class further down than the parameter's. The variable keeps
// its class, so the items that it gets are converted.
bool assign_array(ObThis* s, OBDATA& target, OBDATA value) {
  const OB_CLASS_HNDL item = class_handle(target.group, target.type);
  const bool of_objects = value.array && value.array->empty.is_object() && target.is_class();
  if (of_objects && !ot_is_same_type(s, DeclaredType(target.type, target.group), DeclaredType(value.array->empty))) {
    const std::vector<ArrayBound> bounds(value.array->bounds().begin(), value.array->bounds().end());
    const WatchedPlace place(s, target);  // which may end before the conversion is done
    value = node_array(array_converted_to(s, value, item, bounds), target.type, target.group);
    if (!value.array || !place.exists()) {
      ot_free_out_node(s, value);
      return !s->engine.halt_flag();
    }
  }
  ot_assign_lvalue_array(s, target, value);
  return true;
}

// ---- The result of an increment or compound assignment

template <class T>
T combine(TargetChange change, T current, T value) {
  switch (change) {
    case TargetChange::add: return current + value;
    case TargetChange::subtract: return current - value;
    case TargetChange::multiply: return current * value;
    case TargetChange::increment: return current + T(1);
    case TargetChange::decrement: return current - T(1);
    case TargetChange::assign: break;
  }
  return value;
}

// The lower bits of a result, as many as the type has.
uint64_t cut(uint64_t word, uint16_t type) {
  const int bits = width_of(type);
  return bits == 64 ? word : word & ((uint64_t(1) << bits) - 1);
}

// Whether a decimal can be computed with the value: with any number, or null.
bool takes_part(const OBDATA& n) { return n.is_null() || (is_numeric(n.type) && !n.is_array() && !n.is_reference()); }
Decimal as_decimal(const OBDATA& n) {
  if (n.type == type_decimal && !n.is_null()) return decimal_of(n);
  return ot_get_dec_value(n);
}

int32_t change_decimal(ObThis* s, OBDATA& target, const OBDATA& value, TargetChange change) {
  const Decimal current = decimal_of(target);
  const bool step = change == TargetChange::increment || change == TargetChange::decrement;
  const Decimal by = step ? dec_from_longlong(1) : as_decimal(value);
  Decimal result{};
  bool fits;
  if (change == TargetChange::subtract || change == TargetChange::decrement) fits = dec_sub(result, current, by);
  else if (change == TargetChange::multiply) fits = dec_mul(result, current, by);
  else fits = dec_add(result, current, by);
  if (!fits) return rt_error(s, err_overflow);
  ot_assign_lvalue_dec(s, target, result);
  return 1;
}

// For reals and doubles.
int32_t change_real(ObThis* s, OBDATA& target, const OBDATA& value, const Action& action) {
  const bool real = action.stored == type_real;
  const double current = real ? double(target.real()) : target.d;
  const double by = real ? double(value.real()) : value.d;
  const double result = combine(action.change, current, by);
  // A step of 1 never makes a number too large: so near to the largest number, it is lost in rounding.
  const bool step = action.change == TargetChange::increment || action.change == TargetChange::decrement;
  const bool too_large = std::fabs(result) > (real ? FLT_MAX : DBL_MAX);
  if (too_large && !step) return rt_error(s, err_overflow);
  target.u = real ? std::bit_cast<uint32_t>(float(result)) : std::bit_cast<uint64_t>(result);
  return 1;
}

// ---- Targets on the stack: the place of a variable, an item of an array, or a package

// `form` is the instruction's first operand.
void release_target(ObThis* s, Slot& target, uint16_t form) {
  constexpr uint16_t lent_package = 1;  // which stays with whoever made it
  if (target.node.is_reference() && form == lent_package) target.node = OBDATA{};
  else if (target.node.mark == mark_owned) drop_temporary(s, target);
}

// An object that didn't fit its target may have no other holder, and then ends.
void end_if_refused(ObThis* s, Slot& value) {
  if (s->engine.pending_exception) drop_temporary_with_object(s, value);
}

// The end of storing something where no place was found. An array that isn't there takes nothing. But a package that
// leads nowhere is an error, after which the run goes on only if there is an exception to be caught.
int32_t without_place(ObThis* s, const Slot& target) { return !target.node.is_reference() || can_be_caught(s); }

// A package for a field of a live control has a `notify`, which tells the control of the new value, unless that is a
// whole array.
int32_t assign(ObThis* s, Slot* top, const uint16_t* op) {
  Slot& target = top[-2];
  Slot& value = top[-1];
  RefPackage* package = target.node.is_reference() ? target.node.ref : nullptr;
  int32_t go_on = 1;
  if (package && package->notify && op[0] != SM_ASSIGN_ARRAY) {
    // An object isn't taken out of its slot, since end_if_refused looks for it there.
    go_on = ot_assign_ref_any(s, package, value.node.is_object() ? value.node : take(value));
    end_if_refused(s, value);
  } else if (OBDATA* place = target_place(s, target)) {
    go_on = assign_value(s, *place, value, op[0], /*of_variable=*/false);
  } else {
    go_on = without_place(s, target);
  }
  drop_temporary(s, value);
  release_target(s, target, op[1]);
  return go_on;
}

// Increments and compound assignments. If a live control is to be told, a copy of the value is changed, and then
// assigned.
int32_t change(ObThis* s, Slot* top, const uint16_t* op) {
  const bool has_value = opcode_info(op[0])->takes.size() == 2;  // the opcode takes a target and a value from the stack
  Slot& target = has_value ? top[-2] : top[-1];
  Slot nothing;
  Slot& value = has_value ? top[-1] : nothing;
  RefPackage* package = target.node.is_reference() ? target.node.ref : nullptr;
  int32_t go_on = 1;
  if (OBDATA* place = target_place(s, target)) {
    if (package && package->notify) {
      Slot copy;
      copy.set(node_borrowed(*place));
      go_on = change_value(s, copy.node, value, op[0]);
      if (go_on) go_on = ot_assign_ref_any(s, package, copy.node) != 0;
    } else {
      go_on = change_value(s, *place, value, op[0]);
    }
  } else {
    go_on = without_place(s, target);
  }
  if (has_value) drop_temporary(s, value);
  release_target(s, target, op[1]);
  return go_on;
}

}  // namespace

OBDATA* target_place(ObThis* s, const Slot& target) {
  const OBDATA& node = target.node;
  if (node.is_reference()) return node.ref ? referred_place(s, *node.ref) : nullptr;
  if (node.mark == mark_place) return node.place;
  if (!node.is_array() || !node.array) return nullptr;
  const uint64_t item = target.payload.head;
  const bool exists = item < INT32_MAX;  // after an error, the number stands for no item
  return exists ? ot_array_index(s, *node.array, uint32_t(item)) : nullptr;
}

// Structures are copied, into the one that the target has if that can take it. `checked`: the source may be of another
// class than the target's.
static bool assign_structure(ObThis* s, OBDATA& target, OB_OBJECT_BASE& source, bool checked) {
  if (fill_structure_from(s, target.object, source)) {
    target.flags &= uint16_t(~flag_null);
    return true;
  }
  if (checked && !ot_check_obinst_assign(s, &source, class_handle(target.group, target.type)))
    return !s->engine.halt_flag();
  OB_OBJECT_BASE* copy = source.copy();
  if (!copy) return s->engine.pending_exception;
  copy->stacked = true;  // when the copy ends, the value stack is searched for slots that still refer to it
  ot_assign_lvalue_obinst(s, target, copy);
  return true;
}

// Whatever assign_value has no quick way for. Code from damaged libraries may bring any value to any target, so each
// case looks at both.
[[gnu::noinline]] static bool assign_any_value(ObThis* s, OBDATA& target, Slot& value, uint16_t opcode,
                                               bool of_variable) {
  const OBDATA& v = value.node;
  if (opcode & assign_copy) {  // a mark of the decoder's, for structures that have to be copied
    opcode &= uint16_t(~assign_copy);
    if (both_objects(target, v) && ob_is_rtinst_autoinstantiate(*v.object))
      return assign_structure(s, target, *v.object, /*checked=*/opcode == SM_ASSIGN_ANCESTOR);
  }
  if (opcode == SM_ASSIGN_OBINST && both_objects(target, v)) {
    ot_assign_lvalue_obinst(s, target, v.object);
    return true;
  }
  if (opcode == SM_ASSIGN_ANY && target.flags & flag_any) {  // declared as any, whatever type it has now
    ot_assign_lvalue_any(s, target, taken(value, of_variable));
    return true;
  }
  const Action& action = actions[opcode];
  if (width_of(action.stored)) {  // the opcode stores a number
    if (target.type == type_any && !target.is_array()) {
      ot_assign_lvalue_any(s, target, taken(value, of_variable));
      return true;
    }
    if (!takes_number(target, action.stored)) return rt_error(s, err_damaged_code);
    set_word(target, v);
    return true;
  }
  const bool fits = v.is_null() || (v.type == target.type && v.is_array() == target.is_array());
  switch (opcode) {
    case SM_ASSIGN_DEC:
      if (!is_single(target, type_decimal) || !takes_part(v)) break;
      ot_assign_lvalue_dec(s, target, as_decimal(v), v.is_null());
      return true;
    case SM_ASSIGN_STRING:
    case SM_ASSIGN_TIME:  // a date, time or datetime, which lies in a block of memory as a text does
      if (!held_by_pointer(target.type) || target.type == type_blob) break;
      if (target.is_array() || !fits) break;
      assign_as_string(s, target, taken(value, of_variable));
      return true;
    case SM_ASSIGN_BLOB:
      if (target.type != type_blob || target.is_array() || !fits) break;
      ot_assign_lvalue_blob(s, target, taken(value, of_variable));
      return true;
    case SM_ASSIGN_ARRAY:
      if (!target.is_array() || !(v.is_array() || v.is_null())) break;
      if (!v.is_array()) {
        ot_assign_lvalue_array(s, target, node_array(nullptr, target.type));
        return true;
      }
      return assign_array(s, target, taken(value, of_variable));
    case SM_ASSIGN_ANY:
      if (!(target.flags & flag_any) && !is_single(target, type_any))
        return ot_set_lvalue(s, target, taken(value, of_variable));
      ot_assign_lvalue_any(s, target, taken(value, of_variable));
      return true;
    case SM_ASSIGN_OBINST:
    case SM_ASSIGN_ANCESTOR: {
      if (!target.is_object() || !(v.is_object() || v.is_null())) break;
      OB_OBJECT_BASE* object = v.is_null() ? nullptr : v.object;
      if (!object && !v.is_null()) return ot_set_lvalue(s, target, v);  // without an object, but not null
      if (opcode == SM_ASSIGN_ANCESTOR) {
        const bool go_on = ot_assign_obinst_checked(s, target, object);
        if (!of_variable) end_if_refused(s, value);
        return go_on;
      }
      ot_assign_lvalue_obinst(s, target, object);
      return true;
    }
    default: break;
  }
  return rt_error(s, err_damaged_code);
}

// Texts are shared: whoever changes one makes a copy first.
static bool assign_text(ObThis* s, OBDATA& target, Slot& value, bool of_variable) {
  char16_t* text = value.node.text;
  if (value.node.mark == mark_owned && !of_variable) value.node = OBDATA{};
  else if (text) text = static_cast<char16_t*>(s->lvalue_subpool->share(text));
  char16_t* const old = owns_payload(target) ? target.text : nullptr;
  target.text = text;
  target.flags = uint16_t((target.flags & ~(flag_null | style_mask)) | style_heap << style_shift);
  target.mark = mark_owned;
  pool_free(old);  // last, since the new text can be the same block
  return true;
}

// The date goes where the old one was, which needs no memory.
static bool assign_date(OBDATA& target, Slot& value, bool of_variable) {
  const DateTime* date = value.node.date;
  *target.date = *date;
  if (value.node.mark == mark_owned && !of_variable) pool_free(take(value).date);
  return true;
}

// A null operand makes the target null, while an increment or decrement leaves a null as it is.
[[gnu::noinline]] static bool change_by_type(ObThis* s, OBDATA& target, Slot& value, uint16_t opcode) {
  const Action& action = actions[opcode];
  if (action.stored == type_any)
    return action.change == TargetChange::increment ? ot_incr_any(s, target) : ot_decr_any(s, target);
  const bool step = action.change == TargetChange::increment || action.change == TargetChange::decrement;
  const bool null = target.is_null() || (!step && value.node.is_null());
  if (action.stored == type_decimal) {
    if (!is_single(target, type_decimal) || !(step || takes_part(value.node))) return rt_error(s, err_damaged_code);
    if (null && !step) ot_assign_lvalue_dec(s, target, {}, /*null=*/true);
    if (null) return true;
    return change_decimal(s, target, value.node, action.change);
  }
  if (!takes_number(target, action.stored)) return rt_error(s, err_damaged_code);
  if (null && !step) target.flags |= flag_null;
  const bool real = action.stored == type_real || action.stored == type_double;
  if (real) {
    if (null) return true;
    return change_real(s, target, value.node, action);
  }
  target.u = cut(combine<uint64_t>(action.change, target.u, value.node.u), action.stored);
  return true;
}

// Most of what isn't a number is a text or a date, and then nothing can fail.
bool assign_value(ObThis* s, OBDATA& target, Slot& value, uint16_t opcode, bool of_variable) {
  // Compound assignments to decimals come here like plain ones.
  if (is_decimal_change(opcode)) return change_value(s, target, value, opcode);
  const OBDATA& v = value.node;
  if (opcode == SM_ASSIGN_DEC && set_decimal(target, v, opcode)) return true;
  if (opcode == SM_ASSIGN_STRING && is_plain_text(v) && is_single(target, type_string))
    return assign_text(s, target, value, of_variable);
  const bool dates = opcode == SM_ASSIGN_TIME && v.type >= type_date && v.type <= type_datetime;
  if (dates && is_plain(v, v.type) && is_plain(target, v.type)) {
    const bool both_there = v.date && target.date;
    if (both_there && target.mark == mark_owned) return assign_date(target, value, of_variable);
  }
  return assign_any_value(s, target, value, opcode, of_variable);
}

bool change_value(ObThis* s, OBDATA& target, Slot& value, uint16_t opcode) {
  if (is_decimal_change(opcode) && set_decimal(target, value.node, opcode)) return true;
  return change_by_type(s, target, value, opcode);
}

void add_assign_handlers(Handler* by_opcode) {
#define OP KX_ADD_HANDLER
#define STORE(how, type) TargetChange::how == TargetChange::assign ? assign : change
#include "runtime/engine/opcodes.inc"
}

}  // namespace kx

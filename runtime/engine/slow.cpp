#include "runtime/engine/slow.h"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <optional>

#include "runtime/classes/classes.h"
#include "runtime/distrib/distrib.h"
#include "runtime/engine/compute_numbers.h"
#include "runtime/engine/engine.h"
#include "runtime/engine/handlers/handlers.h"
#include "runtime/engine/links.h"
#include "runtime/engine/opcodes.h"
#include "runtime/engine/rebind.h"
#include "runtime/model/error.h"
#include "runtime/model/hooks.h"
#include "runtime/objmgr/objects/objects.h"
#include "runtime/values/values.h"

namespace kx {
namespace {

// The instruction of the p-code that an instruction of the loop comes from.
uint16_t opcode_at(ObThis* s, const Ins* ip) {
  const DecodedRoutine& routine = *s->engine.frame->routine;
  return routine.words[routine.code_of(ip).where(ip).pc];
}

// Whether the opcode is a compound assignment to a number, such as `+=`.
bool is_compound(uint16_t op) { return opcode_info(op)->change >= TargetChange::add; }

// A null value of the type of `like` or, if that is an array, of the type of its items. It is what a script reads where
// there is nothing.
OBDATA nothing_of(OBDATA like) {
  like.u = 0;
  like.flags = uint16_t((like.flags & ~flag_array) | flag_null);
  like.mark = mark_owned;
  return like;
}

// The field itself; null when its object lives elsewhere and has to be told of a new value.
OBDATA* own_field(OB_OBJECT_BASE* object, uint32_t field) {
  if (object->isNonLocal()) return nullptr;
  return object->getFieldRef(field);
}

// To be called when an access to a field has failed: raises an error, unless an object in another session has raised
// its own.
bool field_failed(ObThis* s) {
  if (s->engine.pending_exception) return true;
  return rt_error(s, err_property);
}

}  // namespace

// ---- Slots

void move_any_slow(Slot& to, const Slot& from) {
  copy_node(to.node, from.node);
  if (from.node.is_reference() || from.node.is_array()) {
    to.node.mark = mark_borrowed;
  } else if (from.node.type == type_decimal) {
    to.set(from.node);
  }
}

void move_out(Slot& to, Slot& from) {
  const bool lies_in_slot = from.node.type == type_decimal && from.node.dec == &from.payload;
  copy_node(to.node, from.node);
  to.payload = from.payload;
  if (lies_in_slot) to.node.dec = &to.payload;
  from.node = OBDATA{};
}

bool force_type(ObThis* s, Slot& slot, uint16_t type) {
  const bool null = slot.node.is_null();
  const bool fits = convert_value(s, slot, type);
  if (!fits) {
    drop_temporary(s, slot);
    slot.node = node_null(type);
  }
  slot.node.flags &= uint16_t(~flag_any);  // if the value came from a place of type any, it has this type alone now
  return fits || null;
}

// Constants lie in the memory of their group, not in that of the session. The header in front of a payload tells whose
// memory it is.
static bool is_constant(const ObThis* s, const void* payload) {
  return (static_cast<const PoolHeader*>(payload) - 1)->run->owner != s->lvalue_subpool;
}

// Texts are shared, and so are arrays: whoever stores an array copies it. Constants need no further owner, since they
// stay with their group. Decimals need none either, since they lie in the slot itself.
void keep_value(ObThis* s, OBDATA& n, bool objects) {
  if (n.is_object() && n.mark != mark_place) {
    if (!objects) return;
    ++n.object->holder_count;
    n.mark = mark_held;
  } else if (n.is_reference() || n.mark != mark_borrowed) {
    return;
  } else if (n.is_array()) {
    ++n.array->further_owners;
    n.mark = mark_owned;
    n.flags &= uint16_t(~mode_mask);
  } else if (n.type != type_decimal && !is_constant(s, n.p)) {
    n = own_value(s, n);
  }
}

// An object that has lost its last holder here may still lie in a temporary. So the temporaries are searched before the
// object ends.
void release_value(OBDATA& n) {
  n.mark = mark_borrowed;
  if (n.object && !--n.object->holder_count) n.object->stacked = true;
}

bool free_texts(const FrameLayout& layout, Slot* base) {
  for (uint16_t slot : layout.release) {
    OBDATA& value = base[slot].node;
    if (owns_payload(value)) ot_free_val_ptr(value);
  }
  return true;
}

static bool holds_structure(const OBDATA& n) { return n.is_object() && n.object && n.object->type->structure; }

// The value's mark tells whether it belongs to a variable of the caller: an array of a variable comes as borrowed, a
// structure as owned.
bool own_argument(ObThis* s, OBDATA& n, bool callers_stay_lent) {
  if (n.is_reference()) return true;
  if (n.is_array()) {
    const bool is_own = n.mark == mark_owned && !is_view(n);
    if (!callers_stay_lent || is_own) n = own_value(s, n);  // copies an array unless nobody else has it
    return true;
  }
  const bool is_lent = holds_structure(n) && n.object->holder_count;
  if (!is_lent) return true;
  if (callers_stay_lent && n.mark == mark_owned) return true;
  n.object = n.object->copy();
  if (n.object) n.object->stacked = true;
  return n.object || s->engine.pending_exception;
}

// ---- Numbers

// For a plain operator, only the very largest number is an overflow. For a compound assignment, everything beyond that
// number is one, and the variable keeps what it has. A sum of reals never overflows.
bool store_large(ObThis* s, const Ins* ip, Slot* base, const OBDATA& result, double exact) {
  const uint16_t op = opcode_at(s, ip);
  const double largest = result.type == type_real ? FLT_MAX : DBL_MAX;
  if (op == SM_DIV_FLOAT) exact = result.real();  // a quotient of reals is judged as it was rounded
  const bool compound = is_compound(op);
  const bool may_fail = !result.is_null() && op != SM_ADD_FLOAT && op != SM_SUB_FLOAT;
  const bool fits = !may_fail || (compound ? std::fabs(exact) <= largest : exact != largest);
  if (fits || !compound) slot_at(base, ip->a).node = result;
  return fits || rt_error(s, err_overflow);
}

// If an operand is null, so is the result, without an error: the 0 may only be what lies in the word of a null divisor.
bool divide_by_zero(ObThis* s, const Ins* ip, Slot* base) {
  const OBDATA x = slot_at(base, ip->b).node;
  const OBDATA y = slot_at(base, ip->c).node;
  const bool null = x.is_null() || y.is_null();
  OBDATA result = y.type == type_real ? node_real(y.real()) : node_double(0);
  if (null) result.flags |= flag_null;
  slot_at(base, ip->a).node = result;
  if (null) return true;
  return rt_error(s, err_divide_by_zero);
}

// ---- Places

void put_place(Slot& slot, OBDATA& variable) {
  const uint64_t address = reinterpret_cast<uintptr_t>(&variable);
  slot.node = make_node(address, variable.flags, variable.type, variable.group, mark_place);
  slot.payload.head = 0;
}

// The slot's payload gets what a package for the field needs: the object and the field's number.
void put_field_place(Slot& slot, OB_OBJECT_LOCAL& object, uint32_t field) {
  put_place(slot, object.fields()[field]);
  slot.payload.head = reinterpret_cast<uintptr_t>(&object);
  slot.payload.tail = field;
}

// Puts the field or item that was read into the result's slot, as the type for which the instruction asks (0: any
// type).
static bool put_read(ObThis* s, const Ins* ip, Slot* base, const OBDATA& value) {
  Slot& result = slot_at(base, ip->a);
  const uint16_t wanted_type = ip->c1;
  result.set(node_borrowed(value));
  if (!wanted_type || force_type(s, result, wanted_type)) return true;
  return rt_error(s, err_damaged_code);
}

OB_OBJECT_REMOTE* far_array(const Slot& slot) {
  const bool has_object = slot.node.is_object() && slot.node.mark != mark_place;
  if (!has_object) return nullptr;
  return proxy_of_items(slot.node.object, uint32_t(slot.payload.head));
}

OBDATA* far_item(const Slot& array, uint32_t index, bool to_change) {
  return far_array(array)->getItemRef(uint32_t(array.payload.head), index, to_change);
}

bool put_far_item(ObThis* s, Slot& result, const Slot& array, uint32_t index) {
  OBDATA* const item = far_item(array, index, /*to_change=*/true);
  if (item) put_place(result, *item);
  else result.node = OBDATA{};
  return item || s->engine.pending_exception;
}

static bool put_far_array(Slot& slot, OB_OBJECT_BASE* object, uint32_t field) {
  const OB_RUNTIME_CLASS& type = *object->getClassInfo();
  // The node has the object's class, since calls that come before the item is read only hold a value if they see that
  // it is an object.
  slot.node = node_borrowed(node_object(object, type.id, type.group->id));
  slot.payload.head = field;
  object->stacked = true;
  return true;
}

bool get_field(ObThis* s, const Ins* ip, Slot* base) {
  OB_OBJECT_BASE* object = slot_at(base, ip->b).node.object;
  if (!object) {
    put_read(s, ip, base, node_null(type_any));
    return rt_error(s, err_null_object);
  }
  const uint32_t index = field_of(s, ip, object);
  const bool wants_item = s->engine.frame->routine->code_of(ip).where(ip).wants_item;
  if (wants_item && proxy_of_items(object, index)) return put_far_array(slot_at(base, ip->a), object, index);
  OBDATA value;
  if (object->getField(index, value) >= 0) return put_read(s, ip, base, value);
  put_read(s, ip, base, node_null(type_any));
  return field_failed(s);
}

// Replaces a value that isn't an object by a null one, and raises an error. `go_on`: whether the run goes on after the
// value was read.
static bool expect_object(ObThis* s, OBDATA& value, bool go_on) {
  if (value.is_object()) return go_on;
  value = node_null(no_class);
  if (s->engine.pending_exception) return true;
  return rt_error(s, err_null_object);
}

bool get_field_object(ObThis* s, const Ins* ip, Slot* base) {
  const bool go_on = get_field(s, ip, base);
  return expect_object(s, slot_at(base, ip->a).node, go_on);
}

bool get_argument_object(ObThis* s, const Ins* ip, Slot* base) {
  Slot& result = slot_at(base, ip->a);
  const uint16_t* op = s->engine.frame->routine->words + ip->c;
  const bool go_on = handlers[op[0]](s, &result, op);  // pushes the value to that slot
  return expect_object(s, result.node, go_on);
}

// Does LAST_READ and the read after it. The object ends here, so what was read of it is kept first.
const Ins* read_last(ObThis* s, const Ins* ip) {
  EngineState& e = s->engine;
  Slot* const base = e.frame->base;
  const Ins* const read = ip + 1;
  Slot& whole = slot_at(base, ip->b);
  OB_OBJECT_BASE* const object = whole.node.object;
  const bool as_object = read->label == ins_labels[ins_GET_FIELD_OBJECT];
  const bool go_on = as_object ? get_field_object(s, read, base) : get_field(s, read, base);
  OBDATA& part = slot_at(base, read->a).node;
  if (part.is_object() && part.object) part.object->stacked = true;
  else if (part.u && ot_type_loc(part)) keep_value(s, part, false);
  if (read->a != ip->b) whole.node = {};  // otherwise the part lies there now
  // Scripts may run while the object ends, and whoever searches the stack then has to find the part.
  e.expr_stack_top = std::max(stack_top(e), &slot_at(base, read->a) + 1);
  release_object(s, object);
  const bool wants_number = e.frame->routine->code_of(ip).where(ip).wants_number;
  if (!wants_number || !owns_something(part)) return look_up(s, read + 1, /*failed=*/!go_on);
  // The code takes the part for a number, and would never release what it owns.
  drop_temporary(s, slot_at(base, read->a));
  const bool failed = !rt_error(s, err_damaged_code);
  return look_up(s, read + 1, failed);
}

// Stores a number in a place, which may have another type of the same size: boolean and character variables take
// integers.
static bool store_plain_number(ObThis* s, OBDATA& target, const OBDATA& value) {
  if (target.type == type_any && !target.is_array()) {
    ot_assign_lvalue_any(s, target, node_borrowed(value));
    return true;
  }
  if (ot_type_loc(target) || target.is_reference() || target.is_object()) return rt_error(s, err_damaged_code);
  target.u = value.u;
  target.flags = uint16_t((target.flags & ~flag_null) | (value.flags & flag_null));
  return true;
}

static bool store_field(ObThis* s, OB_OBJECT_BASE* object, const Ins* ip, const OBDATA& value) {
  if (!object) return rt_error(s, err_null_object);
  const uint32_t index = field_of(s, ip, object);
  if (OBDATA* field = own_field(object, index)) return store_plain_number(s, *field, value);
  if (object->setField(index, value) >= 0) return true;
  return field_failed(s);
}

bool set_field(ObThis* s, const Ins* ip, Slot* base) {
  return store_field(s, slot_at(base, ip->b).node.object, ip, slot_at(base, ip->a).node);
}

// The loop itself adds to plain numbers of objects of this session. This function does so for all other fields.
bool add_to_field(ObThis* s, const Ins* ip, Slot* base) {
  OB_OBJECT_BASE* object = slot_at(base, ip->b).node.object;
  const auto is = [ip](InsCode code) { return ip->label == ins_labels[code]; };
  const bool names_number = is(ins_STEP_FIELD_INT) || is(ins_STEP_FIELD_LONG);  // instead of the slot that has it
  OBDATA value = names_number ? node_long(int16_t(ip->a)) : slot_at(base, ip->a).node;
  if (is(ins_SUB_FIELD_INT) || is(ins_SUB_FIELD_LONG)) value.u = 0 - value.u;
  if (is(ins_SUB_FIELD_DOUBLE)) value.d = -value.d;
  if (!object) return rt_error(s, err_null_object);
  OBDATA now;
  if (object->getField(field_of(s, ip, object), now) < 0) return field_failed(s);
  const bool null = now.is_null() || value.is_null();
  OBDATA sum;
  if (ip->c1 == type_double) sum = node_double(now.d + value.d);
  else if (ip->c1 == type_integer) sum = node_integer(int16_t(now.u + value.u));
  else sum = node_long(int32_t(now.u + value.u));
  if (null) sum.flags |= flag_null;
  if (!null && ip->c1 == type_double && std::fabs(sum.d) > DBL_MAX) return rt_error(s, err_overflow);
  return store_field(s, object, ip, sum);
}

// Takes the value that an object of another session gets. The code leaves it to whoever stores a decimal to make one of
// another number; it then lies in `room`.
static OBDATA take_for_far(Slot& value, uint16_t opcode, bool of_variable, Slot& room) {
  const bool makes_decimal = opcode == SM_ASSIGN_DEC && !is_single(value.node, type_decimal);
  if (!makes_decimal) return of_variable ? node_borrowed(value.node) : take(value);
  to_decimal(value.node, value.node, 0, room);
  return room.node;
}

bool assign_field(ObThis* s, const Ins* ip, Slot* base) {
  OB_OBJECT_BASE* object = slot_at(base, ip->b).node.object;
  Slot& value = slot_at(base, ip->a);
  const uint16_t opcode = ip->c1 & assign_opcode;
  const bool notify = ip->c1 & assign_notify;
  const bool of_variable = ip->c1 & assign_of_variable;
  if (!object) return rt_error(s, err_null_object);
  const uint32_t index = field_of(s, ip, object);
  if (OBDATA* field = own_field(object, index)) {
    if (!assign_value(s, *field, value, opcode, of_variable)) return false;
  } else if (is_decimal_change(opcode)) {  // done to a copy of the value, which is then sent back
    Slot now;
    OBDATA current;
    if (object->getField(index, current) < 0) return field_failed(s);
    now.set(node_borrowed(current));
    if (!change_value(s, now.node, value, opcode)) return false;
    if (object->setField(index, now.node) < 0) return field_failed(s);
  } else {
    Slot room;
    if (object->setField(index, take_for_far(value, opcode, of_variable, room)) < 0) return field_failed(s);
  }
  if (!notify || !hooks.field_update) return true;
  return hooks.field_update(s, object, index, /*item=*/0) >= 0;
}

bool field_reference(ObThis* s, const Ins* ip, Slot* base) {
  OB_OBJECT_BASE* object = slot_at(base, ip->b).node.object;
  slot_at(base, ip->a).node = OBDATA{};
  if (!object) return rt_error(s, err_null_object);
  const uint32_t index = field_of(s, ip, object);
  if (s->engine.pending_exception) return true;
  const bool exists = object->isNonLocal() || index < object->getNumFields();
  if (!exists) return field_failed(s);
  RefPackage* ref = ot_build_field_refpak(s, object, index, /*notify=*/ip->c1, /*in_slot=*/true);
  slot_at(base, ip->a).node = node_reference(ref, ref->flags, ref->type, ref->group);
  return true;
}

bool item_reference(ObThis* s, const Ins* ip, Slot* base) {
  OBDATA& owner = slot_at(base, ip->b).node;
  const OBDATA subscript = slot_at(base, ip->c1).node;
  OB_OBJECT_BASE* const object = owner.is_object() ? owner.object : nullptr;

  // Most are items of an array that is a field of an object of this session.
  if (object && ip->c0 < object->type->fields) [[likely]] {
    const OBDATA& array = static_cast<OB_OBJECT_LOCAL*>(object)->fields()[ip->c0];
    const uint32_t item = uint32_t(subscript.u) - 1;
    const bool exists = array.is_array() && array.array && item < array.array->count;
    if (exists && !subscript.is_null()) {
      RefPackage* ref = ot_build_field_item_refpak(s, object, ip->c0, item, /*in_slot=*/true);
      slot_at(base, ip->a).node = node_reference(ref, ref->flags, ref->type, ref->group);
      return true;
    }
  }

  // The p-code has the upper bound, if the array is declared with one, and tells whether it is a field.
  const DecodedRoutine& routine = *s->engine.frame->routine;
  const uint16_t* op = routine.words + routine.code_of(ip).where(ip).pc;
  const int32_t last = op[0] == SM_CALC_SIMPLE_ARRAY_BOUND ? int32_t(op[1] | uint32_t(op[2]) << 16) : INT32_MAX;
  const bool of_field = op[1 + opcode_info(op[0])->operands] == SM_DOT_FLD_UPDATE_INDEX_RP;
  const int32_t number = int32_t(subscript.u);
  if (subscript.is_null() || number < 1 || number > last) {
    slot_at(base, ip->a).node = OBDATA{};
    return rt_error(s, subscript.is_null() ? err_null_subscript : err_array_boundary);
  }
  const uint32_t item = uint32_t(number) - 1;
  RefPackage* ref = nullptr;
  if (of_field && object) {
    const uint32_t field = field_of(s, ip, object);
    const bool exists = !s->engine.pending_exception && (object->isNonLocal() || field < object->getNumFields());
    if (exists) ref = ot_build_field_item_refpak(s, object, field, item, /*in_slot=*/true);
  } else if (!of_field && owner.is_reference()) {
    if (owner.ref) ref = build_item_ref(s, *owner.ref, item);
  } else if (!of_field && owner.is_array() && owner.array) {
    ref = build_item_ref(s, owner, item);
  }
  slot_at(base, ip->a).node = ref ? node_reference(ref, ref->flags, ref->type, ref->group) : OBDATA{};
  if (ref || s->engine.pending_exception) return true;
  return rt_error(s, of_field ? err_null_object : err_subscript);
}

void free_reference(ObThis* s, Slot& slot) {
  const OBDATA node = std::exchange(slot.node, {});
  if (node.is_reference() && node.mark == mark_owned) free_ref_package(s, node.ref);
}

static OBDATA* linked_variable(ObThis* s, uint32_t link) { return static_cast<OBDATA*>(follow_link(s, link)); }

bool get_variable(ObThis* s, const Ins* ip, Slot* base) {
  const OBDATA* variable = linked_variable(s, uint32_t(ip->c));
  slot_at(base, ip->a).node = variable ? node_borrowed(*variable) : node_null(type_any);
  return variable || s->engine.pending_exception;
}

bool set_variable(ObThis* s, const Ins* ip, Slot* base) {
  OBDATA* variable = linked_variable(s, uint32_t(ip->c));
  if (!variable) return s->engine.pending_exception;
  return store_plain_number(s, *variable, slot_at(base, ip->a).node);
}

bool link_place(ObThis* s, const Ins* ip, Slot* base) {
  OBDATA* variable = linked_variable(s, uint32_t(ip->c));
  if (variable) put_place(slot_at(base, ip->a), *variable);
  else slot_at(base, ip->a).node = OBDATA{};
  return variable || s->engine.pending_exception;
}

// ---- Array items

// The index from 0 that a subscript means; nothing when the subscript is null or below 1. More can't be checked for an
// array of another session, since only that session knows how many items there are.
static std::optional<uint32_t> index_of(const OBDATA& subscript) {
  const int32_t number = int32_t(subscript.u);
  if (subscript.is_null() || number < 1) return {};
  return uint32_t(number) - 1;
}

// The place that a subscript means, if the array has that item or can grow to have it.
static std::optional<uint32_t> index_in(const ScriptArray& array, const OBDATA& subscript, bool grows) {
  const std::optional<uint32_t> index = index_of(subscript);
  if (!index) return {};
  const bool exists = *index < array.count || (grows && array.unbounded);
  return exists ? index : std::nullopt;
}

static bool no_such_item(ObThis* s, const OBDATA& subscript) {
  return rt_error(s, subscript.is_null() ? err_null_subscript : err_array_boundary);
}

// Whether a missing item is to be made, since the code goes on to store something in the item or in a part of it.
static bool makes_item(ObThis* s, const Ins* ip) {
  const DecodedRoutine& routine = *s->engine.frame->routine;
  const uint16_t* subscript = routine.words + routine.code_of(ip).where(ip).pc;
  const OpcodeInfo* const user = opcode_info(subscript[1 + opcode_info(subscript[0])->operands]);  // it uses the item
  return user && user->is(OpFact::grows_array);
}

// Lets an array grow to have an item, and reads that item. Constructors of new items may end the array in its variable,
// so the array has one more owner until ob_array_free.
static bool make_item(ObThis* s, const Ins* ip, Slot* base, ScriptArray& array, uint32_t index) {
  ++array.further_owners;
  const OBDATA* item = ot_array_index(s, array, index);
  const KeptValue kept(s, item ? *item : nothing_of(node_array(&array, array.item_type(), array.empty.group)));
  ob_array_free(s, &array);
  const bool fits = put_read(s, ip, base, kept.value);
  return fits && (item || s->engine.pending_exception);
}

static bool get_far_item(ObThis* s, const Ins* ip, Slot* base, const OBDATA& subscript, bool grows) {
  const OBDATA* item = nullptr;
  const std::optional<uint32_t> index = index_of(subscript);
  if (index) item = far_item(slot_at(base, ip->b), *index, /*to_change=*/grows);
  else no_such_item(s, subscript);
  const bool fits = put_read(s, ip, base, item ? *item : node_null(type_any));
  return fits && (item || s->engine.pending_exception);
}

// The array may be missing, in another session, or too short; an unbounded one grows where something is stored in it.
bool get_item(ObThis* s, const Ins* ip, Slot* base) {
  const OBDATA array = slot_at(base, ip->b).node;
  const OBDATA subscript = slot_at(base, ip->c0).node;
  const bool grows = makes_item(s, ip);
  if (far_array(slot_at(base, ip->b))) return get_far_item(s, ip, base, subscript, grows);
  if (!array.is_array() || !array.array) return put_read(s, ip, base, nothing_of(array));
  const std::optional<uint32_t> index = index_in(*array.array, subscript, grows);
  if (!index) {
    const bool go_on = no_such_item(s, subscript);
    return put_read(s, ip, base, nothing_of(array)) && go_on;
  }
  if (*index >= array.array->count) return make_item(s, ip, base, *array.array, *index);
  return put_read(s, ip, base, *array.array->at(*index));
}

bool get_object(ObThis* s, const Ins* ip, Slot* base) {
  const bool go_on = get_item(s, ip, base);
  OBDATA& item = slot_at(base, ip->a).node;
  if (item.is_object()) return go_on;
  item = node_null(no_class);
  if (s->engine.pending_exception) return true;
  return rt_error(s, err_damaged_code);
}

// Takes the value over.
static bool store_far_item(ObThis* s, const Ins* ip, Slot* base, OBDATA value) {
  const Slot& array = slot_at(base, ip->b);
  const OBDATA& subscript = slot_at(base, ip->c0).node;
  const std::optional<uint32_t> index = index_of(subscript);
  if (!index) {
    if (owns_something(value)) ot_free_out_node(s, value);
    return no_such_item(s, subscript);
  }
  const int32_t status = far_array(array)->setItem(uint32_t(array.payload.head), *index, value);
  return status >= 0 || s->engine.pending_exception;
}

bool set_item(ObThis* s, const Ins* ip, Slot* base) {
  if (far_array(slot_at(base, ip->b))) return store_far_item(s, ip, base, slot_at(base, ip->a).node);
  const OBDATA array = slot_at(base, ip->b).node;
  if (!array.is_array() || !array.array) return true;  // an array that isn't there takes nothing
  const OBDATA& subscript = slot_at(base, ip->c0).node;
  const std::optional<uint32_t> index = index_in(*array.array, subscript, /*grows=*/true);
  if (!index) return no_such_item(s, subscript);
  OBDATA* item = ot_array_index(s, *array.array, *index);
  if (!item) return s->engine.pending_exception;
  return store_plain_number(s, *item, slot_at(base, ip->a).node);
}

// The item to store into; null when there is none, and then `go_on` says whether the run goes on.
static OBDATA* stored_item(ObThis* s, const Ins* ip, Slot* base, bool& go_on) {
  const Slot& array = slot_at(base, ip->b);
  const OBDATA& subscript = slot_at(base, ip->c0).node;
  const bool far = far_array(array);
  const bool has_items = array.node.is_array() && array.node.array;
  if (!far && !has_items) return nullptr;  // an array that isn't there takes nothing
  const std::optional<uint32_t> index =
      far ? index_of(subscript) : index_in(*array.node.array, subscript, /*grows=*/true);
  if (!index) {
    go_on = no_such_item(s, subscript);
    return nullptr;
  }
  OBDATA* item = far ? far_item(array, *index, /*to_change=*/true) : ot_array_index(s, *array.node.array, *index);
  if (!item) go_on = s->engine.pending_exception;
  return item;
}

bool add_to_item(ObThis* s, const Ins* ip, Slot* base) {
  bool go_on = true;
  OBDATA* item = stored_item(s, ip, base, go_on);
  if (!item) return go_on;
  uint16_t change = SM_ADDASSIGN_LONG;
  if (ip->c1 == type_double) change = SM_ADDASSIGN_DOUBLE;
  else if (ip->c1 == type_integer) change = SM_ADDASSIGN_INT;
  return change_value(s, *item, slot_at(base, ip->a), change);
}

bool assign_item(ObThis* s, const Ins* ip, Slot* base) {
  Slot& value = slot_at(base, ip->a);
  const bool of_variable = ip->c1 & assign_of_variable;
  const uint16_t opcode = ip->c1 & assign_opcode;
  if (far_array(slot_at(base, ip->b)) && !is_decimal_change(opcode)) {
    Slot room;
    return store_far_item(s, ip, base, take_for_far(value, opcode, of_variable, room));
  }
  bool go_on = true;
  if (OBDATA* item = stored_item(s, ip, base, go_on)) return assign_value(s, *item, value, opcode, of_variable);
  if (!of_variable) drop_temporary(s, value);
  return go_on;
}

// The slot gets the array and, after it, the index. The item itself is only looked up when something is stored, since
// the array may have changed by then.
bool item_place(ObThis* s, const Ins* ip, Slot* base) {
  const Slot array = slot_at(base, ip->b);
  Slot& result = slot_at(base, ip->a);
  const OBDATA subscript = slot_at(base, ip->c0).node;
  if (far_array(array)) {
    const std::optional<uint32_t> index = index_of(subscript);
    if (index) return put_far_item(s, result, array, *index);
    result.node = OBDATA{};
    return no_such_item(s, subscript);
  }
  constexpr uint64_t no_item = UINT64_MAX;
  result.node = node_borrowed(array.node);
  result.payload = {no_item, 0};
  const bool has_items = array.node.is_array() && array.node.array;
  if (!has_items) return true;  // an array that isn't there takes nothing
  const std::optional<uint32_t> index = index_in(*array.node.array, subscript, /*grows=*/true);
  if (!index) return no_such_item(s, subscript);
  result.payload = {*index, 0};
  return true;
}

// ---- Objects, strings, temporaries

// What `create` gives: nothing if the constructor has thrown an exception. The object ends then, unless the constructor
// has stored it somewhere.
OB_OBJECT_BASE* unless_thrown(ObThis* s, OB_OBJECT_BASE* made) {
  if (!made || !s->engine.pending_exception) return made;
  release_object(s, made);
  if (!s->engine.pending_exception) rt_error(s, err_null_object);  // a destructor has destroyed the exception
  return nullptr;
}

// The link in operand c leads to the class. If the class can't be had, an exception is pending already.
bool create_object(ObThis* s, const Ins* ip, Slot* base) {
  auto* type = static_cast<SessionClass*>(follow_link(s, uint32_t(ip->c)));
  OB_OBJECT_BASE* object = type ? unless_thrown(s, ob_create_object(s, *type)) : nullptr;
  if (!object) {
    slot_at(base, ip->a).node = node_null(type_any);
    return s->engine.pending_exception;
  }
  // If the class is `silent`, making the object has run no script. So the object lies in a temporary only if the
  // instruction puts it there, which operand b tells.
  if (type->silent) object->stacked = ip->b;
  slot_at(base, ip->a).node = node_object(object, type->shared->id, type->shared->group->id);
  return true;
}

// Gives a parameter or variable its first value, if that is more than a copy of its declaration: the shape of a decimal
// or blob, or an array with its items.
bool init_variable(ObThis* s, OBDATA& variable, uint16_t number) {
  const DecodedRoutine& routine = *s->engine.frame->routine;
  const SymbolTable& variables = routine.source->locals;
  if (number < routine.parameters) {
    fit_argument(s, variable, routine.frame.initial[number]);
    return true;
  }
  if (!variable.is_array()) {
    variable.mark = mark_owned;
    ot_init_var_node(s, variable);
    return true;
  }
  OBDATA first = variables.entries[number].node;
  if (first.style() == style_constant) {  // the declaration lists the items
    first.group = variable.group;
    const bool of_group = first.u & pool_of_group;
    variable = constant_value(s, of_group ? routine.group->constants : routine.source->constants, first);
    return true;
  }
  const auto bounds = get_array_bounds(variables.names, variables.entries[number].extra);
  if (!bounds) return rt_error(s, err_damaged_code);
  variable = ob_init_array(s, *bounds, class_handle(variable.group, variable.type));
  return true;
}

void drop_value(ObThis* s, Slot& slot, bool object_dies) {
  OBDATA value = std::exchange(slot.node, {});
  if (owns_payload(value)) {
    pool_free(value.p);
  } else if (value.is_reference()) {
    if (value.mark == mark_owned) free_ref_package(s, value.ref);
  } else if (value.is_object()) {
    if (object_dies && value.object) release_object(s, value.object);
  } else {
    ot_free_out_node(s, value);
  }
}

// One of two texts or blobs to be joined. It is taken out of its slot unless it belongs to a variable. A value of any
// other type counts as null.
static OBDATA text_operand(ObThis* s, Slot& slot, bool of_variable, uint16_t type) {
  if (is_single(slot.node, type)) return of_variable ? node_borrowed(slot.node) : take(slot);
  if (!of_variable && owns_something(slot.node)) drop_temporary(s, slot);
  return node_null(type);
}

// The usual case: joins two texts, neither of them empty. In all other cases the answer is false, and nothing has been
// done. `place` is the variable for which the result is, if any; `how` has the bits join_... The left text grows where
// it is if it is a temporary or the text of `place`. In the latter case `place` has the result already, and `result`
// gets nothing.
[[gnu::always_inline]] static inline bool join_texts(ObThis* s, OBDATA* place, Slot& left, Slot& right, uint16_t how,
                                                     Slot& result) {
  const OBDATA& a = left.node;
  const OBDATA& b = right.node;
  if (!is_plain_text(a) || !is_plain_text(b) || !a.text || !b.text || a.text == b.text) return false;
  const size_t head = text_length(a.text);
  const size_t tail = text_length(b.text);
  const size_t bytes = (head + tail + 1) * sizeof(char16_t);
  if (head + tail > INT32_MAX) return false;
  const bool is_temporary = !(how & join_left_stays) && a.mark == mark_owned;
  const bool in_place = !is_temporary && place && place->text == a.text && owns_payload(*place);
  char16_t* text;
  if (is_temporary || in_place) {
    text = static_cast<char16_t*>(pool_resize(a.text, bytes));
  } else {
    text = static_cast<char16_t*>(s->lvalue_subpool->alloc(bytes));
    std::memcpy(text, a.text, head * sizeof(char16_t));
  }
  std::memcpy(text + head, b.text, (tail + 1) * sizeof(char16_t));  // with the zero at its end
  if (!(how & join_right_stays) && b.mark == mark_owned) {
    pool_free(b.text);
    right.node = OBDATA{};
  }
  if (is_temporary) left.node = OBDATA{};
  if (in_place) place->text = text;
  result.node = in_place ? OBDATA{} : node_string(text);
  return true;
}

// False when the result is still to be assigned; true when the place has grown instead, or after an error.
static bool join(ObThis* s, OBDATA* place, Slot& left, Slot& right, uint16_t how, Slot& result) {
  const bool blobs = how & join_blobs;
  if (!blobs && join_texts(s, place, left, right, how, result)) return result.node.type == type_void;
  const uint16_t type = blobs ? type_blob : type_string;
  const OBDATA a = text_operand(s, left, how & join_left_stays, type);
  const OBDATA b = text_operand(s, right, how & join_right_stays, type);
  if (place && append_in_place(s, *place, a, b)) return true;
  result.node = blobs ? ot_binary_cat(s, a, b) : ot_string_cat(s, a, b);
  return s->engine.pending_exception;
}

bool concatenate(ObThis* s, const Ins* ip, Slot* base) {
  Slot& left = slot_at(base, ip->b);
  Slot& right = slot_at(base, ip->c0);
  Slot& result = slot_at(base, ip->a);
  // `join` begins in the same way, but this saves a call in the usual case.
  if (!(ip->c1 & join_blobs) && join_texts(s, /*place=*/nullptr, left, right, ip->c1, result)) return true;
  join(s, /*place=*/nullptr, left, right, ip->c1, result);
  return !s->engine.run_stopped;
}

bool append(ObThis* s, const Ins* ip, Slot* base) {
  OBDATA& variable = slot_at(base, ip->a).node;
  Slot result;
  if (join(s, &variable, slot_at(base, ip->b), slot_at(base, ip->c0), ip->c1, result)) return true;
  const uint16_t assignment = ip->c1 & join_blobs ? SM_ASSIGN_BLOB : SM_ASSIGN_STRING;
  return assign_value(s, variable, result, assignment, /*of_variable=*/false);
}

bool append_field(ObThis* s, const Ins* ip, Slot* base) {
  OB_OBJECT_BASE* object = slot_at(base, ip->b).node.object;
  Slot* left = &slot_at(base, ip->a);
  OBDATA* field = object ? own_field(object, field_of(s, ip, object)) : nullptr;
  if (join(s, field, left[0], left[1], ip->c1 == SM_ASSIGN_BLOB ? join_blobs : 0, *left)) return true;
  return assign_field(s, ip, base);
}

bool append_any(ObThis* s, const Ins* ip, Slot* base) {
  Slot* operands = &slot_at(base, ip->a);
  Slot& target = slot_at(base, ip->b);
  const bool is_place = ip->c;  // the target is a place, and no variable of the frame
  const OBDATA head = operands[0].node;
  const OBDATA tail = operands[1].node;
  // In all other cases the sum is made and assigned as usual, by the instructions that follow.
  if (!is_single(head, tail.type) || !is_single(tail, head.type) || head.mark != mark_borrowed) return true;
  if (is_place && target.node.is_reference() && target.node.ref->notify) return true;  // a control must hear of it
  OBDATA* place = is_place ? target_place(s, target) : &target.node;
  if (!place || !is_single(*place, head.type)) return !s->engine.run_stopped;

  // If the place grows, the sum that follows has nothing to add. The operands are taken out of their slots first, so
  // that nothing is released twice.
  const OBDATA empty = make_node(0, flags_heap, head.type);
  operands[0].node = empty;
  operands[1].node = empty;
  if (append_in_place(s, *place, head, tail)) {
    operands[0].node = node_borrowed(*place);
  } else {
    operands[0].node = head;
    operands[1].node = tail;
  }
  return !s->engine.run_stopped;
}

bool append_place(ObThis* s, const Ins* ip, Slot* base) {
  Slot* target = &slot_at(base, ip->a);
  const uint16_t* op = s->engine.frame->routine->words + ip->c;
  const bool told_of_changes = target->node.is_reference() && target->node.ref->notify;
  OBDATA* place = told_of_changes ? nullptr : target_place(s, *target);
  const uint16_t how = op[0] == SM_ASSIGN_BLOB ? join_blobs : 0;
  const bool has_grown = join(s, place, target[1], target[2], how, target[1]);
  if (!has_grown) return handlers[op[0]](s, /*top=*/target + 2, op);  // assigns the sum, which lies after the place
  if (target->node.mark == mark_owned) drop_temporary(s, *target);
  return true;
}

}  // namespace kx

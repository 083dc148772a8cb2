// From p-code to the loop's instructions: fields, array items, and whatever stores.
#include <cstring>

#include "runtime/classes/classes.h"
#include "runtime/engine/decode/decode.h"
#include "runtime/engine/rebind.h"

namespace kx {
namespace {

// The type of number that an instruction stores; unknown_type if it stores anything else.
uint16_t number_type(uint16_t op) {
  const uint16_t type = opcode_info(op)->stored;
  return width_of(type) ? type : unknown_type;
}

}  // namespace

// ---- Fields

uint16_t Decoder::field_index(const Operand& reference) const {
  constexpr uint32_t record_size = 6;  // a FieldRef as it is stored, without the padding after it
  const uint8_t* data = pool(uint32_t(reference.value)).at(uint32_t(reference.value), record_size);
  if (!data || reference.where != Operand::offset) throw BadCode("a field reference lies outside its pool");
  uint16_t index;
  std::memcpy(&index, data + offsetof(FieldRef, index), sizeof index);
  return index;
}

// The type of a field, known only for the object whose script runs, in slot 0: its class is that of the routine or one
// below. Other objects may be of any class.
uint16_t Decoder::field_type(const Operand& object, uint16_t field) const {
  if (object.where != Operand::frame || object.slot || !routine_.type) return unknown_type;
  if (routine_.type->runtime && changed_since(*routine_.type->runtime, *routine_.group)) return unknown_type;
  const std::vector<OBDATA>& image = routine_.type->image;
  return field < image.size() ? known_type(image[field]) : unknown_type;
}

// Makes the last instruction check that the field or item it reads is a number of that type. False: it reads neither.
bool Decoder::make_read_as(uint16_t type) {
  Ins& read = code_.code.back();
  const bool is_field = read.label == ins_labels[ins_GET_FIELD];
  if (!is_field && read.label != ins_labels[ins_GET_ITEM]) return false;
  read.label = ins_labels[is_field ? ins_GET_FIELD_AS : ins_GET_ITEM_AS];
  read.c1 = type;
  return true;
}

// Makes the last instruction check that the field or argument it reads is an object. False: it hasn't read `value`.
bool Decoder::make_read_object(const Operand& value) {
  const int32_t last = int32_t(code_.code.size()) - 1;
  if (value.where != Operand::temporary || value.read != last) return false;
  Ins& read = code_.code.back();
  if (read.a != offset(value.slot)) return false;
  const bool is_field = read.label == ins_labels[ins_GET_FIELD];
  if (!is_field && read.label != ins_labels[ins_GET_ARGUMENT]) return false;
  read.label = ins_labels[is_field ? ins_GET_FIELD_OBJECT : ins_GET_ARGUMENT_OBJECT];
  return true;
}

// The stack: an object, and the constant that names the field.
void Decoder::read_field(const uint16_t* op) {
  const size_t owner = stack_.size() - 2;
  const uint16_t index = field_index(top());
  field_ = uint32_t(top().value);
  uint16_t type = field_type(stack_[owner], index);
  const bool may_end = stack_[owner].may_own;  // an object that only was the result of a call ends with this read
  const uint16_t result = own_slot(owner);
  const uint16_t object = object_slot(owner);
  if (may_end) emit(ins_LAST_READ, 0, offset(object));
  emit(ins_GET_FIELD, offset(result), offset(object), index, /*c1=*/0);
  // The opcode tells what the compiler knew of the type. The code may be damaged, so the run looks.
  if (type == unknown_type && (op[0] == SM_DOT_DOUBLE || op[0] == SM_DOT_LONGLONG)) {
    type = op[0] == SM_DOT_DOUBLE ? type_double : type_longlong;
    make_read_as(type);
  }
  const int32_t read = int32_t(code_.code.size()) - 1;
  note_shown(owner);
  pop(2);
  push_result(type);
  top().read = read;
  top().changeable = !held_in_node(type);
  top().may_own = may_end && !held_in_node(type);
  top().checker = may_end ? read - 1 : -1;  // the LAST_READ stands in front of the read
  if (type == known_array) top().items = known_items(routine_.type->image[index]);
}

// The field to assign to stays a description until the value is there. The stack: an object, and the constant that
// names the field.
void Decoder::field_place(const uint16_t* op) {
  constexpr uint16_t unused = 0;  // op[1]: the field isn't left on the stack, and only its object has to be there
  constexpr uint16_t notify = 2;  // op[1]: a live control is told of the new value
  const size_t owner = stack_.size() - 2;
  Operand field;
  field.where = Operand::field;
  field.kind = 'r';
  field.value = field_index(top());
  field.reference = uint32_t(top().value);
  field.notify = op[1] == notify;
  field.type = field_type(stack_[owner], uint16_t(field.value));
  field.slot = object_slot(owner);
  field.changeable = stack_[owner].changeable;
  field.steady = stack_[owner].steady;
  field.of_last = stack_[owner].may_own;
  pop(2);
  if (op[1] != unused) push(field);
  else emit(ins_CHECK_OBJECT, offset(field.slot));
}

// When something has been stored in a field whose object nobody else may have, the object can end.
void Decoder::let_go(const Operand& target) {
  if (target.where == Operand::field && target.of_last) emit(ins_DROP, offset(target.slot), /*object_dies=*/true);
}

// ---- Array items

// Whether the instruction after a subscript reads the item. Null: a jump leads there, or the code ends.
static bool reads_item(const uint16_t* next) {
  if (!next) return false;
  const OpcodeInfo& info = *opcode_info(next[0]);
  return info.is(OpFact::uses_item) && info.leaves == "v";
}

// The stack: an array and a subscript. The subscript and the instruction that uses it are translated together.
void Decoder::subscript(const uint16_t* op) {
  const uint16_t* next = next_op(op);
  const bool reads = reads_item(next);
  const bool stores = next && next[0] == SM_INDEX_LV;
  if (next && !hooked_ && refer_to_item(next)) return;
  if (hooked_ || (!reads && !stores)) return general(op);
  if (top(1).may_own) return general(op);  // nobody else may have the array, and the ordinary handler frees it
  use_item(next, reads);
}

// One of several subscripts. The stack: an array, the item's number so far unless this is the first subscript, then the
// subscript with the lower and upper bound of its dimension. The last subscript makes the item's number, counted
// from 1.
void Decoder::subscript_of_several(const uint16_t* op) {
  const bool earlier = op[3];  // there is a number so far
  const size_t subscript = stack_.size() - 3;
  const size_t result = subscript - earlier;
  const bool bounds_known = top().where == Operand::number && top(1).where == Operand::number;
  const bool has_array = result > 0;
  if (hooked_ || !bounds_known || !has_array) return general(op);

  const uint16_t* next = next_op(op);
  const bool reads = reads_item(next);
  const bool stores = next && next[0] == SM_INDEX_LV;
  const bool last = (reads || stores) && !stack_[result - 1].may_own;
  const uint32_t lower = uint32_t(top(1).value);
  const uint32_t stride = operand32(op);
  const int32_t upper = top().value;
  const uint16_t to = own_slot(result);
  const uint16_t before = earlier ? slot_of(result) : 0;
  // An integer needn't become a long first: without its sign, a negative one is above 32767, so it is refused as well.
  const bool low_bits_tell = int32_t(lower) >= 0 && upper <= INT16_MAX;
  const uint16_t from = low_bits_tell ? low_bits_of(subscript) : slot_of(subscript);
  if (last && !earlier) {  // for a single subscript no bounds are needed: the array sees whether it has the item
    emit(ins_ADDI_LONG, offset(to), offset(from), int32_t(1 - lower));
  } else if (!last || !joins_subscripts(to, from, int32_t(lower), upper, stride)) {
    // The second cell has the dimension: the stride above the lower bound, and the upper bound in c.
    emit(ins_SUBSCRIPT, offset(to), offset(from), offset(before), /*counted_from=*/last);
    emit_pointer(reinterpret_cast<const void*>(uint64_t(stride) << 32 | lower));
    code_.code.back().c = upper;
  }
  pop(3 + earlier);
  push_fixed_result(type_long);
  if (last) use_item(next, reads);
}

// Puts the second of two subscripts into the instruction of the first, if that was the last one and both dimensions fit
// into its second cell.
bool Decoder::joins_subscripts(uint16_t to, uint16_t from, int32_t lower, int32_t upper, uint32_t stride) {
  if (code_.code.size() < 2) return false;
  const Ins first = code_.code.end()[-2];
  const bool has_earlier = first.c;  // it adds to a number so far, so it isn't the first subscript
  if (first.label != ins_labels[ins_SUBSCRIPT] || first.a != offset(to) || has_earlier) return false;
  const Ins shape = code_.code.back();
  const uint64_t dimension = reinterpret_cast<uintptr_t>(shape.label);
  const uint64_t first_stride = dimension >> 32;
  if (first_stride != 1) return false;
  const int32_t first_lower = int32_t(dimension);
  const int64_t first_last = int64_t(shape.c) - first_lower;
  const int64_t second_last = int64_t(upper) - lower;
  if (first_last != uint16_t(first_last) || second_last != uint16_t(second_last)) return false;
  take_back(2);
  emit(ins_SUBSCRIPTS, offset(to), first.b, offset(from), /*c1=*/0);
  emit_pointer(nullptr);  // makes room for the bounds
  const TwoDimensions both{
      .lower = {first_lower, lower}, .last = {uint16_t(first_last), uint16_t(second_last)}, .stride = stride};
  std::memcpy(static_cast<void*>(&code_.code.back()), &both, sizeof both);
  return true;
}

// The operands below `read` are what the expression has read so far.
void Decoder::note_shown(size_t read) {
  std::vector<uint16_t> slots;
  for (size_t i = 0; i < read; ++i) {
    const Operand& operand = stack_[i];
    const bool shows = operand.where == Operand::temporary && operand.changeable && !held_in_node(operand.type);
    const bool shows_decimal = operand.where == Operand::to_decimal && is_temporary(operand.slot);
    if (operand.kind == 'v' && (shows || shows_decimal)) slots.push_back(operand.slot);
  }
  if (slots.empty() || code_.shown.size() > UINT16_MAX) return;
  const std::vector<uint16_t>& uncounted = code_.shown[code_.at.back().shown];
  slots.insert(slots.end(), uncounted.begin(), uncounted.end());
  code_.at.back().shown = uint16_t(code_.shown.size());
  code_.shown.push_back(std::move(slots));
}

// This is of use if the array is a field of an object in another session: the other items needn't travel.
void Decoder::needs_only_part(const Operand& array) {
  if (array.read >= 0) code_.at[size_t(array.read)].wants_item = true;
}

// An item that is passed by reference: makes a package for it. The array is a variable, a field (then the stack has its
// object and the constant that names the field), or has come as a package itself. False: an ordinary handler has to do
// it.
bool Decoder::refer_to_item(const uint16_t* next) {
  const bool of_field = next[0] == SM_DOT_FLD_UPDATE_INDEX_RP;
  if (!of_field && next[0] != SM_INDEX_RP) return false;
  const size_t owner = stack_.size() - 2 - of_field;
  const Operand& array = stack_[owner];
  const bool is_read = array.where == Operand::temporary && array.read >= 0;
  uint16_t from = array.slot;
  uint16_t field = 0;
  if (of_field) {
    const bool is_in_its_slot = top(1).where != Operand::offset;  // for a call within the subscript
    if (is_in_its_slot) return false;
    field = field_index(top(1));
    field_ = uint32_t(top(1).value);
    from = slot_of(owner);
  } else if (is_read && code_.code[size_t(array.read)].label == ins_labels[ins_GET_ARGUMENT]) {
    from = uint16_t(code_.code[size_t(array.read)].b / slot_step);  // the slot with the package
  } else {
    const bool is_variable = array.lies_in_frame() && array.type == known_array;
    if (!is_variable) return false;
    const bool is_lent = first_value(array.slot).flags & mode_mask;  // by reference or as read-only
    if (is_lent) return false;
  }
  const uint16_t result = own_slot(owner);
  const uint16_t index = slot_of(stack_.size() - 1);
  emit(ins_ITEM_REF, offset(result), offset(from), field, offset(index));
  pop(2 + of_field);
  push_fixed_result(unknown_type);
  describe_made(top(), next);
  top().kind = 'r';
  skip(next);
  return true;
}

// `op` may let the array grow that lies in that place of the stack, for a new structure of which a part is passed by
// reference. The constructors of structures are scripts, which can change what the values below belong to.
void Decoder::before_growth(const uint16_t* op, size_t array) {
  const bool may_grow = opcode_info(op[0])->is(OpFact::grows_array) && op[-1] == SM_CALC_UNBOUNDED_ARRAY_BOUND;
  if (!may_grow || !array) return;
  protect();
  keep_operands(/*holders=*/0, /*end=*/array);
}

// Reads an item, or describes it as the place of an assignment. The stack: an array and the item's number, from 1.
void Decoder::use_item(const uint16_t* next, bool reads) {
  const size_t array = stack_.size() - 2;
  before_growth(next, array);
  const uint16_t item = stack_[array].items;
  needs_only_part(stack_[array]);
  const uint16_t result = own_slot(array);
  const uint16_t from = slot_of(array);
  if (reads) {
    const uint16_t index = slot_of(array + 1);
    emit(item == known_object ? ins_GET_OBJECT : ins_GET_ITEM, offset(result), offset(from), offset(index), /*c1=*/0);
    if (held_in_node(item)) make_read_as(item);
    note_shown(array);
    pop(2);
    push_result(item);
    top().changeable = !held_in_node(item);
    if (next[0] == SM_INDEX_ERR_CHK_DEC || next[0] == SM_INDEX_DEC) put_off_decimal();
    // An any may be a decimal that still lies in the array, where it can change. This copies it into the slot.
    if (next[0] == SM_INDEX_ERR_CHK_ANY || next[0] == SM_INDEX_ANY) emit(ins_MOVE_ANY, offset(result), offset(result));
  } else {
    Operand place;
    place.where = Operand::item;
    place.kind = 'i';
    place.type = item;
    place.steady = stack_[array].steady;
    place.slot = from;
    place.index = slot_of(array + 1);
    place.wide = stack_[array + 1].where == Operand::temporary;
    pop(2);
    push(place);
  }
  skip(next);
}

// ---- Assignments

// The target lies below the value on the stack, and decides which instruction stores the value.
void Decoder::assign(const uint16_t* op) {
  opcode_ = op[0] | (copies_ ? assign_copy : 0);  // the instruction before can say that a structure is copied
  copies_ = false;
  const Operand& target = top(1);
  const uint16_t type = number_type(op[0]);
  if (target.where == Operand::variable) return assign_variable(op);
  if (target.where == Operand::field) {
    const Operand field = target;  // which assign_field takes off the stack
    assign_field(op);
    return let_go(field);
  }
  const bool is_number = type != unknown_type;
  if (is_number && target.where == Operand::link) {
    emit(ins_SET_VARIABLE, offset(slot_of(stack_.size() - 1)), stored_type(type), target.value);
    return pop(2);
  }
  if (is_number && target.where == Operand::item) {
    const uint16_t stored = stored_type(type);
    emit(ins_SET_ITEM, offset(slot_of(stack_.size() - 1)), offset(target.slot), offset(target.index), stored);
    return pop(2);
  }
  if (target.where == Operand::item) {
    const uint16_t value = value_slot(op);
    const bool is_decimal = op[0] == SM_ASSIGN_DEC || is_decimal_change(op[0]);
    const InsCode store = is_decimal ? ins_SET_DECIMAL_ITEM : ins_ASSIGN_ITEM;
    const uint32_t how = opcode_ | (is_temporary(value) ? 0 : assign_of_variable);
    emit(store, offset(value), offset(target.slot), offset(target.index), how);
    return pop(2);
  }
  general(op);
}

// The type of number that the target of an assignment holds, if known better than by the instruction: booleans and
// characters are assigned as integers.
uint16_t Decoder::stored_type(uint16_t assigned) const {
  const uint16_t target = stack_.end()[-2].type;
  const uint16_t value = stack_.back().type;
  if (held_in_node(target)) return target;
  const bool goes_as_integer = value == type_boolean || value == type_character;
  if (goes_as_integer && assigned == type_integer) return value;
  return assigned;
}

// Where the value to be stored can be read. A place for a decimal takes any number.
uint16_t Decoder::value_slot(const uint16_t* op) {
  const size_t value = stack_.size() - 1;
  const bool into_decimal = op[0] == SM_ASSIGN_DEC || is_decimal_change(op[0]);
  return into_decimal ? number_slot(value) : slot_of(value);
}

// A variable that takes any number of decimal places can get a decimal from the instruction that makes it. False: here
// it can't.
bool Decoder::computes_into(uint16_t variable) {
  const OBDATA& declared = first_value(variable);
  const bool takes_all = slot_types_[variable] == type_decimal && (declared.flags & places_mask) == places_mask;
  const bool is_parameter = variable <= routine_.parameters;
  if (!takes_all || is_parameter) return false;
  // After an error, a clause of a try statement mustn't find the result in the variable.
  if (has_try_) return false;
  // Besides the target and the value, other operands may lie on the stack that still need what the variable has.
  if (stack_.size() != 2) return false;
  if (top().type != type_decimal || !just_made(top())) return false;
  send_last_to(variable);
  movable_ = -1;
  return true;
}

// Numbers go straight into the slot. Other values may end what the variable had, which can run scripts.
void Decoder::assign_variable(const uint16_t* op) {
  const uint16_t variable = top(1).slot;
  const uint16_t type = number_type(op[0]);
  if (type != unknown_type) {
    if (width_of(slot_types_[variable]) != width_of(type)) throw BadCode("an assignment of another type");
    return assign_number(op, variable);
  }
  const uint16_t value = value_slot(op);
  if (op[0] == SM_ASSIGN_DEC && computes_into(variable)) return pop(2);
  const bool of_variable = !is_temporary(value);
  const bool copies = opcode_ != op[0];  // assign_copy: a structure is copied
  const bool is_object = op[0] == SM_ASSIGN_OBINST && slot_types_[variable] == known_object && !copies;
  const bool value_is_object = top().type == known_object;
  pop(2);
  before_change(variable);
  if (is_object && value_is_object) {
    emit(ins_ASSIGN_OBJECT, offset(variable), offset(value));
  } else {
    protect();
    InsCode code = op[0] == SM_ASSIGN_DEC ? ins_SET_DECIMAL : ins_ASSIGN;
    if (is_object) code = ins_ASSIGN_CHECKED;
    emit(code, offset(variable), offset(value), opcode_, of_variable);
  }
}

void Decoder::assign_number(const uint16_t* op, uint16_t variable) {
  Operand value = top();
  const uint16_t declared = slot_types_[variable];
  // An instruction that fails has a result, too, which a clause of a try statement mustn't find in the variable.
  bool can_go_there = just_made(value) && !has_try_ && declared != known_enumerated;
  // A field or item of unknown type: the instruction that reads it can make sure of the variable's type.
  if (can_go_there && value.type != declared) can_go_there = value.type == unknown_type && make_read_as(declared);
  // Whatever is added from here on comes between the instruction that made the value and the variable's change.
  const size_t before = code_.code.size();
  if (value.where == Operand::constant && value.type != declared) {
    value.slot = slot_of(stack_.size() - 1);
    value.where = Operand::temporary;
  }
  pop(2);
  before_change(variable);
  if (value.where == Operand::constant) return emit_constant(variable, value.node);
  if (value.where == Operand::number && declared < type_code_count) {
    emit(ins_LOAD, offset(variable), declared, value.value);
  } else if (can_go_there && code_.code.size() == before) {
    send_last_to(variable);
    movable_ = -1;
  } else if (value.where == Operand::number) {  // into an enumerated variable: STORE keeps its type
    emit(ins_LOAD, offset(next_slot()), number_type(op[0]), value.value);
    emit(ins_STORE, offset(variable), offset(next_slot()));
  } else {
    const bool same = value.type == declared && declared != known_enumerated;
    const InsCode store = same ? ins_MOVE : ins_STORE;
    emit(value.narrow ? ins_INT_TO_LONG : store, offset(variable), offset(value.slot));
  }
}

// x = x + y, where x is a field: the two instructions that have made the sum become one that stores it, too. False: the
// assignment is another.
bool Decoder::adds_to_field() {
  const Operand& field = top(1);
  if (!just_made(top()) || code_.code.size() < 2) return false;

  // The last instruction adds a number or a value to what the one before has read.
  const Ins sum = code_.code.back();
  const bool adds_number = sum.label == ins_labels[ins_ADDI_LONG] && sum.c == int16_t(sum.c);  // fits into `a`
  const bool adds_value = sum.label == ins_labels[ins_ADD_LONG] && sum.c != sum.a;
  if (!adds_number && !adds_value) return false;
  if (sum.b != sum.a) return false;

  // The instruction before must have read this very field.
  Ins& read = code_.code.end()[-2];
  if (read.label != ins_labels[ins_GET_FIELD] || read.a != sum.a) return false;
  if (read.b != offset(field.slot) || read.c0 != field.value) return false;
  read.label = ins_labels[adds_number ? ins_STEP_FIELD_LONG : ins_ADD_FIELD_LONG];
  read.a = uint16_t(sum.c);
  read.c1 = type_long;
  take_back();
  movable_ = -1;
  return true;
}

// Plain numbers have an instruction of their own. Storing other values may run scripts, so everything else on the stack
// is protected first.
void Decoder::assign_field(const uint16_t* op) {
  const uint16_t type = number_type(op[0]);
  const uint16_t value = value_slot(op);
  const Operand& field = top(1);
  const uint32_t reference = field.reference;
  field_ = reference;
  if (type == type_long && !field.notify && adds_to_field()) return pop(2);
  if (type != unknown_type && !field.notify) {
    emit(ins_SET_FIELD, offset(value), offset(field.slot), uint32_t(field.value), stored_type(type));
    return pop(2);
  }
  uint32_t how = opcode_;
  if (field.notify && op[0] != SM_ASSIGN_ARRAY) how |= assign_notify;
  if (!is_temporary(value)) how |= assign_of_variable;
  const uint16_t object = field.slot;
  const uint32_t index = uint32_t(field.value);
  const bool is_decimal = op[0] == SM_ASSIGN_DEC || is_decimal_change(op[0]);
  const bool may_end_object = op[0] != SM_ASSIGN_STRING && op[0] != SM_ASSIGN_TIME && !is_decimal;
  if (field.notify || may_end_object) {  // scripts may run
    const Operand kept = top();
    pop();
    protect();
    push(kept);
  }
  field_ = reference;  // once more: settling another field changes it
  emit(is_decimal ? ins_SET_DECIMAL_FIELD : ins_ASSIGN_FIELD, offset(value), offset(object), index, how);
  pop(2);
}

namespace {

int32_t step_of(uint16_t op) { return opcode_info(op)->change == TargetChange::decrement ? -1 : 1; }

// The instruction that changes a field as `ins` changes a variable. EXIT: there is none.
InsCode change_of_field(InsCode ins) {
  switch (ins) {
    case ins_ADD_DOUBLE: return ins_ADD_FIELD_DOUBLE;
    case ins_SUB_DOUBLE: return ins_SUB_FIELD_DOUBLE;
    case ins_SUB_LONG: return ins_SUB_FIELD_LONG;
    case ins_SUB_INT: return ins_SUB_FIELD_INT;
    case ins_ADD_LONG: return ins_ADD_FIELD_LONG;
    case ins_ADD_INT: return ins_ADD_FIELD_INT;
    case ins_ADDI_LONG: return ins_STEP_FIELD_LONG;
    case ins_ADDI_INT: return ins_STEP_FIELD_INT;
    default: return ins_EXIT;
  }
}

}  // namespace

// Increments and compound assignments. `ins` computes the new value; EXIT when that isn't plain arithmetic.
void Decoder::change(const uint16_t* op, InsCode ins) {
  const bool has_value = opcode_info(op[0])->takes.size() == 2;  // else it is an increment, which takes only the target
  const Operand target = top(has_value);                         // below the value, if there is one
  if (target.where == Operand::variable) return change_variable(op, ins, has_value);
  const bool item = target.where == Operand::item;
  const bool field = target.where == Operand::field && !target.notify;
  if (is_decimal_change(op[0]) && (item || field)) return assign(op);
  if (item && change_item(op, ins, has_value)) return;
  if (ins == ins_EXIT && field) take_place(stack_.size() - 1 - has_value);  // the handler needs the place itself
  if (ins == ins_EXIT) return general(op);
  if (!field && target.where != Operand::link) return general(op);

  const uint16_t value = has_value ? slot_of(stack_.size() - 1) : 0;
  field_ = target.reference;
  const uint16_t result = uint16_t(own_slot(stack_.size()) + 1);  // a temporary that no operand has
  const uint16_t type = number_type(op[0]);
  const int32_t by = has_value ? int32_t(offset(value)) : step_of(op[0]);
  if (const InsCode in_field = change_of_field(ins); field && in_field != ins_EXIT) {
    emit(in_field, uint16_t(by), offset(target.slot), uint32_t(target.value), type);
    let_go(target);
    return pop(1 + has_value);
  }

  if (field) emit(ins_GET_FIELD, offset(result), offset(target.slot), uint32_t(target.value), /*c1=*/0);
  else emit(ins_GET_VARIABLE, offset(result), /*b=*/0, target.value);
  emit(ins, offset(result), offset(result), by);
  if (field) emit(ins_SET_FIELD, offset(result), offset(target.slot), uint32_t(target.value), type);
  else emit(ins_SET_VARIABLE, offset(result), type, target.value);
  let_go(target);
  pop(1 + has_value);
}

// An item of the usual types grows by a number, which is made negative for a difference. False: the change is another.
bool Decoder::change_item(const uint16_t* op, InsCode ins, bool has_value) {
  const Operand& target = top(has_value);
  const uint16_t type = number_type(op[0]);
  const TargetChange change = opcode_info(op[0])->change;
  const bool whole = type == type_integer || type == type_long;
  if (!whole && type != type_double) return false;
  if (ins == ins_EXIT || change == TargetChange::multiply) return false;

  const uint16_t spare = uint16_t(own_slot(stack_.size()) + 1);  // a temporary that no operand has
  const uint16_t value = has_value ? slot_of(stack_.size() - 1) : spare;
  if (!has_value) emit(ins_LOAD, offset(spare), type, step_of(op[0]));
  const bool subtracts = change == TargetChange::subtract;
  if (subtracts) emit(whole ? ins_NEGATE_LONG : ins_NEGATE_DOUBLE, offset(spare), offset(value));
  InsCode add = ins_ADD_ITEM_DOUBLE;
  if (type == type_integer) add = ins_ADD_ITEM_INT;
  if (type == type_long) add = ins_ADD_ITEM_LONG;
  emit(add, offset(subtracts ? spare : value), offset(target.slot), offset(target.index), type);
  pop(1 + has_value);
  return true;
}

// The variable's own slot is both operand and result.
void Decoder::change_variable(const uint16_t* op, InsCode ins, bool has_value) {
  const uint16_t variable = top(has_value).slot;
  const uint16_t type = number_type(op[0]);
  if (ins != ins_EXIT && slot_types_[variable] != type) throw BadCode("a compound assignment of another type");

  // A whole number that is added or subtracted can stand in the instruction.
  const Operand operand = top();
  const TargetChange change = opcode_info(op[0])->change;
  const bool is_whole = ins != ins_EXIT && ins < ins_ADD_FLOAT;  // the instructions for reals come after
  const bool is_sum = is_whole && change != TargetChange::multiply;
  // The lowest number has no negative.
  const bool is_number = operand.where == Operand::number && operand.value != INT32_MIN;
  const bool carries_number = has_value && is_sum && is_number;
  const uint16_t value = has_value && !carries_number ? value_slot(op) : 0;
  const bool of_variable = has_value && !is_temporary(value);
  pop(1 + has_value);
  before_change(variable);
  if (ins == ins_EXIT) {
    emit(is_decimal_change(op[0]) ? ins_SET_DECIMAL : ins_CHANGE, offset(variable), offset(value), op[0], of_variable);
  } else if (carries_number) {
    const bool add = change == TargetChange::add;
    const InsCode add_number = InsCode(add ? ins + 1 : ins - 1);  // ADD, ADDI and SUB follow each other
    emit(add_number, offset(variable), offset(variable), add ? operand.value : -operand.value);
  } else {
    emit(ins, offset(variable), offset(variable), has_value ? int32_t(offset(value)) : step_of(op[0]));
  }
}

// For a compound assignment. The stack before and after: target, value -> target, what the target holds, value.
void Decoder::duplicate_target(const uint16_t* op) {
  const Operand target = top(1);
  const bool quiet_field = target.where == Operand::field && !target.notify;
  if (target.where != Operand::variable && !quiet_field) return general(op);
  if (top().where == Operand::to_decimal) flush_operand(stack_.size() - 1);
  Operand value = top();
  pop();
  Operand current;
  current.type = target.type;
  if (target.where == Operand::variable) {
    current.where = Operand::frame;
    current.slot = target.slot;
    current.type = slot_types_[target.slot];
  } else {
    current.slot = next_slot();
    current.changeable = !held_in_node(current.type);
  }
  push(current);
  if (value.where == Operand::temporary) {  // moves one slot up
    const uint16_t own = next_slot();
    if (just_made(value)) send_last_to(own);
    else if (value.slot != own) emit(ins_MOVE_OUT, offset(own), offset(value.slot));
    value.slot = own;
  }
  push(value);
  field_ = target.reference;
  // The field is read only now, since the value had that slot before.
  if (target.where == Operand::field)
    emit(ins_GET_FIELD, offset(current.slot), offset(target.slot), uint32_t(target.value), /*c1=*/0);
}

}  // namespace kx

// From p-code to the loop's instructions: fields, array items, and whatever stores.
#include <cstring>

#include "runtime/classes/classes.h"
#include "runtime/engine/decode/decode.h"
#include "runtime/engine/rebind.h"

namespace kx {
namespace {

// The type that an instruction stores, if it is a number held in the value word.
uint16_t number_type(uint16_t op) {
  const uint16_t type = opcode_info(op)->stored;
  return width_of(type) ? type : unknown_type;
}

}  // namespace

// ---- Fields

// The field's number in its class, from the record among the constants.
uint16_t Decoder::field_index(const Operand& offset) const {
  constexpr uint32_t record_size = 6;  // a FieldRef as it is stored
  const uint8_t* data = pool(uint32_t(offset.value)).at(uint32_t(offset.value), record_size);
  if (!data || offset.where != Operand::offset) throw BadCode("a field reference lies outside its pool");
  uint16_t index;
  std::memcpy(&index, data + offsetof(FieldRef, index), sizeof index);
  return index;
}

// The routine's own class is known; other objects may be of any class below the declared one.
uint16_t Decoder::field_type(const Operand& object, uint16_t field) const {
  if (object.where != Operand::frame || object.slot || !routine_.type) return unknown_type;
  if (routine_.type->runtime && changed_since(*routine_.type->runtime, *routine_.group)) return unknown_type;
  const std::vector<OBDATA>& image = routine_.type->image;
  return field < image.size() ? known_type(image[field]) : unknown_type;
}

// The field or item that the last instruction reads counts as such a number only if the run makes sure of it. False:
// the last instruction reads neither.
bool Decoder::make_read_as(uint16_t type) {
  Ins& read = code_.code.back();
  const bool field = read.label == ins_labels[ins_GET_FIELD];
  if (!field && read.label != ins_labels[ins_GET_ITEM]) return false;
  read.label = ins_labels[field ? ins_GET_FIELD_AS : ins_GET_ITEM_AS];
  read.c1 = type;
  return true;
}

// Whether the last instruction reads that value, and now makes sure that it is an object.
bool Decoder::reads_object(const Operand& value) {
  const int32_t last = int32_t(code_.code.size()) - 1;
  if (value.where != Operand::temporary || value.read != last) return false;
  Ins& read = code_.code.back();
  if (read.a != off(value.slot)) return false;
  const bool field = read.label == ins_labels[ins_GET_FIELD];
  if (!field && read.label != ins_labels[ins_GET_ARGUMENT]) return false;
  read.label = ins_labels[field ? ins_GET_FIELD_OBJECT : ins_GET_ARGUMENT_OBJECT];
  return true;
}

// The object may end with this read, if it only was the result of a call.
void Decoder::read_field(const uint16_t* op) {
  const size_t i = stack_.size() - 2;
  const uint16_t index = field_index(top());
  field_ = uint32_t(top().value);
  uint16_t type = field_type(stack_[i], index);
  const bool last = stack_[i].owns;  // perhaps nobody else has the object, and it ends now
  const uint16_t result = own_slot(i);
  const uint16_t object = object_slot(i);
  if (last) emit(ins_LAST_READ, 0, off(object));
  emit(ins_GET_FIELD, off(result), off(object), index, 0);
  if (type == unknown_type && (op[0] == SM_DOT_DOUBLE || op[0] == SM_DOT_LONGLONG)) {
    type = op[0] == SM_DOT_DOUBLE ? type_double : type_longlong;
    make_read_as(type);
  }
  const int32_t read = int32_t(code_.code.size()) - 1;
  pop(2);
  push_result(type);
  top().read = read;
  top().foreign = !is_word(type);
  top().owns = last && !is_word(type);
  top().call = last ? read - 1 : -1;
  if (type == known_array) top().items = known_items(routine_.type->image[index]);
}

// The field to assign to stays a description until the value is there.
void Decoder::field_place(const uint16_t* op) {
  const size_t i = stack_.size() - 2;
  Operand field;
  field.where = Operand::field;
  field.kind = 'r';
  field.value = field_index(top());
  field.reference = uint32_t(top().value);
  field.notify = op[1] == 2;
  field.type = field_type(stack_[i], uint16_t(field.value));
  field.slot = object_slot(i);
  field.foreign = stack_[i].foreign;
  field.lasting = stack_[i].lasting;
  field.of_last = stack_[i].owns;
  pop(2);
  if (op[1]) push(field);
}

// When something has been stored in a field whose object nobody else may have, the object can end.
void Decoder::let_go(const Operand& target) {
  if (target.where == Operand::field && target.of_last) emit(ins_DROP, off(target.slot), true);
}

// ---- Array items

// Whether the instruction behind a subscript reads the item; it may be missing.
static bool reads_item(const uint16_t* use) {
  if (!use) return false;
  switch (use[0]) {
    case SM_INDEX_ERR_CHK:
    case SM_INDEX_ERR_CHK_DBL:
    case SM_INDEX_ERR_CHK_LONGLONG:
    case SM_INDEX_ERR_CHK_DEC:
    case SM_INDEX_ERR_CHK_ANY:
    case SM_INDEX:  // these make an unbounded array grow
    case SM_INDEX_DOUBLE:
    case SM_INDEX_LONGLONG:
    case SM_INDEX_DEC:
    case SM_INDEX_ANY: return true;
    default: return false;
  }
}

// A subscript and the instruction that uses it are one step.
void Decoder::subscript(const uint16_t* op) {
  const uint16_t* next = next_op(op);
  const bool reads = reads_item(next);
  const bool stores = next && next[0] == SM_INDEX_LV;
  if (next && !hooked_ && refer_to_item(next)) return;
  if (hooked_ || (!reads && !stores)) return general(op);
  if (top(1).owns) return general(op);
  use_item(next, reads);
}

// One of several subscripts, with the bounds of its dimension. The last one gives the item's place, counted from 1.
void Decoder::subscript_of_several(const uint16_t* op) {
  const bool earlier = op[3];  // the place so far lies below
  const size_t subscript = stack_.size() - 3;
  const size_t result = subscript - earlier;
  const bool bounds_known = top().where == Operand::number && top(1).where == Operand::number;
  if (hooked_ || has_finally_ || !bounds_known || !result) return general(op);

  const uint16_t* next = next_op(op);
  const bool reads = reads_item(next);
  const bool stores = next && next[0] == SM_INDEX_LV;
  const bool last = (reads || stores) && !stack_[result - 1].owns;
  const uint32_t lower = uint32_t(top(1).value);
  const uint32_t stride = operand32(op);
  const int32_t upper = top().value;
  const uint16_t to = own_slot(result);
  const uint16_t before = earlier ? slot_of(result) : 0;
  const bool low_bits_tell = int32_t(lower) >= 0 && upper <= INT16_MAX;  // a negative subscript is too large then
  const uint16_t from = low_bits_tell ? low_bits_of(subscript) : slot_of(subscript);
  if (last && !earlier) {  // of a single one, the item itself is looked for
    emit(ins_ADDI_LONG, off(to), off(from), int32_t(1 - lower));
  } else if (!last || !joins_subscripts(to, from, int32_t(lower), upper, stride)) {
    emit(ins_SUBSCRIPT, off(to), off(from), off(before), last);
    emit_pointer(reinterpret_cast<const void*>(uint64_t(stride) << 32 | lower));
    code_.code.back().c = upper;
  }
  pop(3 + earlier);
  push_result(type_long, false);
  if (last) use_item(next, reads);
}

// The second of two subscripts, when the first was the last instruction: one does for both.
bool Decoder::joins_subscripts(uint16_t to, uint16_t from, int32_t lower, int32_t upper, uint32_t stride) {
  if (code_.code.size() < 2) return false;
  const Ins first = code_.code.end()[-2];
  if (first.label != ins_labels[ins_SUBSCRIPT] || first.a != off(to) || first.c) return false;
  // The word behind it has the dimension: the stride above the lower bound, and the upper bound.
  const Ins shape = code_.code.back();
  const uint64_t dimension = reinterpret_cast<uintptr_t>(shape.label);
  if (dimension >> 32 != 1) return false;
  const int32_t first_lower = int32_t(dimension);
  const int64_t last = int64_t(shape.c) - first_lower;
  const int64_t second_last = int64_t(upper) - lower;
  if (last != uint16_t(last) || second_last != uint16_t(second_last)) return false;
  take_back(2);
  emit(ins_SUBSCRIPTS, off(to), first.b, off(from), 0);
  emit_pointer(nullptr);
  const TwoDimensions both{{first_lower, lower}, {uint16_t(last), uint16_t(second_last)}, stride};
  std::memcpy(static_cast<void*>(&code_.code.back()), &both, sizeof both);
  return true;
}

// Only one item of the array is wanted, or its bounds. So if it is a field of an object in another session, the other
// items needn't travel.
void Decoder::uses_part(const Operand& array) {
  if (array.read >= 0) code_.at[size_t(array.read)].wants_item = true;
}

// A package for an item of a variable or a field, perhaps of one that has come as a package itself.
bool Decoder::refer_to_item(const uint16_t* next) {
  const bool of_field = next[0] == SM_DOT_FLD_UPDATE_INDEX_RP;
  if (!of_field && next[0] != SM_INDEX_RP) return false;
  const size_t owner = stack_.size() - 2 - of_field;
  const Operand& array = stack_[owner];
  const bool is_read = array.where == Operand::temporary && array.read >= 0;
  uint16_t from = array.slot;
  uint16_t field = 0;
  if (of_field) {
    field = field_index(top(1));
    field_ = uint32_t(top(1).value);
    from = slot_of(owner);
  } else if (is_read && code_.code[size_t(array.read)].label == ins_labels[ins_GET_ARGUMENT]) {
    from = uint16_t(code_.code[size_t(array.read)].b / slot_words);
  } else {
    const bool is_variable = array.where == Operand::frame && array.of_variable && array.type == known_array;
    if (!is_variable || frame_.initial[array.slot - 1u].flags & mode_mask) return false;
  }
  const uint16_t result = own_slot(owner);
  const uint16_t index = slot_of(stack_.size() - 1);
  emit(ins_ITEM_REF, off(result), off(from), field, off(index));
  pop(2 + of_field);
  push_result(unknown_type, false);
  describe_made(top(), next);
  top().kind = 'r';
  skip_to(next + 1);
  return true;
}

// The stack holds an array and a place in it, counted from 1.
void Decoder::use_item(const uint16_t* next, bool reads) {
  const size_t array = stack_.size() - 2;
  const uint16_t item = stack_[array].items;
  uses_part(stack_[array]);
  const uint16_t result = own_slot(array);
  const uint16_t from = slot_of(array);
  if (reads) {
    const uint16_t index = slot_of(array + 1);
    emit(item == known_object ? ins_GET_OBJECT : ins_GET_ITEM, off(result), off(from), off(index), 0);
    if (is_word(item)) make_read_as(item);
    pop(2);
    push_result(item);
    top().foreign = !is_word(item);
    if (next[0] == SM_INDEX_ERR_CHK_DEC || next[0] == SM_INDEX_DEC) show_decimal();
    if (next[0] == SM_INDEX_ERR_CHK_ANY || next[0] == SM_INDEX_ANY) emit(ins_MOVE_ANY, off(result), off(result));
  } else {
    Operand place;
    place.where = Operand::item;
    place.kind = 'i';
    place.type = item;
    place.lasting = stack_[array].lasting;
    place.slot = from;
    place.index = slot_of(array + 1);
    place.wide = stack_[array + 1].where == Operand::temporary;
    pop(2);
    push(place);
  }
  skip_to(next + 1);
}

// ---- Assignments

// What a value is assigned to lies below it on the stack, and decides about the instruction.
void Decoder::assign(const uint16_t* op) {
  opcode_ = op[0] | (copies_ ? assign_copy : 0);
  copies_ = false;
  const Operand& target = top(1);
  const uint16_t type = number_type(op[0]);
  if (target.where == Operand::variable) return assign_variable(op);
  if (target.where == Operand::field) {
    const Operand field = target;
    assign_field(op);
    return let_go(field);
  }
  const bool word = type != unknown_type && width_of(type);
  if (word && target.where == Operand::link) {
    emit(ins_SET_VARIABLE, off(slot_of(stack_.size() - 1)), stored_type(type), target.value);
    return pop(2);
  }
  if (word && target.where == Operand::item) {
    const uint16_t stored = stored_type(type);
    emit(ins_SET_ITEM, off(slot_of(stack_.size() - 1)), off(target.slot), off(target.index), stored);
    return pop(2);
  }
  if (target.where == Operand::item) {
    const uint16_t value = value_slot(op);
    const bool is_decimal = op[0] == SM_ASSIGN_DEC || is_decimal_change(op[0]);
    const InsCode store = is_decimal ? ins_SET_DECIMAL_ITEM : ins_ASSIGN_ITEM;
    const uint32_t how = opcode_ | (top().of_variable ? assign_of_variable : 0);
    emit(store, off(value), off(target.slot), off(target.index), how);
    return pop(2);
  }
  general(op);
}

// What the place of an assignment holds, as far as that is known: booleans and characters are assigned as integers.
uint16_t Decoder::stored_type(uint16_t assigned) const {
  const uint16_t target = stack_.end()[-2].type;
  const uint16_t value = stack_.back().type;
  if (is_word(target)) return target;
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

// A variable that takes any number of places can get a decimal from the instruction that makes it.
bool Decoder::calculates_into(uint16_t variable) {
  const OBDATA& declared = frame_.initial[variable - 1u];
  const bool takes_all = known_[variable] == type_decimal && (declared.flags & places_mask) == places_mask;
  if (!takes_all || variable <= routine_.parameters) return false;
  if (has_try_ || stack_.size() != 2) return false;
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
    if (width_of(known_[variable]) != width_of(type)) throw BadCode("an assignment of another type");
    return assign_word(op, variable);
  }
  const uint16_t value = value_slot(op);
  if (op[0] == SM_ASSIGN_DEC && calculates_into(variable)) return pop(2);
  const bool of_variable = top().of_variable;
  const bool object = op[0] == SM_ASSIGN_OBINST && known_[variable] == known_object;
  const bool sure = top().type == known_object;
  pop(2);
  before_change(variable);
  if (object && sure && opcode_ == op[0]) {
    emit(ins_ASSIGN_OBJECT, off(variable), off(value));
  } else {
    settle();
    InsCode code = op[0] == SM_ASSIGN_DEC ? ins_SET_DECIMAL : ins_ASSIGN;
    if (object && opcode_ == op[0]) code = ins_ASSIGN_CHECKED;
    emit(code, off(variable), off(value), opcode_, of_variable);
  }
}

// Stores a number in a variable of the frame, if possible by the instruction that has just made it.
void Decoder::assign_word(const uint16_t* op, uint16_t variable) {
  Operand value = top();
  const uint16_t declared = known_[variable];
  // An instruction that fails has a result, too, which a clause of a try statement mustn't find in the variable.
  bool can_go_there = just_made(value) && !has_try_ && declared != known_enumerated;
  if (can_go_there && value.type != declared) can_go_there = value.type == unknown_type && make_read_as(declared);
  const size_t before = code_.code.size();
  if (value.where == Operand::constant && value.type != declared) {
    value.slot = slot_of(stack_.size() - 1);
    value.where = Operand::temporary;
  }
  pop(2);
  before_change(variable);
  if (value.where == Operand::constant) return emit_constant(variable, value.node);
  if (value.where == Operand::number && declared < type_code_count) {
    emit(ins_LOAD, off(variable), declared, value.value);
  } else if (can_go_there && code_.code.size() == before) {
    send_last_to(variable);
    movable_ = -1;
  } else if (value.where == Operand::number) {
    emit(ins_LOAD, off(next_slot()), number_type(op[0]), value.value);
    emit(ins_STORE, off(variable), off(next_slot()));
  } else {
    const bool same = value.type == declared && declared != known_enumerated;
    const InsCode store = same ? ins_MOVE : ins_STORE;
    emit(value.narrow ? ins_INT_TO_LONG : store, off(variable), off(value.slot));
  }
}

// x = x + y, where x is a field: the two instructions that have made the sum become one that stores it, too.
bool Decoder::adds_to_field() {
  const Operand& field = top(1);
  if (!just_made(top()) || code_.code.size() < 2) return false;

  // The last instruction adds a number or a value to what the one before has read.
  const Ins sum = code_.code.back();
  const bool number = sum.label == ins_labels[ins_ADDI_LONG] && sum.c == int16_t(sum.c);
  const bool value = sum.label == ins_labels[ins_ADD_LONG] && sum.c != sum.a;
  if (!number && !value) return false;
  if (sum.b != sum.a) return false;

  // And that was the field.
  Ins& read = code_.code.end()[-2];
  if (read.label != ins_labels[ins_GET_FIELD] || read.a != sum.a) return false;
  if (read.b != off(field.slot) || read.c0 != field.value) return false;
  read.label = ins_labels[number ? ins_STEP_FIELD_LONG : ins_ADD_FIELD_LONG];
  read.a = uint16_t(sum.c);
  read.c1 = type_long;
  take_back();
  movable_ = -1;
  return true;
}

// Plain numbers have an instruction of their own. Storing other values may run scripts, so everything else on the stack
// is settled first.
void Decoder::assign_field(const uint16_t* op) {
  const uint16_t type = number_type(op[0]);
  const uint16_t value = value_slot(op);
  const Operand& field = top(1);
  const uint32_t reference = field.reference;
  field_ = reference;
  if (type == type_long && !field.notify && adds_to_field()) return pop(2);
  if (type != unknown_type && !field.notify) {
    emit(ins_SET_FIELD, off(value), off(field.slot), uint32_t(field.value), stored_type(type));
    return pop(2);
  }
  uint32_t how = opcode_;
  if (field.notify && op[0] != SM_ASSIGN_ARRAY) how |= assign_notify;
  if (top().of_variable) how |= assign_of_variable;
  const uint16_t object = field.slot;
  const uint32_t index = uint32_t(field.value);
  const bool is_decimal = op[0] == SM_ASSIGN_DEC || is_decimal_change(op[0]);
  const bool has_parts = op[0] != SM_ASSIGN_STRING && op[0] != SM_ASSIGN_TIME && !is_decimal;
  if (field.notify || has_parts) {  // scripts may run
    const Operand kept = top();
    pop();
    settle();
    push(kept);
  }
  field_ = reference;
  emit(is_decimal ? ins_SET_DECIMAL_FIELD : ins_ASSIGN_FIELD, off(value), off(object), index, how);
  pop(2);
}

namespace {

int32_t step_of(uint16_t op) { return opcode_info(op)->change == TargetChange::decrement ? -1 : 1; }

// The instruction that changes a field as `ins` changes a variable, or EXIT.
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
  const bool has_value = opcode_info(op[0])->takes == "tv";
  const Operand target = top(has_value);
  if (target.where == Operand::variable) return change_variable(op, ins, has_value);
  const bool item = target.where == Operand::item;
  const bool field = target.where == Operand::field && !target.notify;
  if (is_decimal_change(op[0]) && (item || field)) return assign(op);
  if (item && change_item(op, ins, has_value)) return;
  if (ins == ins_EXIT && field) take_place(stack_.size() - 1 - has_value);
  if (ins == ins_EXIT) return general(op);
  if (!field && target.where != Operand::link) return general(op);

  const uint16_t value = has_value ? slot_of(stack_.size() - 1) : 0;
  field_ = target.reference;
  const uint16_t result = uint16_t(own_slot(stack_.size()) + 1);
  const uint16_t type = number_type(op[0]);
  const int32_t by = has_value ? int32_t(off(value)) : step_of(op[0]);
  if (const InsCode grow = change_of_field(ins); field && grow != ins_EXIT) {
    emit(grow, uint16_t(by), off(target.slot), uint32_t(target.value), type);
    let_go(target);
    return pop(1 + has_value);
  }

  // Read, change and store again.
  if (field) emit(ins_GET_FIELD, off(result), off(target.slot), uint32_t(target.value), 0);
  else emit(ins_GET_VARIABLE, off(result), 0, target.value);
  emit(ins, off(result), off(result), by);
  if (field) emit(ins_SET_FIELD, off(result), off(target.slot), uint32_t(target.value), type);
  else emit(ins_SET_VARIABLE, off(result), type, target.value);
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

  const uint16_t by = uint16_t(own_slot(stack_.size()) + 1);
  const uint16_t value = has_value ? slot_of(stack_.size() - 1) : by;
  if (!has_value) emit(ins_LOAD, off(by), type, step_of(op[0]));
  const bool less = change == TargetChange::subtract;
  if (less) emit(whole ? ins_NEGATE_LONG : ins_NEGATE_DOUBLE, off(by), off(value));
  InsCode add = ins_ADD_ITEM_DOUBLE;
  if (type == type_integer) add = ins_ADD_ITEM_INT;
  if (type == type_long) add = ins_ADD_ITEM_LONG;
  emit(add, off(less ? by : value), off(target.slot), off(target.index), type);
  pop(1 + has_value);
  return true;
}

// The variable's own slot is both operand and result.
void Decoder::change_variable(const uint16_t* op, InsCode ins, bool has_value) {
  const uint16_t variable = top(has_value).slot;
  const uint16_t type = number_type(op[0]);
  if (ins != ins_EXIT && known_[variable] != type) throw BadCode("a compound assignment of another type");

  // A whole number that is added or subtracted can stand in the instruction.
  const Operand operand = top();
  const TargetChange change = opcode_info(op[0])->change;
  const bool whole_sum = ins != ins_EXIT && ins < ins_ADD_FLOAT && change != TargetChange::multiply;
  const bool is_number = operand.where == Operand::number && operand.value != INT32_MIN;
  const bool number = has_value && whole_sum && is_number;
  const uint16_t value = has_value && !number ? value_slot(op) : 0;
  const bool of_variable = has_value && top().of_variable;
  pop(1 + has_value);
  before_change(variable);
  if (ins == ins_EXIT) {
    emit(is_decimal_change(op[0]) ? ins_SET_DECIMAL : ins_CHANGE, off(variable), off(value), op[0], of_variable);
  } else if (number) {
    const bool add = change == TargetChange::add;
    const InsCode add_number = InsCode(add ? ins + 1 : ins - 1);  // ADD, ADDI and SUB follow each other
    emit(add_number, off(variable), off(variable), add ? operand.value : -operand.value);
  } else {
    emit(ins, off(variable), off(variable), has_value ? int32_t(off(value)) : step_of(op[0]));
  }
}

// For a compound assignment. The stack before and after: target, value -> target, what the target holds, value.
void Decoder::duplicate_target(const uint16_t* op) {
  const size_t i = stack_.size() - 2;
  const Operand target = stack_[i];
  const bool quiet_field = target.where == Operand::field && !target.notify;
  if (target.where != Operand::variable && !quiet_field) return general(op);
  if (top().where == Operand::to_decimal) to_temporary(stack_.size() - 1);
  Operand value = top();
  pop();
  Operand current;
  current.type = target.type;
  if (target.where == Operand::variable) {
    current.where = Operand::frame;
    current.slot = target.slot;
    current.of_variable = true;
    current.type = known_[target.slot];
  } else {
    current.slot = next_slot();
    current.foreign = !is_word(current.type);
  }
  push(current);
  if (value.where == Operand::temporary) {
    const uint16_t own = next_slot();
    if (just_made(value)) send_last_to(own);
    else if (value.slot != own) emit(ins_MOVE_OUT, off(own), off(value.slot));
    value.slot = own;
  }
  push(value);
  field_ = target.reference;
  if (target.where == Operand::field)
    emit(ins_GET_FIELD, off(current.slot), off(target.slot), uint32_t(target.value), 0);
}

}  // namespace kx

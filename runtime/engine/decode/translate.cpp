// From p-code to the loop's instructions: values, arithmetic, comparisons, jumps.
#include <algorithm>

#include "runtime/classes/classes.h"
#include "runtime/engine/calls/from_scripts.h"
#include "runtime/engine/compute_values.h"
#include "runtime/engine/decode/decode.h"
#include "runtime/engine/rebind.h"
#include "runtime/typedef/ids/types.h"
#include "runtime/values/values.h"

namespace kx {
namespace {

// In the list of instructions, each one that compares two numbers is followed by the jumps on that comparison
// (KX_RELATION). These numbers, added to the InsCode of the comparison, give the jump.
constexpr int jump_not = 1;
constexpr int jump_back = 2;
constexpr int with_number = 2;  // added to one of the other two: the number on the right stands in the instruction

// Which jump an instruction is, in the numbers above; 0: the comparison itself, -1: none of these.
int relation_form(InsCode code) {
  constexpr int forms_of_each = 5;  // the comparison itself, and the two jumps without and with a number
  const bool compares = code >= ins_EQ_INT && code < ins_INT_TO_INT;
  return compares ? (code - ins_EQ_INT) % forms_of_each : -1;
}

// Whether the instruction only makes a number of one or two others: arithmetic, or a conversion. For each type of whole
// numbers, the list has arithmetic first and then the two instructions that end a for loop (KX_INTEGER_INS).
bool only_calculates(InsCode code) {
  constexpr int per_type = ins_ADD_UINT - ins_ADD_INT;
  const bool whole = code >= ins_ADD_INT && code < ins_ADD_FLOAT;
  if (whole) return (code - ins_ADD_INT) % per_type < ins_NEXT_INT - ins_ADD_INT;
  const bool real = code >= ins_ADD_FLOAT && code < ins_EQ_INT;
  return real || code >= ins_INT_TO_INT;
}

bool has_opcode(const uint16_t* op, std::initializer_list<Opcode> list) { return std::ranges::count(list, op[0]) > 0; }

// Whether the assignment to this target has an instruction of its own, which can copy a structure straight into its
// place.
bool can_copy_into(const Operand& target) {
  return target.where == Operand::variable || target.where == Operand::field || target.where == Operand::item;
}

// Whether a function without an object is called, and not posted. In front of the call lies the instruction that names
// the function's class: three words, the last of which is the class.
bool calls_function_now(const uint16_t* op) {
  return opcode_info(op[0])->is(OpFact::calls_function) && !(op[3] & call_posted) && op[-3] == SM_PUSH_FUNC_CLASS;
}

}  // namespace

const uint16_t* Decoder::next_op(const uint16_t* op) const {
  const size_t next = behind(op);
  if (next >= block_.code.size() || verified_.targets[next]) return nullptr;
  return &block_.code[next];
}

// When `op` has run, `depth` values lie on the stack. The one at `index` is asked about.
const uint16_t* Decoder::taker_of(const uint16_t* op, size_t depth, size_t index) const {
  std::string takes;
  std::string leaves;
  for (op = next_op(op); op; op = next_op(op)) {
    takes.clear();
    leaves.clear();
    expand_stack_use(op, takes, leaves);
    const bool takes_value = depth <= takes.size() + index;  // the value is among the topmost ones, which `op` takes
    if (takes_value) return op;
    depth += leaves.size() - takes.size();
  }
  return nullptr;
}

// Whether a copy can be left out, since the value in that place of the stack only goes to a script as an argument.
bool Decoder::lends(const uint16_t* copy, size_t index) const {
  const Operand& value = stack_[index];
  if (value.lies_in_frame() && value.changeable) return false;
  const uint16_t* taker = taker_of(copy, stack_.size(), index);
  if (!taker) return false;
  // The value may change before the call, if scripts can run until then.
  for (const uint16_t* op = next_op(copy); value.changeable && op != taker; op = next_op(op)) {
    const OpcodeInfo& info = *opcode_info(op[0]);
    if (info.is(OpFact::runs_scripts) && !info.is(OpFact::spares_stack)) return false;
  }
  if (opcode_info(taker[0])->is(OpFact::calls_object)) return !(taker[4] & (call_posted | call_by_name));
  const bool is_built_in = taker[-1] == ids::type::systemfunctions;
  return calls_function_now(taker) && !is_built_in;
}

// The array on top has bounds, and goes to a parameter without. Whether the called script can get a view of the array's
// items instead of a copy. Decimals and blobs must take the shape that the parameter declares, so they are copied, and
// so are structures.
bool Decoder::lends_items(const uint16_t* op) const {
  const Operand& array = stack_.back();
  if (!array.lies_in_frame() || !array.steady || array.type != known_array) return false;
  const OBDATA& declared = first_value(array.slot);
  if (declared.type != op[1]) return false;
  const bool shaped = declared.type == type_decimal || declared.type == type_blob;
  const bool structures = declared.flags & flag_autoinstantiate;
  if (shaped || structures) return false;
  return lends(op, stack_.size() - 1);
}

// Whether nothing is stored in the structure or array that is pushed here, and nobody else gets hold of it.
bool Decoder::only_reads(const uint16_t* push, bool structures) const {
  const uint16_t* next = next_op(push);
  const uint16_t* taker = taker_of(push, 1, 0);
  if (!next || !taker) return false;
  const bool is_copied = opcode_info(next[0])->family == OpFamily::copy && next[1] == 1;
  if (is_copied) {  // but a structure that is returned leaves its variable without a copy (copy_value)
    const uint16_t* const user = next_op(next);
    return !user || user[0] != SM_RETURN;
  }
  switch (taker[0]) {
    case SM_INDEX_ERR_CHK: return !structures || only_reads(taker, true);
    case SM_DOT: return only_reads(taker, true);  // the field may be a structure, too
    case SM_RETURN: return routine_.return_type < type_code_count && routine_.return_type != type_any;
    default: break;
  }
  const OpcodeInfo& info = *opcode_info(taker[0]);
  if (info.is(OpFact::takes_no_object)) return true;
  switch (info.family) {
    case OpFamily::arithmetic:
    case OpFamily::compare:
    case OpFamily::inline_function:
    case OpFamily::assign: return true;
    default: return false;
  }
}

bool Decoder::is_computation(const uint16_t* call) const {
  if (!calls_function_now(call) || call[-1] != ids::type::systemfunctions) return false;
  const BuiltIn function = find_built_in(session_, call[-1], call[1]);
  return value_computation_of(function.name, call[2], unknown_type).function;
}

// Whether the routine runs no other and stores only into its own variables, so that nothing else changes meanwhile.
bool Decoder::leaves_all_alone() const {
  const std::vector<uint16_t>& code = block_.code;
  for (size_t at = 0; at < code.size(); at += 1 + opcode_info(code[at])->operands) {
    if (!leaves_alone(&code[at])) return false;
  }
  return true;
}

bool Decoder::leaves_alone(const uint16_t* op) const {
  if (is_computation(op)) return true;
  // An assignment to a parameter can end the object that it held, whose destructor then runs.
  const bool takes_parameter = op[0] == SM_PUSH_LOCAL_VAR_LV && op[1] < routine_.parameters;
  if (takes_parameter) return known_type(frame_.initial[op[1]]) < first_class_type;
  return !opcode_info(op[0])->is(OpFact::reaches_out);
}

// Each row of opcodes.def becomes a case, which runs what stands in the column `how`. The words there, such as
// DECODE(push_this()), mean what is defined here.
void Decoder::translate(const uint16_t* op) {
  switch (op[0]) {
#define OP(number, name, operands, takes, leaves, family, facts, how, ...) \
  case name:                                                               \
    return how;
#define DECODE(step) step
#define COMPUTE_NUMBER(...) compute_number(op)
#define COMPUTE_VALUE(...) compute_value(op)
#define COMPUTE_ANY(...) compute_any(op)
#define HANDLER general(op)
#define NOTHING void()
#define RETIRED void(emit(ins_RAISE, 0, 0, err_damaged_code))
#include "runtime/engine/opcodes.inc"
    default: break;
  }
}

void Decoder::general(const uint16_t* op) {
  const OpcodeInfo& info = *opcode_info(op[0]);
  std::string takes;
  std::string leaves;
  expand_stack_use(op, takes, leaves);
  const size_t depth = stack_.size();
  size_t first = depth - takes.size();
  const bool uses_item = info.is(OpFact::uses_item);
  if (uses_item && op[0] != SM_INDEX_RP) needs_only_part(top(1));  // so another session needn't send the whole array

  // Some instructions work on a slot further below as well; op[1] says how far down.
  if (info.works_below()) first = std::min(first, depth - op[1]);
  const bool calls = info.is(OpFact::runs_scripts);
  if (uses_item) before_growth(op, first);
  if (calls) protect();
  flush(first);
  if (calls) keep_operands();  // the values that stay below get copies of their own
  emit(ins_GENERAL, offset(next_slot()), op[0], int32_t(op - block_.code.data()));

  const std::vector<Operand> taken(stack_.end() - takes.size(), stack_.end());
  pop(takes.size());
  for (size_t i = 0; i < leaves.size(); ++i) {
    Operand left;
    left.kind = leaves[i];
    const bool is_untouched = leaves[i] == 'a' || leaves[i] == 'l';  // an argument or a target that stays there
    if (is_untouched) left = taken[i];
    else describe_made(left, op);
    if (uses_item && left.kind == 'v') left.may_own = taken[0].may_own;  // as the array that the item was read from
    left.slot = next_slot();
    stack_.push_back(left);
  }
  if (info.changes_below()) describe_made(stack_[depth - op[1]], op);
}

// ---- Pushes

void Decoder::push_this() {
  Operand operand;
  operand.where = Operand::frame;
  operand.type = known_object;
  operand.steady = true;
  push(operand);
}

void Decoder::push_variable(const uint16_t* op) {
  if (op[1] >= frame_.variable_slot.size()) throw BadCode("a variable that doesn't exist");
  Operand operand;
  operand.where = Operand::frame;
  operand.slot = frame_.variable_slot[op[1]];
  operand.type = slot_types_[operand.slot];
  if (operand.type == known_reference) throw BadCode("a reference is read as a value");
  if (operand.type == known_array) operand.items = known_items(first_value(operand.slot));
  operand.changeable = shared_[operand.slot] && !held_in_node(operand.type);
  operand.steady = !operand.changeable;
  push(operand);
}

void Decoder::push_variable_place(const uint16_t* op) {
  push_variable(op);
  top().where = Operand::variable;
  top().kind = 'p';
}

// The value behind a parameter by reference.
void Decoder::push_argument(const uint16_t* op) {
  if (op[1] >= frame_.variable_slot.size()) throw BadCode("a variable that doesn't exist");
  emit(ins_GET_ARGUMENT, offset(next_slot()), offset(frame_.variable_slot[op[1]]), int32_t(pc_));
  push_fixed_result(unknown_type);
  top().read = int32_t(code_.code.size()) - 1;
  top().items = known_items(variable_behind(frame_.initial[op[1]]));
}

void Decoder::push_link(const uint16_t* op, Link::Kind variable, char kind) {
  const bool shared = variable == Link::shared_variable;
  const size_t variables = shared ? group()->shared.entries.size() : group()->globals.size();
  if (op[1] >= variables) throw BadCode("a shared or global variable that doesn't exist");
  const int32_t number = link({variable, group()->id, op[1]});
  const uint16_t type = shared ? known_type(group()->shared.entries[op[1]].node) : unknown_type;
  if (kind == 'v') {
    emit(ins_GET_VARIABLE, offset(next_slot()), 0, number);
    push_result(type);
    top().changeable = !held_in_node(type);
    return;
  }
  Operand operand;
  operand.where = Operand::link;
  operand.kind = kind;
  operand.value = number;
  operand.type = type;
  push(operand);
}

// Numbers that fit stand in the instruction that uses them; other constants may lie in the frame already.
void Decoder::push_constant(const OBDATA& value) {
  Operand constant;
  constant.type = known_type(value);
  constant.where = Operand::constant;
  constant.node = value;
  constant.steady = true;
  const bool fits_instruction = value.type < type_code_count && flags_of_type(value.type) != flags_heap;
  if (fits_instruction && !value.is_null()) {
    constant.where = Operand::number;
    constant.value = int32_t(value.u);
  } else if (const int slot = constant_slot(value); slot >= 0) {
    constant.where = Operand::frame;
    constant.slot = uint16_t(slot);
  }
  push(constant);
}

void Decoder::push_enumerated(const uint16_t* op) {
  const bool is_built_in = class_kind(op[2]) != ClassKind::group;
  push_constant(node_enumerated(op[1], op[2], is_built_in ? session_->typedef_group_id : group()->id));
}

void Decoder::push_null(const uint16_t* op) {
  push_constant(node_null(op[1], op[1] >= first_class_type ? group()->id : no_group));
}

// Dates and datetimes are pushed alike. Only the instruction that copies the constant tells that it is a datetime.
void Decoder::push_date(const uint16_t* op) {
  const uint16_t* next = next_op(op);
  const bool has_time = next && next[0] == SM_COPY_CONST_DATETIME;
  push_pooled(op, has_time ? type_datetime : type_date);
}

// Pushes what only the next instruction can use: where a constant lies, or a function and its class.
void Decoder::push_reference(const uint16_t* op, Operand::Where where, char kind) {
  Operand operand;
  operand.where = where;
  operand.kind = kind;
  operand.value = int32_t(operand32(op));
  push(operand);
}

// A text, decimal, date or time, which lies among the constants.
void Decoder::push_pooled(const uint16_t* op, uint16_t type) {
  const uint32_t reference = operand32(op);
  void* payload = payload_constant(pool(reference), reference, type);
  if (!payload) throw BadCode("a constant lies outside its pool");
  push_constant(node_pointer(payload, type, mark_borrowed));
}

// ---- Arithmetic and comparison

// A constant operand stands in the instruction if there is a form for that: for each type, the list of instructions has
// ADD, ADDI and SUB one after the other. If a result of type long becomes an integer at once, only the lower bits of
// the operands are read, since the upper bits make no difference.
void Decoder::arithmetic(InsCode ins, uint16_t type, int sign) {
  const size_t right = stack_.size() - 1;
  const size_t left = right - 1;
  const uint16_t* next = next_op(&block_.code[pc_]);
  const bool becomes_integer = next && next[0] == SM_CNV_LONG_TO_INT && next[1] == 1;
  const bool low_bits_do = becomes_integer && ins >= ins_ADD_LONG && ins <= ins_MULT_LONG;
  const auto slot = [&](size_t i) { return low_bits_do ? low_bits_of(i) : slot_of(i); };
  const uint16_t result = own_slot(left);
  const Operand& first = stack_[left];
  const Operand& second = stack_[right];
  const bool ends_with_number = second.where == Operand::number;
  if (sign > 0 && first.where == Operand::number && !ends_with_number) {  // 1 + x is x + 1
    const InsCode add_number = InsCode(ins + 1);
    emit(add_number, offset(result), offset(slot(right)), first.value);
  } else if (sign && ends_with_number && second.value != INT32_MIN) {  // the lowest number has no opposite
    const InsCode add_number = InsCode(sign > 0 ? ins + 1 : ins - 1);
    emit(add_number, offset(result), offset(slot(left)), sign * second.value);
  } else if (ins == ins_MOD_LONG && ends_with_number && second.value > 0) {
    emit(ins_MODI_LONG, offset(result), offset(slot_of(left)), second.value);
  } else {
    const uint16_t a = slot(left);
    const uint16_t b = slot(right);
    emit(ins, offset(result), offset(a), int32_t(offset(b)));
  }
  pop(2);
  push_result(type);
}

// Numbers are divided as doubles. But if a long is divided by a whole constant, and only the whole part of the result
// is wanted, a division of longs gives the same. False: this is another division.
bool Decoder::divide_whole(const uint16_t* op) {
  const uint16_t* next = next_op(op);
  if (!next || !has_opcode(next, {SM_CNV_DOUBLE_TO_LONG, SM_CNV_DOUBLE_TO_INT}) || next[1] != 1) return false;
  if (hooked_ || !just_made(top(1))) return false;

  // The divisor: a constant from 1 on, without a fraction.
  const Operand& by = top();
  OBDATA divisor;
  if (by.where == Operand::constant) divisor = by.node;
  else if (is_frame_constant(by)) divisor = first_value(by.slot);
  else return false;
  if (divisor.type != type_double) return false;
  const bool fits = divisor.d >= 1 && divisor.d <= INT32_MAX;
  if (!fits || divisor.d != int32_t(divisor.d)) return false;

  // What is divided: a long that was only made a double for this.
  const Ins widened = code_.code.back();
  if (widened.label != ins_labels[ins_LONG_TO_DOUBLE]) return false;
  take_back();
  pop(2);
  emit(ins_DIVI_LONG, offset(next_slot()), widened.b, int32_t(divisor.d));
  push_result(type_long);
  skip(next);
  if (next[0] == SM_CNV_DOUBLE_TO_INT) unary(ins_LONG_TO_INT, type_integer);
  return true;
}

void Decoder::unary(InsCode ins, uint16_t type) {
  const size_t i = stack_.size() - 1;
  emit(ins, offset(own_slot(i)), offset(slot_of(i)));
  pop();
  push_result(type);
}

void Decoder::divide(const uint16_t* op) {
  if (!divide_whole(op)) arithmetic(ins_DIV_DOUBLE, type_double);
}

// The loop takes the root itself, but leaves nulls and negative numbers to the ordinary handler.
void Decoder::square_root() {
  const size_t i = stack_.size() - 1;
  emit(ins_SQRT, offset(own_slot(i)), offset(slot_of(i)), int32_t(pc_));
  pop();
  push_fixed_result(type_double);
}

void Decoder::compute_value(const uint16_t* op) {
  const ValueComputation known = value_computation_of(op[0]);
  const size_t operands = opcode_info(op[0])->takes.size();
  emit_value_computation(known, stack_.size() - operands);
  pop(operands);
  push_fixed_result(known.result);
  top().may_own = known.result == known_array;
}

// The function reads the operands where they lie, and is told which of them it needn't release.
void Decoder::emit_value_computation(const ValueComputation& known, size_t first) {
  const uint16_t result = own_slot(first);
  uint16_t slots[most_operands] = {};
  const size_t operands = stack_.size() - first;
  uint16_t staying = uint16_t(nothing_to_release << operands);  // a bit for each, also for operands that don't exist
  for (size_t i = 0; first + i < stack_.size(); ++i) {
    if (stays(stack_[first + i])) staying |= uint16_t(1 << i);
    slots[i] = slot_of(first + i);
  }
  emit(ins_COMPUTE_VALUE, offset(result), offset(slots[0]), offset(slots[1]), offset(slots[2]));
  emit_pointer(reinterpret_cast<const void*>(known.function));
  code_.code.back().a = staying & nothing_to_release;
}

void Decoder::compute_any(const uint16_t* op) {
  const bool converts = opcode_info(op[0])->family == OpFamily::convert;
  const AnyFunction function = any_function_of(op[0]);
  const size_t left = stack_.size() - (converts ? 1 : 2);
  const size_t right = stack_.size() - 1;
  const uint16_t result = own_slot(left);
  const bool in_place = stack_[left].where != Operand::temporary || stack_[left].slot == result;
  const bool converts_below = converts && op[1] != 1;
  if (!function || !in_place || converts_below) return general(op);
  const uint16_t a = slot_of(left);
  const uint16_t b = slot_of(right);
  const uint32_t at = emit(ins_COMPUTE_ANY, offset(result), offset(a), offset(b), 0);
  emit_pointer(reinterpret_cast<const void*>(function));
  general(op);
  code_.code[at].c1 = uint16_t(code_.code.size() - at);  // the short function leads over all that general() has emitted
}

// `ins` answers the question if nobody has to release the value.
void Decoder::ask(const uint16_t* op, InsCode ins, uint16_t type) {
  const size_t i = stack_.size() - 1;
  if (stack_[i].may_own) return general(op);
  emit(ins, offset(own_slot(i)), offset(slot_of(i)), int32_t(pc_));
  note_shown(i);
  pop();
  push_fixed_result(type);
}

void Decoder::upper_bound(const uint16_t* op) {
  if (op[1] != 1) return general(op);  // of another dimension than the first
  needs_only_part(top());
  ask(op, ins_UPPER_BOUND, type_long);
}

// isnull(): a value that nobody else has may be an object, which then ends with the question. Only the ordinary handler
// does that.
void Decoder::test_null(const uint16_t* op) {
  if (top().may_own) general(op);
  else compute_value(op);
}

void Decoder::pass_items(const uint16_t* op) {
  if (lends_items(op)) compute_value(op);
  else general(op);
}

// The conversion of an integer to a long is put off (Operand::narrow), since whoever reads only the lower bits
// (low_bits_of) can take the integer as it is.
void Decoder::convert(const uint16_t* op, InsCode ins, uint16_t type) {
  if (!op[1] || op[1] > stack_.size()) throw BadCode("a conversion reaches below the stack");
  const size_t i = stack_.size() - op[1];
  Operand& number = stack_[i];
  if (ins == ins_LONG_TO_INT && op[1] == 1 && makes_integer()) return;
  if (ins == ins_INT_TO_LONG) {
    if (number.type == unknown_type && just_made(number) && make_read_as(type_integer)) number.type = type_integer;
    const bool has_slot = number.where == Operand::temporary || number.lies_in_frame();
    const bool can_wait = has_slot || number.where == Operand::number;
    if (number.type == type_integer && can_wait) {
      number.type = type_long;
      number.narrow = number.where != Operand::number;
      number.value = int16_t(number.value);
      return;
    }
  }
  const uint16_t own = own_slot(i);
  const uint16_t from = slot_of(i);
  emit(ins, offset(own), offset(from));
  number = Operand();
  number.slot = own;
  number.type = type;
  if (op[1] == 1) movable_ = int64_t(code_.code.size()) - 1;
}

// If the top value is a sum, difference or product of longs, the instruction for integers makes the integer at once.
bool Decoder::makes_integer() {
  if (!just_made(top())) return false;
  const InsCode made = ins_code(code_.code.back().label);
  if (made < ins_ADD_LONG || made > ins_NEGATE_LONG) return false;
  const int operation = made - ins_ADD_LONG;  // the operations have the same order for each type
  code_.code.back().label = ins_labels[ins_ADD_INT + operation];
  top().type = type_integer;
  return true;
}

// Converts to or from a decimal. Instructions on decimals take other numbers, too, so to make a decimal, nothing has to
// be done yet.
void Decoder::convert_by(const NumberComputation& known, const uint16_t* op) {
  if (!op[1] || op[1] > stack_.size()) throw BadCode("a conversion reaches below the stack");
  const size_t i = stack_.size() - op[1];
  Operand converted;
  converted.type = known.result;
  if (known.function == to_decimal) {
    converted.slot = slot_of(i);
    converted.where = Operand::to_decimal;
    stack_[i] = converted;
  } else if (op[1] == 1) {
    compute_number(known, i, 1);
  } else {
    const uint16_t from = number_slot(i);
    converted.slot = own_slot(i);
    emit(ins_COMPUTE_NUMBER, offset(converted.slot), offset(from));
    emit_pointer(reinterpret_cast<const void*>(known.function));
    stack_[i] = converted;
  }
}

void Decoder::compute_number(const uint16_t* op) {
  const NumberComputation known = number_computation_of(op[0]);
  const OpcodeInfo& info = *opcode_info(op[0]);
  if (info.family == OpFamily::convert) return convert_by(known, op);
  compute_number(known, stack_.size() - info.takes.size(), info.takes.size());
}

// The operands from `first` on become a result; `number` stands in the instruction. If the only operand has just been
// computed by such an instruction, too, the two may become one (joined).
void Decoder::compute_number(const NumberComputation& known, size_t first, size_t operands, int number) {
  const uint16_t result = own_slot(first);
  const NumberFunction last = operands == 1 && just_made(top()) ? last_number_function() : nullptr;
  const NumberFunction both = last ? joined(last, known.function) : nullptr;
  if (both) {
    Ins& ins = code_.code[size_t(movable_)];
    ins.c1 |= uint16_t(number);  // at most one of the two steps has a number
    code_.code.back().label = reinterpret_cast<const void*>(both);
  } else {
    const uint16_t x = number_slot(first);
    const uint16_t y = operands == 2 ? number_slot(first + 1) : x;
    emit(ins_COMPUTE_NUMBER, offset(result), offset(x), offset(y), uint32_t(number));
    emit_pointer(reinterpret_cast<const void*>(known.function));
  }
  stack_.resize(first);
  push_result(known.result);
  movable_ = int64_t(code_.code.size()) - 2;  // the instruction has two cells
  top().self_contained = known.result == type_decimal;
}

// A comparison and the jump that it decides on become one instruction. `relation`: the instruction for the comparison
// alone.
void Decoder::compare(const uint16_t* op, InsCode relation, uint16_t type) {
  if (!hooked_ && (counting_loop(op, relation, type) || stepping_loop(op, relation))) return;
  const size_t right = stack_.size() - 1;
  const size_t left = right - 1;
  const uint16_t* next = next_op(op);
  while (next && superfluous_.contains(uint32_t(next - block_.code.data()))) next = next_op(next);
  const bool is_alone = left == 0;
  const EarlyDecision early = is_alone && !hooked_ ? early_decision() : EarlyDecision();
  const bool forward = next && next[0] == SM_JUMPFALSE && next[1] / 2 > pc_;
  const bool back = next && next[0] == SM_JUMPTRUE && next[1] / 2 <= pc_;
  const bool is_in_frame = constant_slot(node_long(stack_[right].value)) >= 0;
  const bool has_number = stack_[right].where == Operand::number && !is_in_frame;
  const uint16_t result = own_slot(left);
  const uint16_t left_slot = slot_of(left);
  const bool decides = forward || back || early;
  if (hooked_ || !decides) {  // the comparison only gives a value
    const uint16_t right_slot = slot_of(right);
    emit(relation, offset(result), offset(left_slot), int32_t(offset(right_slot)));
    pop(2);
    return push_result(type_boolean);
  }

  const int32_t number_or_slot = has_number ? stack_[right].value : int32_t(offset(slot_of(right)));
  pop(2);
  flush();
  if (early) {
    const int form = (early.when ? jump_back : jump_not) + (has_number ? with_number : 0);
    superfluous_.insert(early.joined);
    return jump(emit(InsCode(relation + form), offset(left_slot), 0, number_or_slot), early.target, OpenJump::b);
  }
  const std::optional<uint32_t> out = forward ? way_out(next) : std::nullopt;
  const bool when_not = forward && !out;  // the way out of a loop is taken when the comparison holds
  const int form = (when_not ? jump_not : jump_back) + (has_number ? with_number : 0);
  jump(emit(InsCode(relation + form), offset(left_slot), 0, number_or_slot), out.value_or(next[1] / 2), OpenJump::b);
  skip(out ? next_op(next) : next);  // the way out is a second jump
}

// The end of a for loop: one instruction compares the variable with its limit, steps it by one, and goes back. False:
// this comparison doesn't end such a loop.
bool Decoder::counting_loop(const uint16_t* op, InsCode relation, uint16_t type) {
  constexpr int per_type = ins_ADD_UINT - ins_ADD_INT;  // instructions for each type of whole numbers
  static constexpr uint16_t types[] = {type_integer, type_uint, type_long, type_ulong, type_longlong};
  static constexpr uint16_t increments[] = {SM_INCR_INT, SM_INCR_UINT, SM_INCR_LONG, SM_INCR_ULONG, SM_INCR_LONGLONG};
  static constexpr InsCode below[] = {ins_LT_INT, ins_LT_UINT, ins_LT_LONG, ins_LT_ULONG, ins_LT_LONGLONG};
  const auto which = std::ranges::find(types, type) - types;
  if (which == std::ssize(types) || relation != below[which] || stack_.size() != 2) return false;

  // After the comparison: the place of the variable, its increment, and the jump back.
  const uint16_t* place = next_op(op);
  if (!place || place[0] != SM_PUSH_LOCAL_VAR_LV || place[1] >= frame_.variable_slot.size()) return false;
  const uint16_t* step = next_op(place);
  if (!step || step[0] != increments[which] || step[1]) return false;
  const uint16_t* again = next_op(step);
  if (!again || again[0] != SM_JUMPTRUE || again[1] / 2 > pc_) return false;

  const Operand& variable = stack_[0];
  const Operand& limit = stack_[1];
  const bool steps_compared = variable.lies_in_frame() && variable.slot == frame_.variable_slot[place[1]];
  if (!steps_compared || slot_types_[variable.slot] != type) return false;

  const uint16_t stepped = variable.slot;
  const bool has_number = limit.where == Operand::number;
  const int32_t number_or_slot = has_number ? limit.value : int32_t(offset(slot_of(1)));
  pop(2);
  const InsCode next = InsCode((has_number ? ins_NEXTI_INT : ins_NEXT_INT) + which * per_type);
  jump(emit(next, offset(stepped), 0, number_or_slot), again[1] / 2, OpenJump::b);
  skip(again);
  return true;
}

// The end of a for loop that steps a long by another number than one. The compiler has made its limit one step nearer.
// False: this comparison doesn't end such a loop.
bool Decoder::stepping_loop(const uint16_t* op, InsCode relation) {
  const bool down = relation == ins_GE_LONG || relation == ins_GE_LONGLONG;
  if (!down && relation != ins_LE_LONG && relation != ins_LE_LONGLONG) return false;
  if (stack_.size() != 2) return false;

  // After the comparison: the place of the variable, the step, its addition, and the jump back.
  const uint16_t* place = next_op(op);
  if (!place || place[0] != SM_PUSH_LOCAL_VAR_LV || place[1] >= frame_.variable_slot.size()) return false;
  const uint16_t* by = next_op(place);
  if (!by || by[0] != SM_PUSH_CONST_LONG) return false;
  const uint16_t* add = next_op(by);
  if (!add || add[0] != SM_ADDASSIGN_LONG || add[1]) return false;
  const uint16_t* again = next_op(add);
  if (!again || again[0] != SM_JUMPTRUE || again[1] / 2 > pc_) return false;

  const int32_t step = int32_t(operand32(by));
  const uint16_t variable = frame_.variable_slot[place[1]];
  const bool leads_to_limit = down ? step < 0 : step > 0;
  const bool fits_instruction = step == int16_t(step);
  if (!leads_to_limit || !fits_instruction || slot_types_[variable] != type_long) return false;

  const bool wide = relation == ins_GE_LONGLONG || relation == ins_LE_LONGLONG;
  const bool has_number = top().where == Operand::number;
  if (wide) {  // the variable was made a longlong for the comparison: that isn't needed any more
    const Ins widened = code_.code.back();
    if (!just_made(stack_[0]) || widened.label != ins_labels[ins_LONG_TO_LONGLONG]) return false;
    if (widened.b != offset(variable)) return false;
    take_back();
  } else if (!has_number || !stack_[0].lies_in_frame() || stack_[0].slot != variable) {
    return false;
  }
  if (has_number) emit(ins_LOAD, offset(next_slot()), type_longlong, top().value);
  const uint16_t limit = has_number ? next_slot() : slot_of(1);
  pop(2);
  jump(emit(ins_NEXT_BY, offset(variable), 0, offset(limit), uint16_t(step)), again[1] / 2, OpenJump::b);
  skip(again);
  return true;
}

// ---- Control

// The compiler ends loops with SM_JUMPTRUE, and begins all other branches with SM_JUMPFALSE.
void Decoder::jump_if(const uint16_t* op) {
  if (op[0] == SM_JUMPTRUE) {
    const uint16_t condition = slot_of(stack_.size() - 1);
    pop();
    flush();
    return jump(emit(ins_JUMP_BACK_IF, offset(condition)), op[1] / 2, OpenJump::c);
  }
  const std::optional<uint32_t> out = hooked_ ? std::nullopt : way_out(op);
  jump_on_top(out.has_value(), out.value_or(op[1] / 2));
  if (out) skip(next_op(op));
}

// With `when` true, jumps if the condition on top is true; with `when` false, jumps unless it is true.
void Decoder::jump_on_top(bool when, uint32_t target) {
  if (top().where == Operand::number) {  // a constant condition, as in `while true`
    const bool value = uint16_t(top().value);
    pop();
    flush();
    if (value == when) jump(emit(target > pc_ ? ins_JUMP : ins_JUMP_BACK), target, OpenJump::c);
    return;
  }
  const NumberFunction last = just_made(top()) ? last_number_function() : nullptr;
  // If decimals were compared, the jump compares them itself. It is told at which outcomes, such as "less", it doesn't
  // jump.
  if (last && orders_of(last)) {
    const Ins compare = code_.code[size_t(movable_)];
    take_back(code_.code.size() - size_t(movable_));
    pop();
    flush();
    const uint32_t orders = when ? orders_of(last) ^ all_orders : orders_of(last);
    return jump(emit(ins_JN_DECIMALS, compare.b, 0, compare.c0, orders), target, OpenJump::b);
  }
  uint16_t condition = offset(slot_of(stack_.size() - 1));
  const bool negated = just_made(top()) && code_.code.back().label == ins_labels[ins_NOT];
  if (negated) {
    condition = code_.code.back().b;
    take_back();
  }
  pop();
  flush();
  InsCode code = when ? ins_JUMP_IF : ins_JUMP_UNLESS;
  if (negated) code = when ? ins_JUMP_IF_NOT : ins_JUMP_UNLESS_NOT;
  jump(emit(code, condition), target, OpenJump::c);
}

// In `if x then exit`, the conditional jump only leads over a second jump. This answers where the second one leads, so
// that a single instruction can do for both; nothing when there is no such second jump.
std::optional<uint32_t> Decoder::way_out(const uint16_t* jump) {
  const uint16_t* second = next_op(jump);
  if (!second || second[0] != SM_JUMP || jump[1] / 2u != behind(second)) return {};
  const uint32_t out = second[1] / 2;
  for (OpenJump& earlier : open_jumps_)  // the first part of an `or` leads to the second jump, too
    if (earlier.target == behind(jump)) earlier.target = out;
  return out;
}

// The jump that leads out of the loop which begins here, after a few instructions that only read and compute; or
// nothing.
std::optional<uint32_t> Decoder::test_of_loop(uint32_t head) const {
  constexpr InsCode reads[] = {
      ins_MOVE,     ins_GET_FIELD,        ins_GET_FIELD_AS, ins_GET_VARIABLE,   ins_GET_ARGUMENT,
      ins_GET_ITEM, ins_GET_ITEM_AS,      ins_GET_OBJECT,   ins_UPPER_BOUND,    ins_COMPUTE_VALUE,
      ins_LOAD,     ins_GET_FIELD_OBJECT, ins_LOAD_CONST,   ins_COMPUTE_NUMBER, ins_GET_ARGUMENT_OBJECT};
  constexpr uint32_t most_cells = 6;  // a longer test isn't repeated
  const uint32_t end = std::min(head + most_cells, uint32_t(code_.code.size()));
  for (uint32_t at = head; at < end;) {
    const InsCode code = ins_code(code_.code[at].label);
    const int form = relation_form(code);
    const bool compares = form == jump_not || form == jump_not + with_number || code == ins_JN_DECIMALS;
    if (compares || code == ins_JUMP_UNLESS || code == ins_JUMP_UNLESS_NOT) return at;
    if (!only_calculates(code) && !std::ranges::count(reads, code)) break;
    at += length_of(code);
  }
  return {};
}

void Decoder::jump_to(uint32_t target) {
  flush();
  if (target > pc_) return jump(emit(ins_JUMP), target, OpenJump::c);
  const uint32_t head = uint32_t(where_[target]);
  const std::optional<uint32_t> test = hooked_ ? std::nullopt : test_of_loop(head);
  if (test) repeat_test(head, *test);
  else jump(emit(ins_JUMP_BACK), target, OpenJump::c);
}

// Instead of a jump back to the test that leads out of a loop: the test once more, the other way round. So each round
// has one jump less. The test and what it needs are the instructions from `head` to `last`.
void Decoder::repeat_test(uint32_t head, uint32_t last) {
  for (uint32_t at = head; at < last; ++at) {
    code_.code.push_back(Ins(code_.code[at]));
    code_.at.push_back(At(code_.at[at]));
  }
  const Ins test = code_.code[last];
  const uint32_t out = std::ranges::find(open_jumps_, last, &OpenJump::at)->target;
  const InsCode code = ins_code(test.label);
  const bool decimals = test.label == ins_labels[ins_JN_DECIMALS];
  const bool compares = decimals || relation_form(code) >= 0;
  uint32_t at;
  if (decimals) at = emit(ins_JN_DECIMALS, test.a, 0, test.c0, test.c1 ^ all_orders);
  // JUMP_IF and JUMP_IF_NOT have the same distance in the list.
  else at = emit(InsCode(code + jump_back - jump_not), test.a, 0, test.c);

  // Back to what follows the first test.
  const int32_t distance = int32_t(last) + 1 - int32_t(at);
  if (compares && distance != int16_t(distance)) throw BadCode("a loop is too long");
  if (compares) code_.code[at].b = uint16_t(distance);
  else code_.code[at].c = distance;
  // A jump out of the loop follows, unless the code after the loop comes next anyway. An `if` at the head of an
  // endless loop can lead back.
  if (out != next_) jump(emit(out > pc_ ? ins_JUMP : ins_JUMP_BACK), out, OpenJump::c);
}

void Decoder::push_try(const uint16_t* op) {
  flush();
  const uint32_t at = emit(ins_PUSH_TRY);
  jump(at, op[1] / 2, OpenJump::a);
  jump(at, op[2] / 2, OpenJump::b);
}

void Decoder::pop_try() {
  flush();
  emit(ins_POP_TRY);
}

void Decoder::gosub(const uint16_t* op) {
  flush();
  jump(emit(ins_GOSUB), op[1] / 2, OpenJump::c);
}

void Decoder::return_sub() {
  flush();
  emit(ins_RETURN_SUB);
}

void Decoder::drop_top(const uint16_t* op) {
  const Operand& operand = top();
  if (operand.where == Operand::temporary && !held_in_node(operand.type)) {
    const uint16_t slot = operand.slot;
    const InsCode release = operand.kind == 'r' ? ins_FREE_REF : ins_DROP;
    protect();
    const bool object_dies = op[0] == SM_LVALUE_EXPR;  // a call as a statement: nobody takes its result
    emit(release, offset(slot), object_dies);
  }
  pop();
}

void Decoder::return_value(const uint16_t* op) {
  const bool has_value = op[1];
  const bool lacks_value = op[2];
  if (lacks_value) {
    emit(ins_RAISE, 0, 0, err_no_result);
    return;
  }
  if (!has_value) {
    emit(ins_RETURN, 0, how_it_ends());
    return;
  }
  const uint16_t slot = slot_of(stack_.size() - 1);
  const Operand& value = top();
  const bool is_decimal = value.type == type_decimal && (!is_temporary(slot) || value.self_contained);
  const bool may_end_simply = how_it_ends() != ends_slowly;
  if (is_decimal && may_end_simply) {
    emit(ins_RETURN_DECIMAL, offset(slot), how_it_ends(), may_end_simply);
  } else {
    emit(return_ins(value.type), offset(slot), whose_result(value), may_end_simply);
  }
  pop();
}

InsCode Decoder::return_ins(uint16_t type) const {
  if (how_it_ends() == ends_slowly) return ins_RETURN_ANY;
  if (type == known_object) return ins_RETURN_OBJECT;
  if (!held_in_node(type) && type != unknown_type) return ins_RETURN_ANY;
  if (how_it_ends() == ends_releasing) return ins_RETURN_RELEASING;
  const bool may_overflow = routine_.return_type == type_real || routine_.return_type == type_double;
  return may_overflow || !held_in_node(type) ? ins_RETURN_CHECKED : ins_RETURN_NUMBER;
}

// Whether what is returned belongs to a variable, and if so, whether the variable ends with the routine.
uint16_t Decoder::whose_result(const Operand& value) const {
  if (is_temporary(value.slot)) return 0;
  const auto first_own = frame_.release.begin() + read_only_;  // read-only objects stay the caller's
  const bool ends = std::count(first_own, frame_.release.end(), value.slot);
  return ends ? return_ending : return_staying;
}

// ---- Strings and copies

// Joins two texts or blobs. With `x = x + y`, the text of x grows in place, wherever x is kept.
void Decoder::concatenate(const uint16_t* op) {
  // The compiler's next instruction ends the operands and takes the result. Here the joining does that itself.
  const uint16_t* next = next_op(op);
  if (!next || next[0] < SM_POP_POP || next[0] > SM_FREE_FREE) throw BadCode("a concatenation whose result is left");
  const size_t right = stack_.size() - 1;
  const size_t left = right - 1;
  const bool blobs = op[0] == SM_CAT_BINARY;
  const uint16_t* assignment = next_op(next);
  const uint16_t stores = blobs ? SM_ASSIGN_BLOB : SM_ASSIGN_STRING;
  const bool stored = left == 1 && assignment && assignment[0] == stores;  // below lies only the target
  const bool into_variable = stored && stack_[0].where == Operand::variable;
  if (stored && !into_variable && !stack_[0].notify && stack_[left].changeable) return append(assignment);

  const uint16_t result = own_slot(left);
  const uint16_t b = slot_of(right);
  const uint16_t a = slot_of(left);
  uint32_t how = blobs ? join_blobs : 0;
  if (!is_temporary(a)) how |= join_left_stays;
  if (!is_temporary(b)) how |= join_right_stays;
  if (into_variable) {
    emit(ins_APPEND, offset(stack_[0].slot), offset(a), offset(b), how);
    pop(3);
    return skip(assignment);
  }
  emit(ins_CAT, offset(result), offset(a), offset(b), how);
  pop(2);
  push_fixed_result(blobs ? type_blob : type_string);
  skip(next);
}

// `x = x + y`, where x is no variable of the frame. The stack holds the target, what may be its own value, and what is
// to be appended.
void Decoder::append(const uint16_t* assignment) {
  const Operand& target = stack_[0];
  if (target.where == Operand::field) {
    protect();
    field_ = target.reference;
    emit(ins_APPEND_FIELD, offset(stack_[1].slot), offset(target.slot), uint32_t(target.value), assignment[0]);
    let_go(target);
  } else {
    flush();
    emit(ins_APPEND_PLACE, offset(target.slot), 0, int32_t(assignment - block_.code.data()));
  }
  pop(3);
  skip(assignment);
}

// `x = x + y` of any values: if x holds a text or blob, that grows in place before the sum is made.
void Decoder::add_any(const uint16_t* op) {
  const uint16_t* next = next_op(op);
  const bool is_assigned = next && next[0] == SM_ASSIGN_ANY && stack_.size() == 3;
  if (is_assigned && !held_in_node(top().type)) {
    const bool variable = stack_[0].where == Operand::variable;
    flush(/*from=*/variable ? 1 : 0);  // the place of a variable needs no slot
    emit(ins_APPEND_ANY, offset(stack_[1].slot), offset(stack_[0].slot), /*is_place=*/!variable);
  }
  compute_any(op);
}

// The compiler makes copies of values that somebody is going to keep. But a value knows whether it is borrowed, and
// whoever keeps a borrowed value copies it then. So this only copies what could be changed in place before that. `op`
// says which operand to copy, counted from the top, which is 1.
void Decoder::copy_value(const uint16_t* op) {
  const uint16_t* next = next_op(op);
  const uint16_t next_code = next ? next[0] : uint16_t(SM_NOOP);
  const bool on_top = op[1] == 1;
  switch (op[0]) {
    case SM_COPY_ARRAY_INSTANCE:
      if (next_code == SM_ASSIGN_ARRAY || lends(op, stack_.size() - op[1])) return;
      break;
    case SM_COPY_LVALUE_BINARY:
      if (next_code == SM_ASSIGN_BLOB) return;
      break;
    case SM_COPY_LVALUE_ANY:
      if (next_code == SM_ASSIGN_ANY) return;
      break;
    case SM_COPY_STRUCTURE_INSTANCE: {
      if (lends(op, stack_.size() - op[1])) return;
      if (next_code == SM_RETURN && on_top && whose_result(top()) == return_ending) return;
      const bool is_assigned = next_code == SM_ASSIGN_OBINST || next_code == SM_ASSIGN_ANCESTOR;
      if (is_assigned && on_top && can_copy_into(top(1))) {
        copies_ = true;  // the assignment does it
        return;
      }
      break;
    }
    default: return;
  }
  const uint16_t type = top(op[1] - 1).type;
  general(op);
  top(op[1] - 1).type = type;
  top(op[1] - 1).changeable = type != known_array;
}

}  // namespace kx

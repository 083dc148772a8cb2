// What the decoder knows of the values that instructions take and leave. The verifier has only made sure that they are
// values, and no places or references; so code that is damaged in other ways is refused here.
//
// `op` points to an instruction of the p-code: op[0] is the opcode, the operand words follow. An ordinary handler is a
// function of runtime/engine/handlers/, for an instruction that the interpreter's loop leaves to it. `top()` is the
// description of the value on top of the stack (Operand in decode.h).
#include <algorithm>

#include "runtime/engine/decode/decode.h"

namespace kx {
namespace {

[[noreturn]] void refuse(const uint16_t* op, const char* why) {
  throw BadCode(std::string(rt_pcode_name_index(op[0])) + ": " + why);
}

// Whether the instruction is the form for values of type any.
bool is_any_form(const OpcodeInfo& info) { return info.name.find("_ANY") != std::string_view::npos; }

// How many of its top operands the instruction reads as numbers, which it overwrites without releasing them.
size_t numbers_taken(const uint16_t* op) {
  const OpcodeInfo& info = *opcode_info(op[0]);
  // clang-format off
  switch (op[0]) {
    case SM_JUMPTRUE: case SM_JUMPFALSE: case SM_NOT: case SM_CALC_UNBOUNDED_ARRAY_BOUND: case SM_CALC_SIMPLE_ARRAY_BOUND:
      return 1;
    case SM_AND: case SM_OR: case SM_CNV_STRING_TO_BOUNDED_CHARARRAY: return 2;
    case SM_CALC_COMPLEX_ARRAY_BOUND: return 3 + op[3];  // a subscript, two bounds, and perhaps the number so far
    case SM_TRANSFORM_BOUNDED_TO_BOUNDED: case SM_TRANSFORM_UNBOUNDED_TO_BOUNDED: case SM_TRANSFORM_ANY_TO_BOUNDED:
      return 2 * size_t(op[2]);  // the bounds of each dimension
    case SM_LOWERBOUND: case SM_UPPERBOUND: return op[1] - 1u;  // all but the array
    case SM_BLOB: return op[2] - 1u;                            // all but the first
    case SM_ISVALID: case SM_EQ_ARRAY: case SM_NE_ARRAY: case SM_EQ_OBINST: case SM_NE_OBINST: case SM_ASSIGN_ARRAY:
    case SM_ASSIGN_BLOB: case SM_ASSIGN_STRING: case SM_ASSIGN_TIME: case SM_ASSIGN_OBINST: case SM_ASSIGN_ANCESTOR:
      return 0;
    default: break;
  }
  // clang-format on
  switch (info.family) {
    case OpFamily::arithmetic:
    case OpFamily::compare:
    case OpFamily::inline_function:
      if (info.operands || is_any_form(info)) return 0;  // an operand word is about releasing texts
      return info.takes.size();
    case OpFamily::assign: return info.takes == "tv" && !is_any_form(info);  // a target and a value
    case OpFamily::array: return info.name.starts_with("SM_INDEX");
    default: return 0;
  }
}

// Whether the instruction converts one number into another value.
bool converts_number(const uint16_t* op) {
  const OpcodeInfo& info = *opcode_info(op[0]);
  if (info.family != OpFamily::convert || is_any_form(info)) return false;
  if (info.name.starts_with("SM_CNV_STRING")) return false;
  return op[0] != SM_CNV_CHARARRAY_TO_STRING && op[0] != SM_CNV_OBJECT_TO_DESCENDANT;
}

// Instructions that may free what variables have. So meanwhile no operand on the stack may still lie in a variable.
bool is_statement(uint16_t op) {
  const OpFamily family = opcode_info(op)->family;
  if (family == OpFamily::assign || family == OpFamily::sql) return true;
  return op == SM_CATCH_EXCEPTION || op == SM_DESTROY || op == SM_LVALUE_EXPR || op == SM_GOSUB;
}

// Whether an ordinary handler leaves a number.
bool makes_number(const uint16_t* op) {
  const OpcodeInfo& info = *opcode_info(op[0]);
  // clang-format off
  switch (op[0]) {
    case SM_CALC_UNBOUNDED_ARRAY_BOUND: case SM_CALC_SIMPLE_ARRAY_BOUND: case SM_CALC_COMPLEX_ARRAY_BOUND:
    case SM_LOWERBOUND: case SM_UPPERBOUND: case SM_ARRAY_BOUND_INFO: case SM_CATCH_EXCEPTION: case SM_LEN_STRING:
    case SM_LEN_BINARY: case SM_ASC: case SM_ISNULL: case SM_ISVALID: case SM_CNV_ANY_TO_INT: case SM_CNV_ANY_TO_LONG:
    case SM_CNV_ANY_TO_DOUBLE: case SM_CNV_ANY_TO_BOOL: return true;
    case SM_RAND_DOUBLE: case SM_RAND_LONGLONG: case SM_BLOB: return false;
    default: break;
  }
  // clang-format on
  const bool computes = info.family == OpFamily::arithmetic || info.family == OpFamily::inline_function;
  return info.family == OpFamily::compare || (computes && numbers_taken(op));
}

// The type of what an ordinary handler leaves, if that is no number.
uint16_t type_made_by(uint16_t op) {
  // clang-format off
  switch (op) {
    case SM_LEFTTRIM: case SM_RIGHTTRIM: case SM_TRIM: case SM_LOWER: case SM_UPPER: case SM_CNV_CHAR_TO_STRING:
    case SM_CNV_CHARARRAY_TO_STRING: return type_string;
    case SM_BLOB: return type_blob;
    case SM_BUILD_UNBOUNDED_ARRAYLIST: case SM_BUILD_BOUNDED_ARRAYLIST: case SM_CNV_STRING_TO_CHARARRAY:
    case SM_TRANSFORM_BOUNDED_TO_BOUNDED: case SM_TRANSFORM_BOUNDED_TO_UNBOUNDED: case SM_TRANSFORM_UNBOUNDED_TO_BOUNDED:
    case SM_CNV_STRING_TO_BOUNDED_CHARARRAY:
    case SM_TRANSFORM_UNBOUNDED_TO_UNBOUNDED: case SM_TRANSFORM_ANY_TO_BOUNDED: case SM_TRANSFORM_ANY_TO_UNBOUNDED:
      return known_array;
    default: return unknown_type;
  }
  // clang-format on
}

}  // namespace

// The instruction will read the operand as a number and overwrite it. Where the type isn't known yet, the run looks
// whether something that must be released would be lost by that.
void Decoder::expect_number(Operand& operand, const uint16_t* op) {
  const bool may_be_number = operand.type == unknown_type || operand.type == type_decimal || held_in_node(operand.type);
  if (!may_be_number) refuse(op, "finds no number");
  if (!operand.may_own) return;
  operand.may_own = false;
  // The call that returns the value looks at it then.
  if (operand.checker >= 0) code_.at[size_t(operand.checker)].wants_number = true;
  else emit(ins_CHECK_NUMBER, offset(operand.slot));
}

// Refuses damaged code in which the instruction would release what isn't its own, or overwrite what must be released.
void Decoder::check_operands(const uint16_t* op) {
  if (converts_number(op)) expect_number(top(op[1] - 1), op);  // op[1]: which value from the top, from 1
  for (size_t i = numbers_taken(op); i > 0; --i) expect_number(top(i - 1), op);
  if (is_statement(op[0])) {
    std::string takes;
    std::string leaves;
    expand_stack_use(op, takes, leaves);
    for (size_t i = 0; i + takes.size() < stack_.size(); ++i) {
      const Operand& below = stack_[i];
      const bool is_safe = below.kind == 'v' && (below.self_contained || held_in_node(below.type));
      if (!is_safe) refuse(op, "stands within an expression");
    }
  }
  const bool takes_place = op[0] == SM_PUSH_LOCAL_VAR_LV || op[0] == SM_PUSH_LOCAL_VAR_RP;
  if (takes_place && op[1] < routine_.parameters) {
    const OBDATA& parameter = frame_.initial[op[1]];
    const bool is_callers = parameter.flags & mode_mask;  // passed by reference or as read-only
    if (is_callers && !held_in_node(known_type(parameter))) refuse(op, "changes what is the caller's");
  }
}

// What is known of the value that the instruction has pushed, besides what its translation says.
void Decoder::describe_result(const uint16_t* op) {
  // clang-format off
  switch (op[0]) {
    // The decimal that is pushed still lies in its variable or field, where it can change.
    case SM_DOT_DEC: case SM_PUSH_SHARED_VAR_DEC: case SM_PUSH_LOCAL_GLOBREF_DEC: case SM_PUSH_SHARED_GLOBREF_DEC:
      return put_off_decimal();
    // An any may be such a decimal, which is copied into the slot at once.
    case SM_DOT_ANY: case SM_PUSH_SHARED_VAR_ANY: case SM_PUSH_LOCAL_GLOBREF_ANY: case SM_PUSH_SHARED_GLOBREF_ANY:
      emit(ins_MOVE_ANY, offset(top().slot), offset(top().slot));
      return;
    // The value behind a reference belongs to whoever passed the reference.
    case SM_PUSH_LOCAL_ARGREF: case SM_PUSH_LOCAL_ARGREF_ANY: case SM_PUSH_LOCAL_ARGREF_DOUBLE: case SM_PUSH_LOCAL_ARGREF_DEC:
    case SM_PUSH_LOCAL_ARGREF_LONGLONG: case SM_PUSH_LOCAL_ARGREF_RP: top().may_own = false; top().changeable = true; return;
    default: break;
  }
  // clang-format on
}

// The slot of the value on top refers to a decimal that lies elsewhere. The decimal is only copied if something runs
// before it is used.
void Decoder::put_off_decimal() {
  Operand decimal;
  decimal.where = Operand::to_decimal;
  decimal.type = type_decimal;
  decimal.slot = top().slot;
  top() = decimal;
}

// What an ordinary handler has left in the slot: a number, or a value that may belong to a variable.
void Decoder::describe_made(Operand& made, const uint16_t* op) {
  made.type = type_made_by(op[0]);
  made.self_contained = makes_number(op);
  made.changeable = !made.self_contained && made.type == unknown_type;
  made.may_own = !made.self_contained;
  made.checker = -1;
}

}  // namespace kx

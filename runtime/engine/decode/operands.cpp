// What the decoder knows of the values that instructions take and leave. The verifier has only made sure that they are
// values, and no places or references; so code that is damaged in other ways is refused here.

#include "runtime/engine/decode/decode.h"

namespace kx {
namespace {

[[noreturn]] void refuse(const uint16_t* op, const char* why) {
  throw BadCode(std::string(rt_pcode_name_index(op[0])) + ": " + why);
}

// The type that an ordinary handler's result has by the instruction's row; known_number: one of the types of numbers.
constexpr uint16_t known_number = no_class;
uint16_t type_made_by(const OpcodeInfo& info) {
  switch (info.leaves.empty() ? 'v' : info.leaves.back()) {
    case 'n': return known_number;
    case 's': return type_string;
    case 'b': return type_blob;
    case 'y': return known_array;
    default: return unknown_type;
  }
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
  const OpcodeInfo& info = *opcode_info(op[0]);
  if (info.takes.starts_with('#')) expect_number(top(op[1] - 1), op);  // op[1]: which value from the top, from 1
  std::string takes;
  std::string leaves;
  expand_stack_use(op, takes, leaves);
  for (size_t i = takes.size(); i > 0; --i) {
    if (takes[takes.size() - i] == 'n') expect_number(top(i - 1), op);
  }
  if (info.is(OpFact::frees_values)) {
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
  const OpcodeInfo& info = *opcode_info(op[0]);
  if (info.is(OpFact::lent_decimal)) put_off_decimal();
  if (info.is(OpFact::lent_any)) emit(ins_MOVE_ANY, offset(top().slot), offset(top().slot));  // copies a decimal
  if (info.is(OpFact::of_caller)) {
    top().may_own = false;
    top().changeable = true;
  }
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
  const uint16_t type = type_made_by(*opcode_info(op[0]));
  made.self_contained = type == known_number;
  made.type = made.self_contained ? unknown_type : type;
  made.changeable = !made.self_contained && made.type == unknown_type;
  made.may_own = !made.self_contained;
  made.checker = -1;
}

}  // namespace kx

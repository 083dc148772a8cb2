// What the decoder knows of the values that instructions take and leave. The verifier only knows that they are values.
#include "runtime/engine/decode.h"

namespace kx {
namespace {

// Finds "_ANY" anywhere in the name, so SM_TRANSFORM_ANY_TO_BOUNDED counts as well as SM_DOT_ANY.
bool is_any_form(const OpcodeInfo& info) { return info.name.find("_ANY") != std::string_view::npos; }

// Whether the instruction reads its top operands as numbers, which it overwrites without releasing them; and how many.
size_t numbers_taken(const uint16_t* op) {
  // The opcode has to be below opcode_count, as opcode_info gives null for others.
  const OpcodeInfo& info = *opcode_info(op[0]);
  switch (op[0]) {
    case SM_JUMPTRUE: case SM_JUMPFALSE: case SM_NOT: case SM_CALC_UNBOUNDED_ARRAY_BOUND: case SM_CALC_SIMPLE_ARRAY_BOUND:
      return 1;
    case SM_AND: case SM_OR: case SM_CNV_STRING_TO_BOUNDED_CHARARRAY: return 2;
    // With op[3] = 2, the top five operands have to be numbers.
    case SM_CALC_COMPLEX_ARRAY_BOUND: return 3 + op[3];
    case SM_TRANSFORM_BOUNDED_TO_BOUNDED: case SM_TRANSFORM_UNBOUNDED_TO_BOUNDED: case SM_TRANSFORM_ANY_TO_BOUNDED:
      return 2 * size_t(op[2]);
    // Operand 1 has to be at least 1 here, since the unsigned subtraction would turn 0 into a huge
    // count.
    case SM_LOWERBOUND: case SM_UPPERBOUND: return op[1] - 1u;
    case SM_BLOB: return op[2] - 1u;
    // Named here so that the rules by family below can't count their operands as numbers.
    case SM_ISVALID: case SM_EQ_ARRAY: case SM_NE_ARRAY: case SM_EQ_OBINST: case SM_NE_OBINST: case SM_ASSIGN_ARRAY:
    case SM_ASSIGN_BLOB: case SM_ASSIGN_STRING: case SM_ASSIGN_TIME: case SM_ASSIGN_OBINST: case SM_ASSIGN_ANCESTOR:
      return 0;
    default: break;
  }
  switch (info.family) {
    case OpFamily::arithmetic: case OpFamily::compare: case OpFamily::inline_function:
      return info.operands || is_any_form(info) ? 0 : info.takes.size();      // an operand word is about releasing texts
    // The bool serves as a count: 1 for the value on top, while the target below it goes
    // unchecked.
    case OpFamily::assign: return info.takes == "tv" && !is_any_form(info);
    case OpFamily::array: return info.name.starts_with("SM_INDEX");
    default: return 0;
  }
}

// Such a conversion has its number at depth op[1], not always on top. Other conversions are left
// to numbers_taken, which gives 0 unless its first switch names them.
bool converts_number(const uint16_t* op) {
  const OpcodeInfo& info = *opcode_info(op[0]);
  return info.family == OpFamily::convert && !is_any_form(info) && !info.name.starts_with("SM_CNV_STRING") &&
         op[0] != SM_CNV_CHARARRAY_TO_STRING;
}

// An unknown type passes, so only an operand whose type is known to be wrong stops the decoding.
bool is_no_number(const Operand& o) { return o.type != unknown_type && o.type != type_decimal && !is_word(o.type); }

uint16_t type_made_by(uint16_t op) {
  switch (op) {
    case SM_LEFTTRIM: case SM_RIGHTTRIM: case SM_TRIM: case SM_LOWER: case SM_UPPER: case SM_CNV_CHAR_TO_STRING:
    case SM_CNV_CHARARRAY_TO_STRING: return type_string;
    case SM_BLOB: return type_blob;
    case SM_BUILD_UNBOUNDED_ARRAYLIST: case SM_BUILD_BOUNDED_ARRAYLIST: case SM_CNV_STRING_TO_CHARARRAY:
    case SM_TRANSFORM_BOUNDED_TO_BOUNDED: case SM_TRANSFORM_BOUNDED_TO_UNBOUNDED: case SM_TRANSFORM_UNBOUNDED_TO_BOUNDED:
    case SM_TRANSFORM_UNBOUNDED_TO_UNBOUNDED: case SM_TRANSFORM_ANY_TO_BOUNDED: case SM_TRANSFORM_ANY_TO_UNBOUNDED:
      return known_array;
    default: return unknown_type;
  }
}

}  // namespace

// Has to run while the operands are still on stack_, which must be deep enough, because both
// branches count from its end.
void Decoder::check_operands(const uint16_t* op) const {
  const bool wrong = converts_number(op) ? is_no_number(stack_[stack_.size() - op[1]])
                                         : std::any_of(stack_.end() - numbers_taken(op), stack_.end(), is_no_number);
  if (wrong) throw BadCode(std::string(rt_pcode_name_index(op[0])) + ": finds no number");
}

// Runs once the result is on the stack, and refines what is known of it for later checks.
void Decoder::describe_result(const uint16_t* op) {
  switch (op[0]) {
    // These show a decimal where it lies, and there it changes in place.
    case SM_DOT_DEC: case SM_DOT_ANY: case SM_PUSH_SHARED_VAR_DEC: case SM_PUSH_SHARED_VAR_ANY:
    case SM_PUSH_LOCAL_GLOBREF_DEC: case SM_PUSH_LOCAL_GLOBREF_ANY: case SM_PUSH_SHARED_GLOBREF_DEC:
    case SM_PUSH_SHARED_GLOBREF_ANY: emit(ins_MOVE_ANY, off(top().slot), off(top().slot)); return;
    // These show what belongs to somebody else.
    case SM_PUSH_LOCAL_ARGREF: case SM_PUSH_LOCAL_ARGREF_ANY: case SM_INDEX: case SM_INDEX_ANY: case SM_INDEX_ERR_CHK:
    case SM_INDEX_ERR_CHK_ANY: top().foreign = true; return;
    // Marks the operand below the top, if it is a temporary; a mark it already has stays.
    case SM_DUP_STACKED_LVALUE: top(1).foreign |= top(1).where == Operand::temporary; return;
    default: break;
  }
  const uint16_t type = type_made_by(op[0]);
  // A conversion's result lies where its operand lay: op[1] = 2 means top(1), the second from the
  // top. A type that type_made_by doesn't know leaves the operand's type as it was.
  if (type != unknown_type) top(opcode_info(op[0])->family == OpFamily::convert ? op[1] - 1 : 0).type = type;
}

}  // namespace kx

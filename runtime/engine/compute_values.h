// Operators and built-in functions that only compute a value, run no script and store nothing. Each has a C++ function
// here, which the loop runs without a call of the script language, and which reads the operands where they lie. These
// functions are for texts, dates, objects and values of type any; those for numbers alone are in compute_numbers.h.
#pragma once
#include "runtime/engine/code.h"

namespace kx {

// ---- For the instruction COMPUTE_VALUE

// Computes, releases the operands and leaves the result. The instruction names the slots of all these.
using ValueFunction = void (*)(ObThis*, const Ins*, Slot* base);

struct ValueComputation {
  ValueFunction function = nullptr;
  uint16_t result = 0;  // the type of the result
};
ValueComputation value_computation_of(uint16_t opcode);  // most opcodes have no function
// For the built-in function of that name; without a function if it does more than to compute. `type` is what is known
// of the first argument's type (decode/known_type.h).
ValueComputation value_computation_of(std::u16string_view function, uint32_t arguments, uint16_t type);

// The second cell of the instruction has the function, and in `a` a bit for each operand that the function needn't
// release, since a variable keeps the operand or the operand owns nothing.
constexpr uint32_t most_operands = 3;
constexpr uint16_t nothing_to_release = (1 << most_operands) - 1;  // all bits are set

// Does the instruction. Always answers true; the functions of other instructions answer false after an error.
inline bool compute_value(ObThis* s, const Ins* ip, Slot* base) {
  reinterpret_cast<ValueFunction>(const_cast<void*>(ip[1].label))(s, ip, base);
  return true;
}

// ---- For the instruction COMPUTE_ANY

// An operator on values of type any, or a conversion of one, which doesn't look at `right`. False: the values aren't of
// the usual types, and nothing has been done. With the usual types the operands own nothing that would have to be
// released.
using AnyFunction = bool (*)(const OBDATA& left, const OBDATA& right, OBDATA& result);
AnyFunction any_function_of(uint16_t opcode);  // null for most opcodes

// ---- handlers/compare.cpp

enum class Relation;
// Compares two dates, two times or two datetimes, neither of them null. The answer is negative when the first is
// earlier, 0 when they are equal, else positive. When times are compared, fractions of a second count only for the
// relation "not equal".
int compare_moments(const OBDATA&, const OBDATA&, Relation);

}  // namespace kx

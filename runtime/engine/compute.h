// Operators and built-in functions that only compute a value, run no script and store nothing. Each has a C++ function
// here, which the loop runs without a call of the script language, and which reads the operands where they lie.
#pragma once
#include "runtime/engine/code.h"

namespace kx {

constexpr uint32_t most_computed = 3;  // operands of one function

// Does the instruction COMPUTE: computes, releases the operands and leaves the result.
using ComputeFunction = void (*)(ObThis*, const Ins*, Slot* base);

struct Computation {
  ComputeFunction function = nullptr;
  uint16_t result = 0;  // the type of the result
};
Computation computation_of(uint16_t opcode);  // most opcodes have no function
// The computation for a built-in function of that name. `type` is what is known of the function's first argument
// (decode/known_type.h).
Computation computation_of(std::u16string_view function, uint32_t arguments, uint16_t type);

enum class Relation;
// Compares two dates, two times or two datetimes, neither of them null. The answer is negative when the first is
// earlier, 0 when they are equal, else positive. When times are compared, fractions of a second count only for the
// relation "not equal". Defined in handlers/compare.cpp.
int compare_moments(const OBDATA&, const OBDATA&, Relation);

// Does the instruction COMPUTE_ANY: an operator on values of type any, or a conversion of one, which doesn't look at
// `right`. False: the values aren't of the usual types, and nothing has been done. With the usual types the operands
// own nothing that would have to be released.
using AnyFunction = bool (*)(const OBDATA& left, const OBDATA& right, OBDATA& result);
AnyFunction any_function_of(uint16_t opcode);  // null for most opcodes

// Behind the instruction COMPUTE is a word with the function. That word's `a` has a bit for each operand that the
// function needn't release, since a variable keeps the operand or the operand owns nothing. In this constant all bits
// are set.
constexpr uint16_t nothing_to_release = (1 << most_computed) - 1;
// Always answers true. The functions of other instructions answer false after an error.
inline bool compute(ObThis* s, const Ins* ip, Slot* base) {
  reinterpret_cast<ComputeFunction>(const_cast<void*>(ip[1].label))(s, ip, base);
  return true;
}

}  // namespace kx

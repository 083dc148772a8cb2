// Operators and built-in functions that only compute a value, run no script and store nothing. They get their operands
// where these lie, without a call.
#pragma once
#include "runtime/engine/code.h"

namespace kx {

constexpr uint32_t most_computed = 3;
struct Operands {
  const OBDATA* all[most_computed];  // null for those that aren't there
  Decimal* room;                     // for a result that is a decimal; an operand may lie there
  const OBDATA* operator[](size_t i) const { return all[i]; }
};

// The result is a value of its own, or a number.
using ComputeFunction = OBDATA (*)(ObThis*, const Operands&);

struct Computation {
  ComputeFunction function = nullptr;
  uint16_t result = 0;  // its type
};
Computation computation_of(uint16_t opcode);                                   // nothing for most
Computation computation_of(std::u16string_view function, uint32_t arguments);  // a global one

// Operators on values of type any, and conversions of them. False: the values aren't of the usual types, and nothing has
// been done. Nothing of the operands needs to be released after the short way; `right` is missing when there is only one.
using AnyFunction = bool (*)(const OBDATA& left, const OBDATA& right, OBDATA& result);
AnyFunction any_function_of(uint16_t opcode);  // null for most

// The operator or function in the word behind the instruction; that word's a has a bit for each operand that stays where
// it is or owns nothing.
constexpr uint16_t nothing_to_release = (1 << most_computed) - 1;
bool compute(ObThis*, const Ins*, Slot* base);

}  // namespace kx

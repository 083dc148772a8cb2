// Operators and built-in functions that only compute a value, run no script and store nothing. They get their operands
// where these lie, without a call.
#pragma once
#include "runtime/engine/code.h"

namespace kx {

constexpr uint32_t most_computed = 3;

// Does the instruction COMPUTE: computes, releases the operands and leaves the result.
using ComputeFunction = void (*)(ObThis*, const Ins*, Slot* base);

struct Computation {
  ComputeFunction function = nullptr;
  uint16_t result = 0;  // its type
};
Computation computation_of(uint16_t opcode);  // nothing for most
// A global one. `type`: what is known of its first argument.
Computation computation_of(std::u16string_view function, uint32_t arguments, uint16_t type);

enum class Relation;
// Two dates, two times or two of both, neither null: negative, 0, positive.
int compare_moments(const OBDATA&, const OBDATA&, Relation);

// Operators on values of type any, and conversions of them. False: the values aren't of the usual types, and nothing
// has been done. Nothing of the operands needs to be released after the short way; `right` is missing when there is
// only one.
using AnyFunction = bool (*)(const OBDATA& left, const OBDATA& right, OBDATA& result);
AnyFunction any_function_of(uint16_t opcode);  // null for most

// Behind the instruction is a word with the function; that word's a has a bit for each operand that stays where it is
// or owns nothing.
constexpr uint16_t nothing_to_release = (1 << most_computed) - 1;
inline bool compute(ObThis* s, const Ins* ip, Slot* base) {
  reinterpret_cast<ComputeFunction>(const_cast<void*>(ip[1].label))(s, ip, base);
  return true;
}

}  // namespace kx

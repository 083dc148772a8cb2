// Operators on decimals, and built-in functions on numbers of any type, such as `round` and `min`. Each has a C++
// function here. Where it computes with decimals, it reads its operands where they lie, and takes any other number as a
// decimal: so `price * count` converts nothing. The functions for texts, dates and all other values are in
// compute_values.h.
#pragma once
#include <cstring>

#include "runtime/engine/code.h"

namespace kx {

// What the instruction COMPUTE_NUMBER runs. Functions of one operand only look at `x`. `number` stands in the
// instruction: the decimal places, for functions that round. A null operand gives a null result. The answer is 0 or the
// number of an error; there is a result all the same.
using NumberFunction = uint32_t (*)(const OBDATA& x, const OBDATA& y, int number, Slot& result);

struct NumberComputation {
  NumberFunction function = nullptr;
  uint16_t result = 0;  // the type of the result
};
NumberComputation number_computation_of(uint16_t opcode);  // most opcodes have no function
extern const NumberFunction to_decimal;                    // makes a decimal of any number
// For the script functions `round` and `truncate`, when the number of places is known beforehand. For all others there
// is no function in the answer.
NumberComputation rounding_of(std::u16string_view function, int places);

// The function that does two steps in one: its result is what `second` makes of the result of `first`. Null when there
// is no such function.
NumberFunction joined(NumberFunction first, NumberFunction second);

// The orders in which two decimals can stand, for comparisons. One such as <= holds for several orders, so each order
// has a bit of its own.
constexpr uint16_t is_less = 1;
constexpr uint16_t is_equal = 2;
constexpr uint16_t is_greater = 4;
constexpr uint16_t is_null = 8;  // at least one of the two is null
constexpr uint16_t all_orders = 15;
uint16_t order_of(const OBDATA& x, const OBDATA& y);  // one of these bits
uint16_t orders_of(NumberFunction comparison);        // the orders for which it holds; 0: the function is no comparison

// Whether the node is a single decimal with a value.
inline bool is_decimal(const OBDATA& n) {
  uint32_t head;  // the flags and, above them, the type: one comparison does for both
  std::memcpy(&head, &n.flags, sizeof head);
  constexpr uint32_t telling = 0xFFFF0000 | flag_null | flag_array | mode_mask;
  return (head & telling) == uint32_t(type_decimal) << 16 && n.dec;
}

// Copies a decimal in two halves, for the same reason as copy_node (slow.h).
inline void copy_decimal(Decimal& to, const Decimal& from) {
  uint64_t head = from.head;
  const uint64_t tail = from.tail;
#ifndef KX_GENERATED
  asm("" : "+r"(head));
#endif
  to.head = head;
  to.tail = tail;
}

// Stores a number in a variable, field or item for decimals, or adds or subtracts it there, as the opcode says. False:
// this is no usual case, and nothing has been done.
bool set_decimal(OBDATA& place, const OBDATA& value, uint16_t opcode);

// The flags of a decimal that lies in its slot: it may have any number of decimal places, like a variable that is
// declared without one.
constexpr uint16_t decimal_flags = flags_heap | places_mask;
// The second half of a node with these flags: flags, type, group and mark.
constexpr uint64_t decimal_meta =
    decimal_flags | uint64_t(type_decimal) << 16 | uint64_t(no_group) << 32 | uint64_t(mark_borrowed) << 48;

}  // namespace kx

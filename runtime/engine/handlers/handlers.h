// Ordinary functions for instructions that have no form of their own in the loop, or whose form there leaves rare cases
// to such a function. The instruction's row in opcodes.def names its handler.
#pragma once
#include <cstring>
#include <utility>

#include "runtime/engine/code.h"
#include "runtime/engine/opcodes.h"

namespace kx {

// What the instruction takes from the value stack ends at `top`: top[-1] is the last value, top[-2] the one before.
// What it leaves begins in the slot of the lowest value that it takes. op[0] is the opcode, op[1] the first operand
// word; opcodes.def has a row for each instruction. Answers 1 to go on, perhaps with an exception pending, and 0 to end
// the run.
//
// A value is taken out of its slot with take(), so that nothing is released twice when an exception empties the stack.
using Handler = int32_t (*)(ObThis*, Slot* top, const uint16_t* op);

// By opcode; opcodes without a handler raise an internal error.
extern const Handler* const handlers;

// Each file enters its own handlers in this table.
void add_arithmetic_handlers(Handler* by_opcode);
void add_array_handlers(Handler* by_opcode);
void add_assign_handlers(Handler* by_opcode);
void add_compare_handlers(Handler* by_opcode);
void add_control_handlers(Handler* by_opcode);
void add_convert_handlers(Handler* by_opcode);
void add_inline_handlers(Handler* by_opcode);
void add_object_handlers(Handler* by_opcode);
void add_push_handlers(Handler* by_opcode);
void add_sql_handlers(Handler* by_opcode);
// Each of these functions goes through all rows of opcodes.def, by including opcodes.inc, and does this with each row.
// `how` and what follows it are the words of the row that say how the instruction runs, such as IN_ARRAY(item). In the
// file of the array handlers, IN_ARRAY(item) stands for the function `item`, which is entered. In all other files it
// stands for nothing: then `handler` is null.
#define KX_ADD_HANDLER(number, name, operands, takes, leaves, family, facts, how, ...) \
  if (constexpr Handler handler{how __VA_ARGS__}; handler) by_opcode[number] = handler;

// Code from damaged libraries puts anything anywhere: whoever follows a pointer asks for the type first.
inline bool is_single(const OBDATA& n, uint16_t type) { return n.type == type && !n.is_array() && !n.is_reference(); }
// Whether the node has a text or date in its usual form: a block of memory (style_heap), or none for the empty one.
inline bool is_plain(const OBDATA& n, uint16_t type) {
  uint32_t head;  // the flags and, above them, the type: one comparison does for both
  std::memcpy(&head, &n.flags, sizeof head);
  constexpr uint32_t telling = 0xFFFF0000 | flag_null | flag_array | mode_mask | style_mask;
  return (head & telling) == (uint32_t(type) << 16 | style_heap << style_shift);
}
inline bool is_plain_text(const OBDATA& n) { return is_plain(n, type_string); }
inline bool is_text(const OBDATA& n) { return is_plain_text(n) || (is_single(n, type_string) && !n.is_null()); }
// The text in a slot; empty when there is none.
inline std::u16string_view text_in(const Slot& slot) {
  return is_text(slot.node) ? text_of(slot.node) : std::u16string_view();
}

// Moves the value out of its slot.
inline OBDATA take(Slot& slot) {
  OBDATA value = slot.node;
  slot.node = OBDATA{};
  return value;
}

// What a handler answers when it has failed: the run goes on if there is an exception that can be caught.
inline int32_t can_be_caught(const ObThis* s) { return s->engine.pending_exception != nullptr; }

// Operators on values of type any: on the top value, or on the top two. An operation gets the slot for its result, then
// the operands.
template <int32_t (*operation)(ObThis*, Slot&, OBDATA)>
int32_t of_one(ObThis* s, Slot* top, const uint16_t*) {
  return operation(s, top[-1], top[-1].node);
}
template <int32_t (*operation)(ObThis*, Slot&, OBDATA, OBDATA)>
int32_t of_two(ObThis* s, Slot* top, const uint16_t*) {
  const OBDATA right = take(top[-1]);
  return operation(s, top[-2], top[-2].node, right);
}

}  // namespace kx

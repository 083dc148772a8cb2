// Instructions without a form of their own in the loop. Each family of the instruction table has a file of handlers.
#pragma once
#include <cstring>
#include <span>
#include <utility>

#include "runtime/engine/code.h"
#include "runtime/engine/opcodes.h"

namespace kx {

// `top` is the slot behind the operands; what the instruction leaves goes where the lowest one was. op[0] is the
// opcode, op[1] the first operand word. Answers 1 to go on, perhaps with an exception pending, and 0 to end the run.
//
// A value is taken out of its slot with take(), so that nothing is released twice when an exception empties the stack.
using Handler = int32_t (*)(ObThis*, Slot* top, const uint16_t* op);

struct HandlerEntry {
  uint16_t opcode;
  Handler handler;
};

std::span<const HandlerEntry> object_handlers();
std::span<const HandlerEntry> call_handlers();
std::span<const HandlerEntry> copy_handlers();
std::span<const HandlerEntry> push_handlers();
std::span<const HandlerEntry> control_handlers();
std::span<const HandlerEntry> exception_handlers();
std::span<const HandlerEntry> arithmetic_handlers();
std::span<const HandlerEntry> compare_handlers();
std::span<const HandlerEntry> conversion_handlers();
std::span<const HandlerEntry> assignment_handlers();
std::span<const HandlerEntry> array_handlers();
std::span<const HandlerEntry> inline_function_handlers();
std::span<const HandlerEntry> sql_handlers();

// By opcode; retired and missing ones raise an internal error.
extern const Handler* const handlers;

// Code from damaged libraries puts anything anywhere: whoever follows a pointer asks for the type first.
inline bool is_single(const OBDATA& n, uint16_t type) { return n.type == type && !n.is_array() && !n.is_reference(); }
// A text or date that is there, in its usual form: a block of memory, or none for the empty one.
inline bool is_plain(const OBDATA& n, uint16_t type) {
  uint32_t head;
  std::memcpy(&head, &n.flags, sizeof head);
  constexpr uint32_t telling = 0xFFFF0000 | flag_null | flag_array | mode_mask | style_mask;
  return (head & telling) == (uint32_t(type) << 16 | style_heap << style_shift);
}
inline bool is_plain_text(const OBDATA& n) { return is_plain(n, type_string); }
inline bool is_text(const OBDATA& n) { return is_plain_text(n) || (is_single(n, type_string) && !n.is_null()); }
inline std::u16string_view text_in(const Slot& slot) {
  return is_text(slot.node) ? text_of(slot.node) : std::u16string_view();
}

inline OBDATA take(Slot& slot) {
  OBDATA value = slot.node;
  slot.node = OBDATA{};
  return value;
}

}  // namespace kx

// Built-in functions that become one instruction instead of a call.
#pragma once
#include <string_view>

#include "runtime/engine/opcodes.h"
#include "runtime/h/value.h"

namespace kx::compiler {

// A row of the table: the function's instruction, and what kinds of arguments that takes.
struct InLine {
  enum Shape : uint8_t {
    plain,      // one argument, no operands
    text,       // the operand says whether to free the argument
    own_type,   // abs: there is one instruction for each type
    pair,       // mod, min, max: the same with two arguments
    length,     // of a text or blob
    null_test,  // takes anything
    object_test,
    bound  // of an array; a second argument is the dimension
  };
  std::u16string_view name;
  Shape shape;
  Opcode op;  // of own_type and pair: the one for any
  uint16_t argument;
  uint16_t result;
};

const InLine* find_in_line(std::u16string_view name);  // null for other functions
const InLine& in_line_function(uint16_t index);
uint16_t in_line_index(const InLine*);

}  // namespace kx::compiler

// Built-in functions that become one instruction instead of a call.
#pragma once
#include <string_view>

#include "runtime/engine/opcodes.h"
#include "runtime/model/value.h"

namespace kx::compiler {

// One such function, its instruction, and how the instruction takes the arguments.
struct InLine {
  enum Shape : uint8_t {
    plain,        // one number; the instruction has no operands
    text,         // one text; the instruction's operand says whether to free it
    own_type,     // abs: one number, with an instruction for each type of number
    pair,         // mod, min, max: two numbers, with an instruction for each type
    length,       // len: a text or blob
    null_test,    // isnull: anything
    object_test,  // isvalid: an object
    bound         // lowerbound, upperbound: an array, and perhaps the number of a dimension
  };
  std::u16string_view name;
  Shape shape;
  Opcode op;  // for own_type and pair: the instruction for an any
  // Type codes; type_any where the type depends on the call.
  uint16_t argument;
  uint16_t result;
};

const InLine* find_in_line(std::u16string_view name);  // null for other functions
// The syntax tree refers to such a function by its number in the table of builtins.cpp.
const InLine& in_line_function(uint16_t index);
uint16_t in_line_index(const InLine*);

}  // namespace kx::compiler

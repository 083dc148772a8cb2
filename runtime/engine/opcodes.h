// The instructions of p-code: numbers, names, operands and what they do to the value stack. All of it comes from the
// rows of opcodes.def, whose first lines explain them. Including opcodes.inc goes through these rows.
#pragma once
#include <cstdint>
#include <string_view>

namespace kx {

enum Opcode : uint16_t {
#define OP(number, name, ...) name = number,
#include "runtime/engine/opcodes.inc"
};
constexpr uint16_t opcode_count = 550;

// clang-format off
enum class OpFamily : uint8_t {
  control, exceptions, push, object, call, copy, sql, arithmetic, compare, convert, assign, array, inline_function, retired
};
// clang-format on

// What an assignment, increment or compound assignment does to its target.
enum class TargetChange : uint8_t { assign, increment, decrement, add, subtract, multiply };

struct OpcodeInfo {
  std::string_view name;  // with its prefix: SM_RETURN
  uint8_t operands;       // words behind the opcode
  OpFamily family;
  std::string_view takes;  // from the value stack, a letter for each slot
  std::string_view leaves;
  TargetChange change = TargetChange::assign;  // this and `stored` only say something of assignments
  uint16_t stored = 0xFFFF;                    // the type of number that is stored; 0xFFFF (unknown_type) for all else
};
// Null for numbers that no instruction has, from opcode_count on.
const OpcodeInfo* opcode_info(uint16_t opcode);

// How many operand words an instruction has, and its name. For numbers that none has: 0, and an empty name.
uint32_t rt_semfun_args_index(uint16_t opcode);
std::string_view rt_pcode_name_index(uint16_t opcode);

// Compound assignments to decimals: +=, -= and *=.
constexpr bool is_decimal_change(uint16_t opcode) {
  return opcode == SM_ADDASSIGN_DEC || opcode == SM_SUBASSIGN_DEC || opcode == SM_MULTASSIGN_DEC;
}

}  // namespace kx

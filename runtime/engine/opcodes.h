// The instruction table: numbers, names, operands and effect on the value stack.
#pragma once
#include <cstdint>
#include <string_view>

namespace kx {

enum Opcode : uint16_t {
#define OP(number, name, operands, effect, takes, leaves, family) name = number,
#include "runtime/engine/opcodes.def"
#undef OP
};
constexpr uint16_t opcode_count = 550;
constexpr int32_t varies = 256;  // a stack effect that depends on the operands

// clang-format off
enum class OpFamily : uint8_t {
  control, exceptions, push, object, call, copy, sql, arithmetic, compare, convert, assign, array, inline_function, retired
};
// clang-format on

struct OpcodeInfo {
  std::string_view name;  // with its prefix: SM_RETURN
  uint8_t operands;       // words behind the opcode
  OpFamily family;
  int32_t effect;                  // slots added or removed, as tools are told
  std::string_view takes, leaves;  // see opcodes.def
};
// Null from opcode_count on.
const OpcodeInfo* opcode_info(uint16_t opcode);

// These know nothing of numbers past the end: 0 operands, an empty name, no effect.
uint32_t rt_semfun_args_index(uint16_t opcode);
std::string_view rt_pcode_name_index(uint16_t opcode);
int32_t rt_semfun_stack_effect_index(uint16_t opcode);
// The effect of an instruction with its operands; `varies` when there is no rule for it.
int32_t ob_get_pcode_stack_effect(const uint16_t* instruction);

// Compound assignments to decimals, which are stored as other assignments are.
constexpr bool is_decimal_change(uint16_t opcode) {
  return opcode == SM_ADDASSIGN_DEC || opcode == SM_SUBASSIGN_DEC || opcode == SM_MULTASSIGN_DEC;
}

}  // namespace kx

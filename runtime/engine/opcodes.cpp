// Questions about instructions, answered from the table.
#include "runtime/engine/opcodes.h"

#include "runtime/engine/decode/known_type.h"

namespace kx {
namespace {

// STORE(change, type) in a row gives the last two members of OpcodeInfo.
struct OpcodeTable {
  using enum OpFact;
  static constexpr OpcodeInfo rows[] = {
#define OP(number, name, operands, takes, leaves, family, facts, how, ...) \
  {#name, operands, OpFamily::family, takes, leaves, facts, how __VA_ARGS__},
#define STORE(change, type) TargetChange::change, type
#include "runtime/engine/opcodes.inc"
  };
};
static_assert(std::size(OpcodeTable::rows) == opcode_count);

}  // namespace

const OpcodeInfo* opcode_info(uint16_t opcode) { return opcode < opcode_count ? &OpcodeTable::rows[opcode] : nullptr; }

uint32_t rt_semfun_args_index(uint16_t opcode) {
  const OpcodeInfo* info = opcode_info(opcode);
  return info ? info->operands : 0;
}

std::string_view rt_pcode_name_index(uint16_t opcode) {
  const OpcodeInfo* info = opcode_info(opcode);
  return info ? info->name : std::string_view();
}

}  // namespace kx

// Questions about instructions, answered from the table.
#include "runtime/engine/opcodes.h"

namespace kx {
namespace {

constexpr OpcodeInfo opcode_table[] = {
#define OP(number, name, operands, effect, takes, leaves, family) \
  {#name, operands, OpFamily::family, effect, takes, leaves},
#include "runtime/engine/opcodes.def"
#undef OP
};
static_assert(std::size(opcode_table) == opcode_count);

}  // namespace

const OpcodeInfo* opcode_info(uint16_t opcode) { return opcode < opcode_count ? &opcode_table[opcode] : nullptr; }

uint32_t rt_semfun_args_index(uint16_t opcode) {
  const OpcodeInfo* info = opcode_info(opcode);
  return info ? info->operands : 0;
}

std::string_view rt_pcode_name_index(uint16_t opcode) {
  const OpcodeInfo* info = opcode_info(opcode);
  return info ? info->name : std::string_view();
}

int32_t rt_semfun_stack_effect_index(uint16_t opcode) {
  const OpcodeInfo* info = opcode_info(opcode);
  return info ? info->effect : 0;
}

int32_t ob_get_pcode_stack_effect(const uint16_t* instruction) {
  const OpcodeInfo* info = opcode_info(instruction[0]);
  if (!info || info->effect != varies || info->family == OpFamily::retired) return info ? info->effect : 0;
  // The number of slots that a pattern stands for.
  auto slots = [&](std::string_view pattern) {
    int32_t n = 0;
    for (size_t i = 0; i < pattern.size(); ++i) {
      if (pattern[i] >= '1' && pattern[i] <= '9') {
        n += instruction[pattern[i] - '0'];
        ++i;
      } else {
        ++n;
      }
    }
    return n;
  };
  return slots(info->leaves) - slots(info->takes);
}

}  // namespace kx

// Checks a block of p-code before it first runs: afterwards the interpreter can trust every jump, depth and slot kind.
#pragma once
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "runtime/engine/code.h"
#include "runtime/engine/opcodes.h"

namespace kx {

// The value stack before an instruction.
struct StackState {
  // A letter for each slot, from the lowest one: v for a value, p for the place of a variable, i for that of an array
  // item, r for a reference package, d for a constant's offset, c for a class.
  std::string slots;
  // A try statement, or the subroutine that is its finally part. Its code leaves the slots below `floor` alone.
  struct Region {
    uint16_t at;  // the word of its SM_PUSH_TRY, or of the subroutine's first instruction
    uint16_t floor;
    bool is_try;
    bool operator==(const Region&) const = default;
  };
  std::vector<Region> regions;  // from the outside
  // After a call or concatenation, whose result lies beside the stack: how many slots that result is to replace. They
  // hold no values any more.
  std::optional<uint32_t> spent;

  bool operator==(const StackState&) const = default;
};

// What is known of a block after the check. Places in the code are counted in words.
struct VerifiedCode {
  // The stack before each instruction where paths can meet: targets of jumps, and the first instructions of lines,
  // where the debugger may go on.
  std::unordered_map<uint32_t, StackState> labels;
  std::vector<bool> targets;         // by word: whether a jump leads there
  std::vector<bool> reached;         // by word: whether an instruction stands there that can run
  std::vector<uint16_t> jumps_back;  // the targets of backward jumps: heads of loops
  uint32_t depth = 0;                // the most slots of the stack that are in use at any time
  bool leaves_value = false;         // the code leaves a value on the stack at its end, as expressions do
};

// Checks the whole block. Throws BadCode.
VerifiedCode verify(const OB_PCODE_BLK&);

// Replaces what an instruction takes by what it leaves, as opcodes.def says. Throws BadCode when it doesn't fit.
void apply_stack_use(const uint16_t* instruction, StackState&);

// The slots that an instruction takes and leaves, as patterns of opcodes.def with a letter for each. A slot that it
// works on without taking it isn't among them.
void expand_stack_use(const uint16_t* instruction, std::string& takes, std::string& leaves);

struct JumpTargets {
  uint16_t at[2];  // in bytes, as the code has them
  int count;
};
JumpTargets jump_targets(const uint16_t* instruction);

}  // namespace kx

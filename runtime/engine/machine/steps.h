// What a generated function is made of: the decoded instructions of a routine without what belongs to the process.
#pragma once
#include <optional>
#include <set>
#include <vector>

#include "runtime/engine/machine/module.h"

namespace kx {

// One instruction.
struct MachineStep {
  uint32_t at;  // where it stands in the decoded code
  InsCode code;
  uint16_t a;  // an operand, like b and c
  uint16_t b;
  uint16_t live;  // how many slots of the frame are in use when it runs
  int32_t c;
  std::optional<int32_t> jump;  // how far it may jump, in cells of the decoded code; none if it never does
  // Operands that differ between processes, so the function reads them from the decoded instruction when it runs: c,
  // the low half of c, or b and c.
  enum Open : uint8_t { none, in_c, in_c0, in_b_and_c } open;
};

// All that the function of a routine depends on. Routines with equal parts can share one.
struct RoutineParts {
  // The first value of a variable, as two words. A value that differs between processes is copied from the routine
  // instead.
  struct Variable {
    bool copied;
    uint64_t word;
    uint64_t meta;
  };
  struct Released {
    uint16_t slot;
    uint16_t type;  // a simple type, or a kind of value such as known_object (decode/known_type.h)
  };
  std::vector<MachineStep> steps;
  uint16_t parameters;
  std::vector<Variable> variables;  // the first values of the variables after the parameters
  std::vector<Released> released;   // variables that may own or hold something when the routine ends

  // To be made before MACHINE instructions, which lead to the function, replace some of the routine's instructions.
  explicit RoutineParts(const DecodedRoutine&);
  Fingerprint fingerprint() const;
};
// Where the loop hands a routine over to its function: at the beginning and at the heads of loops.
std::set<uint32_t> entries_of(const std::vector<MachineStep>&);

}  // namespace kx

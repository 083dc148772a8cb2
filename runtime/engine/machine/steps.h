// What a generated function is made of: the decoded instructions of a routine without what belongs to the process.
#pragma once
#include <optional>
#include <set>
#include <vector>

#include "runtime/engine/machine/module.h"

namespace kx {

struct MachineStep {
  uint32_t at;  // in the decoded code
  InsCode code;
  uint16_t a, b;  // operands, like c
  uint16_t live;  // how many slots of the frame are in use when it runs
  int32_t c;
  std::optional<int32_t> jump;  // how far it may jump
  // Operands that are read from the decoded instruction when it runs: c, the low half of c, or b and c.
  enum Open : uint8_t { none, in_c, in_c0, in_b_and_c } open;
};

// What a function is made of.
struct RoutineParts {
  struct Variable {  // a node as two words, unless it belongs to the process and is copied from the routine
    bool copied;
    uint64_t word;
    uint64_t meta;
  };
  struct Released {
    uint16_t slot, type;  // as known_type says
  };
  std::vector<MachineStep> steps;
  uint16_t parameters;
  std::vector<Variable> variables;  // the first values of those behind the parameters
  std::vector<Released> released;   // what may own or hold something when the routine ends

  explicit RoutineParts(const DecodedRoutine&);  // made by the loop's decoder, and not bound yet
  Fingerprint fingerprint() const;
};
// Where the loop hands a routine over to its function: at the beginning and at the heads of loops.
std::set<uint32_t> entries_of(const std::vector<MachineStep>&);

}  // namespace kx

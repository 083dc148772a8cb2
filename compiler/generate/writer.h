// Writes the scripts of groups as C++ source. The instructions have the same bodies as in the interpreter's loop:
// runtime/engine/machine/generated.h.
#pragma once
#include <set>
#include <string>
#include <vector>

#include "runtime/engine/machine/steps.h"

namespace kx::compiler {

class ModuleWriter {
 public:
  void add_group(ObThis*, OB_GROUP_DATA*);  // throws BadCode
  // Sources to be compiled side by side; the last is the module's table. The sources hold no text of a script.
  std::vector<std::string> finish();

 private:
  void add(const DecodedRoutine&);
  std::vector<std::string> units_;
  size_t room_ = 0;  // instructions for which the last unit has room
  std::set<Fingerprint> fingerprints_;
};

}  // namespace kx::compiler

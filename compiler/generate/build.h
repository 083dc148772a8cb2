// Machine code for a program or a library that is being built (`kx build --machine-code`): written as C++, compiled by
// the system's compiler. runtime/build/ calls these functions in turn: at the beginning, for each group, and at the
// end.
#pragma once
#include "runtime/model/compile.h"

namespace kx {

bool cm_gen_exe_setup(ObThis*, MachineCodeBuild&);
bool cm_gen_group_code(ObThis*, MachineCodeBuild&, uint16_t group);
bool cm_gen_finish_up(ObThis*, MachineCodeBuild&, bool failed);

}  // namespace kx

// What the runtime and the compiler do with generated code.
#pragma once
#include <memory>

#include "runtime/engine/machine/module.h"

namespace kx {

// A module has this in an ELF note. Modules are only run by the runtime whose headers they were compiled with; the
// stamp stands for them.
constexpr char machine_code_note[] = "KX";
extern const char machine_code_stamp[];

// The table of a module, which stays loaded. Routines that are decoded from then on find their functions in it.
void add_generated(const GeneratedRoutine*);
void bind_generated(DecodedRoutine&);              // before anybody runs it
size_t routines_without_function();                // that this thread has decoded since there are modules, for tests
const Ins* run_generated(ObThis*, const Ins* at);  // for the loop: the session's frame; answers where it goes on

// A copy of the routine's decoded code that nobody runs; null when the prototype has no script. Throws BadCode.
std::unique_ptr<DecodedRoutine> decode_apart(ObThis*, OB_GROUP_DATA*, OB_CLASS_ENTRY*, uint16_t prototype);

}  // namespace kx

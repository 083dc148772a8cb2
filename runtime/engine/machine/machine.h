// What the runtime and the compiler do with generated code.
#pragma once
#include <memory>

#include "runtime/engine/machine/module.h"

namespace kx {

// A module has an ELF note of this name, which contains the stamp. The stamp stands for the headers of the runtime: a
// module is only run by the runtime with whose headers it was compiled.
constexpr char machine_code_note[] = "KX";
extern const char machine_code_stamp[];

// Takes the table of a module, which stays loaded. Routines that are decoded from then on find their functions in it.
void add_generated(const GeneratedRoutine*);
void bind_generated(DecodedRoutine&);  // gives a routine its function, before anybody runs it
size_t routines_without_function();    // how many this thread has decoded since there are modules; for tests
const Ins* run_generated(ObThis*, const Ins* at);  // runs the session's frame; answers where the loop goes on

// A copy of the routine's decoded code that nobody runs; null when the prototype has no script. Throws BadCode.
std::unique_ptr<DecodedRoutine> decode_apart(ObThis*, OB_GROUP_DATA*, OB_CLASS_ENTRY*, uint16_t prototype);

}  // namespace kx

// Machine code made from decoded code. A generated function works on the interpreter's own frames. So the function and
// the interpreter can each go on where the other has stopped, and a routine without such a function is interpreted. A
// module is a shared library with generated functions. docs/inside/machine-code.md tells the rest.
#pragma once
#include "runtime/engine/code.h"
#include "runtime/engine/machine/fingerprint.h"

namespace kx {

// A row of the table `kx_generated`, which a module exports; the last row is empty. The function may be run for every
// routine whose decoded code has that fingerprint. Numbers and addresses that differ between processes are left out of
// the fingerprint. It doesn't matter from which module or version of a library the routine comes.
struct GeneratedRoutine {
  Fingerprint fingerprint;
  GeneratedFunction function;
};

// ---- For generated code. These functions answer as generated ones do: with the instruction where the loop goes on,
// null when the run is over, or `has_returned` when the generated code itself goes on, after the instruction.

// `to` is where the loop would go on. If that is in the caller of `frame`, after the call, the routine has returned.
inline const Ins* after_return(const ObThis* s, const Frame* frame, const Ins* to) {
  return s->engine.frame == frame - 1 && to == frame[-1].ip ? has_returned : to;
}

// A generated function is told at which instruction it begins. If it gets this value in place of the instruction's
// number, it is being called, and first gives its variables their first values.
constexpr uint32_t from_call = ~uint32_t(0);
// For a call of a routine without a generated function, or when the thread's stack is low.
const Ins* enter_in_loop(ObThis*, Frame* caller, const CallTarget&, Slot* slot0);

void free_payload(OBDATA&);  // frees what a text, blob, decimal or date has outside of its node

// The functions, by InsCode, for instructions that don't stand in the generated code itself. Instructions that compare
// or convert numbers always stand there. `live` slots of the frame are in use, and the thread's stack may grow down to
// `floor`.
using InstructionFunction = const Ins* (*)(ObThis*, Frame*, const Ins* at, uint32_t live, uintptr_t floor);
extern const InstructionFunction instruction_functions[];
// Runs in full an instruction that generated code does only in part: it divides, for example, but raises no error for a
// zero. After the instruction, the loop goes on with the routine. Never answers `has_returned`.
[[gnu::cold]] const Ins* generated_rest(ObThis*, Frame*, const Ins* at, uint32_t live, InsCode);
// After an instruction that has failed or has left something to look at, such as an exception.
[[gnu::cold]] const Ins* generated_stop(ObThis*, const Ins* next, bool failed);
// Before a jump back, when the session's run is to stop or somebody wants its attention.
[[gnu::cold]] const Ins* generated_attention(ObThis*, Frame*, const Ins* next);

}  // namespace kx

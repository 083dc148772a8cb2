// Machine code made from decoded code. A generated function works on the interpreter's own frames, so either can go on
// where the other has stopped, and a routine that has none is interpreted. docs/machine-code.md tells the rest.
#pragma once
#include "runtime/engine/code.h"
#include "runtime/engine/machine/fingerprint.h"

namespace kx {

// A row of the table `kx_generated`, which a module exports; the last one is empty. The function may be run for every
// routine whose decoded code, without what belongs to the process, has that fingerprint: whatever module or version of
// a library it comes from.
struct GeneratedRoutine {
  Fingerprint fingerprint;
  GeneratedFunction function;
};

// ---- For generated code. The answers are those of a GeneratedFunction.

[[gnu::cold]] void generated_sync(ObThis*, Frame*, const Ins* at);
[[gnu::cold]] const Ins* generated_look_up(ObThis*, const Ins* next, bool failed);
[[gnu::cold]] const Ins* generated_attention(ObThis*, Frame*, const Ins* next);
const Ins* generated_slow_call(ObThis*, Frame*, const Ins* call, uintptr_t floor);

}  // namespace kx

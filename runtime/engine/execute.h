// Running routines from outside the interpreter's loop, as events and functions elsewhere in the machine do.
#pragma once
#include "runtime/engine/calls.h"

namespace kx {

// Thrown by rt_external_halt through whatever native code a script has called.
struct HaltRun {};

// The arguments are handed over, except for packages and read-only values. Answers a CallResult; an error is pending or
// the run was stopped when it is negative.
int32_t run_slot(ObThis*, CallTarget&, OB_OBJECT_BASE*, std::span<OBDATA> arguments, Slot& result);

// The row behind SM_PUSH_FUNC_CLASS and a routine number; null after an error.
CallTarget* function_target(ObThis*, uint16_t symbol, uint16_t type, uint16_t routine);

}  // namespace kx

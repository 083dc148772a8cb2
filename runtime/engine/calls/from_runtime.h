// Running routines from outside the interpreter's loop, as events and functions elsewhere in the machine do.
#pragma once
#include <optional>

#include "runtime/classes/declare.h"
#include "runtime/engine/arguments.h"
#include "runtime/engine/calls/from_scripts.h"
#include "runtime/engine/engine.h"
#include "runtime/objmgr/sessions/run.h"

namespace kx {

// What is run: a routine of a class, or an expression that a debugger asks for.
struct Callee {
  CallTarget* target;
  OB_OBJECT_BASE* object;
  const DecodedRoutine* expression = nullptr;
};

// Runs a routine to its end. The arguments are handed over, except for read-only values and packages, which are what
// parameters by reference get. After an exception the answer is `call_done`, too: callers find the exception pending in
// the session.
CallResult run_from_outside(ObThis*, const Callee&, std::span<OBDATA> arguments, Slot& result);

OB_RUNTIME_CLASS* runtime_class(ObThis*, const CallReceiver&);  // the one whose routine is to run, or null

// Lives as long as a call from outside. With `outside`, errors in it neither stop in the debugger nor show messages.
class OutsideCall {
 public:
  OutsideCall(ObThis* s, bool outside)
      : runs_(s), engine_(s->engine), outside_(std::exchange(engine_.outside_call, outside)) {}
  ~OutsideCall() { engine_.outside_call = outside_; }

 private:
  const RunsAllTheSame runs_;  // although the application may be ending
  EngineState& engine_;
  const bool outside_;
};

// A slot of the class's table, or null.
CallTarget* find_target(OB_RUNTIME_CLASS&, uint16_t slot);
// A result as a value of its own, for callers without slots.
OBDATA take_result(ObThis*, Slot&);

// What overloads are chosen by.
CallArgument ob_get_arg_type_info(ObThis*, const OBDATA&);
// The slot that a name and its arguments stand for, as far as the running script may use it.
CallResult rtRoutineFindProto(ObThis*, const OB_RUNTIME_CLASS&, bool event, std::u16string_view name,
                              std::span<const OBDATA> arguments, PrototypePlace& found);
// Arguments from outside, converted to what the routine expects; nothing after a mismatch. The new list has taken plain
// values over, and borrows the others.
std::optional<CallArguments> ob_prepare_class_call(ObThis*, const OB_GROUP_DATA&, const OB_PROTOTYPE&,
                                                   std::span<OBDATA>);

// Posts a script that takes the arguments as they are, which is true of most; the call takes them over. False when that
// isn't so, or not known yet: nothing has happened, and OB_RUNTIME_CLASS::invokeStaticAsync posts every function.
bool post_script(ObThis*, const CallTarget*, OB_OBJECT_BASE*, std::span<Slot> arguments);

// What a parameter gets by value: behind a package a copy, else the value itself, which is only borrowed if it belongs
// to somebody else.
OBDATA argument_value(ObThis*, OBDATA& argument);
void free_arguments(ObThis*, std::span<OBDATA>);  // those that were to be handed over

// The function that the instruction SM_PUSH_FUNC_CLASS names by its class and number; null after an error.
CallTarget* function_target(ObThis*, uint16_t symbol, uint16_t type, uint16_t routine);

}  // namespace kx

// These functions run routines from outside the interpreter's loop, for events and for functions elsewhere in the
// machine.
#pragma once
#include <optional>

#include "platform/memory/meanwhile.h"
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

// Runs a routine to its end. The routine takes the arguments over, except for read-only values and for packages, which
// parameters by reference get. After an exception the answer is `call_done`, too: callers find the exception pending in
// the session.
CallResult run_from_outside(ObThis*, const Callee&, std::span<OBDATA> arguments, Slot& result);

// The class whose routine is to run, or null; see routines.cpp.
OB_RUNTIME_CLASS* runtime_class(ObThis*, const CallReceiver&);

// Lives as long as a call from outside the interpreter. With `outside`, errors in that call neither stop in the
// debugger nor show messages.
class OutsideCall {
 public:
  OutsideCall(ObThis* s, bool outside) : runs_(s), outside_(s->engine.outside_call, outside) {}

 private:
  const RunsAllTheSame runs_;  // lets scripts run although the application may be ending
  const Meanwhile<bool> outside_;
};

// ---- from_hosts.cpp

// The row of that slot in the class's table, or null.
CallTarget* find_target(OB_RUNTIME_CLASS&, uint16_t slot);
// Takes a result out of its slot, for callers that have no slots.
OBDATA take_result(ObThis*, Slot&);

// What has to be known of an argument to choose among overloads.
CallArgument ob_get_arg_type_info(ObThis*, const OBDATA&);
// Whether the argument is an array item that isn't there. Elsewhere the array would grow for a reference to it, but the
// function that a call by name finds may only read its argument.
bool is_missing_item(ObThis*, const OBDATA&);
// The slot that a name and its arguments stand for, as far as the running script may use it.
CallResult rtRoutineFindProto(ObThis*, const OB_RUNTIME_CLASS&, bool event, std::u16string_view name,
                              std::span<const OBDATA> arguments, PrototypePlace& found);
// Converts arguments from outside to what the routine expects. The answer is a new list, which owns the plain values
// and only borrows the others, or nothing if an argument doesn't fit.
std::optional<CallArguments> ob_prepare_class_call(ObThis*, const OB_GROUP_DATA&, const OB_PROTOTYPE&,
                                                   std::span<OBDATA>);

// Posts a script that takes the arguments without a conversion, as most scripts do; the call takes the arguments over.
// False if the script needs a conversion, or if that isn't known yet. Then nothing has happened, and the caller uses
// OB_RUNTIME_CLASS::invokeStaticAsync, which posts every function.
bool post_script(ObThis*, const CallTarget*, OB_OBJECT_BASE*, std::span<Slot> arguments);

// What a parameter gets by value. For a package this is a copy of the value behind it, else the value itself, which is
// only borrowed if it belongs to somebody else.
OBDATA argument_value(ObThis*, OBDATA& argument);
void free_arguments(ObThis*, std::span<OBDATA>);  // frees the arguments that a call would have taken over

// ---- from_runtime.cpp

// The function that the instruction SM_PUSH_FUNC_CLASS names by its class and number; null after an error.
CallTarget* function_target(ObThis*, uint16_t symbol, uint16_t type, uint16_t routine);

}  // namespace kx

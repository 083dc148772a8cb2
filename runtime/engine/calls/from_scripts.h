// The interpreter's loop leaves the work here to ordinary functions: calls that aren't plain, returns, and exceptions.
#pragma once
#include "runtime/engine/code.h"
#include "runtime/model/native.h"

namespace kx {

// ---- links.cpp. For the decoder

struct BuiltIn {
  NativeFunction address = nullptr;  // null while no library has it
  uint16_t return_type = 0;
  uint16_t known_type = 0;            // the result's type, as in decode/known_type.h
  std::vector<Parameter> parameters;  // but for an open list
  std::u16string_view name;
};
// A function of a built-in class, by its slot.
BuiltIn find_built_in(ObThis*, uint16_t class_id, uint16_t slot);
int32_t built_in_missing(ObThis*, uint16_t class_id, uint16_t slot);  // raises the error that the function is missing

// What a session that runs machine code has for a slot of a class.
struct BoundSlot {
  NativeFunction function = nullptr;
  // The slot is a script's, and its group has machine code, but no function for this script. If there is no function
  // and this is false, the slot runs as in any other session: as p-code, or as the function that its declaration names.
  bool empty = false;
};

// ---- A call whose arguments lie after slot 0 of the new frame

// Answers call_entered when the routine has its frame, call_done when the result lies in slot 0, else a failure.
CallResult rt_execute_routine(ObThis*, CallTarget&, OB_OBJECT_BASE*, Slot* slot0, uint32_t arguments);
CallResult push_frame(ObThis*, const DecodedRoutine&, OB_OBJECT_BASE*, Slot* slot0);  // for arguments that fit
// Whether a native of that class gets an object and arguments that it can trust; a runtime error if not.
bool check_native_call(ObThis*, const OB_GROUP_DATA&, const OB_CLASS_ENTRY&, const OB_PROTOTYPE&, OB_OBJECT_BASE*,
                       std::span<const Slot> arguments);
// Puts the result of a call into slot 0, which has held the call's object. The object ends if only the call had it.
void replace_object(ObThis*, const OB_OBJECT_BASE* object, Slot* slot0, Slot& result);
bool rt_call_native_method(ObThis*, NativeFunction, OB_OBJECT_BASE*, Slot* arguments, uint32_t count, Slot& result);
const Ins* exit_instruction();  // ends the interpreter's loop
// Makes the call targets of a class, one for each slot. All sessions share them, and the first session that needs them
// makes them.
void prepare_targets(OB_RUNTIME_CLASS&);

// The frame of the running script or of its `depth`th caller; null if there are fewer callers. Calls that a debugger
// passes over don't count. Defined in stack.cpp.
const Frame* script_frame(ObThis*, uint32_t depth);
uint32_t calls_taken_off(const ObThis*);  // how many of the innermost calls a debugger passes over to see a caller

// ---- For the loop. Before the loop calls one of these functions, it stores its frame and stack top in the session.
// Those that answer an instruction say where to go on in the session's current frame; null means that the run is over.

const Ins* enter_call(ObThis*, const Ins* call);
// Calls a native, when the object and the arguments are what its CallTarget wants and nobody watches.
const Ins* call_known_native(ObThis*, const Ins* next, const CallTarget&, OB_OBJECT_BASE*, Slot* slot0);
// Releases what ends with a quick call, in which a native takes its arguments from wherever they lie in the frame.
// False: the script can't just go on, and look_up() has to be called.
bool end_quick_call(ObThis*, const Ins* call, Slot* base);
const Ins* enter_named_call(ObThis*, const Ins* call);  // by_name.cpp
// Where the script goes on after a call has entered a routine, has ended or has failed.
const Ins* after_entering(ObThis*, const Ins* next, Slot* slot0, uint32_t arguments, CallResult);
const Ins* leave_routine(ObThis*, const Ins* at);  // RETURN_ANY, RETURN
// Looks whether the script can go on at `next`, or an exception is pending or the run is to stop.
const Ins* look_up(ObThis*, const Ins* next, bool failed);
// Releases the running routine's variables, and then the hold on the object whose script it was, unless a destructor
// has destroyed that object.
void release_frame(ObThis*, OB_OBJECT_BASE*);

// Errors and try statements (unwinding.cpp).
const Ins* raise(ObThis*, const Ins* at, uint32_t message);
// Finds where the script goes on when an exception is pending or the run is to stop. The instruction that has failed or
// was interrupted ends at `behind`.
const Ins* unwind(ObThis*, const Ins* behind);

const Ins* ob_push_exception(ObThis*, const Ins* at);
const Ins* ob_pop_exception(ObThis*, const Ins* at);
const Ins* ob_push_gosub(ObThis*, const Ins* at);  // a finally part begins; ob_pop_gosub: it ends
const Ins* ob_pop_gosub(ObThis*, const Ins* at);

// Runs decoded code from the session's current frame on, until the run comes to exit_instruction() or is stopped.
// Defined in loop.cpp.
CallResult rt_execute_pcode(ObThis*);
// How a run has ended, when one of the functions above has answered null. An exception that no script has caught is
// still pending.
inline CallResult how_run_ended(EngineState& e) {
  const bool stopped = std::exchange(e.run_stopped, false);
  return stopped ? call_stopped : call_done;
}

}  // namespace kx

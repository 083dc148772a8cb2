// What the interpreter's loop leaves to ordinary functions: calls that aren't plain, returning, exceptions.
#pragma once
#include "runtime/engine/code.h"
#include "runtime/h/native.h"

namespace kx {

// ---- For the decoder

struct BuiltIn {
  NativeFunction address = nullptr;  // null while no library has it
  uint16_t return_type = 0;
  uint16_t known_type = 0;            // of the result, as decode/known_type.h counts types
  std::vector<Parameter> parameters;  // without an open list
  std::u16string_view name;
};
// A function of a built-in class, by its slot.
BuiltIn find_built_in(ObThis*, uint16_t class_id, uint16_t slot);
int32_t built_in_missing(ObThis*, uint16_t class_id, uint16_t slot);  // the runtime error of calling it all the same

// What a session that runs machine code has in a slot.
struct BoundSlot {
  NativeFunction function = nullptr;
  // A script of a group of machine code for which there is no function. With neither, the slot runs as in any session:
  // it is p-code, or a function that its declaration names.
  bool empty = false;
};

// ---- A call whose arguments lie behind slot 0 of the new frame

// call_entered: the routine has its frame; call_done: the result lies in slot 0; else a failure.
CallResult rt_execute_routine(ObThis*, CallTarget&, OB_OBJECT_BASE*, Slot* slot0, uint32_t arguments);
CallResult push_frame(ObThis*, const DecodedRoutine&, OB_OBJECT_BASE*, Slot* slot0);  // the arguments fit
// Whether a native of that class gets an object and arguments that it can trust; a runtime error if not.
bool check_native_call(ObThis*, const OB_GROUP_DATA&, const OB_CLASS_ENTRY&, const OB_PROTOTYPE&, OB_OBJECT_BASE*,
                       std::span<const Slot> arguments);
// Puts the result of a call in the place of its object, which ends if only the call had it.
void replace_object(ObThis*, const OB_OBJECT_BASE* object, Slot* slot0, Slot& result);
bool rt_call_native_method(ObThis*, NativeFunction, OB_OBJECT_BASE*, Slot* arguments, uint32_t count, Slot& result);
const Ins* exit_instruction();  // ends the interpreter's loop
// Makes the call targets of a class, one for each slot. All sessions share them, and whichever comes first makes them.
void prepare_targets(OB_RUNTIME_CLASS&);

// The frame of the running script or of its `depth`th caller, as a debugger has chosen to see them; or null.
const Frame* script_frame(ObThis*, uint32_t depth);
uint32_t calls_taken_off(const ObThis*);  // how many of the innermost calls a debugger passes over to see a caller

// ---- For the loop. All are called with the session's frame and stack top in order, and answer where to go on: at an
// instruction of the session's current frame, or nowhere (null) when the run is over.

const Ins* enter_call(ObThis*, const Ins* call);
// Calls a native, when the object and the arguments are what its CallTarget wants and nobody watches.
const Ins* call_known_native(ObThis*, const Ins* next, const CallTarget&, OB_OBJECT_BASE*, Slot* slot0);
// Releases what ends with a quick call. False: the script can't just go on, and look_up() has to be called.
bool end_quick_call(ObThis*, const Ins* call, Slot* base);
const Ins* enter_named_call(ObThis*, const Ins* call);
// What becomes of a call once its arguments have been taken.
const Ins* after_entering(ObThis*, const Ins* next, Slot* slot0, uint32_t arguments, CallResult);
const Ins* leave_routine(ObThis*, const Ins* at);  // RETURN_ANY, RETURN
// Looks whether the script can go on at `next`, or an exception is pending or the run is to stop.
const Ins* look_up(ObThis*, const Ins* next, bool failed);
// The running routine's variables end, then the hold on the object whose script it was, unless a destructor has
// destroyed that.
void release_frame(ObThis*, OB_OBJECT_BASE*);

// Errors and try statements (unwinding.cpp).
const Ins* raise(ObThis*, const Ins* at, uint32_t message);
// An exception is pending, or the run is to stop. A finally part goes on at `next`; it ends when that is null, since
// the instruction has left no result.
const Ins* unwind(ObThis*, const Ins* next);

const Ins* ob_push_exception(ObThis*, const Ins* at);
const Ins* ob_pop_exception(ObThis*, const Ins* at);
const Ins* ob_push_gosub(ObThis*, const Ins* at);  // a finally part begins; ob_pop_gosub: it ends
const Ins* ob_pop_gosub(ObThis*, const Ins* at);

// Runs decoded code from the session's current frame until the routine below it has returned, or the run was stopped.
CallResult rt_execute_pcode(ObThis*);
// For whoever was told to go on nowhere. An exception that no script has caught is still pending.
inline CallResult how_run_ended(EngineState& e) {
  const bool stopped = std::exchange(e.run_stopped, false);
  return stopped ? call_stopped : call_done;
}

}  // namespace kx

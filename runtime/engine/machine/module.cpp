// In this file routines find their functions in modules, and runs pass from the interpreter's loop into such a function
// and back.
#include <map>
#include <mutex>

#include "runtime/engine/machine/machine.h"
#include "runtime/engine/machine/steps.h"
#include "runtime/engine/slow.h"
#include "runtime/values/values.h"

namespace kx {
namespace {

// What all modules that the process has loaded offer.
struct Known {
  std::mutex mutex;
  std::set<const GeneratedRoutine*> modules;  // their tables
  std::map<Fingerprint, GeneratedFunction> functions;
};
Known& known() {
  static Known* const all = new Known;  // never destroyed: threads may still decode while the process ends
  return *all;
}

// Null when no module has a function for such a routine.
GeneratedFunction find_function(const RoutineParts& parts) {
  const auto found = known().functions.find(parts.fingerprint());
  return found == known().functions.end() ? nullptr : found->second;
}

}  // namespace

void add_generated(const GeneratedRoutine* table) {
  const std::lock_guard lock(known().mutex);
  if (!known().modules.insert(table).second) return;
  for (; table->function; ++table) known().functions.emplace(table->fingerprint, table->function);
}

static thread_local size_t without_function = 0;  // for tests: how often bind_generated has found no function
size_t routines_without_function() { return without_function; }

void bind_generated(DecodedRoutine& routine) {
  const std::lock_guard lock(known().mutex);
  if (known().functions.empty()) return;
  const RoutineParts parts(routine);
  routine.generated = find_function(parts);
  if (!routine.generated) {
    ++without_function;
    return;
  }
  for (const uint32_t entry : entries_of(parts.steps)) routine.lean.code[entry].label = ins_labels[ins_MACHINE];
}

// ---- Running

// Runs the routine of the session's frame from the instruction `at` on. Generated functions call each other on the
// thread's stack. When `room` is used up, all of them return, and the loop goes on in the innermost routine. From there
// it calls this function again, which then begins with an empty stack. Nothing is lost, since the interpreter's frames
// have all that the callers need.
const Ins* run_generated(ObThis* s, const Ins* at) {
  constexpr uintptr_t room = 32 << 10;  // bytes
  Frame* const frame = s->engine.frame;
  const Ins* const code = frame->routine->lean.code.data();
  const uintptr_t floor = reinterpret_cast<uintptr_t>(__builtin_frame_address(0)) - room;
  const Ins* const to = frame->routine->generated(s, frame, frame->base, code, uint32_t(at - code), floor);
  if (to != has_returned) return to;
  s->engine.frame = frame - 1;
  return frame[-1].ip;
}

// Makes the routine's frame, after that of the caller, and answers the routine's first instruction.
const Ins* enter_in_loop(ObThis* s, Frame* caller, const CallTarget& target, Slot* slot0) {
  Slot* variable = slot0 + 1 + target.parameters;
  const DecodedRoutine& routine = *target.routine;
  for (const OBDATA* from = routine.copied; from != routine.copied_end; ++from) (variable++)->node = *from;
  caller[1].base = slot0;
  caller[1].routine = &routine;
  s->engine.frame = caller + 1;
  return static_cast<const Ins*>(target.code);
}

void free_payload(OBDATA& n) { ot_free_val_ptr(n); }

const Ins* generated_rest(ObThis* s, Frame* frame, const Ins* at, uint32_t live, InsCode code) {
  const Ins* const to = instruction_functions[code](s, frame, at, live, /*floor=*/0);  // only calls need a floor
  if (to != has_returned) return to;
  s->engine.frame = frame;
  return at + length_of(code);
}

const Ins* generated_stop(ObThis* s, const Ins* next, bool failed) { return look_up(s, next, failed); }

const Ins* generated_attention(ObThis* s, Frame* frame, const Ins* next) {
  frame->ip = next;
  s->engine.frame = frame;
  s->engine.expr_stack_top = nullptr;  // unknown: stack_top() works it out from `next`
  return look_up(s, next, /*failed=*/false);
}

}  // namespace kx

// Finding the functions of routines, and going between them and the loop.
#include <map>
#include <mutex>

#include "runtime/engine/machine/machine.h"
#include "runtime/engine/machine/steps.h"
#include "runtime/engine/slow.h"
#include "runtime/values/values.h"

namespace kx {
namespace {

// What the modules of the process offer.
struct Known {
  std::mutex mutex;
  std::set<const GeneratedRoutine*> modules;  // their tables
  std::map<Fingerprint, GeneratedFunction> functions;
};
Known& known() {
  static Known* const all = new Known;  // threads may still decode while the process ends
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

static thread_local size_t without_function = 0;  // routines that bind_generated found no function for
size_t routines_without_function() { return without_function; }

// The routine's fingerprint leads to its function, whatever module that is in.
void bind_generated(DecodedRoutine& routine) {
  const std::lock_guard lock(known().mutex);
  if (known().functions.empty()) return;
  const RoutineParts parts(routine);
  routine.generated = find_function(parts);
  if (!routine.generated) {
    ++without_function;
    return;
  }
  // There the loop hands the routine over to its function.
  for (const uint32_t entry : entries_of(parts.steps)) routine.lean.code[entry].label = ins_labels[ins_MACHINE];
}

// ---- Running

// All that a caller needs is in its frame, so a deep recursion simply drops the thread's stack and begins it again.
const Ins* run_generated(ObThis* s, const Ins* at) {
  constexpr uintptr_t room = 32 << 10;  // bytes of the thread's stack, for functions that call each other
  Frame* const frame = s->engine.frame;
  const Ins* const code = frame->routine->lean.code.data();
  const uintptr_t floor = reinterpret_cast<uintptr_t>(__builtin_frame_address(0)) - room;
  const Ins* const to = frame->routine->generated(s, frame, frame->base, code, uint32_t(at - code), floor);
  if (to != has_returned) return to;
  s->engine.frame = frame - 1;
  return frame[-1].ip;
}

const Ins* enter_in_loop(ObThis* s, Frame* caller, const CallTarget& target, Slot* slot0) {
  Slot* variable = slot0 + 1 + target.parameters;
  const DecodedRoutine& routine = *target.routine;
  for (const OBDATA* from = routine.first_variable; from != routine.last_variable; ++from) (variable++)->node = *from;
  caller[1].base = slot0;
  caller[1].routine = &routine;
  s->engine.frame = caller + 1;
  return static_cast<const Ins*>(target.code);
}

void free_payload(OBDATA& n) { ot_free_val_ptr(n); }

const Ins* generated_rest(ObThis* s, Frame* frame, const Ins* at, uint32_t live, InsCode code) {
  const Ins* const to = instruction_functions[code](s, frame, at, live, /*floor=*/0);
  if (to != has_returned) return to;
  s->engine.frame = frame;
  return at + words_of(code);
}

const Ins* generated_stop(ObThis* s, const Ins* next, bool failed) { return look_up(s, next, failed); }

const Ins* generated_attention(ObThis* s, Frame* frame, const Ins* next) {
  frame->ip = next;
  s->engine.frame = frame;
  s->engine.expr_stack_top = nullptr;  // stack_top finds it by the instruction
  return look_up(s, next, /*failed=*/false);
}

}  // namespace kx

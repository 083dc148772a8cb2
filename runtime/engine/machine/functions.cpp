// The instructions as functions of the runtime, for generated code: all instructions that are too long to stand in
// generated code, and the long halves of the others. These functions read their operands from the decoded instruction.
#include "runtime/engine/instructions.h"
#include "runtime/engine/machine/module.h"

namespace kx {
namespace {

KX_INLINE uintptr_t stack_address() { return reinterpret_cast<uintptr_t>(__builtin_frame_address(0)); }

// A plain call goes straight into the called routine (ENTER, below). For any other call, the interpreter's own
// functions have prepared the called routine's frame, and this function comes next. If the routine has a generated
// function, it is run here; if the call is over already, the caller just goes on. `next` lies after the call, and `to`
// is where the interpreter's loop would go on.
//
// All functions in this file answer like a GeneratedFunction (code.h).
const Ins* enter(ObThis* s, Frame* frame, const Ins* next, const Ins* to, uintptr_t floor) {
  Frame* const inner = s->engine.frame;
  if (inner == frame) return to == next ? has_returned : to;
  const DecodedRoutine* const called = inner == frame + 1 ? inner->routine : nullptr;
  if (!called || !called->generated) return to;
  const bool begins = to == called->lean.code.data();  // and not in the other code, for debuggers and traces
  if (!begins || stack_address() < floor) return to;
  return called->generated(s, inner, inner->base, to, /*entry=*/0, floor);
}

// Makes the instruction's call as the interpreter does. This is a function of its own, so that plain calls have no
// registers to save.
[[gnu::noinline]] const Ins* slow_call(ObThis* s, Frame* frame, const Ins* ip, uint32_t cells, uint32_t live,
                                       uintptr_t floor) {
  frame->ip = ip;
  s->engine.frame = frame;
  s->engine.expr_stack_top = frame->base + live;
  const Ins* const to = enter_call(s, ip);
  return enter(s, frame, ip + cells, to, floor);
}

// The words of instructions.inc. Generated code can go on itself if FOLLOW leads back to the routine's caller, or
// PROCEED to the next instruction.
//
// `cells` is the length of the instruction, and `live` is how many slots of the frame are in use before it.
// clang-format off
#define PARAMETERS [[maybe_unused]] ObThis *s, [[maybe_unused]] EngineState &e, [[maybe_unused]] Frame *frame,        \
                   [[maybe_unused]] Slot *base, [[maybe_unused]] const Ins *ip, [[maybe_unused]] const uint32_t cells, \
                   [[maybe_unused]] uint32_t live, [[maybe_unused]] uintptr_t floor
#define INS(name) KX_INLINE const Ins* do_##name(PARAMETERS)
#define X(name) KX_INLINE const Ins* do_##name(PARAMETERS);
KX_FUNCTION_INS(X)   // declares all, since AS may lead to one further down
#undef X

#define AS(name) return do_##name(s, e, frame, base, ip, cells, live, floor)
#define NEXT return has_returned
#define SKIP(cells) NEXT
#define SYNC() (frame->ip = ip, e.frame = frame, e.expr_stack_top = base + live)
#define JUMP_BY(by) return e.frame = frame, ip + (by)
#define JUMP_BACK_BY JUMP_BY              // generated code looks itself whether the run is to stop
#define AFTER(cells, call)                                                                         \
  do {                                                                                             \
    SYNC();                                                                                        \
    const bool failed = !(call);                                                                   \
    if (failed || interrupted(e)) [[unlikely]] return look_up(s, ip + (cells), failed);            \
    NEXT;                                                                                          \
  } while (0)
#define RARELY AFTER
#define FOLLOW(call) return SYNC(), after_return(s, frame, call)
#define PROCEED(call)                                                                              \
  do {                                                                                             \
    SYNC();                                                                                        \
    const Ins* const to = (call);                                                                  \
    return to == ip + 1 && e.frame == frame ? has_returned : to;                                   \
  } while (0)
#define CALL_BY(call)                                                                              \
  do {                                                                                             \
    SYNC();                                                                                        \
    const Ins* const to = (call);                                                                  \
    return enter(s, frame, ip + cells, to, floor);                                                 \
  } while (0)
#define SLOW_CALL return slow_call(s, frame, ip, cells, live, floor)
#define ENTER(target, slot0)                                                                       \
  do {                                                                                             \
    const DecodedRoutine* const called = (target).routine;                                         \
    if (called->generated && stack_address() >= floor) [[likely]] {                                \
      frame[1].base = (slot0), frame[1].routine = called;                                          \
      return called->generated(s, frame + 1, slot0, static_cast<const Ins*>((target).code), from_call, floor); \
    }                                                                                              \
    return enter_in_loop(s, frame, target, slot0);                                                 \
  } while (0)
#define LEAVE return has_returned
#define RELEASE_SIMPLY() release_simply(frame->routine->frame, base)

#include "runtime/engine/instructions.inc"
INS(EXIT) { return ip; }     // generated code never has these three
INS(MACHINE) { return ip; }
INS(HOOK) { return ip; }

// Each function has a name, since profiles of programs in machine code show these names.
#define X(name)                                                                                    \
  const Ins* run_##name(ObThis* s, Frame* frame, const Ins* at, uint32_t live, uintptr_t floor) {  \
    return do_##name(s, s->engine, frame, frame->base, at, length_of(ins_##name), live, floor);     \
  }
KX_FUNCTION_INS(X)
#undef X

}  // namespace

const InstructionFunction instruction_functions[] = {
#define X(name) run_##name,
  KX_FUNCTION_INS(X)
#undef X
};

}  // namespace kx

// The words with which generated source is written: a function for each routine, with a line for each instruction. This
// one adds up the numbers from 1 to its parameter `last`:
//
//   RELEASES(r1,)                                what variables may hold: here nothing, else RELEASED(slot, type)
//   ROUTINE(r1) {                                the real name is the routine's fingerprint
//     RELEASED_BY(r1)
//     ENTRIES(ENTRY(3) )                         the loop may enter at instruction 3, where `for` begins anew
//     VARIABLE(2, 0u, 281470681881856u)          slot 2, `sum`, is 0 at first
//     VARIABLE(3, 0u, 281470681881856u)          slot 3, `i`
//     VARIABLE(4, 0u, 281470681881856u)          slot 4, where `for` keeps its limit
//     DO(0, LOAD, 12, 2, 1, 5)                   i = 1
//     DO(1, MOVE, 16, 4, 0, 5)                   limit = last
//     BRANCH(2, JNLE_LONG, 12, 3, 16, 5, 5)      to instruction 5 unless i <= limit
//     DO(3, ADD_LONG, 8, 8, 12, 5)               sum = sum + i
//     BRANCH(4, NEXT_LONG, 12, 65535, 16, 5, 3)  i = i + 1, and to instruction 3 unless i was the limit
//     RETURN(5, RETURN_NUMBER, 8, 2, 5)          return sum
//     ...
//
// In front of an instruction's name is its place, after it are its operands `a`, `b` and `c`, then how many slots of
// the frame are in use, and where a BRANCH may lead. Operands count a slot as 4, so 12 is slot 3.
//
// First come the bodies of the loop's instructions as inline functions, which get their operands as constants, then the
// macros of these lines.
//
// Everything that this file includes goes to the machines where modules are compiled, and a change in any of it makes
// older modules useless. So this file includes nothing that it can do without.
#pragma once
#define KX_GENERATED
#include "runtime/engine/instructions.h"
#include "runtime/engine/machine/module.h"

namespace kx {
namespace {

// What a body knows as `ip`. Operands, such as `ip->a`, come from `known`, and so are constants for the C++ compiler.
struct Here {
  const Ins* at;                // the decoded instruction
  Ins known;                    // the same instruction, with its operands alone
  uint32_t live;                // how many slots of the frame are in use
  uintptr_t floor;              // how far down the thread's stack may grow
  const Ins** to;               // a body that answers `called` or `stop` stores here where to go on
  bool (*release)(Slot* base);  // frees what the routine's variables hold; false if that takes the runtime
  KX_INLINE const Ins* operator->() const { return &known; }
  KX_INLINE operator const Ins*() const { return at; }
};

// What is left to do after an inline body.
enum Way {
  next,          // the next instruction follows
  jump,          // go to the instruction that this one names
  called,        // a call has been made: go on where `to` says
  stop,          // leave the generated code; the loop goes on where `to` says
  redo,          // do the instruction again from its beginning, by calling the runtime's function for it
  redo_in_loop,  // as `redo`, but then the loop goes on with the instructions after this one
  attend         // see to what wants attention, then jump
};

// An atomic load would make the C++ compiler forget what it knows about the frame.
KX_INLINE bool has_attention(const EngineState& e) {
#ifdef __SANITIZE_THREAD__
  return e.attention.load(std::memory_order_relaxed);
#else
  return *reinterpret_cast<const volatile uint32_t*>(&e.attention);
#endif
}

// clang-format off
#define PARAMETERS [[maybe_unused]] ObThis *s, [[maybe_unused]] EngineState &e, [[maybe_unused]] Frame *frame, \
                   [[maybe_unused]] Slot *base, [[maybe_unused]] const Here ip
#define INS(name) KX_INLINE Way do_##name(PARAMETERS)
#define X(name) KX_INLINE Way do_##name(PARAMETERS);
KX_ALL_INS(X)   // for AS
#undef X

#define AS(name) return do_##name(s, e, frame, base, ip)
#define NEXT return next
#define SKIP(cells) return next
#define JUMP_BY(by) return jump
#define JUMP_BACK_BY(by) return (by) <= 0 && has_attention(e) ? attend : jump
#define SYNC() (frame->ip = ip, e.frame = frame, e.expr_stack_top = base + ip.live)
#define AFTER(cells, call)                                                                                     \
  do {                                                                                                         \
    SYNC();                                                                                                    \
    const bool failed = !(call);                                                                               \
    if (failed || interrupted(e)) [[unlikely]] {                                                               \
      *ip.to = generated_stop(s, ip.at + (cells), failed);                                                     \
      return stop;                                                                                             \
    }                                                                                                          \
    return next;                                                                                               \
  } while (0)
#define RARELY(cells, call) return redo_in_loop  // leaves generated code: no path leads back into the usual case
#define FOLLOW(call)                                                                                           \
  do {                                                                                                         \
    SYNC();                                                                                                    \
    *ip.to = after_return(s, frame, call);                                                                     \
    return called;                                                                                             \
  } while (0)
#define PROCEED(call) return redo
#define CALL_BY(call) return redo
#define SLOW_CALL return redo
#define ENTER(target, slot0)                                                                                   \
  do {                                                                                                         \
    const DecodedRoutine* const routine = (target).routine;                                                    \
    if (!routine->generated || reinterpret_cast<uintptr_t>(__builtin_frame_address(0)) < ip.floor) [[unlikely]] { \
      *ip.to = enter_in_loop(s, frame, target, slot0);                                                         \
      return stop;                                                                                             \
    }                                                                                                          \
    frame[1].base = (slot0), frame[1].routine = routine;                                                       \
    *ip.to = routine->generated(s, frame + 1, slot0, static_cast<const Ins*>((target).code), from_call, ip.floor); \
    return called;                                                                                             \
  } while (0)
#define LEAVE return next
#define RELEASE_SIMPLY() ip.release(base)

#include "runtime/engine/instructions.inc"

// ---- Releasing variables

// Lets go of what one variable holds. False if that takes more than freeing a text, such as ending an object: then the
// runtime's function releases the variables. It passes over those that were released here, which are empty by then.
// `type` is the variable's type, as far as it was known when this source was generated. For an unknown type,
// ot_type_loc() tells whether the value is the address of something that the variable holds.
KX_INLINE bool release_variable(Slot* base, uint16_t slot, uint16_t type) {
  OBDATA& n = base[slot].node;
  if (!n.u || (type == unknown_type && !ot_type_loc(n))) return true;
  if (type == known_object || (type == unknown_type && n.is_object())) {
    if (n.object->holder_count == 1 && n.object != base->node.object) return false;
    --n.object->holder_count;
  } else if (n.mark == mark_owned) {
    if (n.flags & (flag_array | mode_mask)) return false;
    free_payload(n);
  }
  n.u = 0;
  return true;
}
// Each RELEASED ends with &&, so the first variable that can't be released here ends the chain.
#define RELEASES(name, variables) static bool release_##name(Slot* base) { return variables true; }
#define RELEASED(slot, type) release_variable(base, slot, type) &&

// ---- A routine's function
//
// DO is an instruction whose body stands in the routine, and BRANCH one that can also jump. For CALL and CALL_BRANCH
// the runtime's function does the work. The routine ends with a RETURN or LAST. Instruction 12 has the label i12.
//
// A routine answers where the loop goes on, and so does the runtime's function for an instruction. `has_returned` means
// that the loop isn't needed: generated code goes on after the call or instruction.

#define ROUTINE(name)                              \
  extern "C" [[gnu::visibility("hidden")]]         \
  const Ins* name(ObThis* s, Frame* frame, Slot* base, const Ins* code, uint32_t entry, uintptr_t floor)
#define RELEASED_BY(name) constexpr auto release = release_##name;
#define ENTRY(at) if (entry == at) goto i##at;
// A call first gives the variables their first values, by VARIABLE and COPIED. But if the loop enters the function, it
// does so at one of the instructions.
#define ENTRIES(others)                                                                                        \
  if (entry != from_call) [[unlikely]] {                                                                       \
    others                                                                                                     \
    goto i0;                                                                                                   \
  }
#define VARIABLE(slot, word, known) put(base[slot].node, word, known);
#define COPIED(slot, parameters) copy_node(base[slot].node, frame->routine->copied[(slot) - (parameters) - 1]);
#define FUNCTION(at, name, live) instruction_functions[ins_##name](s, frame, code + at, live, floor)
#define BODY(at, name, a, b, c, live) \
  do_##name(s, s->engine, frame, base, {code + at, {nullptr, a, b, {int32_t(c)}}, live, floor, &to, release})
#define INLINE(at, name, a, b, c, live, jumps)                                                                 \
  i##at: {                                                                                                     \
    const Ins* to;                                                                                             \
    if (const Way way = BODY(at, name, a, b, c, live); way != next) {                                          \
      jumps                                                                                                    \
      if (way == stop) return to;                                                                              \
      if (way == redo_in_loop) return generated_rest(s, frame, code + at, live, ins_##name);                   \
      if (way != called) to = FUNCTION(at, name, live);                                                        \
      if (to != has_returned) [[unlikely]] return to;                                                          \
    }                                                                                                          \
  }
#define DO(at, name, a, b, c, live) INLINE(at, name, a, b, c, live, )
#define BRANCH(at, name, a, b, c, live, to_at)                                                                 \
  INLINE(at, name, a, b, c, live, if (way == jump) goto i##to_at;                                              \
         if (way == attend) return generated_attention(s, frame, code + to_at);)
#define CALL(at, name, live) i##at: if (const Ins* to = FUNCTION(at, name, live); to != has_returned) [[unlikely]] return to;
#define CALL_BRANCH(at, name, live, to_at)                                                                     \
  i##at: if (const Ins* to = FUNCTION(at, name, live); to != has_returned) {                                   \
    if (to == code + to_at && s->engine.frame == frame) goto i##to_at;                                         \
    return to;                                                                                                 \
  }
// The body of a return answers `next` when the routine has returned. Else it has stored in `to` what ROUTINE answers.
#define RETURN(at, name, a, b, live)                                                                           \
  i##at: {                                                                                                     \
    const Ins* to;                                                                                             \
    return BODY(at, name, a, b, 0, live) == next ? has_returned : to;                                          \
  }
#define LAST(at, name, live) i##at: return FUNCTION(at, name, live);

}  // namespace
}  // namespace kx

// What generated source is written with: the bodies of the loop's instructions as inline functions, which get their
// operands as constants. Everything that this file includes goes to the machines where modules are compiled, and a
// change in any of it makes older modules useless; so it includes nothing that it can do without.
#pragma once
#define KX_GENERATED
#include "runtime/engine/instructions.h"
#include "runtime/engine/machine/module.h"

namespace kx {
namespace {

// The instruction: its operands are known, and whoever wants an address gets that of the decoded one.
struct Here {
  const Ins* at;
  Ins known;
  uint32_t words, live;
  int32_t distance;  // of its jump, or 0
  KX_INLINE const Ins* operator->() const { return &known; }
  KX_INLINE operator const Ins*() const { return at; }
};

// How an instruction has ended. `to`: where the loop goes on.
struct Way {
  enum How { next, jump, returned, to_loop } how;
  const Ins* to = nullptr;
};

KX_INLINE uintptr_t stack_address() {
  char here;
  return reinterpret_cast<uintptr_t>(&here);
}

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
                   [[maybe_unused]] Slot *base, [[maybe_unused]] const Here ip, [[maybe_unused]] uintptr_t floor
#define INS(name) KX_INLINE Way do_##name(PARAMETERS)
#define X(name) KX_INLINE Way do_##name(PARAMETERS);
KX_ALL_INS(X)   // for AS
#undef X

#define AS(name) return do_##name(s, e, frame, base, ip, floor)
#define NEXT return {Way::next}
#define TO_LOOP(to) return {Way::to_loop, (to)}
#define SKIP(words) NEXT
#define SYNC() (frame->ip = ip, e.frame = frame, e.expr_stack_top = base + ip.live)
#define JUMP_BY(by)                                                                                            \
  do {                                                                                                         \
    if ((by) == ip.distance && (by)) return {Way::jump};                                                       \
    e.frame = frame;                                                                                           \
    TO_LOOP(ip + (by));                                                                                        \
  } while (0)
#define JUMP_BACK_BY(by)                                                                                       \
  do {                                                                                                         \
    if ((by) <= 0 && has_attention(e)) [[unlikely]] TO_LOOP(generated_attention(s, frame, ip + (by)));         \
    JUMP_BY(by);                                                                                               \
  } while (0)
#define AFTER(words, call)                                                                                     \
  do {                                                                                                         \
    SYNC();                                                                                                    \
    const bool failed = !(call);                                                                               \
    if (failed || interrupted(e)) [[unlikely]] TO_LOOP(generated_look_up(s, ip + (words), failed));            \
    NEXT;                                                                                                      \
  } while (0)
// The loop goes on behind it, so that no call leads back into the short way.
#define RARELY(words, call)                                                                                    \
  do {                                                                                                         \
    generated_sync(s, frame, ip);                                                                              \
    TO_LOOP(generated_look_up(s, ip + (words), !(call)));                                                      \
  } while (0)
#define FOLLOW(call)                                                                                           \
  do {                                                                                                         \
    SYNC();                                                                                                    \
    TO_LOOP(call);                                                                                             \
  } while (0)
#define PROCEED(call)                                                                                          \
  do {                                                                                                         \
    SYNC();                                                                                                    \
    const Ins* const to = (call);                                                                              \
    if (e.frame != frame || to != ip + (ip.distance ? ip.distance : 1)) [[unlikely]] TO_LOOP(to);              \
    return {ip.distance ? Way::jump : Way::next};                                                              \
  } while (0)
// A call has ended when the loop would go on behind it.
#define AFTER_CALL(call)                                                                                       \
  do {                                                                                                         \
    const Ins* const to = (call);                                                                              \
    if (to == has_returned) [[likely]] NEXT;                                                                   \
    if (e.frame == frame && to == ip + ip.words) NEXT;                                                         \
    TO_LOOP(to);                                                                                               \
  } while (0)
#define SLOW_CALL AFTER_CALL(generated_slow_call(s, frame, ip, floor))
#define ENTER(called, slot0, code)                                                                             \
  do {                                                                                                         \
    frame[1].base = (slot0), frame[1].routine = (called);                                                      \
    if (!(called)->generated || stack_address() < floor) [[unlikely]] {                                        \
      e.frame = frame + 1;                                                                                     \
      TO_LOOP(code);                                                                                           \
    }                                                                                                          \
    AFTER_CALL((called)->generated(s, frame + 1, slot0, code, 0, floor));                                      \
  } while (0)
#define LEAVE return {Way::returned}

#include "runtime/engine/instructions.inc"

// One copy for the whole module, of an instruction that only calls the runtime: constants would gain it nothing.
// `has_returned`: the routine goes on behind it.
template <Way body(PARAMETERS), InsCode code>
[[gnu::noinline, gnu::noclone]] const Ins* shared(ObThis* s, Frame* frame, const Ins* at, uint32_t live, uintptr_t floor) {
  const Way way = body(s, s->engine, frame, frame->base, {at, *at, words_of(code), live, 0}, floor);
  return way.how == Way::next ? has_returned : way.to;
}

// ---- A routine is ROUTINE(name) { ENTRY(at) ...  and a line for each instruction }

#define ROUTINE(name)                              \
  extern "C" [[gnu::visibility("hidden")]]         \
  const Ins* name(ObThis* s, Frame* frame, Slot* base, const Ins* code, uint32_t entry, uintptr_t floor)
#define ENTRY(at) if (entry == at) [[unlikely]] goto i##at;
#define SHARED(at, name, live) \
  i##at: if (const Ins* to = shared<do_##name, ins_##name>(s, frame, code + at, live, floor); to != has_returned) return to;
#define STEP(at, name, a, b, c, live, distance) \
  const Way way = do_##name(s, s->engine, frame, base,  \
                            {code + at, {nullptr, a, b, {int32_t(c)}}, words_of(ins_##name), live, distance}, floor)
#define DO(at, name, a, b, c, live) \
  i##at: if (STEP(at, name, a, b, c, live, 0); way.how != Way::next) return way.how == Way::returned ? has_returned : way.to;
#define BRANCH(at, name, a, b, c, live, to_at) \
  i##at: if (STEP(at, name, a, b, c, live, to_at - at); way.how == Way::jump) goto i##to_at; else if (way.how != Way::next) return way.to;

}  // namespace
}  // namespace kx

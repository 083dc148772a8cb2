// Errors, stops and try statements: where a script goes on, and what ends on the way there.
#include <algorithm>

#include "runtime/classes/classes.h"
#include "runtime/engine/calls/from_scripts.h"
#include "runtime/engine/engine.h"
#include "runtime/engine/slow.h"
#include "runtime/h/error.h"
#include "runtime/objmgr/objects/objects.h"
#include "runtime/values/values.h"
#include "platform/memory/reserve.h"

namespace kx {

const Ins* raise(ObThis* s, const Ins* at, uint32_t message) {
  rt_error(s, message);
  return look_up(s, at, true);
}

// A temporary that is out of use owns nothing, so all can be looked at, whatever the instruction was doing. But only
// one in use has an object for certain; the last that has it ends it, unless somebody holds it.
void cut_stack(ObThis* s, uint32_t from) {
  EngineState& e = s->engine;
  Slot* const base = e.frame->base;
  Slot* const end = base + e.frame->routine->frame.bytes / sizeof(Slot);
  Slot* const in_use = stack_top(e);
  e.expr_stack_top = std::max(in_use, base + from);
  for (Slot* slot = base + from; slot < end; ++slot) {
    const OBDATA& value = slot->node;
    if (value.mark == mark_held) {
      release_value(slot->node);
      drop_temporary(s, *slot, true);
      continue;
    }
    if (value.is_object() && value.mark != mark_place) {
      if (slot < in_use) drop_temporary(s, *slot, true);
      continue;
    }
    const bool owned = value.mark == mark_owned && value.u;
    if (owned && (value.is_reference() || ot_type_loc(value))) drop_temporary(s, *slot, false);
  }
  e.expr_stack_top = base + from;
}

namespace {

// Scripts that run while a frame is cleared, such as destructors, don't see the exception, which must outlive them.
class ExceptionAside {
 public:
  explicit ExceptionAside(ObThis* s) : session_(s), exception_(std::exchange(s->engine.pending_exception, nullptr)) {
    if (exception_) ++exception_->holder_count;
  }
  ~ExceptionAside() {
    if (!exception_ || !exception_->live) return;
    --exception_->holder_count;
    session_->engine.pending_exception = exception_;
  }

 private:
  ObThis* const session_;
  OB_OBJECT_BASE* const exception_;
};

// Whatever has begun within the try statement ends.
void cut_to(ObThis* s, const TryBlock& block) {
  const ExceptionAside aside(s);
  s->engine.gosubs.resize(std::min<size_t>(block.gosubs, s->engine.gosubs.size()));
  cut_stack(s, block.slots);
}

// Where the running routine handles the exception; null when it doesn't. An exception in a finally part is kept until
// the try statement ends.
const Ins* rt_dispatch_exception(ObThis* s, const Ins* next) {
  EngineState& e = s->engine;
  while (!e.tries.empty() && e.tries.back().frame == e.frame) {
    const TryBlock block = e.tries.back();
    const Ins* to = nullptr;
    if (block.state < TryBlock::in_finally) {
      const bool in_body = block.state == TryBlock::in_body;
      s->debug_trace.write(30, in_body ? u"Jumping to Catch block.\n" : u"Jumping to Finally block.\n");
      e.tries.back().state = in_body ? TryBlock::in_catch : TryBlock::in_finally;
      to = in_body ? block.catchLoc : block.finallyLoc;
    } else if (e.gosubs.size() > block.gosubs) {
      Gosub& part = e.gosubs[block.gosubs];
      e.pending_exception->stacked = true;
      if (next) {
        part.exception = std::exchange(e.pending_exception, nullptr);
        return next;
      }
      to = part.back;
    } else {  // the statement is over: one around it may handle the exception
      e.tries.pop_back();
      continue;
    }
    cut_to(s, block);
    e.last_exception = std::exchange(e.pending_exception, nullptr);
    return to;
  }
  return nullptr;
}

}  // namespace

// Ends one routine after the other until somebody handles the exception.
const Ins* unwind(ObThis* s, const Ins* next) {
  const MemoryEmergency emergency;  // clearing up may need some before it frees any
  EngineState& e = s->engine;
  bool stop = std::exchange(e.run_stopped, false);
  for (;;) {  // through the callers, until one handles the exception or code outside of scripts gets it
    if (e.halt_flag() || !e.pending_exception) stop = true;
    if (!e.frame->routine) {
      e.run_stopped = stop;
      return nullptr;
    }
    const Ins* const handler = stop ? nullptr : rt_dispatch_exception(s, next);
    if (handler) return handler;
    {
      const ExceptionAside aside(s);
      cut_stack(s, uint32_t(e.frame->routine->frame.initial.size() + 1));
      OB_OBJECT_BASE* object = e.frame->base->node.is_object() ? e.frame->base->node.object : nullptr;
      e.frame->base->node = node_null(type_any);
      release_frame(s, object);
    }
    --e.frame;
    next = e.frame->ip;
  }
}

// ---- Try statements. The debug trace names places by their byte in the p-code.

static void trace_try(ObThis* s, const char16_t* format, const Ins* catch_at, const Ins* finally_at) {
  constexpr int level = 20;
  if (!s->debug_trace.on(level)) return;
  const auto place = [s](const Ins* at) {
    return at ? uint32_t(s->engine.frame->routine->code_of(at).where(at).pc) : 0;
  };
  s->debug_trace.write(level, format, place(catch_at), place(finally_at), rt_nesting_level(s));
}

// A try statement begins. The instruction tells how far its clauses and its end lie ahead.
const Ins* ob_push_exception(ObThis* s, const Ins* at) {
  EngineState& e = s->engine;
  constexpr size_t most = 100'000;
  if (e.tries.size() >= most) return raise(s, at, err_no_memory);
  const uint32_t live = e.frame->routine->code_of(at).where(at).live;
  e.tries.push_back({e.frame, at + int16_t(at->a), at + int16_t(at->b), live, uint32_t(e.gosubs.size())});
  trace_try(s, u"Pushing catchLoc = %x, finallyLoc = %x, routine_level = %d", e.tries.back().catchLoc,
            e.tries.back().finallyLoc);
  return at + 1;
}

// A try statement ends. An exception that none of its clauses took goes on from here.
const Ins* ob_pop_exception(ObThis* s, const Ins* at) {
  EngineState& e = s->engine;
  if (!e.tries.empty() && e.tries.back().frame == e.frame) {
    trace_try(s, u"Popping catchLoc = %x, finallyLoc = %x, routine_level = %d", e.tries.back().catchLoc,
              e.tries.back().finallyLoc);
    e.tries.pop_back();
  }
  if (!e.last_exception) return at + 1;
  e.pending_exception = std::exchange(e.last_exception, nullptr);
  return unwind(s, at + 1);
}

// A finally part begins. The exception that has led there waits until the part ends.
const Ins* ob_push_gosub(ObThis* s, const Ins* at) {
  EngineState& e = s->engine;
  if (!e.tries.empty() && e.tries.back().frame == e.frame) e.tries.back().state = TryBlock::in_finally;
  if (e.last_exception) e.last_exception->stacked = true;
  e.gosubs.push_back({e.frame, at + at->c, at + 1, std::exchange(e.last_exception, nullptr)});
  return at + at->c;
}

// A finally part ends. The script goes on where the part was called, with the exception that waited for it.
const Ins* ob_pop_gosub(ObThis* s, const Ins* at) {
  EngineState& e = s->engine;
  const bool inside = !e.gosubs.empty() && e.gosubs.back().frame == e.frame;
  const bool in_try = !e.tries.empty() && e.tries.back().frame == e.frame;
  const Gosub sub = inside ? e.gosubs.back() : Gosub{};
  if (inside) e.gosubs.pop_back();
  if (!inside || !in_try) return raise(s, at, err_gosub);
  e.tries.back().state = TryBlock::after_finally;
  if (!e.last_exception) e.last_exception = sub.exception;
  return sub.back;
}

}  // namespace kx

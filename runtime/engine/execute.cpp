// The front of the interpreter for everybody but scripts: a frame that ends the run lies below the routine's own.
#include "runtime/engine/execute.h"

#include "runtime/classes/classes.h"
#include "runtime/engine/engine.h"
#include "runtime/engine/links.h"
#include "runtime/engine/slow.h"
#include "runtime/h/error.h"
#include "runtime/objmgr/objects.h"
#include "runtime/values/values.h"

namespace kx {

const Ins* exit_instruction() {
  static const Ins exit[] = {{ins_labels[ins_EXIT], 0, 0, {0}}};
  return exit;
}

namespace {

// A native's state while it calls back.
class NativeScope {
 public:
  explicit NativeScope(CallState& call)
      : call_(call), arguments_(call.arguments), frame_(call.frame), object_(call.curr_rtinst), set_(call.return_set) {
    if (set_) move_out(result_, call.result);
    call.return_set = false;
  }
  ~NativeScope() {
    call_.arguments = arguments_;
    call_.frame = frame_;
    call_.curr_rtinst = object_;
    if (set_) move_out(call_.result, result_);
    call_.return_set = set_;
  }

 private:
  CallState& call_;
  const ArgumentList arguments_;
  const Frame* const frame_;
  OB_OBJECT_BASE* const object_;
  const bool set_;
  Slot result_;
};

// Runs until the entry frame is reached again. Memory that has run out becomes an exception like any other error.
bool run_frames(ObThis* s) {
  EngineState& e = s->engine;
  for (;;) {
    try {
      return interpret(s);
    } catch (const HaltRun&) {
      e.run_stopped = true;
    } catch (const std::bad_alloc&) {
      rt_error(s, err_no_memory);
    }
    const Ins* next = unwind(s, e.frame->ip + 1);
    if (!next) return !std::exchange(e.run_stopped, false);
    e.frame->ip = next;
  }
}

}  // namespace

uint32_t rt_nesting_level(const ObThis* s) { return s->engine.call_level + uint32_t(s->engine.frame - s->engine.frames); }

int32_t run_slot(ObThis* s, CallTarget& target, OB_OBJECT_BASE* object, std::span<OBDATA> arguments, Slot& result) {
  EngineState& e = s->engine;
  Frame* const outer = e.frame;
  Slot* const top = e.expr_stack_top;
  if (reinterpret_cast<std::byte*>(top + arguments.size() + 8) > e.real_limit) return rt_error(s, err_no_memory), call_failed;
  if (e.halt_flag()) return call_was_stopping;
  if (outer == e.frames) watch_trace(s);
  const NativeScope scope(s->call);
  const uint32_t lent = e.lent;
  *++e.frame = {exit_instruction(), top, nullptr};
  for (size_t i = 0; i < arguments.size(); ++i) {
    const bool kept = arguments[i].flags & mode_mask;
    top[1 + i].set(kept ? node_borrowed(arguments[i]) : arguments[i]);
    top[1 + i].node.flags &= arguments[i].is_reference() ? 0xFFFF : uint16_t(~mode_mask);
    if (!kept) arguments[i].u = 0;
  }
  top->node = OBDATA{};
  e.expr_stack_top = top + 1 + arguments.size();
  const Entered entered = enter(s, target, object, top, uint32_t(arguments.size()));
  const bool ran = entered == Entered::done || (entered == Entered::frame && run_frames(s));
  move_out(result, *top);
  e.frame = outer;
  e.expr_stack_top = top;
  e.lent = lent;
  const uint32_t level = rt_nesting_level(s);
  if (!level || (!e.reentry_marks.empty() && e.reentry_marks.back() == level)) rt_hit_level_0(s);
  return ran ? call_done : entered == Entered::failed ? call_failed : call_stopped;
}

void rt_hit_level_0(ObThis* s) {
  EngineState& e = s->engine;
  if (e.pending_exception) {
    if (e.halt_flag()) {
      e.pending_exception = nullptr;
      FN_RtTerminate(s, true);
    } else {
      rt_handle_uncaught_exception(s);
    }
  }
  ob_run_garbage_collection(s, false);
}

CallTarget* function_target(ObThis* s, uint16_t symbol, uint16_t, uint16_t routine) {
  const DecodedRoutine& here = *s->engine.frame->routine;
  const uint32_t link = link_number({Link::function, here.group, symbol, routine, here.type});
  void* known = s->engine.links[link];
  return static_cast<CallTarget*>(known ? known : resolve_link(s, link));
}

}  // namespace kx

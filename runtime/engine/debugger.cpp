// Breakpoints, watchpoints and stepping; and what the trace writes of each instruction.
#include "runtime/engine/debugger.h"

#include <algorithm>
#include <atomic>

#include "runtime/classes/classes.h"
#include "runtime/engine/calls.h"
#include "runtime/engine/engine.h"
#include "runtime/engine/opcodes.h"
#include "runtime/engine/slow.h"
#include "runtime/h/compile.h"
#include "runtime/h/hooks.h"
#include "runtime/objmgr/objects.h"
#include "runtime/objmgr/run.h"
#include "runtime/objmgr/sessions.h"
#include "runtime/values/values.h"

namespace kx {

// Stops a running script for the debugger and writes the trace. run_hook looks at an instruction,
// traces it if asked, and lets a LineHook decide whether a new line has begun and whether a
// watchpoint, breakpoint or step ends there. The callback's answer becomes the Step that later
// looks go by. All of this state lives in the session's DebuggerState, which rt_start_debug must
// create first; most other entry points do nothing or fail without it. Watchpoints on a routine's
// variables must expire while that routine's frame still stands, as end_watched_routine does.
enum class Step : uint8_t { none, into, over, out, to_line };

// Held by a shared pointer, so that code which calls back can keep its own reference while the
// callback detaches the debugger. Breakpoints and watchpoints are allocated one by one, because
// pointers to them are handed out and must survive growth of the lists.
struct DebuggerState {
  DebugCallbacks callbacks;
  std::vector<std::unique_ptr<RT_BREAK>> breakpoints;
  std::vector<std::unique_ptr<RT_WATCHPOINT>> watchpoints;
  Step step = Step::none;
  uint32_t line = 0;                      // the last one seen
  // Counts only while `step` is to_line; set back to 0 when the line is reached.
  uint32_t run_to_line = 0;
  // Written after each answer in LineHook::report. Step over and step out compare the present
  // level and line with these.
  uint32_t stepping_level = 0, stepping_line = 0;   // where the debugger last had control
  // Only compared, never followed. A change of frame makes even an unchanged line number count as
  // a new line.
  const Frame* last_frame = nullptr;
  // Points into the hooked code of the running routine. run_hook takes it out once, so that it
  // can't lead a later stop astray.
  const Ins* jump = nullptr;              // where to go on after a stop
};

namespace {

// Shared by all sessions of the process, hence atomic. Numbers start at 1, which keeps a
// watchpoint's negated id apart from a breakpoint's own number.
std::atomic<int32_t> last_break_id, last_watch_id;

// Running script routines, from the outermost one.
uint32_t routine_level(const ObThis* s) {
  uint32_t level = 0;
  // The first entry of `frames` isn't visited, and frames without a script routine don't count.
  for (const Frame* f = s->engine.frame; f > s->engine.frames; --f) level += f->routine != nullptr;
  return level;
}

bool is_call(uint16_t op) { return op == SM_EVENTCALL || opcode_info(op)->family == OpFamily::call; }

// Null for a handle that isn't an object class or a number outside its list. Bit 15 is masked off
// first: 0x8003 means routine 3.
const std::vector<OB_PCODE_BLK::Line>* lines_of(ObThis* s, OB_CLASS_HNDL handle, uint16_t routine) {
  const ClassPlace type = ob_find_class(s, handle);
  const uint16_t index = routine & 0x7FFF;
  if (!type.is_object() || index >= type.entry->routines.size()) return nullptr;
  return &type.entry->routines[index].code.lines;
}

// The last line with code at or before the wanted one, else the first.
uint32_t line_with_code(const std::vector<OB_PCODE_BLK::Line>& lines, uint32_t wanted) {
  if (lines.empty()) return wanted;
  uint32_t best = 0, first = UINT32_MAX;
  for (const auto& l : lines) {
    first = std::min<uint32_t>(first, l.line);
    if (l.line <= wanted) best = std::max<uint32_t>(best, l.line);
  }
  return best ? best : first;
}

}  // namespace

// ---- Attaching

void rt_start_debug(ObThis* s, const DebugCallbacks& callbacks) {
  ob_start_run(s);
  ob_set_mode(s, SessionMode::idle);
  s->debugger = std::make_shared<DebuggerState>();
  s->debugger->callbacks = callbacks;
  s->engine.set_halt_flag(false);
  s->engine.request(attention_debugger);
}

bool rt_stop_debug(ObThis* s) {
  // Taken out of the session first: from here on the other functions find no debugger, while the
  // watchpoints stay alive until their object references are cleared.
  const auto debugger = std::move(s->debugger);
  s->debugger.reset();
  s->engine.attention &= ~uint32_t(attention_debugger);
  if (!debugger) return false;
  // The objects know these nodes as holders, so the nodes must let go before they are freed with
  // the state.
  for (const auto& w : debugger->watchpoints)
    if (w->object.object) ob_clear_instance_ref(s, &w->object);
  ob_set_mode(s, SessionMode::idle);
  // A script in the middle of its routines can only be told to halt; with none running, the run
  // can be ended here.
  if (routine_level(s)) s->engine.set_halt_flag(true);
  else ob_stop_run(s);
  return true;
}

// ---- Breakpoints

bool rt_breakpoint(ObThis* s, const BreakRequest& request, bool set) {
  const auto* lines = lines_of(s, request.type, request.routine);
  if (!s->debugger || !lines) return false;
  auto& all = s->debugger->breakpoints;
  // Setting and clearing move the line in the same way, so a request that set a breakpoint at a
  // line without code also finds it again.
  const uint32_t line = line_with_code(*lines, request.line);
  const uint16_t group = handle_group(request.type), type = handle_class(request.type), routine = request.routine & 0x7FFF;
  if (set) {
    auto b = std::make_unique<RT_BREAK>();
    *b = {group, type, routine, line, std::u16string(request.condition), request.pass_count, 0, nullptr,
          request.id ? request.id : ++last_break_id, s};
    // Places aren't checked for duplicates. Two breakpoints at one place are two entries, and
    // clearing removes the first of them.
    all.push_back(std::move(b));
    return true;
  }
  const auto found = std::find_if(all.begin(), all.end(), [&](const auto& b) {
    return b->type == type && (b->group == group || type == no_class) && b->routine == routine && b->line == line;
  });
  if (found == all.end()) return false;
  all.erase(found);
  return true;
}

// Asks for exactly this line, whereas rt_breakpoint moves to a line with code.
bool rt_is_line_executable(ObThis* s, OB_CLASS_HNDL type, uint16_t routine, uint32_t line) {
  const auto* lines = lines_of(s, type, routine);
  return lines && std::any_of(lines->begin(), lines->end(), [line](const auto& l) { return l.line == line; });
}

void rt_InitBreakpointsForRun(ObThis* s) {
  if (!s->debugger) return;
  // A leftover count would shift the next run: with a pass count of 3 and 2 hits left over, the
  // very first hit would stop.
  for (const auto& b : s->debugger->breakpoints) b->hits = 0;
}

namespace {

// A condition that can't be evaluated, or isn't true or false, stops every time.
bool is_hit(ObThis* s, RT_BREAK& b) {
  bool holds = true, evaluated = true;
  if (!b.condition.empty()) {
    OBDATA result;
    // The result must be boolean; a null one is evaluated but doesn't hold.
    evaluated = hooks.compiler && hooks.compiler->evaluate(s, b.condition, result) && result.type == type_boolean;
    holds = !evaluated || (result.u == 1 && !result.is_null());
    ot_free_out_node(s, result);
  }
  // A condition that failed to evaluate stops at once and leaves the count alone.
  if (!b.pass_count || !evaluated) return holds;
  // Only hits whose condition holds are counted. With a pass count of 3, the first two give 1 and
  // 2 and go on; the third gives 3, sets the count to 0 and stops.
  b.hits += holds;
  if (b.hits < b.pass_count) return false;
  b.hits = 0;
  return true;
}

// At this line, or in the text between it and the next line with code.
RT_BREAK* find_break(ObThis* s, const DecodedRoutine& routine, uint32_t line, uint32_t next_line) {
  RT_BREAK* candidate = nullptr;
  const auto all = s->debugger->breakpoints.size();
  for (size_t i = 0; i < all && i < s->debugger->breakpoints.size(); ++i) {
    RT_BREAK& b = *s->debugger->breakpoints[i];
    const bool here = b.routine == routine.index && (b.type == no_class || (b.type == routine.class_id && b.group == routine.group->id));
    if (!here || b.line < line || (b.line > line && next_line && b.line >= next_line) || !is_hit(s, b)) continue;
    if (b.line == line) return &b;
    // A breakpoint at the line itself still wins if one follows; otherwise the last candidate is
    // taken.
    candidate = &b;
  }
  return candidate;
}

}  // namespace

// ---- Watchpoints

OBDATA* rt_frame_variable(ObThis* s, uint32_t depth, uint16_t number) {
  const Frame* f = s->engine.frame;
  for (; f > s->engine.frames; --f)
    if (f->routine && !depth--) break;
  if (f <= s->engine.frames || number >= f->routine->frame.variable_slot.size()) return nullptr;
  OBDATA& variable = f->base[f->routine->frame.variable_slot[number]].node;
  return variable.is_reference() && variable.ref ? ot_ref_place(s, *variable.ref) : &variable;
}

RT_WATCHPOINT* rt_create_watchpoint(ObThis* s, const WatchTarget& target, int32_t id) {
  if (!s->debugger) return nullptr;
  // A frame goes before an object, and an object before a plain variable. An item past the array's
  // end gives null, so no watchpoint is made.
  OBDATA* node = target.frame    ? rt_frame_variable(s, *target.frame, uint16_t(target.index))
                 : target.object ? target.object->getFieldRef(target.index)
                                 : target.variable;
  if (node && target.item)
    node = node->is_array() && node->array && *target.item < node->array->count ? node->array->at(*target.item) : nullptr;
  if (!node) return nullptr;
  RT_WATCHPOINT& w = *s->debugger->watchpoints.emplace_back(std::make_unique<RT_WATCHPOINT>());
  w.node = node;
  // The snapshot is the watchpoint's own value, to be compared with the node later.
  w.snapshot = ot_own_value(s, node_borrowed(*node));
  // Counted from the outermost routine, so it stays right while further calls come and go: at
  // level 3, the variable of one caller up gets level 2.
  w.level = target.frame ? routine_level(s) - *target.frame : 0;
  w.id = id ? id : ++last_watch_id;
  w.of_object = target.object;
  if (target.object) {
    w.object = node_object(target.object, no_class, no_group);
    // Registers the node with the object, so the watchpoint must not move. This lets
    // changed_watchpoint notice the object's end before it reads the field.
    target.object->addHolder(&w.object, false, false);
  }
  return &w;
}

// The pointer is first looked up in the list; one that isn't there is ignored and never read.
void rt_delete_watchpoint(ObThis* s, RT_WATCHPOINT* watchpoint) {
  if (!s->debugger) return;
  auto& all = s->debugger->watchpoints;
  const auto found = std::find_if(all.begin(), all.end(), [&](const auto& w) { return w.get() == watchpoint; });
  if (found == all.end()) return;
  if (watchpoint->object.object) ob_clear_instance_ref(s, &watchpoint->object);
  if (!watchpoint->snapshot.is_object()) ot_free_out_node(s, watchpoint->snapshot);
  all.erase(found);
}

namespace {

template <class Test>
RT_WATCHPOINT* find_watchpoint(ObThis* s, Test&& test) {
  if (!s->debugger) return nullptr;
  for (const auto& w : s->debugger->watchpoints)
    if (test(*w)) return w.get();
  return nullptr;
}

bool same_value(ObThis* s, const OBDATA& a, const OBDATA& b) {
  // Flags that only concern style are left out, so a change in them alone is no change of value.
  if (a.type != b.type || (a.flags & ~style_mask) != (b.flags & ~style_mask)) return false;
  // Arrays and values held in the node itself are compared by the node's word; other values by
  // content, unless null.
  if (a.is_array() || !held_by_pointer(a.type)) return a.u == b.u;
  bool null = false;
  return a.is_null() || ot_is_value_eq(s, a, b, null);
}

// The first one that has changed. Those whose object has died are reported and gone.
RT_WATCHPOINT* changed_watchpoint(ObThis* s) {
  RT_WATCHPOINT* changed = nullptr;
  auto& all = s->debugger->watchpoints;
  for (size_t i = 0; i < all.size();) {
    RT_WATCHPOINT& w = *all[i];
    // Must come before the comparison, since the node lay in the object that is gone. The index
    // stays put, because deletion moves the next watchpoint into this place.
    if (w.of_object && !w.object.object) {
      if (s->debugger->callbacks.on_watch) s->debugger->callbacks.on_watch(w, s->debugger->callbacks.data);
      rt_delete_watchpoint(s, &w);
      continue;
    }
    ++i;
    if (changed || same_value(s, w.snapshot, *w.node)) continue;
    if (!w.snapshot.is_object()) ot_free_out_node(s, w.snapshot);
    // Renewed now, so that the same change stops the script only once.
    w.snapshot = ot_own_value(s, node_borrowed(*w.node));
    changed = &w;
  }
  return changed;
}

}  // namespace

RT_WATCHPOINT* rt_find_watchpoint_for_watchid(ObThis* s, int32_t id) {
  return find_watchpoint(s, [id](const RT_WATCHPOINT& w) { return w.id == id; });
}
RT_WATCHPOINT* rt_find_watchpoint_for_node(ObThis* s, const OBDATA* node) {
  return find_watchpoint(s, [node](const RT_WATCHPOINT& w) { return w.node == node; });
}

void rt_expire_local_watchpoints(ObThis* s) {
  if (!s->debugger) return;
  const uint32_t level = routine_level(s);
  // Searches from the start each time, as deletion changes the list. When level 3 ends,
  // watchpoints of level 3 or deeper go, those of level 2 stay, and level 0 belongs to no routine.
  while (RT_WATCHPOINT* w = find_watchpoint(s, [level](const RT_WATCHPOINT& w) { return w.level >= level && w.level; })) {
    if (s->debugger->callbacks.on_watch) s->debugger->callbacks.on_watch(*w, s->debugger->callbacks.data);
    rt_delete_watchpoint(s, w);                       // its variable is about to end
  }
}

// ---- Stepping

namespace {

// One look at the running instruction.
class LineHook {
 public:
  LineHook(ObThis* s, const Ins* ip)
      : session_(s), debugger_(*s->debugger), routine_(*s->engine.frame->routine), at_(routine_.code_of(ip).where(ip)),
        opcode_(routine_.words[at_.pc]), level_(routine_level(s)) {
    const auto& lines = routine_.source->code.lines;
    const uint32_t pc = at_.pc * 2u;
    const auto after = std::upper_bound(lines.begin(), lines.end(), pc, [](uint32_t at, const auto& l) { return at < l.pc; });
    line_ = after == lines.begin() ? 0 : std::prev(after)->line;
    next_line_ = after == lines.end() ? 0 : after->line;
  }

  // False when the debugger ends the run.
  bool run() {
    look_ahead();
    bool go_on = true;
    // At word 0 a routine has just begun, perhaps in the same frame that an earlier call used, so
    // that counts as new too.
    const bool same_routine = session_->engine.frame == debugger_.last_frame && at_.pc;
    if (line_ != debugger_.line || !same_routine) go_on = new_line();
    if (session_->debugger) {                         // it may have left meanwhile
      debugger_.last_frame = session_->engine.frame;
      debugger_.line = line_;
    }
    return go_on;
  }

 private:
  // A call may lead past the end of a step: over it to a breakpoint, or out of the routine.
  void look_ahead() {
    Step& step = debugger_.step;
    if (step == Step::over && is_call(opcode_)) {
      if (next_line_ && has_break_at(next_line_)) step = Step::none;
      else if (!next_line_ && debugger_.stepping_level >= level_) step = Step::out;
    } else if (step == Step::out && opcode_ == SM_RETURN && debugger_.stepping_level >= level_) {
      // The return leads to the caller, where the next new line is then to stop.
      step = Step::into;
    }
  }

  bool has_break_at(uint32_t line) const {
    return std::any_of(debugger_.breakpoints.begin(), debugger_.breakpoints.end(), [&](const auto& b) {
      return b->type == routine_.class_id && b->group == routine_.group->id && b->routine == routine_.index && b->line == line;
    });
  }

  // Watchpoints go first, then breakpoints, then steps, and at most one of them is reported. False
  // means that the debugger ends the run.
  bool new_line() {
    Step& step = debugger_.step;
    if (step == Step::to_line && line_ == debugger_.run_to_line) {
      // The place test at the end of this method then decides about the stop.
      step = Step::over;
      debugger_.run_to_line = 0;
    }
    if (const RT_WATCHPOINT* w = changed_watchpoint(session_)) {
      RT_BREAK stop = here(-w->id);
      stop.watchpoint = w;
      step = Step::none;
      return report(stop);
    }
    if (RT_BREAK* b = find_break(session_, routine_, line_, next_line_)) {
      // Coming back from a call makes new_line look at a line that was already seen; this keeps
      // its breakpoint from being reported twice.
      const bool again = b->line == debugger_.line &&
                         (debugger_.stepping_level == level_ || (step == Step::none && debugger_.stepping_level > level_));
      if (!again) {
        step = Step::none;
        return report(*b);
      }
    } else {
      const bool leaving = (step != Step::none && opcode_ == SM_RETURN) || step == Step::out || step == Step::to_line;
      // No caller is left to stop in, so the empty stop tells the debugger that the script is
      // left.
      if (leaving && outermost() && opcode_ == SM_RETURN) return report(RT_BREAK{});
      if (step == Step::into) return report(here(step_break_id));
    }
    // The rest of a line that a called routine returns to belongs to the step.
    const bool new_place = level_ < debugger_.stepping_level ||
                           (level_ == debugger_.stepping_level && line_ != debugger_.stepping_line);
    return step != Step::over || !new_place || report(here(step_break_id));
  }

  // Signed, so that a count greater than the level gives a negative number instead of wrapping
  // around.
  bool outermost() const { return int64_t(level_) - FN_RtRespCnt(session_) <= 1; }

  RT_BREAK here(int32_t id) const {
    RT_BREAK b;
    b.group = routine_.group->id;
    b.type = routine_.class_id;
    b.routine = routine_.index;
    b.line = line_;
    b.id = id;
    b.session = session_;
    return b;
  }

  // Asks the debugger and turns its answer into the next step. Level and line are noted after the
  // callback, as the place from which that step is measured.
  bool report(const RT_BREAK& stop) {
    const DebugCallbacks callbacks = debugger_.callbacks;
    const auto keep = session_->debugger;             // the callback may detach the debugger
    const DebugAnswer answer = callbacks.on_break ? callbacks.on_break(stop, callbacks.data) : DebugAnswer::go_on;
    debugger_.step = Step::none;
    debugger_.stepping_level = level_;
    debugger_.stepping_line = line_;
    switch (answer) {
      case DebugAnswer::stop: return false;
      case DebugAnswer::step_into: debugger_.step = Step::into; break;
      case DebugAnswer::step_over: debugger_.step = Step::over; break;
      case DebugAnswer::step_out: debugger_.step = Step::out; break;
      case DebugAnswer::run_to_line: debugger_.step = Step::to_line; break;
      case DebugAnswer::go_on: break;
    }
    const bool ends = answer == DebugAnswer::step_out || (opcode_ == SM_RETURN && debugger_.step != Step::none);
    // No later line of a caller could end this step, so the empty stop is sent at once. Its answer
    // isn't used.
    if (ends && outermost()) {
      if (callbacks.on_break) callbacks.on_break(RT_BREAK{}, callbacks.data);
      debugger_.step = Step::none;
    }
    return true;
  }

  // Members are initialized in this order: the place needs the routine, and the opcode needs both.
  ObThis* const session_;
  DebuggerState& debugger_;
  const DecodedRoutine& routine_;
  const At at_;
  const uint16_t opcode_;
  const uint32_t level_;
  uint32_t line_ = 0, next_line_ = 0;
};

// `pc` counts words and is shown in bytes. Level 34 writes each instruction with its operands;
// otherwise a line is written only when its number differs from the last one traced.
void trace_instruction(ObThis* s, const DecodedRoutine& routine, uint32_t pc) {
  DebugTrace& trace = s->debug_trace;
  const uint16_t line = rt_get_current_line(s);
  if (trace.on(34)) {
    const uint16_t* op = routine.words + pc;
    std::u16string operands;
    for (uint32_t i = 1; i <= rt_semfun_args_index(op[0]); ++i) operands += u" " + longlong_text(op[i]);
    trace.write(34, u"Executing pcode #%d (%s%s) at line %d\n", int32_t(pc * 2), rt_pcode_name_index(op[0]), operands, line);
  } else if (line != s->engine.trace_line) {
    trace.write(31, u"Executing instruction at line %d\n", line);
  }
  s->engine.trace_line = line;
}

}  // namespace

void ot_dbg_funccall(ObThis* s, const DecodedRoutine& routine, bool begins) {
  const OB_PROTOTYPE* prototype = routine.type ? &routine.type->prototypes[routine.prototype] : nullptr;
  const bool event = prototype && prototype->is_event();
  const int level = event && s->debug_trace.on(33) ? 33 : 30;
  if (!prototype || !s->debug_trace.on(level)) return;
  // Indentation is taken back before the end is written and added after the beginning is written,
  // so both texts stand at the same depth.
  if (!begins) s->debug_trace.indent(-1);
  s->debug_trace.write(level, u"%s %s for class %s, lib entry %s\n",
                       begins ? (event ? u"Executing event" : u"Executing function") : event ? u"End event" : u"End function",
                       to_upper(prototype_name(*routine.group, *prototype)), to_upper(type_name(*routine.group, *routine.type)),
                       to_upper(routine.group->group_name()));
  if (begins) s->debug_trace.indent(1);
}

// Must run before the frame is removed: both calls read the running routine from it.
void end_watched_routine(ObThis* s) {
  ot_dbg_funccall(s, *s->engine.frame->routine, false);
  rt_expire_local_watchpoints(s);
}

// To be called after trace levels change, so that the engine's attention flag agrees with them.
void watch_trace(ObThis* s) {
  const DebugTrace& trace = s->debug_trace;
  const bool wanted = trace.on(30) || trace.on(31) || trace.on(33) || trace.on(34);
  if (wanted) s->engine.request(attention_trace);
  else if (s->engine.attention & attention_trace) s->engine.attention &= ~uint32_t(attention_trace);
}

// Returns where execution goes on. Tracing comes first and needs no debugger; a routine without
// line entries is never stopped in.
const Ins* run_hook(ObThis* s, const Ins* ip) {
  const DecodedRoutine& routine = *s->engine.frame->routine;
  if (s->engine.attention & attention_trace) trace_instruction(s, routine, routine.code_of(ip).where(ip).pc);
  if (!s->debugger || routine.source->code.lines.empty()) return ip + 1;
  // Keeps the state alive for LineHook, which refers to it, and for `jump`, even if a callback
  // detaches the debugger.
  const auto debugger = s->debugger;
  if (!LineHook(s, ip).run()) return look_up(s, ip + 1, true);
  const Ins* jump = std::exchange(debugger->jump, nullptr);
  return look_up(s, jump ? jump : ip + 1, false);
}

// Only notes the target; run_hook goes there when the callback has returned. It needs the
// routine's hooked code, with the present instruction inside it.
bool rt_set_pcode_to_line(ObThis* s, uint32_t line) {
  const Frame& frame = *s->engine.frame;
  if (!s->debugger || !frame.routine || !frame.routine->hooked || !frame.routine->hooked->contains(frame.ip)) return false;
  const DecodedCode& code = *frame.routine->hooked;
  for (const OB_PCODE_BLK::Line& l : frame.routine->source->code.lines) {
    if (l.line != line) continue;
    for (size_t i = 0; i < code.code.size(); ++i) {
      // Lands on the hook at the line's first instruction, so that the new line is looked at like
      // any other.
      if (code.at[i].pc * 2 != l.pc || code.code[i].label != ins_labels[ins_HOOK]) continue;
      // Refused while this frame has a try open, or when `live` differs between the two places.
      // The first hook found decides; other entries of the same line aren't tried.
      const bool in_try = !s->engine.tries.empty() && s->engine.tries.back().frame == &frame;
      if (in_try || code.at[i].live != code.where(frame.ip).live) return false;
      s->debugger->jump = &code.code[i];
      return true;
    }
  }
  return false;
}

void rt_set_run_to_line(ObThis* s, uint32_t line) {
  if (s->debugger) s->debugger->run_to_line = line;
}

// ---- Stops from outside the hook

void rt_debugger_stop(ObThis* s) {
  const auto place = rt_code_place(s);
  const auto debugger = s->debugger;
  if (!debugger || !place || !debugger->callbacks.on_break) return;
  RT_BREAK stop;
  stop.group = place->group->id;
  stop.type = place->class_id;
  stop.routine = place->routine;
  stop.line = place->line;
  stop.id = ++last_break_id;
  stop.session = s;
  // The session counts as idle while the debugger has control, and gets its former mode back
  // afterwards.
  const SessionMode mode = std::exchange(s->mode, SessionMode::idle);
  const DebugAnswer answer = debugger->callbacks.on_break(stop, debugger->callbacks.data);
  if (answer == DebugAnswer::go_on) debugger->step = Step::none;
  // The step answers follow the order of Step, two higher: step_over is 4 and gives 2, Step::over.
  if (answer >= DebugAnswer::step_into) debugger->step = Step(int(answer) - 2);
  s->mode = mode;
}

int32_t rt_debug_break(ObThis* s, uint32_t) {
  if (s->debugger && s->debugger->callbacks.on_break) {
    s->debugger->step = Step::into;
    rt_debugger_stop(s);
  }
  ot_no_return_val(s);
  return 1;
}

// ---- Runs

void rt_start_run(ObThis* s) {
  // Hits are set to zero before the run starts, so that pass counts begin afresh.
  rt_InitBreakpointsForRun(s);
  ob_start_run(s);
}

void rt_stop_run(ObThis* s) { ob_stop_run(s); }

}  // namespace kx

// Breakpoints, watchpoints and stepping; and what the trace writes of each instruction.
#include "runtime/engine/debug/debugger.h"

#include <algorithm>
#include <atomic>
#include <cstdio>

#include "runtime/classes/classes.h"
#include "runtime/engine/calls/from_scripts.h"
#include "runtime/engine/engine.h"
#include "runtime/engine/opcodes.h"
#include "runtime/engine/debug/remote_debug.h"
#include "runtime/engine/slow.h"
#include "runtime/engine/decode/verify.h"
#include "runtime/h/compile.h"
#include "runtime/h/extensions.h"
#include "runtime/h/hooks.h"
#include "runtime/objmgr/objects/objects.h"
#include "runtime/objmgr/sessions/run.h"
#include "runtime/objmgr/sessions/sessions.h"
#include "runtime/trace/trace.h"
#include "runtime/values/values.h"

namespace kx {

enum class Step : uint8_t { none, into, over, out, to_line };

struct DebuggerState {
  DebugCallbacks callbacks;
  std::vector<std::unique_ptr<RT_BREAK>> breakpoints;
  std::vector<std::unique_ptr<RT_WATCHPOINT>> watchpoints;
  Step step = Step::none;
  uint32_t line = 0;            // the last one seen
  std::vector<uint32_t> lines;  // the same for each level of calls
  uint32_t run_to_line = 0;
  uint32_t stepping_level = 0;  // where the debugger last had control
  uint32_t stepping_line = 0;
  const Frame* last_frame = nullptr;
  const Ins* jump = nullptr;  // where to go on after a stop
  const Frame* jump_frame = nullptr;
  const Frame* taken_from = nullptr;  // the innermost frame while calls are taken off
  uint32_t taken_off = 0;
  bool remote = false;
};

namespace {

std::atomic<int32_t> last_break_id;
std::atomic<int32_t> last_watch_id;

// Running script routines, from the outermost one.
uint32_t routine_level(const ObThis* s) {
  return uint32_t(s->engine.frame - s->engine.frames) - s->engine.entry_frames;
}

bool is_call(uint16_t op) { return op == SM_EVENTCALL || opcode_info(op)->family == OpFamily::call; }

const std::vector<OB_PCODE_BLK::Line>* lines_of(ObThis* s, OB_CLASS_HNDL handle, uint16_t routine) {
  const ClassPlace type = ob_find_class(s, handle);
  const uint16_t index = routine & 0x7FFF;
  if (!type.is_object() || index >= type.entry->routines.size()) return nullptr;
  return &type.entry->routines[index].code.lines;
}

// The last line with code at or before the wanted one, else the first.
uint32_t line_with_code(const std::vector<OB_PCODE_BLK::Line>& lines, uint32_t wanted) {
  if (lines.empty()) return wanted;
  uint32_t best = 0;
  uint32_t first = UINT32_MAX;
  for (const auto& l : lines) {
    first = std::min<uint32_t>(first, l.line);
    if (l.line <= wanted) best = std::max<uint32_t>(best, l.line);
  }
  return best ? best : first;
}

// An array or an object counts as changed when it is another one.
OBDATA snapshot_of(ObThis* s, const OBDATA& value) {
  if (value.is_array() || value.is_class()) return node_borrowed(value);
  return ot_own_value(s, node_borrowed(value));
}

void release_snapshot(ObThis* s, RT_WATCHPOINT& w) {
  if (!w.snapshot.is_class()) ot_free_out_node(s, w.snapshot);
}

void release(ObThis* s, RT_WATCHPOINT& w) {
  ob_stop_watching(w.object);
  release_snapshot(s, w);
}

// Null when the array has no such item just now.
OBDATA* watched_node(const RT_WATCHPOINT& w) {
  if (!w.item) return w.node;
  if (!w.node->is_array() || !w.node->array) return nullptr;
  return *w.item < w.node->array->count ? w.node->array->at(*w.item) : nullptr;
}

// The script stands still until the debugger has answered. The record is its own, whatever it does to the lists.
DebugAnswer ask(DebuggerState& debugger, const RT_BREAK stop) {
  const DebugCallbacks& callbacks = debugger.callbacks;
  const DebugAnswer answer = callbacks.on_break ? callbacks.on_break(stop, callbacks.data) : DebugAnswer::go_on;
  debugger.taken_off = 0;
  return answer;
}

void expire(ObThis* s, RT_WATCHPOINT& w) {
  const DebugCallbacks callbacks = s->debugger->callbacks;
  if (callbacks.on_watch) callbacks.on_watch(w, callbacks.data);
  rt_delete_watchpoint(s, &w);
}

}  // namespace

// ---- Attaching

void rt_start_debug(ObThis* s, const DebugCallbacks& callbacks) {
  ob_start_run(s);
  ob_set_mode(s, SessionMode::idle);
  s->was_debugging = true;
  s->debugger = std::make_shared<DebuggerState>();
  s->debugger->callbacks = callbacks;
  s->engine.set_halt_flag(false);
  s->engine.request(attention_debugger);
}

bool rt_stop_debug(ObThis* s) {
  const auto debugger = std::move(s->debugger);
  s->debugger.reset();
  s->engine.attention &= ~uint32_t(attention_debugger);
  if (!debugger) return false;
  for (const auto& w : debugger->watchpoints) release(s, *w);
  ob_set_mode(s, SessionMode::idle);
  s->was_debugging = false;
  if (routine_level(s)) s->engine.set_halt_flag(true);
  else ob_stop_run(s);
  return true;
}

void rt_stop_at_next_line(ObThis* s) {
  if (s->debugger) s->debugger->step = Step::into;
}

// ---- Breakpoints

static bool set_breakpoint(ObThis* s, const BreakRequest& request, uint32_t line) {
  auto b = std::make_unique<RT_BREAK>();
  b->group = handle_group(request.type);
  b->type = handle_class(request.type);
  b->routine = request.routine & 0x7FFF;
  b->line = line;
  b->condition = request.condition;
  b->pass_count = request.pass_count;
  b->id = request.id ? request.id : ++last_break_id;
  b->session = s;
  const RT_BREAK& added = *s->debugger->breakpoints.emplace_back(std::move(b));
  return !s->debugger->remote || !rt_remote_set_breakpoint(s, added);
}

bool rt_breakpoint(ObThis* s, const BreakRequest& request, bool set) {
  const auto* lines = lines_of(s, request.type, request.routine);
  if (!s->debugger || !lines) return false;
  const uint32_t line = line_with_code(*lines, request.line);
  if (set) return set_breakpoint(s, request, line);
  const uint16_t type = handle_class(request.type);
  const uint16_t routine = request.routine & 0x7FFF;
  auto& all = s->debugger->breakpoints;
  const auto found = std::find_if(all.begin(), all.end(), [&](const auto& b) {
    if (b->type != type || b->routine != routine || b->line != line) return false;
    if (type != no_class && b->group != handle_group(request.type)) return false;
    return !request.id || b->id == request.id;
  });
  if (found == all.end()) return false;
  const std::unique_ptr<RT_BREAK> cleared = std::move(*found);
  all.erase(found);
  return !s->debugger->remote || !rt_remote_unset_breakpoint(s, *cleared);
}

void rt_set_remote_debugging(ObThis* s, bool on) {
  if (s->debugger) s->debugger->remote = on;
}

bool rt_is_line_executable(ObThis* s, OB_CLASS_HNDL type, uint16_t routine, uint32_t line) {
  const auto* lines = lines_of(s, type, routine);
  return lines && std::any_of(lines->begin(), lines->end(), [line](const auto& l) { return l.line == line; });
}

void rt_InitBreakpointsForRun(ObThis* s) {
  if (!s->debugger) return;
  for (const auto& b : s->debugger->breakpoints) b->hits = 0;
}

namespace {

// A condition that can't be evaluated, or isn't true or false, stops every time.
bool is_hit(ObThis* s, RT_BREAK& b) {
  bool holds = true;
  bool evaluated = true;
  if (!b.condition.empty()) {
    OBDATA result;
    evaluated = hooks.compiler && hooks.compiler->evaluate(s, b.condition, result) && result.type == type_boolean;
    holds = !evaluated || (result.u == 1 && !result.is_null());
    ot_free_out_node(s, result);
  }
  if (!b.pass_count || !evaluated) return holds;
  b.hits += holds;
  if (b.hits < b.pass_count) return false;
  b.hits = 0;
  return true;
}

// Breakpoints stand on lines with code. The lines that a loop's end jumps over are not passed.
RT_BREAK* find_break(ObThis* s, const DecodedRoutine& routine, uint32_t line) {
  for (size_t i = 0; s->debugger && i < s->debugger->breakpoints.size(); ++i) {
    RT_BREAK& b = *s->debugger->breakpoints[i];
    if (b.routine != routine.index || b.line != line) continue;
    const bool same_class = b.type == routine.class_id && b.group == routine.group->id;
    if (!same_class && b.type != no_class) continue;
    if (is_hit(s, b)) return &b;
  }
  return nullptr;
}

}  // namespace

// ---- Watchpoints

OBDATA* rt_frame_variable(ObThis* s, uint32_t depth, uint16_t number) {
  const Frame* f = script_frame(s, depth);
  if (!f || number >= f->routine->frame.variable_slot.size()) return nullptr;
  OBDATA& variable = f->base[f->routine->frame.variable_slot[number]].node;
  if (variable.is_reference() && variable.ref) return ot_ref_place(s, *variable.ref);
  return &variable;
}

RT_WATCHPOINT* rt_create_watchpoint(ObThis* s, const WatchTarget& target, int32_t id, uint32_t remote_argument) {
  if (!s->debugger) return nullptr;
  OBDATA* node = target.variable;
  if (target.frame) node = rt_frame_variable(s, *target.frame, uint16_t(target.index));
  else if (target.object) node = target.object->getFieldRef(target.index);
  const OBDATA* value = node ? watched_node({node, target.item}) : nullptr;
  if (!value) return nullptr;
  RT_WATCHPOINT& w = *s->debugger->watchpoints.emplace_back(std::make_unique<RT_WATCHPOINT>());
  w.node = node;
  w.item = target.item;
  w.snapshot = snapshot_of(s, *value);
  w.level = target.frame ? routine_level(s) - calls_taken_off(s) - *target.frame : 0;
  w.id = id ? id : ++last_watch_id;
  w.of_object = target.object;
  if (target.object) ob_watch_object(w.object, *target.object);
  if (s->debugger->remote) rt_remote_set_watchpoint(w.id, target, remote_argument);
  return &w;
}

void rt_delete_watchpoint(ObThis* s, RT_WATCHPOINT* watchpoint) {
  if (!s->debugger) return;
  auto& all = s->debugger->watchpoints;
  const auto found = std::find_if(all.begin(), all.end(), [&](const auto& w) { return w.get() == watchpoint; });
  if (found == all.end()) return;
  if (s->debugger->remote) rt_remote_unset_watchpoint(watchpoint->id);
  release(s, *watchpoint);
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
  if (a.type != b.type || (a.flags & ~style_mask) != (b.flags & ~style_mask)) return false;
  if (a.is_array() || !held_by_pointer(a.type)) return a.u == b.u;
  bool null = false;
  return a.is_null() || ot_is_value_eq(s, a, b, null);
}

// The first one that has changed. Those whose object or item is no more are reported and gone.
RT_WATCHPOINT* changed_watchpoint(ObThis* s) {
  const auto is_gone = [](const RT_WATCHPOINT& w) { return (w.of_object && !w.object.object) || !watched_node(w); };
  while (RT_WATCHPOINT* w = find_watchpoint(s, is_gone)) expire(s, *w);
  RT_WATCHPOINT* changed =
      find_watchpoint(s, [s](const RT_WATCHPOINT& w) { return !same_value(s, w.snapshot, *watched_node(w)); });
  if (!changed) return nullptr;
  release_snapshot(s, *changed);
  changed->snapshot = snapshot_of(s, *watched_node(*changed));
  return changed;
}

}  // namespace

RT_WATCHPOINT* rt_find_watchpoint_for_watchid(ObThis* s, int32_t id) {
  return find_watchpoint(s, [id](const RT_WATCHPOINT& w) { return w.id == id; });
}
RT_WATCHPOINT* rt_find_watchpoint_for_node(ObThis* s, const OBDATA* node) {
  return find_watchpoint(
      s, [node](const RT_WATCHPOINT& w) { return (!w.of_object || w.object.object) && watched_node(w) == node; });
}

void rt_expire_local_watchpoints(ObThis* s) {
  if (!s->debugger) return;
  const uint32_t level = routine_level(s);
  while (RT_WATCHPOINT* w = find_watchpoint(s, [level](const RT_WATCHPOINT& w) { return w.level >= level && w.level; }))
    expire(s, *w);  // its variable is about to end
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
    const auto after =
        std::upper_bound(lines.begin(), lines.end(), pc, [](uint32_t at, const auto& l) { return at < l.pc; });
    line_ = after == lines.begin() ? 0 : std::prev(after)->line;
    next_line_ = after == lines.end() ? 0 : after->line;
  }

  // False when the debugger ends the run.
  bool run() {
    if (session_->engine.skip_close_event) debugger_.step = Step::none;  // nobody steps through the end after a halt
    look_ahead();
    bool go_on = true;
    const bool same_routine = session_->engine.frame == debugger_.last_frame && at_.pc;
    if (line_ != debugger_.line || !same_routine) go_on = new_line();
    if (session_->debugger) {  // it may have left meanwhile
      debugger_.last_frame = session_->engine.frame;
      debugger_.line = line_;
      debugger_.lines.resize(level_ + 1);
      debugger_.lines[level_] = line_;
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
      step = Step::into;
    }
  }

  bool has_break_at(uint32_t line) const {
    return std::any_of(debugger_.breakpoints.begin(), debugger_.breakpoints.end(), [&](const auto& b) {
      const bool same_class = b->type == routine_.class_id && b->group == routine_.group->id;
      return same_class && b->routine == routine_.index && b->line == line;
    });
  }

  bool new_line() {
    Step& step = debugger_.step;
    if (step == Step::to_line && line_ == debugger_.run_to_line) {
      step = Step::over;
      debugger_.run_to_line = 0;
    }
    if (const RT_WATCHPOINT* w = changed_watchpoint(session_)) {
      RT_BREAK stop = here(-w->id);
      stop.watchpoint = w;
      step = Step::none;
      return report(stop);
    }
    RT_BREAK* const b = resumes_line() ? nullptr : find_break(session_, routine_, line_);
    if (b) {
      step = Step::none;
      return report(*b);
    }
    if (step != Step::none && opcode_ == SM_RETURN && outermost()) return report(RT_BREAK{});
    if (step == Step::into) return report(here(step_break_id));
    if (step != Step::over || level_ > debugger_.stepping_level) return true;
    // The rest of a line that a called routine returns to belongs to the step.
    if (level_ == debugger_.stepping_level && line_ == debugger_.stepping_line) return true;
    return report(here(step_break_id));
  }

  // A call has returned into the line that made it, whose breakpoints have had their turn.
  bool resumes_line() const { return at_.pc && level_ < debugger_.lines.size() && debugger_.lines[level_] == line_; }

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

  bool report(const RT_BREAK& stop) {
    const DebugAnswer answer = ask(debugger_, stop);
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
    if (ends && outermost()) {
      ask(debugger_, RT_BREAK{});
      debugger_.step = Step::none;
    }
    return true;
  }

  ObThis* const session_;
  DebuggerState& debugger_;
  const DecodedRoutine& routine_;
  const At at_;
  const uint16_t opcode_;
  const uint32_t level_;
  uint32_t line_ = 0;
  uint32_t next_line_ = 0;
};

void trace_instruction(ObThis* s, const DecodedRoutine& routine, uint32_t pc) {
  DebugTrace& trace = s->debug_trace;
  const uint16_t line = rt_get_current_line(s);
  if (trace.on(34)) {
    const uint16_t* op = routine.words + pc;
    std::u16string operands;
    for (uint32_t i = 1; i <= rt_semfun_args_index(op[0]); ++i) operands += u" " + longlong_text(op[i]);
    trace.write(34, u"Executing pcode #%d (%s%s) at line %d\n", int32_t(pc * 2), rt_pcode_name_index(op[0]), operands,
                line);
  } else if (line != s->engine.trace_line) {
    trace.write(31, u"Executing instruction at line %d\n", line);
  }
  s->engine.trace_line = line;
}

}  // namespace

void ot_dbg_funccall(ObThis* s, std::u16string_view label, const OB_GROUP_DATA& group, const OB_CLASS_ENTRY& type,
                     const OB_PROTOTYPE& prototype) {
  ot_dbg_funccall(s, label, group, type, prototype_name(group, prototype));
}

void ot_dbg_funccall(ObThis* s, std::u16string_view label, const OB_GROUP_DATA& group, const OB_CLASS_ENTRY& type,
                     std::u16string_view routine) {
  s->debug_trace.write(s->debug_trace.on(30) ? 30 : 33, u"%s %s for class %s, lib entry %s\n", label, to_upper(routine),
                       to_upper(type_name(group, type)), to_upper(group.group_name()));
}

void report_inconsistency(ObThis* s, std::string_view source, std::string_view text) {
  s->debug_trace.write(0, u"Internal Error: %s", text);
  std::fprintf(stderr, "%.*s: %.*s\n", int(source.size()), source.data(), int(text.size()), text.data());
}

void trace_routine(ObThis* s, const DecodedRoutine& routine, bool begins) {
  if (!routine.type || routine.is_expression) return;
  const OB_PROTOTYPE& prototype = routine.type->prototypes[routine.prototype];
  const bool event = prototype.is_event();
  const int level = event && s->debug_trace.on(33) ? 33 : 30;
  if (!s->debug_trace.on(level)) return;
  if (!begins) s->debug_trace.indent(-1);
  static constexpr const char16_t* labels[2][2] = {{u"End function", u"End event"},
                                                   {u"Executing function", u"Executing event"}};
  ot_dbg_funccall(s, labels[begins][event], *routine.group, *routine.type, prototype);
  if (begins) s->debug_trace.indent(1);
}

void end_watched_routine(ObThis* s) {
  const uint32_t attention = s->engine.attention;
  if (attention & attention_routines) trace_script_ends(s);
  if (attention == attention_routines) return;
  trace_routine(s, *s->engine.frame->routine, false);
  rt_expire_local_watchpoints(s);
}

void watch_trace(ObThis* s) {
  const DebugTrace& trace = s->debug_trace;
  const bool wanted = trace.on(30) || trace.on(31) || trace.on(33) || trace.on(34);
  if (wanted) s->engine.request(attention_trace);
  else if (s->engine.attention & attention_trace) s->engine.attention &= ~uint32_t(attention_trace);
}

const Ins* rt_debug_line_hook(ObThis* s, const Ins* ip) {
  const DecodedRoutine& routine = *s->engine.frame->routine;
  if (s->engine.attention & attention_routines) trace_script_line(s, ip->a);
  if (s->engine.attention & attention_trace) trace_instruction(s, routine, routine.code_of(ip).where(ip).pc);
  if (!s->debugger || s->engine.evaluating || routine.source->code.lines.empty()) return ip + 1;
  const auto debugger = s->debugger;  // a callback may detach it
  if (!debugger->jump && !LineHook(s, ip).run()) return look_up(s, ip + 1, true);
  const Ins* jump = std::exchange(debugger->jump, nullptr);
  if (!jump || debugger->jump_frame != s->engine.frame) return look_up(s, ip + 1, false);
  if (!routine.hooked || !routine.hooked->contains(jump)) return look_up(s, ip + 1, false);
  cut_stack(s, uint32_t(routine.frame.initial.size() + 1));
  return look_up(s, jump, false);
}

// The try statements and finally parts that a line lies in; null when it can't be reached or begins within an
// expression.
static const std::vector<StackState::Region>* regions_at(const VerifiedCode& code, const OB_PCODE_BLK::Line& line) {
  const auto found = code.labels.find(line.pc / 2u);
  if (found == code.labels.end() || !found->second.slots.empty()) return nullptr;
  return &found->second.regions;
}

bool rt_set_pcode_to_line(ObThis* s, uint32_t line) {
  if (!s->debugger || !line || calls_taken_off(s)) return false;
  const Frame& frame = *s->engine.frame;
  if (!frame.routine || !frame.routine->hooked || !frame.routine->hooked->contains(frame.ip)) return false;
  const DecodedCode& code = *frame.routine->hooked;
  const OB_PCODE_BLK& block = frame.routine->source->code;
  const auto to = std::ranges::find(block.lines, line, &OB_PCODE_BLK::Line::line);
  const auto behind = std::ranges::upper_bound(block.lines, code.where(frame.ip).pc * 2, {}, &OB_PCODE_BLK::Line::pc);
  if (to == block.lines.end() || behind == block.lines.begin()) return false;
  const VerifiedCode verified = verify(block);
  const auto* here = regions_at(verified, behind[-1]);
  const auto* there = regions_at(verified, *to);
  if (!here || !there || *here != *there) return false;
  for (size_t i = 0; i < code.code.size(); ++i) {
    if (code.at[i].pc * 2 != to->pc || code.code[i].label != ins_labels[ins_HOOK]) continue;
    s->debugger->jump = &code.code[i];
    s->debugger->jump_frame = &frame;
    return true;
  }
  return false;
}

void rt_set_run_to_line(ObThis* s, uint32_t line) {
  if (s->debugger) s->debugger->run_to_line = line;
}

// ---- The calls that have led to a stop

// Scripts that an expression calls meanwhile see all frames.
uint32_t calls_taken_off(const ObThis* s) {
  if (!s->debugger || s->debugger->taken_from != s->engine.frame) return 0;
  return s->debugger->taken_off;
}

bool ob_dbg_pop_call_stack_ntimes(ObThis* s, uint32_t count) {
  if (!s->debugger) return !count;
  const uint32_t taken = calls_taken_off(s);
  const uint32_t left = routine_level(s) - taken;
  s->debugger->taken_from = s->engine.frame;
  s->debugger->taken_off = taken + std::min(count, left);
  return count <= left;
}

bool ob_dbg_push_call_stack_ntimes(ObThis* s, uint32_t count) {
  const uint32_t taken = calls_taken_off(s);
  if (taken) s->debugger->taken_off = taken - std::min(count, taken);
  return count <= taken;
}

std::optional<RT_BREAK> ob_get_current_stack_location(ObThis* s) {
  const auto place = rt_code_place(s);
  if (!place) return {};
  return RT_BREAK{
      .group = place->group->id, .type = place->class_id, .routine = place->routine, .line = place->line, .session = s};
}

// ---- Stops from outside the hook

void rt_debugger_stop(ObThis* s) {
  if (s->engine.evaluating) return;
  const auto debugger = s->debugger;
  if (!debugger || !debugger->callbacks.on_break) return;
  std::optional<RT_BREAK> stop = ob_get_current_stack_location(s);
  if (!stop) return;
  stop->id = ++last_break_id;
  const SessionMode mode = std::exchange(s->mode, SessionMode::idle);
  const DebugAnswer answer = ask(*debugger, *stop);
  debugger->stepping_level = routine_level(s);
  debugger->stepping_line = stop->line;
  if (answer == DebugAnswer::go_on) debugger->step = Step::none;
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

}  // namespace kx

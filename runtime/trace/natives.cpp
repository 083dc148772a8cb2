// The global functions with which a script traces its own session.
#include "runtime/engine/engine.h"
#include "runtime/sysfuncs/arguments.h"
#include "runtime/trace/answer.h"
#include "runtime/trace/trace.h"
#include "runtime/typedef/ids/systemfunctions.h"

namespace kx {
namespace {

// Values of the enumeration traceactivity that stand for several kinds of activity each. Every other value is an
// Activity.
constexpr uint16_t actprofile = 200;
constexpr uint16_t acttrace = 201;

// Turns a kind of activity on or off, whichever `change` does. For several kinds, the results are the same, so the last
// one is returned.
TraceResult change_activity(ObThis* s, uint16_t activity, TraceResult (*change)(ObThis*, uint32_t)) {
  using enum Activity;
  if (activity != actprofile && activity != acttrace) return change(s, activity);
  TraceResult result = TraceResult::success;
  for (const Activity kind : {esql, routine, collect, create, destroy}) result = change(s, uint32_t(kind));
  if (activity == acttrace)
    for (const Activity kind : {user, error}) result = change(s, uint32_t(kind));
  return result;
}

// (activity)
int32_t activity_native(ObThis* s, uint32_t count, TraceResult (*change)(ObThis*, uint32_t)) {
  if (count != 1) return answer_result(s, TraceResult::general_error);
  Arguments arguments(s);
  const uint16_t activity = arguments.choice();
  if (arguments.null) return answer_no_result(s);
  return answer_result(s, change_activity(s, activity, change));
}

// (number, text): what a script wants to be in its trace. Unlike a call, it is one record, not an entry and an exit.
int32_t message_native(ObThis* s, uint32_t count, Activity kind) {
  if (count != 2) return answer_result(s, TraceResult::general_error);
  Arguments arguments(s);
  const uint16_t number = uint16_t(arguments.whole());
  const std::u16string_view text = arguments.text();
  if (arguments.null) return answer_no_result(s);
  if (!is_traced(s, kind)) return answer_result(s, TraceResult::general_error);
  return answer_result(s, ob_trace_event(s, kind, TraceCategory::atomic, {number}, text));
}

}  // namespace

// (file, timer)
int32_t FN_OpenTrace(ObThis* s, uint32_t count) {
  if (count != 2) return answer_result(s, TraceResult::general_error);
  Arguments arguments(s);
  const std::u16string_view file = arguments.text();
  const uint16_t timer = arguments.choice();
  if (arguments.null) return answer_no_result(s);
  return answer_result(s, ob_open_trace(s, file, timer));
}

int32_t FN_CloseTrace(ObThis* s, uint32_t count) {
  if (count != 0) return answer_result(s, TraceResult::general_error);
  return answer_result(s, ob_close_trace(s));
}

// (title): tracebegin. A trace notes the entry and the exit of each call. It begins within the call of tracebegin,
// whose entry is missing, and ends within the call of traceend, whose exit is missing. In their place it has the entry
// and the exit of the root (root_routine).
int32_t FN_BeginTrace(ObThis* s, uint32_t count) {
  if (count != 1) return answer_result(s, TraceResult::general_error);
  const TraceResult result = ob_begin_trace(s, Arguments(s).text());
  if (result != TraceResult::success || !is_traced(s, Activity::routine)) return answer_result(s, result);
  // The lines of the script that has called tracebegin are traced from here on, except the line of that call.
  if (is_traced(s, Activity::line))
    s->trace->calls.push_back({.frame = s->engine.frame, .type = root_class, .line = rt_get_current_line(s)});
  ob_trace_event(s, Activity::routine, TraceCategory::entry, {root_class, root_routine, no_object});
  // A call writes its exit by itself only if the trace has its entry. For the call of tracebegin, it is written here.
  const OB_CLASS_HNDL functions = class_handle(s->typedef_group_id, ids::type::systemfunctions);
  ob_trace_event(s, Activity::routine, TraceCategory::exit,
                 {functions, ids::systemfunctions::function::tracebegin, no_object});
  return answer_result(s, result);
}

int32_t FN_EndTrace(ObThis* s, uint32_t count) {
  if (count != 0) return answer_result(s, TraceResult::general_error);
  if (is_traced(s, Activity::routine))
    ob_trace_event(s, Activity::routine, TraceCategory::exit, {root_class, root_routine, no_object});
  return answer_result(s, ob_end_trace(s));
}

int32_t FN_EnableEventTrace(ObThis* s, uint32_t count) { return activity_native(s, count, ob_enable_event_trace); }
int32_t FN_DisableEventTrace(ObThis* s, uint32_t count) { return activity_native(s, count, ob_disable_event_trace); }
int32_t FN_TraceUserEvent(ObThis* s, uint32_t count) { return message_native(s, count, Activity::user); }
int32_t FN_TraceErrorEvent(ObThis* s, uint32_t count) { return message_native(s, count, Activity::error); }

}  // namespace kx

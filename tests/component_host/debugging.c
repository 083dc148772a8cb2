/* A library that debugs components: it tells the host's log what it hears, and stops in one script. */
#include <kx/classes.h>
#include <kx/debug.h>
#include <kx/server.h>
#include <kx/values.h>
#include <stdio.h>

static int on_break(FNRuntime* rt, const RTStop* stop, void* context) {
  OBValue* sum = ob_cm_evaluate_expression(rt, "a + b");
  (void)context;
  fprintf(stderr, "stopped in %s.%s %u with %d\n", stop->class_name, stop->routine, stop->line,
          sum ? (int)rt_value_number(rt, sum) : -1);
  return RT_GO_ON;
}

void DebugNotify(const char* package, const char* component, FNRuntime* rt, OBValue* object) {
  const OBClass type = ob_get_obinst_class_hndl(rt, object);
  const int attached = rt_start_debug(rt, &(RTDebugger){on_break, NULL, NULL});
  const RTBreakpoint place = {type, ob_find_method_by_signature(rt, type, "of_add", NULL), 2, 0, NULL};
  fprintf(stderr, "debugging %s %s %d%d\n", package, component, attached, rt_breakpoint(rt, &place) != 0);
}

void DebugNotifyEvent(FNRuntime* rt, OBValue* object, int event) {
  fprintf(stderr, "event %d%s\n", event, rt_value_is_null(rt, object) ? " of nothing" : "");
}

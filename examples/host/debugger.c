/* Stops an application at a line, and looks at what a script would see there.
 *   cc debugger.c $(pkg-config --cflags --libs kx) && ./a.out */
#include <kx/classes.h>
#include <kx/debug.h>
#include <kx/run.h>
#include <kx/values.h>
#include <stdio.h>

static int on_break(FNRuntime* rt, const RTStop* stop, void* context) {
  OBValue* total = ob_cm_evaluate_expression(rt, "price * count");
  printf("%s, line %u: %d\n", stop->routine, (unsigned)stop->line, total ? (int)rt_value_number(rt, total) : -1);
  rtDataFree(rt, total);
  return RT_GO_ON; /* or RT_STEP_OVER ... */
}

int main(void) {
  const char* const library = "shop.kxl";
  const FNOptions options = {&library, 1, "shop", 0};
  const RTDebugger debugger = {on_break, NULL, NULL};
  FNRuntime* rt = FN_RuntimeCreate(&options);
  rt_start_debug(rt, &debugger);
  const OBClass order = ob_global_reference(rt, "n_order");
  const uint16_t add = (uint16_t)ob_find_method_by_signature(rt, order, "add", NULL);
  const RTBreakpoint there = {order, add, 3, 0, NULL};
  rt_breakpoint(rt, &there);
  if (!FN_RunApplication(rt, "shop", "", NULL)) return fprintf(stderr, "%s\n", FN_GetLastError()->text), 1;
  FN_RuntimeDestroy(rt);
  return 0;
}

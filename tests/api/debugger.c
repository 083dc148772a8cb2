/* A debugger: it stops an application, looks around, changes what it finds, and steps on. */
#include <kx/classes.h>
#include <kx/debug.h>
#include <kx/values.h>
#include <string.h>

#include "check.h"

static const OBSource sources[] = {{"app.kxl", "demo.sra",
                                    "global type demo from application\nend type\n"
                                    "global variables\n long g_sum\n string g_list[]\nend variables\n"
                                    "event open (string line)\n"
                                    " long i, grid[0 to 1, 2]\n"
                                    " n_child c\n"
                                    " c = create n_child\n"
                                    " for i = 1 to 3\n"
                                    "  g_sum += c.twice(i)\n" /* 6 */
                                    " end for\n"
                                    " grid[1, 2] = 7\n" /* 8 */
                                    " if line = 'fail' then i = 1 / grid[0, 1]\n"
                                    " destroy c\n" /* 10 */
                                    " g_list[2] = 'b'\n"
                                    " empty_list(g_list[2])\n"
                                    "end event\n"
                                    "subroutine empty_list (ref string item)\n"
                                    " string none[]\n"
                                    " item += '!'\n" /* 3 */
                                    " g_list = none\n"
                                    " g_sum = g_sum\n"
                                    "end subroutine\n"
                                    "event close\n message.longparm = g_sum\nend event\n"},
                                   {"app.kxl", "n_base.sru",
                                    "global type n_base from nonvisualobject\n long calls\nend type\n"
                                    "function long twice (long n)\n calls++\n return n * 2\nend function\n"},
                                   {"app.kxl", "n_child.sru", "global type n_child from n_base\nend type\n"}};

static FNRuntime* rt;
static const char* answers; /* one digit for each stop; then the run goes on */
static void (*at_first_stop)(void);
static const OBVariable* old_local;

static int on_break(FNRuntime* runtime, const RTStop* stop, void* context) {
  static const char* const reasons[] = {"", "break", "step", "changed", "asked", "left"};
  void (*work)(void) = at_first_stop;
  (void)runtime, (void)context;
  note("%s %s %u", reasons[stop->reason], stop->routine, stop->line);
  at_first_stop = NULL;
  if (work) work();
  else if (old_local) FAILS(ob_get_variable_value(rt, old_local), "has gone on");
  return *answers ? *answers++ - '0' : RT_GO_ON;
}

static void on_watch_end(FNRuntime* runtime, int32_t id, void* context) {
  (void)runtime, (void)id, (void)context;
  note("expired");
}

static int on_error(FNRuntime* runtime, const FNError* error, void* context) {
  (void)runtime, (void)context;
  note("error %d", error->number);
  return FN_ERROR_QUIET;
}

static int32_t set(const char* type, const char* routine, uint32_t line, uint32_t passes, const char* condition) {
  const OBClass handle = ob_global_reference(rt, type);
  const uint16_t slot = (uint16_t)ob_find_method_by_signature(rt, handle, routine, NULL);
  return rt_breakpoint(rt, &(RTBreakpoint){handle, slot, line, passes, condition});
}

/* The stops and the exit status of a run with that breakpoint. */
static const char* run(int32_t breakpoint, void (*work)(void), const char* digits) {
  int32_t status = -1;
  at_first_stop = work;
  answers = digits;
  CHECK(FN_RunApplication(rt, "demo", NULL, &status));
  CHECK(rt_clear_breakpoint(rt, breakpoint));
  note("%d", status);
  return notes();
}

static const char* evaluate(const char* expression) {
  OBValue* value = ob_cm_evaluate_expression(rt, expression);
  const char* text = value ? kept(rt_value_text(rt, value)) : NULL;
  rtDataFree(rt, value);
  return text;
}

static const OBVariable* local(const char* name) { return kept(ob_named_local_var_info(rt, name)); }

static void look_around(void) {
  size_t count = 0;
  const RTStop* calls = kept(ob_get_call_stack(rt, &count));
  CHECK(count == 2 && calls[1].line == 6 && !strcmp(calls[1].routine, "open"));
  const OBBlock* script = kept(ob_get_routine_src(rt, calls[0].type, calls[0].slot));
  CHECK(script && script->first_line == 4 && strstr(script->text, "calls++"));
  SAME(local("this")->text, "n_child");
  SAME(evaluate("n * 100 + calls"), "202");
  SAME(evaluate("this.twice(2)"), "4"); /* without stopping there again */
  FAILS(evaluate("i + 1"), "'i'");
  FAILS(evaluate("1 / (n - n)"), "Divide by zero");
  FAILS(ob_dbg_pop_call_stack_ntimes(rt, 2), "that many");
  old_local = local("n");
  CHECK(ob_dbg_pop_call_stack_ntimes(rt, 1));
  SAME(evaluate("i + g_sum"), "4");
  const OBVariable* variables = kept(ob_get_local_var_info(rt, &count));
  for (size_t i = 0; i < count; ++i)
    note("%s %s%s = %s", variables[i].type, variables[i].name, variables[i].bounds, variables[i].text);
  CHECK(ob_dbg_push_call_stack_ntimes(rt, 1));
  CHECK(ob_set_variable_value(rt, old_local, rt_value_of_number(rt, 20)));
}

static void watch(void) {
  size_t count = 0;
  const OBVariable* item = kept(ob_get_member_info(rt, local("grid"), 3, 1, &count));
  SAME(item->name, "[1,2]");
  CHECK(rt_create_watchpoint(rt, item));
  OBValue* object = ob_get_variable_value(rt, local("c"));
  CHECK(rt_create_watchpoint(rt, kept(ob_named_field_info(rt, object, "calls"))));
  rtDataFree(rt, object);
  FAILS(rt_create_watchpoint(rt, local("this")), "can't be watched");
}

static void watch_item(void) { CHECK(rt_create_watchpoint(rt, local("item"))); }
static void look_for_lost_item(void) {
  SAME(local("item")->text, "");
  SAME(evaluate("upperbound(g_list)"), "0"); /* looking hasn't made the item again */
}
static void run_past_the_loop(void) { CHECK(rt_set_run_to_line(rt, 8)); }
static void skip_the_loop(void) { CHECK(rt_set_pcode_to_line(rt, 8)); }

int main(void) {
  const char* library = "app.kxl";
  begin(sources, COUNT(sources));
  rt = FN_RuntimeCreate(&(FNOptions){&library, 1, NULL, 0});
  FAILS(set("demo", "open", 6, 0, NULL), "no debugger");
  CHECK(rt_start_debug(rt, &(RTDebugger){on_break, on_watch_end, NULL}));
  FAILS(evaluate("1"), "no script");
  FAILS(set("demo", "idle", 1, 0, NULL), "no script");

  const OBClass demo = ob_global_reference(rt, "demo");
  const uint16_t open = (uint16_t)ob_find_method_by_signature(rt, demo, "open", NULL);
  CHECK(rt_is_line_executable(rt, demo, open, 6) && !rt_is_line_executable(rt, demo, open, 60));

  /* A line that calls a script is met once, not again when the call returns. */
  SAME(run(set("demo", "open", 6, 0, NULL), NULL, ""), "break open 6; break open 6; break open 6; 12");
  SAME(run(set("demo", "open", 6, 2, NULL), NULL, ""), "break open 6; 12");
  SAME(run(set("demo", "open", 6, 0, "i = 3"), NULL, "3444"),
       "break open 6; step twice 2; step twice 3; step open 6; step open 5; 12");
  SAME(run(set("n_child", "twice", 3, 0, "n = 2"), look_around, "5"),
       "break twice 3; string line = ; long i = 2; long grid[0 TO 1, 2] = 4 items; n_child c = n_child; "
       "step open 6; 48");
  old_local = NULL;
  SAME(run(set("demo", "open", 6, 3, NULL), watch, ""),
       "break open 6; changed twice 3; changed open 9; expired; expired; 12");
  /* The item behind a ref parameter goes while the routine still runs. */
  SAME(run(set("demo", "empty_list", 3, 0, NULL), watch_item, ""),
       "break empty_list 3; changed empty_list 4; expired; 12");
  SAME(run(set("demo", "empty_list", 5, 0, NULL), look_for_lost_item, ""), "break empty_list 5; 12");
  SAME(run(set("demo", "open", 4, 0, NULL), run_past_the_loop, "6"), "break open 4; step open 8; 12");
  SAME(run(set("demo", "open", 5, 0, NULL), skip_the_loop, ""), "break open 5; 0");

  answers = "";
  rt_set_error_handler(rt, on_error, NULL);
  FAILS(FN_RunApplication(rt, "demo", "fail", NULL), "Divide by zero");
  SAME(notes(), "error 1; asked open 9; error 1");
  CHECK(rt_stop_debug(rt) && FN_RuntimeDestroy(rt));
  return end();
}

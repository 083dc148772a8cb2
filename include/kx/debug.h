/* Debugging: breakpoints, watchpoints, steps and expressions. The rules are in run.h, variables in values.h.
 *
 * A debugger attaches to a runtime and then runs an application or calls a script in it. It is called back on that
 * thread while the script is stopped, and its return value says how to continue. A script is named by its class and
 * slot (classes.h); lines count from the script's first. */
#ifndef KX_DEBUG_H
#define KX_DEBUG_H
#include <stddef.h>
#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef struct FNRuntime FNRuntime;
typedef struct OBValue OBValue;
typedef struct OBVariable OBVariable;
typedef uint32_t OBClass;

enum RTStopReason {
  RT_AT_BREAKPOINT = 1,
  RT_AFTER_STEP = 2,
  RT_VALUE_CHANGED = 3,
  RT_ASKED = 4,      /* by debugbreak(), or by an error that the error handler has just got */
  RT_LEFT_SCRIPT = 5 /* a step has led out of the outermost script; there is no place */
};

typedef struct RTStop {
  int reason;
  int32_t id; /* of the breakpoint or watchpoint, else 0 */
  OBClass type;
  uint16_t slot;
  uint32_t line;
  const char *class_name, *routine;
} RTStop;

enum RTAnswer {
  RT_GO_ON = 1,
  RT_STOP = 2, /* ends the run; ignored at a stop with RT_ASKED */
  RT_STEP_INTO = 3,
  RT_STEP_OVER = 4,
  RT_STEP_OUT = 5,
  RT_RUN_TO_LINE = 6
};

typedef struct RTDebugger {
  int (*on_break)(FNRuntime*, const RTStop*, void* context);
  void (*on_watch_end)(FNRuntime*, int32_t id, void* context); /* its variable or object is gone; may be null */
  void* context;
} RTDebugger;

/* Call it between runs. It ends the runtime's objects and resets its variables. */
int rt_start_debug(FNRuntime*, const RTDebugger*);
int rt_stop_debug(FNRuntime*); /* a running script is stopped */
int rt_stop_at_next_line(FNRuntime*);

/* ---- Breakpoints and watchpoints, at any time while a debugger is attached */

typedef struct RTBreakpoint {
  OBClass type;
  uint16_t slot;         /* an inherited script is the ancestor's, for all its descendants */
  uint32_t line;         /* it moves to the one with code at or before it, otherwise to the first */
  uint32_t pass_count;   /* stop only at every n-th hit */
  const char* condition; /* an expression; one that can't be evaluated counts as true */
} RTBreakpoint;

int32_t rt_breakpoint(FNRuntime*, const RTBreakpoint*); /* its id */
int rt_clear_breakpoint(FNRuntime*, int32_t id);
int rt_is_line_executable(FNRuntime*, OBClass, uint16_t slot, uint32_t line);

int32_t rt_create_watchpoint(FNRuntime*, const OBVariable*); /* its id; it stops at the line after a change */
int rt_delete_watchpoint(FNRuntime*, int32_t id);

/* ---- While a script is stopped */

/* Any expression that the script could have in that place. On failure, the error has the compiler's or the runtime's
 * text. The script doesn't notice, and no breakpoint is hit meanwhile. */
OBValue* ob_cm_evaluate_expression(FNRuntime*, const char* expression);

const RTStop* ob_get_call_stack(FNRuntime*, size_t* count); /* the innermost call first; `reason` and `id` are 0 */
const RTStop* ob_get_current_stack_location(FNRuntime*);
/* The first hides the innermost calls, so that variables and expressions are their caller's. The second shows them
 * again, as continuing does. They fail if there aren't that many. */
int ob_dbg_pop_call_stack_ntimes(FNRuntime*, uint32_t count);
int ob_dbg_push_call_stack_ntimes(FNRuntime*, uint32_t count);

int rt_set_run_to_line(FNRuntime*, uint32_t line);   /* for the answer RT_RUN_TO_LINE */
int rt_set_pcode_to_line(FNRuntime*, uint32_t line); /* go on there, if it is within the same try statements */

/* ---- A trace of what the runtime's scripts do, like those that scripts can write: docs/tracing.md. No debugger
 * needed. */

enum OBTraceTimer { OB_TIMER_NONE = 1, OB_TIMER_CLOCK = 2, OB_TIMER_PROCESS = 3, OB_TIMER_THREAD = 4 };
enum OBTraceKind {
  OB_TRACE_ROUTINES = 1,
  OB_TRACE_LINES = 2, /* and routines */
  OB_TRACE_ESQL = 4,
  OB_TRACE_CREATE = 5,
  OB_TRACE_DESTROY = 6,
  OB_TRACE_USER = 7, /* on by default */
  OB_TRACE_ERRORS = 8,
  OB_TRACE_COLLECT = 10
};

int ob_open_trace(FNRuntime*, const char* file, int timer);
int ob_enable_event_trace(FNRuntime*, int kind); /* between runs of the next two */
int ob_disable_event_trace(FNRuntime*, int kind);
int ob_begin_trace(FNRuntime*, const char* title);
int ob_end_trace(FNRuntime*);
int ob_trace_event(FNRuntime*, int32_t number, const char* text); /* a user event, as by traceuser() */
int ob_close_trace(FNRuntime*);

#ifdef __cplusplus
}
#endif
#endif

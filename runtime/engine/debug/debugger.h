// The debugger's interface: breakpoints, watchpoints, stepping. A debugger is called back on the session's own thread
// while the script stands still; its answer says how to go on.
#pragma once
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "runtime/model/session.h"

namespace kx {

// A value whose changes stop the script.
struct RT_WATCHPOINT {
  OBDATA* node = nullptr;        // what is watched, or the parameter whose reference leads there
  std::optional<uint32_t> item;  // if that is an array: the watched item, from 0
  OBDATA object;                 // the object whose field is watched, if any; emptied when the object dies
  bool of_object = false;
  OBDATA snapshot;     // its value when it was last compared
  uint32_t level = 0;  // if a routine's variable is watched: the routine's level of calls; else 0
  int32_t id = 0;
};

// A breakpoint, or a stop that is reported to the debugger. A stop without a group and line says that execution has
// left the outermost script.
struct RT_BREAK {
  uint16_t group = no_group;
  uint16_t type = 0;     // the class; no_class: any class of any group
  uint16_t routine = 0;  // in the class's list
  uint32_t line = 0;
  std::u16string condition;                   // an expression; one that can't be evaluated counts as true
  uint32_t pass_count = 0;                    // 3: stop at every third hit; 0: at each
  uint32_t hits = 0;                          // since the last stop here, for pass_count
  const RT_WATCHPOINT* watchpoint = nullptr;  // whose change caused the stop
  int32_t id = 0;
  ObThis* session = nullptr;

  bool left_script() const { return group == no_group && !line; }
};
constexpr int32_t step_break_id = 0x7FFFFFFF;  // a stop after a step; a watchpoint's stop has its negative id

// What the script does next; `stop` ends its run.
enum class DebugAnswer { go_on = 1, stop = 2, step_into = 3, step_over = 4, step_out = 5, run_to_line = 6 };

struct DebugCallbacks {
  DebugAnswer (*on_break)(const RT_BREAK&, void* data) = nullptr;
  void (*on_watch)(const RT_WATCHPOINT&, void* data) = nullptr;  // the watched variable or object is gone
  void* data = nullptr;
};

// ---- A debugger's session

void rt_start_debug(ObThis*, const DebugCallbacks&);
void rt_stop_at_next_line(ObThis*);  // the next line of any script
bool rt_stop_debug(ObThis*);         // halts a script that still runs. False without a debugger

struct BreakRequest {
  OB_CLASS_HNDL type = 0;
  uint16_t routine = 0;  // its number in the class's list; bit 15, which prototypes set for events, is ignored
  uint32_t line = 0;
  uint32_t pass_count = 0;
  std::u16string_view condition = {};
  int32_t id = 0;  // 0: a new breakpoint gets the next number, and clearing takes the first breakpoint at the place
};
// Sets a breakpoint, or clears one. For a line without code, the breakpoint stands at the last line with code before
// that line, or else at the routine's first line with code. False if there is no debugger, no such routine or no
// breakpoint to clear, or if a server that is told of it fails.
bool rt_breakpoint(ObThis*, const BreakRequest&, bool set = true);
bool rt_is_line_executable(ObThis*, OB_CLASS_HNDL type, uint16_t routine, uint32_t line);
void rt_InitBreakpointsForRun(ObThis*);  // hits are counted anew

// What is to be watched: a variable of a running routine, a field of an object, or any other variable. If this is an
// array, `item` says which item.
struct WatchTarget {
  std::optional<uint32_t> frame;     // how many callers up the routine is; `index` is its variable's number
  OB_OBJECT_BASE* object = nullptr;  // `index` is the field's number
  OBDATA* variable = nullptr;
  uint32_t index = 0;
  std::optional<uint32_t> item;  // from 0
};
// Null when there is nothing to watch. `remote_argument` is for the library that debugs remote components.
RT_WATCHPOINT* rt_create_watchpoint(ObThis*, const WatchTarget&, int32_t id = 0, uint32_t remote_argument = 0);
void rt_delete_watchpoint(ObThis*, RT_WATCHPOINT*);
RT_WATCHPOINT* rt_find_watchpoint_for_watchid(ObThis*, int32_t id);
RT_WATCHPOINT* rt_find_watchpoint_for_node(ObThis*, const OBDATA* node);

// ---- While a script stands still

// Goes on at another line of the running routine, if one begins there within the same try statements.
bool rt_set_pcode_to_line(ObThis*, uint32_t line);
void rt_set_run_to_line(ObThis*, uint32_t line);                   // of the same call, for the answer run_to_line
OBDATA* frame_variable(ObThis*, uint32_t depth, uint16_t number);  // null when there is none

// ob_dbg_pop_call_stack_ntimes hides the `count` innermost calls, so that their caller counts as the running routine
// for variables, expressions and places. ob_dbg_push_call_stack_ntimes shows `count` hidden calls again; all are shown
// again when the script goes on. Both answer false when there are fewer such calls.
bool ob_dbg_pop_call_stack_ntimes(ObThis*, uint32_t count);
bool ob_dbg_push_call_stack_ntimes(ObThis*, uint32_t count);
std::optional<RT_BREAK> ob_get_current_stack_location(ObThis*);  // none when no script runs

// Whether breakpoints and watchpoints are passed on to the components of a server; see remote_debug.h.
void set_remote_debugging(ObThis*, bool on);

// ---- For the rest of the runtime

int32_t rt_debug_break(ObThis*, uint32_t count);  // the function debugbreak
void rt_debugger_stop(ObThis*);                   // shows the debugger where the script stands, after an error
void rt_expire_local_watchpoints(ObThis*);        // called when the running routine ends

}  // namespace kx

// Debugging components that run in a server. That is the work of a library of its own, "kxscr100.dll", which is loaded
// when first needed; this is what passes between it and the debugger's interface.
#pragma once
#include "runtime/engine/debug/debugger.h"

namespace kx {

// The library's entries, by these names and with C linkage. Those for breakpoints answer 0 when all went well.
namespace remote_debug {
using Text = const char16_t*;
using dbg_InitTamrixDebug = int16_t(ObThis*, Text, uint16_t, Text, Text, Text);
// Components by the two parts of their names. `answer` may be set to a text that stays the library's.
using dbg_SetComponents = int16_t(ObThis*, const Text* first, const Text* second, uint32_t count, Text* answer);
using dbg_ReleaseTamrixDebug = int16_t(ObThis*);
using dbg_setRemoteBreakpoint = int32_t(ObThis*, const RT_BREAK*);
using dbg_unsetRemoteBreakpoint = int32_t(ObThis*, const RT_BREAK*);
using dbg_setRemoteWatchpoint = int32_t(const WatchTarget*, int32_t id, uint32_t argument);
using dbg_unsetRemoteWatchpoint = int32_t(int32_t id);
}  // namespace remote_debug

void* rt_remote_debug_entry(std::string_view name);  // null when the library or the entry is missing

// The entry's answer, or call_failed without it.
int32_t rt_remote_set_breakpoint(ObThis*, const RT_BREAK&);
int32_t rt_remote_unset_breakpoint(ObThis*, const RT_BREAK&);
int32_t rt_remote_set_watchpoint(int32_t id, const WatchTarget&, uint32_t argument);
int32_t rt_remote_unset_watchpoint(int32_t id);

// Natives that scripts declare themselves; the last one unloads the library.
int32_t rt_tamrixdebugsetup(ObThis*, uint32_t count);       // (string, uint, string, string, string)
int32_t rt_setselectedcomponents(ObThis*, uint32_t count);  // (string names[], ref string answer)
int32_t rt_tamrixdebugrelease(ObThis*, uint32_t count);
NativeFunction find_remote_debug_native(std::string_view name);

// A place by the names that mean the same on the other side.
struct NamedBreak {
  std::u16string class_name;
  std::u16string group_name;  // its library entry: "w_main.win"
  uint16_t routine = 0;
  uint32_t line = 0;
  int32_t id = 0;
  bool operator==(const NamedBreak&) const = default;
};
std::optional<RT_BREAK> rt_translateStringToBreak(ObThis*, const NamedBreak&);  // none: no such group or class
NamedBreak rt_translateBreakToString(ObThis*, const RT_BREAK&);

}  // namespace kx

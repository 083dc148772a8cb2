// Components that run in a server are debugged by a separate library, "kxscr100.dll", which is loaded when first
// needed. This file declares the library's functions, and the functions by which the debugger's interface and scripts
// call them.
#pragma once
#include "runtime/engine/debug/debugger.h"

namespace kx {

// The types of the library's functions, each under the function's name. The library's functions have C linkage. Its
// functions for breakpoints answer 0 when all went well.
namespace remote_debug {
using Text = const char16_t*;
// Only the library knows what these arguments mean. They come from a script, through rt_tamrixdebugsetup.
using dbg_InitTamrixDebug = int16_t(ObThis*, Text, uint16_t, Text, Text, Text);
// Hands over components by their names, such as "a:b", in two lists: `first` has the parts before the colons. The
// library may set `answer` to a text, which still belongs to the library.
using dbg_SetComponents = int16_t(ObThis*, const Text* first, const Text* second, uint32_t count, Text* answer);
using dbg_ReleaseTamrixDebug = int16_t(ObThis*);
using dbg_setRemoteBreakpoint = int32_t(ObThis*, const RT_BREAK*);
using dbg_unsetRemoteBreakpoint = int32_t(ObThis*, const RT_BREAK*);
// `argument` is whatever the debugger wants to tell the library.
using dbg_setRemoteWatchpoint = int32_t(const WatchTarget*, int32_t id, uint32_t argument);
using dbg_unsetRemoteWatchpoint = int32_t(int32_t id);
}  // namespace remote_debug

void* rt_remote_debug_entry(std::string_view name);  // null when the library or the function is missing

// These answer what the library's function answers, or call_failed when that function is missing.
int32_t rt_remote_set_breakpoint(ObThis*, const RT_BREAK&);
int32_t rt_remote_unset_breakpoint(ObThis*, const RT_BREAK&);
int32_t rt_remote_set_watchpoint(int32_t id, const WatchTarget&, uint32_t argument);
int32_t rt_remote_unset_watchpoint(int32_t id);

// Natives that scripts declare themselves. rt_tamrixdebugrelease unloads the library.
int32_t rt_tamrixdebugsetup(ObThis*, uint32_t count);       // (string, uint, string, string, string)
int32_t rt_setselectedcomponents(ObThis*, uint32_t count);  // (string names[], ref string answer)
int32_t rt_tamrixdebugrelease(ObThis*, uint32_t count);
NativeFunction find_remote_debug_native(std::string_view name);

// A breakpoint's place by names. A server understands names, but its classes have other numbers.
struct NamedBreak {
  std::u16string class_name;
  std::u16string group_name;  // the library entry with the class: "w_main.win"
  uint16_t routine = 0;       // its number in the class
  uint32_t line = 0;
  int32_t id = 0;
  bool operator==(const NamedBreak&) const = default;
};
std::optional<RT_BREAK> rt_translateStringToBreak(ObThis*, const NamedBreak&);  // none: no such group or class
NamedBreak rt_translateBreakToString(ObThis*, const RT_BREAK&);

}  // namespace kx

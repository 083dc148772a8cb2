/*
 * Turns the two parameters of a system event into typed arguments and runs the routine in the
 * given slot with them. The event number gives a kind, the kind selects a recipe, and the recipe
 * says for each argument which bits to take and which type to label them with. Text does not
 * travel in the parameters: lparam then holds a handle under which the string is looked up.
 */
#include "runtime/windows/marshal.h"

#include "runtime/engine/engine.h"
#include "runtime/values/values.h"
#include "runtime/windows/app_info.h"
#include "runtime/windows/events.h"

namespace kx {
namespace {

// Where an argument comes from: a whole parameter of the message, the low or high half of its low 32 bits, a text.
enum Source : uint8_t { none, w, w_low, w_high, l, l_low, l_high, text };
// The default source marks an unused place, so a recipe with fewer than three arguments needs no
// count.
struct Argument {
  Source from = none;
  uint16_t type = type_void;
};
struct Recipe {
  uint8_t kind;
  Argument arguments[3];
};

// Searched by kind, not indexed, so gaps such as 23 and 24 are allowed. Kind 0 must stay although
// it is empty: events without a system number use it and would otherwise not run.
constexpr Recipe recipes[] = {
    {0, {}},
    {1, {{w_low, type_boolean}}},
    {2, {{w, type_ulong}}},
    {3, {{w_low, type_character}}},
    {4, {{l, type_long}}},
    {5, {{w, type_long}}},
    {6, {{w, type_long}, {l, type_long}}},
    {7, {{w, type_ulong}, {l, type_long}}},
    {8, {{w, type_ulong}, {l_low, type_boolean}}},
    {9, {{w_low, type_boolean}, {l, type_ulong}}},
    {10, {{w, type_ulong}, {l_low, type_uint}}},
    {11, {{w_low, type_boolean}, {l_low, type_boolean}}},
    {12, {{w_low, type_uint}, {l_low, type_boolean}}},
    {13, {{l_low, type_uint}, {l_high, type_uint}}},
    {14, {{w, type_long}, {l_low, type_uint}, {l_high, type_integer}}},
    {15, {{w, type_long}, {l_low, type_uint}, {l_high, type_uint}}},
    {16, {{w, type_long}, {l_low, type_uint}, {l_high, type_boolean}}},
    {17, {{w_low, type_boolean}, {l_low, type_uint}, {l_high, type_uint}}},
    {18, {{w_low, type_boolean}, {l, type_long}}},
    {19, {{w, type_long}, {l_low, type_boolean}}},
    {20, {{text, type_string}}},
    {21, {{w, type_ulong}, {text, type_string}}},
    {22, {{w_low, type_boolean}, {text, type_string}}},
    {25, {{w_low, type_character}}},
    {32, {{w_low, type_uint}, {w_high, type_uint}, {l, type_long}}},
    {33, {{w_low, type_uint}, {w_high, type_uint}, {l, type_long}}},
    {34, {{w, type_long}, {l, type_long}}},
    {35, {{w_low, type_uint}, {w_high, type_uint}}},
    {46, {{l, type_long}, {w_low, type_uint}, {w_high, type_uint}}},
};

// With lparam 0x00050003, l_low gives 3 and l_high gives 5. Halves are zero-extended, so 0xFFFF
// stays 0x0000FFFF in the word even for type_integer.
OBDATA make_argument(ObThis* s, const Argument& a, uint32_t wparam, uint32_t lparam) {
  uint32_t word = 0;
  switch (a.from) {
    case none: break;
    case w: word = wparam; break;
    case w_low: word = uint16_t(wparam); break;
    case w_high: word = wparam >> 16; break;
    case l: word = lparam; break;
    case l_low: word = uint16_t(lparam); break;
    case l_high: word = lparam >> 16; break;
    case text: {
      // A handle that is not found gives a null string, so the event still runs with its full
      // number of arguments.
      const auto* value = handle_find<std::u16string>(HandleKind::text, lparam);
      return value ? node_string(s, *value) : node_null(type_string);
    }
  }
  return make_node(word, flags_of_type(a.type), a.type);
}

}  // namespace

uint32_t FN_MarshalEventArgs(ObThis* s, OB_OBJECT_BASE* object, uint64_t wparam, int64_t lparam, uint16_t system_event,
                             uint16_t slot) {
  if (!object) return call_went_wrong;
  const uint8_t kind = system_event == no_system_event ? 0 : FN_SysEvtArgKind(system_event);
  const auto recipe = std::find_if(std::begin(recipes), std::end(recipes), [kind](const Recipe& r) { return r.kind == kind; });
  if (recipe == std::end(recipes)) return call_not_run;          // only a live control knows the arguments
  std::vector<OBDATA> arguments;
  for (const Argument& a : recipe->arguments)
    if (a.from != none) arguments.push_back(make_argument(s, a, uint32_t(wparam), uint32_t(lparam)));
  const CallOptions event{.is_event = true};
  return rtRoutineExec(s, {object, {}}, slot, arguments, event);
}

}  // namespace kx

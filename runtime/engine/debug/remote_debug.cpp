// The way to the library that debugs components in a server.
#include "runtime/engine/debug/remote_debug.h"

#include <map>

#include "platform/library/modules.h"
#include "runtime/classes/classes.h"
#include "runtime/objmgr/groups/loader.h"
#include "runtime/values/values.h"

namespace kx {
namespace {

using namespace remote_debug;

// The library, loaded once for the process, and what has been looked up in it.
struct DebugLibrary {
  std::mutex mutex;  // guards the other members
  std::shared_ptr<Module> module;
  std::map<std::string, void*, std::less<>> entries;
};
DebugLibrary& debug_library() {
  static DebugLibrary* const library = new DebugLibrary;  // never destroyed
  return *library;
}

// The library's function of that name, with its type; or null.
#define ENTRY(name) reinterpret_cast<name*>(rt_remote_debug_entry(#name))

// Sets a native's result for the script, and says that the native has done its work.
int32_t answer(ObThis* s, int16_t result) {
  ot_set_return_val(s, node_integer(result));
  return 1;
}

// The two parts of a component's name, with colons between them; several colons count as one.
std::vector<std::u16string> pieces_of(std::u16string_view name) {
  std::vector<std::u16string> pieces;
  for (size_t at = name.find_first_not_of(u':'); at != name.npos && pieces.size() < 2;) {
    const size_t end = name.find(u':', at);
    pieces.emplace_back(name.substr(at, end - at));
    at = name.find_first_not_of(u':', end);
  }
  return pieces;
}

}  // namespace

void* rt_remote_debug_entry(std::string_view name) {
  DebugLibrary& library = debug_library();
  const std::lock_guard lock(library.mutex);
  if (!library.module) library.module = load_module(u"kxscr100.dll");
  if (!library.module) return nullptr;
  void*& entry = library.entries[std::string(name)];
  if (!entry) entry = library.module->find(name);
  return entry;
}

// ---- Breakpoints and watchpoints

int32_t rt_remote_set_breakpoint(ObThis* s, const RT_BREAK& place) {
  const auto entry = ENTRY(dbg_setRemoteBreakpoint);
  if (!entry) return call_failed;
  return entry(s, &place);
}

int32_t rt_remote_unset_breakpoint(ObThis* s, const RT_BREAK& place) {
  const auto entry = ENTRY(dbg_unsetRemoteBreakpoint);
  if (!entry) return call_failed;
  return entry(s, &place);
}

int32_t rt_remote_set_watchpoint(int32_t id, const WatchTarget& target, uint32_t argument) {
  const auto entry = ENTRY(dbg_setRemoteWatchpoint);
  if (!entry) return call_failed;
  return entry(&target, id, argument);
}

int32_t rt_remote_unset_watchpoint(int32_t id) {
  const auto entry = ENTRY(dbg_unsetRemoteWatchpoint);
  if (!entry) return call_failed;
  return entry(id);
}

// ---- Natives

int32_t rt_tamrixdebugsetup(ObThis* s, uint32_t) {
  const auto entry = ENTRY(dbg_InitTamrixDebug);
  if (!entry) return 0;
  bool null;
  const auto text = [&] { return std::u16string(string_argument(s, null)); };
  const std::u16string first = text();
  const uint16_t number = ot_get_uintarg(s, null);
  const std::u16string third = text();
  const std::u16string fourth = text();
  const std::u16string fifth = text();
  return answer(s, entry(s, first.c_str(), number, third.c_str(), fourth.c_str(), fifth.c_str()));
}

int32_t rt_setselectedcomponents(ObThis* s, uint32_t) {
  const auto entry = ENTRY(dbg_SetComponents);
  if (!entry) return 0;
  const OBDATA* list = ot_get_next_evaled_arg_no_convert(s);
  const OBDATA* target = ot_get_next_lvalue_arg(s);
  const bool has_names = list && list->is_array() && list->array;
  const uint32_t count = has_names ? list->array->count : 0;
  std::vector<std::vector<std::u16string>> names;  // the two lists point to these texts
  std::vector<Text> first;
  std::vector<Text> second;
  for (uint32_t i = 0; i < count; ++i) names.push_back(pieces_of(ot_get_string_value(*list->array->at(i))));
  for (const auto& pieces : names) {
    first.push_back(pieces.empty() ? nullptr : pieces[0].c_str());
    second.push_back(pieces.size() < 2 ? nullptr : pieces[1].c_str());
  }
  // For an empty list the library gets null.
  const Text* const first_parts = count ? first.data() : nullptr;
  const Text* const second_parts = count ? second.data() : nullptr;
  Text text = nullptr;
  const int16_t result = entry(s, first_parts, second_parts, count, &text);
  if (text && target && target->is_reference()) ot_assign_ref_string(s, target->ref, text);
  return answer(s, result);
}

int32_t rt_tamrixdebugrelease(ObThis* s, uint32_t) {
  const auto entry = ENTRY(dbg_ReleaseTamrixDebug);
  if (entry) answer(s, entry(s));
  DebugLibrary& library = debug_library();
  const std::lock_guard lock(library.mutex);
  library.entries.clear();
  library.module.reset();
  return entry != nullptr;  // without the function, the call fails
}

NativeFunction find_remote_debug_native(std::string_view name) {
  if (name == "rt_tamrixdebugsetup") return rt_tamrixdebugsetup;
  if (name == "rt_setselectedcomponents") return rt_setselectedcomponents;
  if (name == "rt_tamrixdebugrelease") return rt_tamrixdebugrelease;
  return nullptr;
}

// ---- Places by name

std::optional<RT_BREAK> rt_translateStringToBreak(ObThis* s, const NamedBreak& named) {
  const std::u16string library = ob_find_lib_of_group(s, named.group_name);
  const OB_GROUP_DATA* group = library.empty() ? nullptr : ob_loader_open_group(s, library, named.group_name);
  const uint16_t type = group ? ob_type_reference(*group, named.class_name) : no_class;
  if (type == no_class) return {};
  return RT_BREAK{
      .group = group->id, .type = type, .routine = named.routine, .line = named.line, .id = named.id, .session = s};
}

NamedBreak rt_translateBreakToString(ObThis* s, const RT_BREAK& place) {
  NamedBreak named;
  named.class_name = ob_class_name(s, class_handle(place.group, place.type));
  if (place.group < s->group_table.size()) named.group_name = s->group_table[place.group].name;
  named.routine = place.routine;
  named.line = place.line;
  named.id = place.id;
  return named;
}

}  // namespace kx

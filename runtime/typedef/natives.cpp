// Finds natives, which are the functions in C++ behind built-in classes, by library and alias.
//
// The build writes natives.inc from the declarations of those classes, with a row for each native: NATIVE, or QUICK if
// it has a quick form, too; GUARDED if some sessions may not call it; ELSEWHERE if a feature's library has it. Each
// table here takes the rows that it needs.
#include "runtime/typedef/natives.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <utility>

#include "platform/library/modules.h"
#include "platform/text/text.h"
#include "runtime/engine/debug/remote_debug.h"
#include "runtime/classes/groups.h"
#include "runtime/model/rights.h"
#include "runtime/objmgr/sessions/hosted.h"
#include "runtime/sql/synchronization.h"
#include "runtime/typedef/typedef.h"
#include "runtime/values/values.h"

namespace kx {

// Without a body for one of these functions, the linker reports an error.
#define NATIVE(name) int32_t name(ObThis*, uint32_t);
#define QUICK(name) NATIVE(name) bool name(QuickCall);
#define GUARDED(name, restrictions, refused_as) NATIVE(name)
#define ELSEWHERE(name, declared, library, restrictions, refused_as)
#include "runtime/typedef/natives.inc"
#undef NATIVE
#undef QUICK
#undef GUARDED
#undef ELSEWHERE

// Natives for the table `declared_by_scripts` that no header declares.
int32_t fnListAnsiLibraryEntries(ObThis*, uint32_t);
int32_t fnGetKXLBinaryType(ObThis*, uint32_t);
int32_t ot_SetExternalEventHandler(ObThis*, uint32_t);
int32_t ot_mem_dbg_nextGeneration(ObThis*, uint32_t);
int32_t ot_mem_dbg_dumpLeaks(ObThis*, uint32_t);
int32_t ot_mem_dbg_dumpHeap(ObThis*, uint32_t);

namespace {

// The natives in this library. A native that isn't for every session is only handed out behind a function that checks
// the session's right first, so that no caller can forget the check. The check takes little time beside what such a
// native does, such as opening a file.
const Native own_natives[] = {
#define NATIVE(name) {#name, name},
#define QUICK(name) {#name, name, name},  // two functions of that name: the usual form and the quick one
#define GUARDED(name, restrictions, refused_as) \
  {#name,                                       \
   [](ObThis* s, uint32_t count) { return refused_when_secured(s, refused_as, restrictions) ? 0 : name(s, count); }},
#define ELSEWHERE(name, declared, library, restrictions, refused_as)
#include "runtime/typedef/natives.inc"
#undef NATIVE
#undef QUICK
#undef GUARDED
#undef ELSEWHERE
};

// Natives that no built-in class has. Scripts that want one declare it as an external function.
constexpr Native declared_by_scripts[] = {{"fnGetKXLBinaryType", fnGetKXLBinaryType},
                                          {"fnListAnsiLibraryEntries", fnListAnsiLibraryEntries},
                                          {"ob_extern_dump_group", ob_extern_dump_group},
                                          {"ot_SetExternalEventHandler", ot_SetExternalEventHandler},
                                          {"ot_mem_dbg_dumpHeap", ot_mem_dbg_dumpHeap},
                                          {"ot_mem_dbg_dumpLeaks", ot_mem_dbg_dumpLeaks},
                                          {"ot_mem_dbg_nextGeneration", ot_mem_dbg_nextGeneration},
                                          {"ot_system_memory", ot_system_memory},
                                          {"rt_debug_export", rt_debug_export}};

// A native that lies in a feature's library.
struct FeatureNative {
  const char* name;
  const char16_t* declared;    // the library that compiled groups name
  const char16_t* library;     // the feature's library, which has the native
  uint32_t restrictions;       // sessions with one of these can't call it
  const char16_t* refused_as;  // what the error calls the native
};

constexpr FeatureNative elsewhere[] = {
#define NATIVE(name)
#define QUICK(name)
#define GUARDED(name, restrictions, refused_as)
#define ELSEWHERE(name, declared, library, restrictions, refused_as) \
  {#name, declared, library, restrictions, refused_as},
#include "runtime/typedef/natives.inc"
#undef NATIVE
#undef QUICK
#undef GUARDED
#undef ELSEWHERE
};

// The row of that name in a sorted table; null when there is none.
template <class Row>
const Row* find_row(std::span<const Row> rows, std::string_view name) {
  const auto found = std::ranges::lower_bound(rows, name, {}, [](const Row& r) { return std::string_view(r.name); });
  if (found == rows.end() || found->name != name) return nullptr;
  return &*found;
}

// Features export a table of their natives, which spares an export for each.
NativeForms find_in_table(const Module& module, const std::string& name) {
  void* const fill_table = module.find("kx_natives");
  if (!fill_table) return {};
  NativeTable table;
  reinterpret_cast<void (*)(NativeTable&)>(fill_table)(table);
  const Native* const row = find_row(table, name);
  if (!row) return {};
  return {row->function, row->quick};
}

// An export of that name, or else a row of the library's table. The library stays loaded once a function is found.
NativeForms find_in_library(std::u16string_view library, const std::string& name) {
  const std::shared_ptr<Module> module = load_module(library);
  if (!module) return {};
  NativeForms native{reinterpret_cast<NativeFunction>(module->find(name))};
  if (!native.usual) native = find_in_table(*module, name);
  if (native.usual) keep_loaded(module);
  return native;
}

// ---- Gates. Each native of a feature has one: a function of this library that stands for it, so that the feature is
// only loaded when the native is first called.

// The functions of the natives that were called so far, in the order of `elsewhere`; null for the others.
std::atomic<NativeFunction> behind_gate[std::size(elsewhere)];

// The first call of a native, which loads its library. From then on its gate knows the function.
[[gnu::noinline]] int32_t open_gate(ObThis* s, uint32_t count, size_t number) {
  const FeatureNative& wanted = elsewhere[number];
  const NativeFunction function = find_in_library(wanted.library, wanted.name).usual;
  if (function) {
    behind_gate[number] = function;
    return function(s, count);
  }
  const std::u16string library = wanted.library;
  if (load_module(library)) {
    rt_error(s, err_external_call, to_utf16(wanted.name));
    return 0;
  }
  // Compiled groups can name another library than the one that has the native. People have to look for the latter.
  const bool is_the_declared = wanted.declared == library + u".dll";
  const std::u16string missing = is_the_declared ? wanted.declared : u"lib" + library + u".so";
  rt_error(s, err_external_library, missing_library(missing));
  return 0;
}

template <size_t number>
int32_t gate(ObThis* s, uint32_t count) {
  constexpr FeatureNative wanted = elsewhere[number];
  if (wanted.restrictions && refused_when_secured(s, wanted.refused_as, wanted.restrictions)) return 0;
  const NativeFunction function = behind_gate[number];
  if (function) return function(s, count);
  return open_gate(s, count, number);
}

template <size_t... numbers>
constexpr auto make_gates(std::index_sequence<numbers...>) {
  return std::array<NativeFunction, sizeof...(numbers)>{gate<numbers>...};
}
constexpr auto gates = make_gates(std::make_index_sequence<std::size(elsewhere)>());

// Null when no feature has the native.
const FeatureNative* find_elsewhere(std::u16string_view library, std::string_view name) {
  const FeatureNative* const row = find_row<FeatureNative>(elsewhere, name);
  if (!row || !same_name(library, row->declared)) return nullptr;
  return row;
}

}  // namespace

// The list has all functions with a quick form, by the names that scripts use.
bool may_be_quick(std::u16string_view function) {
  static constexpr std::u16string_view names[] = {
#include "runtime/typedef/quick_functions.inc"
  };
  return std::ranges::any_of(names, [&](std::u16string_view name) { return same_name(function, name); });
}

// For a native that is about to be called: its library is loaded now, so most natives of features are called without a
// gate.
NativeForms load_native(std::u16string_view library, std::u16string_view alias) {
  const std::string name = to_utf8(alias);
  const FeatureNative* const in_feature = find_elsewhere(library, name);
  const bool needs_gate = in_feature && in_feature->restrictions;  // the gate asks for the right at each call
  if (in_feature && !needs_gate) {
    const NativeForms found = find_in_library(in_feature->library, name);
    if (found.usual) return found;
  }
  if (same_name(library, builtin_library)) {
    const Native* const row = find_row<Native>(own_natives, name);
    if (row) return NativeForms{row->function, row->quick};
  }
  return NativeForms{find_native(library, alias)};
}

// For a native that may never be called. If a feature has the native, this answers its gate.
NativeFunction find_native(std::u16string_view library, std::u16string_view alias) {
  const std::string name = to_utf8(alias);
  if (const FeatureNative* row = find_elsewhere(library, name)) return gates[size_t(row - elsewhere)];
  if (!same_name(library, builtin_library)) return find_in_library(library, name).usual;
  if (const Native* row = find_row<Native>(own_natives, name)) return row->function;
  if (const Native* row = find_row<Native>(declared_by_scripts, name)) return row->function;
  if (const NativeFunction synchronization = find_synchronization_native(name)) return synchronization;
  return find_remote_debug_native(name);
}

NativeFunction ot_get_dll_funcptr_by_name(ObThis* s, std::u16string_view library, std::u16string_view alias) {
  if (const NativeFunction function = find_native(library, alias)) return function;
  if (same_name(library, builtin_library) || load_module(library)) rt_error(s, err_external_call, alias);
  else rt_error(s, err_external_library, missing_library(library));
  return nullptr;
}

}  // namespace kx

// The built-in classes as machine code: natives of this library, forwarders to natives of its sibling libraries, and
// the few scripts of these classes as functions. The build writes the rows and the scripts, from builtin/. Rows hold no
// addresses, so that a program which never runs machine code has nothing to relocate for them.
#include <array>
#include <utility>

#include "runtime/sql/sql.h"
#include "runtime/typedef/binding.h"
#include "runtime/typedef/ids/fluxobject.h"
#include "runtime/typedef/typedef.h"
#include "runtime/values/values.h"

namespace kx {

GroupIndex typedef_index;  // the number, in all sessions, of the group that has all built-in classes

namespace {

// The frame of a built-in script, with a step for each kind of statement that such scripts consist of. Each statement
// stands in a line of its own, so that errors can tell the line. A step answers whether the script goes on; after
// anything that can raise an error, check() tells that.
class Statements : public RoutineFrame {
 public:
  // `lines_before` is 1 for a function, which has a header before its first statement, and 0 for an event.
  Statements(ObThis* s, uint16_t lines_before) : RoutineFrame(s, typedef_index) { line = lines_before; }

  // FUNCTION()
  bool call(uint16_t slot) { return begin() && invoke(self(), slot); }
  // FUNCTION(classname())
  bool call_with_class_name(uint16_t slot) {
    if (!call(ids::fluxobject::function::classname)) return false;
    OBDATA name = std::exchange(result(), {});  // taken out, since the next call puts its own result there
    return invoke(self(), slot, {&name, 1});
  }
  // FUNCTION(this.FIELD), which can change the field
  bool call_with_field(uint16_t slot, uint32_t field) {
    if (!begin()) return false;
    const OBDATA reference = ob_instance_fldupdate_refpkt(session_, self(), field);
    OBDATA argument = node_borrowed(reference);
    invoke(self(), slot, {&argument, 1});
    free_ref_package(session_, reference.ref);
    return check();
  }
  // this.FIELD = FUNCTION()
  bool store_result(uint32_t field, uint16_t slot) { return call(slot) && store(field, result()); }
  // this.FIELD = PARAMETER
  bool store_argument(uint32_t field, uint32_t index) {
    const OBDATA* argument = variable(index);
    return begin() && check(argument != nullptr) && store(field, *argument);
  }
  // disconnect using this;
  bool disconnect() {
    const bool done = begin() && check(rtdb_stop(session_, self()));
    tell_what_waited(session_);
    return done;
  }
  // return this.FIELD
  int32_t answer_field(uint32_t field) {
    if (!begin()) return error_tail();
    return finish(ob_get_field(self(), field));
  }

 private:
  // Goes to the next line. False after an error, if the script has no object.
  bool begin() {
    ++line;
    return self();
  }
  bool store(uint32_t field, const OBDATA& value) {
    if (!self()) return false;
    RefPackage* const place = ot_build_field_refpak(session_, self(), field, /*notify=*/true);
    ot_assign_ref_any(session_, place, node_borrowed(value));
    free_ref_package(session_, place);
    return check();
  }
};

// A function of another library by name.
struct Export {
  uint32_t library;  // both are offsets in export_names
  uint32_t name;
};

// What stands in a slot: a native of this library, the forwarder to a function of another library, or a script.
struct MethodRow {
  enum Kind : uint8_t { native, forwarder, script };
  uint16_t slot;
  Kind kind;
  uint16_t number;  // among the exports, or the scripts
};

// The scripts by number; tables.inc has a specialization for each.
template <size_t number>
int32_t typdef_method_body(ObThis*, uint32_t);

// Has export_names, exports (the forwarders' first), forwarder_count, script_count, the scripts, method_rows and
// class_records.
#include "runtime/typedef/tables.inc"

// ---- Functions of the sibling libraries, which are looked for when they are first called

std::atomic<NativeFunction> BoundFunctionCache[forwarder_count];

// Calls the function of another library. A halted run ends the calling routine, too, so it counts as a failure.
[[gnu::noinline]] int32_t forward(ObThis* s, uint32_t count, size_t number) {
  const GroupScope scope(s, typedef_index);  // until the end, class numbers mean built-in classes
  NativeFunction function = BoundFunctionCache[number];
  if (!function) {
    const Export& wanted = exports[number];
    function =
        ot_get_dll_funcptr_by_name(s, to_utf16(export_names + wanted.library), to_utf16(export_names + wanted.name));
    if (function) BoundFunctionCache[number] = function;
  }
  const int32_t status = function ? function(s, count) : 0;
  if (function && !s->engine.halt_flag()) return status;
  if (!s->engine.pending_exception) rt_error(s, err_machine_code);
  return 0;
}

// Natives know nothing but their session and arguments, so each function needs a forwarder of its own.
template <size_t number>
int32_t typdef_fwd(ObThis* s, uint32_t count) {
  return forward(s, count, number);
}

// ---- The tables

// All rows with their functions, after an empty one. The two arrays are filled by assignments, which `filled` lists:
// initialised arrays would be copies of tables with addresses, each of which costs time when the program starts.
template <size_t... forwarders, size_t... scripts>
std::vector<NativeMethodRecord> make_methods(std::index_sequence<forwarders...>, std::index_sequence<scripts...>) {
  std::array<NativeFunction, forwarder_count> forwarder;
  std::array<NativeFunction, script_count> script;
  [[maybe_unused]] const bool filled[] = {(forwarder[forwarders] = typdef_fwd<forwarders>, true)...,
                                          (script[scripts] = typdef_method_body<scripts>, true)...};
  std::vector<NativeMethodRecord> methods(1);  // the empty one; class_records counts it, too
  const auto function_of = [&](const MethodRow& row) {
    switch (row.kind) {
      case MethodRow::script: return script[row.number];
      case MethodRow::forwarder: return forwarder[row.number];
      default: return find_native(builtin_library, to_utf16(export_names + exports[row.number].name));
    }
  };
  for (const MethodRow& row : method_rows) methods.push_back({row.slot, function_of(row)});
  return methods;
}

}  // namespace

void getVtableInfo__typedef(ObThis* s, uint16_t group, const TypedefGroupDescriptor** answer) {
  // The methods are never freed, since the descriptor refers to them until the process ends.
  static const auto* const methods = new std::vector(
      make_methods(std::make_index_sequence<forwarder_count>(), std::make_index_sequence<script_count>()));
  static const TypedefGroupDescriptor descriptor{.methods = *methods, .classes = class_records};
  *answer = &descriptor;
  register_machine_code_group(s, typedef_index, group);
}

}  // namespace kx

// Stored procedures that a class derived from transaction declares as its functions.
#include "runtime/classes/classes.h"
#include "runtime/engine/external.h"
#include "runtime/sql/transactions.h"
#include "runtime/values/values.h"

namespace kx {
namespace {

constexpr uint32_t no_procedures = 25006, no_arrays = 25007, bad_argument = 20510, not_connected = 25708;

bool can_pass(uint16_t type) {
  return type < type_code_count && type != type_void && type != type_cursor && type != type_dbproc;
}

// Arguments passed by reference are read and, afterwards, written where they belong.
struct Call {
  std::vector<db::Argument> arguments;
  std::vector<OutputVariable> places;    // without a variable for what only goes in
  std::deque<std::u16string> texts;
};

// False after an error.
bool add_argument(ObThis* s, Call& call, const OBDATA& argument, const db::Capabilities& can,
                  const std::u16string& name) {
  RefPackage* const place = argument.is_reference() ? argument.ref : nullptr;
  const OBDATA* value = place ? ot_ref_place(s, *place) : &argument;
  if (!value) return false;
  const uint16_t type = place && place->type != type_any ? place->type : value->type;
  if (value->is_array()) return rt_error(s, no_arrays, name), false;
  if (!can_pass(type) || (type == type_blob && !can.blob_arguments)) return rt_error(s, bad_argument, name), false;
  call.arguments.push_back({database_value(*value, call.texts), database_type(type), place != nullptr});
  call.places.push_back({place, nullptr});
  return true;
}

bool write_back(ObThis* s, const Call& call) {
  std::vector<OutputVariable> variables;
  std::vector<db::Value> values;
  for (size_t i = 0; i < call.places.size(); ++i) {
    if (!call.places[i].variable) continue;
    variables.push_back(call.places[i]);
    values.push_back(call.arguments[i].value);
  }
  std::vector<OBDATA> made = script_values(s, variables, values);
  return store(s, variables, made);
}

}  // namespace

bool ot_run_rpcfunccall(ObThis* s, OB_OBJECT_BASE* object, OB_GROUP_DATA& group, uint16_t,
                        const OB_PROTOTYPE& prototype, ArgumentList list, Slot& result) {
  const std::u16string name(prototype_name(group, prototype));
  const std::u16string_view alias = prototype.alias == no_offset ? u"" : group.types.names.text(prototype.alias);
  Transaction* t = rtdb_transaction_resolve(s, object);
  if (!t) return rt_error(s, not_connected), false;
  db::Connection& connection = *t->connection;
  if (!connection.capabilities().procedures) return rt_error(s, no_procedures), false;
  Call call;
  for (uint32_t i = 0; i < list.count; ++i) {
    const auto* argument = reinterpret_cast<const std::byte*>(list.nodes) + i * list.stride;
    if (!add_argument(s, call, *reinterpret_cast<const OBDATA*>(argument), connection.capabilities(), name)) return false;
  }
  const uint16_t type = prototype.return_type;
  if (type != type_void && !can_pass(type)) return rt_error(s, bad_argument, name), false;
  db::Argument answer{.type = database_type(type), .output = true};
  const db::Outcome& outcome = connection.call(alias.empty() ? name : alias, call.arguments, type ? &answer : nullptr);
  const bool done = take_status(object, outcome, false);
  OBDATA value = done && type ? script_value(s, answer.value, type) : node_null(type);
  result.set(value);
  if (type == type_decimal) ot_free_val_ptr(value);                // the slot has a copy
  return !done || write_back(s, call);
}

}  // namespace kx

// Stored procedures that a class derived from transaction declares as its functions.
#include "runtime/classes/classes.h"
#include "runtime/classes/info.h"
#include "runtime/engine/calls/external.h"
#include "runtime/sql/transactions.h"
#include "runtime/typedef/ids/types.h"
#include "runtime/values/values.h"

namespace kx {
namespace {

// Whether a value of this type can be an argument or a result.
bool can_pass(uint16_t type) {
  if (type == type_void || type == type_cursor || type == type_dbproc) return false;
  return type < type_code_count;
}

// The arguments of a call. Those passed by reference are read and, afterwards, written where they belong.
struct Call {
  std::vector<db::Argument> arguments;
  std::vector<OutputVariable> places;       // one for each argument, without a variable for what only goes in
  std::forward_list<std::u16string> texts;  // texts that the arguments refer to, and that scripts don't have
};

bool can_pass(const ScriptArray& array) {
  const uint16_t type = array.item_type();
  if (type == type_blob || type == type_character || type == type_any) return false;
  return array.dimensions == 1 && can_pass(type);
}

// Adds an argument in the database's form. False after an error.
bool add_argument(ObThis* s, Call& call, const OBDATA& argument, const db::Capabilities& can,
                  const std::u16string& name) {
  RefPackage* const place = argument.is_reference() ? argument.ref : nullptr;
  const OBDATA* value = place ? referred_place(s, *place) : &argument;
  if (!value) return false;
  uint16_t type = value->type;
  if (place && place->type != type_any) type = place->type;
  call.places.push_back({.variable = place});

  if (value->is_array()) {
    if (!can.array_arguments) {
      rt_error(s, err_no_array_arguments, name);
      return false;
    }
    if (!value->array || !can_pass(*value->array)) {
      rt_error(s, err_argument_type, name);
      return false;
    }
    std::vector<db::Value> items;
    for (uint32_t i = 0; i < value->array->count; ++i)
      items.push_back(database_value(*value->array->at(i), call.texts));
    call.arguments.push_back(
        {.type = database_type(value->array->item_type()), .output = place != nullptr, .items = std::move(items)});
    return true;
  }
  const bool is_refused_blob = type == type_blob && !can.blob_arguments;
  if (is_refused_blob || !can_pass(type)) {
    rt_error(s, err_argument_type, name);
    return false;
  }
  call.arguments.push_back(
      {.value = database_value(*value, call.texts), .type = database_type(type), .output = place != nullptr});
  return true;
}

// A bounded array takes as many items as it has room for, an unbounded one all.
OBDATA array_value(ObThis* s, const ScriptArray& old, std::span<const db::Value> items) {
  ScriptArray* array;
  if (old.unbounded) array = ot_array_create_unbounded(s, old.item_class(), old.empty.flags, items.size());
  else array = ot_copy_array(s, old);
  if (!array) return node_array(nullptr, old.item_type());  // too many items, which has raised an error
  for (uint32_t i = 0; i < array->count && i < items.size(); ++i)
    ot_set_lvalue(s, *array->at(i), script_value(s, items[i], array->item_type()));
  return node_array(array, array->item_type());
}

// Gives the variables what the procedure has made of them.
bool write_back(ObThis* s, const Call& call) {
  Outputs values;
  for (size_t i = 0; i < call.places.size(); ++i) {
    RefPackage* variable = call.places[i].variable;
    if (!variable) continue;
    const db::Argument& argument = call.arguments[i];
    const OBDATA& old = *referred_place(s, *variable);  // no script has run since it was read
    if (argument.items) values.add(call.places[i], array_value(s, *old.array, *argument.items));
    else values.add(call.places[i], script_value(s, argument.value, old.type));
  }
  return values.store(s);
}

}  // namespace

// Calls the procedure that the prototype declares. False after an error.
bool ot_run_rpcfunccall(ObThis* s, OB_OBJECT_BASE* object, OB_GROUP_DATA& group, const OB_PROTOTYPE& prototype,
                        ArgumentList list, Slot& result) {
  const std::u16string name(prototype_name(group, prototype));
  std::u16string_view called = name;  // in the database, which may know it by another name than scripts
  if (prototype.alias != no_offset) {
    const std::u16string_view alias = group.types.names.text(prototype.alias);
    if (!alias.empty()) called = alias;
  }

  Transaction* t = nullptr;
  if (ob_get_obinst_system_class(s, object) == ids::type::transaction) t = rtdb_transaction_resolve(s, object);
  if (!t) {
    rt_error(s, err_no_transaction);
    return false;
  }
  db::Connection& connection = *t->connection;
  if (!connection.capabilities().procedures) {
    rt_error(s, err_no_procedures);
    return false;
  }

  Call call;
  for (uint32_t i = 0; i < list.count; ++i) {
    if (!add_argument(s, call, list[i], connection.capabilities(), name)) return false;
  }
  const uint16_t type = prototype.return_type;
  if (type != type_void && !can_pass(type)) {
    rt_error(s, err_argument_type, name);
    return false;
  }

  db::Argument answer{.type = database_type(type), .output = true};
  const db::Outcome& outcome = connection.call(called, call.arguments, type != type_void ? &answer : nullptr);
  const bool done = rtdb_take_status(object, outcome, /*with_rows=*/false);
  OBDATA value = node_null(type);
  if (done && type != type_void) value = script_value(s, answer.value, type);
  result.set(value);
  if (type == type_decimal) ot_free_val_ptr(value);  // the slot has a copy
  return !done || write_back(s, call);  // a failure in the database is no error: scripts look at the status fields
}

}  // namespace kx

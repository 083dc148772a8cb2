// Dynamic SQL: statements whose text is made at run time. PREPARE puts the text into a staging area, and DESCRIBE tells
// in a description area what values it takes and gives. Both areas are objects of the script.
#include <algorithm>

#include "platform/text/errors.h"
#include "platform/text/text.h"
#include "runtime/sql/statements.h"
#include "runtime/typedef/ids/dynamicdescriptionarea.h"
#include "runtime/typedef/ids/dynamicstagingarea.h"
#include "runtime/values/values.h"

namespace kx {
namespace {

namespace staging_fields = ids::dynamicstagingarea;
namespace area_fields = ids::dynamicdescriptionarea;

// The values of the enumerated type parmtype. The description area has an array of inputs and one of outputs for each,
// in the same order; what is unknown goes to the strings.
// clang-format off
enum ParmType : uint16_t {
  typeunknown, typeinteger, typelong, typereal, typedouble, typedecimal, typestring, typeboolean, typeuint, typeulong,
  typedate, typetime, typedatetime, parm_types  // how many there are
};
// clang-format on
// The arrays stand one after the other, beginning with the integers.
uint16_t place_of_array(uint16_t type) { return (type ? type : uint16_t(typestring)) - typeinteger; }
uint16_t input_array(uint16_t type) { return area_fields::inintparm + place_of_array(type); }
uint16_t output_array(uint16_t type) { return area_fields::outintparm + place_of_array(type); }

// What scripts are told about a column, which decides on the array that its values go to.
ParmType parm_type(db::Type type) {
  switch (type) {
    case db::Type::real64:
    case db::Type::money: return typedouble;
    case db::Type::decimal: return typedecimal;
    case db::Type::integer:
    case db::Type::int32: return typelong;
    case db::Type::int16: return typeinteger;
    case db::Type::date: return typedate;
    case db::Type::time: return typetime;
    case db::Type::datetime: return typedatetime;
    case db::Type::boolean: return typeboolean;
    case db::Type::uint16: return typeuint;
    case db::Type::uint32: return typeulong;
    case db::Type::real32: return typereal;
    default: return typestring;
  }
}

// How many values the text wants.
size_t rtdb_count_parameter_markers(const SqlSource& source, std::u16string_view text) {
  return source.transaction->connection->markers(text).size();
}

std::u16string command_of(OB_OBJECT_BASE* staging) {
  return std::u16string(string_field(staging, staging_fields::command));
}

// ---- The description area's arrays

// The item of an array field, counted from 1; null when there is none, or damaged code has put another type there.
OBDATA* item(OB_OBJECT_BASE* area, uint16_t field, int32_t index) {
  ScriptArray* array = ob_get_array_field(area, field);
  if (!array || index < 1 || uint32_t(index) > array->count) return nullptr;
  OBDATA* const found = array->at(uint32_t(index - 1));
  const bool has_right_type = !found->is_array() && found->type == ob_get_field(area, field).type;
  if (!has_right_type) return nullptr;
  return found;
}

void reset_array(ObThis* s, OB_OBJECT_BASE* area, uint16_t field, size_t count) {
  if (OBDATA* place = ot_get_field_lv(s, area, field)) ot_reset_array(s, *place, uint32_t(count));
}

// All arrays of inputs get that many empty items, and so do those of outputs below. The fields with these arrays have
// numbers that follow each other.
void reset_inputs(ObThis* s, OB_OBJECT_BASE* area, size_t count) {
  ob_set_int_field(area, area_fields::numinputs, int16_t(count));
  for (uint16_t f = area_fields::inparmtype; f <= area_fields::indatetimeparm; ++f) reset_array(s, area, f, count);
}

void reset_outputs(ObThis* s, OB_OBJECT_BASE* area, size_t count) {
  for (uint16_t f = area_fields::outintparm; f <= area_fields::outdatetimeparm; ++f) reset_array(s, area, f, count);
}

void describe_outputs(ObThis* s, OB_OBJECT_BASE* area, std::span<const db::Column> columns) {
  ob_set_int_field(area, area_fields::numoutputs, int16_t(columns.size()));
  reset_array(s, area, area_fields::outparmtype, columns.size());
  for (int32_t number = 1; const db::Column& column : columns) {
    OBDATA* const type = item(area, area_fields::outparmtype, number);
    if (!type) break;
    ++number;
    type->u = parm_type(column.type);
    type->flags &= ~flag_null;
  }
}

// No array holds whole numbers of 64 bits: their digits are a string, and `getdynamicnumber` finds them as a double.
void give_large_numbers(OB_OBJECT_BASE* area, std::span<const db::Column> columns) {
  for (int32_t i = 1; i <= int32_t(columns.size()); ++i) {
    if (columns[i - 1].type != db::Type::int64) continue;
    const OBDATA* digits = item(area, area_fields::outstringparm, i);
    OBDATA* number = item(area, area_fields::outdoubleparm, i);
    if (!digits || !number) continue;
    number->d = parse_double(text_of(*digits));
    if (digits->is_null()) number->flags |= flag_null;
    else number->flags &= ~flag_null;
  }
}

// The values that the script has put into the area; null where there is none.
Inputs described_inputs(OB_OBJECT_BASE* area) {
  Inputs in;
  const int16_t count = ob_get_int_field(area, area_fields::numinputs);
  for (int32_t i = 1; i <= count; ++i) {
    const OBDATA* type = item(area, area_fields::inparmtype, i);
    const OBDATA* value = nullptr;
    if (type && type->u < parm_types) value = item(area, input_array(uint16_t(type->u)), i);
    in.add(value ? *value : node_null(type_string));
  }
  return in;
}

// Opens a cursor or runs a procedure for the text that was prepared in the staging area.
void open_dynamic(const SqlSource& source, const Compiled& cursor, OB_OBJECT_BASE* staging, Inputs in, Declared kind) {
  const std::u16string text = command_of(staging);
  if (!check_closed(source, cursor, kind)) return;
  if (in.size() != rtdb_count_parameter_markers(source, text)) {
    refuse_statement(source.object, err_parameter_mismatch);
    return;
  }
  rtdb_open_statement(source, cursor, text, std::move(in), kind, /*dynamic=*/true);
}

int32_t open_with_values(ObThis* s, HostVariables in, OB_OBJECT_BASE* staging, const OBDATA& variable, Declared kind) {
  const Compiled cursor(s, variable);
  if (!cursor) return damaged(s);
  const SqlSource source = staged_transaction(s, staging);
  if (source.transaction) open_dynamic(source, cursor, staging, Inputs(in), kind);
  return source.go_on;
}

int32_t open_described(ObThis* s, OB_OBJECT_BASE* staging, OB_OBJECT_BASE* area, const OBDATA& variable,
                       Declared kind) {
  const Compiled cursor(s, variable);
  if (!cursor) return damaged(s);
  const SqlSource source = staged_transaction(s, staging);
  if (!source.transaction) return source.go_on;
  if (!area) return rt_error(s, err_null_object);
  open_dynamic(source, cursor, staging, described_inputs(area), kind);
  return script_goes_on;
}

}  // namespace

// ---- The statements

int32_t rtdb_executeimmed(ObThis* s, std::u16string_view text, OB_OBJECT_BASE* transaction) {
  const SqlSource source = transaction_of(s, transaction);
  if (source.transaction) rtdb_run_statement(source, text, {});
  return source.go_on;
}

int32_t rtdb_prepare(ObThis* s, OB_OBJECT_BASE* staging, std::u16string_view text, OB_OBJECT_BASE* transaction) {
  if (!staging) return rt_error(s, err_null_object);
  const SqlSource source = transaction_of(s, transaction);
  if (!source.transaction) return source.go_on;
  ob_set_int_field(staging, staging_fields::numparms, int16_t(rtdb_count_parameter_markers(source, text)));
  set_string_field(staging, staging_fields::command, text.empty() ? u" " : text);
  ob_set_obinst_field(staging, staging_fields::currenttrans, transaction);
  rtdb_set_status(transaction, db::Outcome::done, err_none);
  return script_goes_on;
}

int32_t rtdb_describe(ObThis* s, OB_OBJECT_BASE* staging, OB_OBJECT_BASE* area) {
  const SqlSource source = staged_transaction(s, staging);
  if (!source.transaction) return source.go_on;
  if (!area) return rt_error(s, err_null_object);
  const std::u16string text = command_of(staging);
  db::Connection& connection = *source.transaction->connection;
  reset_inputs(s, area, rtdb_count_parameter_markers(source, text));
  std::vector<db::Column> columns;
  rtdb_set_status(source.object, db::Outcome::done, err_none);
  if (connection.capabilities().describe) {
    const db::Outcome& outcome = connection.describe(text, columns);
    if (!rtdb_take_status(source.object, outcome, /*with_rows=*/false)) columns.clear();
  }
  describe_outputs(s, area, columns);
  reset_outputs(s, area, columns.size());
  return script_goes_on;
}

int32_t rtdb_executedyn(ObThis* s, HostVariables in, OB_OBJECT_BASE* staging) {
  const SqlSource source = staged_transaction(s, staging);
  if (!source.transaction) return source.go_on;
  const std::u16string text = command_of(staging);
  // Without any values, it is left to the database whether the text can run.
  if (!in.empty() && in.size() != rtdb_count_parameter_markers(source, text))
    return refuse_statement(source.object, err_parameter_mismatch);
  rtdb_run_statement(source, text, Inputs(in));
  return script_goes_on;
}

int32_t rtdb_opendyn(ObThis* s, HostVariables in, OB_OBJECT_BASE* staging, const OBDATA& cursor) {
  return open_with_values(s, in, staging, cursor, Declared::cursor);
}
int32_t rtdb_execdynproc(ObThis* s, HostVariables in, OB_OBJECT_BASE* staging, const OBDATA& procedure) {
  return open_with_values(s, in, staging, procedure, Declared::procedure);
}
int32_t rtdb_opendynwithdesc(ObThis* s, OB_OBJECT_BASE* staging, OB_OBJECT_BASE* description, const OBDATA& cursor) {
  return open_described(s, staging, description, cursor, Declared::cursor);
}
int32_t rtdb_execdynwithdesc(ObThis* s, OB_OBJECT_BASE* staging, OB_OBJECT_BASE* description, const OBDATA& procedure) {
  return open_described(s, staging, description, procedure, Declared::procedure);
}

int32_t rtdb_fetchwithdesc(ObThis* s, uint32_t statement, OB_OBJECT_BASE* staging, OB_OBJECT_BASE* area,
                           const OBDATA& variable) {
  const Compiled fetch(s, statement);
  const Compiled cursor(s, variable);
  if (!fetch || !cursor) return damaged(s);
  if (!area) return rt_error(s, err_null_object);
  const SqlSource source = staged_transaction(s, staging);
  if (!source.transaction || !rtdb_fetch_supported(source, fetch.record)) return source.go_on;
  OpenStatement* open = rtdb_find_statement(source, cursor, Declared::cursor);
  if (!open) return script_goes_on;
  if (!open->result && !open->columns) return refuse_statement(source.object, err_no_descriptor);

  // The area is described anew, since the next result of a procedure may have other columns.
  std::vector<db::Column> columns(open->columns);  // without a result, only how many there were is known
  if (open->result) columns = open->result->columns();
  const ScriptArray* values = ob_get_array_field(area, area_fields::outintparm);
  if (!values || values->count != columns.size()) reset_outputs(s, area, columns.size());
  describe_outputs(s, area, columns);

  // The row goes into the arrays as if their items were the variables of a FETCH.
  std::vector<OutputVariable> outputs;
  for (uint32_t i = 0; i < columns.size(); ++i) {
    const uint16_t array = output_array(parm_type(columns[i].type));
    outputs.push_back({.variable = ot_build_field_item_refpak(s, area, array, i)});
  }
  open->outputs = outputs;  // only for this row: every FETCH gives the cursor new ones
  const int32_t go_on = rtdb_fetch_row(s, source, *open, fetch.record);
  for (const OutputVariable& out : outputs) free_ref_package(s, out.variable);
  give_large_numbers(area, columns);
  return go_on;
}

// ---- Functions of the description area

namespace {

// The area whose function runs, and the number of the item that is asked for.
struct Asked {
  OB_OBJECT_BASE* area;  // null: the function's answer is null, too
  int32_t index;
};
Asked asked(ObThis* s) {
  bool null;  // whether the argument is null
  const int32_t index = ot_get_intarg(s, null);
  return {null ? nullptr : ot_get_curr_obinst_expr(s), index};
}

// A date, time or datetime, from the array that has such values.
int32_t answer_moment(ObThis* s, uint16_t field, uint16_t type) {
  const auto [area, index] = asked(s);
  if (!area) {
    ot_set_null_return_val(s, type);
    return 1;
  }
  const OBDATA* value = nullptr;
  if (item(area, area_fields::outparmtype, index)) value = item(area, field, index);
  if (value && value->is_null()) ot_set_null_return_val(s, type);
  else return_date(s, value ? date_of(*value) : DateTime{}, type);
  return 1;
}

}  // namespace

// The item as a double, from the array that its column goes to.
int32_t fnGetDynamicNumber(ObThis* s, uint32_t) {
  const auto [area, index] = asked(s);
  if (!area) {
    ot_set_null_return_val(s, type_double);
    return 1;
  }
  const OBDATA* type = item(area, area_fields::outparmtype, index);
  const OBDATA* value = nullptr;
  if (type) {
    const uint64_t kind = type->u;
    const bool is_number = kind >= typeinteger && kind <= typeulong && kind != typestring;
    value = item(area, output_array(is_number ? uint16_t(kind) : uint16_t(typedouble)), index);
  }
  if (value && value->is_null()) {
    ot_set_null_return_val(s, type_double);
    return 1;
  }
  double number = 0;
  if (value && value->type == type_boolean) number = uint16_t(value->u) != 0;
  else if (value) number = ot_get_double_value(*value);
  ot_set_return_val(s, node_double(number));
  return 1;
}

int32_t fnGetDynamicString(ObThis* s, uint32_t) {
  const auto [area, index] = asked(s);
  if (!area) {
    ot_set_null_return_val(s, type_string);
    return 1;
  }
  const OBDATA* value = item(area, area_fields::outstringparm, index);
  if (value && value->is_null()) ot_set_null_return_val(s, type_string);
  else return_string(s, value ? text_of(*value) : std::u16string_view());
  return 1;
}

int32_t fnGetDynamicDate(ObThis* s, uint32_t) { return answer_moment(s, area_fields::outdateparm, type_date); }
int32_t fnGetDynamicTime(ObThis* s, uint32_t) { return answer_moment(s, area_fields::outtimeparm, type_time); }
int32_t fnGetDynamicDateTime(ObThis* s, uint32_t) {
  return answer_moment(s, area_fields::outdatetimeparm, type_datetime);
}

// (number, value): the value goes into the array of its type, and the type into `inparmtype`.
int32_t fnSetDynamicParm(ObThis* s, uint32_t) {
  const auto [area, index] = asked(s);
  if (!area) {
    ot_set_null_return_val(s, type_integer);
    return 1;
  }
  constexpr std::pair<uint16_t, ParmType> known[] = {
      {type_integer, typeinteger}, {type_long, typelong},       {type_real, typereal},
      {type_double, typedouble},   {type_decimal, typedecimal}, {type_string, typestring},
      {type_boolean, typeboolean}, {type_uint, typeuint},       {type_ulong, typeulong},
      {type_date, typedate},       {type_time, typetime},       {type_datetime, typedatetime}};
  const OBDATA* value = ot_get_next_evaled_arg(s);
  uint16_t type = typeunknown;
  if (value && !value->is_array() && item(area, area_fields::inintparm, index)) {
    const auto found = std::ranges::find(known, value->type, &std::pair<uint16_t, ParmType>::first);
    if (found != std::end(known)) type = found->second;

    // All arrays have an item for each input. One that a script has shortened grows again, as its item is wanted for
    // writing.
    const uint32_t place = uint32_t(index - 1);
    if (ot_get_field_item_lv(s, area, area_fields::inparmtype, place)) {
      OBDATA* const kept = item(area, area_fields::inparmtype, index);
      if (kept) kept->u = type;
    }
    if (type != typeunknown) {
      OBDATA* const target = ot_get_field_item_lv(s, area, input_array(type), place);
      if (target) ot_set_lvalue(s, *target, node_borrowed(*value));
    }
  }
  ot_set_return_val(s, node_integer(type ? 1 : -1));
  return 1;
}

}  // namespace kx

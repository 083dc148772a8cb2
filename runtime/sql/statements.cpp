// Statements that run once: SELECT ... INTO, INSERT, UPDATE, DELETE, and those for blobs.
#include "runtime/sql/statements.h"

#include <algorithm>

#include "platform/db/driver.h"
#include "platform/text/errors.h"

namespace kx {

void rtdb_bind_types(db::Statement& result, std::span<const OutputVariable> outputs, std::vector<db::Type>& types) {
  types.clear();
  for (const OutputVariable& out : outputs) types.push_back(database_type(out.variable->type));
  result.bind(types);
}

bool rtdb_run_statement(const SqlSource& source, std::u16string_view text, Inputs in, db::StatementPtr* result) {
  db::Connection& connection = *source.transaction->connection;
  text = in.build_sql_text(connection, text);
  return statement_done(source.object, connection.execute(text, in, result));
}

// The first row goes into the variables, also when there are more of them.
int32_t rtdb_select(ObThis* s, uint32_t statement, HostVariables in, HostVariables out, OB_OBJECT_BASE* object) {
  const Compiled outer(s, statement);
  if (!outer) return damaged(s);
  const Compiled inner(s, outer.record.inner);  // the SELECT without its INTO
  std::vector<OutputVariable> outputs;
  if (!inner || !outer.outputs(out, outputs)) return damaged(s);
  const SqlSource source = transaction_of(s, object);
  if (!source.transaction) return source.go_on;
  db::StatementPtr result;
  if (!rtdb_run_statement(source, inner.text(), Inputs(in), &result) || !result) return script_goes_on;
  if (result->columns().size() != outputs.size()) return refuse_statement(object, err_column_mismatch);
  std::vector<db::Type> types;
  rtdb_bind_types(*result, outputs, types);
  if (!rtdb_take_status(object, result->fetch())) return script_goes_on;
  Outputs values(s, outputs, result->row());

  // There should be no second row. If there is, scripts have the first one and an error.
  const db::Outcome& next = result->fetch();
  if (next.ok()) refuse_statement(object, err_several_rows);
  else if (next.has_failed()) rtdb_take_status(object, next);
  result = nullptr;  // the statement ends first, since storing the values can run scripts
  return values.store(s);
}

int32_t execute_change(ObThis* s, uint32_t statement, HostVariables in, OB_OBJECT_BASE* object) {
  const Compiled compiled(s, statement);
  if (!compiled) return damaged(s);
  const SqlSource source = transaction_of(s, object);
  if (!source.transaction) return source.go_on;
  rtdb_run_statement(source, compiled.text(), Inputs(in));
  return script_goes_on;
}

// "selectblob" and "updateblob" are words of scripts only: the database gets the verb without "blob".
static std::u16string plain_text(std::u16string_view text, std::u16string_view verb) {
  constexpr size_t blob = std::u16string_view(u"blob").size();
  return std::u16string(verb).append(text.substr(std::min(text.size(), verb.size() + blob)));
}

// The first value of the first row goes into a blob variable.
int32_t rtdb_selectblob(ObThis* s, uint32_t statement, HostVariables in, HostVariables out, OB_OBJECT_BASE* object) {
  const Compiled outer(s, statement);
  if (!outer) return damaged(s);
  const Compiled inner(s, outer.record.inner);  // without its INTO
  std::vector<OutputVariable> outputs;
  if (!inner || !outer.outputs(out, outputs) || outputs.empty()) return damaged(s);
  const SqlSource source = transaction_of(s, object);
  if (!source.transaction) return source.go_on;
  const RefPackage& variable = *outputs[0].variable;
  const bool is_blob = variable.type == type_blob && !(variable.flags & flag_array);
  if (!is_blob) return refuse_statement(object, err_no_blob_variable);
  // A second variable can only be the blob's indicator.
  if (outputs.size() == 2) outputs[0].indicator = outputs[1].variable;
  outputs.resize(1);
  db::StatementPtr result;
  const bool done = rtdb_run_statement(source, plain_text(inner.text(), u"select"), Inputs(in), &result);
  if (!done || !result) return script_goes_on;
  std::vector<db::Type> types;
  rtdb_bind_types(*result, outputs, types);
  const db::Outcome& outcome = result->fetch();
  if (outcome.status == db::Outcome::no_row) {  // SELECTBLOB has a code of its own for this
    rtdb_set_status(object, db::Outcome::no_row, db::code_no_value, /*rows=*/0, u"");
    return script_goes_on;
  }
  if (!rtdb_take_status(object, outcome)) return script_goes_on;
  Outputs values(s, outputs, result->row());
  result = nullptr;  // as in rtdb_select
  return values.store(s);
}

int32_t rtdb_updateblob(ObThis* s, uint32_t statement, HostVariables in, OB_OBJECT_BASE* object) {
  const Compiled compiled(s, statement);
  if (!compiled || in.empty()) return damaged(s);
  const SqlSource source = transaction_of(s, object);
  if (!source.transaction) return source.go_on;
  const OBDATA& blob = in[0].node;
  if (blob.type != type_blob || blob.is_array()) return refuse_statement(object, err_no_blob_variable);
  if (blob.is_null() || bytes_of(blob).empty()) return refuse_statement(object, err_updateblob_empty);
  rtdb_run_statement(source, plain_text(compiled.text(), u"update"), Inputs(in));
  return script_goes_on;
}

}  // namespace kx

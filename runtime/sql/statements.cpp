// Statements that run once: SELECT ... INTO, INSERT, UPDATE, DELETE, and those for blobs.
#include "runtime/sql/statements.h"

#include "runtime/values/values.h"

namespace kx {

void ask_for(db::Statement& result, std::span<const OutputVariable> outputs, std::vector<db::Type>& types) {
  types.clear();
  for (const OutputVariable& out : outputs) types.push_back(database_type(out.variable->type));
  result.bind(types);
}

// The first row goes into the variables, also when there are more of them.
int32_t rtdb_select(ObThis* s, uint32_t statement, HostVariables in, HostVariables out, OB_OBJECT_BASE* object) {
  const Compiled outer(s, statement);
  if (!outer) return damaged(s);
  const Compiled inner(s, outer.record.inner);
  std::vector<OutputVariable> outputs;
  if (!inner || !outer.outputs(out, outputs)) return damaged(s);
  if (!object) return rt_error(s, err_null_object);
  Transaction* t = rtdb_transaction_resolve(s, object);
  if (!t) return 1;
  db::StatementPtr result;
  if (!statement_done(object, t->connection->execute(inner.text(), Inputs(in), &result)) || !result) return 1;
  if (result->columns().size() != outputs.size()) return set_status(object, -1, 25705), 1;
  std::vector<db::Type> types;
  ask_for(*result, outputs, types);
  if (!take_status(object, result->fetch())) return 1;
  std::vector<OBDATA> values = script_values(s, outputs, result->row());
  const db::Outcome& next = result->fetch();
  if (next.ok()) set_status(object, -1, 25706);
  else if (next.status != 100) take_status(object, next);
  result = nullptr;
  return store(s, outputs, values);
}

namespace {

// "selectblob" and "updateblob" are words of scripts only.
std::u16string plain_text(std::u16string_view text, std::u16string_view verb) {
  return std::u16string(verb).append(text.substr(std::min(text.size(), text.find(u' '))));
}

int32_t change(ObThis* s, OB_OBJECT_BASE* object, std::u16string_view text, HostVariables in) {
  if (!object) return rt_error(s, err_null_object);
  if (Transaction* t = rtdb_transaction_resolve(s, object)) {
    statement_done(object, t->connection->execute(text, Inputs(in)));
  }
  return 1;
}

}  // namespace

int32_t rtdb_change(ObThis* s, uint32_t statement, HostVariables in, OB_OBJECT_BASE* object) {
  const Compiled compiled(s, statement);
  return compiled ? change(s, object, compiled.text(), in) : damaged(s);
}

int32_t rtdb_selectblob(ObThis* s, uint32_t statement, HostVariables in, HostVariables out, OB_OBJECT_BASE* object) {
  const Compiled outer(s, statement);
  if (!outer) return damaged(s);
  const Compiled inner(s, outer.record.inner);
  std::vector<OutputVariable> outputs;
  if (!inner || !outer.outputs(out, outputs) || outputs.empty()) return damaged(s);
  if (!object) return rt_error(s, err_null_object);
  Transaction* t = rtdb_transaction_resolve(s, object);
  if (!t) return 1;
  if (outputs[0].variable->type != type_blob) return set_status(object, -1, 25716), 1;
  if (outputs.size() == 2) outputs[0].indicator = outputs[1].variable;
  outputs.resize(1);
  db::StatementPtr result;
  const std::u16string text = plain_text(inner.text(), u"select");
  if (!statement_done(object, t->connection->execute(text, Inputs(in), &result)) || !result) return 1;
  std::vector<db::Type> types;
  ask_for(*result, outputs, types);
  if (!take_status(object, result->fetch())) return 1;
  std::vector<OBDATA> values = script_values(s, outputs, result->row());
  result = nullptr;
  return store(s, outputs, values);
}

int32_t rtdb_updateblob(ObThis* s, uint32_t statement, HostVariables in, OB_OBJECT_BASE* object) {
  const Compiled compiled(s, statement);
  if (!compiled || in.empty()) return damaged(s);
  if (!object) return rt_error(s, err_null_object);
  if (!rtdb_transaction_resolve(s, object)) return 1;
  const OBDATA& blob = in[0].node;
  if (blob.type != type_blob || blob.is_array()) return set_status(object, -1, 25716), 1;
  if (blob.is_null() || bytes_of(blob).empty()) return set_status(object, -1, 25717), 1;
  return change(s, object, plain_text(compiled.text(), u"update"), in);
}

}  // namespace kx

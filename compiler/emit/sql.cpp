// The code of embedded SQL: host variables, the transaction, and the record with the statement's text.
//
// Host variables are those that a statement names with a colon: inputs, and after `into` outputs. A dynamic statement
// gets its text when the script runs, from a staging area, which is an object such as sqlsa.
#include "compiler/emit/emit.h"
#include "compiler/parse/parser.h"

namespace kx::compiler {

namespace {

// The instruction for insert, update, delete and updateblob. `at_cursor`: `where current of NAME`.
Opcode opcode_of_change(SqlStatement::Kind kind, bool at_cursor) {
  switch (kind) {
    case SqlStatement::update_blob: return SM_DBUPDATEBLOB;
    case SqlStatement::insert: return SM_DBINSERT;
    case SqlStatement::update: return at_cursor ? SM_DBUPDATEWITHCURS : SM_DBUPDATE;
    default: return at_cursor ? SM_DBDELETEWITHCURS : SM_DBDELETE;
  }
}

}  // namespace

// Writes an instruction that needs only a transaction besides what is on the stack already.
void CodeWriter::sql_for_transaction(const SqlStatement& s, Opcode op) {
  push_transaction(s.transaction, s.place.line);
  code_.add(op);
}

void CodeWriter::sql(SqlStatement& s) {
  using Kind = SqlStatement::Kind;
  switch (s.kind) {
    case Kind::connect: return sql_for_transaction(s, SM_DBSTART);
    case Kind::disconnect: return sql_for_transaction(s, SM_DBSTOP);
    case Kind::commit: return sql_for_transaction(s, SM_DBCOMMIT);
    case Kind::rollback: return sql_for_transaction(s, SM_DBROLLBACK);
    case Kind::declare_cursor:
    case Kind::declare_procedure: return sql_declare(s);
    case Kind::select:
    case Kind::select_blob: return sql_select(s);
    case Kind::insert:
    case Kind::update:
    case Kind::remove:
    case Kind::update_blob: return sql_change(s);
    case Kind::execute_immediate: push_text(s.source); return sql_for_transaction(s, SM_DBEXECUTEIMMED);
    case Kind::prepare:
      push_object(s.staging, "dynamicstagingarea", u"'prepare'");
      push_text(s.source);
      return sql_for_transaction(s, SM_DBPREPARE);
    case Kind::describe:
      push_object(s.staging, "dynamicstagingarea", u"'describe'");
      push_object(s.descriptor, "dynamicdescriptionarea", u"'describe ... into'");
      return code_.add(SM_DBDESCRIBE);
    default: return sql_of_cursor(s);
  }
}

// The statements open, execute, fetch and close.
void CodeWriter::sql_of_cursor(SqlStatement& s) {
  using Kind = SqlStatement::Kind;
  const auto cursor = s.cursor ? find_cursor(s.cursor, s.place.line) : std::nullopt;
  if (!cursor) {
    if (s.kind == Kind::execute && !s.descriptor) return sql_execute_staged(s);  // the name is that of a staging area
    errors_.add(s.place.line, u"there is no cursor or procedure '%s'", s.cursor ? s.cursor->text : std::u16string());
    if (s.cursor) errors_.about(s.cursor->text);
    return;
  }
  if (s.kind == Kind::open || s.kind == Kind::execute) return sql_open(s, *cursor);
  if (s.kind == Kind::fetch) return sql_fetch(s, *cursor);
  push_cursor(*cursor);
  push_transaction_or_staging(s, *cursor);
  code_.add(SM_DBCLOSE);
}

// ---- Statement records

namespace {

// Adds data to the group's constants, where the database runtime looks for statements. Answers the offset of the data.
// The bit pool_of_group in it says that the offset isn't one in the routine's own constants.
uint32_t sql_constant(ConstPool& group, const void* data, PoolKind kind, size_t size, uint16_t count = 1) {
  return ob_add_const_data(group, data, kind, count, size) | pool_of_group;
}

// An indicator holds 0 or -1 once a row has been found, and this before.
constexpr int16_t nothing_found = 1;

uint32_t add_record(ConstPool& group, const SqlRecord& r) { return sql_constant(group, &r, pool_cursor, sizeof r); }

// Adds the statement's text to a record, with the places of its host variables.
uint32_t add_text_record(ConstPool& group, const SqlStatement& s, SqlRecord record) {
  const std::span<uint16_t> markers = s.markers;  // two numbers for each input
  record.text = add_text(group, s.text) | pool_of_group;
  record.inputs = uint16_t(markers.size() / 2);
  if (!markers.empty()) {
    record.markers = sql_constant(group, markers.data(), pool_u16_list, markers.size_bytes(), uint16_t(markers.size()));
  }
  return add_record(group, record);
}

}  // namespace

// A dynamic cursor or procedure gets its text when the script runs, so the record has none.
uint32_t declare_statement(ConstPool& group, const SqlStatement& s, bool dynamic, uint32_t identity) {
  SqlRecord record;
  record.name = add_text(group, s.cursor->text) | pool_of_group;
  record.declaration = add_text(group, s.declaration) | pool_of_group;
  record.identity = identity;
  if (!dynamic) return add_text_record(group, s, record);
  record.staged = staged_text;
  return add_record(group, record);
}

// A cursor or procedure that is declared in the script itself.
void CodeWriter::sql_declare(const SqlStatement& s) {
  if (check_.find_local(s.cursor)) {
    errors_.add(s.place.line, u"'%s' is declared in this script already", s.cursor->text);
    return;
  }
  const bool procedure = s.kind == SqlStatement::declare_procedure;
  const bool dynamic = check_.is_staging(s.staging);
  // For a procedure, `s.staging` can also be the name of a procedure in the database.
  if (s.staging && !procedure && !dynamic) {
    errors_.add(s.place.line, u"a cursor is declared for a select statement or a dynamic staging area such as sqlsa");
    return;
  }
  const uint32_t record = declare_statement(group_, s, dynamic, model_.next_identity());
  Local local{.name = s.cursor, .type = procedure ? type_dbproc : type_cursor, .sql = s.declaration};
  local.index = code_.cursor(s.cursor->text, procedure, record);
  check_.locals.push_back(local);
}

// ---- Statements with a text

// A select with `into`. It has two records: one about the variables, and the usual one with the text, to which the
// first one refers.
void CodeWriter::sql_select(SqlStatement& s) {
  if (s.outputs.empty()) {
    errors_.add(s.place.line, u"this select needs 'into' and variables with a colon to put its results in: into :name");
    return;
  }
  SqlRecord outer;
  const uint16_t out = push_outputs(s.outputs, outer);
  const uint16_t in = push_inputs(s.inputs);
  push_transaction(s.transaction, s.place.line);
  outer.inner = add_text_record(group_, s, /*record=*/{});
  const uint32_t record = add_record(group_, outer);
  code_.add32(s.kind == SqlStatement::select ? SM_DBSELECT : SM_DBSELECTBLOB, record, in, out);
  take_received();
}

// Insert, update, delete and updateblob. With `where current of NAME`, they change the row where that cursor is.
void CodeWriter::sql_change(SqlStatement& s) {
  const bool blob = s.kind == SqlStatement::update_blob;
  if (blob && s.inputs.empty()) {
    errors_.add(s.place.line, u"'updateblob' takes its value from a variable: set column = :name");
    return;
  }
  std::optional<Cursor> cursor;
  if (s.cursor) cursor = find_cursor(s.cursor, s.place.line);
  if (s.cursor && !cursor) {
    errors_.add(s.place.line, u"there is no cursor '%s'", s.cursor->text);
    return;
  }
  uint16_t in = push_inputs(s.inputs);
  if (cursor) {
    push_cursor(*cursor);
    push_transaction_or_staging(s, *cursor);
  } else {
    push_transaction(s.transaction, s.place.line);
  }
  const uint32_t record = add_text_record(group_, s, /*record=*/{});
  if (blob) --in;  // the instruction doesn't count the blob itself
  code_.add32(opcode_of_change(s.kind, cursor.has_value()), record, in);
}

// ---- Cursors and procedures

// The source of a cursor's or procedure's declaration. It is looked for among the locals, the variables of the file,
// and the fields of this object and of the objects around it. Empty when there is none.
std::u16string_view CodeWriter::declaration_of(Name cursor) {
  if (const Local* local = check_.find_local(cursor)) return local->sql;
  if (const auto shared = model_.find_shared(cursor)) return shared->sql;
  for (Type object = model_.self(); !object.is_void(); object = model_.enclosing(object)) {
    const Field* field = model_.find_field(object, cursor);
    if (field && !field->sql.empty()) return field->sql;
  }
  return {};
}

// Only the text of a declaration is kept, since it may stand in another script or class. It is parsed for each use: the
// statement that opens the cursor computes the inputs, and needs expressions of its own for that.
std::optional<CodeWriter::Cursor> CodeWriter::find_cursor(Name name, uint32_t line) {
  const std::u16string_view source = declaration_of(name);
  if (source.empty()) return std::nullopt;
  Expr* variable = arena_.make<Expr>();
  variable->kind = Expr::named;
  variable->name = name;
  variable->place.line = line;
  Errors ignored;  // these errors have been reported where the declaration stands
  Cursor cursor;
  cursor.declaration = Parser(names_, ignored, arena_, source, line).sql_declaration();
  if (!cursor.declaration) return std::nullopt;
  check_.value(variable);
  cursor.variable = variable;
  cursor.dynamic = check_.is_staging(cursor.declaration->staging);
  return cursor;
}

void CodeWriter::push_cursor(const Cursor& cursor) { push(*cursor.variable, cursor.variable->type); }

void CodeWriter::push_transaction_or_staging(const SqlStatement& s, const Cursor& cursor) {
  const SqlStatement& declaration = *cursor.declaration;
  if (cursor.dynamic) push_object(declaration.staging, "dynamicstagingarea", u"a dynamic cursor");
  else push_transaction(s.transaction ? s.transaction : declaration.transaction, s.place.line);
}

// Opens a cursor or executes a procedure. The inputs come from the declaration or, if the declaration is dynamic, from
// the variables after `using`.
void CodeWriter::sql_open(SqlStatement& s, const Cursor& cursor) {
  const bool procedure = cursor.declaration->kind == SqlStatement::declare_procedure;
  const bool executes = s.kind == SqlStatement::execute;
  if (procedure && !executes)
    return errors_.add(s.place.line, u"'%s' is a procedure: 'execute' runs it", s.cursor->text);
  if (executes && !procedure) return errors_.add(s.place.line, u"'%s' is a cursor: 'open' opens it", s.cursor->text);
  if (!cursor.dynamic) {
    if (!s.inputs.empty() || s.descriptor) {
      errors_.add(s.place.line, u"'%s' takes its values from its declaration, so it can't have 'using' here",
                  s.cursor->text);
      return;
    }
    push_cursor(cursor);
    push_transaction_or_staging(s, cursor);
    const uint16_t in = push_inputs(cursor.declaration->inputs);
    return code_.add(procedure ? SM_DBEXECUTE : SM_DBOPEN, in);
  }
  const uint32_t reference = add_record(group_, SqlRecord());  // an empty record: the staging area has the text
  if (s.descriptor) {
    push_object(s.descriptor, "dynamicdescriptionarea", u"'using descriptor'");
    push_cursor(cursor);
    push_transaction_or_staging(s, cursor);
    return code_.add32(procedure ? SM_DBEXECDYNWITHDESC : SM_DBOPENDYNWITHDESC, reference);
  }
  const uint16_t in = push_inputs(s.inputs);
  push_cursor(cursor);
  push_transaction_or_staging(s, cursor);
  code_.add32(procedure ? SM_DBEXECDYNPROC : SM_DBOPENDYN, reference, in);
}

void CodeWriter::sql_fetch(SqlStatement& s, const Cursor& cursor) {
  SqlRecord record;
  record.direction = s.direction;
  if (s.descriptor) {
    push_object(s.descriptor, "dynamicdescriptionarea", u"'using descriptor'");
    push_cursor(cursor);
    push_transaction_or_staging(s, cursor);
    return code_.add32(SM_DBFETCHWITHDESC, add_record(group_, record));
  }
  const uint16_t out = push_outputs(s.outputs, record);
  push_cursor(cursor);
  push_transaction_or_staging(s, cursor);
  code_.add32(SM_DBFETCH, add_record(group_, record), out);
  take_received();
}

// execute sqlsa using :a, :b
void CodeWriter::sql_execute_staged(SqlStatement& s) {
  push_object(s.staging, "dynamicstagingarea", u"'execute'");
  const uint16_t in = push_inputs(s.inputs);
  const uint32_t reference = add_record(group_, SqlRecord());  // an empty record, as in sql_open
  code_.add32(SM_DBEXECUTEDYN, reference, in);
}

// ---- What statements take from the stack

// Pushes an object that the statement works with. Reports an error if the object isn't of the given class.
void CodeWriter::push_object(Expr* e, const char* class_name, std::u16string_view what) {
  const Type t = check_.value(e);
  if (!t.known()) return;
  const auto wanted = model_.find_class(names_.name_of(class_name));
  if (!t.is_object() || (wanted && !model_.descends(t, *wanted))) {
    errors_.add(e->place.line, u"%s needs a %s, not %s", what, class_name, check_.type_text(t));
    return;
  }
  push(*e, t);
}

// Pushes the transaction that `using` names, else the application's own, sqlca.
void CodeWriter::push_transaction(Expr* named, uint32_t line) {
  Expr* e = named;
  if (!e) {
    e = arena_.make<Expr>();
    e->kind = Expr::named;
    e->name = names_.name_of("sqlca");
    e->place.line = line;
  }
  push_object(e, "transaction", u"this SQL statement");
}

void CodeWriter::push_text(Expr* e) {
  if (check_.value_for(e, type_string, u"a statement's text")) push(*e, type_string);
}

// Whether a host variable can hold the value of a column. Reports an error if it can't.
bool CodeWriter::fits_a_column(const Expr& e) {
  const auto can_hold = [](const Type& type) {
    if (type.is_array) return type.is_character_array();
    if (type.is_object()) return false;
    return type.id != type_cursor && type.id != type_dbproc && type.id != type_objhandle;
  };
  if (can_hold(e.type)) return true;
  errors_.add(e.place.line, u"a host variable holds the value of one column, not %s", check_.type_text(e.type));
  return false;
}

uint16_t CodeWriter::push_inputs(std::span<HostVariable> inputs) {
  for (HostVariable& input : inputs) {
    if (input.indicator)
      errors_.add(input.indicator->place.line, u"only variables after 'into' have an indicator: use setnull()");
    if (check_.value(input.value).known() && fits_a_column(*input.value)) push(*input.value, input.value->type);
  }
  return uint16_t(inputs.size());
}

// How errors name a host variable: an item has the name of its array.
static const std::u16string& name_of(const Expr& variable) {
  const Expr* named = &variable;
  while (named->kind == Expr::index) named = named->left;
  return named->name->text;
}

// Whether a statement can fill in both the variable and its indicator. Reports an error if it can't.
bool CodeWriter::check_output(HostVariable& output) {
  if (!check_.target(output.value) || !fits_a_column(*output.value)) return false;
  if (set_by_call(*output.value)) {
    errors_.add(output.value->place.line, u"'%s' is a property, which a statement can't fill in: use a variable",
                name_of(*output.value));
    return false;
  }
  if (!output.indicator) return true;
  if (!check_.target(output.indicator)) return false;
  if (set_by_call(*output.indicator)) {
    errors_.add(output.indicator->place.line, u"'%s' is a property, which can't be an indicator: use a variable",
                name_of(*output.indicator));
    return false;
  }
  if (output.indicator->type.id == type_integer && !output.indicator->type.is_array) return true;
  errors_.add(output.indicator->place.line, u"the indicator '%s' must be an integer", name_of(*output.indicator));
  return false;
}

// Hidden variables take the place of some host variables, which get their values when the statement has found a row:
// - items of structures that an array would have to make first, since an array doesn't grow for a row that isn't there
// - ref parameters that are indicators: the runtime releases the references of all indicators, but that of a parameter
//   belongs to this script's caller
void CodeWriter::receive_later(HostVariable& output) {
  Expr* const value_later = place_in_new_structure(*output.value);
  Expr* const indicator_later = output.indicator ? place_in_new_structure(*output.indicator) : nullptr;
  const bool of_caller =
      output.indicator && output.indicator->binding && output.indicator->binding->kind == Binding::reference;
  if (!value_later && !indicator_later && !of_caller) return;
  Expr* const found = new_hidden_variable(type_integer);
  assign(*found, *check_.number(output.value->place, nothing_found));
  if (value_later) {
    output.value = new_hidden_variable(value_later->type);
    received_.push_back({value_later, output.value, found});
  }
  if (output.indicator) received_.push_back({indicator_later ? indicator_later : output.indicator, found, found});
  output.indicator = found;
}

void CodeWriter::take_received() {
  for (const Received& each : received_) {
    const PCode::Label next = code_.label();
    push_test(*each.found, Act::less, *check_.number(each.place->place, nothing_found));
    code_.jump(SM_JUMPFALSE, next);
    assign(*each.place, *each.value);
    code_.place(next);
  }
  received_.clear();
}

// Pushes the variables after `into` as references, each followed by its indicator, if it has one: an integer that
// tells whether the value is null. Answers how many references there are.
uint16_t CodeWriter::push_outputs(std::span<HostVariable> outputs, SqlRecord& record) {
  bool fine = true;
  for (HostVariable& output : outputs) fine &= check_output(output);
  if (!fine) return 0;
  for (HostVariable& output : outputs) receive_later(output);
  std::vector<uint16_t> flags;  // sql_release and sql_has_indicator of each variable
  uint16_t count = 0;
  for (const HostVariable& output : outputs) {
    ++count;
    flags.push_back(push_reference(*output.value) ? sql_release : 0);
    if (!output.indicator) continue;
    ++count;
    flags.back() |= sql_has_indicator;
    push_reference(*output.indicator);
  }
  record.outputs = sql_constant(group_, flags.data(), pool_u16_list, flags.size() * 2, uint16_t(flags.size()));
  record.columns = uint16_t(outputs.size());
  return count;
}

}  // namespace kx::compiler

// Embedded SQL: takes the operands and hands them to the database runtime.
#include "runtime/engine/handlers/handlers.h"
#include "runtime/engine/slow.h"
#include "runtime/sql/sql.h"
#include "runtime/trace/trace.h"
#include "runtime/typedef/ids/types.h"
#include "runtime/values/values.h"

namespace kx {
namespace {

OB_OBJECT_BASE* object_in(const Slot& slot) {
  const bool has_object = slot.node.is_object() && !slot.node.is_null();
  return has_object ? slot.node.object : nullptr;
}

// The object that a statement describes its columns or parameters in. The database runtime writes to its arrays without
// checking its class, so an object of any other class counts as none.
OB_OBJECT_BASE* description_in(ObThis* s, const Slot& slot) {
  OB_OBJECT_BASE* const object = object_in(slot);
  if (!object) return nullptr;
  const OB_CLASS_HNDL description = class_handle(s->typedef_group_id, ids::type::dynamicdescriptionarea);
  return object_is_a(s, object, description) ? object : nullptr;
}

// Before each handler below stands what lies on the stack for it, the lowest first. `in` are the values that go into
// the statement, `out` references to the variables that it fills. `source` is the transaction object of a cursor or, if
// it is a dynamic one, its staging area.
//
// The operands of most instructions are the reference to the statement's record, op[1] and op[2], and then how many
// values `in` and `out` have. An instruction without such a record has the number of values in op[1].

// The reference to the statement's record; see runtime/sql/sql.h.
uint32_t statement_of(const uint16_t* op) { return op[1] | uint32_t(op[2]) << 16; }

// Releases what lies on the stack from `first` on, and hands on what the statement has answered.
int32_t finish(ObThis* s, Slot* first, Slot* top, int32_t result) {
  tell_what_waited(s);
  for (; first != top; ++first) drop_temporary_with_object(s, *first);
  return result;
}

// transaction
template <int32_t (*statement)(ObThis*, OB_OBJECT_BASE*)>
int32_t on_transaction(ObThis* s, Slot* top, const uint16_t*) {
  return finish(s, top - 1, top, statement(s, object_in(top[-1])));
}

// out, in, transaction
template <int32_t (*statement)(ObThis*, uint32_t, HostVariables, HostVariables, OB_OBJECT_BASE*)>
int32_t select(ObThis* s, Slot* top, const uint16_t* op) {
  Slot* in = top - 1 - op[3];
  Slot* out = in - op[4];
  return finish(s, out, top, statement(s, statement_of(op), {in, op[3]}, {out, op[4]}, object_in(top[-1])));
}

// in, transaction
int32_t change_rows(ObThis* s, Slot* top, const uint16_t* op) {
  Slot* in = top - 1 - op[3];
  return finish(s, in, top, execute_change(s, statement_of(op), {in, op[3]}, object_in(top[-1])));
}

// blob, in, transaction
int32_t update_blob(ObThis* s, Slot* top, const uint16_t* op) {
  Slot* in = top - 2 - op[3];  // the blob counts as the first of the list
  return finish(s, in, top, rtdb_updateblob(s, statement_of(op), {in, op[3] + 1u}, object_in(top[-1])));
}

// in, cursor, source
int32_t change_at(ObThis* s, Slot* top, const uint16_t* op) {
  Slot* in = top - 2 - op[3];
  return finish(s, in, top, execute_change_at(s, statement_of(op), {in, op[3]}, object_in(top[-1]), top[-2].node));
}

// ---- Cursors and procedures

// cursor, transaction, in
template <int32_t (*statement)(ObThis*, HostVariables, OB_OBJECT_BASE*, const OBDATA&)>
int32_t open(ObThis* s, Slot* top, const uint16_t* op) {
  Slot* in = top - op[1];
  return finish(s, in - 2, top, statement(s, {in, op[1]}, object_in(in[-1]), in[-2].node));
}

// out, cursor, source
int32_t fetch(ObThis* s, Slot* top, const uint16_t* op) {
  Slot* out = top - 2 - op[3];
  return finish(s, out, top, rtdb_fetch(s, statement_of(op), {out, op[3]}, object_in(top[-1]), top[-2].node));
}

// cursor, source
int32_t close(ObThis* s, Slot* top, const uint16_t*) {
  return finish(s, top - 2, top, rtdb_close(s, object_in(top[-1]), top[-2].node));
}

// ---- Dynamic SQL

// text, transaction
int32_t execute_immediate(ObThis* s, Slot* top, const uint16_t*) {
  return finish(s, top - 2, top, rtdb_executeimmed(s, text_in(top[-2]), object_in(top[-1])));
}

// staging, text, transaction
int32_t prepare(ObThis* s, Slot* top, const uint16_t*) {
  return finish(s, top - 3, top, rtdb_prepare(s, object_in(top[-3]), text_in(top[-2]), object_in(top[-1])));
}

// staging, description
int32_t describe(ObThis* s, Slot* top, const uint16_t*) {
  return finish(s, top - 2, top, rtdb_describe(s, object_in(top[-2]), description_in(s, top[-1])));
}

// staging, in
int32_t execute_staged(ObThis* s, Slot* top, const uint16_t* op) {
  Slot* in = top - op[3];
  return finish(s, in - 1, top, rtdb_executedyn(s, {in, op[3]}, object_in(in[-1])));
}

// in, cursor, staging
template <int32_t (*statement)(ObThis*, HostVariables, OB_OBJECT_BASE*, const OBDATA&)>
int32_t open_staged(ObThis* s, Slot* top, const uint16_t* op) {
  Slot* in = top - 2 - op[3];
  return finish(s, in, top, statement(s, {in, op[3]}, object_in(top[-1]), top[-2].node));
}

// description, cursor, staging
template <int32_t (*statement)(ObThis*, OB_OBJECT_BASE*, OB_OBJECT_BASE*, const OBDATA&)>
int32_t open_described(ObThis* s, Slot* top, const uint16_t*) {
  return finish(s, top - 3, top, statement(s, object_in(top[-1]), description_in(s, top[-3]), top[-2].node));
}

// description, cursor, staging
int32_t fetch_described(ObThis* s, Slot* top, const uint16_t* op) {
  return finish(s, top - 3, top,
                rtdb_fetchwithdesc(s, statement_of(op), object_in(top[-1]), description_in(s, top[-3]), top[-2].node));
}

// The trace knows a statement by its opcode.
template <Handler statement>
int32_t traced(ObThis* s, Slot* top, const uint16_t* op) {
  const TraceSpan span(s, Activity::esql, op[0]);
  return statement(s, top, op);
}

}  // namespace

void add_sql_handlers(Handler* by_opcode) {
#define OP KX_ADD_HANDLER
#define IN_SQL(...) traced<__VA_ARGS__>
#include "runtime/engine/opcodes.inc"
}

}  // namespace kx

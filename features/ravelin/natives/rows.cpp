// Natives that count, add, drop, move, select, order and share rows.
//
// Some have a quick form for loops, with a QuickCall (runtime/model/native.h). When that answers false, the usual form
// follows.
#include "features/ravelin/natives/call.h"

namespace kx {

using namespace ravelin;

namespace {

// Counting is what loops do most. So this function makes no Call, which would hold the store. No script runs that could
// end the store.
int32_t count_rows(ObThis* s, Buffer buffer) {
  const Store* const store = find_store(s, ot_get_curr_obinst_expr(s));
  ot_set_return_val(s, node_long(store ? store->rows().count(buffer) : 0));
  return 1;
}

// (first row, last row, buffer, other store, the row of that store in front of which they go, buffer of that store)
int32_t transfer_rows(ObThis* s, uint32_t count, Store::Transfer how) {
  Call call(s, count);
  const int32_t first = call.whole();
  const int32_t last = call.whole();
  const Buffer from = call.buffer();
  const StorePtr target = call.other_store();
  const int32_t before = call.whole();
  const Buffer to = call.buffer();
  if (!call.ready() || !target) return call.status(false);
  return call.status(call->transfer_rows(how, first, last, from, *target, before, to));
}

}  // namespace

int32_t fnRowCount(ObThis* s, uint32_t) { return count_rows(s, Buffer::primary); }
bool fnRowCount(QuickCall call) {
  const Store* const store = find_store(call.self()->session, call.self());
  return call.answer(node_long(store ? store->row_count() : 0));
}
int32_t fnDeletedCount(ObThis* s, uint32_t) { return count_rows(s, Buffer::deleted); }
int32_t fnFilteredCount(ObThis* s, uint32_t) { return count_rows(s, Buffer::filtered); }

// The id stays with a row, however rows are moved. It is 0 if there is no such row or an argument is null.
int32_t fnzqGetRowId(ObThis* s, uint32_t count) {
  Call call(s, count);
  const int32_t row = call.whole();
  Buffer buffer = Buffer::primary;
  if (call.more()) buffer = call.buffer();
  const bool there = call.ready() && call->rows().has(buffer, row);
  call.null = false;  // else the answer would be null, too
  return call.long_result(there ? call->rows().id(call->rows().slot(buffer, row)) : 0);
}

int32_t fnzqGetRowFromId(ObThis* s, uint32_t count) {
  Call call(s, count);
  const int32_t id = call.whole();
  Buffer buffer = Buffer::primary;
  if (call.more()) buffer = call.buffer();
  const int32_t row = call.ready() ? call->rows().row_of_id(buffer, id) : 0;
  call.null = false;
  return call.long_result(row);
}

// ---- Adding and dropping

int32_t fnInsertRow(ObThis* s, uint32_t count) {
  Call call(s, count);
  const int32_t before = call.whole();
  if (!call.ready()) return call.long_result(-1);
  return call.long_result(call->insert_row(before));
}

bool fnInsertRow(QuickCall call) {
  Store* const store = find_store(call.self()->session, call.self());
  if (!store || !call.has(0, type_long)) return false;
  const auto row = store->insert_plainly(int32_t(call[0].u));
  if (!row) return false;
  return call.answer(node_long(*row));
}

int32_t fnDeleteRow(ObThis* s, uint32_t count) {
  Call call(s, count);
  const int32_t row = call.whole();
  return call.status(call.ready() && call->delete_row(row));
}

bool fnDeleteRow(QuickCall call) {
  Store* const store = find_store(call.self()->session, call.self());
  if (!store || !call.has(0, type_long)) return false;
  if (!store->delete_plainly(int32_t(call[0].u))) return false;
  return call.answer(node_integer(1));
}

int32_t fnzqRowsDiscard(ObThis* s, uint32_t count) {
  Call call(s, count);
  const int32_t first = call.whole();
  const int32_t last = call.whole();
  const Buffer buffer = call.buffer();
  return call.status(call.ready() && call->discard_rows(first, last, buffer));
}

int32_t fnzqRowsCopy(ObThis* s, uint32_t count) { return transfer_rows(s, count, Store::Transfer::copy); }
int32_t fnzqRowsMove(ObThis* s, uint32_t count) { return transfer_rows(s, count, Store::Transfer::move); }

// To reset, sort or filter nothing is a success, too: without a store Reset, SetSort, Sort and Filter answer 1.
int32_t fnReset(ObThis* s, uint32_t count) {
  Call call(s, count);
  return call.status(!call.store || call->reset());
}

// ---- Selecting

// Without a store there is nothing to select, which is a success.
int32_t fnSelectRow(ObThis* s, uint32_t count) {
  Call call(s, count);
  const int32_t row = call.whole();
  const bool on = call.boolean();
  return call.status(!call.ready() || call->select_row(row, on));
}

int32_t fnIsSelected(ObThis* s, uint32_t count) {
  Call call(s, count);
  const int32_t row = call.whole();
  if (!call.ready() || !call->row_id(row)) return call.answer(node_boolean(false));
  return call.answer(node_boolean(call->rows().selected(call->rows().slot(Buffer::primary, row))));
}

int32_t fnGetSelectedRow(ObThis* s, uint32_t count) {
  Call call(s, count);
  const int32_t after = call.whole();
  return call.long_result(call.ready() ? call->next_selected(after) : -1);
}

// ---- Order

int32_t fnSetSort(ObThis* s, uint32_t count) {
  Call call(s, count);
  const Text order = call.text();
  call.null = false;  // null is taken for an empty text, which means no order
  return call.status(!call.store || call->set_property(u"ravelin.sort", order));
}

int32_t fnSort(ObThis* s, uint32_t count) {
  Call call(s, count);
  return call.status(!call.store || call->sort());
}

int32_t fnSetFilter(ObThis* s, uint32_t count) {
  Call call(s, count);
  const Text condition = call.text();
  call.null = false;  // null is taken for an empty text, which lets all rows pass
  return call.status(call.store && call->set_property(u"ravelin.filter", condition));  // -1 without a store
}

int32_t fnFilter(ObThis* s, uint32_t count) {
  Call call(s, count);
  return call.status(!call.store || call->filter());
}

// (condition, from, to): backwards if the search ends at a lower row than it begins.
int32_t fnzqFind(ObThis* s, uint32_t count) {
  Call call(s, count);
  const Text condition = call.text();
  const int32_t from = call.whole();
  const int32_t to = call.whole();
  if (!call.ready()) return call.long_result(-1);
  return call.long_result(call->find(condition, from, to));
}

// Most conditions only compare columns with values. For these, find_plainly() needs no compiled expression.
bool fnzqFind(QuickCall call) {
  Store* const store = find_store(call.self()->session, call.self());
  const bool fits = call.has(0, type_string) && call.has(1, type_long) && call.has(2, type_long);
  if (!store || !fits) return false;
  const auto row = store->find_plainly(text_of(call[0]), int32_t(call[1].u), int32_t(call[2].u));
  if (!row) return false;
  return call.answer(node_long(*row));
}

int32_t fnzqFindGroupChange(ObThis* s, uint32_t count) {
  Call call(s, count);
  const int32_t row = call.whole();
  const int level = call.integer();
  if (!call.ready()) return call.long_result(-1);
  return call.long_result(call->find_group_change(row, level));
}

int32_t fnzqGroupCalc(ObThis* s, uint32_t count) {
  Call call(s, count);
  if (call.ready()) call->calculate_groups();
  return call.status(call.ready());
}

// ---- Sharing

int32_t fnzqShareData(ObThis* s, uint32_t count) {
  Call call(s, count);
  const StorePtr other = call.other_store();
  if (!call.ready() || !other) return call.status(false);
  return call.status(call->share_with(*other));
}

int32_t fnzqShareDataOff(ObThis* s, uint32_t count) {
  Call call(s, count);
  return call.status(call.ready() && call->stop_sharing());
}

}  // namespace kx

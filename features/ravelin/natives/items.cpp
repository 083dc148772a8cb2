// Natives that read and set items and their statuses, and that type into the current item.
//
// Many natives are here twice: loops call a quick form with a QuickCall (runtime/model/native.h), and whenever that
// answers false, the usual form follows.
#include <cfloat>
#include <cmath>

#include "features/ravelin/natives/call.h"
#include "runtime/typedef/ids/types.h"

namespace kx {

using namespace ravelin;

namespace {

// A call with the arguments (row, column [, buffer, original]), for an item that is wanted as a value of `type`. If
// `wrong` is set, a runtime error has been raised.
struct ItemCall : Call {
  ItemCall(ObThis* s, uint32_t count, uint16_t type) : Call(s, count) {
    if (!ready()) return;
    if (!store->has_field(number)) {
      refuse(err_row_or_column);
      return;
    }
    const uint16_t present = store->definition().field(number - 1).type;
    const bool fits = present == type || (is_numeric(present) && is_numeric(type));
    if (!fits) refuse(err_item_type);
  }
  void refuse(uint32_t error) {
    wrong = true;
    rt_error(session, error);
  }
  // Null for a null item, and where there is no item.
  Value read() {
    if (!ready() || wrong) return {};
    // Most calls want a present item of a column, which is quickly found.
    if (!original && store->has_column(number) && store->rows().has(from, row)) [[likely]]
      return store->rows().get(store->rows().slot(from, row), number - 1);
    const std::optional<Value> value = store->item(row, number, from, original);
    if (!value) refuse(err_row_or_column);
    return value.value_or(Value());
  }

  // These read the arguments, and so stand in their order.
  const int32_t row = whole();
  const int number = column();  // of the column, from 1
  const Buffer from = more() ? buffer() : Buffer::primary;
  const bool original = more() && boolean();
  bool wrong = false;
};

int32_t zq_item(ObThis* s, uint32_t count, uint16_t type) {
  ItemCall call(s, count, type);
  const Value value = call.read();
  if (call.wrong && type == type_string) return call.answer_text({});
  return call.answer(node_of(s, value, type));
}

}  // namespace

int32_t fnGetItemString(ObThis* s, uint32_t count) { return zq_item(s, count, type_string); }
int32_t fnGetItemUnformattedString(ObThis* s, uint32_t count) { return zq_item(s, count, type_string); }
int32_t fnGetItemDate(ObThis* s, uint32_t count) { return zq_item(s, count, type_date); }
int32_t fnGetItemTime(ObThis* s, uint32_t count) { return zq_item(s, count, type_time); }
int32_t fnGetItemDateTime(ObThis* s, uint32_t count) { return zq_item(s, count, type_datetime); }

int32_t fnGetItemNumber(ObThis* s, uint32_t count) {
  ItemCall call(s, count, type_double);
  const Value value = call.read();
  if (call.wrong) return call.answer(node_double(-1));
  if (is_null(value)) return call.answer(node_null(type_double));
  return call.answer(node_double(to_double(value)));
}

// Any number can be had as a decimal, unless it is too large for one. That of a column stays as it is, to be found
// again in the database, while a formula may have calculated with doubles.
int32_t fnGetItemDecimal(ObThis* s, uint32_t count) {
  ItemCall call(s, count, type_decimal);
  Value value = call.read();
  auto* const number = std::get_if<double>(&value);
  if (number && !call->has_column(call.number)) *number = without_noise(*number);
  std::u16string new_text;  // fit() would need it for a text, which a decimal isn't
  if (!fit(value, {type_decimal}, new_text)) {
    value = {};
    rt_error(s, err_overflow);
  }
  return call.answer(node_of(s, value, type_decimal));
}

// A null item is null, unless its format has words for that.
int32_t fnGetItemFormattedString(ObThis* s, uint32_t count) {
  ItemCall call(s, count, type_string);
  const bool is_null_item = is_null(call.read());
  if (!call.ready() || call.wrong) return call.answer_text({});
  const std::u16string text = call->shown(call.row, call.number, call.from, call.original).value_or(u"");
  call.null = is_null_item && text.empty();  // then the answer is null
  return call.answer_text(text);
}

// The value must be of the column's kind; nothing is converted but numbers, and dates and times, among themselves.
static bool set_item(Store& store, int32_t row, int column, const OBDATA& node) {
  if (!store.has_column(column)) return store.fail(u"there is no column %d", column);
  const Field& field = store.definition().field(column - 1);
  if (field.type == type_blob) return store.fail(u"%s is a blob: set object.%s[row]", field.name, field.name);
  if (!is_of_kind(node, field.type)) return store.fail(u"%s takes %s", field.name, type_words(field));
  std::u16string buffer;
  return store.set_item(row, column, item_value(node, field.type, buffer));
}

int32_t fnzqSetItem(ObThis* s, uint32_t count) {
  Call call(s, count);
  const int32_t row = call.whole();
  const int column = call.column();
  if (!call.ready()) return call.status(false);
  const OBDATA node = call.any();
  call.null = false;  // null is a value like others
  return call.status(set_item(*call.store, row, column, node));
}

// ---- The quick forms: an item that is there, by its row and the name or number of a column

namespace {

// Where an item lies, if it can be found without a search or a script. False if not, or if something is wrong: then the
// usual form follows.
struct QuickItem {
  QuickItem() = default;
  [[gnu::always_inline]] QuickItem(QuickCall call, Buffer buffer) {
    Store* const found = find_store(call.self()->session, call.self());
    if (!found || !call.has(0, type_long)) return;
    if (call.has(1, type_string)) {
      const KnownName& known = found->named(text_of(call[1]));
      column = known.number;
      cells = known.cells;
    } else if (call.has(1, type_integer) && found->has_column(int16_t(call[1].u))) {
      column = int16_t(call[1].u);
      cells = &found->rows().column(column - 1);
    }
    if (!cells) return;
    row = int32_t(call[0].u);
    slot = found->rows().list(buffer).find(uint32_t(row) - 1);  // there is none for row 0 and below, either
    if (slot != no_slot) store = found;
  }
  explicit operator bool() const { return store; }

  Store* store = nullptr;  // null: the call needs the usual form
  const Column* cells = nullptr;
  int32_t row = 0;
  int column = 0;
  RowSlot slot = no_slot;
};

// A reader answers the call with an item that was found; false leaves it to the usual form. The calls have two
// arguments, (row, column), or four, (row, column, buffer, original). Two are the rule, so read_item is quickest then.
using Reader = bool (*)(QuickCall, const QuickItem&);

// For calls with four arguments. The original of an item is the item itself, unless that has changed.
template <Reader read>
[[gnu::noinline]] bool read_anywhere(QuickCall call) {
  const bool fits = call.has(2, ids::type::zqbuffer) && call.has(3, type_boolean);
  if (!fits || call[2].u > uint64_t(Buffer::filtered)) return false;
  const QuickItem item(call, Buffer(call[2].u));
  if (!item) return false;
  const bool wants_original = call[3].u;
  if (wants_original && item.cells->marked(item.slot)) return false;
  return read(call, item);
}
template <Reader read>
[[gnu::always_inline]] inline bool read_item(QuickCall call) {
  if (call.count() == 4) return read_anywhere<read>(call);
  const QuickItem item(call, Buffer::primary);
  return item && read(call, item);
}

[[gnu::always_inline]] inline bool read_text(QuickCall call, const QuickItem& item) {
  if (item.cells->type() != type_string) return false;
  if (!item.cells->filled(item.slot)) return call.answer(node_null(type_string));
  return call.answer(node_string(call.self()->session, item.cells->text(item.slot)));
}

template <uint16_t type>
bool read_moment(QuickCall call, const QuickItem& item) {
  return item.cells->type() == type && call.answer(node_of(call.self()->session, item.cells->get(item.slot), type));
}

[[gnu::always_inline]] inline bool read_number(QuickCall call, const QuickItem& item) {
  const bool filled = item.cells->filled(item.slot);
  if (filled && item.cells->type() == type_long) return call.answer(node_double(item.cells->whole(item.slot)));
  if (!is_numeric(item.cells->type())) return false;
  if (!filled) return call.answer(node_null(type_double));
  const double number = item.cells->number(item.slot);
  if (number == DBL_MAX) return false;  // the usual form raises an overflow for it
  return call.answer(node_double(number));
}

[[gnu::always_inline]] inline bool read_decimal(QuickCall call, const QuickItem& item) {
  const uint16_t type = item.cells->type();
  if (type != type_decimal && !is_whole(type)) return false;
  const Value value = item.cells->get(item.slot);
  if (is_null(value)) return call.answer(node_null(type_decimal));
  if (const auto* whole = std::get_if<int64_t>(&value)) return call.answer(dec_from_longlong(*whole));
  return call.answer(std::get<Decimal>(value));
}

}  // namespace

bool fnGetItemString(QuickCall call) { return read_item<read_text>(call); }
bool fnGetItemUnformattedString(QuickCall call) { return read_item<read_text>(call); }
bool fnGetItemDate(QuickCall call) { return read_item<read_moment<type_date>>(call); }
bool fnGetItemTime(QuickCall call) { return read_item<read_moment<type_time>>(call); }
bool fnGetItemDateTime(QuickCall call) { return read_item<read_moment<type_datetime>>(call); }
bool fnGetItemNumber(QuickCall call) { return read_item<read_number>(call); }
bool fnGetItemDecimal(QuickCall call) { return read_item<read_decimal>(call); }

// Most values are of the column's type, or numbers that are easily converted to it. `put` gets such a value in the form
// in which the column keeps it. False for all others, which set_item treats.
template <class Put>
static bool put_quickly(QuickCall call, const QuickItem& item, const Put& put) {
  const OBDATA& given = call[2];
  const bool is_long = call.has(2, type_long);
  const bool is_whole = is_long || call.has(2, type_integer);
  const int32_t whole = is_long ? int32_t(given.u) : int16_t(given.u);
  switch (item.cells->type()) {
    case type_long:
      if (is_whole) return put(whole);
      return call.has(2, type_double) && std::fabs(given.d) < INT32_MAX && put(int32_t(given.d));
    case type_double:
      if (call.has(2, type_double)) return put(given.d);
      if (call.has(2, type_decimal)) return put(to_double(decimal_of(given)));
      if (!is_whole) return false;
      return put(double(whole));
    case type_decimal: {
      if (!is_whole && !call.has(2, type_decimal)) return false;
      Decimal number = is_whole ? dec_from_longlong(whole) : decimal_of(given);
      const int places = item.store->definition().field(item.column - 1).places;
      if (places >= 0 && !dec_round(number, number, places)) return false;
      return put(number);
    }
    case type_string: return call.has(2, type_string) && put(text_of(given));
    default: return false;
  }
}

bool fnzqSetItem(QuickCall call) {
  const QuickItem item(call, Buffer::primary);
  // The usual form deals with references, objects and enumerated values.
  if (!item || call[2].is_reference() || call[2].is_class()) return false;
  const auto put = [&](const auto& value) {
    item.store->rows().set_cell(item.slot, item.column - 1, value, item.row);
    return true;
  };
  const bool done = put_quickly(call, item, put) || set_item(*item.store, item.row, item.column, call[2]);
  return call.answer(node_integer(done ? 1 : -1));
}

// ---- Statuses

// (row, column, buffer); column 0 stands for the row itself.
int32_t fnzqGetItemStatus(ObThis* s, uint32_t count) {
  Call call(s, count);
  const int32_t row = call.whole();
  const int column = call.column();
  const Buffer buffer = call.buffer();
  std::optional<int> answer;
  if (call.ready()) {
    const std::optional<Status> status = call->status(row, column, buffer);
    if (status) answer = int(*status);
  }
  return call.enumerated_result(answer, ids::type::zqitemstatus);
}

bool fnzqGetItemStatus(QuickCall call) {
  const Store* const store = find_store(call.self()->session, call.self());
  if (!store || !call.has(0, type_long) || !call.has(2, ids::type::zqbuffer)) return false;
  int column = -1;
  if (call.has(1, type_string)) column = store->column_number(text_of(call[1]));
  else if (call.has(1, type_integer)) column = int16_t(call[1].u);
  const auto buffer = Buffer(std::min<uint64_t>(call[2].u, 255));
  // The number 0 asks for the status of the row. A name that isn't known has become 0, too.
  const bool is_row = call.has(1, type_integer) && column == 0;
  if (column <= 0 && !is_row) return false;
  const std::optional<Status> status = store->status(int32_t(call[0].u), column, buffer);
  if (!status) return false;
  return call.answer(
      node_enumerated(uint16_t(*status), ids::type::zqitemstatus, call.self()->session->typedef_group_id));
}

int32_t fnzqSetItemStatus(ObThis* s, uint32_t count) {
  Call call(s, count);
  const int32_t row = call.whole();
  const int column = call.column();
  const Buffer buffer = call.buffer();
  const auto status = Status(call.choice());
  return call.status(call.ready() && call->set_status(row, column, buffer, status));
}

int32_t fnzqResetUpdate(ObThis* s, uint32_t count) {
  Call call(s, count);
  return call.status(call.ready() && call->reset_statuses());
}

int32_t fnModifiedCount(ObThis* s, uint32_t count) {
  Call call(s, count);
  return call.long_result(call.ready() ? call->modified_count() : 0);
}

int32_t fnzqGetNextModified(ObThis* s, uint32_t count) {
  Call call(s, count);
  const int32_t row = call.whole();
  const Buffer buffer = call.buffer();
  return call.long_result(call.ready() ? call->next_modified(row, buffer) : -1);
}

// (buffer, ref row, ref column, ref name, updates only): searches for an item that is null and mustn't be. The search
// begins at the item that the variables name, and they get the item that was found, or row 0. So the variables for row
// and column mustn't be null; the variable for the name is only written.
int32_t fnzqFindRequired(ObThis* s, uint32_t count) {
  Call call(s, count);
  const Buffer buffer = call.buffer();
  RefPackage* const row_place = call.variable();
  RefPackage* const column_place = call.variable();
  RefPackage* const name_place = call.place();
  const bool updates_only = call.boolean();
  if (!call.ready() || s->engine.pending_exception) return call.status(false);
  int32_t row = ot_get_long_value(*referred_place(s, *row_place));
  int column = ot_get_int_value(*referred_place(s, *column_place));
  const bool done = call->find_required(buffer, row, column, updates_only);
  Text name;
  if (done && row) name = call->definition().field(column - 1).name;
  ot_assign_ref_string(s, name_place, name);
  ot_assign_ref_long(s, row_place, row);
  ot_assign_ref_int(s, column_place, int16_t(column));
  return call.status(done);
}

// ---- The current item

int32_t fnGetRow(ObThis* s, uint32_t count) {
  Call call(s, count);
  return call.long_result(call.ready() ? call->current_row() : 0);
}

int32_t fnSetRow(ObThis* s, uint32_t count) {
  Call call(s, count);
  const int32_t row = call.whole();
  if (!call.ready()) return call.status(false);
  if (!row) return call.status(call->fail(u"there is no row 0"));
  return call.status(call->move_to(row, call->current_column()));
}

int32_t fnGetColumn(ObThis* s, uint32_t count) {
  Call call(s, count);
  return call.integer_result(call.ready() ? call->current_column() : 0);
}

int32_t fnGetColumnName(ObThis* s, uint32_t count) {
  Call call(s, count);
  const int column = call.ready() ? call->current_column() : 0;
  return call.answer_text(column ? call->definition().field(column - 1).name : Text());
}

int32_t fnSetColumn(ObThis* s, uint32_t count) {
  Call call(s, count);
  const int column = call.column();
  if (!call.ready()) return call.status(false);
  if (!column) return call.status(call->fail(u"there is no column 0"));
  // Moving to the current column does nothing. But a script may want it in sight, or the keys back from a button.
  if (column == call->current_column()) call->set_current(call->current_row(), column);
  return call.status(call->move_to(call->current_row(), column));
}

int32_t fnGetText(ObThis* s, uint32_t count) {
  Call call(s, count);
  return call.answer_text(call.ready() ? call->text_of_script() : u"");
}

int32_t fnSetText(ObThis* s, uint32_t count) {
  Call call(s, count);
  const Text text = call.text();
  return call.status(call.ready() && call->set_text_of_script(text));
}

// Without a store no text is pending, which is a success.
int32_t fnAcceptText(ObThis* s, uint32_t count) {
  Call call(s, count);
  return call.status(!call.store || call->accept_text());
}

int32_t fnzqGetMessageText(ObThis* s, uint32_t count) {
  Call call(s, count);
  return call.answer_text(call.ready() ? Text(call->message_text()) : Text());
}

}  // namespace kx

// Writes the changes of a store to the database, without overwriting what others have written there meanwhile. Also
// fetches one row anew.
#include <algorithm>

#include "features/ravelin/sql/link.h"
#include "platform/db/driver.h"
#include "platform/message/queue.h"
#include "runtime/sql/host.h"

namespace kx::ravelin {
namespace {

constexpr int row_id_column = -1;  // stands for `SqlNames::row_id`

// A part of a WHERE: the value that the row to be found has in a column.
struct Condition {
  int column;
  Kept value;
  bool is_spelt = false;  // the value is a text as the server itself writes it
};

// Whether the item would read the same value back from this column of the table. If not, the column rounds or cuts the
// value.
bool keeps(const db::Column& column, const Field& field, const Value& value) {
  if (is_null(value) || field.type == type_blob) return true;
  // The size of the column's numbers doesn't matter, since the server has accepted the value.
  const bool whole = db::group_of(column.type) == db::Group::whole;
  std::u16string there;  // the text that the column would hold
  std::u16string back;   // the text that the item would get back
  Value stored = value;
  if (!db::convert(stored, whole ? db::Type::int64 : column.type, there)) return false;

  auto* const floating = std::get_if<double>(&stored);
  if (floating && column.type == db::Type::real32) *floating = float(*floating);
  auto* const decimal = std::get_if<Decimal>(&stored);
  const bool has_limit = column.length || column.scale;  // else the column takes any number of digits
  if (decimal && has_limit) dec_truncate(*decimal, *decimal, column.scale);
  auto* const moment = std::get_if<DateTime>(&stored);
  if (moment && moment->has_time()) {
    // Of the six places of a second the column keeps `scale`.
    uint32_t unit = 1;  // microseconds in the last place that is kept
    for (int places = std::max(column.scale, 0); places < 6; ++places) unit *= 10;
    moment->microseconds -= moment->microseconds % unit;
  }
  const bool fits_item = fit(stored, field, back);  // `stored` is now as the item would hold it
  return fits_item && same(stored, value);
}

// An item that has got its value from the database, such as a new key, within a transaction that a script has begun. If
// the script rolls the transaction back, the item gets its old value back. Only an update that leaves its rows marked
// as changed notes such items, since these rows can be written again.
struct FilledItem {
  Bookmark row;
  int column;
  bool row_is_new;  // this and `is_changed` as they were when noted: they tell whether the row was touched since
  bool is_changed;
  Kept before;
  Kept now;
  Exchange::Version version;  // what was known of `before`
};

// The transaction was rolled back, and the database may give the keys of its new rows to other rows. So the items get
// their old values back. An item that a script has set since keeps its value. So does a new row that a script has
// marked as unchanged, which counts as written.
void take_back(Rows& rows, std::span<const FilledItem> items) {
  // Backwards, since an item that was filled twice must get its first value back.
  for (size_t i = items.size(); i-- > 0;) {
    const auto& [row, column, row_is_new, is_changed, before, now, version] = items[i];
    const RowSlot slot = row->slot;
    if (slot == no_slot || is_new(rows.status(slot)) != row_is_new) continue;
    if (rows.changed(slot, column) != is_changed || !same(rows.get(slot, column), now)) continue;
    rows.fill(slot, column, before);
    const int32_t id = rows.id(slot);
    if (rows.exchange.is_shared(id)) rows.exchange.rows[id].versions[column] = version;
  }
  rows.tell({Change::rows});
}

// Statements about single rows of the table.
class RowOperation : protected Operation {
 protected:
  using Operation::Operation;
  bool prepare();
  bool needs_key();
  std::vector<Condition> key_of(RowSlot) const;
  bool has_clear_key(std::span<const Condition>);
  void write_where(std::span<const Condition>);
  // `with_spellings`: after the columns come the same ones once more, as the server itself writes them.
  void write_select(std::span<const int> columns, std::span<const Condition> key, bool with_spellings = false);
  // Runs the statement in `text_`, and answers the values of the one row that it gives, by these columns. They are
  // empty when there is no row. After a failure, of which the event dberror has told the script, there is no answer.
  std::optional<std::vector<Kept>> fetch_one(std::span<const int> columns, bool with_spellings = false);
  // These two report a failure, and answer false.
  bool conflict() { return report(code_conflict, conflict_text); }
  bool ambiguous() { return report(db::code_refused, u"More than one row has this key"); }
  const Field& column(int index) const { return columns_[size_t(index)]; }
  const std::u16string& name_of(int index) const {
    return index == row_id_column ? names_.row_id : names_.columns[size_t(index)];
  }
  // Whether the database calculates the column.
  bool is_generated(int index) const { return names_.stored[size_t(index)].generated; }
  // Whether the table rounds or cuts the row's value in this column.
  bool rounds(RowSlot slot, int index) const {
    return !keeps(names_.stored[size_t(index)], column(index), rows_->get(slot, index));
  }

  // An item's value as a statement gets it.
  Kept written(const Value& item, int index) const {
    std::u16string buffer;
    return names_.keeps_texts ? item : without_text(item, column(index).type, buffer);
  }

  const std::span<const Field> columns_ = definition_->columns();
  const int count_ = definition_->column_count();
  SqlNames names_;
};

bool RowOperation::prepare() {
  db::Connection* const connection = connect();
  if (!connection) return false;
  names_ = link_->names(*connection, *definition_);
  return true;
}

bool RowOperation::needs_key() {
  if (std::ranges::any_of(columns_, &Field::key)) return true;
  return store_.fail(u"the definition has no key to find rows by");
}

// The row's key as the database knows it, even if a script has changed the key since.
std::vector<Condition> RowOperation::key_of(RowSlot slot) const {
  std::vector<Condition> key;
  for (int index = 0; index < count_; ++index) {
    if (column(index).key) key.push_back({index, rows_->original(slot, index)});
  }
  return key;
}

// Whether the key among the conditions can only mean one row; else reports a failure. In the night in which the clocks
// are set back, two rows can have the same local time.
bool RowOperation::has_clear_key(std::span<const Condition> conditions) {
  for (const Condition& part : conditions) {
    if (!column(part.column).key || !names_.stored[size_t(part.column)].zoned) continue;
    const Value value = part.value;
    const auto* const moment = std::get_if<DateTime>(&value);
    if (!moment || !moment->has_time()) continue;
    db::Connection* const connection = connect();
    if (!connection) return false;
    if (!connection->comes_twice(*moment)) continue;
    return report(db::code_refused, format_text(u"The clocks show %s twice, so this key may mean another row",
                                                plain_text(value, column(part.column).type)));
  }
  return true;
}

void RowOperation::write_where(std::span<const Condition> conditions) {
  Text joint = u" where ";
  for (const Condition& condition : conditions) {
    text_ += joint;
    joint = u" and ";
    const std::u16string& name = name_of(condition.column);
    if (is_null(condition.value)) {
      text_.append(name).append(u" is null");
      continue;
    }
    // A text must be the same in case and accents, too, for which `text_conditions` has the server's words. Only a text
    // in a key is compared with a plain "=", as the index of the key does it.
    const bool is_in_key = condition.column == row_id_column || column(condition.column).key;
    if (condition.is_spelt) text_.append(names_.spellings[size_t(condition.column)]).append(u" = ?");
    else if (is_in_key || column(condition.column).type != type_string) text_.append(name).append(u" = ?");
    else text_ += names_.text_conditions[size_t(condition.column)];
    values_.push_back(condition.value);
  }
}

void RowOperation::write_select(std::span<const int> columns, std::span<const Condition> key, bool with_spellings) {
  text_.clear();
  values_.clear();
  Text joint = u"select ";
  for (const int index : columns) {
    text_.append(joint).append(names_.columns[size_t(index)]);
    joint = u", ";
  }
  for (size_t i = 0; with_spellings && i < columns.size(); ++i)
    text_.append(joint).append(names_.spellings[size_t(columns[i])]);
  text_.append(u" from ").append(names_.table);
  write_where(key);
}

std::optional<std::vector<Kept>> RowOperation::fetch_one(std::span<const int> columns, bool with_spellings) {
  db::StatementPtr result;
  if (!execute(&result)) return {};
  std::vector<Kept> row;
  std::vector<db::Type> types;
  for (const int index : columns)
    types.push_back(database_type(index == row_id_column ? uint16_t(type_longlong) : column(index).type));
  if (with_spellings) types.resize(2 * columns.size(), db::Type::text);
  if (!result || result->columns().size() != types.size()) return row;
  result->bind(types);

  // The first row is the answer only if the rows end after it.
  db::Outcome outcome = result->fetch();
  if (outcome.ok()) {
    row.assign(result->row().begin(), result->row().end());
    outcome = result->fetch();
  }
  result = nullptr;
  const bool rows_end = outcome.status > 0;
  if (rows_end) return row;
  if (outcome.ok()) ambiguous();
  else report(outcome);
  return std::nullopt;
}

// ---- Updating

// Writes all changes of a store. Rows are marked as unchanged only once all statements have succeeded.
class Update final : RowOperation {
 public:
  // While this exists, the rows note what scripts set in them.
  explicit Update(Store& store) : RowOperation(store, Request::update) { rows_->journal = &edits_; }
  ~Update() {
    undo();
    rows_->journal = nullptr;
  }
  bool run(bool reset);
  int32_t inserted = 0;  // rows
  int32_t updated = 0;
  int32_t deleted = 0;

 private:
  struct Step {
    StatementKind kind;
    Buffer buffer;
    int32_t row;
  };
  // An item as the database has it after writing.
  struct ReadBack {
    RowSlot slot;
    int column;
    Kept value;
  };
  // A row that is to be read back, by its key, with the columns that may have changed.
  struct Written {
    RowSlot slot;
    std::vector<Condition> key;
    std::vector<int> columns;
  };

  void plan();
  bool write(const Step&);
  Value newest(RowSlot, int column) const;
  bool draw(RowSlot, int column);
  void write_insert(RowSlot, std::span<const int> given, bool has_drawn);
  bool insert(RowSlot);
  std::vector<int> identity() const;
  void write_returning(std::span<const int> columns);
  std::optional<std::vector<Kept>> fetch_inserted(std::span<const int> columns);
  bool knows_key(RowSlot, bool has_come_back) const;
  bool may_get_other_key(RowSlot, std::span<const int> set) const;
  void take_returned(RowSlot, std::span<const int> columns, std::vector<Kept> values);
  void expect_changes(RowSlot, std::vector<int> columns);
  void read_changes();
  std::vector<Condition> guards_of(RowSlot, bool for_delete) const;
  void write_change(RowSlot, std::span<const int> set, std::span<const Condition>);
  bool takes_values(std::span<const int> set);
  bool execute_change(RowSlot, std::span<const int> set);
  bool change(RowSlot, StatementKind);
  bool change_again(RowSlot, std::span<const int> set, std::vector<Condition>);
  void finish(bool reset);
  void undo() override;

  const Guard guard_ = definition_->part(Kind::source).choice<Guard>(u"guard");
  std::vector<Step> steps_;  // in the order in which they are taken
  std::vector<ReadBack> read_back_;
  std::vector<Written> written_;  // rows in which the table may have changed something by itself
  std::vector<int> returned_;     // the columns that the UPDATE or DELETE at hand returns
  std::optional<Kept> row_id_;    // of the row that was written last, if the table has told it
  std::vector<FilledItem> filled_;
  std::vector<Rows::Edit> edits_;  // what scripts have set during the update, and no statement has written yet
  bool own_transaction_ = false;   // the update has begun a transaction, which is still open
};

// Deleted rows are written first, so that other rows can take their keys, and new rows last.
void Update::plan() {
  for (int32_t row = 1; row <= rows_->count(Buffer::deleted); ++row) {
    const bool is_stored = !is_new(rows_->status(rows_->slot(Buffer::deleted, row)));
    if (is_stored) steps_.push_back({StatementKind::remove, Buffer::deleted, row});
  }
  for (const Status status : {Status::changed, Status::new_changed}) {
    const StatementKind kind = is_new(status) ? StatementKind::insert : StatementKind::update;
    for (const Buffer buffer : {Buffer::primary, Buffer::filtered}) {
      for (int32_t row = 1; row <= rows_->count(buffer); ++row) {
        if (rows_->status(rows_->slot(buffer, row)) == status) steps_.push_back({kind, buffer, row});
      }
    }
  }
}

bool Update::run(bool reset) {
  if (store_.raise(kxm_zqnupdatestart)) return store_.fail(u"a script has refused to update");
  edits_.clear();  // what the event has set is part of the plan
  plan();
  if (steps_.empty()) {
    finish(reset);
    return true;
  }
  const bool only_inserts = steps_[0].kind == StatementKind::insert;  // since inserts come last
  if (!only_inserts && !needs_key()) return false;
  if (!prepare()) return false;
  db::Connection* connection = connect();
  own_transaction_ = !connection->in_transaction();
  if (own_transaction_ && !connection->begin().ok()) return report(connection->outcome());
  for (const Step& step : steps_) {
    if (!write(step)) return false;
  }
  read_changes();

  // A failure from here on is reported without a statement and a row.
  text_.clear();
  buffer_ = Buffer::primary;
  row_ = 0;
  connection = connect();  // asked for again, since scripts have run, which may end a connection
  if (!connection) return false;
  if (own_transaction_ && !connection->commit().ok()) return report(connection->outcome());
  const bool is_committed = std::exchange(own_transaction_, false);
  finish(reset);
  if (is_committed || filled_.empty()) return true;
  // The transaction was begun by a script, which may still roll it back.
  connection->when_rolled_back([known = rows_.watch(), items = std::move(filled_)] {
    if (const std::shared_ptr<Rows> rows = known.lock()) take_back(*rows, items);
  });
  return true;
}

// Rolls the transaction back, unless a script has begun it or it was committed.
void Update::undo() {
  if (!own_transaction_) return;
  own_transaction_ = false;
  db::Outcome unused;
  if (db::Connection* connection = link_->connection(unused)) connection->rollback();
}

bool Update::write(const Step& step) {
  buffer_ = step.buffer;
  row_ = step.row;
  const RowSlot slot = rows_->slot(buffer_, row_);
  // The statement below writes these, too.
  std::erase_if(edits_, [&](const Rows::Edit& edit) { return edit.slot == slot; });
  return step.kind == StatementKind::insert ? insert(slot) : change(slot, step.kind);
}

// Only called when nothing can fail any more.
void Update::finish(bool reset) {
  rows_->journal = nullptr;
  std::u16string unused;
  for (const ReadBack& item : read_back_) {
    const RowSlot slot = item.slot;
    const int index = item.column;
    Value value = item.value;
    fit(value, column(index), unused);
    const auto is_of_item = [&](const Rows::Edit& edit) { return edit.slot == slot && edit.column == index; };
    const auto edit = std::ranges::find_if(edits_, is_of_item);
    if (edit != edits_.end()) {  // a script has put something newer there
      edit->before = value;
      continue;
    }
    if (same(rows_->get(slot, index), value)) continue;
    if (!reset) {
      filled_.push_back({.row = rows_->bookmark(slot),
                         .column = index,
                         .row_is_new = is_new(rows_->status(slot)),
                         .is_changed = rows_->changed(slot, index),
                         .before = rows_->get(slot, index),
                         .now = value,
                         .version = rows_->exchange.version(rows_->id(slot), index)});
    }
    rows_->fill_from_database(slot, index, value);
  }
  if (!reset) return rows_->tell({Change::rows});

  // All rows become unchanged, except for items that scripts have set after the statement for their row was made. A row
  // that a script has reset after that is unchanged already.
  std::erase_if(edits_, [&](const Rows::Edit& edit) { return !is_changed(rows_->status(edit.slot)); });
  // Rows that were inserted are no longer new, even if a script has changed them again.
  for (const Step& step : steps_) {
    if (step.kind == StatementKind::insert) rows_->set_status(rows_->slot(step.buffer, step.row), Status::unchanged);
  }
  for (const Rows::Edit& edit : edits_) {
    // A new row that a script has filled in meanwhile is still to be inserted. As an empty new row, it stays new when
    // `reset_statuses` makes the changed ones unchanged.
    if (is_new(rows_->status(edit.slot))) rows_->set_status(edit.slot, Status::new_row);
  }
  rows_->reset_statuses();
  for (const Rows::Edit& edit : edits_) rows_->mark_changed(edit.slot, edit.column, edit.before);
}

// What the database has given to the row's item, if it has, or else the item itself.
Value Update::newest(RowSlot slot, int index) const {
  for (size_t i = read_back_.size(); i > 0 && read_back_[i - 1].slot == slot; --i) {
    if (read_back_[i - 1].column == index) return read_back_[i - 1].value;
  }
  return rows_->get(slot, index);
}

// Asks the database for the value that it would give to a new row.
bool Update::draw(RowSlot slot, int index) {
  text_ = u"select " + names_.stored[size_t(index)].next_value;
  values_.clear();
  std::optional<std::vector<Kept>> drawn = fetch_one({&index, 1});
  if (drawn) take_returned(slot, {&index, 1}, std::move(*drawn));
  return drawn.has_value();
}

void Update::write_insert(RowSlot slot, std::span<const int> given, bool has_drawn) {
  values_.clear();
  text_.assign(u"insert into ").append(names_.table);
  if (given.empty()) {
    text_ += u" default values";
    return;
  }
  Text joint = u" (";
  for (const int index : given) {
    text_.append(joint).append(names_.columns[size_t(index)]);
    joint = u", ";
    values_.push_back(written(newest(slot, index), index));
  }
  text_ += has_drawn ? u") overriding system value values (?" : u") values (?";  // else an identity takes no value
  for (size_t i = 1; i < given.size(); ++i) text_ += u", ?";
  text_ += u')';
}

// The columns by which a row is found that the table itself may have changed when it was written.
std::vector<int> Update::identity() const {
  if (!names_.row_id.empty()) return {row_id_column};
  std::vector<int> key;
  for (int index = 0; index < count_; ++index) {
    if (column(index).key) key.push_back(index);
  }
  return key;
}

void Update::write_returning(std::span<const int> columns) {
  Text joint = u" returning ";
  for (const int index : columns) {
    text_.append(joint).append(name_of(index));
    joint = u", ";
  }
}

void Update::take_returned(RowSlot slot, std::span<const int> columns, std::vector<Kept> values) {
  row_id_.reset();
  for (size_t i = 0; i < values.size(); ++i) {
    const bool is_row_id = columns[i] == row_id_column;
    const bool identifies = is_row_id || column(columns[i]).key;
    if (identifies && values[i].null()) continue;  // SQLite doesn't always tell the key of a view's row
    if (is_row_id) row_id_ = std::move(values[i]);
    else read_back_.push_back({slot, columns[i], std::move(values[i])});
  }
}

// Runs the INSERT, and answers these columns of the new row.
std::optional<std::vector<Kept>> Update::fetch_inserted(std::span<const int> columns) {
  if (names_.writing.last_inserted.empty() || replaced_) return fetch_one(columns);
  if (!execute()) return std::nullopt;
  write_select(columns, {});
  text_.append(u" where ").append(names_.writing.last_inserted);
  return fetch_one(columns);
}

// A key may have nulls. But one that has nothing else was only not told, and so was a null that the database gives.
bool Update::knows_key(RowSlot slot, bool has_come_back) const {
  const std::vector<int> key = identity();
  const auto is_there = [&](int index) { return !is_null(newest(slot, index)); };
  const auto is_known = [&](int index) { return is_there(index) || (has_come_back && !column(index).automatic); };
  return key.empty() || (std::ranges::all_of(key, is_known) && std::ranges::any_of(key, is_there));
}

// Inserts a new row. The values that the database stores are read back: at once if the INSERT has to return something
// anyway, else later.
bool Update::insert(RowSlot slot) {
  std::vector<int> given;     // columns that the statement has values for
  std::vector<int> read;      // columns that the INSERT must return, such as a new key
  std::vector<int> left_out;  // columns that get the table's default
  std::vector<int> rounded;   // columns that can't hold the value exactly
  std::vector<int> drawn;     // columns whose value was drawn for the statement
  for (int index = 0; index < count_; ++index) {
    const Field& field = column(index);
    const bool null = is_null(rows_->get(slot, index));
    // A row that was copied has a value in a calculated column, but the table takes none.
    const bool is_written = field.written && !is_generated(index);
    const bool returns_key = field.key && names_.writing.insert.works;
    const bool draws = field.key && names_.writing.draws_keys && !names_.stored[size_t(index)].next_value.empty();
    if (null && draws) {
      if (!draw(slot, index)) return false;
      drawn.push_back(index);
    } else if (null && (field.automatic || returns_key)) {  // the database gives the value
      if (names_.writing.insert.works) read.push_back(index);
    } else if (is_written) {
      const bool is_given = !null || rows_->changed(slot, index);
      (is_given ? given : left_out).push_back(index);
    } else if (returns_key && is_generated(index)) {
      read.push_back(index);
    }
    if (!is_written || !rounds(slot, index)) continue;
    if (returns_key) read.push_back(index);  // nothing else finds a rounded key
    else rounded.push_back(index);
  }
  // Last, since a statement that a script puts in place of this one may have no markers for them.
  given.insert(given.end(), drawn.begin(), drawn.end());
  // Servers disagree on how an INSERT without columns is written, so at least one is named.
  for (int index = 0; index < count_ && given.empty(); ++index) {
    const Field& field = column(index);
    if (field.written && !field.automatic && !is_generated(index)) given.push_back(index);
  }
  write_insert(slot, given, /*has_drawn=*/!drawn.empty());
  // Not all servers and drivers know RETURNING, and who may insert rows may not always see them. So it is only used
  // where a key has to be returned. Then it also returns the table's defaults.
  if (names_.writing.insert.needed) {
    for (const int index : identity()) {
      if (std::ranges::find(read, index) == read.end()) read.push_back(index);
    }
  }
  const bool returns = !read.empty();
  if (returns) {
    read.insert(read.end(), left_out.begin(), left_out.end());
    read.insert(read.end(), rounded.begin(), rounded.end());
  }
  if (names_.writing.last_inserted.empty()) write_returning(read);
  if (!preview(StatementKind::insert) || !takes_values(given)) return false;
  // The script's own statement doesn't write what was drawn.
  if (values_.size() < given.size()) std::erase_if(read_back_, [&](const ReadBack& item) { return item.slot == slot; });
  bool has_come_back = false;
  if (returns) {
    std::optional<std::vector<Kept>> row = fetch_inserted(read);
    if (!row) return false;
    has_come_back = !row->empty();
    take_returned(slot, read, std::move(*row));
  } else if (!execute()) {
    return false;
  }
  const bool may_be_elsewhere = names_.writing.insert.needed || !names_.writing.insert.works;
  if (names_.writing.draws_keys && may_be_elsewhere && !replaced_ && !knows_key(slot, has_come_back))
    return report(db::code_refused, u"A trigger or rule has taken the new row, and nothing tells its key: the column "
                                    u"needs a default, and the user the right to use its sequence");

  // Columns that the statement hasn't returned are read back later, if the table may have other values there than the
  // row. A table that `rewrites_rows`, as by triggers, may also have changed what was returned.
  std::erase_if(left_out, [&](int index) { return names_.stored[size_t(index)].default_text.empty(); });
  left_out.insert(left_out.end(), rounded.begin(), rounded.end());
  if (names_.rewrites_rows || !returns) expect_changes(slot, std::move(left_out));
  ++inserted;
  return true;
}

// Notes that these columns of the row are to be read back, since the table may hold other values there. If the table
// has triggers, that may be so in any column.
void Update::expect_changes(RowSlot slot, std::vector<int> columns) {
  if (names_.rewrites_rows) {
    columns.clear();
    for (int index = 0; index < count_; ++index) {
      const bool is_stored = column(index).written || column(index).automatic || is_generated(index);
      const bool is_blob = column(index).type == type_blob && !is_null(rows_->get(slot, index));  // may be long
      if (is_stored && !is_blob) columns.push_back(index);
    }
  }
  std::vector<Condition> key;
  const std::optional<Kept> row_id = std::exchange(row_id_, std::nullopt);
  if (row_id) key.push_back({row_id_column, *row_id});
  for (int index = 0; index < count_ && !row_id; ++index) {
    if (!column(index).key) continue;
    const Value value = newest(slot, index);
    if (is_null(value)) return;  // without its key, the row can't be found again
    key.push_back({index, value});
  }
  if (!key.empty() && !columns.empty()) written_.push_back({slot, std::move(key), std::move(columns)});
}

// Reads back the rows that were noted. Otherwise the next update would take the table's own changes in them for those
// of somebody else. If the user may write to the table but not read it, the update goes on without reading.
void Update::read_changes() {
  quiet_ = true;
  for (const Written& row : written_) {
    write_select(row.columns, row.key);
    std::optional<std::vector<Kept>> now = fetch_one(row.columns);
    if (!now) break;
    for (size_t i = 0; i < now->size(); ++i) read_back_.push_back({row.slot, row.columns[i], std::move((*now)[i])});
  }
  quiet_ = false;
}

// The row is only written if these columns still have the values that were read: the key, and the columns that the
// definition's `guard` names.
std::vector<Condition> Update::guards_of(RowSlot slot, bool for_delete) const {
  std::vector<Condition> conditions = key_of(slot);
  if (guard_ == Guard::key) return conditions;
  for (int index = 0; index < count_; ++index) {
    const Field& field = column(index);
    const bool comparable = field.written && !field.key && field.type != type_blob;
    if (!comparable) continue;
    if (guard_ == Guard::all || for_delete || rows_->changed(slot, index))
      conditions.push_back({index, rows_->original(slot, index)});
  }
  return conditions;
}

// Whether the table may find another key for a row than the statement gives it.
bool Update::may_get_other_key(RowSlot slot, std::span<const int> set) const {
  if (names_.writing.update.needed || !names_.writing.update.works) return names_.writing.update.needed;
  for (int index = 0; index < count_; ++index) {
    if (!column(index).key) continue;
    const bool is_set = std::ranges::find(set, index) != set.end();
    if (is_generated(index) || (is_set && rounds(slot, index))) return true;
  }
  return false;
}

// Writes an UPDATE, or a DELETE if there are no columns to set.
void Update::write_change(RowSlot slot, std::span<const int> set, std::span<const Condition> conditions) {
  values_.clear();
  text_.assign(set.empty() ? u"delete from " : u"update ").append(names_.table);
  Text joint = u" set ";
  for (const int index : set) {
    text_.append(joint).append(names_.columns[size_t(index)]).append(u" = ?");
    joint = u", ";
    values_.push_back(written(rows_->get(slot, index), index));
  }
  write_where(conditions);
  const bool returns = set.empty() ? names_.writing.remove.needed : may_get_other_key(slot, set);
  returned_ = returns ? identity() : std::vector<int>();
  if (returns) write_returning(returned_);
}

// The database itself would refuse these values, too, but not say in which column they stand.
bool Update::takes_values(std::span<const int> set) {
  if (replaced_) return true;
  db::Connection* const connection = connect();
  if (!connection) return false;
  for (size_t i = 0; i < set.size(); ++i) {
    std::u16string reason = db::refusal_for(*connection, values_[i], names_.columns[size_t(set[i])]);
    if (!reason.empty()) return report(db::code_conversion, std::move(reason));
  }
  return true;
}

// Runs what `write_change` has written.
bool Update::execute_change(RowSlot slot, std::span<const int> set) {
  if (returned_.empty() || replaced_) return execute();
  std::optional<std::vector<Kept>> row = fetch_one(returned_);
  if (!row) return false;
  rows_affected_ = row->empty() ? 0 : 1;  // more than one are a failure
  if (!set.empty()) take_returned(slot, returned_, std::move(*row));
  return true;
}

// The statement must find exactly one row in the table.
bool Update::change(RowSlot slot, StatementKind kind) {
  const bool removes = kind == StatementKind::remove;
  std::vector<int> set;
  if (!removes) {
    std::vector<int> calculated;  // columns to which the database gives their values, whatever a script has set there
    for (int index = 0; index < count_; ++index) {
      if (!column(index).written || !rows_->changed(slot, index)) continue;
      if (is_generated(index)) calculated.push_back(index);
      else set.push_back(index);
    }
    if (set.empty()) {
      if (!calculated.empty()) expect_changes(slot, std::move(calculated));
      return true;
    }
  }
  std::vector<Condition> conditions = guards_of(slot, removes);
  if (!has_clear_key(conditions)) return false;
  write_change(slot, set, conditions);
  if (!preview(kind) || !takes_values(set) || !execute_change(slot, set)) return false;
  if (replaced_) {  // a script may have put any statement there
    // Only an UPDATE or DELETE must change a row. Nobody can tell how many rows a procedure should change.
    db::Token first;
    db::Tokens(text_).next(first);
    if (!rows_affected_ && (first.is(u"update") || first.is(u"delete"))) return conflict();
  } else {
    if (!rows_affected_ && !change_again(slot, set, std::move(conditions))) return false;
    if (rows_affected_ > 1) return ambiguous();
  }
  if (removes) {
    ++deleted;
    return true;
  }
  std::erase_if(set, [&](int index) { return !rounds(slot, index); });
  expect_changes(slot, std::move(set));
  ++updated;
  return true;
}

// The statement has found no row. That needn't be a conflict: the server may write a value in another form than we do,
// or have more digits of it. So the row is read by its key, as it was read before. If it has the same values, the
// statement is repeated with all that the server knows of them.
bool Update::change_again(RowSlot slot, std::span<const int> set, std::vector<Condition> conditions) {
  const std::u16string statement = text_;
  std::vector<int> wanted;
  for (const Condition& condition : conditions) wanted.push_back(condition.column);
  write_select(wanted, key_of(slot), /*with_spellings=*/true);
  const std::optional<std::vector<Kept>> now = fetch_one(wanted, /*with_spellings=*/true);
  if (!now) return false;
  text_ = statement;
  if (now->empty()) {
    const bool has_done_it = set.empty() && !names_.writing.counts_removed;  // the row has gone, in whatever way
    return has_done_it || conflict();
  }
  std::u16string unused;
  for (size_t i = 0; i < conditions.size(); ++i) {
    Value theirs = (*now)[i];
    Value ours = conditions[i].value;
    const Field& field = column(wanted[i]);
    if (!fit(theirs, field, unused) || !fit(ours, field, unused)) return conflict();
    if (!same(theirs, ours)) return conflict();
    if (field.key || is_null(theirs)) continue;
    conditions[i].value = (*now)[conditions.size() + i];
    conditions[i].is_spelt = true;
  }
  write_change(slot, set, conditions);
  if (!execute_change(slot, set)) return false;
  return rows_affected_ || conflict();
}

// ---- Reselecting

class Reselection final : RowOperation {
 public:
  explicit Reselection(Store& store) : RowOperation(store, Request::reselect) {}

  bool run(int32_t row) {
    row_ = row;
    const RowSlot slot = rows_->slot(Buffer::primary, row);
    if (!needs_key() || !prepare()) return false;
    std::vector<int> wanted;
    for (int index = 0; index < count_; ++index) {
      const Field& field = column(index);
      const bool is_stored = field.written || field.automatic || is_generated(index);
      if (is_stored || field.key) wanted.push_back(index);
    }
    const std::vector<Condition> key = key_of(slot);
    if (!has_clear_key(key)) return false;
    write_select(wanted, key);
    if (!preview(StatementKind::select)) return false;
    const auto fresh = fetch_one(wanted);
    if (!fresh) return false;
    if (fresh->empty()) return report(code_conflict, u"The row is no longer in the database");
    std::u16string unused;
    for (size_t i = 0; i < wanted.size(); ++i) {
      Value value = (*fresh)[i];
      fit(value, column(wanted[i]), unused);
      rows_->fill_from_database(slot, wanted[i], value);
    }
    rows_->set_status(slot, Status::unchanged);
    rows_->tell({.kind = Change::item, .row = row, .count = 1});
    return true;
  }
};

bool may_write(Store& store) {
  if (store.definition().part(Kind::source).text(u"name").empty()) return store.fail(u"the definition names no table");
  if (!store.can_change_rows()) return false;
  if (!store.link) return store.fail(u"there is no connection: connect first, then call settransobject");
  return true;
}

}  // namespace

bool Store::update(bool accept, bool reset) {
  if (!may_write(*this)) return false;
  if (accept) {
    // The scripts that check the text may end the connection or the definition.
    if (!accept_text() || !may_write(*this)) return false;
  }
  // The update is over before the event runs, whose script may begin another one.
  std::vector<OBDATA> counts;
  {
    Update update(*this);
    if (!update.run(reset)) return false;
    counts = {node_long(update.inserted), node_long(update.updated), node_long(update.deleted)};
  }
  // What a person has saved stays, whichever of the stores that share the rows has saved it.
  if (Work::is_asked_for(Asks::acceptance))
    for (RowsUser* user : rows_->users) static_cast<Store*>(user)->settle();
  raise(kxm_zqnupdateend, std::move(counts));
  return true;
}

bool Store::reselect_row(int32_t row) {
  if (!row_id(row)) return fail(u"there is no row %d", row);
  if (!may_write(*this) || !Reselection(*this).run(row)) return false;
  if (row == current_row_) drop_pending_text();
  return true;
}

}  // namespace kx::ravelin

// Writing changes back, without overwriting what others have written meanwhile; and fetching one row anew.
#include <algorithm>

#include "features/ravelin/sql/link.h"
#include "platform/db/driver.h"
#include "runtime/sql/host.h"

namespace kx::ravelin {
namespace {

struct Condition {
  int column;
  Kept value;
};

// What is written for a real is the number that people see: 0.1, not 0.100000001.
Value to_be_written(const Value& value, uint16_t type) {
  if (type != type_real || is_null(value)) return value;
  return parse_double(plain_text(value, type));
}

// Whether an item gets back from this column what it has written there. Else the column rounds the value or cuts it.
bool keeps(const db::Column& column, const Field& field, const Value& value) {
  if (is_null(value) || field.type == type_blob) return true;
  const bool whole = db::group_of(column.type) == db::Group::whole;  // of whatever size: the server has taken it
  std::u16string there;
  std::u16string back;
  Value stored = value;
  if (!db::convert(stored, whole ? db::Type::int64 : column.type, there)) return false;
  if (auto* number = std::get_if<double>(&stored); number && column.type == db::Type::real32) *number = float(*number);
  if (auto* number = std::get_if<Decimal>(&stored); number && (column.length || column.scale))
    dec_truncate(*number, *number, column.scale);
  if (auto* moment = std::get_if<DateTime>(&stored); moment && moment->has_time()) {
    uint32_t unit = 1;
    for (int places = std::max(column.scale, 0); places < 6; ++places) unit *= 10;
    moment->microseconds -= moment->microseconds % unit;
  }
  return fit(stored, field, back) && same(stored, value);
}

// What the database has put into a row that keeps its status until the transaction is committed.
struct FilledItem {
  RowSlot slot;
  int column;
  int32_t row_id;
  bool row_is_new;
  bool is_changed;
  Kept before;
  Kept now;
  std::optional<uint64_t> author;  // before, in an exchange
};

// The transaction was rolled back, and somebody else may get the keys that its new rows had. What a script has set
// since then stays. So do new rows that it has reset, which count as written.
void take_back(Rows& rows, uint64_t owner, std::span<const FilledItem> items) {
  if (rows.exchange.sender != owner) return;  // other rows have these ids now
  for (size_t i = items.size(); i-- > 0;) {
    const auto& [slot, column, row_id, row_is_new, is_changed, before, now, author] = items[i];
    if (rows.id(slot) != row_id || is_new(rows.status(slot)) != row_is_new) continue;
    if (rows.changed(slot, column) != is_changed || !same(rows.get(slot, column), now)) continue;
    rows.fill(slot, column, before);
    if (author) rows.exchange.authors[{row_id, column}] = *author;
    else rows.exchange.authors.erase({row_id, column});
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
  void write_where(std::span<const Condition>);
  void write_select(std::span<const int> columns, std::span<const Condition> key);
  // The one row that `text_` gives, which has these columns; empty when there is none. Nothing after dberror.
  std::optional<std::vector<Kept>> fetch_one(std::span<const int> columns, bool as_spelt = false);
  bool conflict() { return report(code_conflict, conflict_text); }
  bool ambiguous() { return report(db::code_refused, u"More than one row has this key"); }
  const Field& column(int index) const { return columns_[size_t(index)]; }
  bool rounds(RowSlot slot, int index) const {  // the table does, what the row has there
    return !keeps(names_.stored[size_t(index)], column(index), rows_->get(slot, index));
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
  return std::ranges::any_of(columns_, &Field::key) || store_.fail(u"the definition has no key to find rows by");
}

std::vector<Condition> RowOperation::key_of(RowSlot slot) const {
  std::vector<Condition> key;
  for (int index = 0; index < count_; ++index)
    if (column(index).key) key.push_back({index, rows_->original(slot, index)});
  return key;
}

void RowOperation::write_where(std::span<const Condition> conditions) {
  for (const Condition& condition : conditions) {
    text_.append(&condition == conditions.data() ? u" where " : u" and ");
    const std::u16string& name = names_.columns[size_t(condition.column)];
    if (is_null(condition.value)) {
      text_.append(name).append(u" is null");
      continue;
    }
    // A key is compared as its index does.
    const Field& field = column(condition.column);
    if (field.type == type_string && !field.key) text_ += names_.text_conditions[size_t(condition.column)];
    else text_.append(name).append(u" = ?");
    values_.push_back(condition.value);
  }
}

void RowOperation::write_select(std::span<const int> columns, std::span<const Condition> key) {
  text_.clear();
  values_.clear();
  for (const int index : columns)
    text_.append(text_.empty() ? u"select " : u", ").append(names_.columns[size_t(index)]);
  text_.append(u" from ").append(names_.table);
  write_where(key);
}

std::optional<std::vector<Kept>> RowOperation::fetch_one(std::span<const int> columns, bool as_spelt) {
  db::StatementPtr result;
  if (!execute(&result)) return {};
  std::vector<Kept> row;
  if (!result || result->columns().size() != columns.size()) return row;
  std::vector<db::Type> types;
  for (const int index : columns) {
    uint16_t type = column(index).type;
    if (as_spelt && is_moment(type)) type = type_string;
    if (as_spelt && type == type_real) type = type_double;
    types.push_back(database_type(type));
  }
  result->bind(types);
  db::Outcome outcome = result->fetch();
  if (outcome.ok()) {
    row.assign(result->row().begin(), result->row().end());
    outcome = result->fetch();
  }
  result = nullptr;
  if (outcome.status > 0) return row;
  if (outcome.ok()) ambiguous();
  else report(outcome);
  return std::nullopt;
}

// ---- Updating

class Update final : RowOperation {
 public:
  explicit Update(Store& store) : RowOperation(store, Request::update) { rows_->journal = &edits_; }
  ~Update() {
    undo();
    rows_->journal = nullptr;
  }
  bool run(bool reset);
  int32_t inserted = 0;
  int32_t updated = 0;
  int32_t deleted = 0;

 private:
  struct Step {
    StatementKind kind;
    Buffer buffer;
    int32_t row;
  };
  struct ReadBack {
    RowSlot slot;
    int column;
    Kept value;
  };
  struct Written {
    RowSlot slot;
    std::vector<Condition> key;
    std::vector<int> columns;
  };

  void plan();
  bool write(const Step&);
  void write_insert(RowSlot, std::span<const int> given);
  bool insert(RowSlot);
  void expect_changes(RowSlot, std::vector<int> columns);
  void read_changes();
  std::vector<Condition> guards_of(RowSlot, bool for_delete) const;
  void write_change(RowSlot, std::span<const int> set, std::span<const Condition>);
  bool change(RowSlot, StatementKind);
  bool change_again(RowSlot, std::span<const int> set, std::vector<Condition>);
  void finish(bool reset);
  void undo() override;

  const Guard guard_ = definition_->part(Kind::source).choice<Guard>(u"guard");
  std::vector<Step> steps_;
  std::vector<ReadBack> read_back_;
  std::vector<Written> written_;  // rows in which the table may have changed something by itself
  std::vector<FilledItem> filled_;
  std::vector<Rows::Edit> edits_;
  bool own_transaction_ = false;
};

void Update::plan() {
  for (int32_t row = 1; row <= rows_->count(Buffer::deleted); ++row)
    if (!is_new(rows_->status(rows_->slot(Buffer::deleted, row))))
      steps_.push_back({StatementKind::remove, Buffer::deleted, row});
  for (const Status status : {Status::changed, Status::new_changed})
    for (const Buffer buffer : {Buffer::primary, Buffer::filtered})
      for (int32_t row = 1; row <= rows_->count(buffer); ++row)
        if (rows_->status(rows_->slot(buffer, row)) == status)
          steps_.push_back({is_new(status) ? StatementKind::insert : StatementKind::update, buffer, row});
}

bool Update::run(bool reset) {
  if (store_.raise(kxm_zqnupdatestart)) return store_.fail(u"a script has refused to update");
  edits_.clear();
  plan();
  if (steps_.empty()) {
    finish(reset);
    return true;
  }
  const bool only_inserts = steps_[0].kind == StatementKind::insert;  // which come last
  if (!only_inserts && !needs_key()) return false;
  if (!prepare()) return false;
  db::Connection* connection = connect();
  own_transaction_ = !connection->in_transaction();
  if (own_transaction_ && !connection->begin().ok()) return report(connection->outcome());
  if (!std::ranges::all_of(steps_, [&](const Step& step) { return write(step); })) return false;
  read_changes();
  text_.clear();
  buffer_ = Buffer::primary;
  row_ = 0;
  connection = connect();
  if (!connection) return false;
  if (own_transaction_ && !connection->commit().ok()) return report(connection->outcome());
  const bool is_committed = std::exchange(own_transaction_, false);
  finish(reset);
  if (is_committed || filled_.empty()) return true;
  connection->when_rolled_back([known = rows_.watch(), owner = rows_->exchange.sender, items = std::move(filled_)] {
    if (const std::shared_ptr<Rows> rows = known.lock()) take_back(*rows, owner, items);
  });
  return true;
}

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
  std::erase_if(edits_, [&](const Rows::Edit& edit) { return edit.slot == slot; });  // these go with the row
  return step.kind == StatementKind::insert ? insert(slot) : change(slot, step.kind);
}

// Only now, when nothing can fail any more, do the rows learn of it.
void Update::finish(bool reset) {
  rows_->journal = nullptr;
  std::u16string unused;
  for (const auto& [slot, index, kept] : read_back_) {
    Value value = kept;
    fit(value, column(index), unused);
    const auto edit =
        std::ranges::find_if(edits_, [&](const Rows::Edit& one) { return one.slot == slot && one.column == index; });
    if (edit != edits_.end()) {  // a script has put something newer there
      edit->before = value;
      continue;
    }
    if (same(rows_->get(slot, index), value)) continue;
    if (!reset) {
      const auto& authors = rows_->exchange.authors;
      const auto author = authors.find({rows_->id(slot), index});
      filled_.push_back({slot, index, rows_->id(slot), is_new(rows_->status(slot)), rows_->changed(slot, index),
                         rows_->get(slot, index), value,
                         author == authors.end() ? std::nullopt : std::optional(author->second)});
    }
    rows_->refill(slot, index, value);
  }
  if (!reset) return rows_->tell({Change::rows});
  std::erase_if(edits_, [&](const Rows::Edit& edit) { return !is_changed(rows_->status(edit.slot)); });
  for (const Step& step : steps_)
    if (step.kind == StatementKind::insert) rows_->set_status(rows_->slot(step.buffer, step.row), Status::unchanged);
  for (const Rows::Edit& edit : edits_)  // new rows that a script has filled in meanwhile are still to come
    if (is_new(rows_->status(edit.slot))) rows_->set_status(edit.slot, Status::new_row);
  rows_->reset_statuses();
  for (const Rows::Edit& edit : edits_) rows_->mark_changed(edit.slot, edit.column, edit.before);
}

void Update::write_insert(RowSlot slot, std::span<const int> given) {
  values_.clear();
  text_.assign(u"insert into ").append(names_.table);
  for (const int& index : given) {
    text_.append(&index == given.data() ? u" (" : u", ").append(names_.columns[size_t(index)]);
    values_.push_back(to_be_written(rows_->get(slot, index), column(index).type));
  }
  if (given.empty()) text_ += u" default values";
  for (const int& index : given) text_.append(&index == given.data() ? u") values (?" : u", ?");
  if (!given.empty()) text_ += u')';
}

bool Update::insert(RowSlot slot) {
  std::vector<int> given;
  std::vector<int> read;
  std::vector<int> left_out;
  std::vector<int> rounded;
  for (int index = 0; index < count_; ++index) {
    const bool null = is_null(rows_->get(slot, index));
    const bool expected = column(index).automatic || (column(index).key && names_.returning);
    if (expected && null) read.push_back(index);
    else if (column(index).written && (!null || rows_->changed(slot, index))) given.push_back(index);
    else if (column(index).written) left_out.push_back(index);
    if (!column(index).written || !rounds(slot, index)) continue;
    if (column(index).key && names_.returning) read.push_back(index);  // nothing else finds a rounded key
    else rounded.push_back(index);
  }
  // Servers disagree on how to say "nothing".
  const auto plain = std::ranges::find_if(columns_, [](const Field& one) { return one.written && !one.automatic; });
  if (given.empty() && plain != columns_.end()) given.push_back(int(plain - columns_.begin()));
  write_insert(slot, given);
  // Not all servers and drivers know RETURNING. Where it is needed for a key, it also tells the table's defaults.
  const bool returns = !read.empty();
  if (returns) {
    read.insert(read.end(), left_out.begin(), left_out.end());
    read.insert(read.end(), rounded.begin(), rounded.end());
  }
  for (const int& index : read)
    text_.append(&index == read.data() ? u" returning " : u", ").append(names_.columns[size_t(index)]);
  if (!preview(StatementKind::insert)) return false;
  std::optional<std::vector<Kept>> row;
  if (returns) {
    row = fetch_one(read);
    if (!row) return false;
  } else if (!execute()) {
    return false;
  }
  for (size_t i = 0; row && i < row->size(); ++i) read_back_.push_back({slot, read[i], std::move((*row)[i])});
  std::erase_if(left_out, [&](int index) { return names_.stored[size_t(index)].default_text.empty(); });
  left_out.insert(left_out.end(), rounded.begin(), rounded.end());
  if (names_.rewrites_rows || !returns) expect_changes(slot, std::move(left_out));
  ++inserted;
  return true;
}

// The table may have put something else into these columns, or into any if it has triggers.
void Update::expect_changes(RowSlot slot, std::vector<int> columns) {
  if (names_.rewrites_rows) {
    columns.clear();
    for (int index = 0; index < count_; ++index) {
      const bool long_one = column(index).type == type_blob && !is_null(rows_->get(slot, index));
      if ((column(index).written || column(index).automatic) && !long_one) columns.push_back(index);
    }
  }
  std::vector<Condition> key;
  for (int index = 0; index < count_; ++index) {
    if (!column(index).key) continue;
    Value value = rows_->get(slot, index);
    for (size_t i = read_back_.size(); i-- > 0 && read_back_[i].slot == slot;)
      if (read_back_[i].column == index) value = read_back_[i].value;
    if (is_null(value)) return;
    key.push_back({index, value});
  }
  if (!key.empty() && !columns.empty()) written_.push_back({slot, std::move(key), std::move(columns)});
}

// What the table has made of the rows would later look like the change of somebody else. Who may write there but not
// read goes on without it.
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

std::vector<Condition> Update::guards_of(RowSlot slot, bool for_delete) const {
  std::vector<Condition> conditions = key_of(slot);
  for (int index = 0; guard_ != Guard::key && index < count_; ++index) {
    const bool comparable = column(index).written && !column(index).key && column(index).type != type_blob;
    if (!comparable) continue;
    if (guard_ == Guard::all || for_delete || rows_->changed(slot, index))
      conditions.push_back({index, rows_->original(slot, index)});
  }
  return conditions;
}

// Without columns to set it is a DELETE.
void Update::write_change(RowSlot slot, std::span<const int> set, std::span<const Condition> conditions) {
  values_.clear();
  text_.assign(set.empty() ? u"delete from " : u"update ").append(names_.table);
  for (const int& index : set) {
    text_.append(&index == set.data() ? u" set " : u", ").append(names_.columns[size_t(index)]).append(u" = ?");
    values_.push_back(to_be_written(rows_->get(slot, index), column(index).type));
  }
  write_where(conditions);
}

bool Update::change(RowSlot slot, StatementKind kind) {
  const bool removes = kind == StatementKind::remove;
  std::vector<int> set;
  for (int index = 0; !removes && index < count_; ++index)
    if (column(index).written && rows_->changed(slot, index)) set.push_back(index);
  if (!removes && set.empty()) return true;
  std::vector<Condition> conditions = guards_of(slot, removes);
  write_change(slot, set, conditions);
  if (!preview(kind) || !execute()) return false;
  if (replaced_) {
    // Of a procedure and the like nobody can tell how many rows it should have met.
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

// The server may spell a value otherwise than we do, or have more digits of it. Then its own values find the row.
bool Update::change_again(RowSlot slot, std::span<const int> set, std::vector<Condition> conditions) {
  const std::u16string statement = text_;
  std::vector<int> wanted;
  for (const Condition& condition : conditions) wanted.push_back(condition.column);
  write_select(wanted, key_of(slot));
  const std::optional<std::vector<Kept>> now = fetch_one(wanted, true);
  if (!now) return false;
  text_ = statement;
  if (now->empty()) return conflict();
  std::u16string unused;
  for (size_t i = 0; i < conditions.size(); ++i) {
    Value theirs = (*now)[i];
    Value ours = conditions[i].value;
    const Field& field = column(wanted[i]);
    if (!fit(theirs, field, unused) || !fit(ours, field, unused) || !same(theirs, ours)) return conflict();
    conditions[i].value = (*now)[i];
  }
  write_change(slot, set, conditions);
  if (!execute()) return false;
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
    for (int index = 0; index < count_; ++index)
      if (column(index).written || column(index).key || column(index).automatic) wanted.push_back(index);
    write_select(wanted, key_of(slot));
    const auto fresh = preview(StatementKind::select) ? fetch_one(wanted) : std::nullopt;
    if (!fresh) return false;
    if (fresh->empty()) return report(code_conflict, u"The row is no longer in the database");
    std::u16string unused;
    for (size_t i = 0; i < wanted.size(); ++i) {
      Value value = (*fresh)[i];
      fit(value, column(wanted[i]), unused);
      rows_->refill(slot, wanted[i], value);
    }
    rows_->set_status(slot, Status::unchanged);
    rows_->tell({Change::item, row, 1});
    return true;
  }
};

bool may_write(Store& store) {
  if (store.definition().part(Kind::source).text(u"name").empty()) return store.fail(u"the definition names no table");
  if (!store.may_move_rows()) return false;
  return store.link || store.fail(u"there is no connection: connect first, then call settransobject");
}

}  // namespace

bool Store::update(bool accept, bool reset) {
  if (!may_write(*this)) return false;
  // The scripts that check the text may have ended the connection or the definition.
  if (accept && (!accept_text() || !may_write(*this))) return false;
  std::vector<OBDATA> counts;
  {
    Update update(*this);
    if (!update.run(reset)) return false;
    counts = {node_long(update.inserted), node_long(update.updated), node_long(update.deleted)};
  }
  raise(kxm_zqnupdateend, std::move(counts));
  return true;
}

bool Store::reselect_row(int32_t row) {
  if (!row_id(row)) return fail(u"there is no row %d", row);
  if (!may_write(*this) || !Reselection(*this).run(row)) return false;
  if (row == current_row_) drop_text();
  return true;
}

}  // namespace kx::ravelin

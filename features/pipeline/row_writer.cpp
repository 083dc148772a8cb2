#include "features/pipeline/row_writer.h"

#include <algorithm>

#include "platform/db/driver.h"
#include "platform/text/text.h"

namespace kx::pipeline {
namespace {

constexpr size_t most_markers = 32766;  // the embedded database takes no more in one statement

void join(std::u16string& list, std::u16string_view separator, std::u16string_view item) {
  if (!list.empty()) list += separator;
  list += item;
}

// Conditions that a column of a key has a value, each with a marker for that. The first one finds the row by its index.
// Where "a" also finds "A", a second one tells them apart.
std::vector<std::u16string> equal_to(db::Connection& connection, std::u16string_view name, const db::Column& column) {
  std::vector<std::u16string> conditions = {std::u16string(name) + u" = ?"};
  std::u16string exact = connection.text_condition(name, column);
  if (db::group_of(column.type) == db::Group::text && exact != conditions[0]) conditions.push_back(std::move(exact));
  return conditions;
}

// Where a server can't bind values, they are written into the statement.
const db::Outcome& execute(db::Connection& connection, std::u16string_view text, std::vector<db::Value>& values,
                           db::StatementPtr* result) {
  if (connection.capabilities().binds) return connection.execute(text, values, result);
  const std::u16string with_literals = connection.with_literals(text, values);
  return connection.execute(with_literals, values, result);
}

// Runs a statement for several rows. If the server would keep some of the rows after a failure, a savepoint undoes
// them.
bool all_or_nothing(db::Connection& destination, std::u16string_view text, Row values) {
  const bool guarded = !destination.capabilities().fails_whole;
  if (guarded) throw_if_failed(Side::destination, destination.execute(u"SAVEPOINT kx_batch"));
  const bool done = destination.execute(text, values).ok();
  if (!done && destination.out_of_order()) throw failure_of(Side::destination, destination.outcome());
  if (guarded && !done) throw_if_failed(Side::destination, destination.execute(u"ROLLBACK TO kx_batch"));
  if (guarded) throw_if_failed(Side::destination, destination.execute(u"RELEASE kx_batch"));
  return done;
}

}  // namespace

RowWriter::RowWriter(const Definition& d, const Place& place, db::Connection* source, db::Connection& destination)
    : table_(place.in_sql), updates_(d.mode == Mode::update), columns_(d.destination.columns.size()),
      keeps_decimals_(keeps_decimals(destination)), keeps_texts_(destination.capabilities().loose_types) {
  for (size_t i = 0; i < columns_; i++) {
    const Column& column = d.destination.columns[i];
    const db::Column matched = match_type(destination.types(), column);
    Target& target = targets_.emplace_back(
        Target{.in_sql = place.column_in_sql(destination, column), .is_equal = {}, .type = matched.type});
    if (matched.type == db::Type::decimal && matched.length > 0) target.scale = matched.scale;
    target.key = column.key;
    // A table that exists may have the column as another type than the definition names.
    const db::Column* const known = place.find(column);
    target.is_equal = equal_to(destination, target.in_sql, known ? *known : matched);
    target.zoned = is_zoned(destination, place, column);
    target.untyped = known && is_untyped(*known);
    target.nullable = column.nulls == Nulls::allowed;
    target.written = matched.type != db::Type::timestamp && !column.excluded();
    const bool has_source = i < d.source.columns.size();  // else each new row gets the initial value
    target.updated = target.written && !column.key && has_source;
    if (column.nulls != Nulls::refused || column.excluded()) continue;
    const db::Type kind = has_source ? d.source.columns[i].type : column.type;
    target.initial = initial_value(column.initial_value, kind);
    if (column.initial_value == u"today" && db::group_of(kind) == db::Group::moment) target.today = kind;
  }
  for (const Blob& blob : d.blobs) add_blob(d, blob, place, *source, destination);
  insert_ = insert_for(/*values=*/{});
  find_ = find_for(/*values=*/{});
  buffers_.resize(targets_.size());
}

// ---- Blobs go into the statement of their row, so that it arrives whole or not at all.

void RowWriter::add_blob(const Definition& d, const Blob& blob, const Place& place, db::Connection& source,
                         db::Connection& destination) {
  const Place from(source, Side::source, blob.table);
  BlobSource& reading = blobs_.emplace_back();
  reading.select = u"SELECT " + from.column_in_sql(source, blob.source) + u" FROM " + from.in_sql + u" WHERE ";
  // The names in the keylist, with "/" between them, are those of source columns.
  for (size_t at = 0; at <= blob.keylist.size();) {
    const size_t end = std::min(blob.keylist.find(u'/', at), blob.keylist.size());
    const std::u16string_view written = std::u16string_view(blob.keylist).substr(at, end - at);
    const std::u16string wanted = split_name(written, column_parts).back().text;
    const size_t before = reading.key.size();
    for (size_t i = 0; i < d.source.columns.size(); i++) {
      const Column& column = d.source.columns[i];
      if (!same_name(column_name(column).text, wanted)) continue;
      const std::u16string name = from.column_in_sql(source, column);
      const db::Column* const known = from.find(column);
      reading.key.push_back({i, name, equal_to(source, name, known ? *known : db::Column{.type = column.type})});
    }
    if (reading.key.size() == before) throw Failure{bad_blob_key};
    at = end + 1;
  }
  targets_.push_back(
      {.in_sql = place.column_in_sql(destination, blob.destination), .type = db::Type::blob, .nullable = true});
}

// False when the source has no row with that key, as when somebody has deleted it meanwhile.
bool RowWriter::read_blob(db::Connection& source, BlobSource& blob, Row source_row) {
  std::u16string condition;
  std::vector<db::Value> values;
  for (const auto& [place, name, is_equal] : blob.key) {
    const bool null = place >= source_row.size() || db::is_null(source_row[place]);
    if (null) join(condition, u" AND ", name + u" IS NULL");
    for (size_t i = 0; i < is_equal.size() && !null; i++) {
      join(condition, u" AND ", is_equal[i]);
      values.push_back(source_row[place]);
      const auto* const text = std::get_if<std::u16string_view>(&values.back());
      const std::optional<DateTime> utc = text ? db::read_offset(*text) : std::nullopt;
      if (!utc || !source.capabilities().zones || source.capabilities().reads_offsets) continue;
      const std::optional<DateTime> shown = source_clocks_.shown_at(source, *utc);
      if (!shown) continue;
      refusal_ = source_clocks_.doubt(source, *shown);
      if (!refusal_.empty()) return false;
      values.back() = *shown;
    }
  }
  db::StatementPtr found;
  throw_if_failed(Side::source, execute(source, blob.select + condition, values, &found));
  // A column of blobs may also have a text there, which stays one.
  const bool stays_as_it_is = keeps_texts_ && source.capabilities().loose_types;
  if (found && stays_as_it_is) found->bind({{db::Type::none}});
  if (!found || !throw_if_failed(Side::source, found->fetch()).ok()) {
    refusal_ = u"The source has no row with this key, from which a blob is to be read";
    return false;
  }
  blob.value = found->row()[0];
  return true;
}

// ---- Values

void RowWriter::complete(Row source, std::vector<db::Value>& values) {
  values.resize(columns_);
  for (size_t i = 0; i < columns_; i++) {
    values[i] = i < source.size() ? source[i] : db::Value();
    if (!db::is_null(values[i])) continue;
    Target& target = targets_[i];
    if (target.today != db::Type::none) target.initial = initial_value(u"today", target.today);  // the time goes on
    values[i] = target.initial.get();  // still null where the column may be
  }
}

// Turns a value into what the column's type takes. What can't be converted goes as it is, for the database to judge.
// False for a number that the database would take, but change.
bool RowWriter::fit(db::Connection& destination, size_t place, db::Value& value, std::u16string& buffer) {
  const Target& target = targets_[place];
  const db::Group group = db::group_of(target.type);
  if (target.untyped) return true;
  if (std::holds_alternative<db::Bytes>(value) && !db::convert(value, db::Type::text, buffer)) {
    refusal_ = db::conversion_message({.name = target.in_sql}, target.type);
    return false;
  }
  if (const auto* text = std::get_if<std::u16string_view>(&value)) {
    if (group == db::Group::moment) {
      if (const auto utc = db::read_offset(*text)) return fit_moment(destination, place, *utc, value);
      db::convert(value, target.type, buffer);  // some servers take 5.4.2027 for May
    }
    // A text would be stored with the digits that there is room for. Only a number is refused if it has more.
    const bool is_exact = group == db::Group::decimal || group == db::Group::whole;
    if (!is_exact || keeps_decimals_ || !is_number(*text)) return true;
    Decimal number;
    if (!dec_from_string(number, *text)) {
      refusal_ = db::conversion_message({.name = target.in_sql}, db::Type::decimal);
      return false;
    }
    value = number;
  }
  const bool is_moment = std::holds_alternative<DateTime>(value);
  const bool stays_moment = is_moment && group == db::Group::moment;
  if (stays_moment || group == db::Group::text) {
    db::convert(value, target.type, buffer);
  } else if (group == db::Group::whole && std::holds_alternative<double>(value)) {
    // If convert() is given a column, it makes 29 of 28.999999999999996, and leaves 28.5 as it is.
    db::convert(value, db::Column{.type = target.type}, db::Type::int64, buffer);
  } else if (auto* exact = std::get_if<Decimal>(&value); exact && target.scale >= 0) {
    const bool too_exact = exact->places() > target.scale && !destination.refusal(value).empty();
    if (too_exact) dec_round(*exact, *exact, target.scale);  // as a server would
  }
  // Written into a statement, 1 is no truth on some servers, while '1' suits a column of truths and one of numbers.
  const db::Capabilities& can = destination.capabilities();
  const auto* truth = std::get_if<int64_t>(&value);
  const bool is_truth = target.type == db::Type::boolean && truth && (*truth == 0 || *truth == 1);
  if (is_truth && can.truths_are_texts && !can.binds) value = *truth ? u"1" : u"0";
  refusal_ = db::refusal_for(destination, value, target.in_sql);
  return refusal_.empty();
}

// A moment that knows its offset from UTC: a column with a zone gets that very moment, any other one what the clocks of
// the destination show then.
bool RowWriter::fit_moment(db::Connection& destination, size_t place, const DateTime& utc, db::Value& value) {
  const Target& target = targets_[place];
  if (target.zoned && destination.capabilities().reads_offsets) return true;
  if (!destination.capabilities().zones) return true;  // for the database to judge
  const std::optional<DateTime> shown = clocks_.shown_at(destination, utc);
  if (!shown) {
    refusal_ = format_text(u"Column %s: the server can't tell what its clocks show at %s", target.in_sql,
                           db::text_of_utc(utc));
    return false;
  }
  std::u16string doubt = clocks_.doubt(destination, *shown);
  if (target.zoned && !doubt.empty()) needs_utc_ = true;
  const bool finds_row = updates_ && target.key && !target.zoned && target.type != db::Type::date;
  if (finds_row && !doubt.empty()) {  // the row found could be that of the other moment
    refusal_ = std::move(doubt);
    return false;
  }
  value = *shown;
  std::u16string unused;
  db::convert(value, target.type, unused);
  return true;
}

// Puts all moments that have a zone into `values_` as the clocks of UTC show them.
bool RowWriter::take_utc(Row values) {
  for (size_t i = 0; i < columns_; i++) {
    if (!targets_[i].zoned || db::is_null(values[i])) continue;
    const auto* const text = std::get_if<std::u16string_view>(&values[i]);
    const std::optional<DateTime> utc = text ? db::read_offset(*text) : std::nullopt;
    if (!utc) {
      refusal_ = u"A moment that the clocks show twice can't be written together with one whose offset isn't known";
      return false;
    }
    values_[i] = *utc;
  }
  return true;
}

// ---- Statements

// With values, nulls are left out where they may be: for servers that can't bind.
RowWriter::Statement RowWriter::insert_for(Row values) const {
  Statement insert;
  std::u16string names;
  std::u16string markers;
  for (size_t i = 0; i < targets_.size(); i++) {
    const Target& target = targets_[i];
    const db::Value* const value = values.empty() ? nullptr : &values[i];
    if (!target.written) continue;
    if (value && target.nullable && db::is_null(*value)) continue;
    join(names, u", ", target.in_sql);
    join(markers, u", ", u"?");
    insert.targets.push_back(i);
  }
  if (names.empty() && !values.empty()) return insert_for(/*values=*/{});  // all are null, but one must be named
  insert.text = u"INSERT INTO " + table_ + u" ( " + names + u" ) VALUES ( " + markers + u" )";
  return insert;
}

RowWriter::Statement RowWriter::find_for(Row values) const {
  Statement find;
  std::u16string assignments;
  std::u16string condition;
  for (size_t i = 0; i < targets_.size(); i++) {
    if (!targets_[i].updated) continue;
    join(assignments, u", ", targets_[i].in_sql + u" = ?");
    find.targets.push_back(i);
  }
  for (size_t i = 0; i < columns_; i++) {
    if (!targets_[i].key) continue;
    const bool null = !values.empty() && db::is_null(values[i]);
    if (null) join(condition, u" AND ", targets_[i].in_sql + u" IS NULL");
    for (size_t part = 0; part < targets_[i].is_equal.size() && !null; part++) {
      join(condition, u" AND ", targets_[i].is_equal[part]);
      find.targets.push_back(i);
    }
  }
  find.text = assignments.empty() ? u"SELECT '1' FROM " + table_ : u"UPDATE " + table_ + u" SET " + assignments;
  find.text += u" WHERE " + condition;
  return find;
}

// Runs a statement with the values of the row at hand. False: the database refuses the row. If it doesn't understand
// the statement, or is out of order, no other row would fare better, so that is thrown.
bool RowWriter::run(db::Connection& destination, Statement& statement, db::StatementPtr* result) {
  const bool is_for_all_rows = &statement == &insert_ || &statement == &find_;
  if (is_for_all_rows && !statement.tried) {
    std::vector<db::Column> none;
    statement.tried = true;
    throw_if_failed(Side::destination, destination.describe(statement.text, none));
  }
  bound_.resize(statement.targets.size());
  for (size_t i = 0; i < bound_.size(); i++) bound_[i] = values_[statement.targets[i]];
  if (execute(destination, statement.text, bound_, result).ok()) return true;
  refusal_ = destination.outcome().message;
  if (destination.out_of_order()) throw failure_of(Side::destination, destination.outcome());
  return false;
}

// Sets the values of the row with that key, if it is `found`. False when the database refuses them.
bool RowWriter::update(db::Connection& destination, bool& found) {
  bool null_in_key = false;
  for (size_t i = 0; i < columns_; i++) {
    if (!targets_[i].key) continue;
    if (db::is_null(values_[i])) null_in_key = true;
    const auto* const moment = targets_[i].zoned && !needs_utc_ ? std::get_if<DateTime>(&values_[i]) : nullptr;
    if (!moment) continue;
    refusal_ = clocks_.doubt(destination, *moment);
    if (!refusal_.empty()) return false;  // another row may have this key
  }
  // "= ?" finds no null, so such a row needs a statement of its own.
  Statement special;
  if (null_in_key) special = find_for(values_);
  db::StatementPtr rows;
  if (!run(destination, null_in_key ? special : find_, &rows)) return false;
  // With nothing to set it was a SELECT, which has a result. An UPDATE has a count.
  if (rows) found = throw_if_failed(Side::destination, rows->fetch()).ok();
  else found = destination.outcome().rows > 0;
  return true;
}

bool RowWriter::write(db::Connection* source, db::Connection& destination, Row source_row, Row values) {
  values_.assign(values.begin(), values.end());
  needs_utc_ = false;
  for (size_t i = 0; i < columns_; i++) {
    if (!fit(destination, i, values_[i], buffers_[i])) return false;
  }
  for (BlobSource& blob : blobs_) {
    if (!read_blob(*source, blob, source_row)) return false;
    values_.push_back(blob.value.get());
  }
  if (!needs_utc_) return write_values(destination);
  if (!take_utc(values)) return false;
  struct Session {
    explicit Session(db::Connection& connection) : connection(connection) { connection.show_utc(true); }
    ~Session() { connection.show_utc(false); }
    db::Connection& connection;
  } const in_utc(destination);
  return write_values(destination);
}

bool RowWriter::write_values(db::Connection& destination) {
  bool found = false;
  if (updates_ && !update(destination, found)) return false;
  if (found) return true;
  Statement without_nulls;
  const bool binds = destination.capabilities().binds;
  if (!binds) without_nulls = insert_for(values_);
  if (run(destination, binds ? insert_ : without_nulls)) return true;
  if (!updates_) return false;
  // Somebody else may have inserted the row after our update had found none.
  const std::u16string refusal = refusal_;
  if (update(destination, found) && found) return true;
  refusal_ = refusal;
  return false;
}

size_t RowWriter::write_together(db::Connection& destination, Row rows, size_t width) {
  const db::Capabilities& can = destination.capabilities();
  const size_t markers = insert_.targets.size();
  if (!can.batches || !can.binds || !destination.in_transaction()) return 0;
  if (updates_ || !blobs_.empty() || markers == 0) return 0;

  // The statement stays the same from batch to batch, but for the last one.
  const size_t count = std::min(rows.size() / width, most_markers / markers);
  if (count != together_rows_) {
    together_rows_ = count;
    const std::u16string row_markers = insert_.text.substr(insert_.text.rfind(u'('));  // "( ?, ? )"
    together_ = insert_.text;
    for (size_t i = 1; i < count; i++) together_ += u", " + row_markers;
  }
  bound_.clear();
  buffers_.resize(std::max(buffers_.size(), count * markers));
  for (size_t row = 0; row < count; row++) {
    complete(rows.subspan(row * width, width), values_);
    for (const size_t target : insert_.targets) {
      if (!fit(destination, target, values_[target], buffers_[bound_.size()])) return 0;
      bound_.push_back(values_[target]);
    }
  }
  if (!all_or_nothing(destination, together_, bound_)) return 0;
  return count;
}

}  // namespace kx::pipeline

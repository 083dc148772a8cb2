// Values and results of server databases.
#include <algorithm>
#include <cmath>

#include "platform/date/infinity.h"
#include "platform/db/odbc/odbc.h"
#include "platform/number/floating.h"
#include "platform/text/text.h"

namespace kx::db {

// Texts and blobs aren't copied: they must live until the statement has run, since the driver reads them only then.
Slot::Parameter Slot::set(const Value& value, bool narrow) {
  auto as_text = [&](std::u16string_view characters, bool is_long) {
    const size_t size = std::max<size_t>(characters.size(), 1);  // no type has the size 0
    if (narrow) {
      to_utf8(characters, encoded);
      kind = SQL_C_CHAR;
      length = SQLLEN(encoded.size());
      const SQLSMALLINT type = is_long ? SQL_LONGVARCHAR : SQL_VARCHAR;
      return Parameter{.type = type, .size = std::max(size, encoded.size()), .data = encoded.c_str()};
    }
    kind = SQL_C_WCHAR;
    length = SQLLEN(characters.size() * 2);
    const SQLSMALLINT type = is_long ? SQL_WLONGVARCHAR : SQL_WVARCHAR;
    return Parameter{.type = type, .size = size, .data = characters.data() ? characters.data() : u""};
  };
  // Longer texts and blobs are announced to the server as one of its types for long values.
  constexpr size_t long_text = 4000;  // characters
  constexpr SQLLEN long_blob = 8000;  // bytes
  length = 0;
  if (auto* number = std::get_if<int64_t>(&value)) {
    kind = SQL_C_SBIGINT;
    whole = *number;
    return {.type = SQL_BIGINT, .size = 19, .data = &whole};
  }
  if (auto* number = std::get_if<double>(&value)) {
    kind = SQL_C_DOUBLE;
    real = *number;
    return {.type = SQL_DOUBLE, .size = 15, .data = &real};
  }
  if (auto* number = std::get_if<Decimal>(&value)) {
    text = dec_to_string(*number);
    const Parameter written = as_text(text, /*is_long=*/false);
    return {.type = SQL_NUMERIC, .size = 38, .digits = SQLSMALLINT(number->places()), .data = written.data};
  }
  if (auto* characters = std::get_if<std::u16string_view>(&value)) {
    return as_text(*characters, characters->size() > long_text);
  }
  if (auto* bytes = std::get_if<Bytes>(&value)) {
    kind = SQL_C_BINARY;
    length = SQLLEN(bytes->size());
    const SQLSMALLINT type = length > long_blob ? SQL_LONGVARBINARY : SQL_VARBINARY;
    if (bytes->empty()) return {.type = type, .size = 1, .data = &whole};  // an address is wanted even for no bytes
    return {.type = type, .size = bytes->size(), .data = bytes->data()};
  }
  if (auto* time = std::get_if<DateTime>(&value)) return set_moment(*time, narrow);
  kind = SQL_C_CHAR;  // a null
  length = SQL_NULL_DATA;
  return {.type = SQL_VARCHAR, .size = 1, .data = &whole};
}

// A date or a date with a time goes in the driver's own form, a time alone as a text.
Slot::Parameter Slot::set_moment(const DateTime& value, bool narrow) {
  if (!value.has_date()) {  // the driver's struct for times has no fractions of seconds
    char16_t written[32];
    text.assign(written, write_datetime(value, written));
    return set(std::u16string_view(text), narrow);
  }
  const DateTime valid = datetime_normal(value);  // 1900-01-01 for an impossible date, 00:00:00 for an impossible time
  const auto year = SQLSMALLINT(valid.year + 1900);
  const auto month = SQLUSMALLINT(valid.month + 1);
  if (!value.has_time()) {
    kind = SQL_C_TYPE_DATE;
    date = {year, month, valid.day};
    return {.type = SQL_TYPE_DATE, .size = 10, .data = &date};  // as long as 2004-03-05
  }
  kind = SQL_C_TYPE_TIMESTAMP;
  const SQLUINTEGER nanoseconds = valid.microseconds * 1000;
  moment = {year, month, valid.day, valid.hour, valid.minute, valid.second, nanoseconds};
  return {.type = SQL_TYPE_TIMESTAMP, .size = 26, .digits = 6, .data = &moment};  // 2004-03-05 09:05:03.250000
}

// The value borrows from the slot.
bool Slot::value(Value& value) {
  if (length == SQL_NULL_DATA) {
    value = Null();
    return true;
  }
  DateTime time;
  switch (kind) {
    case SQL_C_SBIGINT: value = whole; return true;
    case SQL_C_DOUBLE: value = is_single ? widened(float(real)) : real; return true;
    case SQL_C_WCHAR:
      if (is_uuid) lower_in_place(std::span(text).first(size_t(length) / 2));
      value = std::u16string_view(text.data(), size_t(length) / 2);
      return true;
    case SQL_C_CHAR:
      if (read_utf8({reinterpret_cast<const char*>(text.data()), size_t(length)}, decoded)) {
        value = std::u16string_view(decoded);
        if (kind_of_moment == Type::none) return true;  // else the text is to become a date or time
        return convert(value, kind_of_moment, decoded);
      }
      [[fallthrough]];  // bytes that are no UTF-8 stay bytes
    case SQL_C_BINARY: value = Bytes(reinterpret_cast<const uint8_t*>(text.data()), size_t(length)); return true;
    case SQL_C_TYPE_DATE:
      if (!datetime_set(time, date.year, date.month, date.day)) return false;
      time.hour = DateTime::no_time;
      break;
    default:
      if (!datetime_set(time, moment.year, moment.month, moment.day, moment.hour, moment.minute, moment.second,
                        int(moment.fraction / 1000))) {  // the driver counts nanoseconds
        return false;
      }
  }
  value = time;
  return true;
}

// As a number, the driver knows infinity.
std::optional<DateTime> Slot::infinity(SQLHSTMT handle, size_t column) const {
  const std::string_view written(reinterpret_cast<const char*>(text.data()), size_t(std::max<SQLLEN>(length, 0)));
  const auto is_it = [&](std::string_view invented) { return written == invented; };
  constexpr std::string_view invented[] = {"9999-12-31 23:59:59", "9999-01-01 00:00:00 BC"};
  if (std::ranges::none_of(invented, is_it)) return {};
  double number = 0;
  SQLLEN size = 0;
  const SQLRETURN answer = SQLGetData(handle, SQLUSMALLINT(column + 1), SQL_C_DOUBLE, &number, sizeof number, &size);
  if (!SQL_SUCCEEDED(answer) || !std::isinf(number)) return {};
  return infinite_moment(/*before_all=*/number < 0);
}

void Slot::bind(SQLHSTMT handle, size_t column) {
  bound = SQL_SUCCEEDED(SQLBindCol(handle, SQLUSMALLINT(column + 1), kind, place(), room(), &length));
}

// Texts and blobs come piece by piece: each call of SQLGetData goes on where the last one has ended. The pieces are
// collected in `text`, also those of a blob, and `text` grows until all of them are there.
bool Slot::get(SQLHSTMT handle, size_t column) {
  const auto number = SQLUSMALLINT(column + 1);
  if (!varies()) return SQL_SUCCEEDED(SQLGetData(handle, number, kind, place(), room(), &length));
  size_t ending = 0;  // each piece of a text ends in a zero
  if (kind == SQL_C_WCHAR) ending = 2;
  if (kind == SQL_C_CHAR) ending = 1;
  if (text.size() < 1000) text.resize(1000);
  size_t filled = 0;  // bytes, and so are the lengths below
  while (true) {
    const size_t left = text.size() * 2 - filled;
    SQLLEN rest = 0;  // how many bytes are left, with this piece
    const SQLRETURN answer =
        SQLGetData(handle, number, kind, static_cast<char*>(place()) + filled, SQLLEN(left), &rest);
    if (answer == SQL_NO_DATA) {
      length = SQLLEN(filled);
      return true;
    }
    if (!SQL_SUCCEEDED(answer)) return false;
    if (rest == SQL_NULL_DATA) {
      length = rest;
      return true;
    }
    const bool is_last_piece = rest != SQL_NO_TOTAL && size_t(rest) + ending <= left;
    if (is_last_piece) {
      length = SQLLEN(filled) + rest;
      return true;
    }
    filled += left - ending;  // the next piece is written over the zero
    // How many bytes are still to come. If the driver doesn't know, the room is doubled.
    const size_t more = rest == SQL_NO_TOTAL ? filled : size_t(rest) - (left - ending);
    text.resize((filled + more + ending) / 2 + 1);
  }
}

OdbcStatement::OdbcStatement(OdbcConnection& connection, std::unique_ptr<OdbcPrepared> prepared)
    : connection_(&connection), prepared_(std::move(prepared)) {
  connection.open_.push_back(this);
  begin_result(std::move(prepared_->columns));
}

void OdbcStatement::begin_result(std::vector<Column> columns) {
  columns_ = std::move(columns);
  types_.clear();
  row_.assign(columns_.size(), {});
  buffers_.resize(columns_.size());
  on_row_ = false;
}

// The prepared statement takes its columns along, so that its next run needn't ask for them.
void OdbcStatement::release() {
  prepared_->columns = std::move(columns_);
  columns_.clear();
  connection_->release(std::move(prepared_));
}

void OdbcStatement::close() {
  if (!connection_) return;
  if (prepared_) release();
  std::erase(connection_->open_, this);
  connection_ = nullptr;
}

// The values of bound columns arrive with the row. Those of other columns, and texts that were cut, are asked for
// afterwards.
const Outcome& OdbcStatement::read_row(Direction direction) {
  if (prepared_->found_none) return connection_->no_row();
  // In the order of Direction.
  static constexpr SQLSMALLINT ways[] = {SQL_FETCH_NEXT, SQL_FETCH_FIRST, SQL_FETCH_LAST, SQL_FETCH_PRIOR};
  SQLHSTMT handle = prepared_->handle;
  const auto scroll = [&](Direction way) { return SQLFetchScroll(handle, ways[int(way)], 0); };
  if (prepared_->named) connection_->read_one_by_one(true);
  SQLRETURN answer;
  if (direction == Direction::next) answer = SQLFetch(handle);
  else answer = scroll(direction);
  // PostgreSQL's driver misses the last row if it has read all other rows. It finds the last row if it goes to the
  // first one before.
  const bool misses_last = direction == Direction::last && answer == SQL_NO_DATA;
  if (misses_last && SQL_SUCCEEDED(scroll(Direction::first))) answer = scroll(Direction::last);
  if (prepared_->named) connection_->read_one_by_one(false);
  on_row_ = SQL_SUCCEEDED(answer);
  connection_->fetched_ = true;
  if (answer == SQL_NO_DATA) return connection_->no_row();
  if (!on_row_) return connection_->fail_here(*prepared_);

  connection_->succeed(/*rows=*/1);
  for (size_t i = 0; i < columns_.size(); i++) {
    Slot& slot = prepared_->slots[i];
    // A text ends in a zero of up to two bytes.
    const bool is_too_long = slot.length == SQL_NO_TOTAL || slot.length + 2 > slot.room();
    const bool is_cut = slot.bound && slot.varies() && is_too_long;
    const bool is_there = slot.bound && !is_cut;
    const bool is_taken = is_there || slot.get(handle, i);
    if (!is_taken) connection_->fail_here(*prepared_);  // first, since the next call makes the driver forget the reason
    if (is_cut) slot.bind(handle, i);                   // the slot's buffer has moved
    if (!is_taken) return connection_->outcome();
    if (slot.kind_of_moment == Type::datetime && is_there) {
      if (const std::optional<DateTime> infinity = slot.infinity(handle, i)) {
        row_[i] = *infinity;
        continue;
      }
    }
    if (!slot.value(row_[i])) note_misfit(i, columns_[i].type);
  }
  return connection_->outcome();
}

void OdbcStatement::note_misfit(size_t column, Type wanted) {
  if (misfits_.empty()) connection_->fail(code_conversion, conversion_message(columns_[column], wanted));
  misfits_.push_back(column);
  row_[column] = Null();
}

const Outcome& OdbcStatement::read_kept_row(Direction direction) {
  if (direction != Direction::next) return connection_->fail(code_refused, u"This result can only be read forwards");
  KeptRows& rows = kept_.front().rows;
  if (rows.at_end()) return connection_->no_row();
  if (!rows.next(row_)) return connection_->fail(code_refused, KeptRows::unreadable);
  return connection_->succeed(/*rows=*/1);
}

const Outcome& OdbcStatement::fetch(Direction direction) {
  if (!connection_) return closed_outcome();
  misfits_.clear();
  const Outcome& outcome = prepared_ ? read_row(direction) : read_kept_row(direction);
  const bool is_row = outcome.ok() || !misfits_.empty();
  for (size_t i = 0; is_row && i < columns_.size(); i++) {
    const bool is_bound = i < types_.size();
    if (is_bound && types_[i] == Type::none) continue;
    const Type type = is_bound ? types_[i] : columns_[i].type;
    if (!convert(row_[i], columns_[i], type, buffers_[i])) note_misfit(i, type);
  }
  return outcome;
}

// The next result has columns of its own, which are described and bound anew.
bool OdbcStatement::next_result() {
  if (!connection_) return false;
  const bool may_have_another = prepared_ ? prepared_->several : kept_.size() > 1;
  if (!may_have_another) {
    connection_->no_row();
    return false;
  }
  if (!prepared_) {
    kept_.pop_front();
    begin_result(std::move(kept_.front().columns));
    connection_->succeed();
    return true;
  }
  prepared_->text.clear();  // the cache won't keep the statement, since its slots will be those of another result
  prepared_->found_none = false;
  on_row_ = false;
  SQLFreeStmt(prepared_->handle, SQL_UNBIND);
  for (Slot& slot : prepared_->slots) slot.bound = false;
  SQLSMALLINT count = 0;
  while (count == 0) {  // results without rows are passed over
    const SQLRETURN answer = SQLMoreResults(prepared_->handle);
    if (answer == SQL_NO_DATA) {
      connection_->no_row();
      return false;
    }
    if (!SQL_SUCCEEDED(answer)) {
      connection_->fail_here(*prepared_);
      return false;
    }
    SQLNumResultCols(prepared_->handle, &count);
  }
  connection_->describe_columns(*prepared_);
  connection_->bind_columns(*prepared_);
  begin_result(std::move(prepared_->columns));
  connection_->succeed();
  return true;
}

bool OdbcStatement::keep_results() {
  const Outcome& outcome = connection_->outcome();  // follows each step below
  do {
    Kept& result = kept_.emplace_back();
    result.columns = columns_;
    while (read_row(Direction::next).ok()) result.rows.add(row_);
  } while (!outcome.has_failed() && next_result());
  release();
  begin_result(std::move(kept_.front().columns));
  return !outcome.has_failed();
}

}  // namespace kx::db

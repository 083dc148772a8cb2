// Values and results of server databases.
#include "platform/db/odbc/odbc.h"
#include "platform/text/text.h"

namespace kx::db {

Slot::Parameter Slot::set(const Value& value) {
  auto as_text = [&](std::u16string_view characters, SQLSMALLINT type) {
    kind = SQL_C_WCHAR, length = SQLLEN(characters.size() * 2);
    return Parameter{type, std::max<size_t>(characters.size(), 1), 0, characters.data() ? characters.data() : u""};
  };
  length = 0;
  if (auto* number = std::get_if<int64_t>(&value)) {
    kind = SQL_C_SBIGINT, whole = *number;
    return {SQL_BIGINT, 19, 0, &whole};
  }
  if (auto* number = std::get_if<double>(&value)) {
    kind = SQL_C_DOUBLE, real = *number;
    return {SQL_DOUBLE, 15, 0, &real};
  }
  if (auto* number = std::get_if<Decimal>(&value)) {
    text = dec_to_string(*number);
    const Parameter digits = as_text(text, SQL_NUMERIC);
    return {SQL_NUMERIC, 38, SQLSMALLINT(number->places()), digits.data};
  }
  if (auto* characters = std::get_if<std::u16string_view>(&value)) {
    return as_text(*characters, characters->size() > 4000 ? SQL_WLONGVARCHAR : SQL_WVARCHAR);
  }
  if (auto* bytes = std::get_if<Bytes>(&value)) {
    kind = SQL_C_BINARY, length = SQLLEN(bytes->size());
    return {SQLSMALLINT(length > 8000 ? SQL_LONGVARBINARY : SQL_VARBINARY), std::max<size_t>(bytes->size(), 1), 0,
            bytes->empty() ? static_cast<const void*>(&whole) : bytes->data()};
  }
  if (auto* time = std::get_if<DateTime>(&value)) return set_moment(*time);
  kind = SQL_C_CHAR, length = SQL_NULL_DATA;
  return {SQL_VARCHAR, 1, 0, &whole};
}

Slot::Parameter Slot::set_moment(const DateTime& value) {
  if (!value.has_date()) {  // as text, since the struct for times has no parts of seconds
    char16_t written[32];
    text.assign(written, write_datetime(value, written));
    if (value.microseconds == 0) text.resize(8);
    return set(std::u16string_view(text));
  }
  const DateTime all = datetime_normal(value);
  const auto year = SQLSMALLINT(all.year + 1900);
  const auto month = SQLUSMALLINT(all.month + 1);
  if (!value.has_time()) {
    kind = SQL_C_TYPE_DATE, date = {year, month, all.day};
    return {SQL_TYPE_DATE, 10, 0, &date};
  }
  kind = SQL_C_TYPE_TIMESTAMP;
  moment = {year, month, all.day, all.hour, all.minute, all.second, all.microseconds * 1000};
  return {SQL_TYPE_TIMESTAMP, 26, 6, &moment};
}

bool Slot::value(Value& value) const {
  if (length == SQL_NULL_DATA) return value = std::monostate(), true;
  DateTime time;
  switch (kind) {
    case SQL_C_SBIGINT: value = whole; return true;
    case SQL_C_DOUBLE: value = real; return true;
    case SQL_C_WCHAR: value = std::u16string_view(text.data(), size_t(length) / 2); return true;
    case SQL_C_BINARY: value = Bytes(reinterpret_cast<const uint8_t*>(text.data()), size_t(length)); return true;
    case SQL_C_TYPE_DATE:
      if (!datetime_set(time, date.year, date.month, date.day)) return false;
      time.hour = DateTime::no_time;
      break;
    default:
      if (!datetime_set(time, moment.year, moment.month, moment.day, moment.hour, moment.minute, moment.second,
                        int(moment.fraction / 1000))) {
        return false;
      }
  }
  value = time;
  return true;
}

void Slot::bind(SQLHSTMT handle, size_t column) {
  bound = SQL_SUCCEEDED(SQLBindCol(handle, SQLUSMALLINT(column + 1), kind, place(), room(), &length));
}

OdbcStatement::OdbcStatement(OdbcConnection& connection, std::unique_ptr<OdbcPrepared> prepared)
    : connection_(&connection), prepared_(std::move(prepared)) {
  connection.open_.push_back(this);
  columns_ = std::move(prepared_->columns);
  row_.resize(columns_.size());
  buffers_.resize(columns_.size());
}

void OdbcStatement::close() {
  if (!connection_) return;
  prepared_->columns = std::move(columns_);
  columns_.clear();
  std::erase(connection_->open_, this);
  if (several_results_) prepared_->slots.clear();  // they are those of another result
  connection_->release(std::move(prepared_));
  connection_ = nullptr;
}

// A text or blob without a limit, piece by piece.
bool OdbcStatement::get_long(size_t column) {
  Slot& slot = prepared_->slots[column];
  const size_t ending = slot.kind == SQL_C_WCHAR ? 2 : 0;  // each piece of a text ends in a zero
  if (slot.text.size() < 1000) slot.text.resize(1000);
  for (size_t filled = 0;;) {
    const size_t room = slot.text.size() * 2 - filled;
    SQLLEN length = 0;
    const SQLRETURN answer = SQLGetData(prepared_->handle, SQLUSMALLINT(column + 1), slot.kind,
                                        reinterpret_cast<char*>(slot.text.data()) + filled, SQLLEN(room), &length);
    if (answer == SQL_NO_DATA) return slot.length = SQLLEN(filled), true;
    if (!SQL_SUCCEEDED(answer)) return false;
    if (length == SQL_NULL_DATA) return slot.length = length, true;
    if (length != SQL_NO_TOTAL && size_t(length) + ending <= room) return slot.length = SQLLEN(filled) + length, true;
    filled += room - ending;
    const size_t more = length == SQL_NO_TOTAL ? filled : size_t(length) - (room - ending);
    slot.text.resize((filled + more + ending) / 2 + 1);
  }
}

const Outcome& OdbcStatement::fetch(Direction direction) {
  if (!connection_) return closed_outcome();
  static constexpr SQLSMALLINT ways[] = {SQL_FETCH_NEXT, SQL_FETCH_FIRST, SQL_FETCH_LAST, SQL_FETCH_PRIOR};
  const SQLRETURN answer = direction == Direction::next ? SQLFetch(prepared_->handle)
                                                        : SQLFetchScroll(prepared_->handle, ways[int(direction)], 0);
  on_row_ = SQL_SUCCEEDED(answer);
  if (answer == SQL_NO_DATA) return connection_->no_row();
  if (!SQL_SUCCEEDED(answer)) return connection_->fail_here(*prepared_);
  for (size_t i = 0; i < columns_.size(); i++) {
    Slot& slot = prepared_->slots[i];
    const bool cut =
        slot.bound && slot.kind == SQL_C_WCHAR && (slot.length == SQL_NO_TOTAL || slot.length + 2 > slot.room());
    if ((!slot.bound || cut) && !get_long(i)) return connection_->fail_here(*prepared_);
    if (cut) slot.bind(prepared_->handle, i);
    const Type type = i < types_.size() ? types_[i] : columns_[i].type;
    if (!slot.value(row_[i]) || !convert(row_[i], type, buffers_[i])) {
      return connection_->fail(code_conversion, conversion_message(columns_[i], type));
    }
  }
  return connection_->succeed(1);
}

bool OdbcStatement::next_result() {
  if (!connection_) return false;
  several_results_ = true;
  on_row_ = false;
  SQLSMALLINT count = 0;
  while (count == 0) {
    const SQLRETURN answer = SQLMoreResults(prepared_->handle);
    if (answer == SQL_NO_DATA) return connection_->no_row(), false;
    if (!SQL_SUCCEEDED(answer)) return connection_->fail_here(*prepared_), false;
    SQLNumResultCols(prepared_->handle, &count);
  }
  types_.clear();
  SQLFreeStmt(prepared_->handle, SQL_UNBIND);
  prepared_->slots.clear();
  connection_->describe_columns(*prepared_);
  connection_->bind_columns(*prepared_);
  columns_ = std::move(prepared_->columns);
  row_.assign(columns_.size(), {});
  buffers_.resize(columns_.size());
  connection_->succeed();
  return true;
}

}  // namespace kx::db

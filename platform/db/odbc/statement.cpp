// Values and results of server databases.
#include "platform/db/odbc/odbc.h"
#include "platform/text/text.h"

namespace kx::db {

void Slot::set(const Value& value, SQLSMALLINT& sql_type, SQLULEN& size, SQLSMALLINT& digits, void*& data) {
  auto as = [&](SQLSMALLINT c_type, SQLSMALLINT type, SQLULEN width, void* from, SQLLEN bytes, SQLSMALLINT places = 0) {
    kind = c_type, sql_type = type, size = width, digits = places, data = from, length = bytes;
  };
  auto as_text = [&](std::u16string_view characters, SQLSMALLINT type, SQLSMALLINT places = 0) {
    static const char16_t nothing[1] = {};
    as(SQL_C_WCHAR, type, std::max<size_t>(characters.size(), 1), wide(characters.data() ? characters.data() : nothing),
       SQLLEN(characters.size() * 2), places);
  };
  if (auto* number = std::get_if<int64_t>(&value)) {
    whole = *number;
    as(SQL_C_SBIGINT, SQL_BIGINT, 19, &whole, 0);
  } else if (auto* number = std::get_if<double>(&value)) {
    real = *number;
    as(SQL_C_DOUBLE, SQL_DOUBLE, 15, &real, 0);
  } else if (auto* number = std::get_if<Decimal>(&value)) {
    text = dec_to_string(*number);
    as_text(text, SQL_NUMERIC, SQLSMALLINT(number->places()));
    size = 38;
  } else if (auto* characters = std::get_if<std::u16string_view>(&value)) {
    as_text(*characters, characters->size() > 4000 ? SQL_WLONGVARCHAR : SQL_WVARCHAR);
  } else if (auto* bytes = std::get_if<Bytes>(&value)) {
    as(SQL_C_BINARY, bytes->size() > 8000 ? SQL_LONGVARBINARY : SQL_VARBINARY, std::max<size_t>(bytes->size(), 1),
       bytes->empty() ? static_cast<void*>(&whole) : const_cast<uint8_t*>(bytes->data()), SQLLEN(bytes->size()));
  } else if (auto* time = std::get_if<DateTime>(&value); time && !time->has_date()) {  // there is no struct with parts of seconds
    char16_t written[32];
    text.assign(written, write_datetime(*time, written));
    if (time->microseconds == 0) text.resize(8);
    as_text(text, SQL_WVARCHAR);
  } else if (time && !time->has_time()) {
    date = {SQLSMALLINT(time->year + 1900), SQLUSMALLINT(time->month + 1), time->day};
    as(SQL_C_TYPE_DATE, SQL_TYPE_DATE, 10, &date, 0);
  } else if (time) {
    const DateTime whole_time = datetime_normal(*time);
    moment = {SQLSMALLINT(whole_time.year + 1900), SQLUSMALLINT(whole_time.month + 1), whole_time.day, whole_time.hour,
              whole_time.minute, whole_time.second, whole_time.microseconds * 1000};
    as(SQL_C_TYPE_TIMESTAMP, SQL_TYPE_TIMESTAMP, 26, &moment, 0, 6);
  } else {
    as(SQL_C_CHAR, SQL_VARCHAR, 1, &whole, SQL_NULL_DATA);
  }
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
  const size_t ending = slot.kind == SQL_C_WCHAR ? 2 : 0;   // each piece of a text ends in a zero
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
  const SQLRETURN answer = direction == Direction::next
                               ? SQLFetch(prepared_->handle)
                               : SQLFetchScroll(prepared_->handle, ways[int(direction)], 0);
  on_row_ = SQL_SUCCEEDED(answer);
  if (answer == SQL_NO_DATA) return connection_->no_row();
  if (!SQL_SUCCEEDED(answer)) return connection_->fail_here(*prepared_);
  for (size_t i = 0; i < columns_.size(); i++) {
    Slot& slot = prepared_->slots[i];
    const bool cut = slot.bound && slot.kind == SQL_C_WCHAR && (slot.length == SQL_NO_TOTAL || slot.length + 2 > slot.room());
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

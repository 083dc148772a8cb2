// Server databases: the columns of results, types, tables and keys. What ODBC's catalog functions answer has fixed
// columns, which count from 0 here.
#include <algorithm>

#include "platform/db/odbc/odbc.h"
#include "platform/text/text.h"

namespace kx::db {

Type OdbcConnection::type_of(int sql_type) {
  // clang-format off
  switch (sql_type) {
    case SQL_CHAR: case SQL_WCHAR: return Type::fixed_text;
    case SQL_LONGVARCHAR: case SQL_WLONGVARCHAR: return Type::long_text;
    case SQL_INTEGER: return Type::integer;
    case SQL_SMALLINT: case SQL_TINYINT: return Type::int16;
    case SQL_BIGINT: return Type::int64;
    case SQL_FLOAT: case SQL_DOUBLE: return Type::real64;
    case SQL_REAL: return Type::real32;
    case SQL_NUMERIC: case SQL_DECIMAL: return Type::decimal;
    case SQL_TYPE_DATE: case SQL_DATE: return Type::date;
    case SQL_TYPE_TIME: case SQL_TIME: return Type::time;
    case SQL_TYPE_TIMESTAMP: case SQL_TIMESTAMP: return Type::datetime;
    case SQL_BINARY: case SQL_VARBINARY: case SQL_LONGVARBINARY: return Type::blob;
    case SQL_BIT: return Type::boolean;
    default: return Type::text;
  }
  // clang-format on
}

// The form in which the driver is to give a column.
SQLSMALLINT OdbcConnection::c_type_of(const Column& column) {
  switch (group_of(column.type)) {
    case Group::whole: return SQL_C_SBIGINT;
    case Group::real: return SQL_C_DOUBLE;
    case Group::blob: return SQL_C_BINARY;
    case Group::moment:  // times can have parts of seconds, which only their text shows
      if (column.type == Type::time) return SQL_C_WCHAR;
      if (column.type == Type::date) return SQL_C_TYPE_DATE;
      return SQL_C_TYPE_TIMESTAMP;
    default: return SQL_C_WCHAR;
  }
}

std::u16string_view OdbcConnection::text_at(const Statement& statement, size_t column) {
  const auto row = statement.row();
  const auto* text = column < row.size() ? std::get_if<std::u16string_view>(&row[column]) : nullptr;
  if (!text) return {};
  return *text;
}

int64_t OdbcConnection::number_at(const Statement& statement, size_t column) {
  const auto row = statement.row();
  const auto* number = column < row.size() ? std::get_if<int64_t>(&row[column]) : nullptr;
  return number ? *number : 0;
}

void OdbcConnection::describe_columns(OdbcPrepared& prepared) {
  SQLHSTMT handle = prepared.handle;
  SQLSMALLINT count = 0;
  SQLNumResultCols(handle, &count);
  prepared.columns.assign(size_t(count), {});
  for (size_t i = 0; i < prepared.columns.size(); i++) {
    SQLSMALLINT length = 0;
    SQLSMALLINT type = 0;
    SQLSMALLINT digits = 0;
    SQLSMALLINT nullable = 0;
    SQLULEN size = 0;
    SQLCHAR name[1024];  // unused, but the driver manager reads beyond a buffer that is shorter than the name
    SQLDescribeCol(handle, SQLUSMALLINT(i + 1), name, sizeof name, &length, &type, &size, &digits, &nullable);
    Column& column = prepared.columns[i];
    column.name = link_->column_text(handle, i, SQL_DESC_NAME);
    column.nullable = nullable != SQL_NO_NULLS;
    column.type_name = link_->column_text(handle, i, SQL_DESC_TYPE_NAME);
    column.table = link_->column_text(handle, i, SQL_DESC_BASE_TABLE_NAME);
    if (!column.table.empty()) {
      column.origin = link_->column_text(handle, i, SQL_DESC_BASE_COLUMN_NAME);
      if (capabilities_.owners) column.owner = link_->column_text(handle, i, SQL_DESC_SCHEMA_NAME);
    }
    column.type = type_of(type);
    column.type_id = type;
    column.length = size > INT32_MAX ? 0 : int32_t(size);  // 0: no limit
    column.scale = digits;
    refine(column, handle, i);
  }
}

// No declared length tells how long a text can be, so it may be cut when it comes into a bound slot. It is bound only
// if the driver lets us read such a text again (`rereads`). Nothing is bound unless a statement has the same columns at
// each run (`keeps_columns`), and bound columns can stand after others (`free_columns_`).
void OdbcConnection::bind_columns(OdbcPrepared& prepared) {
  prepared.slots.assign(prepared.columns.size(), {});
  for (size_t i = 0; i < prepared.slots.size(); i++) {
    const Column& column = prepared.columns[i];
    Slot& slot = prepared.slots[i];
    slot.kind = c_type_of(column);
    slot.is_single = column.type == Type::real32;
    slot.is_uuid = column.type_name == u"uuid";
    const bool has_date = column.type == Type::date || column.type == Type::datetime;
    if (manners_.invents_dates && has_date) {
      slot.kind = SQL_C_CHAR;
      slot.kind_of_moment = column.type;
    }
    const bool is_text = slot.varies() && slot.kind != SQL_C_BINARY;
    const bool can_be_bound = !slot.varies() || (is_text && manners_.rereads);
    constexpr int shortest_room = 40;  // characters
    constexpr int longest_room = 255;
    if (is_text && manners_.rereads) slot.text.resize(std::clamp(column.length, shortest_room, longest_room) + 1);
    if (free_columns_ && manners_.keeps_columns && can_be_bound) slot.bind(prepared.handle, i);
  }
}

std::u16string OdbcConnection::stored_name(std::u16string_view name) {
  if (name_case_ == SQL_IC_UPPER) return to_upper(name);
  if (name_case_ == SQL_IC_LOWER) return to_lower(name);
  return std::u16string(name);
}

bool OdbcConnection::is_keyword(std::u16string_view name) {
  return keywords_.empty() || keywords_.find(u" " + to_lower(name) + u" ") != keywords_.npos;
}

// Most servers take the character 0 for the end of a text, and would drop the rest without a word.
std::u16string OdbcConnection::refusal(const Value& value) {
  const auto* text = std::get_if<std::u16string_view>(&value);
  if (text && !manners_.takes_zeros && text->find(u'\0') != text->npos) {
    return u"The database can't take a text with the character 0";
  }
  return Connection::refusal(value);
}

// If a backslash begins an escape, '\\' is a single backslash.
bool OdbcConnection::takes_backslashes() { return ask(u"select '\\\\'") == u"\\"; }

Syntax OdbcConnection::syntax(std::u16string_view text) {
  return {.backslashes = text.find(u'\\') != text.npos && takes_backslashes()};
}

std::u16string OdbcConnection::literal(const Value& value) {
  std::u16string text = Connection::literal(value);
  if (const auto* moment = std::get_if<DateTime>(&value)) {  // the driver puts these into the server's form
    return word_for(*moment, u"{d ", u"{t ", u"{ts ") + text + u"}";
  }
  if (text.find(u'\\') == text.npos || !takes_backslashes()) return text;
  std::u16string escaped;
  for (const char16_t c : text) {
    if (c == u'\\') escaped += c;  // doubled
    escaped += c;
  }
  return escaped;
}

// The rows of one of the driver's catalog functions.
StatementPtr OdbcConnection::catalog(const std::function<SQLRETURN(SQLHSTMT)>& request) {
  auto prepared = std::make_unique<OdbcPrepared>(*link_);
  const SQLRETURN answer = request(prepared->handle);
  StatementPtr found;
  finish(std::move(prepared), answer, &found);
  return found;
}

// The driver lists its types in any order. Texts come first here, then numbers, moments and the others.
const std::vector<TypeEntry>& OdbcConnection::types() {
  if (!types_.empty()) return types_;
  const StatementPtr found = catalog([](SQLHSTMT handle) { return SQLGetTypeInfoW(handle, SQL_ALL_TYPES); });
  while (found && found->fetch().ok()) {
    const std::u16string_view name = text_at(*found, 0);
    const std::u16string_view needs = text_at(*found, 5);  // such as "precision,scale"
    const auto id = int32_t(number_at(*found, 1));
    types_.push_back({.name = std::u16string(name),
                      .id = id,
                      .type = type_of(id),
                      .has_length = !needs.empty(),
                      .has_scale = needs.find(u"scale") != needs.npos});
  }
  auto rank = [](const TypeEntry& entry) {
    constexpr Type order[] = {Type::text,   Type::fixed_text, Type::integer, Type::int16,    Type::int64,
                              Type::real64, Type::real32,     Type::decimal, Type::datetime, Type::date,
                              Type::time,   Type::long_text,  Type::blob,    Type::boolean};
    return std::ranges::find(order, entry.type) - std::begin(order);
  };
  std::ranges::stable_sort(types_, {}, rank);
  return types_;
}

// Of several tables with the name, the wanted owner's is the best, and any other's better than none.
std::optional<TableName> OdbcConnection::find_table(const TableName& wanted) {
  for (const std::u16string& name : {wanted.name, stored_name(wanted.name)}) {
    const StatementPtr found = catalog([&](SQLHSTMT handle) {
      return SQLTablesW(handle, nullptr, 0, nullptr, 0, wide(name.data()), SQLSMALLINT(name.size()), nullptr, 0);
    });
    std::optional<TableName> best;
    while (found && found->fetch().ok()) {
      if (text_at(*found, 2) != name) continue;  // the name was taken for a pattern
      const std::u16string_view owner = text_at(*found, 1);
      const bool has_wanted_owner = same_name(owner, wanted.owner);
      if (!best || has_wanted_owner) best = TableName{.name = name, .owner = std::u16string(owner)};
      if (has_wanted_owner) break;
    }
    if (best) return best;
  }
  return {};
}

const Outcome& OdbcConnection::table_columns(const TableName& table, std::vector<Column>& columns) {
  columns.clear();
  const StatementPtr found = catalog([&](SQLHSTMT handle) {
    SQLWCHAR* const owner = table.owner.empty() ? nullptr : wide(table.owner.data());
    return SQLColumnsW(handle, nullptr, 0, owner, SQLSMALLINT(table.owner.size()), wide(table.name.data()),
                       SQLSMALLINT(table.name.size()), nullptr, 0);
  });
  while (found && found->fetch().ok()) {
    if (text_at(*found, 2) != table.name) continue;  // the name was taken for a pattern
    Column column;
    column.table = table.name;
    column.owner = text_at(*found, 1);
    column.name = text_at(*found, 3);
    column.origin = column.name;
    column.type_id = int32_t(number_at(*found, 4));
    column.type_name = text_at(*found, 5);
    column.type = type_of(column.type_id);
    column.length = int32_t(number_at(*found, 6));
    column.scale = int32_t(number_at(*found, 8));
    column.nullable = number_at(*found, 10) != SQL_NO_NULLS;
    column.default_text = text_at(*found, 12);
    refine(column, /*statement=*/nullptr, /*column=*/0);
    columns.push_back(std::move(column));
  }
  if (outcome_.has_failed()) return outcome_;
  return succeed(int64_t(columns.size()));
}

const Outcome& OdbcConnection::key_columns(const TableName& table, std::vector<std::u16string>& names) {
  names.clear();
  SQLWCHAR* owner = table.owner.empty() ? nullptr : wide(table.owner.data());
  const auto owner_size = SQLSMALLINT(table.owner.size());
  const auto name_size = SQLSMALLINT(table.name.size());
  SQLWCHAR* name = wide(table.name.data());
  StatementPtr found =
      catalog([&](SQLHSTMT handle) { return SQLPrimaryKeysW(handle, nullptr, 0, owner, owner_size, name, name_size); });
  while (found && found->fetch().ok()) names.emplace_back(text_at(*found, 3));
  if (!names.empty()) return succeed(int64_t(names.size()));

  found = catalog([&](SQLHSTMT handle) {
    return SQLStatisticsW(handle, nullptr, 0, owner, owner_size, name, name_size, SQL_INDEX_UNIQUE, SQL_QUICK);
  });
  while (found && found->fetch().ok()) {
    const bool is_about_index = number_at(*found, 6) != SQL_TABLE_STAT;
    if (!is_about_index) continue;
    const bool begins_index = number_at(*found, 7) == 1;  // the column's place in its index
    if (begins_index && !names.empty()) break;            // the next index
    names.emplace_back(text_at(*found, 8));
  }
  if (outcome_.has_failed()) return outcome_;
  return succeed(int64_t(names.size()));
}

}  // namespace kx::db

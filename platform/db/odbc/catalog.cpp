// Server databases: the columns of results, types, tables and keys.
#include <algorithm>

#include "platform/db/odbc/odbc.h"
#include "platform/text/text.h"

namespace kx::db {
namespace {

Type type_of(SQLSMALLINT sql_type, std::u16string_view name) {
  switch (sql_type) {
    case SQL_CHAR:
    case SQL_WCHAR: return Type::fixed_text;
    case SQL_LONGVARCHAR:
    case SQL_WLONGVARCHAR: return Type::long_text;
    case SQL_INTEGER: return Type::integer;
    case SQL_SMALLINT:
    case SQL_TINYINT: return Type::int16;
    case SQL_BIGINT: return Type::int64;
    case SQL_FLOAT:
    case SQL_DOUBLE: return Type::real64;
    case SQL_REAL: return Type::real32;
    case SQL_NUMERIC:
    case SQL_DECIMAL: return Type::decimal;
    case SQL_TYPE_DATE:
    case SQL_DATE: return Type::date;
    case SQL_TYPE_TIME:
    case SQL_TIME: return Type::time;
    case SQL_TYPE_TIMESTAMP:
    case SQL_TIMESTAMP: return Type::datetime;
    case SQL_BINARY:
    case SQL_VARBINARY:
    case SQL_LONGVARBINARY: return Type::blob;
    case SQL_BIT: return Type::boolean;
    default: return name == u"bool" ? Type::boolean : Type::text;  // some drivers show it as a text
  }
}

SQLSMALLINT c_type_of(const Column& column) {
  switch (group_of(column.type)) {
    case Group::whole: return SQL_C_SBIGINT;
    case Group::real: return SQL_C_DOUBLE;
    case Group::blob: return SQL_C_BINARY;
    case Group::moment:  // times can have parts of seconds, which only their text shows
      if (column.type == Type::time) return SQL_C_WCHAR;
      return column.type == Type::date ? SQL_C_TYPE_DATE : SQL_C_TYPE_TIMESTAMP;
    default: return SQL_C_WCHAR;
  }
}

// The preferred types of a server whose own list begins with others.
// clang-format off
const std::vector<TypeEntry> postgres_types = {
    {u"varchar", SQL_VARCHAR, Type::text, true, false},     {u"char", SQL_CHAR, Type::fixed_text, true, false},
    {u"int4", SQL_INTEGER, Type::integer, false, false},    {u"int2", SQL_SMALLINT, Type::int16, false, false},
    {u"int8", SQL_BIGINT, Type::int64, false, false},       {u"float8", SQL_DOUBLE, Type::real64, false, false},
    {u"float4", SQL_REAL, Type::real32, false, false},      {u"numeric", SQL_NUMERIC, Type::decimal, true, true},
    {u"timestamp", SQL_TYPE_TIMESTAMP, Type::datetime, false, false},
    {u"date", SQL_TYPE_DATE, Type::date, false, false},     {u"time", SQL_TYPE_TIME, Type::time, false, false},
    {u"text", SQL_LONGVARCHAR, Type::long_text, false, false},
    {u"bytea", SQL_LONGVARBINARY, Type::blob, false, false}, {u"bool", SQL_BIT, Type::boolean, false, false}};
// clang-format on

std::u16string_view text_at(const Statement& statement, size_t column) {
  const auto row = statement.row();
  const auto* text = column < row.size() ? std::get_if<std::u16string_view>(&row[column]) : nullptr;
  return text ? *text : std::u16string_view();
}

int64_t number_at(const Statement& statement, size_t column) {
  const auto row = statement.row();
  const auto* number = column < row.size() ? std::get_if<int64_t>(&row[column]) : nullptr;
  return number ? *number : 0;
}

}  // namespace

void OdbcConnection::describe_columns(OdbcPrepared& prepared) {
  SQLHSTMT handle = prepared.handle;
  SQLSMALLINT count = 0;
  SQLNumResultCols(handle, &count);
  prepared.columns.clear();
  for (SQLUSMALLINT i = 1; i <= count; i++) {
    char16_t text[512] = {};
    SQLSMALLINT length = 0, type = 0, digits = 0, nullable = 0;
    SQLULEN size = 0;
    SQLDescribeColW(handle, i, wide(text), std::size(text), &length, &type, &size, &digits, &nullable);
    auto attribute = [&](SQLUSMALLINT what) -> std::u16string {
      text[0] = 0;
      const bool known = SQL_SUCCEEDED(SQLColAttributeW(handle, i, what, text, sizeof text, &length, nullptr));
      return known ? text : u"";
    };
    Column column;
    column.name = text;
    column.nullable = nullable != SQL_NO_NULLS;
    column.type_name = attribute(SQL_DESC_TYPE_NAME);
    column.table = attribute(SQL_DESC_BASE_TABLE_NAME);
    if (!column.table.empty()) column.owner = attribute(SQL_DESC_SCHEMA_NAME);
    column.type = type_of(type, column.type_name);
    column.type_id = type;
    column.length = size > INT32_MAX ? 0 : int32_t(size);
    column.scale = digits;
    prepared.columns.push_back(std::move(column));
  }
}

void OdbcConnection::bind_columns(OdbcPrepared& prepared) {
  prepared.slots.assign(prepared.columns.size(), {});
  for (size_t i = 0; i < prepared.slots.size(); i++) {
    Slot& slot = prepared.slots[i];
    slot.kind = c_type_of(prepared.columns[i]);
    if (slot.kind == SQL_C_WCHAR) slot.text.resize(std::clamp(prepared.columns[i].length, 40, 255) + 1);
    if (free_columns_ && slot.kind != SQL_C_BINARY) slot.bind(prepared.handle, i);
  }
}

std::u16string OdbcConnection::stored_name(std::u16string_view name) {
  if (name_case_ == SQL_IC_UPPER) return to_upper(name);
  return name_case_ == SQL_IC_LOWER ? to_lower(name) : std::u16string(name);
}

std::u16string OdbcConnection::literal(const Value& value) {
  if (auto* moment = std::get_if<DateTime>(&value)) {  // the driver puts these into the server's form
    return (!moment->has_time() ? u"{d " : !moment->has_date() ? u"{t " : u"{ts ") + Connection::literal(value) + u"}";
  }
  if (std::holds_alternative<Bytes>(value) && postgres_) {
    return u"'\\x" + Connection::literal(value).substr(2) + u"::bytea";
  }
  std::u16string text = Connection::literal(value);
  if (!std::holds_alternative<std::u16string_view>(value) || text.find(u'\\') == text.npos) return text;
  if (!escapes_) {  // some servers give backslashes a meaning, depending on their settings
    const Outcome before = outcome_;
    StatementPtr answer;
    execute(u"select '\\\\'", {}, &answer);
    escapes_ = answer && answer->fetch().ok() && text_at(*answer, 0).size() == 1;
    outcome_ = before;
  }
  if (!*escapes_) return text;
  std::u16string escaped;
  for (const char16_t c : text) escaped.append(c == u'\\' ? 2 : 1, c);
  return escaped;
}

const std::vector<TypeEntry>& OdbcConnection::types() {
  if (postgres_) return postgres_types;
  if (!types_.empty()) return types_;
  auto prepared = std::make_unique<OdbcPrepared>(link_, u"");
  const SQLRETURN answer = SQLGetTypeInfoW(prepared->handle, SQL_ALL_TYPES);
  StatementPtr found;
  finish(std::move(prepared), answer, &found);
  while (found && found->fetch().ok()) {
    const std::u16string_view name = text_at(*found, 0), needs = text_at(*found, 5);
    const auto id = int32_t(number_at(*found, 1));
    types_.push_back(
        {std::u16string(name), id, type_of(SQLSMALLINT(id), name), !needs.empty(), needs.find(u"scale") != needs.npos});
  }
  auto rank = [](const TypeEntry& entry) {
    constexpr int order[] = {2, 1, 5, 6, 23, 3, 21, 4, 9, 7, 8, 14, 15, 16};
    return std::ranges::find(order, int(entry.type)) - std::begin(order);
  };
  std::ranges::stable_sort(types_, {}, rank);
  return types_;
}

std::optional<TableName> OdbcConnection::find_table(const TableName& wanted) {
  for (const std::u16string& name : {wanted.name, stored_name(wanted.name)}) {
    if (postgres_) {  // the server knows where it would look
      const std::u16string whole = (wanted.owner.empty() ? u"" : quote_name(wanted.owner) + u".") + quote_name(name);
      for (const std::u16string& place : {whole, quote_name(name)}) {
        StatementPtr found;
        const Value value = std::u16string_view(place);
        execute(u"select c.relname::text, n.nspname::text from pg_class c "
                u"join pg_namespace n on n.oid = c.relnamespace where c.oid = to_regclass(?)",
                {&value, 1}, &found);
        if (found && found->fetch().ok()) {
          return TableName{std::u16string(text_at(*found, 0)), std::u16string(text_at(*found, 1))};
        }
      }
      continue;
    }
    auto prepared = std::make_unique<OdbcPrepared>(link_, u"");
    const SQLRETURN answer =
        SQLTablesW(prepared->handle, nullptr, 0, nullptr, 0, wide(name.data()), SQLSMALLINT(name.size()), nullptr, 0);
    StatementPtr found;
    finish(std::move(prepared), answer, &found);
    std::optional<TableName> best;
    while (found && found->fetch().ok()) {
      if (text_at(*found, 2) != name) continue;  // the name was taken for a pattern
      const bool named = same_name(text_at(*found, 1), wanted.owner);
      if (!best || named) best = TableName{name, std::u16string(text_at(*found, 1))};
      if (named) break;
    }
    if (best) return best;
  }
  return {};
}

const Outcome& OdbcConnection::table_columns(const TableName& table, std::vector<Column>& columns) {
  columns.clear();
  auto prepared = std::make_unique<OdbcPrepared>(link_, u"");
  const SQLRETURN answer =
      SQLColumnsW(prepared->handle, nullptr, 0, table.owner.empty() ? nullptr : wide(table.owner.data()),
                  SQLSMALLINT(table.owner.size()), wide(table.name.data()), SQLSMALLINT(table.name.size()), nullptr, 0);
  StatementPtr found;
  finish(std::move(prepared), answer, &found);
  while (found && found->fetch().ok()) {
    if (text_at(*found, 2) != table.name) continue;
    Column column;
    column.table = table.name;
    column.owner = text_at(*found, 1);
    column.name = text_at(*found, 3);
    column.type_id = int32_t(number_at(*found, 4));
    column.type_name = text_at(*found, 5);
    column.type = type_of(SQLSMALLINT(column.type_id), column.type_name);
    column.length = int32_t(number_at(*found, 6));
    column.scale = int32_t(number_at(*found, 8));
    column.nullable = number_at(*found, 10) != SQL_NO_NULLS;
    column.default_text = text_at(*found, 12);
    columns.push_back(std::move(column));
  }
  return outcome_.status == -1 ? outcome_ : succeed(int64_t(columns.size()));
}

const Outcome& OdbcConnection::key_columns(const TableName& table, std::vector<std::u16string>& names) {
  names.clear();
  SQLWCHAR* owner = table.owner.empty() ? nullptr : wide(table.owner.data());
  const auto owner_size = SQLSMALLINT(table.owner.size()), name_size = SQLSMALLINT(table.name.size());
  auto prepared = std::make_unique<OdbcPrepared>(link_, u"");
  SQLRETURN answer =
      SQLPrimaryKeysW(prepared->handle, nullptr, 0, owner, owner_size, wide(table.name.data()), name_size);
  StatementPtr found;
  finish(std::move(prepared), answer, &found);
  while (found && found->fetch().ok()) names.emplace_back(text_at(*found, 3));
  if (!names.empty()) return succeed(int64_t(names.size()));

  prepared = std::make_unique<OdbcPrepared>(link_, u"");
  answer = SQLStatisticsW(prepared->handle, nullptr, 0, owner, owner_size, wide(table.name.data()), name_size,
                          SQL_INDEX_UNIQUE, SQL_QUICK);
  finish(std::move(prepared), answer, &found);
  while (found && found->fetch().ok()) {
    if (number_at(*found, 6) == SQL_TABLE_STAT) continue;
    if (number_at(*found, 7) == 1 && !names.empty()) break;  // the next index
    names.emplace_back(text_at(*found, 8));
  }
  return outcome_.status == -1 ? outcome_ : succeed(int64_t(names.size()));
}

}  // namespace kx::db

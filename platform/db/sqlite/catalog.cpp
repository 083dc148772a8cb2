// The embedded database's types, tables, columns and keys.
#include <algorithm>

#include "platform/db/sqlite/sqlite.h"
#include "platform/text/text.h"

namespace kx::db {
namespace {

const std::vector<TypeEntry> type_list = {
    {u"varchar", 2, Type::text, true, false},       {u"char", 1, Type::fixed_text, true, false},
    {u"integer", 5, Type::integer, false, false},   {u"smallint", 6, Type::int16, false, false},
    {u"bigint", 23, Type::int64, false, false},     {u"double", 3, Type::real64, false, false},
    {u"real", 21, Type::real32, false, false},      {u"decimal", 4, Type::decimal, true, true},
    {u"datetime", 9, Type::datetime, false, false}, {u"date", 7, Type::date, false, false},
    {u"time", 8, Type::time, false, false},         {u"text", 14, Type::long_text, false, false},
    {u"blob", 15, Type::blob, false, false},        {u"boolean", 16, Type::boolean, false, false}};

// Other people's names for the same, found anywhere in the declared type.
constexpr std::pair<std::u16string_view, Type> synonyms[] = {
    {u"big", Type::int64},      {u"int8", Type::int64},     {u"int", Type::integer},        {u"bool", Type::boolean},
    {u"clob", Type::long_text}, {u"text", Type::long_text}, {u"char", Type::text},          {u"blob", Type::blob},
    {u"real", Type::real64},    {u"floa", Type::real64},    {u"doub", Type::real64},        {u"dec", Type::decimal},
    {u"num", Type::decimal},    {u"money", Type::decimal},  {u"timestamp", Type::datetime}, {u"date", Type::date},
    {u"time", Type::time}};

// "decimal(10, 2)" says kind, length and scale.
void take_declaration(std::u16string_view declared, Column& column) {
  column.type_name = declared.substr(0, declared.find(u'('));
  while (column.type_name.ends_with(u' ')) column.type_name.pop_back();
  column.type = type_of_declaration(declared);
  column.type_id = int32_t(column.type);
  Tokens tokens(declared);
  Token token;
  while (tokens.next(token) && !token.is(u"(")) {}
  if (tokens.next(token)) column.length = int32_t(parse_longlong(token.text));
  if (tokens.next(token) && token.is(u",") && tokens.next(token)) column.scale = int32_t(parse_longlong(token.text));
}

}  // namespace

Type type_of_declaration(std::u16string_view declared) {
  const std::u16string name = to_lower(declared.substr(0, declared.find(u'(')));
  for (const TypeEntry& entry : type_list) {
    if (entry.name == name) return entry.type;
  }
  for (const auto& [part, type] : synonyms) {
    if (name.find(part) != name.npos) return type;
  }
  return Type::none;
}

void SqliteConnection::describe_columns(Prepared& prepared) {
  sqlite3_stmt* handle = prepared.handle.get();
  const int version = sqlite3_stmt_status(handle, SQLITE_STMTSTATUS_REPREPARE, 0);
  if (prepared.version != version) {
    prepared.version = version;
    prepared.columns.clear();
    const int count = sqlite3_column_count(handle) - prepared.has_row_id;
    for (int i = 0; i < count; i++) {
      Column column;
      column.name = text16(sqlite3_column_name16(handle, i));
      column.table = text16(sqlite3_column_table_name16(handle, i));
      int not_null = 0;
      if (!column.table.empty()) {
        sqlite3_table_column_metadata(database_, sqlite3_column_database_name(handle, i),
                                      sqlite3_column_table_name(handle, i), sqlite3_column_origin_name(handle, i),
                                      nullptr, nullptr, &not_null, nullptr, nullptr);
      }
      column.nullable = !not_null;
      take_declaration(text16(sqlite3_column_decltype16(handle, i)), column);
      prepared.columns.push_back(std::move(column));
    }
  }
  for (Column& column : prepared.columns) {
    if (column.type_name.empty()) column.type = Type::none;  // until the first row tells
  }
}

const std::vector<TypeEntry>& SqliteConnection::types() { return type_list; }

std::optional<TableName> SqliteConnection::find_table(const TableName& name) {
  StatementPtr found;
  execute(u"select schema, name from pragma_table_list where lower(name) = lower(?1) "
          u"order by schema = ?2 desc, schema = 'main' desc, schema = 'temp'",
          std::vector<Value>{name.name, name.owner}, &found);
  if (!found || !found->fetch().ok()) return {};
  const auto owner = std::get<std::u16string_view>(found->row()[0]);
  return TableName{std::u16string(std::get<std::u16string_view>(found->row()[1])),
                   owner == u"main" ? u"" : std::u16string(owner)};
}

const Outcome& SqliteConnection::table_columns(const TableName& table, std::vector<Column>& columns) {
  columns.clear();
  StatementPtr found;
  execute(u"select name, type, \"notnull\", dflt_value from pragma_table_info(?1, ?2)",
          std::vector<Value>{table.name, table.owner.empty() ? u"main" : std::u16string_view(table.owner)}, &found);
  if (!found) return outcome_;
  found->bind(std::vector{Type::text, Type::text, Type::integer, Type::text});
  while (found->fetch().ok()) {
    Column column;
    column.name = std::get<std::u16string_view>(found->row()[0]);
    column.table = table.name;
    column.owner = table.owner;
    take_declaration(std::get<std::u16string_view>(found->row()[1]), column);
    if (column.type == Type::none) column.type = Type::text;
    column.nullable = std::get<int64_t>(found->row()[2]) == 0;
    if (!is_null(found->row()[3])) column.default_text = std::get<std::u16string_view>(found->row()[3]);
    columns.push_back(std::move(column));
  }
  return outcome_.status == -1 ? outcome_ : succeed(int64_t(columns.size()));
}

const Outcome& SqliteConnection::key_columns(const TableName& table, std::vector<std::u16string>& names) {
  names.clear();
  const std::u16string_view schema = table.owner.empty() ? u"main" : std::u16string_view(table.owner);
  // The primary key, else the columns of the first unique index that has only columns in it and no condition.
  for (const auto* text : {u"select name from pragma_table_info(?1, ?2) where pk > 0 order by pk",
                           u"select c.name from (select name from pragma_index_list(?1, ?2) i where \"unique\" and not "
                           u"partial and not exists (select 1 from pragma_index_info(i.name, ?2) where name is null) "
                           u"order by seq desc limit 1) i, pragma_index_info(i.name, ?2) c order by c.seqno"}) {
    StatementPtr found;
    execute(text, std::vector<Value>{table.name, schema}, &found);
    if (!found) return outcome_;
    while (found->fetch().ok()) names.emplace_back(std::get<std::u16string_view>(found->row()[0]));
    if (!names.empty()) break;
  }
  return succeed(int64_t(names.size()));
}

}  // namespace kx::db

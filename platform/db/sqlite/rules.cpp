#include "platform/db/sqlite/rules.h"

#include <algorithm>
#include <cmath>

#include "platform/text/text.h"

namespace kx::db::sqlite {
namespace {

const std::vector<TypeEntry> sqlite_types = {
    {u"varchar", 2, Type::text, true, false},       {u"char", 1, Type::fixed_text, true, false},
    {u"integer", 5, Type::integer, false, false},   {u"smallint", 6, Type::int16, false, false},
    {u"bigint", 23, Type::int64, false, false},     {u"double", 3, Type::real64, false, false},
    {u"real", 21, Type::real32, false, false},      {u"decimal", 4, Type::decimal, true, true},
    {u"datetime", 9, Type::datetime, false, false}, {u"date", 7, Type::date, false, false},
    {u"time", 8, Type::time, false, false},         {u"text", 14, Type::long_text, false, false},
    {u"blob", 15, Type::blob, false, false},        {u"boolean", 16, Type::boolean, false, false}};

// Names that other databases have for these types. The first name in this list that is a part of the declared name
// decides, so "int8" is in front of "int".
constexpr std::pair<std::u16string_view, Type> synonyms[] = {
    {u"big", Type::int64},      {u"int8", Type::int64},     {u"int", Type::integer},        {u"bool", Type::boolean},
    {u"clob", Type::long_text}, {u"text", Type::long_text}, {u"char", Type::text},          {u"blob", Type::blob},
    {u"real", Type::real64},    {u"floa", Type::real64},    {u"doub", Type::real64},        {u"dec", Type::decimal},
    {u"num", Type::decimal},    {u"money", Type::decimal},  {u"timestamp", Type::datetime}, {u"date", Type::date},
    {u"time", Type::time}};

// Writes a number as a calculation. The database misreads the last bit of a few numbers with a fraction, but it reads
// whole numbers and calculates with powers of two exactly. Every double is a whole number of 53 bits times such a
// power.
std::u16string exact_text(double value) {
  constexpr int bits = 53;
  // The database's whole numbers can hold this power of two. A larger power becomes several factors.
  constexpr int largest_power = 62;
  int exponent = 0;
  const auto whole = int64_t(std::ldexp(std::frexp(value, &exponent), bits));
  std::u16string text = u"(cast(" + longlong_text(whole) + u" as real)";
  exponent -= bits;
  const char16_t* const sign = exponent < 0 ? u" / " : u" * ";
  for (int left = std::abs(exponent); left > 0; left -= largest_power) {
    text += sign + longlong_text(int64_t(1) << std::min(left, largest_power));
  }
  return text + u")";
}

// Finds a table by its name, with its schema as the owner. If several schemas have one, the wanted schema comes first,
// then those in which SQLite itself looks first.
std::optional<TableName> find_in_schemas(Connection& connection, const TableName& wanted) {
  StatementPtr found;
  connection.execute(u"select schema, name from pragma_table_list where lower(name) = lower(?) "
                     u"order by schema = ? collate nocase desc, schema = 'temp' desc, schema = 'main' desc",
                     std::vector<Value>{wanted.name, wanted.owner}, &found);
  if (!found) return {};
  found->bind(std::vector{Type::text, Type::text});
  if (!found->fetch().ok()) return {};
  return TableName{.name = std::u16string(std::get<std::u16string_view>(found->row()[1])),
                   .owner = std::u16string(std::get<std::u16string_view>(found->row()[0]))};
}

std::u16string schema_of(Connection& connection, const TableName& table) {
  if (!table.owner.empty()) return table.owner;
  const std::optional<TableName> found = find_in_schemas(connection, table);
  return found ? found->owner : u"main";
}

}  // namespace

// ---- Values

// A floating number is exact for up to 15 digits. Some decimals with more digits also have an exact one, so that is
// tried.
std::optional<Value> as_number(const Decimal& value, bool is_divided) {
  if (is_divided) return dec_to_double(value);
  const bool few_digits = value.digits() < 1'000'000'000'000'000;  // at most 15
  if (few_digits && value.places() > 0) return dec_to_double(value);
  if (value.places() == 0 && value.digits() <= uint128(INT64_MAX)) return dec_to_longlong(value);
  // A number such as 1234567890123456.00 is whole, too.
  Decimal other;
  const bool is_whole = dec_truncate(other, value, 0) && dec_compare(other, value) == 0;
  if (is_whole && other.digits() <= uint128(INT64_MAX)) return dec_to_longlong(other);
  const double number = dec_to_double(value);
  if (dec_from_double(other, number) && dec_compare(other, value) == 0) return number;
  return {};
}

std::u16string too_many_digits(std::u16string_view number) {
  return format_text(u"This database keeps 15 digits of a number, and %s has more: round it first", number);
}

// A fraction that the database would misread is written as a calculation.
std::u16string literal(Connection& connection, const Value& given) {
  const auto* decimal = std::get_if<Decimal>(&given);
  const Value value = decimal ? as_number(*decimal).value_or(given) : given;
  // This is the form that most databases read. The base class gives it, since the connection's own `literal` has called
  // this function.
  const std::u16string text = connection.Connection::literal(value);
  const auto* number = std::get_if<double>(&value);
  if (!number || !std::isfinite(*number)) return text;
  const bool is_whole = *number == std::trunc(*number) && std::abs(*number) < 1e15;
  if (is_whole) return text;
  // The database itself says whether it reads the text as the same number.
  const std::u16string exact = exact_text(*number);
  StatementPtr same;
  connection.execute(u"select 1 where " + text + u" = " + exact, {}, &same);
  const bool is_exact = same && same->fetch().ok();
  return is_exact ? text : exact;
}

// ---- The catalog

const std::vector<TypeEntry>& types() { return sqlite_types; }

Type type_of_declaration(std::u16string_view declared) {
  const std::u16string name = to_lower(declared.substr(0, declared.find(u'(')));
  for (const TypeEntry& entry : sqlite_types) {
    if (entry.name != name) continue;
    // In SQLite a "real" has eight bytes, and other programs use all of them.
    return entry.type == Type::real32 ? Type::real64 : entry.type;
  }
  for (const auto& [part, type] : synonyms) {
    if (name.find(part) != name.npos) return type;
  }
  const bool is_one_bit = same_name(declared, u"bit") || same_name(declared, u"bit(1)");
  return is_one_bit ? Type::boolean : Type::none;  // several bits are a text of 0 and 1
}

void take_declaration(std::u16string_view declared, Column& column) {
  column.type_name = declared.substr(0, declared.find(u'('));
  while (column.type_name.ends_with(u' ')) column.type_name.pop_back();
  column.type = type_of_declaration(declared);
  column.type_id = int32_t(column.type);
  // SQLite keeps the whole text of a date or time, whatever is declared.
  if (group_of(column.type) == Group::moment) column.scale = 6;

  Tokens tokens(declared);
  Token token;
  while (tokens.next(token) && !token.is(u"(")) {}
  if (tokens.next(token)) column.length = int32_t(parse_longlong(token.text));
  if (!tokens.next(token) || !token.is(u",")) return;
  if (tokens.next(token)) column.scale = int32_t(parse_longlong(token.text));
}

// A table of the main schema gets no owner, unless its name alone leads to a temporary table.
std::optional<TableName> find_table(Connection& connection, const TableName& name) {
  std::optional<TableName> found = find_in_schemas(connection, name);
  if (!found || found->owner != u"main") return found;
  const bool name_suffices = name.owner.empty() || schema_of(connection, {.name = name.name}) == u"main";
  if (name_suffices) found->owner.clear();
  return found;
}

bool table_columns(Connection& connection, const TableName& table, std::vector<Column>& columns) {
  columns.clear();
  const std::u16string schema = schema_of(connection, table);
  StatementPtr found;
  connection.execute(
      u"select name, type, \"notnull\", dflt_value, hidden, pk from pragma_table_xinfo(?, ?) where hidden <> 1",
      std::vector<Value>{table.name, schema}, &found);
  if (!found) return false;
  found->bind(std::vector{Type::text, Type::text, Type::integer, Type::text, Type::integer, Type::integer});
  while (found->fetch().ok()) {
    Column column;
    column.name = std::get<std::u16string_view>(found->row()[0]);
    column.origin = column.name;
    column.table = table.name;
    column.owner = table.owner;
    take_declaration(std::get<std::u16string_view>(found->row()[1]), column);
    if (column.type == Type::none) column.type = Type::text;
    column.nullable = std::get<int64_t>(found->row()[2]) == 0;
    if (!is_null(found->row()[3])) column.default_text = std::get<std::u16string_view>(found->row()[3]);
    column.generated = std::get<int64_t>(found->row()[4]) > 1;
    column.in_key = std::get<int64_t>(found->row()[5]) > 0;
    columns.push_back(std::move(column));
  }
  return !connection.outcome().has_failed();
}

bool key_columns(Connection& connection, const TableName& table, std::vector<std::u16string>& names) {
  names.clear();
  const std::u16string schema = schema_of(connection, table);
  const Value values[] = {table.name, schema, schema, schema};  // the first query only takes two of them
  // The primary key, else the columns of the first unique index that has only columns in it and no condition.
  // `seq` counts the indexes from the newest one, so the first has the highest number.
  for (const auto* text : {u"select name from pragma_table_info(?, ?) where pk > 0 order by pk",
                           u"select c.name from (select name from pragma_index_list(?, ?) i where i.\"unique\" and not "
                           u"partial and not exists (select 1 from pragma_index_info(i.name, ?) where name is null) "
                           u"order by seq desc limit 1) i, pragma_index_info(i.name, ?) c order by c.seqno"}) {
    StatementPtr found;
    connection.execute(text, {values, connection.markers(text).size()}, &found);
    if (!found) return false;
    found->bind(std::vector{Type::text});
    while (found->fetch().ok()) names.emplace_back(std::get<std::u16string_view>(found->row()[0]));
    if (!names.empty()) break;
  }
  return true;
}

namespace {

// A foreign key of another table that refers to this one.
struct Referring {
  std::u16string table;
  std::u16string refers;  // in SQL, what is true of a row that does refer to another one
};

// Those with the condition. After a failure, the connection's outcome says why.
std::vector<Referring> find_referring(Connection& connection, const TableName& table, const char16_t* condition) {
  const std::u16string schema = schema_of(connection, table);
  StatementPtr found;
  connection.execute(u"select t.name, group_concat('`' || replace(k.\"from\", '`', '``') || '` is not null', ' and ') "
                     u"from " +
                         connection.quote_name(schema) +
                         u".sqlite_schema t, pragma_foreign_key_list(t.name, ?) k, pragma_foreign_keys checked "
                         u"where t.type = 'table' and lower(k.\"table\") = lower(?) and lower(t.name) <> lower(?) "
                         u"and checked.foreign_keys" +
                         condition + u" group by t.name, k.id",
                     std::vector<Value>{schema, table.name, table.name}, &found);
  std::vector<Referring> all;
  if (!found) return all;
  found->bind(std::vector{Type::text, Type::text});
  while (found->fetch().ok()) {
    all.push_back({std::u16string(std::get<std::u16string_view>(found->row()[0])),
                   std::u16string(std::get<std::u16string_view>(found->row()[1]))});
  }
  return all;
}

Outcome refuse_for(const Referring& other) {
  return {.status = Outcome::failed, .code = code_refused, .message = referring_message(other.table)};
}

}  // namespace

// The transaction begins to write with the savepoint, so that nobody else can add rows that refer.
Outcome check_emptying(Connection& connection, const TableName& table) {
  if (connection.in_transaction()) {
    if (!connection.execute(u"savepoint kx_check").ok()) return connection.outcome();
    connection.execute(u"release kx_check");
  }
  const std::u16string owner = schema_of(connection, table);
  const char16_t* const changes_others = u" and k.on_delete in ('CASCADE', 'SET NULL', 'SET DEFAULT')";
  for (const Referring& other : find_referring(connection, table, changes_others)) {
    StatementPtr found;
    const std::u16string from = connection.table_text({.name = other.table, .owner = owner});
    connection.execute(u"select 1 from " + from + u" where " + other.refers + u" limit 1", {}, &found);
    if (found && found->fetch().ok()) return refuse_for(other);
  }
  return connection.outcome().has_failed() ? connection.outcome() : Outcome{};
}

Outcome check_drop(Connection& connection, const TableName& table) {
  const std::vector<Referring> all = find_referring(connection, table, u"");
  if (!all.empty()) return refuse_for(all[0]);
  return connection.outcome().has_failed() ? connection.outcome() : Outcome{};
}

Outcome rename_tables(Connection& connection, std::span<const Connection::Renaming> renamings) {
  // Else SQLite would write the new names into views and triggers.
  const bool is_plain = connection.finds(u"select 1 from pragma_legacy_alter_table where legacy_alter_table");
  if (!is_plain) connection.execute(u"pragma legacy_alter_table = on");
  const Outcome renamed = connection.Connection::rename_tables(renamings);
  if (!is_plain) connection.execute(u"pragma legacy_alter_table = off");
  return renamed;
}

// A trigger may also be one that only this connection has.
bool rewrites_rows(Connection& connection, const TableName& table) {
  const std::u16string schema = schema_of(connection, table);
  const Value values[] = {table.name, table.name, table.name, schema};
  return connection.finds(u"select 1 from " + connection.quote_name(schema) +
                              u".sqlite_schema where type = 'trigger' and lower(tbl_name) = lower(?) union all "
                              u"select 1 from sqlite_temp_schema where type = 'trigger' and lower(tbl_name) = lower(?) "
                              u"union all select 1 from pragma_table_xinfo(?, ?) where hidden > 1",
                          values);
}

}  // namespace kx::db::sqlite

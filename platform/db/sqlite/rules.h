// How SQLite keeps numbers, names types and describes tables. All of this is the same whether SQLite is reached by its
// own library or by its ODBC driver.
#pragma once
#include "platform/db/driver.h"

namespace kx::db::sqlite {

// SQLite has no decimals. This is the whole or floating number that it can keep in place of a decimal, or nothing if
// digits would be lost. For a value that stands in a division (`is_divided`) it is always a floating number, since
// SQLite drops the fraction when it divides two whole ones.
std::optional<Value> as_number(const Decimal& value, bool is_divided = false);
std::u16string too_many_digits(std::u16string_view number);          // the message for a number that it can't keep
std::u16string literal(Connection& connection, const Value& value);  // as Connection::literal; may run a query

// Whether the next statement would fail, too, whatever its values (Connection::out_of_order). It would after SQLite's
// codes for busy, locked, without memory and read-only (5 to 8), failing disk (10), damaged (11) and full (13).
constexpr bool is_out_of_order(int32_t code) {
  if (code <= 0 || code >= 20'000) return false;  // success, or an error of our own
  const int32_t plain = code & 0xFF;              // the higher bits give details of the same error
  if (plain >= 5 && plain <= 8) return true;
  return plain == 10 || plain == 11 || plain == 13;
}

// For a new connection. Some builds of SQLite overwrite all that is deleted, and the journal needs as much room: on a
// full disk nobody could drop a table.
constexpr std::u16string_view spare_the_journal = u"pragma secure_delete = fast";

inline std::u16string spelling(std::u16string_view name) { return u"cast(" + std::u16string(name) + u" as text)"; }

const std::vector<TypeEntry>& types();
// The type of a column, judged by its declaration; Type::none when the declaration says nothing.
Type type_of_declaration(std::u16string_view declared);
// Sets a column's type, length and scale from its declaration, such as "decimal(10, 2)".
void take_declaration(std::u16string_view declared, Column& column);

// When one of the next three functions fails, the connection's outcome says why.
std::optional<TableName> find_table(Connection& connection, const TableName& name);
bool table_columns(Connection& connection, const TableName& table, std::vector<Column>& columns);
bool key_columns(Connection& connection, const TableName& table, std::vector<std::u16string>& names);
// These work as the functions of Connection with the same names. After rename_tables, views and triggers of other
// tables go on meaning the names that they have.
Outcome check_emptying(Connection& connection, const TableName& table);
Outcome check_drop(Connection& connection, const TableName& table);
Outcome rename_tables(Connection& connection, std::span<const Connection::Renaming>);
bool rewrites_rows(Connection& connection, const TableName& table);

}  // namespace kx::db::sqlite

// How SQLite keeps numbers, names types and describes tables. All of this is the same whether it is reached by its own
// library or by its ODBC driver.
#pragma once
#include "platform/db/driver.h"

namespace kx::db::sqlite {

// SQLite has no decimals: the whole or floating number that gives this one back, if there is one. In a division, a
// whole number would drop the fraction.
std::optional<Value> as_number(const Decimal& value, bool is_divided = false);
std::u16string too_many_digits(std::u16string_view number);          // the message for a number that it can't keep
std::u16string literal(Connection& connection, const Value& value);  // as Connection::literal; may run a query

// Whether the next statement would fare no better, whatever its values (Connection::out_of_order). So it is after
// SQLite's codes for busy, locked, without memory and read-only (5 to 8), failing disk (10), damaged (11) and full
// (13).
constexpr bool is_out_of_order(int32_t code) {
  if (code <= 0 || code >= 20'000) return false;  // success, or an error of our own
  const int32_t plain = code & 0xFF;              // the bits above tell more of the same error
  if (plain >= 5 && plain <= 8) return true;
  return plain == 10 || plain == 11 || plain == 13;
}

const std::vector<TypeEntry>& types();
// The kind of a column by its declared type; none when that says nothing.
Type type_of_declaration(std::u16string_view declared);
void take_declaration(std::u16string_view declared, Column& column);  // type, length and scale: "decimal(10, 2)"

// After false, the connection's outcome says why.
std::optional<TableName> find_table(Connection& connection, const TableName& name);
bool table_columns(Connection& connection, const TableName& table, std::vector<Column>& columns);
bool key_columns(Connection& connection, const TableName& table, std::vector<std::u16string>& names);
bool rewrites_rows(Connection& connection, const TableName& table);  // a row may differ from what was written to it

}  // namespace kx::db::sqlite

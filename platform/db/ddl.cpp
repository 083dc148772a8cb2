// Statements that make tables.
#include <algorithm>

#include "platform/db/db.h"
#include "platform/text/text.h"

namespace kx::db {

std::u16string Connection::table_text(const TableName& table) {
  if (table.owner.empty()) return quote_name(table.name);
  return quote_name(table.owner) + u"." + quote_name(table.name);
}

// Columns without a length get the widest form of their type. A type that the server doesn't name among its own is
// written as it is given.
std::u16string Connection::create_table_text(const TableName& table, std::span<const Column> columns) {
  std::u16string text = u"CREATE TABLE " + table_text(table) + u" (";
  for (const Column& column : columns) {
    if (&column != &columns.front()) text += u", ";
    text += quote_name(column.name) + u" " + column.type_name;
    const auto entry = std::ranges::find(types(), column.type_name, &TypeEntry::name);
    const bool is_known = entry != types().end();
    if (is_known && entry->has_length && column.length > 0) {
      text += u"(" + longlong_text(column.length);
      if (entry->has_scale) text += u", " + longlong_text(column.scale);
      text += u")";
    } else if (is_known) {
      text += entry->widest;  // such as "(65, 30)", or nothing
    }
    if (!column.default_text.empty()) text += u" DEFAULT " + column.default_text;
    if (!column.nullable) text += u" NOT NULL";
  }
  return text + u")";
}

std::u16string Connection::key_text(const TableName& table, std::u16string_view key_name,
                                    std::span<const std::u16string> columns) {
  std::u16string list;
  for (const std::u16string& column : columns) {
    if (!list.empty()) list += u", ";
    list += quote_name(column);
  }
  const std::u16string name = quote_name(key_name);
  if (capabilities_.primary_keys)
    return u"ALTER TABLE " + table_text(table) + u" ADD CONSTRAINT " + name + u" PRIMARY KEY (" + list + u")";
  // Only SQLite comes here. It wants the owner in front of the index, not of the table.
  const std::u16string index = table_text({.name = std::u16string(key_name), .owner = table.owner});
  return u"CREATE UNIQUE INDEX " + index + u" ON " + quote_name(table.name) + u" (" + list + u")";
}

const Outcome& Connection::rename_tables(std::span<const Renaming> renamings) {
  for (const auto& [from, to] : renamings) {
    if (!execute(u"ALTER TABLE " + table_text(from) + u" RENAME TO " + quote_name(to.name)).ok()) break;
  }
  return outcome_;
}

const Outcome& Connection::exchange_tables(const TableName& table, const TableName& other) {
  const TableName between = {.name = u"kx_exchange", .owner = table.owner};
  return rename_tables(std::vector<Renaming>{{table, between}, {other, table}, {between, other}});
}

const Outcome& Connection::rename_key(const TableName& table, std::u16string_view from, std::u16string_view to,
                                      std::span<const std::u16string> columns) {
  if (capabilities_.primary_keys) {
    return execute(u"ALTER TABLE " + table_text(table) + u" RENAME CONSTRAINT " + quote_name(from) + u" TO " +
                   quote_name(to));
  }
  // SQLite can't rename an index, so a new one takes its place.
  if (!execute(key_text(table, to, columns)).ok()) return outcome_;
  return execute(u"DROP INDEX " + table_text({.name = std::u16string(from), .owner = table.owner}));
}

}  // namespace kx::db

// The embedded database's columns, tables and keys.
#include "platform/db/sqlite/sqlite.h"
#include "platform/text/text.h"

namespace kx::db {

// A statement that is used again keeps its description until the database has compiled it anew, as after a change of
// its tables.
void SqliteConnection::describe_columns(Prepared& prepared) {
  sqlite3_stmt* handle = prepared.handle.get();
  const int version = sqlite3_stmt_status(handle, SQLITE_STMTSTATUS_REPREPARE, /*reset=*/0);
  if (prepared.version != version) {
    prepared.version = version;
    prepared.columns.clear();
    const int count = sqlite3_column_count(handle) - prepared.has_row_id;  // the row's id, at the end, is only for us
    for (int i = 0; i < count; i++) {
      Column column;
      column.name = text16(sqlite3_column_name16(handle, i));
      column.table = text16(sqlite3_column_table_name16(handle, i));
      column.origin = text16(sqlite3_column_origin_name16(handle, i));
      // The owner of a table is the attached database that has it, or that of temporary tables. One of the main schema
      // has none, unless a temporary one hides it.
      column.owner = text16(sqlite3_column_database_name16(handle, i));
      if (column.owner == u"main" &&
          sqlite3_table_column_metadata(database_, "temp", sqlite3_column_table_name(handle, i), /*column=*/nullptr,
                                        nullptr, nullptr, nullptr, nullptr, nullptr) != SQLITE_OK)
        column.owner.clear();
      // Only columns of tables are declared as "not null". Calculated ones may always be null.
      int not_null = 0;
      int in_key = 0;
      if (!column.table.empty()) {
        sqlite3_table_column_metadata(database_, sqlite3_column_database_name(handle, i),
                                      sqlite3_column_table_name(handle, i), sqlite3_column_origin_name(handle, i),
                                      /*type=*/nullptr, /*collation=*/nullptr, &not_null, &in_key,
                                      /*autoincrement=*/nullptr);
      }
      column.nullable = !not_null;
      column.in_key = in_key;
      sqlite::take_declaration(text16(sqlite3_column_decltype16(handle, i)), column);
      prepared.columns.push_back(std::move(column));
    }
  }
  // A calculated column has the type of its first value, and this type can differ each time the statement runs.
  for (Column& column : prepared.columns) {
    if (column.type_name.empty()) column.type = Type::none;
  }
}

const Outcome& SqliteConnection::table_columns(const TableName& table, std::vector<Column>& columns) {
  if (!sqlite::table_columns(*this, table, columns)) return outcome_;
  return succeed(int64_t(columns.size()));
}

// In columns that are declared as dates, some programs keep a time, a time zone or seconds since 1970, and in those of
// blobs only texts.
Type SqliteConnection::type_of_values(const Column& column) {
  const bool is_untyped = column.type_name.empty() || same_name(column.type_name, u"any");
  const bool is_moment = group_of(column.type) == Group::moment;
  const bool is_blob = column.type == Type::blob && !is_untyped;
  if (!is_untyped && !is_moment && !is_blob) return column.type;
  const std::u16string name = quote_name(column.origin);
  const std::u16string table = table_text({column.table, column.owner});
  StatementPtr found;
  const auto has_any = [&](const std::u16string& from, const std::u16string& condition) {
    execute(u"select 1 from " + from + u" where " + condition + u" limit 1", {}, &found);
    return found && found->fetch().ok();
  };
  const std::u16string first_rows = u"(select " + name + u" as x from " + table + u" limit 10000)";
  if (is_blob) {
    const bool has_texts = has_any(first_rows, u"typeof(x) = 'text'");
    return has_texts && !has_any(table, u"typeof(" + name + u") not in ('text', 'null')") ? Type::text : Type::blob;
  }
  if (is_moment) {
    const bool has_others =
        has_any(first_rows, u"x is not null and (typeof(x) <> 'text' or datetime(x) is null or x glob '*:*[-+Zz]*')");
    const bool has_time = !has_others && column.type == Type::date && has_any(table, u"length(" + name + u") > 10");
    if (!has_others) return has_time ? Type::datetime : column.type;
  }
  // In the order of their names, each of these types also suits the values of those before it.
  execute(u"select max(typeof(" + name + u")) from " + table + u" where " + name + u" is not null", {}, &found);
  if (!found || !found->fetch().ok() || is_null(found->row()[0])) return Type::text;
  const auto kind = std::get<std::u16string_view>(found->row()[0]);
  if (kind == u"blob") return Type::blob;
  if (kind == u"integer") return Type::int64;
  return kind == u"real" ? Type::real64 : Type::text;
}

const Outcome& SqliteConnection::key_columns(const TableName& table, std::vector<std::u16string>& names) {
  if (!sqlite::key_columns(*this, table, names)) return outcome_;
  return succeed(int64_t(names.size()));
}

}  // namespace kx::db

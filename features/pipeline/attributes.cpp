// Extended attributes: rows of catalog tables that say how an application shows and checks tables and columns. Catalog
// tables are read and written by the order of their columns.
#include <algorithm>

#include "features/pipeline/destination.h"
#include "platform/db/driver.h"
#include "platform/text/text.h"

namespace kx::pipeline {
namespace {

using CatalogRow = std::vector<OwnedValue>;

struct Catalog {
  std::u16string name;
  std::vector<std::u16string_view> columns;  // those that begin with "#" hold numbers
};
const Catalog tables{u"kxcattbl", {u"table_name", u"data_font", u"heading_font", u"label_font", u"remark"}};
const Catalog columns{u"kxcatcol",
                      {u"table_name", u"column_name", u"#place", u"format_name", u"rule_name", u"style_name", u"label",
                       u"heading", u"initial_value", u"remark"}};
const Catalog formats{u"kxcatfmt", {u"name", u"picture", u"#kind", u"#counter"}};
const Catalog rules{u"kxcatvld", {u"name", u"rule_text", u"#kind", u"#counter", u"message"}};
const Catalog styles{u"kxcatedt", {u"name", u"style_text", u"#kind", u"#counter", u"#place", u"#flags", u"more_text"}};
// Where the values stand in a row of `columns`, and the counter in rows of `formats`, `rules` and `styles`.
constexpr size_t at_table = 0;  // in rows of `tables`, too
constexpr size_t at_column = 1;
constexpr size_t at_place = 2;
constexpr size_t at_format = 3;
constexpr size_t at_rule = 4;
constexpr size_t at_style = 5;
constexpr size_t at_counter = 3;

std::u16string text_at(const CatalogRow& row, size_t place) {
  const db::Value value = row[place].get();
  const auto* text = std::get_if<std::u16string_view>(&value);
  if (!text) return {};
  return std::u16string(*text);
}

// A catalog that isn't there, or that this user can't read, has no rows.
std::vector<CatalogRow> read(db::Connection& connection, const Catalog& catalog) {
  std::vector<CatalogRow> rows;
  const std::optional<db::TableName> table = connection.find_table({.name = catalog.name, .owner = u""});
  db::StatementPtr found;
  if (table) connection.execute(u"select * from " + connection.table_text(*table), {}, &found);
  if (!found || found->columns().size() != catalog.columns.size()) return rows;
  while (found->fetch().ok()) rows.emplace_back(found->row().begin(), found->row().end());
  return rows;
}

// The rows that begin with this name: of a table, a format, a rule or a style.
std::vector<CatalogRow> named(std::vector<CatalogRow> rows, std::u16string_view name) {
  std::erase_if(rows, [&](const CatalogRow& row) { return !same_name(text_at(row, 0), name); });
  return rows;
}

bool make(db::Connection& connection, const Catalog& catalog) {
  std::vector<db::Column> made;
  for (const std::u16string_view name : catalog.columns) {
    const bool is_number = name.starts_with(u'#');
    Column wanted{.dbtype = u"varchar(254)", .type = db::Type::text};
    if (is_number) wanted = {.type = db::Type::integer};
    made.push_back(match_type(connection.types(), wanted));
    made.back().name = connection.stored_name(is_number ? name.substr(1) : name);
  }
  const db::TableName name{.name = connection.stored_name(catalog.name), .owner = u""};
  return connection.execute(connection.create_table_text(name, made)).ok();
}

// Rows for a catalog of the destination.
using Addition = std::pair<const Catalog*, std::vector<CatalogRow>>;

// Makes the catalog's table when it is first needed. False if there is nothing to write, or if the user isn't allowed
// to make the table.
bool is_ready(db::Connection& connection, const Addition& addition) {
  const auto& [catalog, rows] = addition;
  if (rows.empty()) return false;
  return connection.find_table({.name = catalog->name, .owner = u""}) || make(connection, *catalog);
}

void write(db::Connection& connection, const Catalog& catalog, const std::vector<CatalogRow>& rows) {
  std::u16string insert = u"insert into " + catalog.name + u" values(?";
  for (size_t i = 1; i < catalog.columns.size(); i++) insert += u", ?";
  insert += u")";
  for (const CatalogRow& row : rows) {
    std::vector<db::Value> values;
    for (const OwnedValue& value : row) values.push_back(value.get());
    throw_if_failed(Side::destination, connection.execute(insert, values));
  }
}

// The formats, rules or styles that the columns name and the destination doesn't have yet. `place`: where the name
// stands in the rows that describe the columns.
Addition find_named(db::Connection& source, db::Connection& destination, const Catalog& catalog,
                    const std::vector<CatalogRow>& described, size_t place) {
  const std::vector<CatalogRow> offered = read(source, catalog);
  const std::vector<CatalogRow> known = read(destination, catalog);
  std::vector<CatalogRow> added;
  for (const CatalogRow& column : described) {
    const std::u16string name = text_at(column, place);
    if (name.empty()) continue;
    if (!named(known, name).empty() || !named(added, name).empty()) continue;
    const bool is_style = &catalog == &styles;
    for (CatalogRow& row : named(offered, name)) {
      row[at_counter] = db::Value(int64_t(is_style ? 1 : 0));  // counters begin anew, those of styles with 1
      const bool lacks_message = &catalog == &rules && db::is_null(row.back().get());
      if (lacks_message) row.back() = db::Value(u"");
      added.push_back(std::move(row));
      if (!is_style) break;  // only styles have several rows
    }
  }
  return {&catalog, std::move(added)};
}

}  // namespace

void remove_attributes(db::Connection& destination, const Place& place) {
  const db::Value name = std::u16string_view(place.name.name);
  for (const Catalog* catalog : {&tables, &columns}) {
    if (!destination.find_table({.name = catalog->name, .owner = u""})) continue;
    throw_if_failed(Side::destination,
                    destination.execute(u"delete from " + catalog->name + u" where table_name = ?", {&name, 1}));
  }
}

void exchange_attributes(db::Connection& destination, const Place& place, const Place& other) {
  const std::u16string_view between = u"kx_exchange";
  const std::u16string_view first = place.name.name;
  const std::u16string_view second = other.name.name;
  for (const Catalog* catalog : {&tables, &columns}) {
    if (!destination.find_table({.name = catalog->name, .owner = u""})) continue;
    for (const auto& [from, to] : {std::pair(first, between), std::pair(second, first), std::pair(between, second)}) {
      const db::Value names[] = {to, from};
      throw_if_failed(
          Side::destination,
          destination.execute(u"update " + catalog->name + u" set table_name = ? where table_name = ?", names));
    }
  }
}

void copy_attributes(const Described& given, db::Connection& destination, const Definition& d, const Place& place) {
  db::Connection& source = given.source;
  const std::span<const db::Column> result = given.result;
  if (!db::begins_with(d.statement, {u"select"}) || result.size() != d.destination.columns.size()) return;

  // What the source says about each column, as rows for the destination.
  const std::vector<CatalogRow> all = read(source, columns);
  const db::Value table = std::u16string_view(place.name.name);
  std::vector<CatalogRow> described;
  for (size_t i = 0; i < result.size(); i++) {
    if (result[i].table.empty()) continue;
    const auto found = std::ranges::find_if(all, [&](const CatalogRow& row) {
      return same_name(text_at(row, at_table), result[i].table) && same_name(text_at(row, at_column), result[i].origin);
    });
    if (found == all.end()) continue;
    CatalogRow& row = described.emplace_back(*found);
    row[at_table] = table;
    row[at_column] = db::Value(column_name(d.destination.columns[i]).stored(destination));
    row[at_place] = db::Value(int64_t(i + 1));
  }
  if (described.empty()) return;

  // The table itself is described like that of the first column.
  std::vector<CatalogRow> of_table = named(read(source, tables), result[0].table);
  of_table.resize(std::min<size_t>(of_table.size(), 1));  // a table has one row, or none
  for (CatalogRow& row : of_table) row[at_table] = table;
  std::vector<Addition> additions = {find_named(source, destination, formats, described, at_format),
                                     find_named(source, destination, rules, described, at_rule),
                                     find_named(source, destination, styles, described, at_style)};
  additions.emplace_back(&tables, std::move(of_table));
  additions.emplace_back(&columns, std::move(described));
  // All tables come first: making one commits on some servers, and rows couldn't be taken back then.
  std::erase_if(additions, [&](const Addition& addition) { return !is_ready(destination, addition); });
  remove_attributes(destination, place);  // what is left of an earlier table that somebody else has dropped
  for (const auto& [catalog, rows] : additions) write(destination, *catalog, rows);
}

}  // namespace kx::pipeline

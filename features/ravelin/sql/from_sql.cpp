// Writes the definition for a statement: its columns, and how rows are written back if they come from one table.
#include <algorithm>
#include <map>

#include "features/ravelin/sql/link.h"
#include "platform/db/driver.h"

namespace kx::ravelin {
namespace {

// Arguments have names of their own.
bool has_name(const Block& parent, Text name) {
  return std::ranges::any_of(parent.children, [&](const Block& block) {
    const bool has_it = block.kind != Kind::argument && same_name(block.name(), name);
    return has_it || has_name(block, name);
  });
}

// Some databases know the type of a calculated column only once the statement runs.
bool describe(db::Connection& connection, Text statement, std::vector<db::Column>& columns) {
  // For the server, markers with names such as `:year` become `?`, and all their values are null.
  std::u16string text;
  std::vector<Value> nulls;
  size_t copied = 0;
  for (const auto& [at, name] : find_named_markers(connection, statement)) {
    text.append(statement.substr(copied, at - copied)).append(u"?");
    copied = at + 1 + name.size();  // after the colon and the name
    nulls.emplace_back();
  }
  text += statement.substr(copied);
  if (!connection.describe(text, columns).ok()) return false;
  for (db::Column& column : columns) {
    if (!column.table.empty()) column.type = connection.type_of_values(column);
  }
  db::Token first;
  db::Tokens(text).next(first);
  const auto untyped = [](const db::Column& column) { return column.type_name.empty() && column.table.empty(); };
  db::StatementPtr result;
  if (first.is(u"select") && std::ranges::any_of(columns, untyped)) connection.execute(text, nulls, &result);
  if (!result) return true;
  const size_t count = std::min(columns.size(), result->columns().size());
  for (size_t i = 0; i < count; ++i) {
    if (untyped(columns[i])) columns[i].type = result->columns()[i].type;
  }
  return true;
}

// Whether a row of the result may be put together from several rows of the table, or be none of them: the table is
// joined with itself, or the statement is a union. The origins of the columns don't tell. So this counts how often the
// table stands after FROM, JOIN or a comma.
bool mixes_rows(db::Connection& connection, Text statement, Text table) {
  db::Tokens tokens(statement, connection.syntax(statement));
  db::Token token;
  int uses = 0;
  bool among_tables = tokens.find(u"from", token);
  while (!token.text.empty()) {
    if (!token.depth && token.is(u"union")) return true;
    const bool ends_tables = token.is(u"where") || token.is(u"group") || token.is(u"order");
    if (!token.depth && ends_tables) among_tables = false;
    const bool ends_one_table = !token.depth && token.is(u",");
    const bool table_follows = token.is(u"from") || token.is(u"join") || ends_one_table;
    if (!tokens.next(token)) break;
    if (!among_tables || !table_follows) continue;
    if (token.is(u"(")) continue;  // a statement within this one
    // Of `owner.table` only the last part counts.
    Text name = token.text;
    while (tokens.next(token) && token.is(u".")) {
      if (!tokens.next(token)) break;
      name = token.text;
    }
    if (same_name(db::without_delimiters(name), table)) ++uses;
  }
  return uses > 1;
}

// The key of the one table that the columns come from, if they include all of the key; else nothing. `table` gets the
// name of the table. A key with a blob finds no rows, so such a table can only be read.
std::vector<std::u16string> writable_key(db::Connection& connection, Text statement,
                                         std::span<const db::Column> columns, std::u16string& table) {
  const auto first = std::ranges::find_if(columns, [](const db::Column& column) { return !column.table.empty(); });
  const auto elsewhere = [&](const db::Column& column) {
    if (column.table.empty()) return false;
    return column.table != first->table || column.owner != first->owner;
  };
  std::vector<std::u16string> key;
  if (first == columns.end() || std::ranges::any_of(columns, elsewhere)) return key;
  if (mixes_rows(connection, statement, first->table)) return key;
  connection.key_columns({first->table, first->owner}, key);
  for (const std::u16string& part : key) {
    const auto is_part = [&](const db::Column& column) {
      return !column.table.empty() && same_name(column.origin, part);
    };
    const auto column = std::ranges::find_if(columns, is_part);
    if (column == columns.end() || column_type(column->type) == ColumnType::blob) return {};
  }
  // The owner is named only where the table isn't found without the owner.
  const std::optional<db::TableName> plain = connection.find_table({first->table});
  const std::optional<db::TableName> meant = connection.find_table({first->table, first->owner});
  const bool is_found_plainly = plain && meant && plain->owner == meant->owner;
  table = first->table;
  if (!first->owner.empty() && !is_found_plainly) table.insert(0, first->owner + u".");
  return key;
}

// Which columns of the result the database calculates. Only its catalog tells, so each table is looked up there.
std::vector<bool> find_generated(db::Connection& connection, std::span<const db::Column> columns) {
  std::vector<bool> generated;
  std::map<std::pair<std::u16string, std::u16string>, std::vector<db::Column>> tables;  // by owner and name
  for (const db::Column& column : columns) {
    const auto [table, is_new] = tables.try_emplace({column.owner, column.table});
    if (is_new && !column.table.empty()) connection.table_columns({column.table, column.owner}, table->second);
    const auto stored = std::ranges::find(table->second, column.origin, &db::Column::name);
    generated.push_back(stored != table->second.end() && stored->generated);
  }
  return generated;
}

// Adds a column with all that is known of it. `written`: its items go back into the table, so its limits count.
// `long_integers`: in this database, an integer can have 64 bits.
void add_result_column(Block& root, const db::Column& column, std::span<const std::u16string> key, bool written,
                       bool long_integers) {
  ColumnType type = column_type(column.type);
  if (long_integers && column.type == db::Type::integer) type = ColumnType::bigint;
  Block& block = add_column(root, column.name, type);
  if (!column.origin.empty() && column.origin != block.name()) block.set(u"origin", column.origin);
  if (!written) return block.set(u"write", u"no");
  const bool is_decimal = type == ColumnType::decimal;
  const bool has_size = is_decimal || type == ColumnType::char_ || type == ColumnType::varchar;
  if (has_size && column.length > 0) {
    block.set(u"size", longlong_text(column.length));
    const bool has_places = column.scale >= 0 && column.scale <= max_decimal_places;
    if (is_decimal && has_places) block.set(u"places", longlong_text(column.scale));
  }
  if (std::ranges::any_of(key, [&](Text part) { return same_name(part, column.origin); })) block.set(u"key", u"yes");
  if (!column.nullable) block.set(u"nulls_allowed", u"no");
}

}  // namespace

Block& add_column(Block& root, Text wanted, ColumnType type) {
  // Whatever can't stand in a name becomes an underscore: "unit price (net)" is unit_price_net.
  std::u16string plain;
  for (const char16_t c : wanted) {
    if (is_name_character(c)) plain += c;
    else if (!plain.empty() && plain.back() != u'_') plain += u'_';
  }
  if (plain != wanted && plain.ends_with(u'_')) plain.pop_back();
  if (!is_name(plain)) plain.insert(0, plain.empty() ? u"column" : u"column_");
  std::u16string name = plain;
  // In paths, "ravelin" stands for the definition itself.
  for (int number = 2; same_name(name, u"ravelin") || has_name(root, name); ++number)
    name = format_text(u"%s_%d", plain, number);
  Block& column = root.own_child(Kind::source).children.emplace_back(Block{Kind::column});
  column.set(u"name", name);
  column.set(u"type", longlong_text(int(type)));
  if (name != wanted && !wanted.empty()) column.set(u"label", std::u16string(wanted));
  return column;
}

std::u16string syntax_from_sql(ObThis* s, db::Connection& connection, Text statement, Text head,
                               std::u16string& error) try {
  Block root{Kind::ravelin};
  read_modifications(root, head);
  std::vector<db::Column> columns;
  if (!describe(connection, statement, columns)) {
    error = connection.outcome().message;
    return u"";
  }
  if (columns.empty()) {
    error = u"The statement returns no rows";
    return u"";
  }
  std::u16string table;
  const std::vector<std::u16string> key = writable_key(connection, statement, columns, table);
  if (!key.empty()) root.own_child(Kind::source).set(u"name", table);
  const std::vector<bool> generated = find_generated(connection, columns);
  const bool long_integers = connection.capabilities().loose_types;
  for (auto column = columns.begin(); column != columns.end(); ++column) {
    const auto is_twin = [&](const db::Column& other) {
      return other.table == column->table && other.origin == column->origin && !column->origin.empty();
    };
    // Of a table's column that comes twice, only the first one is written.
    const bool is_first = std::none_of(columns.begin(), column, is_twin);
    const bool written = !column->table.empty() && is_first && !generated[size_t(column - columns.begin())];
    add_result_column(root, *column, key, written, long_integers);
  }
  root.own_child(Kind::retrieve).set(u"statement", std::u16string(statement));
  // The columns come first, in front of what `head` has added.
  std::stable_partition(root.children.begin(), root.children.end(),
                        [](const Block& block) { return block.kind == Kind::source; });
  return Definition(s, std::move(root)).text();
} catch (const Mistake& mistake) {
  error = problem_in(head, mistake).text();
  return {};
}

}  // namespace kx::ravelin

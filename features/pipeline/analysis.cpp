// For tools that write a definition: fills in its tables with what the databases say about the columns and keys of a
// statement or a table.
#include <algorithm>

#include "features/pipeline/source.h"
#include "platform/db/driver.h"
#include "platform/text/characters.h"
#include "platform/text/messages.h"
#include "platform/text/text.h"

namespace kx::pipeline {
namespace {

bool is_any(const db::Token& token, std::initializer_list<std::u16string_view> words) {
  return std::ranges::any_of(words, [&](std::u16string_view word) { return token.is(word); });
}

// The name that begins with this token, with all its parts, as in owner.table. Afterwards `token` is the one after the
// name.
std::u16string take_name(db::Tokens& tokens, db::Token& token) {
  std::u16string name(token.text);
  while (tokens.next(token) && token.is(u".")) {
    if (!tokens.next(token)) break;
    name.append(u".").append(token.text);
  }
  return name;
}

// The tables after FROM and JOIN, as they are written; those of subqueries aren't among them.
std::vector<std::u16string> tables_of(db::Connection& connection, std::u16string_view statement) {
  std::vector<std::u16string> tables;
  db::Tokens tokens(statement, connection.syntax(statement));
  db::Token token;
  if (!tokens.find(u"from", token)) return tables;
  while (!token.text.empty()) {
    const bool outside = token.depth == 0;  // of subqueries
    if (outside && is_any(token, {u"where", u"group", u"having", u"order", u"union", u"except", u"intersect", u"limit",
                                  u"window", u"for"}))
      break;
    const bool table_follows = outside && is_any(token, {u"from", u"join", u","});
    const bool goes_on = tokens.next(token);
    if (!goes_on || !table_follows) continue;
    const bool is_subquery = token.is(u"(");
    if (!is_subquery) tables.push_back(take_name(tokens, token));
  }
  return tables;
}

// The name of the procedure that the statement calls; "output" if it names none.
std::u16string procedure_of(std::u16string_view statement) {
  db::Tokens tokens(statement);
  db::Token token;
  if (!tokens.find(u"execute", token)) return u"output";
  if (!tokens.next(token) || token.is(u";")) return u"output";
  return split_name(take_name(tokens, token), table_parts).back().text;
}

void check_count(size_t columns) {
  if (columns <= most_columns) return;
  throw Failure{too_many_columns, format_message(says_too_many_columns, columns, most_columns)};
}

// None for a table that doesn't exist.
std::vector<std::u16string> key_of(db::Connection& connection, const Place& place) {
  std::vector<std::u16string> names;
  if (!place.exists) return names;
  const std::optional<db::TableName> with_owner = connection.find_table(place.name);  // the place may lack its owner
  connection.key_columns(with_owner.value_or(place.name), names);
  return names;
}

// The columns of `table` that are the key of the database's table `of_table`; none unless the whole key is among them.
std::vector<Column*> key_columns(Table& table, const std::vector<std::u16string>& key, std::u16string_view of_table) {
  std::vector<Column*> found;
  for (const std::u16string& name : key) {
    const auto is_meant = [&](const Column& candidate) {
      const std::vector<Name> parts = split_name(candidate.name, column_parts);
      const std::u16string& qualifier = parts.size() == column_parts ? parts[0].text : candidate.table;
      if (!same_name(parts.back().text, name)) return false;
      return qualifier.empty() || same_name(qualifier, of_table);
    };
    const auto column = std::ranges::find_if(table.columns, is_meant);
    if (column == table.columns.end()) return {};
    found.push_back(&*column);
  }
  return found;
}

// On some databases, only a first row tells the types of calculated columns.
std::vector<db::Column> result_columns(db::Connection& connection, std::u16string_view statement) {
  std::vector<db::Column> columns;
  if (calls_procedure(statement)) return open_result(connection, statement)->columns();
  throw_if_failed(Side::source, connection.describe(statement, columns));
  const bool calculates =
      std::ranges::any_of(columns, [](const db::Column& each) { return each.type_name.empty() && each.table.empty(); });
  if (calculates && db::begins_with(statement, {u"select"})) columns = open_result(connection, statement)->columns();
  for (db::Column& column : columns) {
    if (is_untyped(column)) column.type = connection.type_of_values(column);
  }
  return columns;
}

bool is_blob(const db::Column& column) { return column.type == db::Type::blob; }

// The end of a statement, from its FROM on, for a list of columns that lost its blobs: "order by 3" and "group by 3" go
// on meaning the same column, which may now be the second one.
std::u16string with_new_places(db::Connection& connection, std::u16string_view end,
                               std::span<const db::Column> columns) {
  std::u16string text;
  size_t copied = 0;
  bool is_list = false;  // of ORDER BY or GROUP BY
  const db::TokenList tokens(end, connection.syntax(end));
  for (size_t i = 1; i < tokens.size(); i++) {
    const db::Token& token = tokens[i];
    if (token.depth > 0) continue;
    if (is_any(token, {u"having", u"window", u"limit", u"offset", u"fetch", u"for", u"union", u"except", u"intersect"}))
      is_list = false;
    if (tokens.is(i, u"by")) is_list = true;
    const bool begins_item = tokens.is(i - 1, u"by") || tokens.is_sign(i - 1, u",");
    const bool is_number = !token.text.empty() && token.text.find_first_not_of(u"0123456789") == token.text.npos;
    if (!is_list || !begins_item || !is_number) continue;
    const auto place = size_t(parse_longlong(token.text));
    if (place == 0 || place > columns.size()) continue;  // for the database to refuse
    text += end.substr(copied, token.at - copied);
    copied = token.at + token.text.size();
    if (is_blob(columns[place - 1])) text += connection.quote_name(columns[place - 1].origin);
    else text += longlong_text(int64_t(place) - std::ranges::count_if(columns.first(place), is_blob));
  }
  return text.append(end.substr(copied));
}

// The statement without the columns that are blobs. `columns` are those of its result. A "*" in its list becomes the
// names of the columns for which it stands.
std::u16string without_blobs(db::Connection& connection, std::u16string_view statement,
                             std::span<const db::Column> columns) {
  db::Tokens tokens(statement, connection.syntax(statement));
  db::Token token;
  tokens.find(u"select", token);
  const size_t start = token.at + token.text.size();
  std::vector<std::u16string_view> items;
  size_t begin = start;
  size_t stars = 0;
  bool goes_on = true;
  while (goes_on && tokens.next(token)) {
    const bool is_distinct = items.empty() && is_any(token, {u"distinct", u"all"});
    if (is_distinct) begin = token.at + token.text.size();
    goes_on = token.depth > 0 || !token.is(u"from");
    if (goes_on && (token.depth > 0 || !token.is(u","))) continue;
    items.push_back(trimmed(statement.substr(begin, token.at - begin)));
    if (items.back().ends_with(u'*')) stars++;
    begin = token.at + 1;
  }
  const size_t behind = token.at;
  const size_t others = items.size() - stars;
  if (stars > 1 || columns.size() < others)
    throw Failure{columns_differ, u"Name the columns, since one of them is a blob"};

  std::u16string list;
  const auto add = [&](std::u16string_view item) { list.append(list.empty() ? u"" : u", ").append(item); };
  size_t next = 0;  // among the columns
  for (const std::u16string_view item : items) {
    if (!item.ends_with(u'*')) {
      if (!is_blob(columns[next])) add(item);
      next++;
      continue;
    }
    const std::u16string table(item.substr(0, item.size() - 1));  // such as "i." of i.*
    for (const size_t end = next + columns.size() - others; next < end; next++) {
      if (!is_blob(columns[next])) add(table + connection.quote_name(columns[next].origin));
    }
  }
  const size_t list_start = size_t(items[0].data() - statement.data());
  return std::u16string(statement.substr(0, list_start)) + list + u" " +
         with_new_places(connection, statement.substr(behind), columns);
}

// A blob is read by the key of its row, which must be among the columns.
Blob blob_of(db::Connection& connection, const Definition& d, const db::Column& found) {
  Blob blob;
  for (const std::u16string& written : tables_of(connection, d.statement)) {
    if (same_name(split_name(written, table_parts).back().text, found.table)) blob.table = written;
  }
  for (const Column& column : d.source.columns) {
    if (!column.key || !same_name(column.table, found.table)) continue;
    if (!blob.keylist.empty()) blob.keylist += u'/';
    blob.keylist += column.name;
  }
  if (blob.table.empty() || blob.keylist.empty()) {
    throw Failure{
        columns_differ,
        format_text(u"\"%s\" is a blob, and is read by the key of its row, which the statement doesn't return",
                    found.name)};
  }
  blob.source = define_column(connection, found);
  blob.source.name = written_name(connection, found.origin);
  blob.destination = blob.source;
  return blob;
}

// Whether the database has given the column a name, not a piece of the statement.
bool is_name(std::u16string_view name) { return !name.empty() && name.find_first_of(u"()?*+-/|'") == name.npos; }

}  // namespace

// The key columns are those of the first table whose whole key is among the columns.
void find_keys(db::Connection& connection, Definition& d) {
  d.keyname.clear();
  for (Column& column : d.source.columns) column.key = false;
  if (calls_procedure(d.statement)) return;
  for (const std::u16string& written : tables_of(connection, d.statement)) {
    const Place place(connection, Side::source, written);
    for (Column* column : key_columns(d.source, key_of(connection, place), place.name.name)) {
      column->key = true;
      column->table = place.name.name;
      d.keyname = place.name.name.substr(0, longest_key_stem) + u"_x";  // a key can't be called like its table
    }
    if (!d.keyname.empty()) return;
  }
}

void analyse_source(db::Connection& connection, Definition& d) {
  // All arguments are null here, since only the columns are wanted, not the rows.
  const std::vector<Argument> nulls(d.parameters.size());
  std::u16string statement = bind_arguments(connection, d, nulls).text;
  std::vector<db::Column> columns = result_columns(connection, statement);
  check_count(columns.size());
  std::vector<db::Column> blobs;
  std::ranges::copy_if(columns, std::back_inserter(blobs), is_blob);
  if (!blobs.empty() && !calls_procedure(statement)) {
    d.statement = without_blobs(connection, d.statement, columns);
    statement = bind_arguments(connection, d, nulls).text;
    columns = result_columns(connection, statement);
  }
  // A statement without a result has the same error as one whose columns don't suit.
  if (columns.empty()) throw Failure{columns_differ, std::u16string(message_text(says_columns_differ))};

  // The source is named after its tables: "orders/items".
  d.source = {};
  if (calls_procedure(statement)) {
    d.source.name = procedure_of(statement);
  } else {
    for (const std::u16string& table : tables_of(connection, statement)) {
      if (!d.source.name.empty()) d.source.name += u"/";
      d.source.name += split_name(table, table_parts).back().text;
    }
  }
  for (const db::Column& found : columns) {
    Column& column = d.source.columns.emplace_back(define_column(connection, found));
    if (found.table.empty() && !is_name(found.name))
      column.name = format_text(u"compute_%04d", d.source.columns.size());
  }
  find_keys(connection, d);
  for (const db::Column& blob : blobs) d.blobs.push_back(blob_of(connection, d, blob));
}

void read_destination(db::Connection& connection, std::u16string_view table, Definition& d) {
  const Place place(connection, Side::destination, table);
  d.destination = {.name = std::u16string(table), .columns = {}};
  d.keyname.clear();
  check_count(place.columns.size());
  for (const db::Column& found : place.columns) {
    const auto is_it = [&](const Blob& blob) { return same_name(column_name(blob.destination).text, found.name); };
    if (std::ranges::any_of(d.blobs, is_it)) continue;  // written by its block
    Column& column = d.destination.columns.emplace_back(define_column(connection, found));
    column.initial_value = usual_initial_value(column.type);
    if (!found.generated) continue;
    column.nulls = Nulls::refused;
    column.initial_value = u"exclude";  // the database calculates it
  }
  if (d.source.columns.empty()) return;
  for (Column* column : key_columns(d.destination, key_of(connection, place), place.name.name)) {
    column->key = true;
    d.keyname = place.name.name.substr(0, longest_key_stem);  // make_table() makes it differ from the table's name
  }
}

}  // namespace kx::pipeline

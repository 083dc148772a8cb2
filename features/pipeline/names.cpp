// Names of tables and columns: taken apart, looked up, and quoted part by part, so that none of them is ever SQL.
#include <algorithm>

#include "features/pipeline/tables.h"
#include "platform/text/text.h"

namespace kx::pipeline {
namespace {

// Those of all servers, so that one definition serves them all.
bool is_delimiter(char16_t c) { return c == u'"' || c == u'`'; }

bool is_plain(std::u16string_view name) {
  return std::ranges::all_of(name, [](char16_t c) {
    return (to_lower(c) >= u'a' && to_lower(c) <= u'z') || (c >= u'0' && c <= u'9') || c == u'_';
  });
}

}  // namespace

std::u16string Name::stored(db::Connection& connection) const {
  return delimited || !is_plain(text) ? text : connection.stored_name(text);
}

std::vector<Name> split_name(std::u16string_view written, size_t most_parts) {
  std::vector<Name> parts(1);
  char16_t open = 0;
  for (size_t i = 0; i < written.size(); i++) {
    const char16_t c = written[i];
    Name& part = parts.back();
    if (open && c == open && i + 1 < written.size() && written[i + 1] == open) part.text += written[++i];
    else if (open && c == open) open = 0;
    else if (!open && is_delimiter(c) && part.text.empty()) {
      open = c;
      part.delimited = true;
    } else if (!open && c == u'.' && parts.size() < most_parts) parts.emplace_back();
    else part.text += c;
  }
  return parts;
}

std::u16string written_name(std::u16string_view stored) {
  if (stored.find(u'.') == stored.npos && (stored.empty() || !is_delimiter(stored[0]))) return std::u16string(stored);
  std::u16string text = u"\"";
  for (const char16_t c : stored) text.append(c == u'"' ? 2 : 1, c);
  return text + u'"';
}

// The user's own name in front of a table's says nothing, and neither does an owner where there are none.
Place::Place(db::Connection& connection, Side side, std::u16string_view written) {
  const std::vector<Name> parts = split_name(written, 3);
  const db::Settings& login = connection.settings();
  std::u16string qualifier = parts.size() == 3 ? parts[0].stored(connection) : u"";
  if (parts.size() > 1 && connection.capabilities().owners) {
    const Name& owner = parts[parts.size() - 2];
    if (owner.text != login.userid || !qualifier.empty()) name.owner = owner.stored(connection);
  }
  if (name.owner.empty()) name.owner = std::exchange(qualifier, {});
  name.name = parts.back().stored(connection);

  const std::optional<db::TableName> found = connection.find_table({parts.back().text, name.owner});
  check(side, connection.outcome());
  // A table of that name elsewhere isn't the one that was asked for.
  exists = found && (name.owner.empty() || same_name(found->owner.empty() ? u"main" : found->owner, name.owner)) &&
           (!parts.back().delimited || found->name == name.name || connection.stored_name(u"Aa") == u"Aa");
  if (exists) {
    name.name = found->name;
    if (!name.owner.empty()) name.owner = found->owner;
    check(side, connection.table_columns(*found, columns));
  }
  in_sql = (qualifier.empty() ? u"" : connection.quote_name(qualifier) + u".") + connection.table_text(name);
}

std::u16string Place::column_in_sql(db::Connection& connection, const Column& column) const {
  const Name wanted = column_name(column);
  const bool as_written = std::ranges::count(columns, wanted.text, &db::Column::name) > 0;
  const auto alike = std::ranges::find_if(columns, [&](const db::Column& c) { return same_name(c.name, wanted.text); });
  if (as_written) return connection.quote_name(wanted.text);
  return connection.quote_name(alike != columns.end() ? alike->name : wanted.stored(connection));
}

}  // namespace kx::pipeline

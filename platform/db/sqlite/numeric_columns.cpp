#include "platform/db/sqlite/numeric_columns.h"

#include <algorithm>
#include <cmath>

#include "platform/db/sqlite/rules.h"
#include "platform/text/text.h"

namespace kx::db::sqlite {
namespace {

// Finds out where an INSERT or UPDATE puts the values of its markers, as far as it stores them as they are.
class Writing {
 public:
  struct Target {
    size_t marker;
    std::u16string_view column;  // as the statement names it; "" when it names none
    size_t place;                // of the value in its row
  };

  explicit Writing(std::u16string_view statement) : tokens_(statement, {.bracketed_names = true}) {
    size_t at = 0;
    while (at < tokens_.size() && !is_any(at, {u"into", u"update"})) at++;  // "with" may stand in front
    const bool updates = tokens_.is(at, u"update");
    at++;
    if (updates && tokens_.is(at, u"or")) at += 2;  // "update or ignore"
    if (at >= tokens_.size()) return;
    const size_t start = tokens_[at].at;
    while (tokens_.is_sign(at + 1, u".") && at + 2 < tokens_.size()) at += 2;
    table_ = statement.substr(start, tokens_[at].at + tokens_[at].text.size() - start);
    for (at++; at < tokens_.size(); at++) read(at);
  }
  std::u16string_view table() const { return table_; }  // perhaps with its schema
  const std::vector<Target>& targets() const { return targets_; }

 private:
  bool is_any(size_t i, std::initializer_list<std::u16string_view> words) const {
    return std::ranges::any_of(words, [&](std::u16string_view word) { return tokens_.is(i, word); });
  }

  void read(size_t at) {
    const int depth = tokens_[at].depth;
    if (depth == 0 && is_any(at, {u"values"})) part_ = Part::values;
    if (depth == 0 && is_any(at, {u"set"})) part_ = Part::assignments;
    if (depth == 0 && is_any(at, ending)) part_ = Part::rest;
    if (depth == 0 && tokens_.is_sign(at, u"(")) place_ = 0;
    if (depth == 1 && tokens_.is_sign(at, u",")) place_++;
    const bool is_name = part_ == Part::columns && depth == 1 && !tokens_.is_sign(at, u",");
    if (is_name) columns_.push_back(tokens_[at].text);
    if (!tokens_.is_sign(at, u"?")) return;
    const size_t marker = markers_++;
    const bool ends = tokens_.is_sign(at + 1, u",);") || tokens_[at + 1].text.empty() || is_any(at + 1, ending);
    if (!ends) return;  // it is calculated with
    const bool is_assigned = part_ == Part::assignments && depth == 0 && tokens_.is_sign(at - 1, u"=");
    const bool is_in_row = part_ == Part::values && depth == 1 && tokens_.is_sign(at - 1, u"(,");
    if (is_assigned) targets_.push_back({marker, tokens_[at - 2].text, 0});
    if (is_in_row) targets_.push_back({marker, place_ < columns_.size() ? columns_[place_] : u"", place_});
  }

  static constexpr std::initializer_list<std::u16string_view> ending = {u"where", u"from",  u"returning", u"on",
                                                                        u"order", u"limit", u"select"};
  const TokenList tokens_;
  std::u16string_view table_;
  std::vector<std::u16string_view> columns_;
  std::vector<Target> targets_;
  enum class Part { columns, values, assignments, rest } part_ = Part::columns;
  size_t place_ = 0;    // in the row at hand
  size_t markers_ = 0;  // so many were read
};

// Whether we take the column for one of texts, but SQLite doesn't know its declared type as such.
bool is_numeric(const Column& column) {
  if (column.type_name.empty() || group_of(column.type) != Group::text) return false;
  const Type declared = type_of_declaration(column.type_name);
  return declared == Type::none || group_of(declared) != Group::text;
}

}  // namespace

std::u16string text_condition(std::u16string_view name, const Column& column) {
  const std::u16string own(name);
  return (is_numeric(column) ? u"cast(" + own + u" as text)" : own) + u" = ? collate binary";
}

bool may_change(const Value& value) {
  const auto* const text = std::get_if<std::u16string_view>(&value);
  if (!text || text->find_first_not_of(u"0123456789+-.eE \t\n\v\f\r") != text->npos) return false;
  if (!is_number(*text) || longlong_text(parse_longlong(*text)) == *text) return false;
  const double number = parse_double(*text);
  return number == std::trunc(number) || double_text(number) != *text;
}

NumericColumns::Names NumericColumns::find(Connection& connection, std::u16string_view statement) {
  const Writing writing(statement);
  std::vector<Column> columns;
  if (writing.targets().empty()) return {};
  // The statement may name the table alone, with its schema, or in delimiters, so the database says which one it is.
  if (!connection.describe(u"select * from " + std::u16string(writing.table()), columns).ok()) return {};
  connection.table_columns({columns[0].table, columns[0].owner}, columns);
  std::erase_if(columns, &Column::generated);  // they get no values
  Names names;
  for (const Writing::Target& target : writing.targets()) {
    const auto is_meant = [&](const Column& column) {
      return same_name(column.name, without_delimiters(target.column));
    };
    auto column = columns.begin() + ptrdiff_t(std::min(target.place, columns.size()));
    if (!target.column.empty()) column = std::ranges::find_if(columns, is_meant);
    if (column == columns.end() || !is_numeric(*column)) continue;
    names.resize(std::max(names.size(), target.marker + 1));
    names[target.marker] = column->name;
  }
  return names;
}

std::u16string NumericColumns::refusal(Connection& connection, std::u16string_view statement, size_t marker,
                                       const Value& value) {
  if (!may_change(value)) return {};
  auto known = known_.find(statement);
  if (known == known_.end()) {
    constexpr size_t most_statements = 100;
    if (known_.size() == most_statements) known_.clear();
    known = known_.emplace(statement, find(connection, statement)).first;
  }
  const Names& names = known->second;
  if (marker >= names.size() || names[marker].empty()) return {};
  return format_text(u"This database takes column \"%s\" for one of numbers, and would change the text \"%s\"",
                     names[marker], std::get<std::u16string_view>(value));
}

}  // namespace kx::db::sqlite

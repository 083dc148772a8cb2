#include "platform/db/sqlite/numeric_columns.h"

#include <algorithm>
#include <cmath>

#include "platform/db/sqlite/rules.h"
#include "platform/text/text.h"

namespace kx::db::sqlite {
namespace {

// Finds out into which columns an INSERT or UPDATE puts the values of its markers, as far as it stores them as they
// are. Places are those of tokens, and a range of them ends before `end`.
class Writing {
 public:
  using Names = std::vector<std::u16string_view>;  // of columns, as the statement has them

  explicit Writing(std::u16string_view statement) : tokens_(statement, {.bracketed_names = true}) {
    for (size_t i = 0; i < tokens_.size(); i++) numbers_.push_back(tokens_.is_sign(i, u"?") ? count_++ : count_);
    at_ = find(0, last(), {u"into", u"update"});  // "with" may stand in front
    is_update_ = tokens_.is(at_, u"update");
    at_++;
    if (is_update_ && tokens_.is(at_, u"or")) at_ += 2;  // "update or ignore"
    if (at_ >= last()) return;
    const size_t start = tokens_[at_].at;
    while (tokens_.is_sign(at_ + 1, u".") && at_ + 2 < last()) at_ += 2;
    table_ = statement.substr(start, tokens_[at_].at + tokens_[at_].text.size() - start);
    at_++;
  }
  std::u16string_view table() const { return table_; }  // perhaps with its schema; "" where nothing is stored

  // Whether the marker's value, or what is calculated with it, may be stored. In a condition it is only compared.
  bool stores(size_t marker) const {
    if (table_.empty()) return false;
    if (marker >= count_) return true;  // it is no "?"
    size_t i = size_t(std::ranges::upper_bound(numbers_, marker) - numbers_.begin()) - 1;
    for (int depth = tokens_[i].depth; i > 0; i--) {
      if (tokens_[i].depth > depth) continue;  // of parentheses that end in front of the marker
      depth = tokens_[i].depth;
      if (is_any(i, {u"where", u"having", u"on"})) return false;
      if (is_any(i, {u"select", u"values", u"set"})) return true;
    }
    return true;
  }

  // For each marker the column that gets its value as it is, or "". `all` are the table's columns, for a statement that
  // names none.
  Names markers(Names all) {
    targets_.assign(count_, {});
    const size_t end = find(at_, last(), {u"returning"});
    if (is_update_) {
      read_assignments(at_, end);
      return std::move(targets_);
    }
    if (tokens_.is(at_, u"as")) at_ += 2;
    if (tokens_.is_sign(at_, u"(")) {
      const size_t list_end = closing(at_);
      all.clear();
      for (const auto& [begin, behind] : split(at_ + 1, list_end)) all.push_back(tokens_[begin].text);
      at_ = list_end + 1;
    }
    size_t conflict = at_;
    while (conflict < end && !(tokens_.is(conflict, u"on") && tokens_.is(conflict + 1, u"conflict"))) conflict++;
    read_rows(at_, conflict, all);
    read_assignments(conflict, end);
    return std::move(targets_);
  }

 private:
  using Range = std::pair<size_t, size_t>;
  using Words = std::initializer_list<std::u16string_view>;
  size_t last() const { return tokens_.size() - 1; }  // the empty token at the end
  bool is_any(size_t i, Words words) const { return tokens_.is_any(i, words); }
  // The first of these words that isn't deeper in parentheses than the range itself; `end` if there is none. The "from"
  // of "is distinct from" only compares.
  size_t find(size_t begin, size_t end, Words words) const {
    size_t i = begin;
    while (i < end && (tokens_[i].depth != tokens_[begin].depth || !is_any(i, words) || tokens_.is(i - 1, u"distinct")))
      i++;
    return std::min(i, end);
  }
  size_t closing(size_t parenthesis) const { return find(parenthesis, last(), {u")"}); }
  std::vector<Range> split(size_t begin, size_t end) const {  // at its commas
    std::vector<Range> items;
    while (begin < end) {
      items.emplace_back(begin, find(begin, end, {u","}));
      begin = items.back().second + 1;
    }
    return items;
  }

  // "a = ?, (b, c) = (?, ?)", perhaps with other words in front and behind.
  void read_assignments(size_t begin, size_t end) {
    begin = find(begin, end, {u"set"}) + 1;
    if (begin >= end) return;
    for (const auto& [item, behind] : split(begin, find(begin, end, {u"from", u"where", u"order", u"limit"}))) {
      const size_t value = find(item, behind, {u"="}) + 1;
      if (value >= behind) continue;
      if (!tokens_.is_sign(item, u"(")) {
        read_value(value, behind, tokens_[item].text);
        continue;
      }
      Names names;
      for (const auto& [name, unused] : split(item + 1, closing(item))) names.push_back(tokens_[name].text);
      if (tokens_.is_sign(value, u"(")) read_rows(value + 1, closing(value), names);
    }
  }

  // The rows of VALUES and SELECT, or a single one without either word.
  void read_rows(size_t begin, size_t end, const Names& names) {
    if (tokens_.is(begin, u"with")) begin = find(begin, end, {u"select", u"values"});
    if (begin >= end) return;
    const size_t next = find(begin, end, {u"union", u"except", u"intersect"});
    if (tokens_.is(begin, u"values")) {
      for (const auto& [row, unused] : split(begin + 1, next)) read_row(row + 1, closing(row), names);
    } else if (tokens_.is(begin, u"select")) {
      begin += is_any(begin + 1, {u"distinct", u"all"}) ? 2 : 1;
      read_row(begin, find(begin, next, {u"from", u"where", u"group", u"window", u"order", u"limit"}), names);
    } else {
      read_row(begin, next, names);
    }
    if (next < end) read_rows(next + (tokens_.is(next + 1, u"all") ? 2 : 1), end, names);
  }
  void read_row(size_t begin, size_t end, const Names& names) {
    const std::vector<Range> items = split(begin, end);
    size_t place = 0;
    for (const auto& [item, behind] : items) {
      if (tokens_.is_sign(behind - 1, u"*"))
        place += names.size() - std::min(names.size(), items.size());  // all columns
      if (place < names.size()) read_value(item, find(item, behind, {u"as"}), names[place]);
      place++;
    }
  }
  void read_value(size_t begin, size_t end, std::u16string_view column) {
    if (begin >= end) return;
    const bool calls = is_any(begin, {u"coalesce", u"ifnull", u"nullif"});  // which pass a value on as it is
    if (calls && closing(begin + 1) == end - 1) {
      for (const auto& [item, behind] : split(begin + 2, end - 1)) read_value(item, behind, column);
    } else if (tokens_.is_sign(begin, u"(") && closing(begin) == end - 1) {
      read_rows(begin + 1, end - 1, {column});
    } else if (tokens_.is_sign(begin, u"?") && end == begin + 1) {
      targets_[numbers_[begin]] = column;
    }
  }

  const TokenList tokens_;
  std::vector<size_t> numbers_;  // by token: how many markers are in front of it
  size_t count_ = 0;             // of all markers
  std::u16string_view table_;
  bool is_update_ = false;
  size_t at_ = 0;  // after the table
  Names targets_;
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
  Writing writing(statement);
  std::vector<Column> columns;
  if (writing.table().empty()) return {};
  // The statement may name the table alone, with its schema, or in delimiters, so the database says which one it is.
  if (!connection.describe(u"select * from " + std::u16string(writing.table()), columns).ok()) return {};
  connection.table_columns({columns[0].table, columns[0].owner}, columns);
  std::erase_if(columns, &Column::generated);  // they get no values
  Writing::Names all;
  for (const Column& column : columns) all.push_back(column.name);
  Names names;
  for (const std::u16string_view target : writing.markers(all)) {
    const auto is_meant = [&](const Column& column) { return same_name(column.name, without_delimiters(target)); };
    const auto column = std::ranges::find_if(columns, is_meant);
    const bool may_change = column != columns.end() && is_numeric(*column);
    names.push_back(may_change ? column->name : u"");
  }
  return names;
}

std::u16string NumericColumns::refusal(Connection& connection, std::u16string_view statement, size_t marker,
                                       const Value& value) {
  const std::u16string reason = connection.refusal(value);
  const auto* const real = std::get_if<double>(&value);
  const bool has_digits = std::holds_alternative<Decimal>(value) || (real && std::isfinite(*real));
  // They may be too many for storing the number, but not for comparing it.
  if (has_digits && !reason.empty() && !Writing(statement).stores(marker)) return {};
  if (!reason.empty() || !may_change(value) || !may_store(statement)) return reason;
  auto known = known_.find(statement);
  if (known == known_.end()) {
    constexpr size_t most_statements = 100;
    if (known_.size() == most_statements) known_.clear();
    known = known_.emplace(statement, find(connection, statement)).first;
  }
  const Names& names = known->second;
  if (marker >= names.size() || names[marker].empty()) return {};
  return format_text(u"This database treats column \"%s\" as one of numbers, and would change the text \"%s\"",
                     names[marker], std::get<std::u16string_view>(value));
}

}  // namespace kx::db::sqlite

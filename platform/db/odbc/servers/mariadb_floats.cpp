#include "platform/db/odbc/servers/mariadb_floats.h"

#include <algorithm>
#include <cmath>

#include "platform/text/text.h"

namespace kx::db {
namespace {

// Finds out with what the markers of a statement are compared.
class Comparisons {
 public:
  Comparisons(std::u16string_view text, Syntax syntax) : text_(text), tokens_(text, syntax) {}

  // For each marker a query for the column that it is compared with; "" where that is no column.
  std::vector<std::u16string> queries() const {
    std::vector<std::u16string> found;
    for (size_t i = 0; i < tokens_.size(); i++) {
      if (!is(i, u"?")) continue;
      const std::u16string_view column = column_beside(i);
      const std::u16string_view tables = column.empty() ? u"" : tables_around(i);
      std::u16string& query = found.emplace_back();
      if (!tables.empty()) query.append(u"select ").append(column).append(u" from ").append(tables);
    }
    return found;
  }

 private:
  bool is(size_t i, std::u16string_view word) const { return tokens_.is(i, word); }
  bool is_sign(size_t i, std::u16string_view signs) const { return tokens_.is_sign(i, signs); }
  bool is_any(size_t i, std::initializer_list<std::u16string_view> words) const { return tokens_.is_any(i, words); }
  std::u16string_view between(size_t first, size_t last) const {  // both tokens with what is between them
    const size_t start = tokens_[first].at;
    return text_.substr(start, tokens_[last].at + tokens_[last].text.size() - start);
  }

  // The column in `price = ?`, `price between ? and ?`, `price in (0.5, ?)` or `? < price`, perhaps with its table. It
  // is "" if the column is calculated with, as in `price * 2 = ?`: that gives a double.
  std::u16string_view column_beside(size_t marker) const {
    size_t at = marker - 1;
    if (is(at, u"and") && is(at - 1, u"?") && is(at - 2, u"between")) at -= 2;
    if (is_sign(at, u",(")) {  // to the word in front of the list
      while (at < tokens_.size() && tokens_[at].depth >= tokens_[marker].depth) at--;
      at--;
    }
    if (is_sign(at, u"<>=") || is_any(at, {u"between", u"in"})) {
      at--;
      while (is_sign(at, u"<>=!")) at--;
      if (is(at, u"not")) at--;
      size_t first = at;
      while (is_sign(first - 1, u".")) first -= 2;
      return is_name(first) && !is_sign(first - 1, u"+-*/%") ? between(first, at) : u"";
    }
    at = marker + 1;
    if (!is_sign(at, u"<>=!")) return u"";
    while (is_sign(at, u"<>=!")) at++;
    size_t last = at;
    while (is_sign(last + 1, u".")) last += 2;
    return is_name(at) && !is_sign(last + 1, u"+-*/%(") ? between(at, last) : u"";
  }
  bool is_name(size_t i) const {
    if (i >= tokens_.size() || tokens_[i].text.empty()) return false;
    const char16_t first = tokens_[i].text[0];
    return first == u'`' || first == u'_' || first >= 0x80 || to_lower(first) != to_upper(first);
  }

  // The tables of the query to which the marker belongs, as they stand after `from` or `update`. It is "" for what an
  // UPDATE stores.
  std::u16string_view tables_around(size_t marker) const {
    int depth = tokens_[marker].depth;
    bool is_in_condition = false;
    for (size_t at = marker; at-- > 0;) {
      if (tokens_[at].depth > depth) continue;  // of another query
      depth = tokens_[at].depth;
      if (is_any(at, {u"where", u"having", u"on"})) is_in_condition = true;
      if (is(at, u"set") && !is_in_condition) return u"";
      if (!is_any(at, {u"from", u"update"})) continue;
      size_t last = at;
      while (last + 1 < tokens_.size() && !ends_tables(last + 1, depth)) last++;
      return last > at ? between(at + 1, last) : u"";
    }
    return u"";
  }
  bool ends_tables(size_t i, int depth) const {
    if (tokens_[i].text.empty() || tokens_[i].depth < depth) return true;
    return tokens_[i].depth == depth && is_any(i, {u"where", u"set", u"group", u"having", u"order", u"limit", u"union",
                                                   u"except", u"intersect", u"window", u"for", u"returning", u";"});
  }

  const std::u16string_view text_;
  const TokenList tokens_;
};

}  // namespace

std::optional<double> as_single(const Value& value) {
  double number = 0;
  if (const auto* real = std::get_if<double>(&value)) number = *real;
  else if (const auto* decimal = std::get_if<Decimal>(&value)) number = dec_to_double(*decimal);
  else if (const auto* text = std::get_if<std::u16string_view>(&value); text && is_number(*text))
    number = parse_double(*text);
  const auto single = double(float(number));
  if (single == number || !std::isfinite(single)) return {};
  return single;
}

const std::vector<bool>& ComparedFloats::find(std::u16string_view statement, Syntax syntax) {
  const auto known = known_.find(statement);
  if (known != known_.end()) return known->second;
  constexpr size_t most_statements = 200;
  if (known_.size() == most_statements) known_.clear();
  std::vector<bool> compared;
  for (const std::u16string& query : Comparisons(statement, syntax).queries())
    compared.push_back(!query.empty() && ask_(query));
  return known_.emplace(statement, std::move(compared)).first->second;
}

}  // namespace kx::db

#include "platform/db/sqlite/moments.h"

#include <algorithm>

#include "platform/text/characters.h"
#include "platform/text/text.h"

namespace kx::db::sqlite {
namespace {

// Writes a statement anew. An operand is what stands on one side of a comparison, such as `at`, `?` or `date(a.at)`. It
// is given if its value can be a moment that was given for a marker.
class Writer {
 public:
  std::u16string text;
  std::vector<Value> values;

  Writer(std::u16string_view statement, std::span<const Value> given, std::deque<std::u16string>& spellings)
      : statement_(statement), given_(given), spellings_(spellings), tokens_(statement, {.bracketed_names = true}),
        end_(tokens_.size() - 1), closing_(tokens_.size()), value_(tokens_.size()) {}

  // False: no moment is compared with anything, or the markers have names or numbers.
  bool write() {
    if (read() == given_.size()) write(0, end_);
    return has_changed_;
  }

 private:
  struct Range {  // of tokens
    size_t begin;
    size_t end;  // after the last one
  };
  using Ranges = std::vector<Range>;

  bool is(size_t i, std::u16string_view word) const { return tokens_.is(i, word); }
  bool is_sign(size_t i, std::u16string_view signs) const { return tokens_.is_sign(i, signs); }
  bool is_any(size_t i, std::initializer_list<std::u16string_view> words) const { return tokens_.is_any(i, words); }

  // ---- Reading

  // Finds out what belongs together. Answers how many markers there are; none if they have numbers.
  size_t read() {
    size_t markers = 0;
    std::vector<size_t> open;
    for (size_t i = 0; i < end_; i++) {
      if (is_sign(i - 1, u"?") && touches_next(i - 1) && is_digit(tokens_[i].text[0])) return 0;
      if (is_sign(i, u"?")) value_[i] = markers++;
      if (is_sign(i, u"(") || is(i, u"case")) open.push_back(i);
      if (open.empty()) continue;
      const bool ends_case = is(i, u"end") && is(open.back(), u"case") && !wants_operand(i - 1);  // else it is a column
      if (!ends_case && !is_sign(i, u")")) continue;
      closing_[open.back()] = i;
      open.pop_back();
    }
    return markers;
  }
  // Whether an operand must follow, so that any word there is a name: SQLite takes most of its own words for columns,
  // also "match" and "like", which therefore aren't among these.
  bool wants_operand(size_t i) const {
    return is_sign(i, u".=<>!+-*/%|&~") ||
           is_any(i, {u"case", u"when", u"then", u"else", u"and", u"or", u"not", u"between", u"in", u"is", u"from"});
  }
  bool touches_next(size_t sign) const { return tokens_[sign + 1].at == tokens_[sign].at + 1; }
  size_t behind(size_t i) const { return std::max(closing_[i], i) + 1; }

  // The operand that begins here, with all that is calculated with it.
  Range operand(size_t begin) const {
    size_t i = begin;
    while (is_sign(i, u"+-~")) i++;
    if (i >= end_) return {begin, end_};
    const bool is_group = closing_[i];
    if (!is_group) i++;
    while (is_sign(i, u".")) i += 2;
    if (is_group || is_sign(i, u"(")) i = behind(i);
    while (is_sign(i - 1, u")") && is_any(i, {u"filter", u"over"})) i = behind(i + 1);
    while (is(i, u"collate")) i += 2;
    if (i >= end_) return {begin, end_};
    const bool shifts = is_sign(i, u"<>") && touches_next(i) && tokens_[i].text == tokens_[i + 1].text;
    if (!shifts && !is_sign(i, u"+-*/%|&")) return {begin, i};
    while (touches_next(i) && is_sign(i + 1, u"<>|")) i++;  // << >> || -> ->>
    return {begin, operand(i + 1).end};
  }

  // A list of operands, such as that of a SELECT. There are none where something else stands.
  Ranges items(size_t begin, size_t end) const {
    Ranges found;
    const bool selects = is(begin, u"select");
    if (selects) begin += is_any(begin + 1, {u"distinct", u"all"}) ? 2 : 1;
    while (begin < end) {
      found.push_back(operand(begin));
      begin = found.back().end;
      if (selects && is_any(begin, {u"as", u"from"})) break;
      if (begin < end && !is_sign(begin, u",")) return {};
      begin++;
    }
    return found;
  }
  // Those of a row, such as (at, id). Any other operand is its only column.
  Ranges columns(Range operand) const {
    const bool is_group = is_sign(operand.begin, u"(") && closing_[operand.begin] == operand.end - 1;
    if (!is_group || is_any(operand.begin + 1, {u"select", u"values", u"with"})) return {operand};
    const Ranges found = items(operand.begin + 1, operand.end - 1);
    if (found.empty()) return {operand};
    return found.size() == 1 ? columns(found[0]) : found;
  }

  bool is_moment(Range operand) const {
    if (operand.end != operand.begin + 1 || !is_sign(operand.begin, u"?")) return false;
    return std::holds_alternative<DateTime>(given_[value_[operand.begin]]);
  }
  bool is_given(Range operand) const {
    if (is_moment(operand)) return true;
    size_t open = operand.begin;
    if (is_any(open, {u"coalesce", u"ifnull", u"iif", u"min", u"max", u"date", u"datetime", u"time"})) open++;
    if (!closing_[open] || closing_[open] != operand.end - 1) return false;
    if (is(operand.begin, u"iif"))  // its values stand behind a condition
      for (open++; open < operand.end && !is_sign(open, u",");) open = behind(open);
    if (!is(open, u"case")) return is_any_given(items(open + 1, operand.end - 1));
    for (size_t i = open + 1; i < operand.end; i = behind(i)) {
      if (is_any(i, {u"then", u"else"}) && is_given(this->operand(i + 1))) return true;
    }
    return false;
  }
  bool is_any_given(const Ranges& operands) const {
    return std::ranges::any_of(operands, [&](Range operand) { return is_given(operand); });
  }

  // ---- Writing

  void put(size_t i) {  // with the blanks and comments in front of it
    const size_t begin = i ? tokens_[i - 1].at + tokens_[i - 1].text.size() : 0;
    text += statement_.substr(begin, tokens_[i].at + tokens_[i].text.size() - begin);
    if (is_sign(i, u"?")) values.push_back(given_[value_[i]]);
  }
  void put(Range range) {
    for (size_t i = range.begin; i < range.end; i++) {
      put(i);
      if (!closing_[i]) continue;
      if (is(i, u"case")) write_case(i + 1, closing_[i]);
      else write(i + 1, closing_[i]);
      i = closing_[i];
      put(i);
    }
  }
  // Without the zeros at their end, texts are equal where the moments are, and have the same order.
  void put_plain(Range operand) {
    text += u" rtrim(replace(";
    put(operand);
    text += u", 'T', ' '), ' 0:.')";
  }
  // A text in front of all spellings of the moment, but after an empty one, which is no midnight.
  void put_lowest(Range operand) {
    text += u" max(' ',";
    put_plain(operand);
    text += u')';
  }
  // A text after all spellings of the moment, and in front of those of the next day.
  void put_highest(Range operand) {
    text += u" replace(";
    put(operand);
    text += u", ' ', 'T') || '~'";
  }
  // All usual spellings of a moment. There are always as many, so that the statement stays the same.
  void put_spellings(Range marker) {
    const auto& moment = std::get<DateTime>(given_[value_[marker.begin]]);
    char16_t buffer[32];
    std::u16string full(buffer, write_datetime(moment.has_date() ? datetime_normal(moment) : moment, buffer));
    if (!moment.microseconds) full += u".000000";
    const size_t zeros = full.size() - (full.find_last_not_of(u" 0:.") + 1);  // at the end, with what parts them
    const size_t places = std::min<size_t>(zeros, 5);                         // of the fraction, but for the first one
    std::u16string_view joint = u"?";
    for (const size_t left_out : {size_t(0), size_t(3), places, size_t(7), size_t(10), size_t(16)}) {
      for (const char16_t between : {u' ', u'T'}) {
        if (moment.has_date()) full[10] = between;
        const size_t length = full.size() - (left_out <= zeros ? left_out : 0);
        values.push_back(std::u16string_view(spellings_.emplace_back(full, 0, length)));
        text += std::exchange(joint, u", ?");
      }
    }
  }
  // One side of a comparison, whose other side has these columns.
  void put_side(const Ranges& columns, const Ranges& others) {
    const bool is_row = columns.size() > 1;
    if (is_row) text += u" (";
    for (size_t i = 0; i < columns.size(); i++) {
      if (i) text += u',';
      if (is_any_given({columns[i], others[i]})) put_plain(columns[i]);
      else put(columns[i]);
    }
    if (is_row) text += u')';
  }

  void write(size_t begin, size_t end) {
    bool assigns = false;
    for (size_t i = begin; i < end;) {
      const bool stands_between = is_sign(i, u",;=<>!*/%|&.") ||
                                  is_any(i, {u"select", u"distinct", u"all", u"from", u"where", u"on", u"by", u"having",
                                             u"when", u"then", u"else", u"and", u"or", u"not", u"set", u"returning"});
      if (!stands_between) {
        i = write_comparison(i);
        continue;
      }
      put(i);
      if (is(i, u"set")) assigns = true;
      if (is_any(i, {u"from", u"where", u"returning"}) && !is(i - 1, u"distinct")) assigns = false;
      const bool names_target = assigns && is_any(i, {u"set", u","});
      i++;
      while (names_target && i < end && !is_sign(i - 1, u"=")) put(i++);
    }
  }

  // "case at when ? then ..." compares the first operand with the others.
  void write_case(size_t begin, size_t end) {
    Ranges compared;
    if (!is(begin, u"when")) compared.push_back(operand(begin));
    for (size_t i = begin; i < end && !compared.empty(); i = behind(i)) {
      if (is(i, u"when")) compared.push_back(operand(i + 1));
    }
    if (!is_any_given(compared)) compared.clear();
    for (const Range operand : compared) {
      write(begin, operand.begin);
      put_plain(operand);
      begin = operand.end;
      has_changed_ = true;
    }
    write(begin, end);
  }

  // Writes an operand and, if a moment is compared with it, the whole comparison. Answers where that ends.
  size_t write_comparison(size_t begin) {
    const Range left = operand(begin);
    const bool is_not = is(left.end, u"not");
    const size_t sign = left.end + is_not;
    size_t next = sign + 1;
    if (is(sign, u"between")) {
      const Range low = operand(next);
      const Range high = operand(low.end + 1);
      if (is(low.end, u"and") && is_any_given({left, low, high})) {
        text += is_not ? u" not (" : u" (";
        compare(left, u">=", low);
        text += u" and ";
        compare(left, u"<=", high);
        text += u')';
        return high.end;
      }
    } else if (is(sign, u"in")) {
      if (next < end_ && closing_[next] && write_list(left, is_not, next)) return behind(next);
    } else if (!is_not) {
      if (!is(sign, u"is")) next = sign;
      while (is_any(next, {u"<", u">", u"=", u"!"}) || (next > sign && is_any(next, {u"not", u"distinct", u"from"})))
        next++;
      const Range right = operand(next);
      if (next > sign && is_any_given({left, right})) {
        std::u16string signs;
        for (size_t i = sign; i < next; i++) signs.append(tokens_[i].text).append(is(sign, u"is") ? u" " : u"");
        compare(left, std::move(signs), right);
        return right.end;
      }
    }
    put(left);
    return left.end;
  }

  // Writes "at in (...)", whose list begins at `open`. False: no moment is compared there.
  bool write_list(Range left, bool is_not, size_t open) {
    const bool has_rows = is(open + 1, u"values");
    const Ranges list = items(open + 1 + has_rows, closing_[open]);
    const std::u16string_view in = is_not ? u" not in (" : u" in (";
    if (has_rows || is_any(open + 1, {u"select", u"with"})) return write_query(left, in, open, list);
    const bool is_plain =  // else the moments get all their spellings, by which an index finds them
        is_given(left) || std::ranges::any_of(list, [&](Range item) { return is_given(item) && !is_moment(item); });
    if (!is_plain && !is_any_given(list)) return false;
    has_changed_ = true;
    if (is_plain) put_plain(left);
    else put(left);
    text += in;
    for (size_t i = 0; i < list.size(); i++) {
      if (i) text += u',';
      if (is_plain) put_plain(list[i]);
      else if (is_moment(list[i])) put_spellings(list[i]);
      else put(list[i]);
    }
    text += u')';
    return true;
  }

  // The same for a query, or the rows of VALUES, whose items are these.
  bool write_query(Range left, std::u16string_view in, size_t open, const Ranges& list) {
    const Ranges compared = columns(left);
    const auto row = std::ranges::find_if(list, [&](Range item) { return is_given(item); });
    Ranges others = is(open + 1, u"values") && row != list.end() ? columns(*row) : list;
    if (others.size() != compared.size()) others = compared;
    if (!is_any_given(compared) && !is_any_given(others)) return false;
    has_changed_ = true;
    std::u16string names;
    std::u16string plain;
    for (size_t i = 0; i < compared.size(); i++) {
      const std::u16string name = format_text(u"c%d", int32_t(i));
      const bool is_moment = is_any_given({compared[i], others[i]});
      names += (i ? u", " : u"") + name;
      plain += (i ? u", " : u"") + (is_moment ? u"rtrim(replace(" + name + u", 'T', ' '), ' 0:.')" : name);
    }
    put_side(compared, others);
    text.append(in).append(u"with kx_rows (" + names + u") as (");
    write(open + 1, closing_[open]);
    put(closing_[open]);
    text += u" select " + plain + u" from kx_rows)";
    return true;
  }

  void compare(Range left, std::u16string sign, Range right) {
    has_changed_ = true;
    const bool differs = sign == u"<>" || sign == u"!=";
    if (!is_given(right)) {  // the column comes first
      std::swap(left, right);
      if (!differs && sign[0] == u'<') sign[0] = u'>';
      else if (sign[0] == u'>') sign[0] = u'<';
      text += u' ';  // no name may run into the word in front
    }
    const Ranges columns = this->columns(left);
    const Ranges others = this->columns(right);
    const bool equals = sign[0] == u'=';
    const bool less = sign[0] == u'<' && !differs;
    const bool greater = sign[0] == u'>';
    if (columns.size() == 1 && is_moment(others[0]) && (equals || differs)) {
      put(left);
      text += equals ? u" in (" : u" not in (";
      put_spellings(others[0]);
      text += u')';
      return;
    }
    if (columns.size() != others.size()) {  // for SQLite to judge
      put(left);
      text += sign;
      return put(right);
    }

    // An index finds the texts that come into question, and most of them need no further look.
    const bool may_have_index = !closing_[columns[0].begin] && !is_sign(columns[0].begin, u"?") && is_given(others[0]);
    const auto put_limit = [&](std::u16string_view limit, void (Writer::*put_value)(Range), std::u16string_view joint) {
      put(columns[0]);
      text += limit;
      (this->*put_value)(others[0]);
      text += joint;
    };
    const bool has_limits = may_have_index && (equals || less || greater);
    text += u" (";
    if (has_limits && !less) put_limit(u" >=", &Writer::put_lowest, u" and ");
    if (has_limits && !greater) put_limit(u" <", &Writer::put_highest, u" and ");
    text += u'(';
    if (has_limits && less) put_limit(u" <", &Writer::put_lowest, u" or ");
    if (has_limits && greater) put_limit(u" >", &Writer::put_highest, u" or ");
    put_side(columns, others);
    text += u' ' + sign;
    put_side(others, columns);
    text += u"))";
  }

  const std::u16string_view statement_;
  const std::span<const Value> given_;
  std::deque<std::u16string>& spellings_;
  const TokenList tokens_;
  const size_t end_;             // after the last token
  std::vector<size_t> closing_;  // where each parenthesis and CASE ends; 0 for other tokens
  std::vector<size_t> value_;    // of each marker, its place among the values
  bool has_changed_ = false;
};

}  // namespace

WithMoments::WithMoments(std::u16string_view statement, std::span<const Value> given) : text(statement), values(given) {
  const auto is_moment = [](const Value& value) { return std::holds_alternative<DateTime>(value); };
  if (std::ranges::none_of(given, is_moment)) return;
  Writer writer(statement, given, spellings_);
  if (!writer.write()) return;
  text_ = std::move(writer.text);
  values_ = std::move(writer.values);
  text = text_;
  values = values_;
}

}  // namespace kx::db::sqlite

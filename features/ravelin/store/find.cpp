// Searches for the next row for which a condition holds.
#include <algorithm>

#include "features/ravelin/store/calculator.h"
#include "platform/text/weight.h"

namespace kx::ravelin {
namespace {

// A comparison of a column with a value, such as year = 2024. Only the row's item in this column has to be looked at.
struct SearchTerm {
  bool holds(const Column& items, RowSlot slot) const {
    if (!items.filled(slot) || is_null(value)) return false;
    const auto* const whole = std::get_if<int64_t>(&value);
    if (whole && items.type() == type_long) {
      const int64_t item = items.whole(slot);
      if (op == Op::equal) return item == *whole;
      return comparison_holds(op, (item > *whole) - (item < *whole));
    }
    return relation_holds(op, items.get(slot), value);
  }

  int column;  // from 0
  Op op;
  Value value;
  bool is_alternative = false;  // to the term before it, like c = 3 in: a = 1 and (b = 2 or c = 3)
};

// Whether at least one term of each group of alternatives holds. A term without alternatives is a group of one.
bool all_hold(std::span<const SearchTerm> terms, const Rows& rows, RowSlot slot) {
  bool holds = true;  // one of the latest alternatives holds
  for (const SearchTerm& term : terms) {
    if (term.is_alternative && holds) continue;
    if (!term.is_alternative && !holds) return false;
    holds = term.holds(rows.column(term.column), slot);
  }
  return holds;
}

// ---- Plain conditions. Most conditions only have comparisons of columns with values, joined by `and`. Parentheses may
// have several of them, joined by `or`.

struct Terms {
  std::array<SearchTerm, LastSearch::most_terms> all;
  size_t count = 0;
};

// Reads the terms straight from the condition's text. Values that are texts refer to this text afterwards. Everything
// else in a condition is left to the parser.
class TermReader {
 public:
  TermReader(const Store& store, Text text) : store_(store), at_(text.data()), end_(text.data() + text.size()) {}

  // False when the condition has anything but such terms. `heads` keeps what stood before each value last time.
  bool read(Terms& terms, std::span<TermHead> heads) {
    // `is_open`: the reader is within parentheses, where further terms are alternatives.
    for (bool is_open = false; at_ < end_; ++terms.count) {
      const char16_t* const begin = at_;
      if (!is_open) {
        part_ = begin;
        terms_before_ = terms.count;
      }
      if (terms.count == terms.all.size()) return false;

      TermHead& head = heads[terms.count];
      const bool is_known = !head.text.empty() && head.is_alternative == is_open;
      if (is_known && common_prefix(rest(), head.text) == head.text.size()) {
        at_ += head.text.size();
      } else {
        skip_blanks();
        if (terms.count && at_ == end_) return true;  // only blanks were left
        head.text.clear();
        head.is_alternative = is_open;
        const std::u16string_view joint = is_open ? u"or" : u"and";
        if (terms.count && !take_joint(joint)) return false;
        if (!read_head(head)) return false;
        head.text.assign(begin, at_);
      }

      SearchTerm& term = terms.all[terms.count];
      term.column = head.column;
      term.op = head.op;
      term.is_alternative = head.is_alternative;
      if (!read_value(term.value, head.type)) {
        head.text.clear();  // a head such as `a <` may only be the beginning of `a <=`
        return false;
      }
      is_open = (is_open || head.opens) && !take_closing();
      if (is_open && at_ == end_) return false;  // the parser tells that a parenthesis is missing
    }
    return terms.count > 0;
  }

  // To be called when read() has answered false. Answers the rest of the condition, after the terms that could be read
  // and an `and`. The answer is empty if no terms could be read.
  Text others(Terms& terms) {
    at_ = part_;
    terms.count = terms_before_;
    skip_blanks();
    if (!terms.count || !take_joint(u"and")) return {};
    return rest();
  }

 private:
  Text rest() const { return {at_, size_t(end_ - at_)}; }
  char16_t peek() const { return at_ < end_ ? *at_ : u'\0'; }
  void skip_blanks() {
    while (at_ < end_ && *at_ <= u' ') ++at_;
  }
  bool take(char16_t c) {
    const bool there = peek() == c;
    if (there) ++at_;
    return there;
  }
  Text take_word() {
    const char16_t* const begin = at_;
    take(u'#');  // column 3 can be called #3
    while (is_name_character(peek())) ++at_;
    return {begin, size_t(at_ - begin)};
  }
  bool take_joint(Text word) {
    const bool there = same_name(take_word(), word);
    skip_blanks();
    return there;
  }
  bool take_closing() {
    skip_blanks();
    return take(u')');
  }

  // What stands before a value: "year =", or "day = date(".
  bool read_head(TermHead& head) {
    head.opens = !head.is_alternative && take(u'(');
    skip_blanks();
    const int number = store_.column_number(take_word());
    if (!store_.has_column(number)) return false;
    const Field& field = store_.definition().field(number - 1);
    skip_blanks();
    if (field.is_word || !read_operator(head.op)) return false;  // a name that is also a word means something else
    skip_blanks();
    head.column = number - 1;
    head.type = field.type;
    if (field.type == type_date) return same_name(take_word(), u"date") && take(u'(');
    return field.type == type_string || is_numeric(field.type);
  }

  bool read_operator(Op& op) {
    // The longer ones come first, since `<` also begins `<=`.
    constexpr std::pair<Text, Op> operators[] = {{u"=", Op::equal},     {u"<>", Op::unequal}, {u"<=", Op::at_most},
                                                 {u">=", Op::at_least}, {u"<", Op::less},     {u">", Op::greater}};
    for (const auto& [sign, meaning] : operators) {
      if (!rest().starts_with(sign)) continue;
      at_ += sign.size();
      op = meaning;
      return true;
    }
    return false;
  }

  bool read_value(Value& value, uint16_t type) {
    if (type == type_string) return read_text(value);
    return type == type_date ? read_date(value) : read_number(value, type);
  }

  // The rest of date('2024-02-29').
  bool read_date(Value& value) {
    if (!read_text(value) || !take(u')')) return false;
    const Text text = std::get<Text>(value);
    if (text.size() != 10 || text[4] != u'-' || text[7] != u'-') return false;
    const auto number = [&](size_t begin, size_t end) {
      int result = 0;
      for (size_t at = begin; at < end; ++at) {
        if (!is_digit(text[at])) return -1;
        result = result * 10 + (text[at] - u'0');
      }
      return result;
    };
    DateTime date;
    const bool there = datetime_set(date, number(0, 4), number(5, 7), number(8, 10));
    value = date;
    return there && date.day;  // 0000-00-00 would pass for "no date"
  }

  bool read_text(Value& value) {
    const char16_t quote = peek();
    const char16_t* const begin = at_ + 1;
    if (quote != u'\'' && quote != u'"') return false;
    for (at_ = begin; at_ < end_ && *at_ != quote; ++at_) {
      if (*at_ == u'~') return false;  // `~` gives the next character another meaning
    }
    value = Text(begin, size_t(at_ - begin));
    return take(quote);
  }

  bool read_number(Value& value, uint16_t type) {
    const bool negative = take(u'-');
    uint64_t number = 0;
    const auto digits = [&] {
      const char16_t* const begin = at_;
      const char16_t* at = begin;
      for (; at < end_ && is_digit(*at); ++at) number = number * 10 + (*at - u'0');
      at_ = at;
      return at - begin;
    };
    const ptrdiff_t whole = digits();
    const bool point = take(u'.');
    const ptrdiff_t places = point ? digits() : 0;
    if (!whole || point != (places > 0)) return false;                   // refuses `.5` and `5.`
    if (whole + places > 18 || is_name_character(peek())) return false;  // too long for 64 bits, or an exponent follows
    if (type == type_decimal || point) {
      if (is_whole(type)) return false;  // `count < 2.5` is no comparison of whole numbers
      value = Decimal::make(negative, int(places), number);
    } else {
      value = negative ? -int64_t(number) : int64_t(number);
    }
    bool too_large = false;
    if (!is_whole(type) && type != type_decimal) value = convert_number(value, type, too_large);
    return !is_null(value);
  }

  const Store& store_;
  const char16_t* at_;
  const char16_t* const end_;
  const char16_t* part_ = at_;  // where the current part begins: a term, or several in parentheses
  size_t terms_before_ = 0;     // how many terms stand in front of this part
};

// ---- Searching

// The columns that must have certain values, and the key made of these values. An index finds rows by this key.
struct WantedKey {
  explicit WantedKey(std::span<const SearchTerm> terms) {
    for (size_t i = 0; i < terms.size(); ++i) {
      const SearchTerm& term = terms[i];
      const bool alternative_follows = i + 1 < terms.size() && terms[i + 1].is_alternative;
      if (term.is_alternative || alternative_follows) continue;
      if (term.op != Op::equal || !columns.has_room_for(term.column)) continue;
      const SearchKey one = key_of(term.value);
      if (one <= any_key) continue;  // null, or a value that no index can tell from others
      key = columns.empty() ? one : joined_key(key, one);
      columns.add(term.column);
    }
  }
  KeyColumns columns;
  SearchKey key = any_key;
};

// Goes from the row `from` up or down to the row `to`, and answers the first row for which all terms hold; 0 if there
// is none. With `others_hold`, that function must also answer true for the row.
int32_t search(Rows& rows, std::span<const SearchTerm> terms, int32_t from, int32_t to,
               const std::function<bool(Place)>* others_hold = nullptr) {
  const int step = to < from ? -1 : 1;
  const WantedKey wanted(terms);
  const KeyIndex* index = wanted.columns.empty() ? nullptr : rows.keys(wanted.columns);
  const bool has_index = index;  // at the beginning
  const auto within = [&](int32_t row) { return step > 0 ? row <= to : row >= to; };
  int32_t found = 0;
  int32_t neighbours = 0;  // how many more rows are looked at before the index is asked again
  int32_t looked_at = 0;   // how many rows
  for (int32_t row = from; !found && within(row); row += step) {
    // Rows with the same key are often neighbours, and then it is quicker to look at them.
    if (index && neighbours) {
      --neighbours;
    } else if (index) {
      row = index->next(wanted.key, row, step);
      neighbours = 8;
    }
    if (!row || !within(row)) break;
    ++looked_at;
    const RowSlot slot = rows.slot(Buffer::primary, row);
    if (all_hold(terms, rows, slot) && (!others_hold || (*others_hold)(Place{slot, row}))) found = row;
    if (index && others_hold) index = rows.keys(wanted.columns);  // a script may have changed the index
  }
  constexpr int few = 8;  // for so few rows, no index would be quicker
  if (looked_at > few && !has_index && !wanted.columns.empty()) rows.note_search(wanted.columns, looked_at);
  return found;
}

// Whether all of the condition stands in one pair of parentheses.
bool is_enclosed(Text text) {
  int depth = 0;
  char16_t open_quote = 0;
  for (size_t at = 0; at < text.size(); ++at) {
    const char16_t c = text[at];
    if (open_quote) {
      if (c == u'~') ++at;
      else if (c == open_quote) open_quote = 0;
    } else if (c == u'(') {
      ++depth;
    } else if (!depth) {
      return false;
    } else if (c == u')') {
      --depth;
      if (!depth) return at + 1 == text.size();
    } else if (c == u'\'' || c == u'"') {
      open_quote = c;
    }
  }
  return false;
}

// A compiled condition, divided into parts that must all hold. `terms` are the plain parts, for which search() is
// quick; `others` are the rest.
struct Parts {
  std::vector<SearchTerm> terms;
  std::vector<const Expression*> others;

  void add(const Expression& e) {
    if (e.op == Op::both) {
      for (const Expression& side : e.operands) add(side);
    } else if (is_comparison(e.op) && e.operands[0].op == Op::column && e.operands[1].op == Op::constant) {
      terms.push_back({e.operands[0].index, e.op, e.operands[1].constant});
    } else {
      others.push_back(&e);
    }
  }
};

// Script functions may count on being called row after row, also where plain terms don't hold. So a condition with one
// isn't taken apart.
bool needs_each_row(const Expression& condition) { return condition.uses & Expression::uses_order; }

// The compiled form of what stands after the plain terms; null if it has to be compiled together with them.
std::shared_ptr<const Expression> other_condition(const Scope& scope, Text text, LastSearch& last) try {
  if (text.empty()) return nullptr;
  if (last.others_text == text) return last.others;
  last.others_text = text;
  last.others = nullptr;
  auto condition = std::make_shared<const Expression>(compile_condition(scope, text));
  // In `A and B or C`, the rest `B or C` is no part by itself.
  const bool is_part = condition->op != Op::either || is_enclosed(text);
  if (is_part && !needs_each_row(*condition)) last.others = std::move(condition);
  return last.others;
} catch (const Mistake&) {
  return nullptr;  // compiling the whole condition will tell where the mistake is
}

}  // namespace

std::optional<int32_t> Store::find_plainly(Text text, int32_t from, int32_t to) {
  Terms terms;
  if (!TermReader(*this, text).read(terms, last_search_.heads)) return {};
  if (!rows_->has(Buffer::primary, from)) return 0;
  return search(*rows_, std::span(terms.all).first(terms.count), from, std::clamp(to, 1, row_count()));
}

int32_t Store::find(Text text, int32_t from, int32_t to) {
  Terms terms;
  TermReader reader(*this, text);
  if (reader.read(terms, last_search_.heads)) return find_plainly(text, from, to).value_or(0);

  Calculator calculator(*this);
  std::shared_ptr<const Expression> condition =
      other_condition({session, *definition_}, reader.others(terms), last_search_);
  if (!condition) {
    terms.count = 0;
    try {
      condition = std::make_shared<const Expression>(compile_condition({session, calculator.definition()}, text));
    } catch (const Mistake& mistake) {
      fail(u"%s", problem_in(text, mistake).text());
      return -1;
    }
  }
  if (!row_id(from)) return 0;

  Parts parts{{terms.all.begin(), terms.all.begin() + terms.count}, {}};
  if (needs_each_row(*condition)) parts.others.push_back(condition.get());
  else parts.add(*condition);
  // Once a script has ended the store or the run, this answers true for any row, which ends the search.
  const std::function<bool(Place)> others_hold = [&](Place place) {
    const auto holds = [&](const Expression* e) { return is_true(calculator(*e, place)); };
    return std::ranges::all_of(parts.others, holds) || stopped();
  };
  const int32_t row = search(calculator.rows(), parts.terms, from, std::clamp(to, 1, row_count()), &others_hold);
  return stopped() ? -1 : row;
}

}  // namespace kx::ravelin

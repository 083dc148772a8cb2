// Searching for the next row on which a condition holds.
#include <algorithm>

#include "features/ravelin/store/calculator.h"

namespace kx::ravelin {
namespace {

// ---- Conditions that only compare columns with values, joined by `and`, as most have

struct Terms {
  std::array<Term, 8> all;
  size_t count = 0;
};

// Reads them straight from the text, where their texts stay. Whatever else there may be is left to the parser.
class TermReader {
 public:
  TermReader(const Store& store, Text text) : store_(store), at_(text.data()), end_(text.data() + text.size()) {}

  bool read(Terms& terms) {
    do {
      if (terms.count == terms.all.size() || !read_term(terms.all[terms.count++])) return false;
    } while (take_and());
    return at_ == end_;
  }

 private:
  char16_t peek() const { return at_ < end_ ? *at_ : u'\0'; }
  void skip_blanks() {
    while (at_ < end_ && *at_ <= u' ') ++at_;
  }
  bool take(char16_t c) {
    const bool there = peek() == c;
    at_ += there;
    return there;
  }

  bool read_term(Term& term) {
    skip_blanks();
    const char16_t* const name = at_;
    at_ += peek() == u'#';
    while (is_name_character(peek())) ++at_;
    term.column = store_.column_number(Text(name, size_t(at_ - name))) - 1;
    if (!store_.has_column(term.column + 1)) return false;
    const Field& field = store_.definition().field(term.column);
    skip_blanks();
    if (field.is_word || !read_operator(term.op)) return false;
    skip_blanks();
    return field.type == type_string ? read_text(term.value)
                                     : is_numeric(field.type) && read_number(term.value, field.type);
  }

  bool read_operator(Op& op) {
    if (take(u'=')) op = Op::equal;
    else if (take(u'<')) op = take(u'>') ? Op::unequal : take(u'=') ? Op::at_most : Op::less;
    else if (take(u'>')) op = take(u'=') ? Op::at_least : Op::greater;
    else return false;
    return true;
  }

  bool read_text(Value& value) {
    const char16_t quote = peek(), *const begin = at_ + 1;
    if (quote != u'\'' && quote != u'"') return false;
    for (at_ = begin; at_ < end_ && *at_ != quote; ++at_)
      if (*at_ == u'~') return false;
    value = Text(begin, size_t(at_ - begin));
    return take(quote);
  }

  bool read_number(Value& value, uint16_t type) {
    const bool negative = take(u'-');
    const char16_t *const begin = at_, *point = nullptr;
    uint64_t number = 0;
    for (; is_digit(peek()) || (peek() == u'.' && !point); ++at_) {
      if (*at_ == u'.') point = at_;
      else number = number * 10 + (*at_ - u'0');
    }
    const auto digits = size_t(at_ - begin) - (point != nullptr);
    if (!digits || digits > 18 || is_name_character(peek())) return false;
    if (type == type_decimal || point) {
      const auto places = point ? size_t(at_ - point) - 1 : 0;
      if (is_whole(type) || (point && (!places || places == digits))) return false;
      value = Decimal::make(negative, int(places), number);
    } else {
      value = negative ? -int64_t(number) : int64_t(number);
    }
    if (!is_whole(type) && type != type_decimal) value = convert_number(value, type);
    return !is_null(value);
  }

  bool take_and() {
    skip_blanks();
    const auto is = [](char16_t c, char16_t letter) { return (c | 0x20) == letter; };
    if (end_ - at_ < 4 || !is(at_[0], u'a') || !is(at_[1], u'n') || !is(at_[2], u'd')) return false;
    at_ += 3;
    return !is_name_character(*at_);
  }

  const Store& store_;
  const char16_t *at_, *const end_;
};

// ---- Searching

// The columns that must have certain values, and the joined key of these.
struct Wanted {
  explicit Wanted(std::span<const Term> terms) {
    for (const Term& term : terms) {
      const SearchKey one = term.op == Op::equal && columns.has_room_for(term.column) ? key_of(term.value) : any_key;
      if (one <= any_key) continue;
      key = columns.empty() ? one : joined_key(key, one);
      columns.add(term.column);
    }
  }
  KeyColumns columns;
  SearchKey key = any_key;
};

// The first row where the terms hold and `others_hold`, if that is given; 0: there is none.
int32_t search(Rows& rows, std::span<const Term> terms, int32_t from, int32_t to,
               const std::function<bool(Place)>& others_hold = {}) {
  const int step = to < from ? -1 : 1;
  const Wanted wanted(terms);
  const KeyIndex* index = wanted.columns.empty() ? nullptr : rows.keys(wanted.columns);
  const bool has_index = index;
  const auto within = [&](int32_t row) { return (to - row) * step >= 0; };
  int32_t found = 0, near = 0, looked_at = 0;
  for (int32_t row = from; !found && within(row); row += step) {
    // Rows with the same key are often neighbours, and then it is quicker to look at them.
    if (index && --near < 0) {
      row = index->next(wanted.key, row, step);
      near = 8;
    }
    if (!row || !within(row)) break;
    ++looked_at;
    const RowSlot slot = rows.slot(Buffer::primary, row);
    const auto holds = [&](const Term& term) { return term.holds(rows.get(slot, term.column)); };
    if (std::ranges::all_of(terms, holds) && (!others_hold || others_hold(Place{slot, row}))) found = row;
    if (index && others_hold) index = rows.keys(wanted.columns);  // a script may have changed it
  }
  constexpr int few = 8;  // no index would be quicker
  if (looked_at > few && !has_index && !wanted.columns.empty()) rows.note_search(wanted.columns, looked_at);
  return found;
}

// A condition in its parts, which must all hold.
struct Search {
  std::vector<Term> terms;
  std::vector<const Expression*> others;

  void add(const Expression& e) {
    if (e.op == Op::both) {
      for (const Expression& side : e.operands) add(side);
    } else if (auto term = term_of(e)) {
      terms.push_back(std::move(*term));
    } else {
      others.push_back(&e);
    }
  }
};

}  // namespace

std::optional<int32_t> Store::find_plainly(Text text, int32_t from, int32_t to) {
  Terms terms;
  if (!TermReader(*this, text).read(terms)) return {};
  if (!rows_->has(Buffer::primary, from)) return 0;
  return search(*rows_, std::span(terms.all).first(terms.count), from, std::clamp(to, 1, row_count()));
}

int32_t Store::find(Text text, int32_t from, int32_t to) {
  if (const auto row = find_plainly(text, from, to)) return *row;
  Calculator calculator(*this);
  Expression condition;
  try {
    condition = compile_condition({session, calculator.definition()}, text);
  } catch (const Mistake& mistake) {
    fail(u"%s", problem_in(text, mistake).text());
    return -1;
  }
  if (!row_id(from)) return 0;
  Search wanted;
  // Scripts may count on being called for each row.
  if (condition.uses & Expression::uses_order) wanted.others.push_back(&condition);
  else wanted.add(condition);
  const int32_t row = search(calculator.rows(), wanted.terms, from, std::clamp(to, 1, row_count()), [&](Place place) {
    const auto holds = [&](const Expression* e) { return is_true(calculator(*e, place)); };
    return std::ranges::all_of(wanted.others, holds) || stopped();
  });
  return stopped() ? -1 : row;
}

}  // namespace kx::ravelin

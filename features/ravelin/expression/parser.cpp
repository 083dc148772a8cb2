// Makes the tree of an expression from its text. Each function reads one kind of operator, and calls the next function
// for everything that binds tighter. The order is: `or`, `and`, `not`, comparisons, sums, products, powers, values.
#include <algorithm>
#include <cmath>

#include "features/ravelin/expression/expression.h"

namespace kx::ravelin {
namespace {

struct Operator {
  Text sign;
  Op op;
};
constexpr Operator comparisons[] = {{u"=", Op::equal},     {u"<>", Op::unequal}, {u"<=", Op::at_most},
                                    {u">=", Op::at_least}, {u"<", Op::less},     {u">", Op::greater}};
constexpr Operator sums[] = {{u"+", Op::add}, {u"-", Op::subtract}};
constexpr Operator products[] = {{u"*", Op::multiply}, {u"/", Op::divide}};

// Reads one text from its start to its end. The text is a part of the definition of a grid or report. `at` is always a
// place in that definition: mistake() throws an error that names the place. `at_` is the place in the text from which
// the parser reads next.
class Parser {
 public:
  Parser(const Scope& scope, Text text, size_t start) : scope_(scope), text_(text), start_(start) {}
  Expression whole();
  Expression sort();

 private:
  // Exists while the parser reads an inner expression. Too many of them within each other are refused before they use
  // up the stack.
  struct Level {
    explicit Level(Parser& parser) : parser(parser) {
      constexpr int most = 100;
      ++parser.levels_;
      if (parser.levels_ > most) mistake(parser.here(), u"the expression is too deep");
    }
    ~Level() { --parser.levels_; }
    Parser& parser;
  };

  char16_t peek(size_t ahead = 0) const { return at_ + ahead < text_.size() ? text_[at_ + ahead] : u'\0'; }
  size_t here();  // passes over white space, and answers the place after it in the definition
  Text word_ahead();
  Text take_word();
  bool take(Text word_or_sign);  // takes the word or sign, if it comes next
  void expect(Text word_or_sign);
  [[noreturn]] void unexpected(Text wanted);
  std::optional<Op> take_one_of(std::span<const Operator>);
  void end();

  Expression either();
  Expression both();
  Expression opposite();
  Expression comparison();
  Expression among(Expression value, size_t at);
  Expression sum();
  Expression product();
  Expression signed_value(bool with_powers);
  Expression power();
  Expression primary();
  std::optional<int64_t> plain_number();
  std::optional<Text> plain_string();
  Expression number();
  Expression string();
  Expression choice(size_t at);
  Expression special(size_t at);
  int argument_index(size_t at);
  Expression named(Text name, size_t at);
  Expression field(Text name, size_t at);
  Expression aggregate(Op, size_t at);
  std::vector<Expression> list();

  const Scope& scope_;
  const Text text_;
  const size_t start_;  // where the text begins in the definition, or `nowhere`
  size_t at_ = 0;
  int levels_ = 0;
};

// ---- Words and signs

size_t Parser::here() {
  while (at_ < text_.size() && text_[at_] <= u' ') ++at_;
  return start_ == nowhere ? nowhere : start_ + at_;
}

// The name or word that comes next, or "". A column can also be called by its number, as in "#3".
Text Parser::word_ahead() {
  here();
  size_t length = peek() == u'#' ? 1 : 0;
  while (is_name_character(peek(length))) ++length;
  return text_.substr(at_, length);
}

Text Parser::take_word() {
  const Text word = word_ahead();
  if (word.empty()) unexpected(u"a name");
  at_ += word.size();
  return word;
}

bool Parser::take(Text wanted) {
  here();
  if (at_ == text_.size()) return false;
  const bool is_word = wanted[0] >= u'a';  // all signs have lower codes than letters
  const bool there = is_word ? same_name(word_ahead(), wanted) : text_.substr(at_).starts_with(wanted);
  if (there) at_ += wanted.size();
  return there;
}

void Parser::expect(Text wanted) {
  if (!take(wanted)) unexpected(format_text(u"'%s'", wanted));
}

void Parser::unexpected(Text wanted) {
  const Text word = word_ahead();
  if (at_ == text_.size()) mistake(here(), u"%s is missing at the end", wanted);
  mistake(here(), u"%s is needed here, not '%s'", wanted, word.empty() ? text_.substr(at_, 1) : word);
}

std::optional<Op> Parser::take_one_of(std::span<const Operator> operators) {
  here();
  const Text rest = text_.substr(at_);
  for (const auto& [sign, op] : operators) {
    if (!rest.starts_with(sign)) continue;
    at_ += sign.size();
    return op;
  }
  return {};
}

void Parser::end() {
  here();
  if (at_ < text_.size()) unexpected(u"an operator");
}

// ---- Operators, from loose to tight

Expression Parser::whole() {
  Expression result = either();
  end();
  return result;
}

// The keys of an order: KEY [asc|desc], ...
Expression Parser::sort() {
  std::vector<Expression> keys;
  do {
    const size_t at = here();
    Expression& key = keys.emplace_back(either());
    if (key.type == type_blob) mistake(at, u"a blob can't be put in order");
    if (!take(u"asc")) key.descending = take(u"desc");
  } while (take(u","));
  end();
  return make_node(Op::sort, type_void, std::move(keys), start_);
}

Expression Parser::either() {
  const Level level(*this);
  Expression left = both();
  for (;;) {
    const size_t at = here();
    if (!take(u"or")) return left;
    left = make_binary(Op::either, std::move(left), both(), at);
  }
}

Expression Parser::both() {
  Expression left = opposite();
  for (;;) {
    const size_t at = here();
    if (!take(u"and")) return left;
    left = make_binary(Op::both, std::move(left), opposite(), at);
  }
}

Expression Parser::opposite() {
  const size_t at = here();
  if (!take(u"not")) return comparison();
  const Level level(*this);
  Expression operand = opposite();
  require(operand, type_boolean, at);
  return make_node(Op::opposite, type_boolean, list_of(operand), at);
}

Expression Parser::comparison() {
  Expression left = sum();
  for (;;) {
    const size_t at = here();
    if (const auto op = take_one_of(comparisons)) left = make_binary(*op, std::move(left), sum(), at);
    else if (take(u"in")) left = among(std::move(left), at);
    else return left;
  }
}

// X in (A, B), or X in (:array). If the argument is no array, it begins an ordinary list, which is then read from its
// start.
Expression Parser::among(Expression value, size_t at) {
  expect(u"(");
  const size_t list_start = at_;
  if (take(u":")) {
    const int index = argument_index(at);
    const ArgumentType& argument = scope_.definition.arguments()[size_t(index)];
    if (argument.array) {
      expect(u")");
      require(value, is_numeric(argument.type) ? uint16_t(type_double) : argument.type, at);
      Expression wanted = converted(std::move(value), argument.type);
      Expression node = make_node(Op::among_argument, type_boolean, list_of(wanted), at);
      node.index = index;
      return node;
    }
    at_ = list_start;
  }
  std::vector<Expression> all = list();
  if (all.empty()) mistake(at, u"the list is empty");
  all.insert(all.begin(), std::move(value));
  unify(all, at);
  return make_node(Op::among, type_boolean, std::move(all), at);
}

Expression Parser::sum() {
  Expression left = product();
  for (;;) {
    const size_t at = here();
    const auto op = take_one_of(sums);
    if (!op) return left;
    left = make_binary(*op, std::move(left), product(), at);
  }
}

Expression Parser::product() {
  Expression left = signed_value(/*with_powers=*/true);
  for (;;) {
    const size_t at = here();
    const auto op = take_one_of(products);
    if (!op) return left;
    left = make_binary(*op, std::move(left), signed_value(/*with_powers=*/true), at);
  }
}

// A value with signs in front. A sign holds for the whole power after it, so -2^2 is -4. An exponent can also have
// signs, but no power belongs to it: 2^-1^2 is (2^-1)^2.
Expression Parser::signed_value(bool with_powers) {
  const size_t at = here();
  const auto sign = take_one_of(sums);
  if (!sign) return with_powers ? power() : primary();
  const Level level(*this);
  Expression operand = signed_value(with_powers);
  require(operand, type_double, at);
  const uint16_t type = operand.type;
  if (sign == Op::add) return operand;
  return make_node(Op::negate, type, list_of(operand), at);
}

Expression Parser::power() {
  Expression left = primary();
  for (;;) {
    const size_t at = here();
    if (!take(u"^")) return left;
    left = make_binary(Op::power, std::move(left), signed_value(/*with_powers=*/false), at);
  }
}

// ---- Values

Expression Parser::primary() {
  const size_t at = here();
  if (is_digit(peek()) || (peek() == u'.' && is_digit(peek(1)))) return number();
  if (peek() == u'"' || peek() == u'\'') return string();
  if (take(u"@")) return special(at);
  if (take(u"(")) {
    Expression inner = either();
    expect(u")");
    return inner;
  }
  if (take(u":")) {
    const int index = argument_index(at);
    const ArgumentType& argument = scope_.definition.arguments()[size_t(index)];
    if (argument.array) mistake(at, u"an array can only be used in 'X in (:%s)'", argument.name);
    return {.op = Op::argument, .type = argument.type, .index = index};
  }
  if (word_ahead().empty()) unexpected(u"a value");
  return named(take_word(), at);
}

// Most numbers are just a few digits, and most texts have nothing escaped in them. plain_number() and plain_string()
// read these quickly. For all other numbers and texts, they answer nothing and read nothing.
std::optional<int64_t> Parser::plain_number() {
  constexpr size_t most_digits = 18;  // numbers with so many digits always fit into 64 bits
  int64_t number = 0;
  size_t end = at_;
  for (; end < text_.size() && is_digit(text_[end]); ++end) {
    if (end - at_ == most_digits) return {};
    number = number * 10 + (text_[end] - u'0');
  }
  if (end == at_) return {};
  const char16_t next = end < text_.size() ? text_[end] : u'\0';
  if (next == u'.' || to_lower(next) == u'e') return {};
  at_ = end;
  return number;
}

std::optional<Text> Parser::plain_string() {
  const char16_t quote = text_[at_];
  size_t end = at_ + 1;
  while (end < text_.size() && text_[end] != quote && text_[end] != u'~') ++end;
  if (end >= text_.size() || text_[end] == u'~') return {};
  const size_t begin = at_ + 1;
  at_ = end + 1;
  return text_.substr(begin, end - begin);
}

// DIGITS [. DIGITS] [e [+|-] DIGITS]. With an exponent it is a double, with only a point a decimal, else a whole
// number.
Expression Parser::number() {
  const size_t at = here();
  const size_t first = at_;
  if (const auto whole = plain_number()) return make_constant(*whole, *whole > INT32_MAX ? type_longlong : type_long);
  const auto digits = [&] {
    while (is_digit(peek())) ++at_;
  };
  digits();
  const bool point = peek() == u'.';
  if (point) {
    ++at_;
    digits();
  }
  const bool has_sign = peek(1) == u'-' || peek(1) == u'+';
  const size_t before_exponent = has_sign ? 2 : 1;
  const bool exponent = to_lower(peek()) == u'e' && is_digit(peek(before_exponent));
  if (exponent) {
    at_ += before_exponent;
    digits();
  }
  const Text text = text_.substr(first, at_ - first);
  if (exponent) {
    const double number = parse_double(text);
    if (!std::isfinite(number)) mistake(at, u"%s is too large", text);
    return make_constant(number, type_double);
  }
  Decimal exact{};
  if (!dec_from_string(exact, text)) mistake(at, u"%s is too large", text);
  if (point || exact.digits() > INT64_MAX) return make_constant(exact, type_decimal);
  return make_constant(int64_t(exact.digits()), exact.digits() > INT32_MAX ? type_longlong : type_long);
}

// A text in quotes of either kind. After a "~", a quote is an ordinary character, and some letters stand for a control
// character.
Expression Parser::string() {
  constexpr Text letters = u"nrtbfv";
  constexpr Text meanings = u"\n\r\t\b\f\v";
  const size_t at = here();
  if (const auto plain = plain_string()) return make_constant(*plain, type_string);
  std::u16string text;
  const char16_t quote = text_[at_];
  ++at_;
  for (; peek() != quote; ++at_) {
    if (at_ >= text_.size()) mistake(at, u"this quote isn't closed");
    if (peek() != u'~') {
      text += peek();
      continue;
    }
    ++at_;
    const size_t letter = letters.find(peek());
    text += letter == Text::npos ? peek() : meanings[letter];
  }
  ++at_;
  return make_constant(Text(text), type_string);
}

// if CONDITION then A else B
Expression Parser::choice(size_t at) {
  Expression condition = either();
  require(condition, type_boolean, at);
  expect(u"then");
  Expression first = either();
  expect(u"else");
  Expression second = either();
  std::vector<Expression> all = list_of(condition, first, second);
  const uint16_t type = unify(std::span(all).subspan(1), at);
  return make_node(Op::choose, type, std::move(all), at);
}

Expression Parser::special(size_t at) {
  const Text name = take_word();
  const auto number = word_number(u"row rows page pages current selected new changed", name);
  if (!number) mistake(at, u"there is no @%s", name);
  const Op op = Op(int(Op::row) + *number);  // the words above are in the order of Op

  int uses = 0;
  if (op == Op::row) uses = Expression::uses_order;
  else if (op == Op::page || op == Op::pages) uses = Expression::uses_pages;
  else if (op == Op::is_current || op == Op::is_selected) uses = Expression::uses_selection;
  return {.op = op, .type = op >= Op::is_current ? type_boolean : type_long, .uses = uint8_t(uses)};
}

// Reads the name of a retrieval argument, whose colon has been taken.
int Parser::argument_index(size_t at) {
  const Text name = take_word();
  const auto& all = scope_.definition.arguments();
  const auto found = std::ranges::find_if(all, [&](const ArgumentType& one) { return same_name(one.name, name); });
  if (found == all.end()) mistake(at, u"'%s' isn't in the list of arguments", name);
  return int(found - all.begin());
}

Expression Parser::named(Text name, size_t at) {
  if (same_name(name, u"if")) return choice(at);
  if (const auto truth = word_number(u"false true", name)) return make_constant(int64_t(*truth), type_boolean);
  if (!take(u"(")) {
    for (int i = 0; const Variable& variable : scope_.variables) {
      if (same_name(variable.name, name))
        return {.op = Op::variable, .type = variable.type, .index = i, .uses = Expression::uses_variables};
      ++i;
    }
    return field(name, at);
  }
  if (const auto sum = word_number(u"sum count average lowest highest running", name))
    return aggregate(Op(int(Op::sum) + *sum), at);  // the words are in the order of Op
  return make_call(scope_, name, list(), at);
}

// While a definition is made, a formula that is used here is compiled first, since its type is needed.
Expression Parser::field(Text name, size_t at) {
  const int index = scope_.definition.field_number(name) - 1;
  if (index < 0) mistake(at, u"there is no column or formula '%s'", name);
  const Field& field = scope_.definition.field(index);
  if (index < scope_.definition.column_count()) return {.op = Op::column, .type = field.type, .index = index};
  if (scope_.need_formula) scope_.need_formula(index, at);
  const Expression& formula = *field.formula;
  return {.op = Op::formula, .type = formula.type, .index = index, .uses = formula.uses, .depth = formula.depth + 1};
}

// Reads sum(VALUE per GROUP) and similar calls, from after the opening parenthesis. Without a group, all rows count.
Expression Parser::aggregate(Op op, size_t at) {
  std::vector<Expression> operands;
  here();  // peek() doesn't pass over white space
  if (peek() != u')' && !same_name(word_ahead(), u"per")) operands.push_back(either());
  int level = 0;
  if (take(u"per")) {
    const size_t name_at = here();
    const Text name = take_word();
    const auto& groups = scope_.definition.groups();
    const Block* const wanted = scope_.definition.named(name);
    const auto group = std::ranges::find(groups, wanted);
    if (group != groups.end()) level = int(group - groups.begin()) + 1;
    else if (same_name(name, u"page")) level = per_page;
    else mistake(name_at, u"there is no group '%s'", name);
  }
  expect(u")");
  return make_sum(op, std::move(operands), level, at);
}

// Expressions with commas between them, up to the closing parenthesis.
std::vector<Expression> Parser::list() {
  std::vector<Expression> all;
  if (take(u")")) return all;
  do all.push_back(either());
  while (take(u","));
  expect(u")");
  return all;
}

}  // namespace

Expression compile_expression(const Scope& scope, Text text, size_t at) { return Parser(scope, text, at).whole(); }
Expression compile_sort(const Scope& scope, Text text, size_t at) { return Parser(scope, text, at).sort(); }

Expression compile_condition(const Scope& scope, Text text, size_t at) {
  Expression condition = compile_expression(scope, text, at);
  require(condition, type_boolean, at);
  return condition;
}

}  // namespace kx::ravelin

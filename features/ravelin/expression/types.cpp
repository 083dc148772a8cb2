// The types of expressions: which operands go together, and which type the result has. The rules are those of scripts.
#include <algorithm>
#include <atomic>

#include "features/ravelin/expression/expression.h"

namespace kx::ravelin {
namespace {

constexpr int deepest = 300;  // trees are walked by recursion

// An operation with two numbers works in the type that comes later in this order.
int rank(uint16_t type) {
  static constexpr uint16_t order[] = {type_long, type_ulong, type_longlong, type_decimal, type_real, type_double};
  return int(std::ranges::find(order, type) - order);
}

// The value that the calculator would give for every row. If it is a text, `text` holds its characters.
Value calculate_constant(const Expression& e, std::u16string& text, bool& too_large) {
  const Value a = e.operands[0].constant;
  const Value b = e.operands.back().constant;  // the same as `a` if there is only one
  if (is_null(a) || is_null(b)) return {};
  if (e.op == Op::join) {
    text.append(std::get<Text>(a)).append(std::get<Text>(b));
    return Text(text);
  }
  if (e.operands.size() == 1) return calculate(e.op, e.type, a, too_large);
  return calculate(e.op, e.type, a, b, too_large);
}

// Whether a comparison is one of a decimal with a double, which keep their types: a decimal that was made of a double
// equals it. Constants become doubles, which is quicker.
bool keeps_types(Op op, const Expression& a, const Expression& b) {
  const bool is_mixed =
      (a.type == type_decimal && b.type == type_double) || (a.type == type_double && b.type == type_decimal);
  return is_comparison(op) && is_mixed && a.op != Op::constant && b.op != Op::constant;
}

// What people call a type; all numbers are "a number" to them.
std::u16string words(uint16_t type) { return type_words({is_numeric(type) ? uint16_t(type_double) : type}); }

}  // namespace

Expression make_constant(const Value& value, uint16_t type) { return {.type = type, .constant = value}; }

bool are_constant(std::span<const Expression> all) {
  return std::ranges::all_of(all, [](const Expression& one) { return one.op == Op::constant; });
}

Expression make_node(Op op, uint16_t type, std::vector<Expression> operands, size_t at) {
  const bool is_operator = op >= Op::negate && op <= Op::join;
  const bool is_math = op >= Op::abs && op <= Op::cut_off;
  if ((is_operator || is_math) && is_whole(type)) type = type_longlong;  // no result may lose its high bits or its sign
  Expression node{op, type, std::move(operands)};
  if ((is_operator || is_math) && are_constant(node.operands)) {
    std::u16string text;  // holds the characters of a text until make_constant() has copied them
    bool too_large = false;
    const Value value = calculate_constant(node, text, too_large);
    const auto* const whole = std::get_if<int64_t>(&value);
    if (whole && *whole == int32_t(*whole)) type = type_long;  // as if the number stood there
    if (!too_large) return make_constant(value, type);         // else each row has to learn of it
  }
  for (const Expression& operand : node.operands) {
    node.uses |= operand.uses;
    node.depth = std::max(node.depth, operand.depth + 1);
  }
  if (node.depth > deepest) mistake(at, u"the expression is too deep");
  return node;
}

Expression converted(Expression number, uint16_t type) {
  if (number.type == type) return number;
  // All whole numbers are held in 64 bits, so there is nothing to convert.
  if (is_whole(number.type) && is_whole(type)) return number;
  if (number.op == Op::constant) {
    bool too_large = false;
    const Value value = convert_number(number.constant, type, too_large);
    if (!too_large) return make_constant(value, type);
  }
  return make_node(Op::convert, type, list_of(number), nowhere);
}

void require(const Expression& operand, uint16_t type, size_t at) {
  if (operand.type == type) return;
  const bool any_number = type == type_double && is_numeric(operand.type);
  if (!any_number) mistake(at, u"%s is needed here, not %s", words(type), words(operand.type));
}

uint16_t unify(std::span<Expression> all, size_t at) {
  uint16_t type = all[0].type;
  for (const Expression& operand : all) {
    const bool are_numbers = is_numeric(type) && is_numeric(operand.type);
    const bool need_more_bits = is_whole(type) && is_whole(operand.type) && type != operand.type;  // long and ulong
    if (need_more_bits) type = type_longlong;
    else if (are_numbers && rank(operand.type) > rank(type)) type = operand.type;
    if (!are_numbers && operand.type != type)
      mistake(at, u"%s and %s can't be combined", words(type), words(operand.type));
  }
  for (Expression& operand : all)
    if (operand.type != type) operand = converted(std::move(operand), type);
  return type;
}

Expression make_binary(Op op, Expression left, Expression right, size_t at) {
  if (keeps_types(op, left, right)) return make_node(op, type_boolean, list_of(left, right), at);
  std::vector<Expression> both = list_of(left, right);
  uint16_t type = unify(both, at);
  if (op == Op::both || op == Op::either) {
    require(both[0], type_boolean, at);
  } else if (is_comparison(op)) {
    const bool needs_order = op > Op::unequal;
    const bool has_order = type != type_boolean && type != type_blob;
    if (needs_order && !has_order) mistake(at, u"%s can't be put in order", words(type));
    type = type_boolean;
  } else if (op == Op::add && type == type_string) {
    op = Op::join;
  } else {
    require(both[0], type_double, at);
    if (op == Op::divide && is_whole(type)) {  // 7 / 2 is 3.5
      type = type_double;
      for (Expression& operand : both) operand = converted(std::move(operand), type);
    }
  }
  return make_node(op, type, std::move(both), at);
}

Expression make_sum(Op op, std::vector<Expression> operands, int level, size_t at) {
  if (operands.empty() && op != Op::count) mistake(at, u"an operand is missing");
  uint16_t type = op == Op::count ? uint16_t(type_long) : operands[0].type;
  if (op == Op::lowest || op == Op::highest) {
    if (type == type_boolean || type == type_blob) mistake(at, u"%s can't be put in order", words(type));
  } else if (op != Op::count) {
    require(operands[0], type_double, at);
    const bool stays_whole = is_whole(type) && op != Op::average;
    if (type != type_decimal) type = stays_whole ? type_longlong : type_double;
    operands[0] = converted(std::move(operands[0]), type);
  }
  Expression sum = make_node(op, type, std::move(operands), at);
  static std::atomic<uint64_t> made;  // how many sums were made so far, in all sessions
  sum.serial = ++made;
  sum.index = level;
  sum.uses |= Expression::uses_sums;
  if (level == per_page) sum.uses |= Expression::uses_pages;
  return sum;
}

// ---- The columns on which results depend

void ColumnsRead::add(const ColumnsRead& others) {
  if (others.all_) all_ = true;
  fields_.resize(std::max(fields_.size(), others.fields_.size()));
  for (size_t i = 0; i < others.fields_.size(); ++i)
    if (others.fields_[i]) fields_[i] = true;
}

// Adds the columns that an expression reads itself, and the columns that its formulas and groups read.
void ColumnsRead::add(const Definition& definition, const Expression& e) {
  if (e.op == Op::column || e.op == Op::formula) {
    const size_t index = size_t(e.index);
    fields_.resize(std::max(fields_.size(), index + 1));
    const bool known = fields_[index];
    fields_[index] = true;
    if (e.op == Op::formula && !known) add(definition, *definition.field(e.index).formula);
  }
  const bool is_sum = e.op >= Op::sum && e.op <= Op::running;
  switch (e.op) {
    case Op::is_new:
    case Op::is_changed:
    case Op::shown:
    case Op::global:
    case Op::page:
    case Op::pages: all_ = true; break;  // the results of these may change with any column
    default:
      if (is_sum && e.index == per_page) all_ = true;
  }
  // The sum of a group also changes when a row moves to another group, so the columns that make the groups count, too.
  if (is_sum && e.index > 0)
    for (const Block* group : std::span(definition.groups()).first(size_t(e.index)))
      add(definition, *group->expression(u"on"));
  for (const Expression& operand : e.operands) add(definition, operand);
}

}  // namespace kx::ravelin

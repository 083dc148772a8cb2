// The types of expressions: which operands go together, and what comes of them. The rules are those of scripts.
#include <algorithm>
#include <atomic>

#include "features/ravelin/expression/expression.h"

namespace kx::ravelin {
namespace {

constexpr int deepest = 300;  // trees are walked by recursion

// An operation works in the later of its types.
int rank(uint16_t type) {
  static constexpr uint16_t order[] = {type_long, type_ulong, type_longlong, type_decimal, type_real, type_double};
  return int(std::ranges::find(order, type) - order);
}

// What run() of the calculator gives for each row.
Value calculate_constant(const Expression& e, std::u16string& text) {
  const Value a = e.operands[0].constant;
  const Value b = e.operands.back().constant;
  if (is_null(a) || is_null(b)) return {};
  if (e.op == Op::join) return Text(text.append(std::get<Text>(a)).append(std::get<Text>(b)));
  return e.operands.size() == 1 ? calculate(e.op, e.type, a) : calculate(e.op, e.type, a, b);
}

std::u16string words(uint16_t type) { return type_words({is_numeric(type) ? uint16_t(type_double) : type}); }

}  // namespace

Expression make_constant(const Value& value, uint16_t type) { return {.type = type, .constant = value}; }

bool are_constant(std::span<const Expression> all) {
  return std::ranges::all_of(all, [](const Expression& one) { return one.op == Op::constant; });
}

Expression make_node(Op op, uint16_t type, std::vector<Expression> operands, size_t at) {
  Expression node{op, type, std::move(operands)};
  const bool calculates = (op >= Op::negate && op <= Op::join) || (op >= Op::abs && op <= Op::cut_off);
  if (std::u16string text; calculates && are_constant(node.operands))
    return make_constant(calculate_constant(node, text), type);
  for (const Expression& operand : node.operands) {
    node.uses |= operand.uses;
    node.depth = std::max(node.depth, operand.depth + 1);
  }
  if (node.depth > deepest) mistake(at, u"the expression is too deep");
  return node;
}

Expression converted(Expression number, uint16_t type) {
  if (number.type == type) return number;
  // Whole numbers all travel in 64 bits, and their results are checked.
  if (is_whole(number.type) && is_whole(type)) return number;
  if (number.op == Op::constant) return make_constant(convert_number(number.constant, type), type);
  return make_node(Op::convert, type, list_of(number), nowhere);
}

void require(const Expression& operand, uint16_t type, size_t at) {
  if (operand.type != type && !(type == type_double && is_numeric(operand.type)))
    mistake(at, u"%s is needed here, not %s", words(type), words(operand.type));
}

uint16_t unify(std::span<Expression> all, size_t at) {
  uint16_t type = all[0].type;
  for (const Expression& one : all) {
    if (is_numeric(type) && is_numeric(one.type)) type = rank(one.type) > rank(type) ? one.type : type;
    else if (one.type != type) mistake(at, u"%s and %s don't go together", words(type), words(one.type));
  }
  for (Expression& one : all)
    if (one.type != type) one = converted(std::move(one), type);
  return type;
}

Expression make_binary(Op op, Expression left, Expression right, size_t at) {
  std::vector<Expression> both = list_of(left, right);
  uint16_t type = unify(both, at);
  if (op == Op::both || op == Op::either) {
    require(both[0], type_boolean, at);
  } else if (op >= Op::equal && op <= Op::at_least) {
    if (op > Op::unequal && (type == type_boolean || type == type_blob)) mistake(at, u"%s has no order", words(type));
    type = type_boolean;
  } else if (op == Op::add && type == type_string) {
    op = Op::join;
  } else {
    require(both[0], type_double, at);
    if (op == Op::divide && is_whole(type)) {
      type = type_double;
      for (Expression& one : both) one = converted(std::move(one), type);
    }
  }
  return make_node(op, type, std::move(both), at);
}

Expression make_sum(Op op, std::vector<Expression> operands, int level, size_t at) {
  if (operands.empty() && op != Op::count) mistake(at, u"a value to work on is missing");
  uint16_t type = op == Op::count ? uint16_t(type_long) : operands[0].type;
  if (op == Op::lowest || op == Op::highest) {
    if (type == type_boolean || type == type_blob) mistake(at, u"%s has no order", words(type));
  } else if (op != Op::count) {
    require(operands[0], type_double, at);
    if (type != type_decimal) type = is_whole(type) && op != Op::average ? type_longlong : type_double;
    operands[0] = converted(std::move(operands[0]), type);
  }
  Expression sum = make_node(op, type, std::move(operands), at);
  static std::atomic<uint64_t> made;
  sum.serial = ++made;
  sum.index = level;
  sum.uses |= Expression::uses_sums | (level == per_page ? Expression::uses_pages : 0);
  return sum;
}

void ColumnsRead::add(const ColumnsRead& others) {
  all_ |= others.all_;
  fields_.resize(std::max(fields_.size(), others.fields_.size()));
  for (size_t i = 0; i < others.fields_.size(); ++i) fields_[i] = fields_[i] || others.fields_[i];
}

void ColumnsRead::add(const Definition& definition, const Expression& e) {
  if (e.op == Op::column || e.op == Op::formula) {
    const size_t index = size_t(e.index);
    fields_.resize(std::max(fields_.size(), index + 1));
    const bool known = fields_[index];
    fields_[index] = true;
    if (e.op == Op::formula && !known) add(definition, *definition.field(e.index).formula);
  }
  const bool is_sum = e.op >= Op::sum && e.op <= Op::running;
  const bool asks_the_clock = e.op == Op::built_in && e.operands.empty();
  all_ |= e.op == Op::is_new || e.op == Op::is_changed || e.op == Op::shown || e.op == Op::global || asks_the_clock;
  all_ |= e.op == Op::page || e.op == Op::pages || (is_sum && e.index == per_page);
  if (is_sum && e.index > 0)
    for (const Block* group : std::span(definition.groups()).first(size_t(e.index)))
      add(definition, *group->expression(u"on"));
  for (const Expression& operand : e.operands) add(definition, operand);
}

}  // namespace kx::ravelin

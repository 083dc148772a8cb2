// The six ways in which scripts compare two values.
#pragma once

namespace kx {

enum class Relation { eq, ne, lt, le, gt, ge };

// `order` is negative, 0 or positive, as the first value is less than the second, equal or greater.
constexpr bool holds(Relation relation, int order) {
  switch (relation) {
    case Relation::eq: return order == 0;
    case Relation::ne: return order != 0;
    case Relation::lt: return order < 0;
    case Relation::le: return order <= 0;
    case Relation::gt: return order > 0;
    case Relation::ge: return order >= 0;
  }
  return false;
}

// The same for an operator of scripts or of a grid's expressions. Both lists of operators have these six in this order,
// beginning with `equal`.
template <class Operator>
constexpr bool comparison_holds(Operator op, int order) {
  return holds(Relation(int(op) - int(Operator::equal)), order);
}

}  // namespace kx

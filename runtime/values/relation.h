// The six ways in which scripts compare two values.
#pragma once
#include <cmath>

#include "platform/number/floating.h"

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

// Takes the noise from a double and a decimal that are to be compared, so that a decimal that was made of a double
// equals it. This makes no difference unless they are close together.
inline void ignore_noise(double& x, double& y) {
  constexpr double far = 0x1p-48;  // more than 8 doubles, for numbers of the size 1
  if (x == y || std::fabs(x - y) > std::fabs(x) * far) return;
  x = without_noise(x);
  y = without_noise(y);
}

// holds() for an operator of scripts or of a grid's expressions. Both lists of operators have these six in this order,
// beginning with `equal`.
template <class Operator>
constexpr bool comparison_holds(Operator op, int order) {
  return holds(Relation(int(op) - int(Operator::equal)), order);
}

}  // namespace kx

// Calculates with numbers of one type, and compares values. The result is null where the same calculation in a script
// would raise an error or lose high bits. If that is for want of room, `too_large` is set, so that no total passes over
// the number as if there were none.
#include <algorithm>
#include <cfloat>
#include <cmath>

#include "features/ravelin/expression/expression.h"
#include "platform/number/floating.h"

namespace kx::ravelin {
namespace {

using std::get;

Value no_room(bool& too_large) {
  too_large = true;
  return {};
}

// NAN is no result, and becomes null.
Value floating_result(double number, uint16_t type, bool& too_large) {
  const double limit = type == type_real ? FLT_MAX : DBL_MAX;
  const bool has_room = std::fabs(number) < limit;
  if (has_room) return type == type_real ? widened(float(number)) : number;
  if (std::isnan(number)) return {};
  return no_room(too_large);
}

Value whole_power(int64_t base, int64_t exponent, bool& too_large) {
  if (exponent == 0) return int64_t(1);
  if (base == 0 && exponent < 0) return {};
  // The powers of -1, 0 and 1 alternate or stay the same, however large the exponent is. The powers of all other
  // numbers soon leave the range, so the loop below is short.
  if (base >= -1 && base <= 1) {
    return exponent % 2 != 0 ? base : base * base;
  }
  if (exponent < 0) return int64_t(0);  // a fraction, which has no whole part
  int64_t result = 1;
  for (; exponent > 0; --exponent)
    if (__builtin_mul_overflow(result, base, &result)) return no_room(too_large);
  return result;
}

// There is no division: its result has a fraction, so make_binary() has converted the operands to floating numbers.
Value whole_math(Op op, int64_t a, int64_t b, bool& too_large) {
  int64_t result = 0;
  bool overflows = false;
  switch (op) {
    case Op::add: overflows = __builtin_add_overflow(a, b, &result); break;
    case Op::subtract: overflows = __builtin_sub_overflow(a, b, &result); break;
    case Op::multiply: overflows = __builtin_mul_overflow(a, b, &result); break;
    case Op::mod:
      if (!b) return {};
      result = b == -1 ? 0 : a % b;  // dividing the lowest number by -1 would overflow
      break;
    default: return whole_power(a, b, too_large);
  }
  return overflows ? no_room(too_large) : result;
}

double floating_math(Op op, double a, double b) {
  switch (op) {
    case Op::add: return a + b;
    case Op::subtract: return a - b;
    case Op::multiply: return a * b;
    case Op::divide: return b == 0 ? NAN : a / b;
    case Op::mod: return std::fmod(a, b);
    default: return a == 0 && b < 0 ? NAN : std::pow(a, b);  // as in a division by 0
  }
}

// False when there is no result, after a division by 0 or when it is too large.
bool decimal_math(Op op, Decimal& result, const Decimal& a, const Decimal& b) {
  switch (op) {
    case Op::add: return dec_add(result, a, b);
    case Op::subtract: return dec_sub(result, a, b);
    case Op::multiply: return dec_mul(result, a, b);
    case Op::divide: return dec_div(result, a, b);
    case Op::mod: return dec_mod(result, a, b);
    default: return dec_pow(result, a, b);
  }
}

Value whole_part(Op op, const Value& number, bool& too_large) {
  const auto* const decimal = std::get_if<Decimal>(&number);
  if (!decimal) {
    const double x = to_double(number);
    return convert_number(op == Op::round_down ? std::floor(x) : std::trunc(x), type_longlong, too_large);
  }
  Decimal cut;
  if (!dec_truncate(cut, *decimal, 0)) return {};
  if (op == Op::round_down && dec_compare(cut, *decimal) > 0) dec_sub(cut, cut, dec_from_longlong(1));
  return convert_number(cut, type_longlong, too_large);
}

}  // namespace

Value convert_number(const Value& number, uint16_t type, bool& too_large) {
  if (is_null(number)) return {};
  if (type == type_real || type == type_double) return floating_result(to_double(number), type, too_large);
  Value result = number;
  const auto* const floating = std::get_if<double>(&number);
  if (floating && type == type_decimal) result = without_noise(*floating);
  std::u16string no_text;  // where fit() would put a new text, but this is a number
  return fit(result, {type}, no_text) ? result : no_room(too_large);
}

// Both operands have the type of the result, except that round() and truncate() get their places as a whole number.
Value calculate(Op op, uint16_t type, const Value& a, const Value& b, bool& too_large) {
  if (is_whole(type)) return whole_math(op, get<int64_t>(a), get<int64_t>(b), too_large);
  if (type != type_decimal) return floating_result(floating_math(op, get<double>(a), get<double>(b)), type, too_large);
  Decimal result;
  if (op == Op::round || op == Op::truncate) {
    // -1 and 100 are refused, as are all numbers beyond them.
    const int places = int(std::clamp<int64_t>(get<int64_t>(b), -1, 100));
    const bool done =
        op == Op::round ? dec_round(result, get<Decimal>(a), places) : dec_truncate(result, get<Decimal>(a), places);
    return done ? Value(result) : Value();
  }
  if (decimal_math(op, result, get<Decimal>(a), get<Decimal>(b))) return result;
  // A floating number has room for any result that exists.
  if (std::isnan(floating_math(op, to_double(a), to_double(b)))) return {};
  return no_room(too_large);
}

Value calculate(Op op, uint16_t type, const Value& a, bool& too_large) {
  if (op == Op::round_down || op == Op::cut_off) return whole_part(op, a, too_large);
  if (const auto* number = std::get_if<int64_t>(&a)) {
    const bool changes_sign = op == Op::negate || *number < 0;  // else it is abs() of a positive number
    return changes_sign ? whole_math(Op::subtract, 0, *number, too_large) : a;
  }
  if (const auto* number = std::get_if<Decimal>(&a)) return op == Op::negate ? dec_neg(*number) : dec_abs(*number);
  const double x = get<double>(a);
  switch (op) {
    case Op::negate: return floating_result(-x, type, too_large);
    case Op::abs: return floating_result(std::fabs(x), type, too_large);
    case Op::sqrt: return floating_result(std::sqrt(x), type, too_large);
    default: return floating_result(x > 0 ? std::log(x) : NAN, type, too_large);
  }
}

// ---- Comparing

bool relation_holds(Op op, const Value& a, const Value& b) {
  if (a.index() != b.index()) {  // a decimal and a double
    double x = to_double(a);
    double y = to_double(b);
    ignore_noise(x, y);
    return comparison_holds(op, (x > y) - (x < y));
  }
  if (const auto* moment = std::get_if<DateTime>(&a)) {
    const int64_t x = pack(*moment) >> fraction_bits;
    const int64_t y = pack(get<DateTime>(b)) >> fraction_bits;
    return comparison_holds(op, (x > y) - (x < y));
  }
  const auto* text = std::get_if<Text>(&a);
  if (text && op == Op::equal) return equal_text(*text, get<Text>(b));
  if (text && op == Op::unequal) return !equal_text(*text, get<Text>(b));
  return comparison_holds(op, compare(a, b));
}

}  // namespace kx::ravelin

// The operators on type any: the operands' own types decide what is computed.
#include <algorithm>
#include <cfloat>
#include <cmath>

#include "runtime/values/internal.h"
#include "runtime/values/relation.h"

namespace kx {
namespace {

// Up to `pow` these are operators, the others are functions: their errors differ.
enum class Math { add, sub, mul, div, pow, mod, min, max };

// What operators and rt_error answer; see values.h.
using Answer = int32_t;

// Nothing of the operands may stay in the slot when there is no result.
Answer no_result(OT_EXPR_STACK_SLOT& result, Answer answer) {
  result.node = node_null(type_any);
  return answer;
}

OBDATA null_if(bool is_null, OBDATA value) {
  if (is_null) value.flags |= flag_null;
  return value;
}

// Stores the result, unless an error has ended the run. `answer` is what rt_error has answered, if there was an error.
Answer give(OT_EXPR_STACK_SLOT& result, OBDATA value, Answer answer = 1) {
  if (!answer) return no_result(result, answer);
  result.set(value);
  return 1;
}

std::u16string_view name_of(ObThis* s, const OBDATA& n) { return ot_get_class_name(s, n.type, n.group); }

Answer mismatch(ObThis* s, OT_EXPR_STACK_SLOT& result, const OBDATA& a, const OBDATA& b) {
  return no_result(result, rt_error(s, err_any_mismatch, name_of(s, a), name_of(s, b)));
}
Answer illegal(ObThis* s, OT_EXPR_STACK_SLOT& result, const OBDATA& a) {
  return no_result(result, rt_error(s, err_any_illegal, name_of(s, a)));
}

// The number 0 in the given type. A decimal lies outside its node, in `room`.
OBDATA zero(uint16_t type, Decimal& room) { return convert_number(node_long(0), type, room); }

// An operand as a number of `type`, which is long, ulong or longlong. All three types are computed with 64 bits: the
// low bits, which the narrower types keep, are the same.
int64_t whole_operand(const OBDATA& n, uint16_t type) {
  const int64_t value = ot_get_longlong_value(n);
  if (type == type_long) return int32_t(value);
  if (type == type_ulong) return uint32_t(value);
  return value;
}

bool is_whole(double value) { return value == std::trunc(value); }

// If the script goes on after the error, a quotient is 0 and a remainder is null.
Answer divide_by_zero(ObThis* s, OT_EXPR_STACK_SLOT& result, Math op, uint16_t type) {
  Decimal room{};
  return give(result, null_if(op == Math::mod, zero(type, room)), rt_error(s, err_divide_by_zero));
}

// Quotients and powers are computed as doubles, so a negative operand stays negative beside an unsigned one.
Answer whole_math(ObThis* s, OT_EXPR_STACK_SLOT& result, Math op, uint16_t type, const OBDATA& a, const OBDATA& b) {
  const int64_t x = whole_operand(a, type);
  const int64_t y = whole_operand(b, type);
  int64_t value = 0;
  switch (op) {
    // A result that is too large loses its highest bits, which C++ allows only for unsigned numbers.
    case Math::add: value = int64_t(uint64_t(x) + uint64_t(y)); break;
    case Math::sub: value = int64_t(uint64_t(x) - uint64_t(y)); break;
    case Math::mul: value = int64_t(uint64_t(x) * uint64_t(y)); break;
    case Math::div:
      if (!y) return divide_by_zero(s, result, op, type_double);
      return give(result, node_double(ot_get_double_value(a) / ot_get_double_value(b)));
    case Math::mod:
      if (!y) return divide_by_zero(s, result, op, type);
      value = y == -1 ? 0 : x % y;  // dividing the smallest number by -1 would end the process
      break;
    case Math::pow:
      value = ot_get_longlong_value(node_double(std::pow(ot_get_double_value(a), ot_get_double_value(b))));
      break;
    case Math::min: value = std::min(x, y); break;
    case Math::max: value = std::max(x, y); break;
  }
  Decimal unused;
  return give(result, convert_number(node_longlong(value), type, unused));
}

// If there is no result, or the result is too large, the script gets an error, and a number all the same.
Answer floating_math(ObThis* s, OT_EXPR_STACK_SLOT& result, Math op, uint16_t type, double x, double y) {
  const bool real = type == type_real;
  double value = 0;
  switch (op) {
    case Math::add: value = x + y; break;
    case Math::sub: value = x - y; break;
    case Math::mul: value = x * y; break;
    case Math::div:
    case Math::mod:
      if (y == 0) return divide_by_zero(s, result, op, type);
      value = op == Math::div ? x / y : std::fmod(x, y);
      break;
    case Math::pow:
      if (x < 0 && !is_whole(y)) {
        Decimal room{};
        return give(result, zero(type, room), rt_error(s, err_negative_power));
      }
      value = std::pow(x, y);
      break;
    case Math::min: value = x < y ? x : y; break;
    case Math::max: value = x > y ? x : y; break;
  }

  // The sum of two reals may become infinite without an error. A remainder, a minimum and a maximum are never larger
  // than their operands.
  const bool is_sum = op == Math::add || op == Math::sub;
  const bool never_grows = op == Math::mod || op == Math::min || op == Math::max;
  const bool may_overflow = !never_grows && !(real && is_sum);
  const double largest = real ? FLT_MAX : DBL_MAX;
  Answer answer = 1;
  if (may_overflow && std::fabs(value) >= largest) answer = rt_error(s, err_overflow);
  return give(result, real ? node_real(float(value)) : node_double(value), answer);
}

Answer decimal_math(ObThis* s, OT_EXPR_STACK_SLOT& result, Math op, const Decimal& x, const Decimal& y) {
  Decimal value{};
  bool fits = true;
  switch (op) {
    case Math::add: fits = dec_add(value, x, y); break;
    case Math::sub: fits = dec_sub(value, x, y); break;
    case Math::mul: fits = dec_mul(value, x, y); break;
    case Math::div:
    case Math::mod:
      if (y.is_zero()) return divide_by_zero(s, result, op, type_decimal);
      fits = op == Math::div ? dec_div(value, x, y) : dec_mod(value, x, y);
      break;
    case Math::pow:
      if (x.negative() && !is_whole(dec_to_double(y))) {
        return give(result, node_decimal(&value, mark_borrowed), rt_error(s, err_negative_power));
      }
      fits = dec_pow(value, x, y);
      break;
    case Math::min: value = dec_min(x, y); break;
    case Math::max: value = dec_max(x, y); break;
  }
  return give(result, node_decimal(&value, mark_borrowed), fits ? 1 : rt_error(s, err_overflow));
}

// Computes with two numbers, in the type in which both are combined. The quotient of whole numbers is a double.
Answer math(ObThis* s, OT_EXPR_STACK_SLOT& result, Math op, const OBDATA& a, const OBDATA& b) {
  const uint16_t type = ot_math_type_convert(a.type, b.type);
  if (a.is_null() || b.is_null()) {
    const bool whole = type != type_real && type != type_double && type != type_decimal;
    const bool quotient = op == Math::div;
    const uint16_t result_type = whole && quotient ? uint16_t(type_double) : type;
    Decimal room{};
    return give(result, null_if(true, zero(result_type, room)));
  }
  switch (type) {
    case type_real: return floating_math(s, result, op, type, ot_get_float_value(a), ot_get_float_value(b));
    case type_double: return floating_math(s, result, op, type, ot_get_double_value(a), ot_get_double_value(b));
    case type_decimal: return decimal_math(s, result, op, ot_get_dec_value(a), ot_get_dec_value(b));
    default: return whole_math(s, result, op, type, a, b);
  }
}

Answer arithmetic(ObThis* s, OT_EXPR_STACK_SLOT& result, Math op, OBDATA first, OBDATA second) {
  const OwnedOperand a(s, first);
  const OwnedOperand b(s, second);
  if (a->is_array() || b->is_array()) return no_result(result, rt_error(s, err_any_array));
  if (is_numeric(a->type) && is_numeric(b->type)) return math(s, result, op, *a, *b);
  const bool is_operator = op <= Math::pow;
  if (is_operator) return mismatch(s, result, *a, *b);
  return illegal(s, result, is_numeric(a->type) ? *b : *a);
}

}  // namespace

// Besides numbers, `+` joins two strings or two blobs.
int32_t ot_add_any(ObThis* s, OT_EXPR_STACK_SLOT& result, OBDATA a, OBDATA b) {
  const bool joined = a.type == b.type && (a.type == type_string || a.type == type_blob);
  if (!joined || a.is_array() || b.is_array()) return arithmetic(s, result, Math::add, a, b);
  result.node = a.type == type_string ? ot_string_cat(s, a, b) : ot_binary_cat(s, a, b);
  return 1;
}
int32_t ot_sub_any(ObThis* s, OT_EXPR_STACK_SLOT& result, OBDATA a, OBDATA b) {
  return arithmetic(s, result, Math::sub, a, b);
}
int32_t ot_mul_any(ObThis* s, OT_EXPR_STACK_SLOT& result, OBDATA a, OBDATA b) {
  return arithmetic(s, result, Math::mul, a, b);
}
int32_t ot_div_any(ObThis* s, OT_EXPR_STACK_SLOT& result, OBDATA a, OBDATA b) {
  return arithmetic(s, result, Math::div, a, b);
}
int32_t ot_mod_any(ObThis* s, OT_EXPR_STACK_SLOT& result, OBDATA a, OBDATA b) {
  return arithmetic(s, result, Math::mod, a, b);
}
int32_t ot_pow_any(ObThis* s, OT_EXPR_STACK_SLOT& result, OBDATA a, OBDATA b) {
  return arithmetic(s, result, Math::pow, a, b);
}
int32_t ot_min_any(ObThis* s, OT_EXPR_STACK_SLOT& result, OBDATA a, OBDATA b) {
  return arithmetic(s, result, Math::min, a, b);
}
int32_t ot_max_any(ObThis* s, OT_EXPR_STACK_SLOT& result, OBDATA a, OBDATA b) {
  return arithmetic(s, result, Math::max, a, b);
}

// ---- One operand. The result keeps its type.

namespace {

enum class Unary { neg, abs, ceiling };

Decimal ceiling(const Decimal& x) {
  Decimal whole{};
  dec_truncate(whole, x, 0);
  if (dec_compare(whole, x) < 0) dec_add(whole, whole, dec_from_longlong(1));
  return whole;
}

double floating_unary(Unary op, double x) {
  switch (op) {
    case Unary::neg: return -x;
    case Unary::abs: return std::fabs(x);
    default: return std::ceil(x);
  }
}

OBDATA unary_value(Unary op, const OBDATA& a, Decimal& room) {
  switch (a.type) {
    case type_real: return node_real(float(floating_unary(op, a.real())));
    case type_double: return node_double(floating_unary(op, a.d));
    case type_decimal: {
      const Decimal x = decimal_of(a);
      if (op == Unary::neg) room = dec_neg(x);
      else room = op == Unary::abs ? dec_abs(x) : ceiling(x);
      return node_decimal(&room, mark_borrowed);
    }
    default: {
      const int64_t x = ot_get_longlong_value(a);
      const bool negate = op == Unary::neg || (op == Unary::abs && x < 0);
      return convert_number(node_longlong(negate ? int64_t(0 - uint64_t(x)) : x), a.type, room);
    }
  }
}

Answer unary(ObThis* s, OT_EXPR_STACK_SLOT& result, Unary op, OBDATA operand) {
  const OwnedOperand a(s, operand);
  if (a->is_array()) return no_result(result, rt_error(s, err_any_array));
  if (!is_numeric(a->type)) return illegal(s, result, *a);
  Decimal room{};
  if (a->is_null()) return give(result, null_if(true, zero(a->type, room)));
  return give(result, unary_value(op, *a, room));
}

Answer step(ObThis* s, OBDATA& place, int by) {
  if (place.is_array()) return rt_error(s, err_any_array);
  if (place.is_null()) return 1;
  if (!is_numeric(place.type)) return rt_error(s, err_any_illegal, name_of(s, place));
  OT_EXPR_STACK_SLOT next;
  Answer answer = 1;
  switch (place.type) {
    case type_real: next.node = node_real(place.real() + float(by)); break;  // may become infinite without an error
    case type_double:
    case type_decimal: answer = math(s, next, Math::add, place, node_integer(int16_t(by))); break;
    default: {
      const int64_t value = int64_t(uint64_t(ot_get_longlong_value(place)) + uint64_t(int64_t(by)));
      next.node = convert_number(node_longlong(value), place.type, next.payload);
    }
  }
  if (!answer) return answer;
  if (place.type == type_decimal) ot_assign_lvalue_dec(s, place, decimal_of(next.node));
  else place.u = next.node.u;
  return 1;
}

}  // namespace

int32_t ot_neg_any(ObThis* s, OT_EXPR_STACK_SLOT& result, OBDATA a) { return unary(s, result, Unary::neg, a); }
int32_t ot_abs_any(ObThis* s, OT_EXPR_STACK_SLOT& result, OBDATA a) { return unary(s, result, Unary::abs, a); }
int32_t ot_ceiling_any(ObThis* s, OT_EXPR_STACK_SLOT& result, OBDATA a) { return unary(s, result, Unary::ceiling, a); }
int32_t ot_incr_any(ObThis* s, OBDATA& place) { return step(s, place, 1); }
int32_t ot_decr_any(ObThis* s, OBDATA& place) { return step(s, place, -1); }

// ---- Comparison

namespace {

// Whether the relation is "equal" or "not equal". Only these work for values that have no order.
bool is_equality(Relation r) { return r == Relation::eq || r == Relation::ne; }

// Compares two numbers in the type in which they would be added. A decimal that was made of a double equals it.
Answer compare_any_numbers(OT_EXPR_STACK_SLOT& result, Relation r, const OBDATA& a, const OBDATA& b) {
  const uint16_t type = ot_math_type_convert(a.type, b.type);
  if (type == type_real || type == type_double) {
    const bool real = type == type_real;
    double x = real ? ot_get_float_value(a) : ot_get_double_value(a);
    double y = real ? ot_get_float_value(b) : ot_get_double_value(b);
    const bool has_decimal = a.type == type_decimal || b.type == type_decimal;
    if (has_decimal && !real) ignore_noise(x, y);
    const bool is_no_number = std::isnan(x) || std::isnan(y);  // which differs from everything, even from itself
    if (is_no_number) return give(result, node_boolean(r == Relation::ne));
    return give(result, node_boolean(holds(r, sign_of(x, y))));
  }
  int sign;
  if (type == type_decimal) sign = dec_compare(ot_get_dec_value(a), ot_get_dec_value(b));
  else sign = sign_of(whole_operand(a, type), whole_operand(b, type));
  return give(result, node_boolean(holds(r, sign)));
}

// The types that have an order without being numbers, which ot_type_attr calls 3.
bool is_text_or_time(uint16_t type) { return ot_type_attr(type) == 3; }
bool is_of_characters(const OBDATA& n) { return n.type == type_string || n.type == type_character; }

// Compares operands of which at least one is an array. An array of characters compares with a string as its text does;
// other arrays are only equal or not.
Answer compare_any_arrays(ObThis* s, OT_EXPR_STACK_SLOT& result, Relation r, const OBDATA& a, const OBDATA& b) {
  const auto has_characters = [](const OBDATA& n) { return n.is_array() && n.type == type_character; };
  const auto is_single_string = [](const OBDATA& n) { return !n.is_array() && n.type == type_string; };
  if (a.is_null() || b.is_null()) return give(result, null_if(true, node_boolean(false)));
  const bool characters_and_string =
      (has_characters(a) && is_single_string(b)) || (is_single_string(a) && has_characters(b));
  if (characters_and_string) {
    const int order = compare_text(ot_get_string_value(a), ot_get_string_value(b));
    return give(result, node_boolean(holds(r, order)));
  }
  const bool both_arrays = a.is_array() && b.is_array();
  if (!both_arrays || !is_equality(r)) return give(result, node_boolean(false), rt_error(s, err_any_array));
  bool null = false;
  const bool equal = ot_is_array_eq(s, a.array, b.array, null);
  return give(result, null_if(null, node_boolean(equal == (r == Relation::eq))));
}

bool is_string(const OBDATA& n) { return n.type == type_string && !n.is_array() && !n.is_null(); }

bool compare_texts(Relation r, std::u16string_view a, std::u16string_view b) {
  if (is_equality(r)) return equal_text(a, b) == (r == Relation::eq);  // quicker than the order
  return holds(r, compare_text(a, b));
}

// Compares numbers with numbers, texts with characters, and values of one type. Only some types have an order.
Answer compare(ObThis* s, OT_EXPR_STACK_SLOT& result, Relation r, OBDATA first, OBDATA second) {
  const OwnedOperand a(s, first);
  const OwnedOperand b(s, second);
  if (is_string(*a) && is_string(*b)) return give(result, node_boolean(compare_texts(r, text_of(*a), text_of(*b))));
  if (a->is_array() || b->is_array()) return compare_any_arrays(s, result, r, *a, *b);
  const bool equality = is_equality(r);
  const bool both_numbers = is_numeric(a->type) && is_numeric(b->type);
  const bool both_text = is_of_characters(*a) && is_of_characters(*b);
  const bool same = ot_is_same_type(s, DeclaredType(*a), DeclaredType(*b));
  if (!both_numbers && !both_text && !same) return mismatch(s, result, *a, *b);
  const bool ordered = both_numbers || is_text_or_time(a->type);
  if (!equality && !ordered) return mismatch(s, result, *a, *b);
  if (a->is_null() || b->is_null()) return give(result, null_if(true, node_boolean(false)));
  if (both_numbers) return compare_any_numbers(result, r, *a, *b);
  // Two characters, or a character and a string. Of the string only the first character counts.
  const bool has_character = !same || a->type == type_character;
  if (has_character) {
    const char16_t x = ot_get_char_value(*a);
    const char16_t y = ot_get_char_value(*b);
    return give(result, node_boolean(holds(r, equality ? sign_of(x, y) : compare_char(x, y))));
  }
  if (is_structure(*a) && is_structure(*b)) {  // every variable has its own copy, so the fields are compared
    bool null = false;
    const bool equal = ot_is_struct_eq(s, a->object, b->object, null);
    return give(result, null_if(null, node_boolean(equal == (r == Relation::eq))));
  }
  const bool compares_contents = is_text_or_time(a->type) || a->type == type_blob;
  const int sign = compares_contents ? compare_values(*a, *b) : sign_of(a->u, b->u);
  return give(result, node_boolean(holds(r, sign)));
}

}  // namespace

int32_t ot_eq_any(ObThis* s, OT_EXPR_STACK_SLOT& result, OBDATA a, OBDATA b) {
  return compare(s, result, Relation::eq, a, b);
}
int32_t ot_ne_any(ObThis* s, OT_EXPR_STACK_SLOT& result, OBDATA a, OBDATA b) {
  return compare(s, result, Relation::ne, a, b);
}
int32_t ot_gt_any(ObThis* s, OT_EXPR_STACK_SLOT& result, OBDATA a, OBDATA b) {
  return compare(s, result, Relation::gt, a, b);
}
int32_t ot_lt_any(ObThis* s, OT_EXPR_STACK_SLOT& result, OBDATA a, OBDATA b) {
  return compare(s, result, Relation::lt, a, b);
}
int32_t ot_ge_any(ObThis* s, OT_EXPR_STACK_SLOT& result, OBDATA a, OBDATA b) {
  return compare(s, result, Relation::ge, a, b);
}
int32_t ot_le_any(ObThis* s, OT_EXPR_STACK_SLOT& result, OBDATA a, OBDATA b) {
  return compare(s, result, Relation::le, a, b);
}

// ---- Logic

namespace {

enum class Logic { and_, or_ };

// For operands that aren't boolean, `and` and `or` raise different errors.
Answer logic(ObThis* s, OT_EXPR_STACK_SLOT& result, Logic op, OBDATA first, OBDATA second) {
  const OwnedOperand a(s, first);
  const OwnedOperand b(s, second);
  if (a->is_array() || b->is_array()) return no_result(result, rt_error(s, err_any_array));
  if (a->type != type_boolean || b->type != type_boolean) {
    if (op == Logic::and_) return mismatch(s, result, *a, *b);
    return illegal(s, result, a->type == type_boolean ? *b : *a);
  }
  bool value = a->u || b->u;
  if (op == Logic::and_) value = a->u && b->u;
  return give(result, null_if(a->is_null() || b->is_null(), node_boolean(value)));
}

}  // namespace

int32_t ot_and_any(ObThis* s, OT_EXPR_STACK_SLOT& result, OBDATA a, OBDATA b) {
  return logic(s, result, Logic::and_, a, b);
}
int32_t ot_or_any(ObThis* s, OT_EXPR_STACK_SLOT& result, OBDATA a, OBDATA b) {
  return logic(s, result, Logic::or_, a, b);
}

int32_t ot_not_any(ObThis* s, OT_EXPR_STACK_SLOT& result, OBDATA operand) {
  const OwnedOperand a(s, operand);
  if (a->is_array()) return no_result(result, rt_error(s, err_any_array));
  if (a->type != type_boolean) return illegal(s, result, *a);
  return give(result, null_if(a->is_null(), node_boolean(!a->u)));
}

}  // namespace kx

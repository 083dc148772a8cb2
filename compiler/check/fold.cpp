// Computes constant expressions, with the same results as on the machine. Operations that would fail stay in the code,
// and fail when the script runs.
#include <cmath>

#include "compiler/check/check.h"
#include "platform/number/floating.h"
#include "runtime/values/relation.h"
#include "runtime/values/values.h"

namespace kx::compiler {

namespace {

// The low bits of a whole number, which a variable of that type keeps.
int64_t cut(int64_t value, uint16_t type) {
  switch (type) {
    case type_integer: return int16_t(value);
    case type_uint: return uint16_t(value);
    case type_long: return int32_t(value);
    case type_ulong: return uint32_t(value);
    default: return value;
  }
}

bool is_whole(uint16_t type) { return Type(type).is_whole(); }

double as_double(const Constant& c) {
  if (c.type.id == type_decimal) return dec_to_double(c.decimal);
  return is_whole(c.type.id) ? double(c.whole) : c.real;
}

template <class T>
int order(const T& a, const T& b) {
  if (a < b) return -1;
  return a > b ? 1 : 0;
}

// The order of two numbers that have both been converted to `type`.
int order_as(uint16_t type, const Constant& a, const Constant& b) {
  if (type == type_decimal) return dec_compare(a.decimal, b.decimal);
  return is_whole(type) ? order(a.whole, b.whole) : order(a.real, b.real);
}

// False when the number is too large for the type. Whole numbers lose their high bits instead, as in the machine.
bool convert_number(Constant& number, const Type& to) {
  if (is_whole(to.id)) {
    if (number.type.id == type_decimal) number.whole = dec_to_longlong(number.decimal);
    else if (!is_whole(number.type.id)) number.whole = ot_get_longlong_value(node_double(number.real));
    number.whole = cut(number.whole, to.id);
    return true;
  }
  if (to.id == type_decimal) {
    bool fits = true;
    if (is_whole(number.type.id)) number.decimal = dec_from_longlong(number.whole);
    else if (number.type.id == type_real) fits = dec_from_real(number.decimal, float(number.real));
    else if (number.type.id == type_double) fits = dec_from_double(number.decimal, without_noise(number.real));
    return fits && (to.places == any_places || dec_round(number.decimal, number.decimal, to.places));
  }
  number.real = as_double(number);
  if (to.id == type_real) number.real = float(number.real);
  return std::isfinite(number.real);
}

}  // namespace

bool Checker::convert(Constant& constant, const Type& to) {
  if (constant.type.is_array || to.is_array) return false;
  if (constant.type.is_numeric() && to.is_numeric()) {
    if (!convert_number(constant, to)) return false;
  } else if (constant.type.id == type_string && to.id == type_character) {
    constant.whole = constant.text.empty() ? 0 : constant.text[0];
  } else if (constant.type.id == type_character && to.id == type_string) {
    const char16_t character = char16_t(constant.whole);
    constant.text = arena_.text({&character, character ? 1u : 0u});
  } else if (!constant.type.same_class(to)) {
    return false;
  }
  constant.type = to;
  return true;
}

void Checker::fold(Expr*& e) {
  if (!e->left->constant) return;
  if (e->right && !e->right->constant) return;
  Constant result;
  result.type = e->type;
  if (compute(*e, result)) e = literal(e->place, result);
}

// False when the machine has to compute the operation.
bool Checker::compute(const Expr& e, Constant& result) {
  const Constant& a = *e.left->constant;
  if (e.kind == Expr::invert) {
    result.whole = !a.whole;
    return true;
  }
  if (e.kind == Expr::negate) {
    if (!a.type.is_numeric()) return false;
    // Of these three numbers, only the one that belongs to the type counts. The whole number is negated as an unsigned
    // one, since the negative of the lowest number would overflow.
    result.whole = cut(-uint64_t(a.whole), e.type.id);
    result.real = -a.real;
    result.decimal = dec_neg(a.decimal);
    return true;
  }
  const Constant& b = *e.right->constant;
  if (e.op == Op::both) {
    result.whole = a.whole && b.whole;
    return true;
  }
  if (e.op == Op::either) {
    result.whole = a.whole || b.whole;
    return true;
  }
  if (a.type.is_numeric() && b.type.is_numeric()) return fold_numbers(e.op, a, b, result);
  return fold_others(e.op, a, b, result);
}

// Both numbers are converted to the type in which the machine would compute.
bool Checker::fold_numbers(Op op, const Constant& left, const Constant& right, Constant& result) {
  Constant a = left;
  Constant b = right;
  uint16_t type = promoted(a.type.id, b.type.id);
  if (op == Op::divide && is_whole(type)) type = type_double;
  if (!convert(a, type) || !convert(b, type)) return false;
  if (is_comparison(op)) {
    result.whole = comparison_holds(op, order_as(type, a, b));
    return true;
  }
  // The machine computes powers that are no number or very large, and those with a very large exponent.
  if (op == Op::power) {
    const double exponent = as_double(b);
    const double power = std::pow(as_double(a), exponent);
    if (std::isnan(power) || std::fabs(power) >= 0x1p63) return false;
    if (std::fabs(exponent) >= 0x1p31) return false;
  }
  if (type == type_decimal) {
    switch (op) {
      case Op::add: return dec_add(result.decimal, a.decimal, b.decimal);
      case Op::subtract: return dec_sub(result.decimal, a.decimal, b.decimal);
      case Op::multiply: return dec_mul(result.decimal, a.decimal, b.decimal);
      case Op::divide: return dec_div(result.decimal, a.decimal, b.decimal);
      default: return dec_pow(result.decimal, a.decimal, b.decimal);  // power
    }
  }
  if (is_whole(type)) {
    const uint64_t x = uint64_t(a.whole);  // these may overflow, as they do in the machine
    const uint64_t y = uint64_t(b.whole);
    switch (op) {
      case Op::add: result.whole = int64_t(x + y); break;
      case Op::subtract: result.whole = int64_t(x - y); break;
      case Op::multiply: result.whole = int64_t(x * y); break;
      default: result.whole = std::llround(std::pow(double(a.whole), double(b.whole)));  // power
    }
    result.whole = cut(result.whole, type);
    return true;
  }
  switch (op) {
    case Op::add: result.real = a.real + b.real; break;
    case Op::subtract: result.real = a.real - b.real; break;
    case Op::multiply: result.real = a.real * b.real; break;
    case Op::divide:
      if (b.real == 0) return false;
      result.real = a.real / b.real;
      break;
    default: result.real = std::pow(a.real, b.real);  // power
  }
  if (type == type_real) result.real = float(result.real);
  return std::isfinite(result.real);
}

// Joins texts, and compares booleans and enumerated values. Texts are compared by the machine, since their order
// depends on the user's language.
bool Checker::fold_others(Op op, const Constant& left, const Constant& right, Constant& result) {
  Constant a = left;
  Constant b = right;
  if (op != Op::add) {
    if (!a.type.enumerated && !a.type.is_boolean()) return false;
    result.whole = comparison_holds(op, order(a.whole, b.whole));
    return true;
  }
  if (!convert(a, type_string) || !convert(b, type_string)) return false;
  result.text = arena_.text(std::u16string(a.text) + std::u16string(b.text));
  return true;
}

}  // namespace kx::compiler

// Arithmetic on decimals and any values, and powers. Plain numbers are added and multiplied in the loop itself.
#include <cfloat>
#include <cmath>

#include "runtime/engine/handlers/handlers.h"
#include "runtime/model/error.h"
#include "runtime/values/values.h"

namespace kx {
namespace {

// Whether one of the two operands is null, which makes the result null.
bool nulls(const Slot* top) { return top[-1].node.is_null() || top[-2].node.is_null(); }

int32_t put_decimal(Slot& slot, const Decimal& value, bool null) {
  slot.set_decimal(value);
  if (null) slot.node.flags |= flag_null;
  return 1;
}

// The decimal in a slot; 0 when there is none.
Decimal decimal_at(const Slot& slot) { return is_single(slot.node, type_decimal) ? decimal_of(slot.node) : Decimal{}; }

// ---- Decimals

template <bool (*operation)(Decimal&, const Decimal&, const Decimal&)>
int32_t decimal(ObThis* s, Slot* top, const uint16_t*) {
  if (nulls(top)) return put_decimal(top[-2], {}, /*null=*/true);
  Decimal result{};
  const bool fits = operation(result, decimal_at(top[-2]), decimal_at(top[-1]));
  put_decimal(top[-2], result, /*null=*/false);
  if (fits) return 1;
  return rt_error(s, err_overflow);
}

// A negative number has only whole powers. The exponent must fit into a long.
bool has_power(double base, double exponent) {
  const bool negative = base < 0;
  const bool whole = std::fabs(exponent) < 0x1p31 && exponent == std::trunc(exponent);
  return !negative || whole;
}

int32_t power_decimal(ObThis* s, Slot* top, const uint16_t* op) {
  if (nulls(top) || has_power(dec_to_double(decimal_at(top[-2])), dec_to_double(decimal_at(top[-1]))))
    return decimal<dec_pow>(s, top, op);
  put_decimal(top[-2], {}, /*null=*/false);
  return rt_error(s, err_negative_power);
}

// ---- Powers

// To the nearest whole number, halves away from 0; the lowest number when it is too large.
int64_t rounded(double v) {
  v = v < 0 ? std::ceil(v - 0.5) : std::floor(v + 0.5);
  return std::fabs(v) < 0x1p63 ? int64_t(v) : INT64_MIN;
}

template <class T, uint16_t type>
int32_t power_whole(ObThis*, Slot* top, const uint16_t*) {
  const int64_t result = rounded(std::pow(double(T(top[-2].node.u)), double(T(top[-1].node.u))));
  const uint64_t word = std::make_unsigned_t<T>(result);
  const uint16_t null = nulls(top) ? flag_null : 0;
  top[-2].node = make_node(word, flags_of_type(type) | null, type);
  return 1;
}

// After an error the result is 0. Unlike power_double(), this takes infinity for an overflow, too.
int32_t power_real(ObThis* s, Slot* top, const uint16_t*) {
  const double base = top[-2].node.real();
  const double exponent = top[-1].node.real();
  const bool null = nulls(top);
  top[-2].node = node_real(0);
  if (null) {
    top[-2].node.flags |= flag_null;
    return 1;
  }
  if (!has_power(base, exponent)) return rt_error(s, err_negative_power);
  const double result = std::pow(base, exponent);
  if (std::fabs(result) >= FLT_MAX) return rt_error(s, err_overflow);
  top[-2].node = node_real(float(result));
  return 1;
}

int32_t power_double(ObThis* s, Slot* top, const uint16_t*) {
  const double base = top[-2].node.d;
  const double exponent = top[-1].node.d;
  const bool null = nulls(top);
  top[-2].node = node_double(0);
  if (null) {
    top[-2].node.flags |= flag_null;
    return 1;
  }
  if (!has_power(base, exponent)) return rt_error(s, err_negative_power);
  const double result = std::pow(base, exponent);
  top[-2].node = node_double(result);
  // Infinity is no error: plain operators only object to the very largest number (store_large).
  if (result == DBL_MAX) return rt_error(s, err_overflow);
  return 1;
}

}  // namespace

void add_arithmetic_handlers(Handler* by_opcode) {
#define OP KX_ADD_HANDLER
#define IN_ARITHMETIC(...) __VA_ARGS__
#include "runtime/engine/opcodes.inc"
}

}  // namespace kx

// Decimals: exact numbers in 16 bytes. They have up to 28 digits, not counting zeros in front, and 0 to 30 places
// after the point.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace kx {

using uint128 = unsigned __int128;

inline constexpr int max_decimal_places = 30;
// 28 nines, written as 19 and 9 since there are no literals of 128 bits.
inline constexpr uint128 max_decimal_digits = uint128(9'999'999'999'999'999'999u) * 1'000'000'000 + 999'999'999;

// Scripts, libraries and peers see these 16 bytes: u16 sign (bit 15) and bits 80 to 94 of the digits, u16 places, bits
// 0 to 79 of the digits, u16 0. `Decimal{}` is 0. A number keeps its places: 12.50 equals 12.5, but is stored with both
// places.
struct Decimal {
  uint64_t head;  // sign, high digits and places, then bits 0 to 31 of the digits
  uint64_t tail;  // bits 32 to 79 of the digits

  bool negative() const { return head & 0x8000; }
  int places() const { return int(head >> 16 & 0xFFFF); }
  // The number without its sign and point: 1250 for 12.50.
  uint128 digits() const { return uint128(head & 0x7FFF) << 80 | uint128(tail & 0xFFFF'FFFF'FFFF) << 32 | head >> 32; }
  bool is_zero() const { return ((head & ~uint64_t(0xFFFF'8000)) | tail) == 0; }

  static Decimal make(bool negative, int places, uint128 digits) {
    const uint64_t low = uint64_t(digits);
    const uint64_t high = uint64_t(digits >> 64);
    return {low << 32 | uint64_t(places) << 16 | uint64_t(negative && digits != 0) << 15 | high >> 16,
            low >> 32 | (high & 0xFFFF) << 32};
  }
};
static_assert(sizeof(Decimal) == 16);

// Whether 16 bytes from outside (a blob, a library, a peer) are a decimal. Calculating with other bytes gives nonsense,
// but does no harm.
bool dec_valid(const Decimal& value);

namespace detail {  // for operands of any size
bool dec_add_any(Decimal& result, const Decimal& a, const Decimal& b);
bool dec_sub_any(Decimal& result, const Decimal& a, const Decimal& b);
bool dec_mul_any(Decimal& result, const Decimal& a, const Decimal& b);
int dec_compare_any(const Decimal& a, const Decimal& b);
bool dec_round_any(Decimal& result, const Decimal& value, int places, bool half_up);

// A decimal as one number: the digits lie above 32 bits that tell the sign and the places. This holds only for digits
// below 2^80, since further bits would lie among those 32 bits.
inline uint128 packed(const Decimal& value) { return uint128(value.tail) << 64 | value.head; }
inline Decimal unpacked(uint128 value) { return {uint64_t(value), uint64_t(value >> 64)}; }
constexpr uint128 packed_digits = ~uint128(0xFFFF'FFFF);  // where the digits are in a packed number

// Whether both numbers have digits below 2^62, and the same sign and places, as nearly all amounts that somebody adds.
// Then the packed numbers can be added as they are, if one of them leaves out its sign and places.
inline bool alike(const Decimal& a, const Decimal& b) {
  return uint32_t(a.head) == uint32_t(b.head) && (a.head & 0x7FFF) == 0 && (a.tail | b.tail) >> 30 == 0;
}
// The quick ways to add and subtract. False, and nothing done, when the operands aren't alike.
inline bool add_alike(Decimal& result, const Decimal& a, const Decimal& b) {
  if (!alike(a, b)) return false;
  result = unpacked(packed(a) + (packed(b) & packed_digits));
  return true;
}
inline bool subtract_alike(Decimal& result, const Decimal& a, const Decimal& b) {
  // If `a` is smaller than `b`, the sign changes, and if both are equal, it goes, since 0 has none.
  if (!alike(a, b) || packed(a) <= packed(b)) return false;
  result = unpacked(packed(a) - (packed(b) & packed_digits));
  return true;
}
}  // namespace detail

// ---- Arithmetic. When the result would have more than 28 digits before the point, the functions answer false, and the
// result is 0. Digits after the point that don't fit are rounded away, halves away from zero. `result` may be one of
// the operands.

inline bool dec_add(Decimal& result, const Decimal& a, const Decimal& b) {
  return detail::add_alike(result, a, b) || detail::dec_add_any(result, a, b);
}
inline bool dec_sub(Decimal& result, const Decimal& a, const Decimal& b) {
  return detail::subtract_alike(result, a, b) || detail::dec_sub_any(result, a, b);
}
inline bool dec_mul(Decimal& result, const Decimal& a, const Decimal& b) {
  // The quick way is for operands whose digits fit into a word, as nearly all do, and for a product that needn't be
  // rounded.
  constexpr uint64_t limit = uint64_t(max_decimal_digits >> 64);
  const uint128 product = uint128(a.tail << 32 | a.head >> 32) * (b.tail << 32 | b.head >> 32);
  const int places = a.places() + b.places();
  // One condition finds all other cases, since that is quicker: an operand with further digits, and a product or places
  // beyond the limit.
  if (((a.head | b.head) & 0x7FFF) != 0 || (a.tail | b.tail) >> 32 != 0 || uint64_t(product >> 64) >= limit ||
      places > max_decimal_places)
    return detail::dec_mul_any(result, a, b);
  result = Decimal::make(a.negative() != b.negative(), places, product);
  return true;
}
bool dec_div(Decimal& result, const Decimal& a, const Decimal& b);  // false also for b = 0
bool dec_mod(Decimal& result, const Decimal& a, const Decimal& b);  // with the sign of a; false for b = 0
// Each digit of the result is right. It has up to 28 digits for a whole exponent, and 18 for any other, or all that
// stand before the point. False also when there is no real result.
bool dec_pow(Decimal& result, const Decimal& a, const Decimal& b);

// Rounds or cuts a number to exactly so many places. If the number has fewer places, zeros are appended as far as there
// is room. False unless `places` is 0 to 30.
inline bool dec_round(Decimal& result, const Decimal& value, int places) {
  if (value.places() != places) return detail::dec_round_any(result, value, places, /*half_up=*/true);
  result = value;
  return true;
}
inline bool dec_truncate(Decimal& result, const Decimal& value, int places) {
  return detail::dec_round_any(result, value, places, /*half_up=*/false);
}

inline int dec_compare(const Decimal& a, const Decimal& b) {  // -1, 0, 1
  if (!detail::alike(a, b) || a.negative()) return detail::dec_compare_any(a, b);
  const uint128 x = detail::packed(a);
  const uint128 y = detail::packed(b);
  return (x > y) - (x < y);
}
inline const Decimal& dec_min(const Decimal& a, const Decimal& b) { return dec_compare(a, b) < 0 ? a : b; }
inline const Decimal& dec_max(const Decimal& a, const Decimal& b) { return dec_compare(a, b) > 0 ? a : b; }
inline Decimal dec_neg(const Decimal& value) {
  return {value.is_zero() ? value.head : value.head ^ 0x8000, value.tail};
}
inline Decimal dec_abs(const Decimal& value) { return {value.head & ~uint64_t(0x8000), value.tail}; }

// ---- convert.cpp

// This is for all types of whole numbers, since an int64_t can hold each of their values.
inline Decimal dec_from_longlong(int64_t value) {
  const uint64_t digits = value < 0 ? 0 - uint64_t(value) : uint64_t(value);  // the lowest number has no -value
  return Decimal::make(value < 0, /*places=*/0, digits);
}
// The decimal that people would write for the number: 0.1, not 0.1000000000000000055. False when it doesn't fit.
bool dec_from_double(Decimal& result, double value);
bool dec_from_real(Decimal& result, float value);
// The text may have blanks around, a sign, digits with or without a point, and an exponent. False for any other text,
// and for a number that doesn't fit.
bool dec_from_string(Decimal& result, std::u16string_view text);
bool dec_from_string(Decimal& result, std::string_view text);  // a text from a peer may end in a NUL

// Fractions are cut off. Of a number that is too large only the low 64 bits are kept, as the smaller types keep their
// low bits.
int64_t dec_to_longlong(const Decimal& value);
double dec_to_double(const Decimal& value);
float dec_to_real(const Decimal& value);
// The text has all places: "12.50", "-0.05".
std::u16string dec_to_string(const Decimal& value);
std::string dec_to_ascii(const Decimal& value);

}  // namespace kx

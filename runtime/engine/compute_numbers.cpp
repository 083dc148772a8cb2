// What instructions do with decimals, and with some doubles and longs.
//
// This code was shaped by measurements: the usual cases are inline and come first, the others are in functions of their
// own. Most numbers of a business are so short that their digits fit into one word of 64 bits. The functions in
// detail:: tell that, and read the word (platform/number/wide.h).
#include "runtime/engine/compute_numbers.h"

#include <algorithm>
#include <cmath>

#include "platform/number/wide.h"
#include "runtime/engine/handlers/handlers.h"
#include "runtime/values/values.h"

namespace kx {
namespace {

static_assert(flag_null == 1);  // so a bool can be added to the flags of a node

// Makes the slot a value of the decimal that already lies in it. Answers that there was no error, like a
// NumberFunction.
uint32_t put(Slot& slot, bool null = false) {
  const uint64_t meta = decimal_meta | null;
  slot.node.dec = &slot.payload;
  std::memcpy(&slot.node.flags, &meta, sizeof meta);
  return 0;
}
uint32_t put_null(Slot& slot) {
  slot.payload = {};
  return put(slot, /*null=*/true);
}
bool has_null(const OBDATA& x, const OBDATA& y) { return (x.flags | y.flags) & flag_null; }

// Makes a decimal of a number that is_decimal doesn't take. Longs are the most common, so they come first.
[[gnu::noinline]] void convert(const OBDATA& n, Decimal& room) {
  if (n.type == type_long && !n.is_array() && !n.is_reference()) {
    room = dec_from_longlong(int32_t(n.u));
    return;
  }
  if (n.is_array() || n.is_reference()) room = {};  // these are no numbers
  else if (n.type == type_decimal) room = decimal_of(n);
  else room = ot_get_dec_value(n);
}
// An operand as a decimal: where it lies, or what has been made of it in `room`.
[[gnu::always_inline]] inline const Decimal& decimal(const OBDATA& n, Decimal& room) {
  if (is_decimal(n)) [[likely]]
    return *n.dec;
  convert(n, room);
  return room;
}

// ---- Decimals

// scales[n] moves the point by n places.
constexpr uint64_t scales[] = {1, 10, 100, 1000, 10'000, 100'000, 1'000'000};

// The digits of two decimals, brought to the same number of places: that of the decimal that has more. Nearly all
// numbers of a business are short enough for that.
struct Aligned {
  Aligned(const Decimal& a, const Decimal& b) : places(std::max(a.places(), b.places())) {
    const size_t more_for_a = size_t(places - a.places());
    const size_t more_for_b = size_t(places - b.places());
    constexpr uint64_t limit = uint64_t(1) << 62;  // the sum of two such numbers fits into a word
    // This is one expression, since every sum of two prices comes here, and compilers make longer code of several.
    fits = detail::is_word(a) && detail::is_word(b) && more_for_a < std::size(scales) &&
           more_for_b < std::size(scales) && !__builtin_mul_overflow(detail::word_of(a), scales[more_for_a], &x) &&
           !__builtin_mul_overflow(detail::word_of(b), scales[more_for_b], &y) && (x | y) < limit;
  }
  const int places;
  uint64_t x;  // the digits of `a`, with zeros behind if `b` has more places
  uint64_t y;  // the digits of `b`, with zeros behind if `a` has more places
  bool fits;   // false: too many digits for this, and x and y mean nothing
};
int64_t with_sign(uint64_t digits, bool negative) { return negative ? -int64_t(digits) : int64_t(digits); }

using Operation = bool(Decimal&, const Decimal&, const Decimal&);

// The long half of `calculate`, for numbers that aren't decimals yet or not simple. `simple` is the quick way, and
// answers false when the operands are too long for it; `operation` takes all.
template <Operation simple, Operation operation>
[[gnu::noinline]] uint32_t calculate_slowly(const OBDATA& x, const OBDATA& y, Slot& result) {
  if (has_null(x, y)) return put_null(result);
  Decimal a;
  Decimal b;
  const Decimal &left = decimal(x, a), &right = decimal(y, b);
  const bool fits = simple(result.payload, left, right) || operation(result.payload, left, right);
  put(result);
  return fits ? 0 : uint32_t(err_overflow);
}

template <Operation simple, Operation operation>
uint32_t calculate(const OBDATA& x, const OBDATA& y, int, Slot& result) {
  if (is_decimal(x) && is_decimal(y) && simple(result.payload, *x.dec, *y.dec)) [[likely]]
    return put(result);
  return calculate_slowly<simple, operation>(x, y, result);
}

// For numbers with different places or signs.
template <bool subtract>
[[gnu::noinline]] bool add_aligned(Decimal& result, const Decimal& a, const Decimal& b) {
  const Aligned both(a, b);
  if (!both.fits) return false;
  const int64_t sum = with_sign(both.x, a.negative()) + with_sign(both.y, b.negative() != subtract);
  result = detail::from_word(sum < 0, both.places, uint64_t(std::abs(sum)));
  return true;
}

// Numbers that are alike, with the same sign and places, have the quickest way.
template <bool subtract>
[[gnu::always_inline]] inline bool add(Decimal& result, const Decimal& a, const Decimal& b) {
  const bool done = subtract ? detail::subtract_alike(result, a, b) : detail::add_alike(result, a, b);
  return done || add_aligned<subtract>(result, a, b);
}

// Multiplies the digits of two decimals. False when the product doesn't fit into a word; that of two prices does.
[[gnu::always_inline]] inline bool multiply_words(uint64_t& product, const Decimal& a, const Decimal& b) {
  return detail::is_word(a) && detail::is_word(b) && a.places() + b.places() <= max_decimal_places &&
         !__builtin_mul_overflow(detail::word_of(a), detail::word_of(b), &product);
}
[[gnu::always_inline]] inline bool multiply(Decimal& result, const Decimal& a, const Decimal& b) {
  uint64_t product;
  if (!multiply_words(product, a, b)) [[unlikely]]
    return false;
  result = detail::from_word(a.negative() != b.negative(), a.places() + b.places(), product);
  return true;
}

uint32_t divide(const OBDATA& x, const OBDATA& y, int, Slot& result) {
  if (has_null(x, y)) [[unlikely]]
    return put_null(result);
  Decimal a;
  Decimal b;
  const Decimal& divisor = decimal(y, b);
  const bool by_zero = divisor.is_zero();
  const bool fits = dec_div(result.payload, decimal(x, a), divisor);
  put(result);
  if (fits) return 0;
  return by_zero ? err_divide_by_zero : err_overflow;
}

uint32_t remainder(const OBDATA& x, const OBDATA& y, int, Slot& result) {
  if (has_null(x, y)) [[unlikely]]
    return put_null(result);
  Decimal a;
  Decimal b;
  const bool fits = dec_mod(result.payload, decimal(x, a), decimal(y, b));
  put(result);
  return fits ? 0 : uint32_t(err_divide_by_zero);
}

// `min` and `max`: one of the two operands.
template <const Decimal& (*choose)(const Decimal&, const Decimal&)>
uint32_t pick(const OBDATA& x, const OBDATA& y, int, Slot& result) {
  if (has_null(x, y)) [[unlikely]]
    return put_null(result);
  Decimal a;
  Decimal b;
  copy_decimal(result.payload, choose(decimal(x, a), decimal(y, b)));
  return put(result);
}

// A function of one decimal. With as_it_is it only makes a decimal of any number.
Decimal as_it_is(const Decimal& value) { return value; }

template <Decimal (*change)(const Decimal&)>
uint32_t change_one(const OBDATA& x, const OBDATA&, int, Slot& result) {
  if (x.is_null()) [[unlikely]]
    return put_null(result);
  Decimal room;
  const Decimal value = change(decimal(x, room));
  copy_decimal(result.payload, value);
  return put(result);
}

template <uint16_t orders>
uint32_t compare(const OBDATA& x, const OBDATA& y, int, Slot& result) {
  const uint16_t order = order_of(x, y);
  result.node = node_boolean(order & orders);
  if (order == is_null) result.node.flags |= flag_null;
  return 0;
}

// ---- Rounding. With `half_up` to the nearest number, halves away from zero; else the places behind are cut off.

// Whether a fraction, from 0 to 1, lies so close in front of an edge, where the result changes, that the noise of a
// calculation could have brought it there (without_noise).
template <bool half_up>
bool is_at_edge(double fraction) {
  constexpr double close = 0x1p-10;
  constexpr double edge = half_up ? 0.5 : 1;
  return fraction < edge && fraction > edge - close;
}

// Rounds a double itself instead of the decimal that it would become. The two differ by so little that it only matters
// at an edge. False there, and for large numbers or many places.
template <bool half_up>
bool round_double(Decimal& result, double value, int places) {
  if (size_t(places) > 4) return false;
  const double scaled = std::fabs(value) * double(int32_t(scales[places]));
  if (!(scaled < 0x1p40)) return false;  // or too few of its 53 bits would be left for the fraction
  const uint64_t whole = uint64_t(int64_t(scaled));
  const double rest = scaled - double(whole);
  if (is_at_edge<half_up>(rest)) return false;
  result = Decimal::make(value < 0, places, whole + (half_up && rest >= 0.5));
  return true;
}

// Rounds digits that fit into a word. `from` is how many places the number has, `places` how many it is to get. False
// when `places` is larger than `from`, or much smaller.
template <bool half_up>
bool round_word(Decimal& result, bool negative, int from, uint64_t digits, int places) {
  if (size_t(from - places) >= std::size(scales)) return false;  // as a size_t, a negative number is very large
  const uint64_t scale = scales[from - places];
  const uint64_t whole = digits / scale;
  const uint64_t rest = digits - whole * scale;
  result = detail::from_word(negative, places, whole + (half_up && rest * 2 >= scale));
  return true;
}

template <bool half_up>
void round(Decimal& result, const OBDATA& x, int places) {
  if (is_single(x, type_double) && round_double<half_up>(result, x.d, places)) return;
  Decimal room;
  const Decimal& value = decimal(x, room);
  if (value.places() == places) return copy_decimal(result, value);
  const bool word = detail::is_word(value);
  if (!word || !round_word<half_up>(result, value.negative(), value.places(), detail::word_of(value), places))
    detail::dec_round_any(result, value, places, half_up);
}

template <bool half_up>
uint32_t rounded(const OBDATA& x, const OBDATA&, int places, Slot& result) {
  if (x.is_null()) [[unlikely]]
    return put_null(result);
  round<half_up>(result.payload, x, places);
  return put(result);
}

// A quotient that is rounded at once. A division would first round it to 28 digits. That makes no difference as long as
// the operands are so small that no quotient lies closer to an edge than such a step.
template <bool half_up>
bool round_quotient(Decimal& result, const Decimal& a, const Decimal& b, int places) {
  const int scale = places + b.places() - a.places();
  // The digits of both, if they are small: the lowest 32 bits are the upper half of `head`, and `tail` has the next.
  uint64_t divisor = b.head >> 32;
  uint64_t dividend = a.tail << 32 | a.head >> 32;
  // `a` has at most 40 bits and `b` 32: with up to six zeros behind, both still fit into a word. The lowest 15 bits of
  // `head` are the highest digits, so these must be 0.
  const bool small = ((a.head | b.head) & 0x7FFF) == 0 && a.tail < 1 << 8 && b.tail == 0;
  if (!small || !divisor || size_t(std::abs(scale)) >= std::size(scales)) return false;
  const int most_places = scale < 0 ? 7 : 10;  // with more, a quotient could lie too close to an edge
  if (places > most_places) return false;
  if (scale < 0) divisor *= scales[-scale];
  else dividend *= scales[scale];
  const uint64_t quotient = dividend / divisor;
  const uint64_t rest = dividend - quotient * divisor;
  result = Decimal::make(a.negative() != b.negative(), places, quotient + (half_up && rest * 2 >= divisor));
  return true;
}

template <bool half_up>
uint32_t rounded_quotient(const OBDATA& x, const OBDATA& y, int places, Slot& result) {
  if (has_null(x, y)) [[unlikely]]
    return put_null(result);
  Decimal a;
  Decimal b;
  if (round_quotient<half_up>(result.payload, decimal(x, a), decimal(y, b), places)) return put(result);
  const uint32_t error = divide(x, y, 0, result);
  rounded<half_up>(result.node, result.node, places, result);
  return error;
}

template <bool half_up>
uint32_t rounded_product(const OBDATA& x, const OBDATA& y, int places, Slot& result) {
  uint64_t product;
  if (is_decimal(x) && is_decimal(y) && multiply_words(product, *x.dec, *y.dec)) [[likely]] {
    const bool negative = x.dec->negative() != y.dec->negative();
    if (round_word<half_up>(result.payload, negative, x.dec->places() + y.dec->places(), product, places))
      return put(result);
  }
  const uint32_t error = calculate_slowly<multiply, dec_mul>(x, y, result);
  rounded<half_up>(result.node, result.node, places, result);
  return error;
}

// ---- Into other numbers

template <class T, OBDATA (*make)(T)>
OBDATA as(const Decimal& value) {
  if constexpr (std::is_same_v<T, double>) return make(dec_to_double(value));
  else return make(T(dec_to_longlong(value)));
}
template <OBDATA (*convert)(const Decimal&)>
uint32_t from_decimal(const OBDATA& x, const OBDATA&, int, Slot& result) {
  const bool null = x.is_null();
  Decimal room;
  OBDATA n = convert(null ? Decimal{} : decimal(x, room));
  n.flags |= null;
  result.node = n;
  return 0;
}

// A double that is rounded to a whole number needs no decimal for that.
template <class T, OBDATA (*make)(T), bool half_up>
uint32_t rounded_as(const OBDATA& x, const OBDATA&, int places, Slot& result) {
  const bool null = x.is_null();
  const bool to_whole = !places && !null;
  if (to_whole && is_single(x, type_double) && std::fabs(x.d) < 0x1p31) [[likely]] {
    const int64_t cut = int64_t(x.d);  // without the fraction
    const int64_t away = x.d < 0 ? cut - 1 : cut + 1;
    const double rest = std::fabs(x.d - double(cut));
    if (!is_at_edge<half_up>(rest)) {
      result.node = make(T(half_up && rest >= 0.5 ? away : cut));
      return 0;
    }
  }
  Decimal value{};
  if (!null) round<half_up>(value, x, places);
  OBDATA n = as<T, make>(value);
  n.flags |= null;
  result.node = n;
  return 0;
}

// ---- Doubles and longs

template <double (*function)(double)>
uint32_t real(const OBDATA& x, const OBDATA&, int, Slot& result) {
  OBDATA n = node_double(x.is_null() ? 0 : function(x.d));
  n.flags |= x.flags & flag_null;
  result.node = n;
  return 0;
}
uint32_t absolute_long(const OBDATA& x, const OBDATA&, int, Slot& result) {
  const uint32_t v = uint32_t(x.u);
  OBDATA n = node_long(int32_t(int32_t(v) < 0 ? 0 - v : v));  // the lowest number stays
  n.flags |= x.flags & flag_null;
  result.node = n;
  return 0;
}

// `min` and `max` of doubles.
template <const double& (*pick)(const double&, const double&)>
uint32_t choose(const OBDATA& x, const OBDATA& y, int, Slot& result) {
  const bool null = has_null(x, y);
  OBDATA n = node_double(null ? x.d : pick(x.d, y.d));
  n.flags |= null;
  result.node = n;
  return 0;
}

constexpr uint16_t is_other = is_less | is_greater;
constexpr uint16_t isnt_less = is_greater | is_equal;
constexpr uint16_t isnt_greater = is_less | is_equal;

}  // namespace

const NumberFunction to_decimal = change_one<as_it_is>;

// -1, 0 or 1 as is_less, is_equal or is_greater.
static uint16_t as_order(int comparison) { return uint16_t(1 << (comparison + 1)); }

[[gnu::noinline]] static uint16_t order_of_any(const OBDATA& x, const OBDATA& y) {
  if (has_null(x, y)) return is_null;
  Decimal a;
  Decimal b;
  return as_order(dec_compare(decimal(x, a), decimal(y, b)));
}

[[gnu::noinline]] static uint16_t order_of_aligned(const Decimal& x, const Decimal& y) {
  const Aligned both(x, y);
  if (!both.fits) return as_order(dec_compare(x, y));
  const int64_t a = with_sign(both.x, x.negative());
  const int64_t b = with_sign(both.y, y.negative());
  return as_order((a > b) - (a < b));
}

uint16_t order_of(const OBDATA& x, const OBDATA& y) {
  if (!is_decimal(x) || !is_decimal(y)) return order_of_any(x, y);
  if (!detail::alike(*x.dec, *y.dec) || x.dec->negative()) return order_of_aligned(*x.dec, *y.dec);
  // Both have the same sign and places, so the packed numbers differ only in their digits.
  const uint128 a = detail::packed(*x.dec);
  const uint128 b = detail::packed(*y.dec);
  return as_order((a > b) - (a < b));
}

// ---- Storing

// Whether the place has digits of its own, which can be overwritten: in memory of its own, or after it in a slot.
static bool has_own_room(const OBDATA& place) {
  constexpr uint16_t how = style_mask | flag_array | mode_mask;
  if (place.type != type_decimal || (place.flags & how) != style_heap << style_shift) return false;
  if (!place.dec) return false;
  return place.mark == mark_owned || static_cast<const void*>(place.dec) == &place + 1;
}

// Makes the decimal that a double or long becomes in a place with so many decimal places. False for other numbers, for
// many places, and for a double that is hard to round.
static bool make_fitting(Decimal& result, const OBDATA& value, int places) {
  if (size_t(places) >= std::size(scales) || value.is_null()) return false;
  if (is_single(value, type_double)) return round_double<true>(result, value.d, places);
  if (!is_single(value, type_long)) return false;
  const int64_t number = int32_t(value.u);
  result = detail::from_word(number < 0, places, uint64_t(std::abs(number)) * scales[places]);
  return true;
}

// The long half of set_decimal: places that are null or declared with a few places, and other numbers.
[[gnu::noinline]] static bool set_other(OBDATA& place, const OBDATA& value, uint16_t opcode) {
  if (!has_own_room(place)) return false;
  Decimal number;
  if (is_decimal(value)) {
    number = *value.dec;
  } else {
    // A double can't be rounded before it is added: the sum is rounded as a whole.
    if (opcode != SM_ASSIGN_DEC && value.type != type_long) return false;
    if (!make_fitting(number, value, opcode == SM_ASSIGN_DEC ? place.places() : place.dec->places())) return false;
  }
  if (opcode == SM_ASSIGN_DEC) {
    if (place.places() != any_places && place.places() != number.places()) return false;
    copy_decimal(*place.dec, number);
    place.flags &= uint16_t(~flag_null);
    return true;
  }
  if (place.is_null() || place.dec->places() < number.places()) return false;
  if (opcode == SM_ADDASSIGN_DEC) return add<false>(*place.dec, *place.dec, number);
  return opcode == SM_SUBASSIGN_DEC && add<true>(*place.dec, *place.dec, number);
}

// Here are only the most common cases: decimals for a place with as many digits after the point.
bool set_decimal(OBDATA& place, const OBDATA& value, uint16_t opcode) {
  if (has_own_room(place) && !place.is_null() && is_decimal(value)) [[likely]] {
    Decimal& room = *place.dec;
    const Decimal& number = *value.dec;
    if (opcode == SM_ADDASSIGN_DEC && detail::add_alike(room, room, number)) return true;
    if (opcode == SM_SUBASSIGN_DEC && detail::subtract_alike(room, room, number)) return true;
    if (opcode == SM_ASSIGN_DEC && room.places() == number.places()) {
      copy_decimal(room, number);
      return true;
    }
  }
  return set_other(place, value, opcode);
}

uint16_t orders_of(NumberFunction comparison) {
  static constexpr std::pair<NumberFunction, uint16_t> comparisons[] = {
      {compare<is_equal>, is_equal}, {compare<is_other>, is_other},   {compare<is_greater>, is_greater},
      {compare<is_less>, is_less},   {compare<isnt_less>, isnt_less}, {compare<isnt_greater>, isnt_greater},
  };
  for (const auto& [function, orders] : comparisons) {
    if (comparison == function) return orders;
  }
  return 0;
}

NumberComputation rounding_of(std::u16string_view function, int places) {
  if (places < 0 || places > max_decimal_places) return {};
  if (function == u"round") return {rounded<true>, type_decimal};
  if (function == u"truncate") return {rounded<false>, type_decimal};
  return {};
}

// This saves storing the result between the two steps.
NumberFunction joined(NumberFunction first, NumberFunction second) {
  static constexpr NumberFunction pairs[][3] = {
      // first, second, both as one
      {calculate<multiply, dec_mul>, rounded<true>, rounded_product<true>},
      {calculate<multiply, dec_mul>, rounded<false>, rounded_product<false>},
      {divide, rounded<true>, rounded_quotient<true>},
      {divide, rounded<false>, rounded_quotient<false>},
#define AS(T, make)                                                      \
  {rounded<true>, from_decimal<as<T, make>>, rounded_as<T, make, true>}, \
      {rounded<false>, from_decimal<as<T, make>>, rounded_as<T, make, false>},
      AS(int16_t, node_integer) AS(int32_t, node_long) AS(int64_t, node_longlong) AS(double, node_double)
#undef AS
  };
  for (const auto& pair : pairs) {
    if (pair[0] == first && pair[1] == second) return pair[2];
  }
  return nullptr;
}

// Where a row of opcodes.def ends with another word than COMPUTE_NUMBER, the answer is empty.
NumberComputation number_computation_of(uint16_t opcode) {
  switch (opcode) {
#define OP(number, name, operands, takes, leaves, family, facts, how, ...) \
  case name:                                                               \
    return {how __VA_ARGS__};
#define COMPUTE_NUMBER(result, ...) __VA_ARGS__, result
#include "runtime/engine/opcodes.inc"
    default: return {};
  }
}

}  // namespace kx

// Decimal arithmetic: exact in up to 256 bits, then rounded once to 28 digits and 30 places. A "word" has 64 bits.
// Nearly all decimals have so few digits that one word is enough, so the functions try a quick way for these first. The
// speed of all this is measured.
#include "platform/number/number.h"

#include <algorithm>
#include <cmath>

#include "platform/number/wide.h"

namespace kx {
using detail::dec_finish, detail::from_word, detail::is_word, detail::word_of;

namespace {

constexpr int digit_limit = 28;

// A decimal from outside may never have been checked, but its places must stay within the tables.
int safe_places(const Decimal& value) { return std::min(value.places(), max_decimal_places); }

// The number of digits, 0 for 0. A bit is 1233 / 4096 of a digit (the logarithm of 2), so the guess is right or one too
// few. The table of powers tells which.
int count_digits(uint128 value) {
  const int bits = value >> 64 ? 64 + std::bit_width(uint64_t(value >> 64)) : std::bit_width(uint64_t(value));
  const int guess = bits * 1233 >> 12;
  return guess + (value >= powers[guess]);
}

// Drops at least one digit at the end, and tells in `up` whether the dropped digits are a half or more. At most 38
// digits may stay.
uint128 without_end(Wide value, int drop, bool& up) {
  // A word can hold a power of ten with up to 19 zeros.
  for (; drop > 19; drop -= 19) value.divide_by(uint64_t(powers[19]));
  const uint64_t power = uint64_t(powers[drop]);
  const uint64_t rest = value.divide_by(power);
  up = rest >= power / 2;
  return value.low();
}

// For functions that have no result: `result` becomes 0, and the functions answer false.
bool no_result(Decimal& result) {
  result = {};
  return false;
}

// Whether there is a zero at the end, so that the number is even and a multiple of 5. (2^64 is 1 more than a multiple
// of 5, so for this test `high` counts as much as `low`.)
bool ends_in_zero(uint128 digits) {
  const auto low = uint64_t(digits);
  const auto high = uint64_t(digits >> 64);
  return (low & 1) == 0 && (low % 5 + high % 5) % 5 == 0;
}

// Drops the zeros at the end of a quotient, 16 at once, then 8, 4, 2 and 1, but keeps at least `wanted` places. A
// number with 8 zeros at the end also has 8 zero bits at its end. These bits are looked at first, since that is quicker
// than a division.
Decimal without_zeros(bool negative, int places, uint128 digits, int wanted) {
  if (places <= wanted || !ends_in_zero(digits)) return Decimal::make(negative, places, digits);
  uint64_t rest = 0;
  for (int step = 16; step > 0 && uint64_t(digits >> 64) != 0; step /= 2) {
    while (places - step >= wanted && (uint64_t(digits) & ((uint64_t(1) << step) - 1)) == 0) {
      const uint128 shorter = divide(digits, uint64_t(powers[step]), rest);
      if (rest != 0) break;
      digits = shorter;
      places -= step;
    }
  }
  if (uint64_t(digits >> 64) != 0) return Decimal::make(negative, places, digits);
  uint64_t word = uint64_t(digits);
  for (int step = 8; step > 0; step /= 2) {
    const uint64_t power = uint64_t(powers[step]);
    for (; places - step >= wanted && (word & ((uint64_t(1) << step) - 1)) == 0 && word % power == 0; places -= step)
      word /= power;
  }
  return from_word(negative, places, word);
}

// Like without_zeros, for quotients of a word that have at most four zeros too many.
Decimal without_few_zeros(bool negative, int places, uint64_t digits, int wanted) {
  const auto drop = [&](int zeros, uint64_t power) {
    if (places - zeros < wanted || digits % power != 0) return;
    digits /= power;
    places -= zeros;
  };
  drop(4, 10'000);
  drop(2, 100);
  drop(1, 10);
  return from_word(negative, places, digits);
}

// Adds a and b, where `b_negative` takes the place of b's own sign. So a - b is a sum in which b's sign is turned
// round.
bool add(Decimal& result, const Decimal& a, const Decimal& b, bool b_negative) {
  const int places = std::max(safe_places(a), safe_places(b));
  const int a_power = places - safe_places(a);  // how many zeros a gets at the end, to have as many places as b
  const int b_power = places - safe_places(b);  // how many zeros b gets; one of the two counts is 0

  if (is_word(a) && is_word(b) && a_power + b_power < 19) {
    const uint128 x = uint128(word_of(a)) * uint64_t(powers[a_power]);
    const uint128 y = uint128(word_of(b)) * uint64_t(powers[b_power]);
    if ((x | y) >> 62 == 0) {  // both are below 2^62, so the sum fits into a word with its sign
      const int64_t signed_x = a.negative() ? -int64_t(x) : int64_t(x);
      const int64_t signed_y = b_negative ? -int64_t(y) : int64_t(y);
      const int64_t sum = signed_x + signed_y;
      result = from_word(sum < 0, places, uint64_t(std::abs(sum)));
      return true;
    }
    const __int128 signed_x = a.negative() ? -__int128(x) : __int128(x);
    const __int128 signed_y = b_negative ? -__int128(y) : __int128(y);
    const __int128 sum = signed_x + signed_y;
    const uint128 digits = uint128(sum < 0 ? -sum : sum);
    if (digits <= max_decimal_digits) {
      result = Decimal::make(sum < 0, places, digits);
      return true;
    }
  }

  // If the signs differ, the smaller number is subtracted from the larger one, whose sign the result gets.
  const Wide x = Wide::product(a.digits(), powers[a_power]);
  const Wide y = Wide::product(b.digits(), powers[b_power]);
  if (a.negative() == b_negative) return dec_finish(result, b_negative, places, x + y);
  if (x < y) return dec_finish(result, b_negative, places, y - x);
  return dec_finish(result, a.negative(), places, x - y);
}

}  // namespace

bool dec_valid(const Decimal& value) {
  return value.tail >> 48 == 0 && value.places() <= max_decimal_places && value.digits() <= max_decimal_digits;
}

namespace detail {

// The number of digits is first guessed from the bits. If the guess is one too few, another digit is dropped. Rounding
// up may also make one more digit.
bool dec_finish(Decimal& result, bool negative, int places, Wide value) {
  const int least_digits = ((value.bits() - 1) * 1233 >> 12) + 1;
  int drop = std::max({0, places - max_decimal_places, least_digits - digit_limit});
  if (drop > places) return no_result(result);  // digits before the point can't be dropped
  bool up = false;
  uint128 digits = drop > 0 ? without_end(value, drop, up) : value.low();
  if (digits > max_decimal_digits) {  // the guess was one too few
    uint64_t dropped = 0;
    digits = divide(digits, 10, dropped);
    up = dropped >= 5;
    ++drop;
  }
  digits += up;
  if (digits > max_decimal_digits) {  // rounding up has made 1 and 28 zeros
    digits /= 10;
    ++drop;
  }
  if (drop > places) return no_result(result);
  result = Decimal::make(negative, places - drop, digits);
  return true;
}

bool dec_add_any(Decimal& result, const Decimal& a, const Decimal& b) { return add(result, a, b, b.negative()); }
bool dec_sub_any(Decimal& result, const Decimal& a, const Decimal& b) { return add(result, a, b, !b.negative()); }

bool dec_mul_any(Decimal& result, const Decimal& a, const Decimal& b) {
  return dec_finish(result, a.negative() != b.negative(), safe_places(a) + safe_places(b),
                    Wide::product(a.digits(), b.digits()));
}

static int sign_of(const Decimal& d) {
  if (d.is_zero()) return 0;
  if (d.negative()) return -1;
  return 1;
}

int dec_compare_any(const Decimal& a, const Decimal& b) {
  const int a_sign = sign_of(a);
  const int b_sign = sign_of(b);
  if (a_sign != b_sign) return a_sign < b_sign ? -1 : 1;
  if (!a_sign) return 0;

  // Zeros are appended to the number with fewer places; within a word if there is room, as for a price and a whole
  // number.
  const int more = safe_places(a) - safe_places(b);  // how many more places a has than b
  if (is_word(a) && is_word(b) && std::abs(more) < 19) {
    const uint128 x = uint128(word_of(a)) * (more < 0 ? uint64_t(powers[-more]) : 1);
    const uint128 y = uint128(word_of(b)) * (more > 0 ? uint64_t(powers[more]) : 1);
    return ((x > y) - (x < y)) * a_sign;  // of two negative numbers, the one with the larger digits is smaller
  }
  const Wide x = more < 0 ? Wide::product(a.digits(), powers[-more]) : Wide(a.digits());
  const Wide y = more > 0 ? Wide::product(b.digits(), powers[more]) : Wide(b.digits());
  if (x == y) return 0;
  if ((x < y) != a.negative()) return -1;
  return 1;
}

// Mostly one division or multiplication of a word is enough.
bool dec_round_any(Decimal& result, const Decimal& value, int places, bool half_up) {
  if (places < 0 || places > max_decimal_places) return no_result(result);
  const int drop = safe_places(value) - places;  // how many digits have to go; less than 0: so many zeros are missing
  if (is_word(value) && std::abs(drop) < 20) {   // so the power of ten fits into a word, too
    const auto power = uint64_t(powers[std::abs(drop)]);
    const uint64_t word = word_of(value);
    uint64_t shorter = 0;
    if (drop >= 0) {
      shorter = word / power;
      const bool is_half = drop > 0 && word - shorter * power >= power / 2;
      if (half_up && is_half) ++shorter;
    }
    if (drop >= 0 || !__builtin_mul_overflow(word, power, &shorter)) {
      result = from_word(value.negative(), places, shorter);
      return true;
    }
  }
  uint128 digits = value.digits();
  if (drop == 0) {
    result = Decimal::make(value.negative(), places, digits);
    return true;
  }
  if (drop > 0) {
    bool up = false;
    digits = without_end(digits, drop, up);
    digits += half_up && up;
  } else {
    const int room = digits == 0 ? -drop : digit_limit - count_digits(digits);
    const int zeros = std::clamp(-drop, 0, std::max(room, 0));
    digits *= powers[zeros];
    places = safe_places(value) + zeros;
  }
  result = Decimal::make(value.negative(), places, digits);
  return true;
}

}  // namespace detail

// The quotient has up to 28 digits, but zeros at the end only as far as the operands' places ask for them.
bool dec_div(Decimal& result, const Decimal& a, const Decimal& b) {
  const uint128 divisor = b.digits();
  const uint128 digits = a.digits();
  if (divisor == 0) return no_result(result);
  const bool negative = a.negative() != b.negative();
  const int places = safe_places(a) - safe_places(b);
  const int wanted = std::max(places, 0);  // the fewest places that the quotient gets, even if they are zeros

  // Most quotients in a business are short: four more digits are enough for them, and one division of words.
  constexpr int few = 4;
  const bool has_few_places = places + few >= wanted && places + few <= max_decimal_places;
  if (has_few_places && digits < uint64_t(1) << 50 && uint64_t(divisor) == divisor) {
    const uint64_t extended = uint64_t(digits) * 10'000;  // still a word, since `digits` has no more than 50 bits
    if (extended % uint64_t(divisor) == 0) {
      result = without_few_zeros(negative, places + few, extended / uint64_t(divisor), wanted);
      return true;
    }
  }
  if (digits == 0) {
    result = Decimal::make(false, wanted, 0);
    return true;
  }

  // The dividend gets `more` zeros, so many that the quotient has 28 digits. The count of zeros depends on how many
  // more digits the divisor has, and on which of the two would be larger if both had as many digits.
  const int longer = count_digits(divisor) - count_digits(digits);
  const bool starts_higher = longer < 0 ? digits >= divisor * powers[-longer] : digits * powers[longer] >= divisor;
  const int more = std::min(digit_limit + longer - starts_higher, max_decimal_places - places);
  const int power = std::min(more, digit_limit);  // in two steps: `powers` doesn't reach far enough for one
  const int quotient_places = places + more;
  uint128 rest = 0;
  uint128 quotient = Wide::product(digits * powers[more - power], powers[power]).divided_by(divisor, rest);
  quotient += rest >= divisor - rest;  // rounds up when the rest is half of the divisor or more
  if (quotient_places < 0 || quotient > max_decimal_digits)
    return dec_finish(result, negative, quotient_places, quotient);
  result = without_zeros(negative, quotient_places, quotient, std::min(wanted, quotient_places));
  return true;
}

// The remainder. Both numbers must have the same places, so the number with fewer places gets zeros. The dividend gets
// nine zeros at a time, with a division after each step, so that nothing outgrows 128 bits.
bool dec_mod(Decimal& result, const Decimal& a, const Decimal& b) {
  const uint128 divisor = b.digits();
  if (divisor == 0) return no_result(result);
  uint128 rest = a.digits();
  int more = safe_places(b) - safe_places(a);  // how many more places b has than a
  const int places = std::max(safe_places(a), safe_places(b));
  if (more < 0) {
    const Wide scaled = Wide::product(divisor, powers[-more]);
    const bool is_remainder = Wide(rest) < scaled;
    if (!is_remainder) rest %= scaled.low();  // `scaled` isn't larger than `rest`, so its low half is all of it
  } else {
    rest %= divisor;
    for (; more > 0; more -= 9) rest = rest * powers[std::min(more, 9)] % divisor;
  }
  result = Decimal::make(a.negative(), places, rest);
  return true;
}

}  // namespace kx

// Powers of decimals, right in every digit that is shown. A power that isn't short enough to be multiplied out is
// calculated as 2^(b * log a), in numbers with more digits than a decimal has, and rounded once.
#include <algorithm>
#include <cmath>
#include <optional>

#include "platform/number/number.h"
#include "platform/number/wide.h"

namespace kx {
namespace {

// A number that isn't negative, with two words before the point and `behind` words after it. Digits that don't fit are
// cut off, so what is calculated is a little too small.
template <int behind>
struct Fixed {
  static constexpr int size = behind + 2;
  std::array<uint64_t, size> words{};  // the lowest first

  Fixed() = default;
  explicit Fixed(uint128 whole) {
    words[behind] = uint64_t(whole);
    words[behind + 1] = uint64_t(whole >> 64);
  }
  static Fixed with_fraction(const std::array<uint64_t, 6>& digits, int whole) {  // the highest word first
    Fixed result{uint128(whole)};
    std::reverse_copy(digits.begin(), digits.begin() + behind, result.words.begin());
    return result;
  }

  uint128 whole() const { return uint128(words[behind + 1]) << 64 | words[behind]; }

  Fixed operator+(const Fixed& other) const {
    Fixed result;
    uint128 sum = 0;
    for (int i = 0; i < size; ++i) {
      sum = (sum >> 64) + words[i] + other.words[i];
      result.words[i] = uint64_t(sum);
    }
    return result;
  }
  Fixed operator-(const Fixed& other) const {
    Fixed result;
    __int128 difference = 0;
    for (int i = 0; i < size; ++i) {
      difference = (difference >> 64) + words[i] - other.words[i];
      result.words[i] = uint64_t(difference);
    }
    return result;
  }
  // Multiplies as on paper, but begins only one word below the last of the result. Unrolled, it's twice as quick.
  Fixed operator*(const Fixed& other) const {
    constexpr int first = behind - 1;
    uint64_t sums[size + 1] = {};
#pragma GCC unroll 8
    for (int i = 0; i < size; ++i) {
      if (words[i] == 0) continue;
      uint128 sum = 0;
#pragma GCC unroll 8
      for (int j = 0; j < size; ++j) {
        if (i + j < first || i + j > first + size) continue;
        uint64_t& word = sums[i + j - first];
        sum = (sum >> 64) + uint128(words[i]) * other.words[j] + word;
        word = uint64_t(sum);
      }
      if (i <= first) sums[i + size - first] = uint64_t(sum >> 64);
    }
    Fixed result;
    std::copy_n(sums + 1, size, result.words.begin());
    return result;
  }
  Fixed operator/(uint64_t divisor) const {
    Fixed result;
    uint64_t rest = 0;
    for (int i = size - 1; i >= 0; --i) result.words[i] = divide_word(rest, words[i], divisor, rest);
    return result;
  }
  Fixed operator>>(int bits) const {
    Fixed result;
    for (int from = bits / 64, to = 0; from < size; ++from, ++to) {
      const uint64_t above = from + 1 < size ? words[from + 1] : 0;
      result.words[to] = uint64_t((uint128(above) << 64 | words[from]) >> bits % 64);
    }
    return result;
  }
};

int bit_count(uint128 value) { return Wide(value).bits(); }

template <int behind>
struct Logarithms {
  using Number = Fixed<behind>;

  const Number log_2 =  // the natural logarithm of 2
      Number::with_fraction({0xB17217F7D1CF79AB, 0xC9E3B39803F2F6AF, 0x40F343267298B62D, 0x8A0D175B8BAAFA2B,
                             0xE7B876206DEBAC98, 0x559552FB4AFA1B10},
                            /*whole=*/0);
  const Number log2_e =  // the logarithm of e to the base 2
      Number::with_fraction({0x71547652B82FE177, 0x7D0FFDA0D23A7D11, 0xD6AEF551BAD2B4B1, 0x164A2CD9A342648F,
                             0xBC3887EEAA2ED9AC, 0x49B25EEB82D7C167},
                            /*whole=*/1);
  std::array<Number, behind + 3> parts;                // 1 / i
  std::array<Number, behind * 6 + 3> factorial_parts;  // 1 / (1 * 2 * ... * i)

  Logarithms() {
    for (size_t i = 1; i < parts.size(); ++i) parts[i] = Number(1) / i;
    factorial_parts[0] = Number(1);
    for (size_t i = 1; i < factorial_parts.size(); ++i) factorial_parts[i] = factorial_parts[i - 1] / i;
  }

  // e^x for an x below 1, by the sum 1 + x + x^2 / 2 + x^3 / 6 ... A small x needs fewer terms, so x is halved a few
  // times, and the sum squared as often.
  Number exponential(const Number& x) const {
    constexpr int halvings = 6;
    const Number small = x >> halvings;
    Number sum;
    for (size_t i = factorial_parts.size(); i-- > 0;) sum = sum * small + factorial_parts[i];
    for (int i = 0; i < halvings; ++i) sum = sum * sum;
    return sum;
  }

  // The natural logarithm of an x from 1 to 2. The processor knows its first digits, here made a little too small. What
  // remains, x / e^first, is so near to 1 that few terms of log(1 + y) = y - y^2 / 2 + y^3 / 3 ... are enough.
  Number logarithm(const Number& x) const {
    Number first, rest = x;
    const double guess = std::log(1 + double(x.words[behind - 1]) * 0x1p-64) - 0x1p-45;
    if (guess > 0) {
      first.words[behind - 1] = uint64_t(guess * 0x1p64);
      rest = x * exponential(log_2 - first) >> 1;  // e^(log 2 - first) is 2 / e^first
    }
    rest = rest - Number(1);
    Number sum;
    for (size_t i = parts.size(); --i > 0;) sum = parts[i] - rest * sum;
    return first + rest * sum;
  }
};

// How many digits and places a result gets. More digits are possible only before the point.
struct Form {
  int digits, places;
};

enum class Outcome { done, too_large, unsure };

// a^b for an `a` above 0. With two words after the point, a power may lie too near to the middle between two decimals
// to tell which is nearer. If it still does with six words, it is the middle: by chance, none of all the pairs of
// decimals (10^59) comes as near as that.
template <int behind>
Outcome calculate(Decimal& result, const Decimal& a, const Decimal& b, Form form) {
  using Number = Fixed<behind>;
  static const Logarithms<behind> known;
  const auto without_places = [](const Number& value, int places) {  // in two steps, since a word has 19 digits
    return value / uint64_t(powers[places / 2]) / uint64_t(powers[places - places / 2]);
  };

  // a = part * 2^twos, with a part from 1 to 2
  const int zeros = 128 - bit_count(a.digits());
  const Number shifted = without_places(Number(a.digits() << zeros), a.places());
  const int bits = bit_count(shifted.whole()) - 1;
  const int twos = bits - zeros;
  const Number log_of_part = known.logarithm(shifted >> bits) * known.log2_e;
  const Number log = twos < 0 ? Number(uint128(-twos)) - log_of_part : Number(uint128(twos)) + log_of_part;

  // a^b = 2^exponent = 2^whole * 2^fraction
  const Number exponent = without_places(log * Number(b.digits()), b.places());
  int whole = int(std::min<uint128>(exponent.whole(), 200));  // a decimal is below 2^94, and 0 below 2^-101
  Number fraction = exponent - Number(exponent.whole());
  if ((twos < 0) != b.negative()) {  // the exponent is negative
    whole = -whole - 1;
    fraction = Number(1) - fraction;
  }
  if (whole >= 94) return Outcome::too_large;
  const Number factor = known.exponential(fraction * known.log_2);

  // A bit is 1233 / 4096 of a digit, so the first guess at the places is right or one too many.
  int places = std::clamp(form.digits - 1 - (whole * 1233 >> 12), 0, form.places);
  const int sure_bits = behind * 64 - 12 - bit_count(b.digits() / powers[b.places()]);
  for (;; --places) {
    const Number digits = factor * Number(powers[places] << std::max(whole, 0)) >> std::max(-whole, 0);
    const Number error = digits >> sure_bits;
    const Number half = Number(1) >> 1;
    const uint128 rounded = (digits + half + error).whole();
    if (behind == 2 && (digits + half - error).whole() != rounded) return Outcome::unsure;
    if (rounded >= powers[form.digits] && places > 0) continue;
    if (rounded > max_decimal_digits) return Outcome::too_large;
    result = Decimal::make(false, places, rounded);
    return Outcome::done;
  }
}

uint128 multiplied_out(uint128 digits, uint128 exponent) {
  uint128 result = 1;
  for (; exponent > 0; exponent >>= 1) {
    if (exponent & 1) result *= digits;
    digits *= digits;
  }
  return result;
}

// digits^exponent, if it surely has room in 256 bits. That is so for most whole powers.
std::optional<Wide> exact_power(uint128 digits, uint128 exponent) {
  const auto bits = uint128(bit_count(digits));
  if (exponent * bits <= 128) return multiplied_out(digits, exponent);
  const uint128 half = exponent / 2;
  if ((exponent - half) * bits > 128) return {};
  return Wide::product(multiplied_out(digits, half), multiplied_out(digits, exponent - half));
}

Decimal without_end_zeros(const Decimal& value) {
  int places = value.places();
  uint128 digits = value.digits();
  for (; places > 0 && digits % 10 == 0; --places) digits /= 10;
  return Decimal::make(value.negative(), places, digits);
}

// a^b for an `a` above 0
bool rounded_power(Decimal& result, Decimal a, Decimal b, Form form) {
  result = {};
  Outcome outcome = calculate<2>(result, a, b, form);
  if (outcome == Outcome::unsure) outcome = calculate<6>(result, a, b, form);
  return outcome == Outcome::done;
}

// a^b, where b is the exponent with its sign. The result gets the digits and places of a product, or of a quotient.
bool whole_power(Decimal& result, Decimal a, Decimal b, uint128 exponent) {
  if (exponent == 2 && !b.negative()) return dec_mul(result, a, a);  // most powers are squares
  const bool negative = a.negative() && (exponent & 1);
  const int places = int(std::min<uint128>(exponent * uint128(a.places()), 10'000));  // far more than are kept
  if (const std::optional<Wide> digits = exact_power(a.digits(), exponent)) {
    const bool fits = detail::dec_finish(result, negative, places, *digits);
    if (!b.negative()) return fits;
    const bool is_exact = fits && result.places() == places;
    if (is_exact) return dec_div(result, dec_from_longlong(1), result);
  }
  const int most_places = b.negative() ? max_decimal_places : std::min(places, max_decimal_places);
  if (!rounded_power(result, a, b, {28, most_places})) return false;
  if (b.negative()) result = without_end_zeros(result);
  if (negative) result = dec_neg(result);
  return true;
}

}  // namespace

bool dec_pow(Decimal& result, const Decimal& a, const Decimal& b) {
  const bool valid = dec_valid(a) && dec_valid(b);
  const uint128 unit = powers[valid ? b.places() : 0];
  const uint128 whole = b.digits() / unit;
  const bool is_whole = whole * unit == b.digits();
  const bool exists = a.is_zero() ? !b.negative() : !a.negative() || is_whole;
  if (!valid || !exists) {
    result = {};
    return false;
  }
  if (is_whole) return whole_power(result, a, b, whole);
  if (!a.is_zero()) return rounded_power(result, a, b, {18, max_decimal_places});
  result = Decimal::make(/*negative=*/false, /*places=*/17, 0);
  return true;
}

}  // namespace kx

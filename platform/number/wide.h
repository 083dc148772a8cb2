// Whole numbers of 256 bits. Decimals are multiplied and divided with them, before the result is rounded. The speed of
// this file is measured, so it uses the processor's words and its one division instruction.
#pragma once

#include <array>
#include <bit>
#include <cstdint>

#include "platform/number/number.h"

namespace kx {

inline constexpr auto powers = [] {  // of ten: powers[3] is 1000
  std::array<uint128, 39> result{1};
  for (size_t i = 1; i < result.size(); ++i) result[i] = result[i - 1] * 10;
  return result;
}();

// Divides the number of two words, `high` and `low`, by a word, with one instruction of the processor. `high` must be
// less than the divisor, or the quotient wouldn't fit into a word.
inline uint64_t divide_word(uint64_t high, uint64_t low, uint64_t divisor, uint64_t& rest) {
#ifdef __x86_64__
  uint64_t quotient;
  __asm__("divq %[divisor]" : "=a"(quotient), "=d"(rest) : "a"(low), "d"(high), [divisor] "rm"(divisor) : "cc");
  return quotient;
#else
  const auto quotient = uint64_t((uint128(high) << 64 | low) / divisor);
  rest = low - quotient * divisor;
  return quotient;
#endif
}

// Divides two words by one word. The quotient may have two words as well, and each of them takes one division.
inline uint128 divide(uint128 value, uint64_t divisor, uint64_t& rest) {
  const uint64_t high = uint64_t(value >> 64);
  const uint64_t quotient = high / divisor;
  return uint128(quotient) << 64 | divide_word(high % divisor, uint64_t(value), divisor, rest);
}

struct Wide {
  std::array<uint64_t, 4> words{};  // the lowest first

  Wide() = default;
  Wide(uint128 value) : words{uint64_t(value), uint64_t(value >> 64)} {}

  // Multiplies as on paper, with words for digits: each word of `a` by each word of `b`.
  static Wide product(uint128 a, uint128 b) {
    const uint64_t a0 = uint64_t(a);
    const uint64_t a1 = uint64_t(a >> 64);
    const uint64_t b0 = uint64_t(b);
    const uint64_t b1 = uint64_t(b >> 64);
    const uint128 low = uint128(a0) * b0;
    const uint128 cross1 = uint128(a0) * b1;
    const uint128 cross2 = uint128(a1) * b0;
    const uint128 middle = (low >> 64) + uint64_t(cross1) + uint64_t(cross2);
    const uint128 high = uint128(a1) * b1 + (cross1 >> 64) + (cross2 >> 64) + (middle >> 64);
    Wide result;
    result.words = {uint64_t(low), uint64_t(middle), uint64_t(high), uint64_t(high >> 64)};
    return result;
  }

  uint128 low() const { return uint128(words[1]) << 64 | words[0]; }
  uint128 high() const { return uint128(words[3]) << 64 | words[2]; }

  int bits() const {  // without zeros in front
    for (int i = 3; i >= 0; --i)
      if (words[i]) return i * 64 + std::bit_width(words[i]);
    return 0;
  }

  bool operator<(const Wide& other) const {
    return high() != other.high() ? high() < other.high() : low() < other.low();
  }
  bool operator==(const Wide& other) const = default;

  Wide operator+(const Wide& other) const {
    Wide result(low() + other.low());
    const uint128 upper = high() + other.high() + (result.low() < other.low());  // and a carry
    result.words[2] = uint64_t(upper);
    result.words[3] = uint64_t(upper >> 64);
    return result;
  }
  Wide operator-(const Wide& other) const {
    Wide result(low() - other.low());
    const uint128 upper = high() - other.high() - (low() < other.low());  // and a borrow
    result.words[2] = uint64_t(upper);
    result.words[3] = uint64_t(upper >> 64);
    return result;
  }

  // Changes this number into its quotient, and answers the remainder.
  uint64_t divide_by(uint64_t divisor) {
    uint64_t rest = 0;
    int i = 3;
    while (i > 0 && words[i] == 0) --i;
    for (; i >= 0; --i) words[i] = divide_word(rest, words[i], divisor, rest);
    return rest;
  }

  // Answers the quotient, which must be below 2^128, and leaves this number as it is.
  uint128 divided_by(uint128 divisor, uint128& rest) const {
    if (const uint64_t small = uint64_t(divisor); small == divisor) {  // a divisor of one word
      uint64_t left = words[2];  // the top word is 0, or the quotient would be too large
      const uint64_t quotient = divide_word(left, words[1], small, left);
      const uint64_t next = divide_word(left, words[0], small, left);
      rest = left;
      return uint128(quotient) << 64 | next;
    }
    // Both numbers are shifted until the divisor's top bit is set, as divide_step needs it.
    const int shift = std::countl_zero(uint64_t(divisor >> 64));
    divisor <<= shift;
    rest = shift ? high() << shift | low() >> (128 - shift) : high();  // C++ has no shift by all 128 bits
    const uint128 bottom = low() << shift;
    const uint64_t quotient = divide_step(rest, uint64_t(bottom >> 64), divisor);
    const uint64_t next = divide_step(rest, uint64_t(bottom), divisor);
    rest >>= shift;
    return uint128(quotient) << 64 | next;
  }

 private:
  // Finds one word of a quotient: it divides `rest`, with the word `next` after it, by the divisor. First it guesses
  // the word from the top words alone. The guess is never too small and at most 2 too large, and is then corrected. For
  // this to work, `rest` must be less than the divisor, and the divisor's top bit must be set.
  static uint64_t divide_step(uint128& rest, uint64_t next, uint128 divisor) {
    const uint64_t top = uint64_t(divisor >> 64);
    const uint64_t bottom = uint64_t(divisor);
    uint64_t guess = ~uint64_t(0);         // the largest word, if the top words are equal
    uint64_t left = uint64_t(rest) + top;  // rest - guess * top, if the top words are equal
    bool exact = left < top;               // the sum has overflowed: so much is left that the guess can't be too large
    if (uint64_t(rest >> 64) < top) {
      guess = divide_word(uint64_t(rest >> 64), uint64_t(rest), top, left);
      exact = false;
    }
    while (!exact && uint128(guess) * bottom > (uint128(left) << 64 | next)) {
      --guess;
      left += top;
      exact = left < top;
    }
    rest = (rest << 64 | next) - guess * divisor;  // modulo 2^128, as the difference is below the divisor
    return guess;
  }
};

namespace detail {
// The digits of nearly all decimals fit into a word. See `Decimal` for where they lie.
inline bool is_word(const Decimal& value) { return (value.head & 0x7FFF) == 0 && value.tail >> 32 == 0; }
inline uint64_t word_of(const Decimal& value) { return value.tail << 32 | value.head >> 32; }
inline Decimal from_word(bool negative, int places, uint64_t digits) {
  return {digits << 32 | uint64_t(places) << 16 | uint64_t(negative && digits != 0) << 15, digits >> 32};
}

// Rounds to 28 digits and 30 places; false when there are more than 28 digits before the point. Defined in number.cpp.
bool dec_finish(Decimal& result, bool negative, int places, Wide value);
}  // namespace detail

}  // namespace kx

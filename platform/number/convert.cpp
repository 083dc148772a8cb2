// Decimals from and to text, whole and floating numbers.
#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstring>
#include <limits>

#include "platform/number/number.h"
#include "platform/number/wide.h"
#include "platform/text/characters.h"

namespace kx {
namespace {

constexpr int text_size = 40;  // a sign, "0.", 30 digits

// Writes a decimal with all its places, and answers the length. The digits are written in two parts, the lower one with
// 19 digits, since one division of 128 bits is quicker than many.
int write(const Decimal& value, char (&text)[text_size]) {
  char digits[text_size];
  uint64_t low = 0;
  const uint64_t high = uint64_t(divide(value.digits(), uint64_t(powers[19]), low));
  char* end = digits;
  if (high != 0) {
    end = std::to_chars(digits, digits + 20, high).ptr;
    char rest[20];
    const auto count = std::to_chars(rest, rest + 20, low).ptr - rest;
    end = std::fill_n(end, 19 - count, '0');
    end = std::copy_n(rest, count, end);
  } else {
    end = std::to_chars(digits, digits + 20, low).ptr;
  }

  const int count = int(end - digits);
  const int places = std::min(value.places(), max_decimal_places);  // damaged values may claim more
  char* to = text;
  if (value.negative()) *to++ = '-';
  if (count > places) {
    to = std::copy_n(digits, count - places, to);
  } else {
    *to++ = '0';
  }
  if (places > 0) {
    *to++ = '.';
    to = std::fill_n(to, std::max(places - count, 0), '0');
    to = std::copy(end - std::min(places, count), end, to);
  }
  return int(to - text);
}

// Reads a text as a number: its digits without the point, and how many of these stand after the point. Digits that no
// decimal can hold are dropped while reading.
template <class Char>
struct NumberReader {
  const Char* at;
  const Char* end;
  uint128 digits = 0;
  int64_t places = 0;  // digits after the point; less than 0: so many zeros are missing at the end
  bool negative = false;

  bool is_at_digit() const { return at != end && unsigned(*at - Char('0')) < 10; }
  bool take(char c) {
    if (at == end || *at != Char(c)) return false;
    ++at;
    return true;
  }
  void skip_blanks() {
    while (at != end && is_blank(char32_t(*at))) ++at;
  }

  bool read() {
    skip_blanks();
    negative = take('-');
    if (!negative) take('+');
    const bool has_whole = read_digits(/*place=*/0);
    const bool has_fraction = take('.') && read_digits(/*place=*/1);
    if (!has_whole && !has_fraction) return false;
    const bool has_exponent = take('e') || take('E');
    if (has_exponent && !read_exponent()) return false;
    skip_blanks();
    return at == end;
  }

  // `place` is what a digit adds to the places: 1 after the point, else 0. A digit that is dropped adds one less. The
  // limit leaves more digits than a decimal has, so that the number can be rounded, and one more digit still fits into
  // 128 bits.
  bool read_digits(int place) {
    const Char* begin = at;
    for (; is_at_digit(); ++at) {
      if (digits < powers[35]) {
        digits = digits * 10 + unsigned(*at - Char('0'));
        places += place;
      } else {
        places += place - 1;
      }
    }
    return at != begin;
  }

  bool read_exponent() {
    const bool minus = take('-');
    if (!minus) take('+');
    if (!is_at_digit()) return false;
    constexpr int64_t largest = 1'000'000'000'000;  // larger exponents mean the same, and would overflow in the end
    int64_t exponent = 0;
    for (; is_at_digit(); ++at) exponent = std::min<int64_t>(exponent * 10 + (*at - Char('0')), largest);
    places += minus ? exponent : -exponent;
    return true;
  }
};

template <class Char>
bool parse(Decimal& result, std::basic_string_view<Char> text) {
  result = {};
  NumberReader<Char> reader{text.data(), text.data() + text.size()};
  if (!reader.read()) return false;
  if (reader.places > max_decimal_places + 40) return true;  // the number has at most 36 digits, and is rounded to 0
  if (reader.places >= 0) return detail::dec_finish(result, reader.negative, int(reader.places), reader.digits);

  if (reader.digits == 0) return true;
  if (reader.places < -30) return false;  // more digits than a decimal can have
  const Wide whole = Wide::product(reader.digits, powers[-reader.places]);
  return detail::dec_finish(result, reader.negative, /*places=*/0, whole);
}

// If both the digits and the power of ten are exact in floating point, their quotient is the nearest number. All other
// decimals are written as a text and read again. The type holds the powers of ten exactly, up to the power
// `exact_power`.
template <class Real, int exact_power>
Real to_real(const Decimal& value) {
  static constexpr auto exact = [] {  // the powers of ten
    std::array<Real, exact_power + 1> result{1};
    for (int i = 1; i <= exact_power; ++i) result[i] = result[i - 1] * 10;
    return result;
  }();
  const uint128 digits = value.digits();
  Real result = 0;
  const bool is_exact = digits >> std::numeric_limits<Real>::digits == 0 && value.places() <= exact_power;
  if (is_exact) {
    result = Real(uint64_t(digits)) / exact[value.places()];
    return value.negative() ? -result : result;
  }
  char text[text_size];
  std::from_chars(text, text + write(value, text), result);
  return result;
}

// Of all decimals near a floating number, people mean the one with the shortest text that reads back as the number.
template <class Real>
bool from_real(Decimal& result, Real value) {
  char text[64];
  const char* end = std::to_chars(text, text + sizeof text, value, std::chars_format::scientific).ptr;
  return parse(result, std::string_view(text, size_t(end - text)));
}

}  // namespace

bool dec_from_double(Decimal& result, double value) {
  const bool is_whole = std::abs(value) < 1e15 && double(int64_t(value)) == value;
  if (is_whole) {
    result = dec_from_longlong(int64_t(value));
    return true;
  }
  // No two decimals of up to 15 digits have the same double. So if a decimal with two places has this double, that
  // decimal is what was meant, and the slower way by a text isn't needed.
  const double hundreds = std::nearbyint(value * 100);
  const bool has_two_places = std::abs(hundreds) < 1e15 && hundreds / 100 == value;
  if (has_two_places) {
    const auto digits = uint64_t(std::abs(hundreds));
    if (digits % 10 == 0) result = Decimal::make(value < 0, /*places=*/1, digits / 10);
    else result = Decimal::make(value < 0, /*places=*/2, digits);
    return true;
  }
  return from_real(result, value);
}

bool dec_from_real(Decimal& result, float value) { return from_real(result, value); }
bool dec_from_string(Decimal& result, std::u16string_view text) { return parse(result, text); }
bool dec_from_string(Decimal& result, std::string_view text) {
  if (text.ends_with('\0')) text.remove_suffix(1);  // some peers send the NUL along
  return parse(result, text);
}

// Most decimals are whole, and need no division. Of the digits, only the low 64 bits are kept: half of them are in
// `tail`, half in `head`.
int64_t dec_to_longlong(const Decimal& value) {
  if (value.places() == 0) {
    const uint64_t low = value.tail << 32 | value.head >> 32;
    return int64_t(value.negative() ? 0 - low : low);
  }
  uint128 digits = value.digits();
  const int places = std::min(value.places(), max_decimal_places);
  if (places > 0) digits /= powers[places];
  return int64_t(value.negative() ? 0 - uint64_t(digits) : uint64_t(digits));
}

double dec_to_double(const Decimal& value) { return to_real<double, 22>(value); }
float dec_to_real(const Decimal& value) { return to_real<float, 10>(value); }

std::string dec_to_ascii(const Decimal& value) {
  char text[text_size];
  return std::string(text, size_t(write(value, text)));
}

std::u16string dec_to_string(const Decimal& value) {
  char text[text_size];
  return std::u16string(text, text + write(value, text));
}

}  // namespace kx

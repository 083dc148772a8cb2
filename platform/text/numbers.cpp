// Plain numbers as text and back, the same in every locale.
#include <algorithm>
#include <charconv>
#include <cmath>
#include <limits>

#include "platform/text/characters.h"
#include "platform/text/text.h"

namespace kx {
namespace {

size_t skip_blanks(std::u16string_view text, size_t at) {
  while (at < text.size() && is_blank(text[at])) ++at;
  return at;
}

size_t skip_digits(std::u16string_view text, size_t at) {
  while (at < text.size() && is_digit(text[at])) ++at;
  return at;
}

size_t skip_sign(std::u16string_view text, size_t at) {
  if (at >= text.size()) return at;
  const bool has_sign = text[at] == u'+' || text[at] == u'-';
  return has_sign ? at + 1 : at;
}

// The end of the number that starts at `start`, or `start` itself when there is none.
size_t number_end(std::u16string_view text, size_t start) {
  const size_t first = skip_sign(text, start);
  size_t at = skip_digits(text, first);
  size_t digits = at - first;
  if (at < text.size() && text[at] == u'.') {
    const size_t end = skip_digits(text, at + 1);
    digits += end - (at + 1);
    at = end;
  }
  if (digits == 0) return start;

  // An "e" without digits after it isn't part of the number.
  if (at < text.size() && (text[at] == u'e' || text[at] == u'E')) {
    const size_t exponent = skip_sign(text, at + 1);
    const size_t end = skip_digits(text, exponent);
    if (end != exponent) at = end;
  }
  return at;
}

// What a number beyond the range of doubles becomes: infinite, or 0 when its first digit lies far after the point.
double out_of_range(std::string_view number) {
  const size_t e = number.find_first_of("eE");
  const bool has_exponent = e != number.npos;
  const std::string_view digits = number.substr(0, e);
  const size_t point = std::min(digits.find('.'), digits.size());
  const bool is_fraction = digits.find_first_of("123456789") > point;
  bool is_tiny = is_fraction;
  if (has_exponent) is_tiny = number[e + 1] == '-';  // with an exponent, its sign decides
  if (is_tiny) return 0;
  return std::numeric_limits<double>::infinity();
}

std::u16string widen(const char* from, const char* to) { return std::u16string(from, to); }

}  // namespace

bool is_number(std::u16string_view text) {
  const size_t start = skip_blanks(text, 0);
  const size_t end = number_end(text, start);
  return end != start && skip_blanks(text, end) == text.size();
}

double parse_double(std::u16string_view text, size_t* used) {
  const size_t start = skip_blanks(text, 0);
  const size_t end = number_end(text, start);
  const bool has_number = end != start;
  if (used) *used = has_number ? end : 0;
  if (!has_number) return 0;
  const bool negative = text[start] == u'-';
  std::string number(text.begin() + skip_sign(text, start), text.begin() + end);
  double value = 0;
  auto result = std::from_chars(number.data(), number.data() + number.size(), value);
  if (result.ec == std::errc::result_out_of_range) value = out_of_range(number);
  return negative ? -value : value;
}

int64_t parse_longlong(std::u16string_view text, size_t* used) {
  const size_t start = skip_blanks(text, 0);
  const size_t first = skip_sign(text, start);
  const size_t end = skip_digits(text, first);
  if (used) *used = end == first ? 0 : end;
  const bool negative = first != start && text[start] == u'-';
  int64_t value = 0;  // built up as a negative number, since the lowest number has no positive counterpart
  for (size_t at = first; at < end; ++at) {
    const int digit = text[at] - u'0';
    const bool is_too_large = __builtin_mul_overflow(value, 10, &value) || __builtin_sub_overflow(value, digit, &value);
    if (is_too_large) {
      if (negative) return std::numeric_limits<int64_t>::min();
      return std::numeric_limits<int64_t>::max();
    }
  }
  if (negative) return value;
  if (value == std::numeric_limits<int64_t>::min()) return std::numeric_limits<int64_t>::max();
  return -value;
}

std::u16string double_text(double value) {
  char buffer[40];
  const double amount = std::fabs(value);
  const bool is_plain = value == 0 || (amount >= 1e-4 && amount < 1e15);
  const auto style = is_plain ? std::chars_format::fixed : std::chars_format::scientific;
  const char* const end = std::to_chars(buffer, std::end(buffer), value, style).ptr;
  return widen(buffer, end);
}

std::u16string double_text(double value, int digits) {
  char buffer[64];
  const int shown = std::clamp(digits, 1, 40);
  const char* const end = std::to_chars(buffer, std::end(buffer), value, std::chars_format::general, shown).ptr;
  return widen(buffer, end);
}

std::u16string longlong_text(int64_t value) {
  char buffer[24];
  return widen(buffer, std::to_chars(buffer, std::end(buffer), value).ptr);
}

}  // namespace kx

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
  return at < text.size() && (text[at] == u'+' || text[at] == u'-') ? at + 1 : at;
}

// The end of the number that starts at `start`, or `start` itself when there is none.
size_t number_end(std::u16string_view text, size_t start) {
  size_t first = skip_sign(text, start);
  size_t at = skip_digits(text, first), digits = at - first;
  if (at < text.size() && text[at] == u'.') {
    size_t end = skip_digits(text, at + 1);
    digits += end - (at + 1);
    at = end;
  }
  if (!digits) return start;
  if (at < text.size() && (text[at] | 0x20) == u'e') {
    size_t exponent = skip_sign(text, at + 1), end = skip_digits(text, exponent);
    if (end != exponent) at = end;
  }
  return at;
}

// What a number beyond the range of doubles becomes: infinite, or 0 when its first digit lies far behind the point.
double out_of_range(std::string_view number) {
  size_t e = number.find_first_of("eE");
  std::string_view digits = number.substr(0, e);
  size_t point = std::min(digits.find('.'), digits.size()), first = digits.find_first_of("123456789");
  bool exponent_negative = e != number.npos && number[e + 1] == '-';
  bool tiny = e == number.npos ? first > point : exponent_negative;
  return tiny ? 0 : std::numeric_limits<double>::infinity();
}

std::u16string widen(const char* from, const char* to) { return std::u16string(from, to); }

}  // namespace

bool is_number(std::u16string_view text) {
  size_t start = skip_blanks(text, 0), end = number_end(text, start);
  return end != start && skip_blanks(text, end) == text.size();
}

double parse_double(std::u16string_view text, size_t* used) {
  size_t start = skip_blanks(text, 0), end = number_end(text, start);
  if (used) *used = end == start ? 0 : end;
  if (end == start) return 0;
  bool negative = text[start] == u'-';
  std::string number(text.begin() + skip_sign(text, start), text.begin() + end);
  double value = 0;
  auto result = std::from_chars(number.data(), number.data() + number.size(), value);
  if (result.ec == std::errc::result_out_of_range) value = out_of_range(number);
  return negative ? -value : value;
}

int64_t parse_longlong(std::u16string_view text, size_t* used) {
  size_t start = skip_blanks(text, 0), first = skip_sign(text, start), end = skip_digits(text, first);
  if (used) *used = end == first ? 0 : end;
  bool negative = first != start && text[start] == u'-';
  int64_t value = 0;  // kept negative, since there is one more negative number
  for (size_t at = first; at < end; ++at) {
    if (__builtin_mul_overflow(value, 10, &value) || __builtin_sub_overflow(value, text[at] - u'0', &value)) {
      return negative ? std::numeric_limits<int64_t>::min() : std::numeric_limits<int64_t>::max();
    }
  }
  if (negative) return value;
  return value == std::numeric_limits<int64_t>::min() ? std::numeric_limits<int64_t>::max() : -value;
}

std::u16string double_text(double value) {
  char buffer[40];
  double size = std::fabs(value);
  bool plain = value == 0 || (size >= 1e-4 && size < 1e15);
  auto end =
      std::to_chars(buffer, std::end(buffer), value, plain ? std::chars_format::fixed : std::chars_format::scientific)
          .ptr;
  return widen(buffer, end);
}

std::u16string double_text(double value, int digits) {
  char buffer[64];
  auto end = std::to_chars(buffer, std::end(buffer), value, std::chars_format::general, std::clamp(digits, 1, 40)).ptr;
  return widen(buffer, end);
}

std::u16string longlong_text(int64_t value) {
  char buffer[24];
  return widen(buffer, std::to_chars(buffer, std::end(buffer), value).ptr);
}

}  // namespace kx

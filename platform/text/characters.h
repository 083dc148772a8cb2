// Digits and blanks in texts that programs read: numbers, formats, settings, SQL. They are the same in every language.
#pragma once

#include <string_view>

namespace kx {

constexpr bool is_digit(char32_t c) { return c >= U'0' && c <= U'9'; }

constexpr bool is_blank(char32_t c) { return c == U' ' || (c >= U'\t' && c <= U'\r'); }

constexpr std::u16string_view trimmed(std::u16string_view text, std::u16string_view blanks = u" \t\n\v\f\r") {
  const size_t first = text.find_first_not_of(blanks);
  if (first == text.npos) return {};
  return text.substr(first, text.find_last_not_of(blanks) + 1 - first);
}
constexpr std::string_view trimmed(std::string_view text, std::string_view blanks = " \t\n\v\f\r") {
  const size_t first = text.find_first_not_of(blanks);
  if (first == text.npos) return {};
  return text.substr(first, text.find_last_not_of(blanks) + 1 - first);
}

}  // namespace kx

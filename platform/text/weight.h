// Comparing texts before anybody asks the language.
#pragma once
#include <algorithm>
#include <bit>
#include <cstdint>
#include <cstring>
#include <string_view>

namespace kx {

// Whether a character counts in every language. Two texts that first differ in such characters are never equal.
inline bool has_weight(char16_t c) {
  const bool is_printed = c >= u' ' && c < 0x7F;
  const bool is_blank = c >= u'\t' && c <= u'\r';
  return is_printed || is_blank;
}

// Two different texts of such characters alone aren't equal in any language. Accents that stand behind a letter aren't
// among them.
inline bool equals_only_itself(char16_t c) {
  if (has_weight(c)) return true;
  if (c < 0x386) return c >= 0xC0 && c < 0x180;  // Latin letters with accents
  if (c < 0x530) {                               // Greek and Cyrillic
    const bool is_accent = c >= 0x482 && c <= 0x489;
    return c != 0x387 && !is_accent;
  }
  return c >= 0x4E00 && c < 0xA000;  // Chinese
}

// How many characters the texts have in common at the beginning. Compares four or eight at once, which sorting needs;
// the last four may have been looked at before.
[[gnu::always_inline]] inline size_t common_prefix(std::u16string_view a, std::u16string_view b) {
  const size_t count = std::min(a.size(), b.size());
  const auto difference = [&](size_t at) {
    uint64_t v;
    uint64_t w;
    std::memcpy(&v, a.data() + at, sizeof v);
    std::memcpy(&w, b.data() + at, sizeof w);
    return v ^ w;
  };
  size_t at = 0;
  if (count < 4) {
    while (at < count && a[at] == b[at]) ++at;
    return at;
  }
  while (at + 8 < count && !(difference(at) | difference(at + 4))) at += 8;
  for (; at + 4 < count; at += 4)
    if (const uint64_t bits = difference(at)) return at + std::countr_zero(bits) / 16;
  const uint64_t bits = difference(count - 4);
  return bits ? count - 4 + std::countr_zero(bits) / 16 : count;
}

// Whether the texts are equal, as far as that is the same in every language.
enum class Equality { equal, different, undecided };
[[gnu::always_inline]] inline Equality equality(std::u16string_view a, std::u16string_view b) {
  const size_t at = common_prefix(a, b);
  if (at == a.size() && at == b.size()) return Equality::equal;
  if (at < a.size() && !has_weight(a[at])) return Equality::undecided;
  if (at < b.size() && !has_weight(b[at])) return Equality::undecided;
  return Equality::different;
}

}  // namespace kx

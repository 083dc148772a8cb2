// What can be said of two texts without asking how the user's language sorts them. Asking that would take longer.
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

// If this is true for all characters of two different texts, the texts aren't equal in any language. It is false for an
// accent that stands after its letter as a character of its own, since the two together are equal to the single
// character for the accented letter.
inline bool equals_only_itself(char16_t c) {
  if (has_weight(c)) return true;
  if (c < 0x386) return c >= 0xC0 && c < 0x180;  // Latin letters with accents
  if (c < 0x530) {                               // Greek and Cyrillic
    const bool is_accent = c >= 0x482 && c <= 0x489;
    return c != 0x387 && !is_accent;  // U+0387 is another form of the point U+00B7
  }
  return c >= 0x4E00 && c < 0xA000;  // Chinese
}

// How many characters the texts have in common at the beginning. Sorting needs this to be quick, so four or eight are
// compared at once. The last four characters may be compared twice.
[[gnu::always_inline]] inline size_t common_prefix(std::u16string_view a, std::u16string_view b) {
  const size_t count = std::min(a.size(), b.size());
  // 0 if the four characters from `at` on are the same. Else the lowest bit that is set lies in the first character
  // that differs; each character has 16 bits.
  const auto difference = [&](size_t at) {
    uint64_t four_of_a;
    uint64_t four_of_b;
    std::memcpy(&four_of_a, a.data() + at, sizeof four_of_a);
    std::memcpy(&four_of_b, b.data() + at, sizeof four_of_b);
    return four_of_a ^ four_of_b;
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

// Whether the texts are equal. `undecided`: that depends on the language.
enum class Equality { equal, different, undecided };
[[gnu::always_inline]] inline Equality equality(std::u16string_view a, std::u16string_view b) {
  const size_t at = common_prefix(a, b);
  if (at == a.size() && at == b.size()) return Equality::equal;
  if (at < a.size() && !has_weight(a[at])) return Equality::undecided;
  if (at < b.size() && !has_weight(b[at])) return Equality::undecided;
  return Equality::different;
}

}  // namespace kx

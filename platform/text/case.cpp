// Upper and lower case, and names compared without regard to case.
#include <unicode/ubidi.h>
#include <unicode/uchar.h>

#include <algorithm>
#include <cstring>

#include "platform/text/icu.h"
#include "platform/text/text.h"

namespace kx {
namespace {

// Texts are worked on in words of 64 bits, each with four UTF-16 units: most texts are ASCII, and a word of ASCII takes
// only a few instructions.

// The word that has this unit four times.
constexpr uint64_t every(uint16_t unit) { return 0x0001000100010001u * unit; }

bool ascii_word(uint64_t word) { return !(word & every(0xFF80)); }

// Small letters have the bit 0x20, capitals don't. Gives that bit for each unit from `first` to `last`, and 0 for all
// other units; all units must be ASCII. The first sum has the bit 0x80 in units that aren't below `first`, and the
// second sum has it in units beyond `last`.
uint64_t case_bits(uint64_t word, char first, char last) {
  return ((word + every(0x80 - first)) & ~(word + every(0x7F - last)) & every(0x80)) >> 2;
}

uint64_t load(const char16_t* text) {
  uint64_t word;
  std::memcpy(&word, text, sizeof word);
  return word;
}

// A word with the last units of a text, fewer than four, and zeros after them.
uint64_t load_rest(const char16_t* text, size_t count) {
  uint64_t word = 0;
  if (count) std::memcpy(&word, text, count * sizeof *text);
  return word;
}

uint64_t lower_word(uint64_t word) {
  if (ascii_word(word)) return word | case_bits(word, 'A', 'Z');
  char16_t units[4];
  std::memcpy(units, &word, sizeof word);
  for (char16_t& c : units) c = to_lower(c);
  return load(units);
}

uint64_t upper_word(uint64_t word) {
  if (ascii_word(word)) return word ^ case_bits(word, 'a', 'z');
  char16_t units[4];
  std::memcpy(units, &word, sizeof word);
  for (char16_t& c : units) c = to_upper(c);
  return load(units);
}

template <uint64_t convert(uint64_t)>
void convert_in_place(char16_t* at, size_t count) {
  for (; count >= 4; at += 4, count -= 4) {
    uint64_t word = convert(load(at));
    std::memcpy(at, &word, sizeof word);
  }
  if (!count) return;
  uint64_t word = convert(load_rest(at, count));
  std::memcpy(at, &word, count * sizeof *at);
}

// `other` is the letter `c`, which isn't ASCII, in the other case. A few such letters have a partner in ASCII, as the
// Kelvin sign has `k`. They stay as they are, since text.h promises that only ASCII letters become ASCII letters. So do
// letters whose partner needs more than 16 bits.
char16_t partner(char16_t c, UChar32 other) {
  if (other < 0x80 || other > 0xFFFF) return c;
  return char16_t(other);
}

}  // namespace

char16_t detail::to_lower_wide(char16_t c) { return partner(c, KX_ICU(u_tolower)(c)); }
char16_t detail::to_upper_wide(char16_t c) { return partner(c, KX_ICU(u_toupper)(c)); }

void lower_in_place(std::span<char16_t> text) { convert_in_place<lower_word>(text.data(), text.size()); }
void upper_in_place(std::span<char16_t> text) { convert_in_place<upper_word>(text.data(), text.size()); }

void end_greek_words(std::span<char16_t> text) {
  const auto is_letter = [&](size_t i) { return i < text.size() && to_lower(text[i]) != to_upper(text[i]); };
  for (size_t i = 1; i < text.size(); ++i) {
    if (text[i] == u'Σ' && is_letter(i - 1) && !is_letter(i + 1)) text[i] = u'ς';
  }
}

void small_text_in_place(std::span<char16_t> text) {
  end_greek_words(text);
  lower_in_place(text);
}

std::u16string to_lower(std::u16string_view text) {
  std::u16string result(text);
  lower_in_place(result);
  return result;
}

std::u16string to_upper(std::u16string_view text) {
  std::u16string result(text);
  upper_in_place(result);
  return result;
}

bool is_right_to_left(char16_t c) {
  if (c < 0x590) return false;  // where Hebrew begins: Latin, Greek and Cyrillic letters don't need ICU
  UCharDirection direction = KX_ICU(u_charDirection)(c);
  return direction == U_RIGHT_TO_LEFT || direction == U_RIGHT_TO_LEFT_ARABIC;
}

bool runs_from_right(std::u16string_view text) {
  if (std::ranges::none_of(text, is_right_to_left)) return false;
  return KX_ICU(ubidi_getBaseDirection)(text.data(), int32_t(text.size())) == UBIDI_RTL;
}

// Names are compared all the time, so equal words aren't converted.
bool same_name(std::u16string_view a, std::u16string_view b) {
  if (a.size() != b.size()) return false;
  const char16_t* at_a = a.data();
  const char16_t* at_b = b.data();
  size_t count = a.size();
  for (; count >= 4; at_a += 4, at_b += 4, count -= 4) {
    const uint64_t word_a = load(at_a);
    const uint64_t word_b = load(at_b);
    if (word_a != word_b && lower_word(word_a) != lower_word(word_b)) return false;
  }
  return lower_word(load_rest(at_a, count)) == lower_word(load_rest(at_b, count));
}

int compare_names(std::u16string_view a, std::u16string_view b) {
  size_t common = std::min(a.size(), b.size());
  for (size_t i = 0; i < common; ++i) {
    if (a[i] == b[i]) continue;
    const int difference = to_lower(a[i]) - to_lower(b[i]);
    if (difference != 0) return difference;
  }
  if (a.size() == b.size()) return 0;
  if (a.size() < b.size()) return -1;
  return 1;
}

size_t hash_name(std::u16string_view name) {
  uint64_t hash = name.size();
  // The factor is 2^64 divided by the golden ratio, which spreads the bits upwards; the shift brings them down again.
  auto mix = [&](uint64_t word) {
    hash = (hash ^ lower_word(word)) * 0x9E3779B97F4A7C15u;
    hash ^= hash >> 32;
  };
  const char16_t* at = name.data();
  size_t count = name.size();
  for (; count >= 4; at += 4, count -= 4) mix(load(at));
  mix(load_rest(at, count));
  return hash;
}

}  // namespace kx

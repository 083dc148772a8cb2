// Inputs as texts: bytes from 80 on stand for characters that are worth trying.
#pragma once
#include <algorithm>
#include <cstdint>
#include <span>
#include <string>

inline char16_t character_of(uint8_t byte) {
  constexpr char16_t odd[] = {0x2007, 0xDF,   0xC4,   0x130,  0x131, 0x3C3, 0x5D0,
                              0x4E2D, 0xD83D, 0xDE00, 0xFFFF, 0x301, 0xA0,  0};
  return byte < 0x80 ? byte : odd[byte % std::size(odd)];
}

// Takes the text up to the next byte FF off the front.
inline std::u16string take_text(std::span<const uint8_t>& input) {
  const auto end = std::ranges::find(input, uint8_t(0xFF));
  std::u16string text;
  std::transform(input.begin(), end, std::back_inserter(text), character_of);
  input = {end == input.end() ? end : end + 1, input.end()};
  return text;
}

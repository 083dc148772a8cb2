// UTF-16 of files and blobs that have the high byte first.
#pragma once

namespace kx {

// Swaps the two bytes of a character that was read as if the low byte came first. U+FEFF stays as it is, since older
// programs wrote this byte order mark with the low byte first.
constexpr char16_t from_big_endian(char16_t c) { return c == 0xFEFF ? c : char16_t(c << 8 | c >> 8); }

}  // namespace kx

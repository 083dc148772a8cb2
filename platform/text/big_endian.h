// UTF-16 of files and blobs that have the high byte first.
#pragma once

namespace kx {

// A unit whose two bytes were read in this machine's order. Texts of older writers have U+FEFF in that order, too; what
// it would be otherwise is no character.
constexpr char16_t from_big_endian(char16_t c) { return c == 0xFEFF ? c : char16_t(c << 8 | c >> 8); }

}  // namespace kx

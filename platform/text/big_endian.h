// UTF-16 of files and blobs that have the high byte first.
#pragma once

namespace kx {

// The character whose two bytes were read as if the low one came first: they change places. Older writers did write the
// byte order mark U+FEFF with the low byte first, so that one stays; turned round, it would be no character.
constexpr char16_t from_big_endian(char16_t c) { return c == 0xFEFF ? c : char16_t(c << 8 | c >> 8); }

}  // namespace kx

// A hash that is wide enough to stand for the bytes from which it was made.
#pragma once
#include <compare>
#include <cstddef>
#include <cstdint>
#include <span>

namespace kx {

struct Fingerprint {
  uint64_t high = 0;
  uint64_t low = 0;
  auto operator<=>(const Fingerprint&) const = default;
};

// FNV-1a of 128 bits, with the prime and the first value that it defines for this size.
inline Fingerprint fingerprint_of(std::span<const std::byte> bytes) {
  using Wide = unsigned __int128;
  constexpr Wide prime = Wide(1) << 88 | 0x13B;
  Wide hash = Wide(0x6C62272E07BB0142) << 64 | 0x62B821756295C58D;
  for (const std::byte byte : bytes) hash = (hash ^ uint8_t(byte)) * prime;
  return {uint64_t(hash >> 64), uint64_t(hash)};
}

}  // namespace kx

// Parts of texts and of blobs, for the built-in functions on both. Positions count from 1; what lies outside of the
// text is cut off.
#pragma once
#include <algorithm>
#include <bit>
#include <cstdint>
#include <cstring>
#include <span>
#include <string_view>
#include <utility>

namespace kx {

// `C` is a character of a text, or a byte.
template <class C>
using View = std::basic_string_view<C>;

// A count from a script, limited to the range from 0 to the most that the text allows.
inline size_t within(int64_t count, size_t most) { return size_t(std::clamp<int64_t>(count, 0, int64_t(most))); }

template <class C>
View<C> left_part(View<C> text, int32_t count) {
  return text.substr(0, within(count, text.size()));
}
template <class C>
View<C> right_part(View<C> text, int32_t count) {
  return text.substr(text.size() - within(count, text.size()));
}
template <class C>
View<C> middle(View<C> text, int32_t start, int32_t count) {
  return text.substr(within(int64_t(start) - 1, text.size()), within(count, text.size()));
}

// What stands before and after a part.
template <class C>
std::pair<View<C>, View<C>> around(View<C> text, int32_t start, int32_t count) {
  const size_t begin = within(int64_t(start) - 1, text.size());
  return {text.substr(0, begin), text.substr(begin + within(count, text.size() - begin))};
}

// Repeats the pattern until the room is full.
template <class C>
void fill_with(std::span<C> room, View<C> pattern) {
  for (size_t done = 0; done < room.size(); done += pattern.size())
    std::copy_n(pattern.data(), std::min(pattern.size(), room.size() - done), room.data() + done);
}

// The first place from `at` on where the text has `sought`, or npos. Sixteen bytes at once are searched for the first
// character of `sought`, and the sixteen bytes where its last character would be are searched for that one. Only where
// both characters are found, the rest is compared.
template <class C>
size_t find_from(View<C> text, View<C> sought, size_t at) {
  using Chunk [[gnu::vector_size(16)]] = C;
  constexpr size_t step = sizeof(Chunk) / sizeof(C);
  constexpr size_t width = 8 * sizeof(C);  // bits
  const size_t last = sought.size() - 1;   // from its first character to its last one
  const bool is_short = text.size() < last + step;
  if (is_short || at + last >= text.size()) return text.find(sought, at);
  // Looks at `step` places, from `from` on. Places before `at` don't count: the last look, which ends with the text,
  // sees some places once more.
  const auto look = [&](size_t from) {
    Chunk firsts;
    Chunk lasts;
    std::memcpy(&firsts, text.data() + from, sizeof firsts);
    std::memcpy(&lasts, text.data() + from + last, sizeof lasts);
    // All bits of a place are set where both characters stand, and none elsewhere.
    auto likely = std::bit_cast<unsigned __int128>((firsts == sought.front()) & (lasts == sought.back()));
    while (likely) [[unlikely]] {
        const uint64_t low_half = uint64_t(likely);
        const int bit = low_half ? std::countr_zero(low_half) : 64 + std::countr_zero(uint64_t(likely >> 64));
        const size_t place = from + size_t(bit) / width;
        if (place >= at && std::equal(sought.begin(), sought.end(), text.begin() + place)) return place;
        likely &= ~((((unsigned __int128)1 << width) - 1) << bit);  // without this place
      }
    return text.npos;
  };
  const size_t last_look = text.size() - last - step;
  for (; at < last_look; at += step) {
    if (const size_t found = look(at); found != text.npos) return found;
  }
  return look(last_look);
}

// Where the text has `sought`, as the built-in function `pos` answers: counted from 1, or 0 if it isn't there.
template <class C>
int32_t position(View<C> text, View<C> sought, int32_t start) {
  if (text.empty() || sought.empty()) return 0;
  if (start < 1 || size_t(start) > text.size()) return 0;
  return int32_t(find_from(text, sought, size_t(start) - 1) + 1);  // npos + 1 is 0
}

inline std::u16string_view without_left_blanks(std::u16string_view text) {
  return text.substr(std::min(text.find_first_not_of(u' '), text.size()));
}
inline std::u16string_view without_right_blanks(std::u16string_view text) {
  return text.substr(0, text.find_last_not_of(u' ') + 1);
}

}  // namespace kx

// Parts of texts and of bytes. Positions count from 1; what lies outside of the text is cut off.
#pragma once
#include <algorithm>
#include <bit>
#include <cstdint>
#include <cstring>
#include <string_view>

namespace kx {

template <class C>
using View = std::basic_string_view<C>;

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

// Looks at many places at once, for the first and the last character of what is sought.
template <class C>
size_t find_from(View<C> text, View<C> sought, size_t at) {
  using Some [[gnu::vector_size(16)]] = C;
  constexpr size_t step = sizeof(Some) / sizeof(C);
  for (const size_t last = sought.size() - 1; at + last + step <= text.size(); at += step) {
    Some firsts, lasts;
    std::memcpy(&firsts, text.data() + at, sizeof firsts);
    std::memcpy(&lasts, text.data() + at + last, sizeof lasts);
    const auto likely = (firsts == sought.front()) & (lasts == sought.back());
    if (!std::bit_cast<unsigned __int128>(likely)) continue;
    for (size_t i = 0; i < step; ++i)
      if (likely[i] && std::equal(sought.begin(), sought.end(), text.begin() + at + i)) return at + i;
  }
  return text.find(sought, at);
}

template <class C>
int32_t position(View<C> text, View<C> sought, int32_t start) {
  if (text.empty() || sought.empty() || start < 1 || size_t(start) > text.size()) return 0;
  return int32_t(find_from(text, sought, size_t(start) - 1) + 1);  // npos + 1 is 0
}

inline std::u16string_view without_left_blanks(std::u16string_view text) {
  return text.substr(std::min(text.find_first_not_of(u' '), text.size()));
}
inline std::u16string_view without_right_blanks(std::u16string_view text) {
  return text.substr(0, text.find_last_not_of(u' ') + 1);
}

}  // namespace kx

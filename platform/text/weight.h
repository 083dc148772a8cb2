// Comparing texts before anybody asks the language.
#pragma once
#include <string_view>

namespace kx {

// Has weight in every language, so two texts that first differ in such characters are never equal.
inline bool has_weight(char16_t c) { return (c >= u' ' && c < 0x7F) || (c >= u'\t' && c <= u'\r'); }

// What the first characters tell of whether the texts are equal: mostly enough.
enum class FirstLook { equal, different, undecided };
inline FirstLook first_look(std::u16string_view a, std::u16string_view b) {
  if (a.empty() && b.empty()) return FirstLook::equal;
  if (a.empty() || b.empty()) return has_weight(a.empty() ? b[0] : a[0]) ? FirstLook::different : FirstLook::undecided;
  if (a[0] == b[0]) return a.size() == 1 && b.size() == 1 ? FirstLook::equal : FirstLook::undecided;
  return has_weight(a[0]) && has_weight(b[0]) ? FirstLook::different : FirstLook::undecided;
}

}  // namespace kx

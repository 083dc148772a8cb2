// What the kinds of edit masks share.
#pragma once

#include <utility>

#include "platform/format/mask.h"

namespace kx::masks {

using View = std::u16string_view;

inline bool is_digit(char16_t c) { return c >= u'0' && c <= u'9'; }

inline View trimmed(View text) {
  constexpr char16_t blanks[] = {u' ', EditMask::vacant, 0};
  const size_t first = text.find_first_not_of(blanks);
  return first == View::npos ? View() : text.substr(first, text.find_last_not_of(blanks) + 1 - first);
}

// What stands before and behind the first separator.
inline std::pair<View, View> split(View text, char16_t separator) {
  const size_t at = text.find(separator);
  return {text.substr(0, at), at == View::npos ? View() : text.substr(at + 1)};
}

std::shared_ptr<const EditMask> text_mask(View mask);
std::shared_ptr<const EditMask> date_mask(MaskType type, View mask);
std::shared_ptr<const EditMask> number_mask(View mask);

}  // namespace kx::masks

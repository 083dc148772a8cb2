// What the kinds of edit masks (mask.h) share: those for texts, for dates and times, and for numbers.
#pragma once

#include <utility>

#include "platform/format/mask.h"
#include "platform/text/characters.h"

namespace kx::masks {

using View = std::u16string_view;

// The text without blanks and vacant places around it.
inline View trimmed(View text) {
  constexpr char16_t blanks[] = {u' ', EditMask::vacant, 0};
  return kx::trimmed(text, blanks);
}

inline std::pair<View, View> split(View text, char16_t separator) {
  const size_t at = text.find(separator);
  if (at == View::npos) return {text, View()};
  return {text.substr(0, at), text.substr(at + 1)};
}

// Whether what is selected is all that is shown.
inline bool is_all(View shown, size_t start, size_t end) { return start == 0 && end >= shown.size(); }

// Null when the mask is wrong. Each kind is in a file of its own, such as mask_places.cpp for texts.
std::shared_ptr<const EditMask> text_mask(View mask);
std::shared_ptr<const EditMask> date_mask(MaskType type, View mask);
std::shared_ptr<const EditMask> number_mask(View mask, bool has_thousandths);

}  // namespace kx::masks

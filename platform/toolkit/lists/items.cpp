#include "platform/toolkit/lists/items.h"

#include "platform/text/letters.h"
#include "platform/toolkit/desktop.h"

namespace kx::ui {

// Letters beyond the Latin ones may join or change their shape, so such a text is measured as a whole.
int32_t TextWidths::of(std::u16string_view text) {
  constexpr size_t longest = 4096;
  text = text.substr(0, longest);
  int32_t sum = 0;
  for (const char16_t c : text) {
    if (c >= latin_.size()) return draw::measure(text, font_).width;
    if (!latin_[c]) latin_[c] = int16_t(std::max(draw::measure({&c, 1}, font_).width, 1));
    sum += latin_[c];
  }
  return sum;
}

bool TypeAhead::under_way() const {
  constexpr int32_t pause = 1000;  // milliseconds
  return !typed_.empty() && int32_t(desktop().input_time() - time_) < pause;
}

TypeAhead::Search TypeAhead::type(char16_t c, int32_t current) {
  if (!under_way()) typed_.clear();
  time_ = desktop().input_time();
  typed_ += letter_of(c);
  const bool one_letter_again = typed_.find_first_not_of(typed_[0]) == typed_.npos;
  if (one_letter_again) return {typed_.substr(0, 1), current};
  return {typed_, current - 1};  // the current item may go on fitting
}

bool begins_with(std::u16string_view text, std::u16string_view prefix) {
  return same_letters(text.substr(0, prefix.size()), prefix);
}

}  // namespace kx::ui

#include "platform/toolkit/lists/items.h"

#include "platform/text/letters.h"
#include "platform/toolkit/desktop.h"

namespace kx::ui {

// Letters that aren't Latin may join or change their shape, so a text with such letters is measured as a whole.
int32_t TextWidths::of(std::u16string_view text) {
  constexpr size_t longest = 4096;  // characters; no screen shows more
  text = text.substr(0, longest);
  int32_t sum = 0;
  for (const char16_t c : text) {
    if (c >= latin_.size()) return draw::measure(text, font_).width;
    // The width is at least 1, since 0 means that the letter hasn't been measured.
    if (!latin_[c]) latin_[c] = int16_t(std::max(draw::measure({&c, 1}, font_).width, 1));
    sum += latin_[c];
  }
  return sum;
}

bool TypeAhead::under_way() const {
  constexpr int32_t pause = 1000;  // milliseconds
  return !typed_.empty() && word_ == desktop().word() && int32_t(desktop().input_time() - time_) < pause;
}

// When the typed word gets longer, the search begins with the current item, which may also begin with the longer word.
int32_t TypeAhead::type(char16_t c, int32_t current, const Find& find) {
  if (!under_way()) typed_.clear();
  word_ = desktop().word();
  time_ = desktop().input_time();
  const bool takes_back = c == u'\b';
  if (takes_back) typed_.pop_back();
  else typed_ += letter_of(c);  // a capital and a small letter count as the same
  if (typed_.empty()) return -1;
  const bool begins = typed_.size() == 1 && !takes_back;
  const int32_t found = find(typed_, std::max(begins ? current : current - 1, -1));
  const bool one_letter_again = typed_.find_first_not_of(typed_[0]) == typed_.npos;
  if (found >= 0 || begins || !one_letter_again) return found;
  return find(typed_.substr(0, 1), current);
}

bool begins_with(std::u16string_view text, std::u16string_view prefix) {
  return same_letters(text.substr(0, prefix.size()), prefix);
}

}  // namespace kx::ui

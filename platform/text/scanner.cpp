// Splits settings, such as Log='/tmp/my trace', Level=1, into words, numbers, quoted texts and symbols.
#include <unicode/uchar.h>

#include <algorithm>

#include "platform/text/characters.h"
#include "platform/text/icu.h"
#include "platform/text/text.h"

namespace kx {
namespace {

bool is_word_part(char16_t c) {
  if (c >= 0x80) return KX_ICU(u_isalnum)(c);
  if (is_plain_letter(c) || is_digit(c)) return true;
  return std::u16string_view(u"_.:/\\-").find(c) != std::u16string_view::npos;
}

bool is_whole_number(std::u16string_view text) {
  if (text.starts_with(u'-') || text.starts_with(u'+')) text.remove_prefix(1);
  return !text.empty() && text.find_first_not_of(u"0123456789") == text.npos;
}

}  // namespace

TextToken TextScanner::next() {
  rest_.remove_prefix(std::min(rest_.find_first_not_of(u" \t\r\n"), rest_.size()));
  if (rest_.empty()) return {};
  auto take = [this](TextToken::Kind kind, size_t size) {
    TextToken token{kind, rest_.substr(0, size)};
    rest_.remove_prefix(size);
    return token;
  };

  char16_t first = rest_[0];
  if (first == u'"' || first == u'\'') {
    size_t close = rest_.find(first, 1);
    if (close == rest_.npos) return take(TextToken::symbol, 1);  // a quote that isn't closed stands for itself
    TextToken token = take(TextToken::quoted, close + 1);
    token.text = token.text.substr(1, close - 1);
    return token;
  }

  // A plus may begin a number, but no word.
  const bool has_plus = first == u'+';
  const auto begin = has_plus ? rest_.begin() + 1 : rest_.begin();
  const auto size = size_t(std::find_if_not(begin, rest_.end(), is_word_part) - rest_.begin());
  if (is_whole_number(rest_.substr(0, size))) return take(TextToken::number, size);
  if (size == 0 || has_plus) return take(TextToken::symbol, 1);
  return take(TextToken::word, size);
}

}  // namespace kx

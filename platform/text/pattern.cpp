// Text patterns, whose signs text.h explains. All ways in which a pattern can match are followed at once, so the time
// needed is never more than the length of the text times that of the pattern.
#include <algorithm>

#include "platform/text/text.h"

namespace kx {
namespace {

// Takes a character, with the "\" in front if there is one. False at the end of the pattern.
bool take(std::u16string_view pattern, size_t& at, char16_t& c) {
  if (at < pattern.size() && pattern[at] == u'\\') ++at;
  if (at >= pattern.size()) return false;
  c = pattern[at];
  ++at;
  return true;
}

// Reads a set such as [a-z_], from after its "[" to after its "]". A "]" that comes first is a character of the set.
bool take_set(std::u16string_view pattern, size_t& at, std::u16string& ranges) {
  do {
    char16_t first;
    if (!take(pattern, at, first)) return false;
    char16_t last = first;
    const bool is_range = at + 1 < pattern.size() && pattern[at] == u'-' && pattern[at + 1] != u']';
    if (is_range) {
      ++at;
      if (!take(pattern, at, last)) return false;
    }
    ranges += {first, last};
  } while (at < pattern.size() && pattern[at] != u']');
  if (at == pattern.size()) return false;
  ++at;
  return true;
}

}  // namespace

std::optional<TextPattern> TextPattern::compile(std::u16string_view pattern) {
  TextPattern result;
  result.at_begin_ = pattern.starts_with(u'^');
  size_t at = result.at_begin_ ? 1 : 0;
  while (at < pattern.size()) {
    Item item;
    char16_t c = pattern[at];
    if (c == u'$' && at + 1 == pattern.size()) {
      result.at_end_ = true;
      break;
    }
    if (c == u'*' || c == u'+' || c == u'?') return std::nullopt;  // there is nothing to repeat
    if (c == u'.') {
      ++at;
      item.exclude = true;  // with no ranges to exclude it takes every character
    } else if (c == u'[') {
      ++at;
      item.exclude = at < pattern.size() && pattern[at] == u'^';
      if (item.exclude) ++at;
      if (!take_set(pattern, at, item.ranges)) return std::nullopt;
    } else {
      if (!take(pattern, at, c)) return std::nullopt;
      item.ranges = {c, c};
    }

    // "At least once" becomes two items: one that comes once, and one that comes any number of times.
    char16_t times = at < pattern.size() ? pattern[at] : u'\0';
    if (times == u'+') result.items_.push_back(item);
    item.repeat = times == u'*' || times == u'+';
    item.optional = item.repeat || times == u'?';
    if (item.optional) ++at;
    result.items_.push_back(std::move(item));
  }
  return result;
}

bool TextPattern::Item::takes(char16_t c) const {
  for (size_t i = 0; i < ranges.size(); i += 2) {
    if (c >= ranges[i] && c <= ranges[i + 1]) return !exclude;
  }
  return exclude;
}

bool TextPattern::found_in(std::u16string_view text) const {
  const size_t end = items_.size();
  std::vector<char> reached(end + 1);  // [n]: whether the first n items can match a part of the text that ends at `at`
  std::vector<char> next(end + 1);     // what `reached` will be for one character more
  for (size_t at = 0;; ++at) {
    // A match may begin here, and optional items may be left out.
    if (at == 0 || !at_begin_) reached[0] = true;
    for (size_t i = 0; i < end; ++i) {
      if (reached[i] && items_[i].optional) reached[i + 1] = true;
    }
    const bool may_end = !at_end_ || at == text.size();
    if (reached[end] && may_end) return true;
    if (at == text.size()) return false;

    std::fill(next.begin(), next.end(), false);
    for (size_t i = 0; i < end; ++i) {
      if (!reached[i] || !items_[i].takes(text[at])) continue;
      const size_t following = items_[i].repeat ? i : i + 1;
      next[following] = true;
    }
    reached.swap(next);
  }
}

}  // namespace kx

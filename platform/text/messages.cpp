// The table of message texts.
#include <algorithm>
#include <span>

#include "platform/text/text.h"

namespace kx {
namespace {

struct NumberedText {
  int number;
  std::u16string_view text;
};

// The .def files have a row for each text. An empty u"" in front makes a row's text UTF-16.
constexpr NumberedText messages[] = {
#define MESSAGE(number, text) {number, u"" text},
#define NAMED(number, name, text) MESSAGE(number, text)
#include "platform/text/messages.def"
#undef NAMED
#undef MESSAGE
};
constexpr NumberedText errors[] = {
#define ERROR(number, name, type, text) {number, u"" text},
#include "platform/text/errors.def"
#undef ERROR
};

// Of two messages with the same number, one would never be found.
constexpr bool is_sorted(std::span<const NumberedText> table) {
  const auto misplaced = [](const NumberedText& a, const NumberedText& b) { return a.number >= b.number; };
  return std::adjacent_find(table.begin(), table.end(), misplaced) == table.end();
}
static_assert(is_sorted(messages) && is_sorted(errors), "the lists must be sorted, each number once");

const NumberedText* find(std::span<const NumberedText> table, int number) {
  const auto found = std::ranges::lower_bound(table, number, {}, &NumberedText::number);
  if (found != table.end() && found->number == number) return &*found;
  return nullptr;
}

}  // namespace

std::u16string_view message_text(int number) {
  const NumberedText* found = find(errors, number);
  if (!found) found = find(messages, number);
  if (!found) return {};
  return found->text;
}

}  // namespace kx

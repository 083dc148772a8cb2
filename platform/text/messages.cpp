// The table of message texts.
#include <algorithm>

#include "platform/text/text.h"

namespace kx {
namespace {

struct Message {
  int number;
  std::u16string_view text;
};

constexpr Message messages[] = {
#define MESSAGE(number, text) {number, u"" text},
#include "platform/text/messages.def"
#undef MESSAGE
};

// Numbers of neighbours that are equal would hide a message.
static_assert(std::adjacent_find(std::begin(messages), std::end(messages),
                                 [](const Message& a, const Message& b) { return a.number >= b.number; }) ==
                  std::end(messages),
              "messages.def must be sorted, each number once");

}  // namespace

std::u16string_view message_text(int number) {
  auto found = std::lower_bound(std::begin(messages), std::end(messages), number,
                                [](const Message& message, int wanted) { return message.number < wanted; });
  return found != std::end(messages) && found->number == number ? found->text : std::u16string_view();
}

}  // namespace kx

// The numbers of messages by name, from those rows of messages.def that code asks for one by one. message_text has
// their texts.
#pragma once

namespace kx {

enum MessageNumber : int {
#define MESSAGE(number, text)
#define NAMED(number, name, text) name = number,
#include "platform/text/messages.def"
#undef NAMED
#undef MESSAGE
};

}  // namespace kx

#include "platform/message/message.h"

#include "platform/memory/memory.h"

namespace kx {

MessageText::MessageText(std::u16string_view value) : text(value), handle(handle_create(HandleKind::text, &text)) {}
MessageText::~MessageText() { handle_free(HandleKind::text, handle); }

}  // namespace kx

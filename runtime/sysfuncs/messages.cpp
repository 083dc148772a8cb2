// Built-in functions that send messages to windows, set timers, and ask which keys are held.
#include <unistd.h>

#include "platform/message/endpoint.h"
#include "runtime/classes/info.h"
#include "runtime/events/app_info.h"
#include "runtime/events/window_layer.h"
#include "runtime/sysfuncs/arguments.h"
#include "runtime/typedef/ids/types.h"

namespace kx {
namespace {

// (window handle, message, word, long or text)
Message read_message(Arguments& arguments) {
  Message message{.window = uint32_t(arguments.whole()),
                  .message = uint16_t(arguments.whole()),
                  .wparam = uint32_t(arguments.whole())};
  const OBDATA value = arguments.any();
  message.lparam = ot_get_long_value(value);
  if (value.type != type_string) return message;
  const auto text = std::make_shared<MessageText>(text_of(value));
  message.lparam = text->handle;
  message.attachment = text;
  return message;
}

}  // namespace

// Posts a message, which the window's thread handles when its turn comes. Answers whether there is such a window.
int32_t fnPost(ObThis* s, uint32_t) {
  Arguments arguments(s);
  const Message message = read_message(arguments);
  return arguments.answer(node_boolean(!arguments.null && Endpoint::post(message)));
}

int32_t fnSend(ObThis* s, uint32_t) {
  Arguments arguments(s);
  const Message message = read_message(arguments);
  if (arguments.null) return arguments.answer_null(type_long);
  return arguments.answer(node_long(int32_t(Endpoint::send(message).value_or(-1))));
}

// (seconds [, window]). Less than a millisecond stops the window's timer.
int32_t fnTimer(ObThis* s, uint32_t count) {
  constexpr uint32_t script_timer = 1;
  Arguments arguments(s, count);
  const float time = float(arguments.number()) * 1000;  // in milliseconds
  uint32_t window = s->app_info ? s->app_info->currentWindow : 0;
  if (arguments.more()) window = window_of(arguments.object());
  if (arguments.null || !Endpoint::is_own(window)) return arguments.answer_done(false);
  MessageQueue& queue = *MessageQueue::of_thread();
  const bool starts = time >= 1;  // false for a NaN, too
  if (!starts) return arguments.answer_done(queue.kill_timer(window, script_timer));
  const uint32_t milliseconds = time >= 0x1p32f ? UINT32_MAX : uint32_t(time);
  queue.set_timer(window, script_timer, milliseconds, /*call=*/nullptr);
  return arguments.answer_done(true);
}

// (object [, previous]). The handle of an application is its process id. `previous` asks for another process that was
// running before; the answer is always 0, for none.
int32_t fnHandle(ObThis* s, uint32_t count) {
  Arguments arguments(s, count);
  OB_OBJECT_BASE* const object = arguments.object();
  const bool previous = arguments.more() && arguments.boolean();
  if (!object) return arguments.answer(node_long(0));
  if (ob_get_obinst_system_class(s, object) == ids::type::application)
    return arguments.answer(node_long(previous ? 0 : ::getpid()));
  WindowLayer* const windows = s->app_info ? s->app_info->windows.get() : nullptr;
  if (!windows) return arguments.answer(node_long(0));
  return arguments.answer(node_long(int32_t(windows->handle_of(object))));
}

int32_t fnKeyDown(ObThis* s, uint32_t) {
  Arguments arguments(s);
  const uint16_t key = arguments.choice();
  return arguments.answer(node_boolean(key < 256 && MessageQueue::of_thread()->key_down(uint8_t(key))));
}

}  // namespace kx

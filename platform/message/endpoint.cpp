#include "platform/message/endpoint.h"

#include <vector>

#include "platform/memory/memory.h"

namespace kx {
namespace {

// The windows of the process. While this lock is held no window ends.
struct AllWindows {
  std::mutex mutex;
  std::vector<uint32_t> handles;  // of the windows that broadcasts reach
};
AllWindows& all() {
  static AllWindows& windows = *new AllWindows;  // never destroyed, since windows may end with the process
  return windows;
}

Endpoint* find(uint32_t handle) { return handle_find<Endpoint>(HandleKind::window, handle); }

// Calls `each` with the message for each window in turn. The lock isn't held meanwhile, since windows may do anything.
template <class Each>
void for_everybody(Message message, Each&& each) {
  std::unique_lock lock(all().mutex);
  const std::vector<uint32_t> handles = all().handles;
  lock.unlock();
  for (const uint32_t handle : handles) {
    message.window = handle;
    each(message);
  }
}

}  // namespace

Endpoint::Endpoint(Procedure procedure, bool gets_broadcasts)
    : procedure_(std::move(procedure)), handle_(handle_create(HandleKind::window, this)) {
  std::lock_guard lock(all().mutex);
  if (gets_broadcasts) all().handles.push_back(handle_);
}

Endpoint::~Endpoint() {
  {
    std::lock_guard lock(all().mutex);
    handle_free(HandleKind::window, handle_);
    std::erase(all().handles, handle_);
  }
  queue_->forget_window(handle_);  // only now, when nobody can queue more for this window
}

bool Endpoint::exists(uint32_t handle) { return find(handle); }

bool Endpoint::is_own(uint32_t handle) {
  std::lock_guard lock(all().mutex);
  const Endpoint* window = find(handle);
  return window && window->queue_ == MessageQueue::of_thread();
}

bool Endpoint::post(const Message& message) {
  if (message.window == everybody) {
    for_everybody(message, post);
    return true;
  }
  std::lock_guard lock(all().mutex);  // the window may be about to end in its own thread
  const Endpoint* window = find(message.window);
  if (window) window->queue_->post(message);
  return window;
}

// To a window of this thread, sending is a call. To a window of another thread, the message is handed over, and this
// thread waits for the result.
std::optional<int32_t> Endpoint::send(const Message& message) {
  if (message.window == everybody) {
    for_everybody(message, send);
    return 1;  // whatever the windows have answered
  }
  if (is_own(message.window)) return deliver(message);
  const auto sent =
      std::make_shared<SentMessage>(SentMessage{.message = message, .sender = MessageQueue::of_thread(), .result = {}});
  {
    std::lock_guard lock(all().mutex);
    const Endpoint* window = find(message.window);
    if (!window) return {};
    window->queue_->hand_over(sent);
  }
  return sent->sender->wait_for_result(*sent);
}

// Works without the lock, since only this thread can end the window.
int32_t Endpoint::deliver(const Message& message) {
  const Endpoint* window = find(message.window);
  if (!window) return 0;
  const Procedure procedure = window->procedure_;  // a copy, since the call may end the window
  return procedure(message);
}

}  // namespace kx

/*
 * Connects handles with their windows and brings messages to them, also from other threads. Each
 * window keeps the queue to which its messages go. Posting leaves the message in that queue;
 * sending runs the procedure at once if the calling thread owns the window, and otherwise hands
 * over a shared record and waits for its result.
 */
#include "runtime/windows/window.h"

#include "runtime/typedef/ids/graphicobject.h"
#include "runtime/values/values.h"
#include "runtime/windows/app_info.h"

namespace kx {
namespace {

// While its lock is held no window ends.
struct AllWindows {
  std::mutex mutex;
  std::vector<uint32_t> handles;
};
AllWindows& all() {
  // Never freed, so windows that end while the program exits can still lock the mutex.
  static AllWindows& windows = *new AllWindows;
  return windows;
}

Window* find(uint32_t handle) { return handle_find<Window>(HandleKind::window, handle); }

// The message for each of its windows.
template <class Each>
void for_everybody(Message message, Each&& each) {
  // Works on a copy with the lock released, because post and send lock the same mutex, which is
  // not recursive. A window that ends meanwhile is not found and gets nothing.
  std::unique_lock lock(all().mutex);
  const std::vector<uint32_t> handles = all().handles;
  lock.unlock();
  for (const uint32_t handle : handles) {
    message.window = handle;
    each(message);
  }
}

}  // namespace

Window::Window(Procedure procedure) : procedure_(std::move(procedure)), handle_(handle_create(HandleKind::window, this)) {
  std::lock_guard lock(all().mutex);
  all().handles.push_back(handle_);
}

Window::~Window() {
  {
    std::lock_guard lock(all().mutex);
    // Under the lock, so that a post from another thread cannot look up the handle while it is
    // being freed.
    handle_free(HandleKind::window, handle_);
    std::erase(all().handles, handle_);
  }
  queue_->forget_window(handle_);
}

bool Window::exists(uint32_t handle) { return find(handle); }

bool Window::is_own(uint32_t handle) {
  std::lock_guard lock(all().mutex);
  const Window* window = find(handle);
  return window && window->queue_ == MessageQueue::of_thread();
}

bool Window::post(const Message& message) {
  if (message.window == everybody) return for_everybody(message, post), true;
  std::lock_guard lock(all().mutex);
  const Window* window = find(message.window);
  if (window) window->queue_->post(message);
  return window;
}

std::optional<int64_t> Window::send(const Message& message) {
  if (message.window == everybody) return for_everybody(message, send), 1;
  if (is_own(message.window)) return deliver(message);
  const auto sent = std::make_shared<SentMessage>(SentMessage{message, MessageQueue::of_thread()});
  {
    std::lock_guard lock(all().mutex);
    const Window* window = find(message.window);
    if (!window) return {};
    window->queue_->hand_over(sent);
  }
  // Waits after the lock is released, since the receiving procedure may need it to post or to end
  // a window.
  return sent->sender->wait_for_result(*sent);
}

int64_t Window::deliver(const Message& message) {
  const Window* window = find(message.window);
  return window ? Procedure(window->procedure_)(message) : 0;   // a copy, since it may end the window
}

// A handle left in the object after its window has ended gives 0.
uint32_t window_of(OB_OBJECT_BASE* object) {
  const uint32_t handle = object ? ob_get_ulong_field(object, ids::graphicobject::__hwnd) : 0;
  return Window::exists(handle) ? handle : 0;
}

uint32_t main_window(ObThis* s) { return s->app_info && Window::exists(s->app_info->mainWindow) ? s->app_info->mainWindow : 0; }

}  // namespace kx

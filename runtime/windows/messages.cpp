/*
 * Gives a thread its messages and lets other threads wake it. Posted messages and the request to
 * quit are guarded by the mutex and announced through arrived_, while the timers are used without
 * a lock and so belong to the owning thread. A posted call travels as an ordinary message with its
 * function and argument packed into wparam and lparam, which dispatch_message casts back and runs.
 */
#include "runtime/windows/messages.h"

#include <bit>

namespace kx {
namespace {

constexpr uint32_t call_message = 0xC000;              // wparam: the function, lparam: its argument
constexpr uint32_t shortest_interval = 10;
constexpr int64_t nanoseconds = 1'000'000;             // of a millisecond

}  // namespace

const std::shared_ptr<MessageQueue>& MessageQueue::of_thread() {
  // Shared, so that a holder of a copy on another thread keeps the queue valid after this thread
  // has ended.
  static thread_local const std::shared_ptr<MessageQueue> queue = std::make_shared<MessageQueue>();
  return queue;
}

void MessageQueue::post(Message message) {
  message.time = tick_count();
  std::lock_guard lock(mutex_);
  posted_.push_back(message);
  arrived_.set();
}

void MessageQueue::post_call(void (*call)(void*), void* argument) {
  post({.message = call_message, .wparam = std::bit_cast<uint64_t>(call), .lparam = std::bit_cast<int64_t>(argument)});
}

// Reaches calls still in the queue; one that peek has already removed will run when it is
// dispatched.
void MessageQueue::cancel_calls(void* argument) {
  std::lock_guard lock(mutex_);
  std::erase_if(posted_, [argument](const Message& m) {
    return !m.window && m.message == call_message && m.lparam == std::bit_cast<int64_t>(argument);
  });
}

void MessageQueue::post_quit(int32_t exit_code) {
  std::lock_guard lock(mutex_);
  // There is one place for the code, so a second request before the first is taken replaces it.
  quit_ = exit_code;
  arrived_.set();
}

bool MessageQueue::peek(Message& message, bool remove) {
  {
    std::lock_guard lock(mutex_);
    if (!posted_.empty()) {
      message = posted_.front();
      if (remove) posted_.pop_front();
      return true;
    }
    if (quit_) {
      message = {.message = WM_QUIT, .wparam = uint64_t(*quit_)};
      if (remove) quit_.reset();
      return true;
    }
    // Reset under the same lock that found both sources empty. Otherwise a message posted between
    // the check and the reset would lose its signal, and wait could sleep although it is there.
    arrived_.reset();
  }
  return next_timer(message, remove);
}

std::optional<int32_t> MessageQueue::take_quit() {
  std::lock_guard lock(mutex_);
  return std::exchange(quit_, {});
}

void MessageQueue::wait(Event& other) {
  Message message;
  if (peek(message, false)) return;
  Event* const both[] = {&arrived_, &other};
  wait_any(both, until_next_timer());
}

// ---- Timers

uint32_t MessageQueue::set_timer(uint32_t window, uint32_t id, uint32_t milliseconds, TimerProc call) {
  if (!window) {
    // Without a window the given id is ignored and a free one is chosen. The counter may wrap
    // around, so 0 and ids still in use are skipped.
    do ++last_timer_;
    while (!last_timer_ || timers_.contains({0, last_timer_}));
    id = last_timer_;
  }
  const uint32_t interval = std::max(milliseconds, shortest_interval);
  // Setting a timer that exists replaces it and starts its interval anew.
  timers_[{window, id}] = {interval, current_clock().elapsed_nano() + interval * nanoseconds, call};
  return id;
}

bool MessageQueue::kill_timer(uint32_t window, uint32_t id) { return timers_.erase({window, id}); }

bool MessageQueue::next_timer(Message& message, bool remove) {
  const int64_t now = current_clock().elapsed_nano();
  const auto earliest = std::min_element(timers_.begin(), timers_.end(),
                                         [](const auto& a, const auto& b) { return a.second.due < b.second.due; });
  if (earliest == timers_.end() || earliest->second.due > now) return false;
  const auto [window, id] = earliest->first;
  message = {window, WM_TIMER, id, std::bit_cast<int64_t>(earliest->second.call), tick_count()};
  // Counted from now, not from the missed due time: a 10 ms timer due at 100 but taken at 135 is
  // next due at 145, so late ticks do not pile up.
  if (remove) earliest->second.due = now + earliest->second.interval * nanoseconds;
  return true;
}

std::optional<std::chrono::milliseconds> MessageQueue::until_next_timer() const {
  if (timers_.empty()) return {};
  int64_t due = INT64_MAX;
  for (const auto& [id, timer] : timers_) due = std::min(due, timer.due);
  const int64_t rest = std::max<int64_t>(due - current_clock().elapsed_nano(), 0);
  // Rounded up: 1,200,000 ns left gives 2 ms. Rounded down, the wait could end before the timer is
  // due.
  return std::chrono::milliseconds((rest + nanoseconds - 1) / nanoseconds);
}

void dispatch_message(const Message& message) {
  if (message.window) return;                          // it has gone meanwhile
  if (message.message == call_message) {
    std::bit_cast<void (*)(void*)>(message.wparam)(std::bit_cast<void*>(message.lparam));
  } else if (message.message == WM_TIMER && message.lparam) {
    std::bit_cast<TimerProc>(message.lparam)(0, uint32_t(message.wparam), message.time);
  }
}

}  // namespace kx

#include "platform/thread/thread.h"

#include <pthread.h>
#include <time.h>

#include <atomic>
#include <condition_variable>
#include <utility>

namespace kx {
namespace {

int64_t read_clock(clockid_t id) {
  timespec now;
  ::clock_gettime(id, &now);
  return int64_t(now.tv_sec) * 1'000'000'000 + now.tv_nsec;
}

const Clock real_clock;
std::atomic<const Clock*> installed_clock = &real_clock;

}  // namespace

// A thread that sleeps until one of its events is set.
class Event::Waiter {
 public:
  explicit Waiter(std::span<Event* const> events) : events_(events) {}
  ~Waiter() {
    for (Event* event : events_) {
      std::lock_guard lock(event->mutex_);
      std::erase(event->waiters_, this);
    }
  }
  void listen() {
    for (Event* event : events_) {
      std::lock_guard lock(event->mutex_);
      event->waiters_.push_back(this);
    }
  }
  void wake() {
    if (std::lock_guard lock(mutex_); std::exchange(woken_, true)) return;
    changed_.notify_one();
  }
  // False when the time is over.
  bool sleep(std::chrono::steady_clock::time_point until) {
    std::unique_lock lock(mutex_);
    return changed_.wait_until(lock, until, [&] { return std::exchange(woken_, false); });
  }

 private:
  const std::span<Event* const> events_;
  std::mutex mutex_;
  std::condition_variable changed_;
  bool woken_ = false;
};

void Event::set() {
  std::lock_guard lock(mutex_);
  set_ = true;
  for (Waiter* waiter : waiters_) waiter->wake();
}

void Event::reset() {
  std::lock_guard lock(mutex_);
  set_ = false;
}

bool Event::take() {
  std::lock_guard lock(mutex_);
  return automatic_ ? std::exchange(set_, false) : set_;
}

bool Event::wait(std::optional<std::chrono::milliseconds> time) {
  Event* const self = this;
  return wait_any({&self, 1}, time) == 0;
}

int wait_any(std::span<Event* const> events, std::optional<std::chrono::milliseconds> time) {
  using std::chrono::steady_clock;
  const auto until = time ? steady_clock::now() + *time : steady_clock::time_point::max();
  Event::Waiter waiter(events);
  waiter.listen();
  do {
    for (size_t i = 0; i < events.size(); ++i)
      if (events[i]->take()) return int(i);
  } while (waiter.sleep(until));
  return -1;
}

int64_t Clock::utc_micro() const { return read_clock(CLOCK_REALTIME) / 1000; }
int64_t Clock::elapsed_nano() const { return read_clock(CLOCK_MONOTONIC); }

const Clock& current_clock() { return *installed_clock.load(std::memory_order_relaxed); }
void set_clock(const Clock* clock) { installed_clock = clock ? clock : &real_clock; }

uint32_t tick_count() { return uint32_t(current_clock().elapsed_nano() / 1'000'000); }
int64_t process_cpu_nano() { return read_clock(CLOCK_PROCESS_CPUTIME_ID); }
int64_t thread_cpu_nano() { return read_clock(CLOCK_THREAD_CPUTIME_ID); }

std::jthread start_thread(const std::string& name, std::function<void(std::stop_token)> body) {
  return std::jthread([name = name.substr(0, 15), body = std::move(body)](std::stop_token stop) {
    ::pthread_setname_np(::pthread_self(), name.c_str());
    body(stop);
  });
}

}  // namespace kx

#include "platform/thread/thread.h"

#include <pthread.h>
#include <semaphore.h>
#include <time.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <latch>
#include <memory>
#include <utility>

#include "platform/memory/reserve.h"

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
  // The alarm wakes the thread. Event::set() rings the alarm only after it has given up the event's lock, since the
  // thread will take that lock when it wakes. By then the Waiter may be gone, because the thread has stopped waiting.
  // So the alarm is shared. It is a semaphore, which takes two calls of the system where a condition variable would
  // take three.
  class Alarm {
   public:
    explicit Alarm(std::shared_ptr<HostLoop> loop) : loop_(std::move(loop)) {
      ::sem_init(&rings_, /*between_processes=*/0, /*value=*/0);
    }
    ~Alarm() { ::sem_destroy(&rings_); }
    Alarm(const Alarm&) = delete;
    void ring() {
      if (loop_) loop_->wake();
      else ::sem_post(&rings_);
    }
    // Sleeps until the alarm rings. Answers false if the monotonic clock reaches `until` before that. Null: sleeps for
    // ever.
    bool wait(const timespec* until) {
      int result = 0;
      do {
        result = until ? ::sem_clockwait(&rings_, CLOCK_MONOTONIC, until) : ::sem_wait(&rings_);
      } while (result != 0 && errno == EINTR);
      return result == 0;
    }

   private:
    const std::shared_ptr<HostLoop> loop_;  // what the thread runs in place of sleeping, or null
    sem_t rings_;
  };

  // Until listen(), no event knows the thread. The constructor doesn't do this: if memory ran out halfway in it, the
  // destructor wouldn't run.
  explicit Waiter(std::span<Event* const> events, std::shared_ptr<HostLoop> loop = {})
      : alarm(std::make_shared<Alarm>(std::move(loop))), events_(events) {}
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
  const std::shared_ptr<Alarm> alarm;

 private:
  const std::span<Event* const> events_;
};

void Event::set() {
  std::vector<std::shared_ptr<Waiter::Alarm>> alarms;
  {
    std::lock_guard lock(mutex_);
    set_ = true;
    for (const Waiter* waiter : waiters_) alarms.push_back(waiter->alarm);
  }
  for (const auto& alarm : alarms) alarm->ring();
}

void Event::reset() {
  std::lock_guard lock(mutex_);
  set_ = false;
}

bool Event::take() {
  std::lock_guard lock(mutex_);
  const bool was_set = set_;
  if (automatic_) set_ = false;
  return was_set;
}

bool Event::wait(std::optional<std::chrono::milliseconds> time) {
  Event* const self = this;
  return wait_any({&self, 1}, time) == 0;
}

// The thread first asks the events to wake it, and only then looks whether one is set. So it misses none.
int wait_any(std::span<Event* const> events, std::optional<std::chrono::milliseconds> time) {
  int64_t end = 0;  // when the wait ends, in nanoseconds of the monotonic clock
  if (time) end = read_clock(CLOCK_MONOTONIC) + std::chrono::nanoseconds(*time).count();
  const timespec until{.tv_sec = end / 1'000'000'000, .tv_nsec = end % 1'000'000'000};
  Event::Waiter waiter(events);
  waiter.listen();
  do {
    for (size_t i = 0; i < events.size(); ++i)
      if (events[i]->take()) return int(i);
  } while (waiter.alarm->wait(time ? &until : nullptr));
  return -1;
}

void wait_any(std::span<Event* const> events, std::optional<std::chrono::milliseconds> time,
              const std::shared_ptr<HostLoop>& loop) {
  Event::Waiter waiter(events, loop);
  waiter.listen();
  if (std::ranges::none_of(events, &Event::take)) loop->run_once(time);
}

static std::atomic<std::shared_ptr<HostLoop> (*)()> find_host_loop = nullptr;
void set_host_loops(std::shared_ptr<HostLoop> (*current)()) { find_host_loop = current; }
std::shared_ptr<HostLoop> current_host_loop() {
  const auto find = find_host_loop.load();
  return find ? find() : nullptr;
}

int64_t Clock::utc_micro() const { return read_clock(CLOCK_REALTIME) / 1000; }
int64_t Clock::elapsed_nano() const { return read_clock(CLOCK_MONOTONIC); }

const Clock& current_clock() { return *installed_clock.load(std::memory_order_relaxed); }
void set_clock(const Clock* clock) { installed_clock = clock ? clock : &real_clock; }

uint32_t tick_count() { return uint32_t(current_clock().elapsed_nano() / 1'000'000); }
int64_t process_cpu_nano() { return read_clock(CLOCK_PROCESS_CPUTIME_ID); }
int64_t thread_cpu_nano() { return read_clock(CLOCK_THREAD_CPUTIME_ID); }

std::jthread start_thread(const std::string& name, std::function<void(std::stop_token)> body) {
  if (addresses_are_short()) {          // the system limits how much address space the process has
    constexpr size_t needed = 2 << 20;  // bytes: twice the stack that threads have under such a limit
    (void)make_room(needed);            // if there is no room, std::jthread throws
  }
  return std::jthread([name = name.substr(0, 15), body = std::move(body)](std::stop_token stop) {
    ::pthread_setname_np(::pthread_self(), name.c_str());
    body(stop);
  });
}

// The C library's pthread_detach() still looks at the thread after it has let it go. If the thread has ended by then,
// its memory is gone.
void start_loose_thread(const std::string& name, std::function<void()> body) {
  const auto is_loose = std::make_shared<std::latch>(1);
  start_thread(name, [is_loose, body = std::move(body)](std::stop_token) {
    is_loose->wait();
    body();
  }).detach();
  is_loose->count_down();
}

}  // namespace kx

// What threads wait for, clocks that tests can set, and named threads.
#pragma once
#include <chrono>
#include <cstdint>
#include <functional>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <thread>
#include <vector>

namespace kx {

// A wake-up call. It stays set until reset(), or, when made `automatic`, until one waiting thread has seen it.
// It takes nothing from the system that could run out: an application without file descriptors must still be able to
// say so.
class Event {
 public:
  explicit Event(bool automatic = false) : automatic_(automatic) {}
  void set();
  void reset();
  // False when the time is over; no time: for ever.
  bool wait(std::optional<std::chrono::milliseconds> time = {});

 private:
  friend int wait_any(std::span<Event* const>, std::optional<std::chrono::milliseconds>);
  class Waiter;
  bool take();
  const bool automatic_;
  std::mutex mutex_;  // guards all that follows
  bool set_ = false;
  std::vector<Waiter*> waiters_;
};

// The index of the first event that is set, -1 when the time is over.
int wait_any(std::span<Event* const> events, std::optional<std::chrono::milliseconds> time = {});

// All times of the system come from here.
class Clock {
 public:
  virtual ~Clock() = default;
  virtual int64_t utc_micro() const;     // since 1970-01-01
  virtual int64_t elapsed_nano() const;  // since some moment; never steps back
};
const Clock& current_clock();
void set_clock(const Clock* clock);  // for tests; null gives the real one back
uint32_t tick_count();               // milliseconds; wraps after 49 days, so compare differences
int64_t process_cpu_nano();
int64_t thread_cpu_nano();

// The name shows in debuggers and process lists (15 characters).
std::jthread start_thread(const std::string& name, std::function<void(std::stop_token)> body);

}  // namespace kx

// What threads wait for, clocks that tests can set, and named threads.
#pragma once
#include <chrono>
#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <thread>

#include "platform/file/safe_update.h"

namespace kx {

// A wake-up call that can be waited for together with sockets and displays. It stays set until reset(), or, when made
// `automatic`, until one waiting thread has seen it.
class Event {
 public:
  explicit Event(bool automatic = false);
  void set();
  void reset();
  // False when the time is over; no time: for ever.
  bool wait(std::optional<std::chrono::milliseconds> time = {});
  int fd() const { return file_.get(); }  // readable while the event is set; what polls it calls reset() or wait()

 private:
  friend int wait_any(std::span<Event* const>, std::optional<std::chrono::milliseconds>);
  bool take();
  const bool automatic_;
  FileDescriptor file_;
};

// The index of the first event that is set, -1 when the time is over.
int wait_any(std::span<Event* const> events, std::optional<std::chrono::milliseconds> time = {});

// All times of the system come from here.
class Clock {
 public:
  virtual ~Clock() = default;
  virtual int64_t utc_micro() const;      // since 1970-01-01
  virtual int64_t elapsed_nano() const;   // since some moment; never steps back
};
const Clock& current_clock();
void set_clock(const Clock* clock);       // for tests; null gives the real one back
uint32_t tick_count();                    // milliseconds; wraps after 49 days, so compare differences
int64_t process_cpu_nano();
int64_t thread_cpu_nano();

// The name shows in debuggers and process lists (15 characters).
std::jthread start_thread(const std::string& name, std::function<void(std::stop_token)> body);

}  // namespace kx

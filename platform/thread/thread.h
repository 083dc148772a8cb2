// What threads wait for, clocks that tests can set, and named threads.
#pragma once
#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <thread>
#include <vector>

namespace kx {

// Threads wait for an event until another thread sets it. The event stays set until reset(), or, when made `automatic`,
// until one waiting thread has seen it. An event uses no resource of the system that could run out: an application that
// has no file descriptors left must still be able to report that.
class HostLoop;
class Event {
 public:
  explicit Event(bool automatic = false) : automatic_(automatic) {}
  void set();
  void reset();
  // False when the event wasn't set in this time. Without a time, it waits for ever.
  bool wait(std::optional<std::chrono::milliseconds> time = {});

 private:
  friend int wait_any(std::span<Event* const>, std::optional<std::chrono::milliseconds>);
  friend void wait_any(std::span<Event* const>, std::optional<std::chrono::milliseconds>,
                       const std::shared_ptr<HostLoop>&);
  class Waiter;  // a thread that waits
  bool take();   // answers whether the event was set; resets an automatic event
  const bool automatic_;
  std::mutex mutex_;  // guards the members below
  bool set_ = false;
  std::vector<Waiter*> waiters_;
};

// Waits for several events at once. Answers the index of the first one that is set, -1 when the time is over.
int wait_any(std::span<Event* const> events, std::optional<std::chrono::milliseconds> time = {});

// A main loop of the program that has a runtime in it. If such a loop has called this thread, it goes on while the
// thread waits for messages, or the program's windows would look dead.
class HostLoop {
 public:
  virtual ~HostLoop() = default;
  virtual void wake() = 0;  // from any thread
  // Does what is due; if there is nothing, waits for it no longer than this.
  virtual void run_once(std::optional<std::chrono::milliseconds>) = 0;
};
// Also returns whenever the loop has done something.
void wait_any(std::span<Event* const> events, std::optional<std::chrono::milliseconds> time,
              const std::shared_ptr<HostLoop>&);
// The loop that has called this thread; null when none has. Code that knows loops of some kind says how to find them.
std::shared_ptr<HostLoop> current_host_loop();
void set_host_loops(std::shared_ptr<HostLoop> (*current)());

// All parts of this program ask the current clock for the time, so a test can set it.
class Clock {
 public:
  virtual ~Clock() = default;
  virtual int64_t utc_micro() const;     // microseconds since 1970-01-01
  virtual int64_t elapsed_nano() const;  // nanoseconds since some moment; never steps back
};
const Clock& current_clock();
void set_clock(const Clock* clock);  // for tests; null: the real clock is used again
uint32_t tick_count();               // milliseconds; wraps after 49 days, so compare differences
int64_t process_cpu_nano();          // nanoseconds that the processors have worked for this process
int64_t thread_cpu_nano();           // nanoseconds that the processors have worked for the calling thread

// The name shows in debuggers and process lists (15 characters).
std::jthread start_thread(const std::string& name, std::function<void(std::stop_token)> body);
// A thread that nobody waits for. Unlike start_thread().detach(), it may end at once.
void start_loose_thread(const std::string& name, std::function<void()> body);

}  // namespace kx

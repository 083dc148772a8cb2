#include "platform/thread/thread.h"

#include <poll.h>
#include <pthread.h>
#include <sys/eventfd.h>
#include <time.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <climits>
#include <system_error>
#include <vector>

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

Event::Event(bool automatic) : automatic_(automatic), file_(::eventfd(0, EFD_NONBLOCK | EFD_CLOEXEC)) {
  if (!file_) throw std::system_error(errno, std::generic_category(), "eventfd");
}

void Event::set() {
  const uint64_t one = 1;
  // Fails only when it has been set 2^64 - 2 times.
  if (::write(file_.get(), &one, sizeof one) < 0) return;
}

void Event::reset() {
  uint64_t count;
  if (::read(file_.get(), &count, sizeof count) < 0) return;  // it was not set
}

bool Event::wait(std::optional<std::chrono::milliseconds> time) {
  Event* const self = this;
  return wait_any({&self, 1}, time) == 0;
}

int wait_any(std::span<Event* const> events, std::optional<std::chrono::milliseconds> time) {
  const auto deadline = std::chrono::steady_clock::now() + time.value_or(std::chrono::milliseconds(0));
  std::vector<pollfd> files;
  for (const Event* event : events) files.push_back({event->fd(), POLLIN, 0});
  for (;;) {
    int left = -1;
    if (time) {
      const auto rest = std::chrono::ceil<std::chrono::milliseconds>(deadline - std::chrono::steady_clock::now());
      left = int(std::clamp<int64_t>(rest.count(), 0, INT_MAX));
    }
    const int ready = ::poll(files.data(), files.size(), left);
    if (ready < 0 && errno != EINTR) throw std::system_error(errno, std::generic_category(), "poll");
    for (size_t i = 0; ready > 0 && i < files.size(); ++i)
      if (files[i].revents && events[i]->take()) return int(i);
    if (ready == 0 && left < INT_MAX) return -1;
  }
}

// Another thread may have taken an automatic event since it was seen.
bool Event::take() {
  uint64_t count;
  return !automatic_ || ::read(file_.get(), &count, sizeof count) == sizeof count;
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

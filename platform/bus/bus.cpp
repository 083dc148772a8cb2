// The connection of this process to the user's D-Bus, and the thread that alone works with it.
#include "platform/bus/bus.h"

#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <future>
#include <mutex>
#include <utility>
#include <vector>

#include "platform/text/characters.h"
#include "platform/text/text.h"
#include "platform/thread/thread.h"

namespace kx::bus {
namespace {

class Connection {
 public:
  Connection() {
    if (wake_ < 0 || sd_bus_open_user(&bus_) < 0) return;
    const int matched = sd_bus_match_signal(bus_, nullptr, "org.freedesktop.DBus", "/org/freedesktop/DBus",
                                            "org.freedesktop.DBus", "NameOwnerChanged", owner_changed, this);
    if (matched < 0) return;
    alive = true;
    start_loose_thread("bus", [this] { serve(); });
  }

  void post(Work work) {
    const std::lock_guard lock(mutex_);
    if (!alive) return;
    waiting_.push_back(std::move(work));
    eventfd_write(wake_, 1);
  }

  std::atomic<bool> alive = false;
  std::vector<std::function<void(const std::string&)>> watchers;  // only the bus's thread uses this

 private:
  // Each connection has a unique name, which begins with a colon. When the name has no owner any more, the program is
  // gone.
  static int owner_changed(sd_bus_message* message, void* self, sd_bus_error*) {
    const char* name = "";
    const char* old_owner = "";
    const char* new_owner = "";
    if (sd_bus_message_read(message, "sss", &name, &old_owner, &new_owner) <= 0) return 0;
    const bool is_gone = name[0] == ':' && new_owner[0] == 0;
    if (!is_gone) return 0;
    for (const auto& watcher : static_cast<Connection*>(self)->watchers) watcher(name);
    return 0;
  }

  std::vector<Work> take_work() {
    const std::lock_guard lock(mutex_);
    std::vector<Work> all;
    all.swap(waiting_);
    return all;
  }

  // Returns when the bus has a message or a time-out, or when there is work.
  void wait() {
    uint64_t until = UINT64_MAX;  // microseconds of the monotonic clock
    sd_bus_get_timeout(bus_, &until);
    timespec now;
    clock_gettime(CLOCK_MONOTONIC, &now);
    const uint64_t now_micros = uint64_t(now.tv_sec) * 1'000'000 + uint64_t(now.tv_nsec) / 1000;

    int timeout = -1;  // in milliseconds, rounded up and at most a minute; negative: for ever
    if (until <= now_micros) timeout = 0;
    else if (until != UINT64_MAX) timeout = int(std::min<uint64_t>((until - now_micros) / 1000 + 1, 60'000));

    pollfd files[] = {{sd_bus_get_fd(bus_), short(sd_bus_get_events(bus_)), 0}, {wake_, POLLIN, 0}};
    eventfd_t count;
    const int ready = ::poll(files, 2, timeout);
    if (ready > 0 && files[1].revents) eventfd_read(wake_, &count);
  }

  void serve() {
    int progress = 0;  // 0: the connection had nothing to do; negative: it has ended
    while (progress >= 0) {
      const std::vector<Work> all = take_work();
      for (const Work& work : all) work(bus_);
      if (progress == 0 && all.empty()) wait();
      progress = sd_bus_process(bus_, nullptr);  // calls the handlers
    }

    // From now on nobody can add work. Work that is left is taken and dropped. This tells those who wait for it in
    // `bus::run` that it wasn't done.
    {
      const std::lock_guard lock(mutex_);
      alive = false;
    }
    take_work();
    for (const auto& watcher : watchers) watcher({});  // an empty name: the bus itself has gone
  }

  const int wake_ = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);  // ends the thread's wait
  sd_bus* bus_ = nullptr;
  std::mutex mutex_;
  std::vector<Work> waiting_;
};

// The process may end right after it has answered a call. So its end waits until everything is sent, a second at most.
void send_rest() {
  const auto sent = std::make_shared<Event>();
  const Work finish = [sent](sd_bus* bus) {
    sd_bus_flush(bus);
    sent->set();
  };
  post([finish](sd_bus*) { post(finish); });  // after an answer that the bus's thread itself is just posting
  if (available()) sent->wait(std::chrono::seconds(1));
}

Connection& connection() {
  static Connection& one = []() -> Connection& {
    std::atexit(send_rest);
    return *new Connection;  // never destroyed, since its thread lasts as long as the process
  }();
  return one;
}

}  // namespace

bool available() { return connection().alive; }
void post(Work work) { connection().post(std::move(work)); }

// When the connection has ended, the work is dropped together with its promise. The future reports that by an
// exception.
bool run(const Work& work) {
  auto done = std::make_shared<std::promise<void>>();
  std::future<void> answer = done->get_future();
  post([&work, done = std::move(done)](sd_bus* bus) {
    work(bus);
    done->set_value();
  });
  try {
    answer.get();
    return true;
  } catch (const std::future_error&) {
    return false;
  }
}

void watch_peers(std::function<void(const std::string&)> watcher) {
  post([watcher = std::move(watcher)](sd_bus*) { connection().watchers.push_back(watcher); });
}

// The bus takes no half of a pair, and none of the numbers that will never be a character.
std::string text_for_bus(std::u16string_view text) {
  std::u16string fit(text.substr(0, text.find(u'\0')));
  for (size_t i = 0; i < fit.size(); ++i) {
    const bool is_pair = has_pair(fit, i);
    const char32_t c = is_pair ? from_pair(fit[i], fit[i + 1]) : fit[i];
    const bool is_no_character = (c & 0xFFFE) == 0xFFFE || (c >= 0xFDD0 && c <= 0xFDEF);
    const size_t length = is_pair ? 2 : 1;
    if (is_no_character || (!is_pair && is_half_pair(fit[i]))) fit.replace(i, length, 1, u'\xFFFD');
    else if (is_pair) ++i;  // skips the second half
  }
  return to_utf8(fit);
}

}  // namespace kx::bus

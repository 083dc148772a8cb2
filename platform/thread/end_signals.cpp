#include "platform/thread/end_signals.h"

#include <atomic>
#include <cerrno>
#include <thread>

namespace kx {
namespace {

std::atomic<EndSignals*> newest = nullptr;
std::atomic<int> raising = 0;  // how many threads are in raise(), and may use `newest`
std::atomic<bool> has_come = false;
std::atomic<std::chrono::steady_clock::time_point> last;
std::atomic<bool> others_ask = false;

// Without an object, as when the process is just about to exit, the signal has its usual effect.
void handle(int signal) {
  if (newest) return EndSignals::raise();
  std::signal(signal, SIG_DFL);
  std::raise(signal);
}

}  // namespace

EndSignals::EndSignals(std::initializer_list<int> signals) : outer_(newest) {
  ::sem_init(&wake_, /*between_processes=*/0, /*value=*/0);
  newest = this;
  struct sigaction action {};
  action.sa_handler = handle;
  action.sa_flags = SA_RESTART;
  for (const int signal : signals) {
    struct sigaction before {};
    ::sigaction(signal, &action, &before);
    before_.emplace_back(signal, before);
  }
  if (has_come) stop_waiting();
}

EndSignals::~EndSignals() {
  for (const auto& [signal, before] : before_) ::sigaction(signal, &before, nullptr);
  newest = outer_;
  while (raising) std::this_thread::yield();
  if (!outer_) has_come = false;
  ::sem_destroy(&wake_);
}

void EndSignals::wait() {
  while (::sem_wait(&wake_) < 0 && errno == EINTR) {}
}

void EndSignals::stop_waiting() { ::sem_post(&wake_); }

void EndSignals::raise(bool asks_windows) {
  last = std::chrono::steady_clock::now();
  others_ask = asks_windows;
  has_come = true;
  ++raising;
  if (EndSignals* const one = newest) one->stop_waiting();
  --raising;
}

std::chrono::steady_clock::time_point EndSignals::came_at() { return last; }
bool EndSignals::windows_are_asked() { return others_ask; }
bool EndSignals::are_heard_by(const struct sigaction& action) { return action.sa_handler == handle; }
bool EndSignals::are_free(const struct sigaction& action) {
  if (action.sa_flags & SA_SIGINFO) return false;  // a handler of the kind that isn't in `sa_handler`
  return action.sa_handler == SIG_DFL || action.sa_flags & int(SA_RESETHAND);
}

}  // namespace kx

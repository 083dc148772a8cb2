// The signals that ask this process to end. Their handler can do hardly more than wake a thread, which does the rest.
#pragma once
#include <semaphore.h>

#include <chrono>
#include <csignal>
#include <initializer_list>
#include <utility>
#include <vector>

namespace kx {

// One object can be made while another one lives. Then the newer one hears the signals, also one that came before.
class EndSignals {
 public:
  explicit EndSignals(std::initializer_list<int> signals);
  ~EndSignals();  // whoever had the signals before gets them again
  EndSignals(const EndSignals&) = delete;

  void wait();  // until a signal has come, or another thread calls stop_waiting()
  void stop_waiting();
  // Whether the handler is ours. Then somebody else may take its signal over, and call raise() in its place, with
  // `asks_windows` if he asks them whether they agree to the end.
  static bool are_heard_by(const struct sigaction&);
  // Whether nobody handles the signal, or only to clean up before the usual end: such a handler is set for a single
  // one. So it can be taken over. Nobody else's can, such as that of a host with its own way to end.
  static bool are_free(const struct sigaction&);
  static void raise(bool asks_windows = false);

  // Of the last signal:
  static std::chrono::steady_clock::time_point came_at();
  static bool windows_are_asked();  // by somebody else

 private:
  sem_t wake_;
  EndSignals* const outer_;
  std::vector<std::pair<int, struct sigaction>> before_;
};

}  // namespace kx

#include "runtime/objmgr/sessions/ending.h"

#include <chrono>
#include <condition_variable>

#include "platform/thread/thread.h"
#include "runtime/events/app_info.h"
#include "runtime/events/window_layer.h"
#include "runtime/h/servers.h"
#include "runtime/objmgr/sessions/process.h"

namespace kx {
namespace {

// Asks the windows, when no script runs in their session, and then closes them. That is a request of its own: if one
// of their scripts was halted, the next ones still run. (Windows that a person sees are asked by the display.)
class EndWindows final : public ObRequest {
 public:
  explicit EndWindows(bool agreed) : agreed_(agreed) {}

 private:
  int32_t execute(ObThis* s) override {
    if (!any_window_open(s)) return queue_done;
    WindowLayer& windows = *s->app_info->windows;
    if (agreed_) windows.end_all();
    else if (windows.agree_to_end()) ob_add_request(s, std::make_shared<EndWindows>(/*agreed=*/true));
    return queue_done;
  }
  bool isEnd() const override { return true; }
  const bool agreed_;
};

// Nobody handles SIGTERM, or only cleans up before the usual end.
bool is_free() {
  struct sigaction now {};
  if (::sigaction(SIGTERM, nullptr, &now) != 0 || now.sa_flags & SA_SIGINFO) return false;
  return now.sa_handler == SIG_DFL || now.sa_flags & int(SA_RESETHAND);
}

// A signal has come. Returns when a window has refused, or the application has ended.
void hurry(ObSession& session, ObProcessMgr& manager, const std::stop_token& stop) {
  constexpr std::chrono::milliseconds step{100};
  const auto has_refused = [&] { return manager.refusedAt() >= EndSignals::came_at(); };
  if (!has_refused()) {
    manager.expectQuestion(EndSignals::came_at());
    if (!EndSignals::windows_are_asked()) session.addRequest(std::make_shared<EndWindows>(/*agreed=*/false));
  }
  std::mutex nothing;  // nobody signals the condition, but a request to stop ends the wait at once
  std::condition_variable_any pause;
  std::unique_lock lock(nothing);
  while (!has_refused() && !stop.stop_requested()) {
    const bool asks_person = manager.asksWindows() && session.isIdle();  // a script of theirs waits in a box
    if (asks_person) session.calm();
    else if (!session.hurry()) end_process_with_hanging_call();
    pause.wait_for(lock, stop, step, [&] { return stop.stop_requested(); });
  }
  if (!stop.stop_requested()) session.calm();
}

}  // namespace

EndBySignal::EndBySignal(ObThis* s) {
  if (!s->app_info || s->app_info->hosted || !is_free()) return;
  signals_ = std::make_unique<EndSignals>(std::initializer_list<int>{SIGTERM});
  try {
    thread_ = start_thread("end", [signals = signals_.get(), session = ob_get_session_object(s),
                                   &manager = ob_get_process_mgr(s)](std::stop_token stop) {
      while (!stop.stop_requested()) {
        signals->wait();
        if (!stop.stop_requested()) hurry(*session, manager, stop);
      }
    });
  } catch (const std::system_error&) {  // no more threads: the signal has its usual effect
    signals_.reset();
  }
}

EndBySignal::~EndBySignal() {
  if (!signals_) return;
  thread_.request_stop();
  signals_->stop_waiting();
  thread_.join();
}

}  // namespace kx

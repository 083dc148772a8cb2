#include "runtime/objmgr/sessions/ending.h"

#include "platform/thread/thread.h"
#include "runtime/events/app_info.h"
#include "runtime/events/window_layer.h"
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
    if (!any_window_open(s)) {
      ob_get_process_mgr(s).expectQuestion({});  // nobody answers
      return queue_done;
    }
    WindowLayer& windows = *s->app_info->windows;
    if (agreed_) windows.end_all();
    else if (windows.agree_to_end()) ob_add_request(s, std::make_shared<EndWindows>(/*agreed=*/true));
    return queue_done;
  }
  bool isEnd() const override { return true; }
  bool asksWindows() const override { return !agreed_; }
  const bool agreed_;
};

// A signal has come. If a window refuses, whoever has asked it calms the session. But the answer may be quicker than
// this thread.
void end(ObSession& session, ObProcessMgr& manager) {
  const auto has_refused = [&] { return manager.refusedAt() >= EndSignals::came_at(); };
  if (has_refused()) return;
  manager.expectQuestion(EndSignals::came_at());
  session.hurry();
  if (!EndSignals::windows_are_asked()) session.addRequest(std::make_shared<EndWindows>(/*agreed=*/false));
  if (has_refused()) session.calm();
}

}  // namespace

EndBySignal::EndBySignal(ObThis* s) {
  struct sigaction now {};
  const bool is_free = ::sigaction(SIGTERM, nullptr, &now) == 0 && EndSignals::are_free(now);
  if (!s->app_info || s->app_info->hosted || !is_free) return;
  signals_ = std::make_unique<EndSignals>(std::initializer_list<int>{SIGTERM});
  try {
    thread_ = start_thread("end", [signals = signals_.get(), session = ob_get_session_object(s),
                                   &manager = ob_get_process_mgr(s)](std::stop_token stop) {
      for (signals->wait(); !stop.stop_requested(); signals->wait()) end(*session, manager);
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

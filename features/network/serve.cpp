// The work of `kx serve`, between the application's open and close events.
#include <sys/eventfd.h>
#include <unistd.h>

#include <csignal>

#include "features/network/network.h"
#include "features/network/session/messages.h"
#include "features/network/transport/connection.h"
#include "features/network/transport/sockets.h"
#include "platform/thread/thread.h"
#include "runtime/objmgr/sessions/process.h"
#include "runtime/objmgr/sessions/run.h"

namespace kx {
namespace {

// Set by signals, which can do no more than write to it, and by administrators.
class StopRequest {
 public:
  StopRequest() {
    event_ = ::eventfd(0, EFD_CLOEXEC);
    struct sigaction action {};
    action.sa_handler = [](int) { set(); };
    action.sa_flags = SA_RESTART;
    ::sigaction(SIGTERM, &action, &old_[0]);
    ::sigaction(SIGINT, &action, &old_[1]);
  }
  ~StopRequest() {
    ::sigaction(SIGTERM, &old_[0], nullptr);
    ::sigaction(SIGINT, &old_[1], nullptr);
    ::close(event_);
  }
  static void set() {
    const uint64_t one = 1;
    if (::write(event_, &one, sizeof one) < 0) return;
  }
  static void wait() {
    uint64_t count;
    while (::read(event_, &count, sizeof count) < 0 && errno == EINTR) {}
  }

 private:
  static inline int event_ = -1;
  struct sigaction old_[2];
};

class Nothing final : public ObRequest {
  int32_t execute(ObThis*) override { return 0; }
};

// [HOST:]PORT, pipe:NAME, or DRIVER@LIBRARY:[LOCATION:]SERVICE
void set_address(SmiProperties& properties, std::u16string_view address) {
  const size_t first = address.find(u':');
  const std::u16string_view way = first == address.npos ? u"" : address.substr(0, first);
  const bool is_pipe = way == u"pipe", own_driver = way.find(u'@') != way.npos;
  if (is_pipe || own_driver) address.remove_prefix(first + 1);
  const size_t colon = is_pipe ? address.npos : address.rfind(u':');
  std::u16string_view host = colon == address.npos ? u"" : address.substr(0, colon);
  if (host.starts_with(u'[') && host.ends_with(u']')) host = host.substr(1, host.size() - 2);
  properties.set(u"__DriverName", own_driver ? way : is_pipe ? u"NamedPipes" : u"Winsock");
  properties.set(u"__Location", host.empty() && !is_pipe && !own_driver ? u"127.0.0.1" : host);
  properties.set(u"__ApplicationName", address.substr(colon + 1));
}

// What a driver of one's own knows beside these, only it can tell.
std::u16string wrong_setting(const SmiProperties& properties, std::u16string_view settings) {
  if (properties.getString(u"__DriverName").find(u'@') != std::u16string::npos) return {};
  return find_wrong_setting(settings, {u"MaxConnections", u"MaxMessage", u"IdleTimeOut"}, {u"PipeFolder", u"Trace"});
}

}  // namespace

void kx_serve_clients(ObThis* s, const ServeOptions& options, std::string& failure) {
  const auto listener = std::make_shared<SMI_LISTENER>(), inner = std::make_shared<SMI_LISTENER>();
  set_address(*listener->properties, options.address);
  if (const std::u16string wrong = wrong_setting(*listener->properties, options.settings); !wrong.empty()) {
    failure = "this setting is wrong: " + to_utf8(wrong);
    return;
  }
  if (!listener->properties->setList(u"__Options", options.settings) ||
      !listener->trace->setOptions(listener->properties->getString(u"Trace"))) {
    failure = "These settings are wrong: " + to_utf8(options.settings);
    return;
  }
  raise_descriptor_limit();
  StopRequest stop;
  std::atomic<bool> stopping{false};
  inner->properties->set(u"__DriverName", u"Inproc");  // for the server's own scripts
  for (const auto& one : {listener, inner}) {
    one->createSession = [s] { return ob_get_process_mgr(s).createSession(s, ObSession::outside); };
    one->stopServer = StopRequest::set;
  }
  dkx_register_session_service();
  for (const auto& one : {listener, inner})
    if (const SmiError error = one->startListening(); error.failed()) {
      failure = to_utf8(error.text);
      return;
    }
  options.ready(to_utf8(listener->getAddress()));
  std::jthread waiting = start_thread("stop", [&, session = ob_get_session_object(s)](std::stop_token) {
    StopRequest::wait();
    stopping = true;
    session->addRequest(std::make_shared<Nothing>());  // the loop looks at the condition after each request
  });
  FN_DoMessageLoop(s, [&] { return stopping.load(); });
  StopRequest::set();
  waiting.join();
  for (const auto& one : {inner, listener}) one->stopListening();
  for (const auto& one : {inner, listener}) one->closeAllConnections();
}

}  // namespace kx

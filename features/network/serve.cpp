// Letting clients in: the work of `kx serve` between the application's open and close events, and servers within other
// programs.
#include <sys/eventfd.h>
#include <unistd.h>

#include <csignal>
#include <stdexcept>

#include "features/network/network.h"
#include "features/network/session/messages.h"
#include "features/network/transport/connection.h"
#include "features/network/transport/sockets.h"
#include "platform/thread/thread.h"
#include "runtime/h/feature.h"
#include "runtime/h/servers.h"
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

// False when the time has passed before.
bool stops_in_time(const std::stop_token& stop) {
  std::mutex nothing;
  std::condition_variable_any pause;
  std::unique_lock lock(nothing);
  return pause.wait_for(lock, stop, time_to_finish, [&] { return stop.stop_requested(); });
}

// Sees to it that no script holds up the end, until the run has ended.
struct Ending : FeatureState {
  std::jthread watch;
  void run_ends(ObThis*) override { watch = {}; }

  void begin(const std::shared_ptr<ObSession>& main, ObProcessMgr& manager) {
    watch = start_thread("ending", [main, &manager](std::stop_token stop) {
      do {
        if (!main->hurry()) end_process_with_hanging_call();
        bool hangs = false;
        for (const auto& session : manager.sessions()) hangs |= !session->hurry();
        // The application's event close comes first.
        if (hangs && manager.isEnding()) end_process_with_hanging_call();
      } while (!stops_in_time(stop));
    });
  }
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
  if (own_driver) properties.set(u"__DriverName", way);
  else properties.set(u"__DriverName", is_pipe ? u"NamedPipes" : u"Winsock");
  properties.set(u"__Location", host.empty() && !is_pipe && !own_driver ? u"127.0.0.1" : host);
  properties.set(u"__ApplicationName", address.substr(colon + 1));
}

// What a driver of one's own knows beside these, only it can tell.
std::u16string wrong_setting(const SmiProperties& properties, std::u16string_view settings) {
  if (properties.getString(u"__DriverName").find(u'@') != std::u16string::npos) return {};
  return find_wrong_setting(settings, {u"MaxConnections", u"MaxMessage", u"IdleTimeOut"}, {u"PipeFolder", u"Trace"});
}

// Both kinds of server: a process that does nothing else, and a part of a host program.
class ClientListener final : public HostedServer {
 public:
  // `stop`: an administrator wants it.
  ClientListener(ObThis* s, std::u16string_view address, std::u16string_view settings, std::function<void()> stop) {
    set_address(*listener_->properties, address);
    if (const std::u16string wrong = wrong_setting(*listener_->properties, settings); !wrong.empty())
      throw std::runtime_error("this setting is wrong: " + to_utf8(wrong));
    if (!listener_->properties->setList(u"__Options", settings) ||
        !listener_->trace->setOptions(listener_->properties->getString(u"Trace")))
      throw std::runtime_error("These settings are wrong: " + to_utf8(settings));
    raise_descriptor_limit();
    inner_->properties->set(u"__DriverName", u"Inproc");  // for the server's own scripts
    dkx_register_session_service();
    for (const auto& one : {listener_, inner_}) {
      one->createSession = [s] { return ob_get_process_mgr(s).createSession(s, ObSession::outside); };
      one->stopServer = stop;
      if (const SmiError error = one->startListening(); error.failed()) throw std::runtime_error(to_utf8(error.text));
    }
  }

  std::string address() const override { return to_utf8(listener_->getAddress()); }
  ServerCounters counters() const override {
    const SmiStatistics& all = listener_->statistics;
    return {uint32_t(listener_->connections().size()),
            all.connections_opened,
            all.messages_received,
            all.messages_sent,
            all.bytes_received,
            all.bytes_sent};
  }
  bool end() override {
    for (const auto& one : {inner_, listener_}) one->stopListening();
    for (const auto& one : {inner_, listener_}) one->closeAllConnections();
    return true;
  }

 private:
  const std::shared_ptr<SMI_LISTENER> listener_ = std::make_shared<SMI_LISTENER>(),
                                      inner_ = std::make_shared<SMI_LISTENER>();
};

class EmbeddedListener final : public HostedServer {
 public:
  EmbeddedListener(ObThis* s, std::u16string_view address, std::u16string_view settings)
      : listener_(s, address, settings, [asked = stop_asked_] { *asked = true; }) {}
  std::string address() const override { return listener_.address(); }
  ServerCounters counters() const override {
    ServerCounters all = listener_.counters();
    all.stop_asked = *stop_asked_;
    return all;
  }
  bool end() override { return listener_.end(); }

 private:
  const std::shared_ptr<std::atomic<bool>> stop_asked_ = std::make_shared<std::atomic<bool>>(false);
  ClientListener listener_;
};

}  // namespace

HostedServer* kx_make_listener(ObThis* s, const char* address, const char* settings) {
  return new EmbeddedListener(s, to_utf16(address), to_utf16(settings));
}

void kx_serve_clients(ObThis* s, const ServeOptions& options, std::string& failure) try {
  StopRequest stop;
  std::atomic<bool> stopping{false};
  Ending& ending = state_of<Ending>(s);
  ClientListener listener(s, options.address, options.settings, StopRequest::set);
  options.ready(listener.address());
  std::jthread waiting = start_thread("stop", [&, session = ob_get_session_object(s)](std::stop_token loop_has_ended) {
    StopRequest::wait();
    stopping = true;
    ending.begin(session, ob_get_process_mgr(s));
    session->addRequest(std::make_shared<Nothing>());  // the loop looks at the condition after each request
    if (!stops_in_time(loop_has_ended)) session->refuseLocalPosts();  // an event that posts itself would go on for ever
  });
  FN_DoMessageLoop(s, [&] { return stopping.load(); });
  StopRequest::set();
  waiting = {};
  listener.end();
  if (s->app_info->restart) ending.watch = {};
} catch (const std::runtime_error& e) {
  failure = e.what();
}

}  // namespace kx

// Servers for clients. There are two kinds: the command `kx serve`, which serves clients between the application's open
// and close events, and programs that have a server beside other work.
#include <csignal>
#include <stdexcept>

#include "features/network/network.h"
#include "features/network/session/messages.h"
#include "features/network/transport/connection.h"
#include "features/network/transport/sockets.h"
#include "platform/thread/end_signals.h"
#include "platform/thread/thread.h"
#include "runtime/events/app_info.h"
#include "runtime/events/window_layer.h"
#include "runtime/model/feature.h"
#include "runtime/model/servers.h"
#include "runtime/objmgr/sessions/process.h"
#include "runtime/objmgr/sessions/run.h"

namespace kx {
namespace {

// SIGHUP asks servers to read their settings again. This server ignores it.
class IgnoresHangup {
 public:
  IgnoresHangup() {
    struct sigaction action {};
    action.sa_handler = [](int) {};  // not SIG_IGN, which the programs that scripts start would inherit
    action.sa_flags = SA_RESTART;
    ::sigaction(SIGHUP, &action, &before_);
  }
  ~IgnoresHangup() { ::sigaction(SIGHUP, &before_, nullptr); }

 private:
  struct sigaction before_ {};
};

// A request that does nothing but wake the thread that takes it.
class Nothing final : public ObRequest {
  int32_t execute(ObThis*) override { return 0; }
};

// Takes an address apart: [HOST:]PORT, pipe:NAME, or DRIVER@LIBRARY:[LOCATION:]SERVICE. The last form is for a
// transport in a library of another maker.
void set_address(SmiProperties& properties, std::u16string_view address) {
  const size_t first = address.find(u':');
  const std::u16string_view way = first == address.npos ? u"" : address.substr(0, first);
  if (way == u"pipe") {
    properties.set(u"__DriverName", u"NamedPipes");
    properties.set(u"__Location", u"");
    properties.set(u"__ApplicationName", address.substr(first + 1));
    return;
  }

  const bool own_driver = way.find(u'@') != way.npos;
  if (own_driver) address.remove_prefix(first + 1);
  const size_t colon = address.rfind(u':');
  std::u16string_view host = colon == address.npos ? u"" : address.substr(0, colon);
  if (host.starts_with(u'[') && host.ends_with(u']')) host = host.substr(1, host.size() - 2);  // IPv6
  if (host.empty() && !own_driver) host = u"127.0.0.1";
  properties.set(u"__DriverName", own_driver ? way : u"Winsock");
  properties.set(u"__Location", host);
  // Without a colon this is the whole address: npos + 1 is 0.
  properties.set(u"__ApplicationName", address.substr(colon + 1));
}

// The first setting that is wrong, or nothing. For a transport of another maker, all settings are accepted, since only
// that transport knows them.
std::u16string wrong_setting(const SmiProperties& properties, std::u16string_view settings) {
  if (properties.getString(u"__DriverName").find(u'@') != std::u16string::npos) return {};
  return find_wrong_setting(
      settings,
      {.counts = {u"MaxConnections", u"MaxMessage"}, .numbers = {u"IdleTimeOut"}, .texts = {u"PipeFolder", u"Trace"}});
}

// What both kinds of server have: the listeners to which clients connect, and the clients' sessions.
class ClientListener final : public HostedServer {
 public:
  // `stop` is called when an administrator wants the server to end. Throws when the address or a setting is wrong, or
  // when listening at the address fails.
  ClientListener(ObThis* s, std::u16string_view address, std::u16string_view settings, std::function<void()> stop) {
    set_address(*listener_->properties, address);
    if (const std::u16string wrong = wrong_setting(*listener_->properties, settings); !wrong.empty())
      throw std::runtime_error("this setting is wrong: " + to_utf8(wrong));
    if (!listener_->properties->setList(u"__Options", settings))
      throw std::runtime_error("these settings are wrong: " + to_utf8(settings));
    const std::u16string wrong_trace = listener_->trace->setOptions(listener_->properties->getString(u"Trace"));
    if (!wrong_trace.empty()) throw std::runtime_error("Trace: " + to_utf8(wrong_trace));

    raise_descriptor_limit();
    inner_->properties->set(u"__DriverName", u"Inproc");  // for connections within this process
    dkx_register_session_service();                       // lets each new connection work with sessions
    for (const auto& one : {listener_, inner_}) {
      // Each client gets a session of the kind `outside`, which ends when the connection tells it to.
      one->createSession = [s, all = sessions_] {
        const auto session = ob_get_process_mgr(s).createSession(s, ObSession::outside);
        all->add(session);
        return session;
      };
      one->stopServer = stop;
      if (const SmiError error = one->startListening(); error.failed()) throw std::runtime_error(to_utf8(error.text));
    }
  }

  std::string address() const override { return to_utf8(listener_->getAddress()); }
  ServerCounters counters() const override {
    const SmiStatistics& all = listener_->statistics;
    return {.connections = uint32_t(listener_->connections().size()),
            .connections_opened = all.connections_opened,
            .messages_received = all.messages_received,
            .messages_sent = all.messages_sent,
            .bytes_received = all.bytes_received,
            .bytes_sent = all.bytes_sent};
  }
  // From now on no client gets in, and no new call. Those that run or wait already are carried out in time, and may
  // still need the connections within this process.
  void refuse() {
    sessions_->hurry();
    listener_->stopListening();
    listener_->stopAccepting();
  }
  bool end() override {
    // Clients' functions go on to their end, and may need connections within this process for that.
    for (const auto& one : {listener_, inner_}) {
      one->stopListening();
      one->closeAllConnections();
    }
    write_all_log_counts();
    return true;
  }
  WatchedSessions& sessions() { return *sessions_; }

 private:
  // Of all clients. The session of one that has left stays here as long as its scripts run.
  const std::shared_ptr<WatchedSessions> sessions_ = std::make_shared<WatchedSessions>();
  const std::shared_ptr<SMI_LISTENER> listener_ = std::make_shared<SMI_LISTENER>();  // at the address
  const std::shared_ptr<SMI_LISTENER> inner_ = std::make_shared<SMI_LISTENER>();     // for the server's own scripts
};

// The server within a program that has other work. The program asks now and then whether an administrator wants the
// server to stop.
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
  // False when a session hangs in a call outside of scripts.
  bool end() override {
    listener_.sessions().hurry();
    listener_.end();
    return listener_.sessions().awaitEnd();
  }

 private:
  const std::shared_ptr<std::atomic<bool>> stop_asked_ = std::make_shared<std::atomic<bool>>(false);
  ClientListener listener_;
};

}  // namespace

HostedServer* kx_make_listener(ObThis* s, const char* address, const char* settings) {
  return new EmbeddedListener(s, to_utf16(address), to_utf16(settings));
}

void kx_serve_clients(ObThis* s, const ServeOptions& options, std::string& failure) try {
  const IgnoresHangup ignores_hangup;
  EndSignals stop({SIGTERM, SIGINT});
  std::atomic<bool> stopping{false};
  ClientListener listener(s, options.address, options.settings, [&stop] { stop.stop_waiting(); });
  options.ready(listener.address());

  const std::shared_ptr<ObSession> session = ob_get_session_object(s);
  std::jthread waiting = start_thread("stop", [&](std::stop_token) {
    stop.wait();
    stopping = true;
    session->hurry();
    listener.refuse();                                 // at once, since the session may still have work
    session->addRequest(std::make_shared<Nothing>());  // the loop looks at the condition after each request
  });
  FN_DoMessageLoop(s, [&] { return stopping.load(); });
  stop.stop_waiting();  // the loop may have ended by itself
  waiting = {};
  listener.end();
  if (s->app_info->restart) session->calm();  // it goes on
  else if (any_window_open(s) && !s->engine.halt_flag()) s->app_info->windows->end_all();
} catch (const std::runtime_error& e) {
  failure = e.what();
}

}  // namespace kx

// Connections between runtimes, whatever carries them: SMI_CONNECTION is one end of a conversation, SMI_LISTENER waits
// for peers, SMI_SERVICE_MANAGER makes both and knows the transports and the services.
//
// A connection sends requests and replies (message.h). Its reading thread hands replies to whoever waits for them, and
// requests to the service that they name; the service number 0 is the session service (features/network/session).
//
// The bytes are carried by a driver (include/kx/transport.h), one for each transport, such as TCP. A server's peer is a
// stranger, who may do little, until it has asked for a session. Once it has logged in it is "admitted".
#pragma once
#include <atomic>
#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "features/network/transport/message.h"
#include "features/network/transport/properties.h"
#include "features/network/transport/trace.h"
#include "include/kx/transport.h"

namespace kx {

class DKX_Connection;  // features/network/connection
class ObSession;       // runtime/objmgr
class SmiBacklog;
class SMI_CONNECTION;
class SMI_LISTENER;

constexpr uint8_t session_service_id = 0;

// Makes and processes requests of one kind on one connection, which owns it. Whoever keeps a service for later keeps
// its connection, too.
class SMI_SERVICE {
 public:
  virtual ~SMI_SERVICE() = default;
  // On the connection's reading thread, one message after the other. The connection answers a request that fails; a
  // service that has answered it already gives no error.
  virtual SmiError handleRequest(const MessagePtr&) = 0;
  // The link is down; on the reading thread. True: the service has something to end on another thread, and calls the
  // connection's close() after that.
  virtual bool onDisconnected() = 0;
  // The client has to go: it was idle for too long, the server stops, or an administrator wants it. `requester` is then
  // the id of the administrator's queue, else empty.
  virtual void forceDisconnect(std::u16string_view requester) = 0;
  // Called every few seconds. A client whom an administrator wants to go, and who still works, is stopped in the end.
  virtual void hurry() {}
  // Nothing is running or queued for the peer. Also true before it has asked for a session.
  virtual bool isIdle() = 0;
};
using SMI_SERVICE_FACTORY = std::function<std::shared_ptr<SMI_SERVICE>(SMI_CONNECTION&)>;

// Where a connection's replies go, and where threads wait for them.
class SMI_REPLY_WAITER {
 public:
  virtual ~SMI_REPLY_WAITER() = default;
  virtual void expectReply(uint32_t sequence) = 0;  // before the request is sent
  virtual void dropReply(uint32_t sequence) = 0;    // the request couldn't be sent, so none will come
  // On the reading thread. A reply that nobody expects is dropped. `more` says that further replies to the same request
  // will come.
  virtual void deliverReply(uint32_t sequence, bool more, const MessagePtr&) = 0;
  // smi_done, smi_wait_aborted, or another failure.
  virtual uint32_t waitForReply(uint32_t sequence, MessagePtr& reply) = 0;
  virtual void abortWaits() = 0;  // all waits for this connection's replies
};

// Limits of what a peer may do. See docs/servers.md.
struct SmiLimits {
  static constexpr uint32_t before_login = 64 << 10;       // bytes of a message
  static constexpr uint32_t default_message = 16 << 20;    // the property MaxMessage
  static constexpr uint32_t requests = 1000;               // received and not done with
  static constexpr uint32_t default_connections = 1000;    // the property MaxConnections
  static constexpr size_t strangers = 100;                 // connected, and not yet logged in
  static constexpr uint32_t stranger_milliseconds = 1000;  // are theirs before another one may take their place
  static constexpr uint32_t login_seconds = 30;
  static constexpr uint32_t send_seconds = 60;
  static constexpr uint32_t answer_seconds = 120;  // to the login
};

// What a server tells its host of its work.
struct SmiStatistics {
  std::atomic<uint32_t> connections_opened{0};
  std::atomic<uint32_t> messages_sent{0};
  std::atomic<uint32_t> messages_received{0};
  std::atomic<uint64_t> bytes_sent{0};
  std::atomic<uint64_t> bytes_received{0};
};

// One end of a conversation. It reads on a thread of its own, and may be used from any.
class SMI_CONNECTION : public std::enable_shared_from_this<SMI_CONNECTION> {
 public:
  // The service manager makes connections.
  SMI_CONNECTION(std::shared_ptr<SmiProperties>, std::shared_ptr<SMI_TRACE>, std::shared_ptr<SMI_LISTENER> = nullptr);
  ~SMI_CONNECTION();
  SMI_CONNECTION(const SMI_CONNECTION&) = delete;

  const uint32_t id;
  const std::shared_ptr<SmiProperties> properties;
  const std::shared_ptr<SMI_TRACE> trace;
  const std::shared_ptr<SMI_LISTENER> listener;  // null: this is the end that has connected
  SmiStatistics statistics;
  // What stands behind the connection object of a client's script, and hears what becomes of this link and its calls.
  // To be locked on its session's thread only.
  std::weak_ptr<DKX_Connection> user;

  // Connects to where the properties __DriverName, __Location and __ApplicationName point.
  SmiError connect();
  // From any thread. `synchronous`: waitForReply() comes next, with the message's sequence number.
  SmiError send(const SMIMSG&, bool synchronous = false);
  SmiError waitForReply(uint32_t sequence, MessagePtr& reply);
  void setReplyWaiter(std::shared_ptr<SMI_REPLY_WAITER>);

  // Traces a failure, and answers it.
  SmiError failed(SmiError) const;

  // For a client's session that waits for a reply, and so can read in place of the reading thread. The first answers
  // the descriptor to wait for; -1: the reading thread has to read.
  int beginReading();
  void endReading(bool arrived);

  // Somebody waits for a reply, which may stand behind many requests: so the reading thread takes in more of them than
  // usual. send() does this for waitForReply(); whoever waits by other means calls it.
  void expectReply();

  // The peer asks for a session, and takes one of the listener's places; smi_busy: there is none. Who it is goes into
  // the log. At services that know no login, the first request does this.
  SmiError enter(std::u16string_view user = {});
  void turnAway();  // the peer gets no session after all, and gives its place back
  // The peer has logged in: its messages may now be as long as MaxMessage says.
  void admit() { admitted_ = true; }
  void stopAccepting() { accepting_ = false; }  // refuses requests; replies still come through
  bool isAccepting() const { return accepting_; }
  bool isLocal() const { return local_; }  // connected with itself, by the driver "Local"
  std::shared_ptr<SMI_SERVICE> getService(uint8_t number = session_service_id) const;
  void setService(uint8_t number, std::shared_ptr<SMI_SERVICE>);

  // The peer takes leave, and has answered all that it has carried out. `unanswered` is the failure of the requests
  // that get no answer any more.
  void noteLeave() { peer_has_left_ = true; }
  SmiError unanswered() const {
    if (peer_has_left_) return shuttingDown();
    return smi_error(smi_aborted);
  }
  SmiError shuttingDown() const;  // the failure that says so

  // The peer ends the link now, and everybody knows why: no service has to hear of it.
  void expectEnd() { ending_ = true; }
  // These end the link on purpose, from any thread, and tell no service. On a server, close() has to follow.
  void disconnect();
  void waitForDisconnect();  // and for its reading thread
  // Disconnects, gives the services up and leaves the listener. The connection can't be used again.
  void close();

  // ---- For the listener

  bool attachDriver(std::shared_ptr<SMI_DRIVER_CONNECTION>);  // false: there is no further thread
  bool isAdmitted() const { return admitted_; }
  uint32_t longestMessage() const {
    const bool is_stranger = listener && !admitted_;
    return is_stranger ? uint32_t(SmiLimits::before_login) : longest_message_;
  }
  bool isIdle() const;  // every service is
  uint32_t idleMilliseconds() const;
  uint32_t ageMilliseconds() const;
  // A peer is a client once it has asked for a session. One that is leaving has been too slow, and can't log in any
  // more.
  enum Standing : uint8_t { stranger, client, leaving };
  std::atomic<Standing> standing{stranger};                 // changed by the listener
  std::u16string who(std::u16string_view user = {}) const;  // for the log
  void forceDisconnect(std::u16string_view requester = {});
  void hurry();

 private:
  using Driver = std::shared_ptr<SMI_DRIVER_CONNECTION>;
  void readMessages(const Driver&, SmiBacklog&);
  bool readMessage(SMI_DRIVER_CONNECTION&, SmiBacklog&);
  SmiError processMessage(const MessagePtr&);
  void replyWithError(uint32_t sequence, const SmiError&);
  void linkIsDown(const Driver&);
  void end(bool wait);                                                // `wait`: also for the reading thread
  void traceBlock(bool sent, std::span<const uint8_t>, bool secret);  // secret: only its length is traced
  Driver driver() const;
  std::shared_ptr<SmiBacklog> backlog() const;
  std::shared_ptr<SMI_REPLY_WAITER> replyWaiter() const;
  std::vector<std::shared_ptr<SMI_SERVICE>> services() const;

  mutable std::mutex mutex_;  // guards the next six
  Driver driver_;
  std::shared_ptr<SmiBacklog> backlog_;                 // the requests that aren't done with: see connection.cpp
  std::vector<std::shared_ptr<SMI_SERVICE>> services_;  // by number
  std::shared_ptr<SMI_REPLY_WAITER> waiter_;
  std::jthread reader_;
  bool closed_ = false;
  std::shared_ptr<class SharedConnection> turn_;  // the driver, as long as the session's thread reads from it
  std::mutex sending_;
  std::atomic<bool> accepting_{true};
  std::atomic<bool> admitted_{false};
  std::atomic<bool> local_{false};
  std::atomic<bool> ending_{false};
  std::atomic<bool> peer_has_left_{false};
  std::atomic<uint32_t> last_activity_;
  const uint32_t begun_;  // these two as tick_count() has them, in milliseconds
  std::u16string peer_;   // the address, for the log
  uint32_t longest_message_ = SmiLimits::default_message;
};

SmiError smi_driver_error(const SMI_DRIVER_ERROR&);
// The failure that a reply reports if no service has written it: the peer is busy or shutting down, for example.
SmiError smi_reply_error(const SMIMSG& reply);
// Waits for the thread's end. A thread can't wait for itself: if it makes this call, the next caller waits for it.
void smi_end_thread(std::jthread);

// A server's port, with the connections that have come by it.
class SMI_LISTENER : public std::enable_shared_from_this<SMI_LISTENER> {
 public:
  SMI_LISTENER() = default;
  ~SMI_LISTENER();
  SMI_LISTENER(const SMI_LISTENER&) = delete;

  const std::shared_ptr<SmiProperties> properties = std::make_shared<SmiProperties>();
  const std::shared_ptr<SMI_TRACE> trace = std::make_shared<SMI_TRACE>();
  SmiStatistics statistics;
  // The host sets both functions before it listens. The first makes a session for a client that logs in, which runs on
  // a thread of its own, and answers null when it can't.
  std::function<std::shared_ptr<ObSession>()> createSession;
  std::function<void()> stopServer;  // an administrator asks for it

  SmiError startListening();
  void stopListening();
  std::u16string getAddress() const;  // "127.0.0.1:4711"; empty unless it listens
  std::vector<std::shared_ptr<SMI_CONNECTION>> connections() const;
  std::shared_ptr<SMI_CONNECTION> findConnection(uint32_t id) const;
  void closeAllConnections();  // in order; waits until the last one has gone

  // ---- For its connections

  bool takePlace(SMI_CONNECTION&, std::u16string_view user);
  void leavePlace(SMI_CONNECTION&);
  void closeConnection(SMI_CONNECTION&);

 private:
  void acceptPeers(SMI_DRIVER_LISTENER&);
  void awaitRoomForStranger();
  void watch(std::stop_token);

  mutable std::mutex mutex_;  // guards the next two
  std::vector<std::shared_ptr<SMI_CONNECTION>> connections_;
  std::shared_ptr<SMI_DRIVER_LISTENER> driver_;
  std::condition_variable_any changed_;
  size_t most_connections_ = 0;
  uint32_t idle_time_ = 0;  // milliseconds after which an idle client has to go; 0: never
  std::jthread accepting_;
  std::jthread watching_;
};

// Makes connections, and knows the transports and services. A process has one.
class SMI_SERVICE_MANAGER {
 public:
  SMI_SERVICE_MANAGER();
  // Both answer false when the name was known. It then stands for the new transport.
  bool registerTransport(std::u16string_view name, SMI_CONNECTION_ENTRY, SMI_LISTENER_ENTRY);
  bool registerDriverDll(std::u16string_view name, std::u16string_view library);
  // Each new connection gets one of each service. Only the first factory for a number counts.
  void setServiceFactory(uint8_t id, SMI_SERVICE_FACTORY);

  std::shared_ptr<SMI_CONNECTION> createConnection(std::shared_ptr<SmiProperties>, std::shared_ptr<SMI_TRACE>,
                                                   std::shared_ptr<SMI_LISTENER> = nullptr);
  SmiError getConnectionDriver(const SmiProperties&, std::shared_ptr<SMI_DRIVER_CONNECTION>&);
  SmiError getListenerDriver(const SmiProperties&, std::shared_ptr<SMI_DRIVER_LISTENER>&);

 private:
  struct Transport {
    std::u16string name;
    std::u16string library;
    SMI_CONNECTION_ENTRY connection = nullptr;
    SMI_LISTENER_ENTRY listener = nullptr;
  };
  Transport* find(std::u16string_view name);
  // The function that makes drivers of the transport. A library has it under the name `prefix` + NAME.
  template <class Entry>
  Entry entry(std::u16string name, Entry Transport::*member, const char* prefix);

  std::recursive_mutex mutex_;  // guards all
  std::vector<Transport> transports_;
  std::vector<SMI_SERVICE_FACTORY> factories_;
};
SMI_SERVICE_MANAGER& smi_get_service_manager();

}  // namespace kx

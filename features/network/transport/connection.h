// Connections between runtimes, over any transport. SMI_CONNECTION (connection.cpp) is one end of a conversation.
// SMI_LISTENER (listener.cpp) waits for peers. SMI_SERVICE_MANAGER (manager.cpp) makes connections and drivers, and
// knows the transports and the services.
//
// A connection sends requests and replies (message.h). Its reading thread hands each reply to the thread that waits for
// it, and each request to the service that the request names; the service number 0 is the session service
// (features/network/session).
//
// The bytes are carried by a driver (include/kx/transport.h), one for each transport, such as TCP. A peer that connects
// with a server is a "stranger", which may do little, until it asks for a session. Once the peer has logged in, it is
// "admitted".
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
#include "platform/thread/thread.h"

namespace kx {

class DKX_Connection;  // features/network/connection
class ObSession;       // runtime/objmgr
class SmiBacklog;
class SMI_CONNECTION;
class SMI_LISTENER;

constexpr uint8_t session_service_id = 0;

// `time` is one of tick_count(). It is read first: if another thread renewed it in between, the difference would wrap.
inline uint32_t milliseconds_since(const std::atomic<uint32_t>& time) {
  const uint32_t then = time;
  return tick_count() - then;
}

// Where a link leads, for the driver that makes it and for the trace.
class SmiRoute {
 public:
  explicit SmiRoute(const SmiProperties&);
  SMI_ADDRESS address() const { return {location_.c_str(), application_.c_str()}; }
  void traceBeginning(SMI_TRACE&, int line, uint32_t id) const;
  void traceOutcome(SMI_TRACE&, int line, uint32_t id, const SmiError&) const;

  const std::u16string driver;

 private:
  const std::u16string location_;
  const std::u16string application_;
};

// Makes and processes requests of one kind on one connection. The connection owns the service, so code that keeps a
// service for later must keep the connection, too.
class SMI_SERVICE {
 public:
  virtual ~SMI_SERVICE() = default;
  // Called on the connection's reading thread, for one message after the other. If this answers an error, the
  // connection sends it to the peer. A service that has already answered the request gives no error.
  virtual SmiError handleRequest(const MessagePtr&) = 0;
  // Tells the sender of a request why nobody has carried it out, if he expects that in a form of his own. Else the
  // answer is false, and the connection tells him in its form.
  virtual bool refuse(const MessagePtr&, const SmiError&) { return false; }
  // The link is down. Called on the reading thread. True: the service still has to end something on another thread, and
  // calls the connection's close() after that.
  virtual bool onDisconnected() = 0;
  // The client has to go: it was idle for too long, the server stops, or an administrator wants it. If an administrator
  // wants it, `requester` is the id of the administrator's queue; else it is empty.
  virtual void forceDisconnect(std::u16string_view requester) = 0;
  // Called every few seconds. Stops work for clients that have gone or have to go, if that work doesn't end by itself.
  // `peer_has_gone`: the peer has closed the link, though messages of the peer may still wait to be read.
  virtual void hurry([[maybe_unused]] bool peer_has_gone) {}
  virtual std::u16string user() const { return {}; }  // who has logged in, for the log
  // True: nothing is running or queued for the peer. This is also so before the peer has asked for a session.
  virtual bool isIdle() = 0;
};
using SMI_SERVICE_FACTORY = std::function<std::shared_ptr<SMI_SERVICE>(SMI_CONNECTION&)>;

// Where a connection's replies go, and where threads wait for them.
class SMI_REPLY_WAITER {
 public:
  virtual ~SMI_REPLY_WAITER() = default;
  virtual void expectReply(uint32_t sequence) = 0;  // before the request is sent
  virtual void dropReply(uint32_t sequence) = 0;    // the request couldn't be sent, so no reply will come
  // Called on the reading thread. A reply that nobody expects is dropped. `more` says that further replies to the same
  // request will come.
  virtual void deliverReply(uint32_t sequence, bool more, const MessagePtr&) = 0;
  // Answers smi_done, smi_wait_aborted, or another failure.
  virtual uint32_t waitForReply(uint32_t sequence, MessagePtr& reply) = 0;
  virtual void abortWaits() = 0;  // ends all waits for replies of this connection
};

// Limits for what a peer may do. See docs/servers.md.
struct SmiLimits {
  static constexpr uint32_t before_login = 64 << 10;     // the longest message of a stranger, in bytes
  static constexpr uint32_t default_message = 16 << 20;  // the property MaxMessage
  static constexpr uint32_t requests = 1000;             // requests that were received and aren't finished yet
  static constexpr uint32_t default_connections = 1000;  // the property MaxConnections
  static constexpr size_t strangers = 100;               // peers that are connected and haven't logged in yet
  // A stranger has this long before another one may take its place.
  static constexpr uint32_t stranger_milliseconds = 1000;
  static constexpr uint32_t login_seconds = 30;    // a stranger who is silent for longer has to go
  static constexpr uint32_t send_seconds = 60;     // for a peer that takes nothing of what it is sent
  static constexpr uint32_t answer_seconds = 120;  // for the server's answer to a login
};

// Numbers about a server's work, for the program that hosts it.
struct SmiStatistics {
  std::atomic<uint32_t> connections_opened{0};
  std::atomic<uint32_t> messages_sent{0};
  std::atomic<uint32_t> messages_received{0};
  std::atomic<uint64_t> bytes_sent{0};
  std::atomic<uint64_t> bytes_received{0};
};

// One end of a conversation. It reads on a thread of its own. Any thread may use it.
class SMI_CONNECTION : public std::enable_shared_from_this<SMI_CONNECTION> {
 public:
  // The service manager makes connections.
  SMI_CONNECTION(std::shared_ptr<SmiProperties>, std::shared_ptr<SMI_TRACE>, std::shared_ptr<SMI_LISTENER> = nullptr);
  ~SMI_CONNECTION();
  SMI_CONNECTION(const SMI_CONNECTION&) = delete;

  const uint32_t id;
  const std::shared_ptr<SmiProperties> properties;
  const std::shared_ptr<SMI_TRACE> trace;
  const std::shared_ptr<SMI_LISTENER> listener;  // null: this is the client's end
  SmiStatistics statistics;
  // The object behind the connection object of a client's script. It is told what becomes of this link and its calls.
  // Only the thread of its session may lock this pointer.
  std::weak_ptr<DKX_Connection> user;

  // Connects to where the properties __DriverName, __Location and __ApplicationName point.
  SmiError connect();
  // Any thread can call this. `synchronous`: the caller will call waitForReply() next, with the message's sequence
  // number.
  SmiError send(const SMIMSG&, bool synchronous = false);
  SmiError waitForReply(uint32_t sequence, MessagePtr& reply);
  void setReplyWaiter(std::shared_ptr<SMI_REPLY_WAITER>);

  // Traces the error if it is a failure, and answers it.
  SmiError failed(SmiError) const;

  // For a client's session that waits for a reply, and so can read in place of the reading thread. beginReading()
  // answers the descriptor to wait for; -1: the reading thread has to read.
  int beginReading();
  void endReading(bool arrived);

  // A thread is going to wait for a reply. The reply may come after many requests, so the reading thread takes in more
  // requests than usual. send() calls this before waitForReply(). Code that waits in another way must call it itself.
  void expectReply();

  // The peer asks for a session, and takes one of the listener's places. Answers smi_busy if there is no place. `user`
  // is written into the log. For services without a login, the first request calls this.
  SmiError enter(std::u16string_view user = {});
  void turnAway();  // the peer gets no session after all, and gives its place back
  // The peer has logged in: its messages may now be as long as MaxMessage says.
  void admit() { admitted_ = true; }
  void stopAccepting() { accepting_ = false; }  // refuses requests; replies still come through
  bool isAccepting() const { return accepting_; }
  bool isLocal() const { return local_; }  // the connection leads to itself, by the driver "Local"
  std::shared_ptr<SMI_SERVICE> getService(uint8_t number = session_service_id) const;
  void setService(uint8_t number, std::shared_ptr<SMI_SERVICE>);

  // The peer says that it ends the connection, and has answered all requests that it has carried out. unanswered() is
  // the failure of the requests that get no answer any more.
  void noteLeave() { peer_has_left_ = true; }
  SmiError unanswered() const {
    if (peer_has_left_) return shuttingDown();
    return connection_error(smi_aborted);
  }
  SmiError shuttingDown() const;  // the failure "the server is shutting down"

  // The peer is going to end the link now, which is expected. So the services aren't told.
  void expectEnd() { ending_ = true; }
  // These two end the link on purpose, and don't tell the services. Any thread can call them. On a server, close() must
  // follow.
  void disconnect();
  void waitForDisconnect();  // also waits until the reading thread has ended
  // Disconnects, destroys the services and removes the connection from the listener. The connection can't be used
  // again.
  void close();

  // ---- For the listener

  bool attachDriver(std::shared_ptr<SMI_DRIVER_CONNECTION>);  // false: no thread could be started
  bool isAdmitted() const { return admitted_; }
  bool isKnown() const { return !listener || admitted_; }  // the peer is no stranger
  uint32_t longestMessage() const { return isKnown() ? longest_message_ : uint32_t(SmiLimits::before_login); }
  bool mightTake(size_t size) const { return isKnown() || size <= longest_message_; }  // after a login
  bool isIdle() const;                                                                 // true: every service is idle
  uint32_t idleMilliseconds() const;
  uint32_t ageMilliseconds() const;
  // A peer is a `client` once it has asked for a session. A peer that is `leaving` hasn't logged in in time, and can't
  // log in any more.
  enum Standing : uint8_t { stranger, client, leaving };
  std::atomic<Standing> standing{stranger};                 // changed by the listener
  std::u16string who(std::u16string_view user = {}) const;  // describes the peer, for the log
  void forceDisconnect(std::u16string_view requester = {});
  void hurry();

 private:
  using Driver = std::shared_ptr<SMI_DRIVER_CONNECTION>;
  void readMessages(const Driver&, SmiBacklog&);
  bool readMessage(SMI_DRIVER_CONNECTION&, SmiBacklog&);
  bool refuseTooLong(const MessagePtr&);
  SmiError processMessage(const MessagePtr&);
  void replyWithError(uint32_t sequence, const SmiError&);
  void linkIsDown(const Driver&);
  void end(bool wait);  // `wait`: waits until the reading thread has ended
  void traceBlock(bool sent, std::span<const uint8_t>, bool secret);  // `secret`: only the message's length is traced
  Driver driver() const;
  std::shared_ptr<SmiBacklog> backlog() const;
  std::shared_ptr<SMI_REPLY_WAITER> replyWaiter() const;
  std::vector<std::shared_ptr<SMI_SERVICE>> services() const;

  mutable std::mutex mutex_;  // guards the next six members
  Driver driver_;
  std::shared_ptr<SmiBacklog> backlog_;                 // the requests that aren't finished yet: see connection.cpp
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
  const uint32_t begun_;  // `last_activity_` and `begun_` are times of tick_count()
  std::u16string peer_;   // the peer's address, for the log
  uint32_t longest_message_ = SmiLimits::default_message;
};

SmiError driver_error(const SMI_DRIVER_ERROR&);
// Reads the failure from a reply that the peer's connection has written in place of a service. For example, the peer is
// busy or shutting down.
SmiError error_in_reply(const SMIMSG& reply);
// Waits for the thread's end. A thread can't wait for itself: if it makes this call, the next caller waits for it.
void end_thread(std::jthread);

// A server's port, with the connections that clients have made to it.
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
  std::function<void()> stopServer;  // called when an administrator asks for it

  SmiError startListening();
  void stopListening();
  std::u16string getAddress() const;  // "127.0.0.1:4711"; empty unless it listens
  std::vector<std::shared_ptr<SMI_CONNECTION>> connections() const;
  std::shared_ptr<SMI_CONNECTION> findConnection(int64_t id) const;
  void stopAccepting();        // refuses the requests of all clients; those that have come already are carried out
  void closeAllConnections();  // ends the clients in an orderly way, and waits until the last one has gone

  // ---- For its connections

  bool takePlace(SMI_CONNECTION&, std::u16string_view user);
  void leavePlace(SMI_CONNECTION&);
  void closeConnection(SMI_CONNECTION&);

 private:
  void acceptPeers(SMI_DRIVER_LISTENER&);
  void awaitRoomForStranger();
  void watch(std::stop_token);

  mutable std::mutex mutex_;  // guards the next two members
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
  // Both functions answer false when the name was known already. From then on it stands for the new transport.
  bool registerTransport(std::u16string_view name, SMI_CONNECTION_ENTRY, SMI_LISTENER_ENTRY);
  bool registerDriverDll(std::u16string_view name, std::u16string_view library);
  // Each new connection gets a service from each factory. Only the first factory for a number counts.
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

  std::recursive_mutex mutex_;  // guards the two lists below
  std::vector<Transport> transports_;
  std::vector<SMI_SERVICE_FACTORY> factories_;
};
SMI_SERVICE_MANAGER& smi_get_service_manager();

}  // namespace kx

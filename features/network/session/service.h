// DKX_SESSION_SERVICE: what one end of a connection does for the other. A server makes a session for a client that logs
// in. Each end lets the other end call the objects that it was given.
//
// The connection's reading thread only looks at requests and queues them (service.cpp). The session's own thread
// carries the requests out (requests.cpp) and runs the scripts. Only this thread uses `exports` and the functions that
// take an ObThis.
#pragma once
#include "features/network/connection/connection.h"
#include "features/network/marshal/exports.h"
#include "features/network/session/messages.h"
#include "runtime/objmgr/sessions/process.h"

namespace kx {

// A reply on its way to the thread that waits for it.
class DKX_ReplyRequest final : public ObDataRequest {
 public:
  DKX_ReplyRequest(uint32_t sequence, const SMI_CONNECTION& over, MessagePtr message)
      : ObDataRequest(sequence, &over), message(std::move(message)) {}
  const MessagePtr message;
};

// What a client tells about itself when it logs in.
struct DKX_Client {
  std::u16string location;      // its machine
  std::u16string user;          // who uses that machine
  std::u16string connect_user;  // the name with which it logs in
  std::u16string password;
  std::u16string connect_string;
};

class DKX_SESSION_SERVICE final : public SMI_SERVICE,
                                  public ObReceiver,
                                  public std::enable_shared_from_this<DKX_SESSION_SERVICE> {
 public:
  explicit DKX_SESSION_SERVICE(SMI_CONNECTION& connection) : connection_(connection) {}
  ~DKX_SESSION_SERVICE() override;

  // ---- For the client's connection object, on its session's thread

  void attachSession(ObThis*);  // this session waits for replies from now on, and answers calls back
  void setRemoteSession(std::shared_ptr<DKX_RemoteSession>);  // the peer's session, which the proxies here call
  void releaseObjects(ObThis*) { exports.clear(); }           // lets go of the objects that the peer was given

  // ---- For the connection

  SmiError handleRequest(const MessagePtr&) override;
  bool refuse(const MessagePtr&, const SmiError&) override;
  bool onDisconnected() override;
  void forceDisconnect(std::u16string_view requester) override;
  void hurry(bool peer_has_gone) override;
  bool isIdle() override { return !pending_; }
  std::u16string user() const override {
    const std::lock_guard lock(mutex_);
    return client_.connect_user;
  }
  void serveWeb(const std::shared_ptr<ObSession>& session) {
    web_session_ = session;
    serves_web_ = true;
  }
  // The answer to a web server has gone, and the connection ends; so does the session, if the web server has logged in.
  void endWeb() {
    serves_web_ = false;
    if (!queueEnd()) connection_.close();
  }
  // The client's session has ended. The request of a web server that still runs closes the connection itself.
  void closeConnection() {
    if (!serves_web_) connection_.close();
  }
  // Each request has one of these until it has ended: so long the connection isn't idle.
  class Work {
   public:
    explicit Work(DKX_SESSION_SERVICE& service) : service_(service) { ++service_.pending_; }
    ~Work() { --service_.pending_; }
    Work(const Work&) = delete;

   private:
    DKX_SESSION_SERVICE& service_;
  };

  // ---- For a client's session that waits for a reply. Meanwhile its own thread can read the connection.

  int beginReceiving() override { return connection_.beginReading(); }
  void endReceiving(bool arrived) override { connection_.endReading(arrived); }

  // ---- For queued requests

  std::shared_ptr<SMI_CONNECTION> connection() const { return connection_.shared_from_this(); }
  std::shared_ptr<DKX_RemoteSession> remote() const;
  OB_OBJECT_BASE* findObject(uint32_t id) const;
  void sendDone(uint32_t sequence);
  void sendError(uint32_t sequence, const SmiError&);

  // `answer` is the sequence number of the request, which the answer repeats; 0: nobody has asked.
  void begin(ObThis*, uint32_t answer);  // asks the application whether the client may have a session
  void end(ObThis*, uint32_t answer);
  void createInstance(ObThis*, uint32_t answer, SMIMSG_READER&);
  void traceMemory(ObThis*);

  DKX_Exports exports;  // the objects that the peer was given
  CallId awaited{};     // the last call of the peer that runs here; it may have let in others' calls

 private:
  friend class DKX_SessionRequest;
  void attach(std::shared_ptr<ObSession>, std::shared_ptr<DKX_RemoteSession>);
  std::shared_ptr<ObSession> session() const;
  SmiError process(const MessagePtr&, uint8_t kind, SMIMSG_READER&);
  SmiError createSession(const MessagePtr&, SMIMSG_READER&);
  SmiError queue(const MessagePtr&, DKX_Request, SMIMSG_READER&);
  SmiError sendConnections(uint32_t answer, SMIMSG_READER&);
  SmiError sendSessions(uint32_t answer, SMIMSG_READER&);
  SmiError stopConnection(uint32_t answer, SMIMSG_READER&);
  SmiError stopServer(uint32_t answer, SMIMSG_READER&);
  void addInfo(std::vector<DKX_ConnectionInfo>&) const;
  void connectionLost(uint32_t reason);
  bool queueEnd();
  void turnAway();      // refuses the client
  void leave(ObThis*);  // ends the session with its connection, whether the client was let in or not

  SMI_CONNECTION& connection_;
  mutable std::mutex mutex_;  // guards the next four members
  std::shared_ptr<ObSession> session_;
  std::shared_ptr<DKX_RemoteSession> remote_;
  DKX_Client client_;
  DateTime connected_;
  // The session of a web server's request; it ends with the request.
  std::atomic<std::weak_ptr<ObSession>> web_session_;
  std::atomic<bool> serves_web_{false};  // that request runs, and will close the connection
  std::atomic<uint32_t> calls_{0};       // how many calls have arrived so far
  std::atomic<uint32_t> pending_{0};     // requests that aren't finished yet
  std::atomic<uint32_t> posts_{0};       // how many of the pending requests are posted calls
  // When the last call came: a moment of the Clock, since working out the date would take too long at every call.
  std::atomic<int64_t> last_call_{0};
  std::atomic<uint8_t> privilege_{noconnectprivilege};
  std::atomic<bool> forced_{false};  // the client has to go, and is told so
  // The client has gone without logging out, or an administrator has sent it away. If something still runs for this
  // client after some time, it is halted.
  std::atomic<bool> abandoned_{false};
  std::atomic<bool> leaves_{false};  // the client has logged out; the calls that it has posted are still carried out
};

}  // namespace kx

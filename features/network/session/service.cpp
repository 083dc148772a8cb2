// The part of the service that runs on the connection's reading thread. This thread runs no script and waits for
// nobody.
#include "features/network/session/service.h"

#include "features/network/session/requests.h"

namespace kx {
namespace {

std::u16string_view kind_name(uint8_t kind) {
  constexpr std::u16string_view names[] = {
      u"CONNECT_SESSION",      u"CREATE_SESSION",   u"DISCONNECT",      u"CREATE_INSTANCE",
      u"DELETE_INSTANCE",      u"RELEASE_INSTANCE", u"INVOKE",          u"INVOKE_ASYNC",
      u"GET_PROPERTY",         u"SET_PROPERTY",     u"LOOKUP_FUNCTION", u"CHECK_DOWNCAST",
      u"GET_CONNECTION_INFO",  u"GET_SESSION_INFO", u"STOP_CONNECT",    u"STOP_SERVER",
      u"WAS_FORCED_DISCONNECT"};
  if (kind == exec_web_kx) return u"EXEC_WEB_KX";
  if (kind >= std::size(names)) return u"####<UNKNOWN>####";
  return names[kind];
}

// The peer's replies go through the session's queue. So the session's thread, which waits for them there, can serve the
// peer's calls meanwhile.
class DKX_SessionReplyWaiter final : public SMI_REPLY_WAITER {
 public:
  DKX_SessionReplyWaiter(std::shared_ptr<ObSession> session, const SMI_CONNECTION& connection)
      : session_(std::move(session)), connection_(connection) {}

  void expectReply(uint32_t sequence) override {
    rt_get_current_this()->request_queue->expectReply(sequence, &connection_);
  }
  void dropReply(uint32_t) override { rt_get_current_this()->request_queue->dropWait(); }
  void deliverReply(uint32_t sequence, bool, const MessagePtr& message) override {
    session_->addRequest(std::make_shared<DKX_ReplyRequest>(sequence, connection_, message));
  }
  uint32_t waitForReply(uint32_t, MessagePtr& reply) override {
    RequestPtr request;
    const int32_t status = ob_wait_for_reply(rt_get_current_this(), request);
    if (status == queue_aborted) return smi_wait_aborted;
    if (status < 0 || !request) return smi_failed;
    reply = static_cast<DKX_ReplyRequest&>(*request).message;
    return smi_done;
  }
  void abortWaits() override { session_->abortWaits(&connection_); }

 private:
  const std::shared_ptr<ObSession> session_;
  const SMI_CONNECTION& connection_;  // the owner of this object
};

}  // namespace

void dkx_register_session_service() {
  smi_get_service_manager().setServiceFactory(
      session_service_id, [](SMI_CONNECTION& connection) { return std::make_shared<DKX_SESSION_SERVICE>(connection); });
}

DKX_SESSION_SERVICE& session_service(SMI_CONNECTION& connection) {
  return static_cast<DKX_SESSION_SERVICE&>(*connection.getService());
}

// ---- The two sessions

DKX_SESSION_SERVICE::~DKX_SESSION_SERVICE() {
  if (connection_.listener && session_) session_->shutdown();
}

std::shared_ptr<ObSession> DKX_SESSION_SERVICE::session() const {
  const std::lock_guard lock(mutex_);
  return session_;
}

std::shared_ptr<DKX_RemoteSession> DKX_SESSION_SERVICE::remote() const {
  const std::lock_guard lock(mutex_);
  return remote_;
}

void DKX_SESSION_SERVICE::attach(std::shared_ptr<ObSession> session, std::shared_ptr<DKX_RemoteSession> remote) {
  connection_.setReplyWaiter(std::make_shared<DKX_SessionReplyWaiter>(session, connection_));
  connection_.trace->traceMessage(SMI_TRACE::object_life | SMI_TRACE::object_calls, line_use_session, connection_.id,
                                  outcome_word(smi_done), /*code=*/0);
  const std::lock_guard lock(mutex_);
  session_ = std::move(session);
  remote_ = std::move(remote);
  connected_ = datetime_now();
}

void DKX_SESSION_SERVICE::attachSession(ObThis* s) {
  attach(ob_get_session_object(s), nullptr);
  s->request_queue->addReceiver(&connection_, weak_from_this());
}

void DKX_SESSION_SERVICE::setRemoteSession(std::shared_ptr<DKX_RemoteSession> remote) {
  const std::lock_guard lock(mutex_);
  remote_.swap(remote);  // the parameter now has the old one, which ends after the lock is released
}

// Null when the peer has given the object back, or a script has ended it.
OB_OBJECT_BASE* DKX_SESSION_SERVICE::findObject(uint32_t id) const {
  const std::shared_ptr<ObExport> object = exports.find(id);
  if (!object) return nullptr;
  return object->home->findObject(object->stamp);
}

// ---- Requests

SmiError DKX_SESSION_SERVICE::handleRequest(const MessagePtr& message) {
  SMIMSG_READER reader(message);
  const DKX_BodyHeader header = dkx_read_body_header(reader);
  SmiError error;
  if (reader.failed()) error = connection_error(smi_bad_format, reader.error());
  else if (header.version) error = connection_error(smi_bad_version, header.version);
  connection_.trace->traceMessage(SMI_TRACE::object_life | SMI_TRACE::object_calls, line_request, connection_.id,
                                  kind_name(header.kind), header.kind, header.version, outcome_word(error.code),
                                  error.code);
  if (!error.failed()) {
    ++calls_;
    last_call_ = current_clock().utc_micro();
    error = process(message, header.kind, reader);
  }
  if (error.code == smi_busy) return error;  // the connection ends after this error
  if (error.failed()) sendError(message->getSequenceNumber(), error);
  return {};
}

bool DKX_SESSION_SERVICE::refuse(const MessagePtr& message, const SmiError& error) {
  SMIMSG_READER reader(message);
  if (dkx_read_body_header(reader).kind != exec_web_kx) return false;
  send_web_error(connection_, message->getSequenceNumber(), error.text);
  return true;
}

// Answers a request at once if it needs no script. Queues any other request for the session.
SmiError DKX_SESSION_SERVICE::process(const MessagePtr& message, uint8_t kind, SMIMSG_READER& in) {
  const uint32_t sequence = message->getSequenceNumber();
  switch (kind) {
    case connect_session:  // always refused
      if (session()) return connection_error(smi_second_session);
      return connection_error(smi_internal);
    case create_session: return createSession(message, in);
    case get_connection_info: return sendConnections(sequence, in);
    case get_session_info: return sendSessions(sequence, in);
    case stop_connect: return stopConnection(sequence, in);
    case stop_server: return stopServer(sequence, in);
    case was_forced_disconnect:  // the server has sent this client away
      connection_.trace->traceMessage(SMI_TRACE::smi_calls, line_forced, connection_.id);
      connection_.noteLeave();  // calls that wait for an answer then fail with smi_shutting_down
      connectionLost(smi_forced_off);
      return SmiError();
    case exec_web_kx:
      if (!connection_.listener) return connection_error(smi_internal);
      return execute_web_request(connection(), message, in);
  }
  if (kind > set_property) return connection_error(smi_internal);  // there is no such kind, or it isn't supported
  return queue(message, DKX_Request(kind), in);
}

// A server only queues requests of clients that the application has let in. A client accepts all calls of its server.
SmiError DKX_SESSION_SERVICE::queue(const MessagePtr& message, DKX_Request kind, SMIMSG_READER& in) {
  const std::shared_ptr<ObSession> session = this->session();
  if (!session || !remote()) return connection_error(smi_no_session);
  const bool admitted = !connection_.listener || kind == disconnect_session || privilege_;
  if (!admitted) return connection_error(smi_no_session);
  const std::u16string queue_id = in.readText();  // of the queue in which the caller waits
  if (in.failed()) return reading_error(in.error());
  if (kind == disconnect_session) leaves_ = true;
  const auto request = std::make_shared<DKX_SessionRequest>(connection(), shared_from_this(), kind, message, in);
  // Nobody waits for a release, so what it leads to doesn't belong to what the peer calls next.
  request->id = kind == release_instance ? new_guid() : parse_guid(queue_id).value_or(CallId());
  if (session->addRequest(request) < 0) return connection_.shuttingDown();
  return {};
}

// A client logs in: it takes one of the server's places and gets a session, whose first request then asks the
// application whether the client may stay.
SmiError DKX_SESSION_SERVICE::createSession(const MessagePtr& message, SMIMSG_READER& in) {
  const std::u16string queue_id = in.readText();  // of the queue in which the client waits
  DKX_Client client;
  for (std::u16string* text :
       {&client.location, &client.user, &client.connect_user, &client.password, &client.connect_string})
    *text = in.readText();
  const uint32_t client_session = in.readULong();  // the client recognises its own objects by this number
  const auto report = [&](uint32_t flag, std::u16string_view result, uint32_t code) {
    const bool has_begun = flag == SMI_TRACE::connection && code == 0;  // otherwise the trace shows no number
    connection_.trace->traceMessage(flag, line_client_connects, connection_.id, client.user, client.location,
                                    client.connect_user, client.connect_string, has_begun ? connection_.id : UINT32_MAX,
                                    result, code);
  };
  report(SMI_TRACE::smi_calls, smi_begins, /*code=*/0);

  const Work login(*this);  // a server that ends doesn't close the connection before the session can end in order
  std::shared_ptr<ObSession> made;
  const bool may_begin = !in.failed() && !session() && connection_.listener;
  if (may_begin) {
    if (SmiError full = connection_.enter(client.connect_user); full.failed()) return full;
    made = connection_.listener->createSession();
    const uint32_t code = made ? smi_done : smi_failed;
    connection_.trace->traceMessage(SMI_TRACE::smi_calls, line_made_session, /*listener=*/0, connection_.id,
                                    outcome_word(code), code);
  }
  if (made) {
    attach(made, std::make_shared<DKX_RemoteSession>(connection(), client_session));
    {
      const std::lock_guard lock(mutex_);
      client_ = client;
    }
    const auto request =
        std::make_shared<DKX_SessionRequest>(connection(), shared_from_this(), create_session, message, in);
    request->id = parse_guid(queue_id).value_or(CallId());
    if (made->addRequest(request) < 0) made = nullptr;
    else if (forced_) queueEnd();  // the server has begun to end before there was a session
  }

  if (may_begin && !made) connection_.turnAway();  // gives the place back
  SmiError error;
  if (!made) error = connection_error(smi_session_failed, /*file=*/u"dkxsess");
  report(SMI_TRACE::connection, outcome_word(error.code), error.code);
  return error;
}

// ---- Answers

void DKX_SESSION_SERVICE::sendDone(uint32_t sequence) {
  SMIMSG reply;
  dkx_write_reply_header(reply, reply_done, sequence);
  (void)connection_.send(reply);
}

// Answers a request that has failed, and traces why, unless a script's error is the reason.
void DKX_SESSION_SERVICE::sendError(uint32_t sequence, const SmiError& error) {
  if (error.code != smi_reported) (void)connection_.failed(error);
  if (!sequence) return;  // nobody has asked
  SMIMSG reply;
  dkx_write_reply_header(reply, reply_failed, sequence);
  reply.writeString(error.text);
  reply.writeShort(int16_t(error.number));
  reply.writeUShort(error.line);
  reply.writeString(error.group);
  reply.writeString(error.object);
  reply.writeString(error.routine);
  (void)connection_.send(reply);
}

// ---- The end

// Tells a client's script that its server is gone. Servers have no such event.
void DKX_SESSION_SERVICE::connectionLost(uint32_t reason) {
  if (connection_.listener) return;
  if (const std::shared_ptr<ObSession> session = this->session())
    session->addRequest(std::make_shared<DKX_ConnectionLostRequest>(connection(), remote(), reason));
}

// The link is down. True if a session still has to end, which will close the connection.
bool DKX_SESSION_SERVICE::onDisconnected() {
  connection_.trace->traceMessage(SMI_TRACE::object_life | SMI_TRACE::object_calls, line_lost, connection_.id);
  connectionLost(smi_lost);
  if (!connection_.listener) return false;
  if (!leaves_) abandoned_ = true;
  const bool session_ends = queueEnd();
  return session_ends || serves_web_;
}

// The client has to go. If an administrator wants that, `requester` is the id of the queue in which the administrator
// waits for an answer; else it is empty. The client's session ends when it has done its work. If the client has no
// session, its connection is closed at once, unless a request is still running. An administrator doesn't wait for such
// a request either, unless it comes from a web server.
void DKX_SESSION_SERVICE::forceDisconnect(std::u16string_view requester) {
  forced_ = true;
  if (!requester.empty()) abandoned_ = true;
  connection_.trace->traceMessage(SMI_TRACE::object_life | SMI_TRACE::object_calls, line_forced, connection_.id);
  if (queueEnd()) return;
  const bool may_finish = requester.empty() || serves_web_;
  if (isIdle() || !may_finish) connection_.close();
}

// A script that never ends would keep its session after the client has gone, so the script is halted in the end.
void DKX_SESSION_SERVICE::hurry(bool peer_has_gone) {
  if (peer_has_gone && !leaves_) abandoned_ = true;
  if (!abandoned_) return;
  for (const auto& session : {this->session(), web_session_.load().lock()})
    if (session) session->hurry();
}

// Tells the session to end after all its other requests. False when there is no session.
bool DKX_SESSION_SERVICE::queueEnd() {
  const std::shared_ptr<ObSession> session = this->session();
  if (!session) return false;
  const SMIMSG_READER nothing{std::span<const uint8_t>()};
  const auto request = std::make_shared<DKX_SessionRequest>(connection(), shared_from_this(), disconnect_session,
                                                            /*message=*/nullptr, nothing);
  return session->addRequest(request) >= 0;
}

}  // namespace kx

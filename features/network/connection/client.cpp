// How a client connects, sends requests, and disconnects. Every failure runs the script's event `error`, which may ask
// for another attempt.
#include "features/network/connection/client.h"

#include "features/network/session/service.h"
#include "runtime/classes/classes.h"
#include "runtime/engine/engine.h"
#include "runtime/objmgr/objects/objects.h"
#include "runtime/objmgr/sessions/errors.h"
#include "runtime/objmgr/sessions/process.h"
#include "runtime/typedef/ids/connection.h"
#include "runtime/typedef/ids/enums.h"
#include "runtime/typedef/ids/nonvisualobject.h"
#include "runtime/typedef/ids/types.h"
#include "runtime/values/values.h"

namespace kx {
namespace {

constexpr uint32_t no_id = 0xFFFFFFFF;  // stands for a session or object that the server hasn't made yet

}  // namespace

// ---- Failures

uint32_t DKX_ClientConnection::handleError(ObThis* s, const SmiError& error, bool& retry, OBDATA* substitute) {
  using namespace ids::exceptionaction;
  constexpr uint16_t slot = ids::connection::event::error;
  const std::shared_ptr<ObConnectObject> object = object_.lock();
  if (object) object->error = error;
  OB_OBJECT_BASE* const script = object ? object->script : nullptr;
  retry = false;
  bool raise = substitute;
  int16_t action = exceptionfail;
  const bool has_event =
      script && ob_does_event_script_exist(s, class_place(s, script->getClassInfo()->handle()), slot);
  if (has_event) {
    CallArguments about(s, {node_uint(error.number), node_string(s, error.text)});
    // These are the object, its script and the line. Only errors on this side have them.
    about.add(node_null(type_string));
    about.add(node_null(type_string));
    about.add(node_null(type_uint));
    NativeVariable result(s, node_null(type_any));
    const std::optional<int16_t> answer = run_error_event(s, script, slot, std::move(about), result);
    action = answer.value_or(exceptionfail);
    if (answer) raise = true;  // if the event answers exceptionfail, the failure becomes a runtime error
    if (action == exceptionsubstitutereturnvalue && substitute) *substitute = result.take();
  }
  switch (action) {  // with exceptionfail the failure stands
    case exceptionretry: retry = true; return smi_done;
    case exceptionignore: return smi_ignored;
    case exceptionsubstitutereturnvalue:
      if (substitute) return smi_done;
      return smi_ignored;
  }
  if (raise) raise_connection_error(s, error);
  return error.code;
}

OB_RUNTIME_CLASS* proxy_class(ObThis* s, std::u16string_view name, SmiError& error) {
  const ClassPlace place = class_place(s, to_lower(name));
  if (place.is_object()) return ob_get_runtime_class(s, place.group, place.id());
  error = connection_error(smi_no_class, name);
  return nullptr;
}

// If the event ignores an error, the error no longer counts as a failure, but it keeps its text.
SmiError DKX_ClientConnection::attempt(ObThis* s, const std::function<SmiError()>& work) {
  const auto self = shared_from_this();  // scripts that run meanwhile may end the connection
  for (;;) {
    ++waits_;
    SmiError error = work();
    --waits_;
    bool retry = false;
    if (!error.failed()) return error;
    const uint32_t code = handleError(s, error, retry, /*substitute=*/nullptr);
    if (!retry) {
      error.code = code;
      return error;
    }
  }
}

// ---- Requests

SmiError DKX_ClientConnection::call(const SMIMSG& message, const Read& read) {
  MessagePtr reply;
  SmiError error = transport_->send(message, /*synchronous=*/true);
  if (!error.failed()) error = transport_->waitForReply(message.getSequenceNumber(), reply);
  if (error.failed()) return error;
  return read(reply);
}

SmiError DKX_ClientConnection::check(Needs needs) const {
  const bool lacks_server = needs >= a_server && transport_->isLocal();  // an administrator needs a server, too
  const bool lacks_right = needs == an_administrator && privilege_ != connectwithadminprivilege;
  SmiError error;
  if (lacks_server) error = connection_error(smi_local_driver);  // with the driver "Local", there is no server
  else if (!remote_) error = connection_error(smi_not_connected);
  else if (lacks_right) error = connection_error(smi_administrators_only);
  return transport_->failed(std::move(error));  // failed() traces the failure, if there is one
}

SmiError DKX_ClientConnection::request(ObThis* s, Needs needs, const Write& write, const Read& read) {
  SmiError answer = attempt(s, [&] {
    SmiError error = check(needs);
    if (error.failed()) return error;
    SMIMSG message;  // new for each attempt, since the answer to the last attempt may still come
    write(message);
    return call(message, read);
  });
  disconnectAtLast(s);  // if a script wanted that while the request was waiting
  return answer;
}

// ---- Connecting

DKX_ClientConnection::DKX_ClientConnection(const std::shared_ptr<ObConnectObject>& object)
    : object_(object), properties_(object->properties), trace_(object->trace) {}

DKX_ClientConnection::~DKX_ClientConnection() {
  if (transport_) transport_->close();
}

SmiError DKX_ClientConnection::connect(ObThis* s) {
  const std::u16string driver = properties_->getString(u"__DriverName");
  const std::u16string user = properties_->getString(u"__UserId");
  const auto report = [&](uint32_t flag, std::u16string_view result, uint32_t code) {
    trace_->traceMessage(flag, line_open_connection, transport_->id, properties_->getString(u"__ApplicationName"),
                         properties_->getString(u"__Location"), driver, result, code);
  };

  if (!transport_) {
    dkx_register_session_service();
    transport_ = smi_get_service_manager().createConnection(properties_, trace_);
    transport_->user = weak_from_this();            // hears when the link is lost
    session_service(*transport_).attachSession(s);  // this session waits for replies, and answers calls back
  }
  report(SMI_TRACE::object_calls, smi_begins, /*code=*/0);
  uint32_t session_id = no_id;
  SmiError error = attempt(s, [&]() -> SmiError {
    const bool has_link = remote_ && transport_->isAccepting();  // a lost link accepts nothing
    if (has_link) return transport_->failed(connection_error(smi_already_connected));
    finish(s);  // cleans up after a link that was lost
    SmiError failure = transport_->connect();
    privilege_ = connectprivilege;  // this stays if there is no server, which would decide it

    // The login, to which the server answers with a session or a refusal.
    if (!failure.failed() && !transport_->isLocal()) {
      SMIMSG message;
      dkx_write_create_session(s, message, user, properties_->getString(u"__Password"),
                               properties_->getString(u"__ConnectString"), transport_->id);
      failure =
          call(message, [&](const MessagePtr& reply) { return dkx_read_session_reply(reply, session_id, privilege_); });
      if (!failure.failed() && privilege_ == noconnectprivilege)
        failure = transport_->failed(connection_error(smi_refused, user));
      if (failure.failed()) {  // the server ends the link now
        transport_->expectEnd();
        transport_->waitForDisconnect();
      }
    }
    return failure;
  });

  if (error.code == smi_done) {
    remote_ = std::make_shared<DKX_RemoteSession>(transport_, session_id);
    session_service(*transport_).setRemoteSession(remote_);
  }
  report(SMI_TRACE::connection, outcome_word(error.code), error.code);
  disconnectAtLast(s);
  return error;
}

bool DKX_ClientConnection::isBusy() const {
  if (waits_ > 0) return true;
  const auto server_waits = [this] {
    return transport_->isAccepting() && session_service(*transport_).awaited != CallId();
  };
  return remote_ && (remote_->calls > 0 || server_waits());
}

bool DKX_ClientConnection::postpone() {
  if (!isBusy()) return false;
  leaving_ = shared_from_this();
  return true;
}

void DKX_ClientConnection::disconnectAtLast(ObThis* s) {
  if (!leaving_ || isBusy()) return;
  const std::shared_ptr<DKX_ClientConnection> self = std::move(leaving_);
  if (remote_) (void)disconnect(s);
}

void DKX_ClientConnection::callEnded(ObThis* s, OBDATA& answer) {
  if (!leaving_ || isBusy()) return;
  const KeptValue keep(s, answer);
  disconnectAtLast(s);
  answer = keep.value;
}

void DKX_ClientConnection::finish(ObThis* s) {
  const std::shared_ptr<DKX_RemoteSession> remote = std::exchange(remote_, nullptr);
  if (!remote) return;
  remote->closeAll(s);
  session_service(*transport_).releaseObjects(s);
}

// Objects and proxies end first, whatever the server says.
SmiError DKX_ClientConnection::disconnect(ObThis* s) {
  const auto self = shared_from_this();
  if (!transport_) return connection_error(smi_not_connected);
  if (postpone()) return {};
  if (const auto remote = remote_) send_waiting_posts(s, *remote);
  send_changed_values(s);  // sends the server what scripts have changed in copies of its objects' fields
  trace_->traceMessage(SMI_TRACE::object_calls, line_close_connection, transport_->id, smi_begins, 0);
  const bool connected = remote_ != nullptr;  // as the script sees it, even if the link is lost
  finish(s);
  SmiError error = attempt(s, [&]() -> SmiError {
    if (!connected) return transport_->failed(connection_error(smi_not_connected));
    if (transport_->isLocal()) return {};
    transport_->expectEnd();
    SMIMSG message;
    dkx_write_disconnect(s, message);
    return call(message, dkx_read_ok_reply);
  });
  transport_->waitForDisconnect();
  leaving_ = nullptr;
  trace_->traceMessage(SMI_TRACE::connection, line_close_connection, transport_->id, outcome_word(error.code),
                       error.code);
  return error;
}

void DKX_ClientConnection::close(ObThis* s) {
  const auto self = shared_from_this();
  if (remote_ && !postpone()) (void)disconnect(s);
}

void DKX_ClientConnection::connectionLost(ObThis* s, const SmiError& error) {
  const auto self = shared_from_this();
  if (!remote_) return;  // the script has disconnected meanwhile
  finish(s);
  transport_->waitForDisconnect();
  bool retry;  // there is no request that could be repeated
  handleError(s, error, retry, /*substitute=*/nullptr);
}

// ---- Objects

SmiError DKX_ClientConnection::createInstance(ObThis* s, std::optional<std::u16string_view> given,
                                              std::u16string_view proxy, OB_OBJECT_BASE*& made) {
  const std::u16string_view name = given.value_or(proxy);
  if (!remote_ || !transport_->isLocal()) {  // createRemote() also tells that there is no connection
    // The proxy gets the server's class if this class is known here, too. Otherwise it gets the class `proxy`.
    const bool known = class_place(s, to_lower(name)).is_object();
    return createRemote(s, name, known ? name : proxy, made);
  }

  // With the driver "Local", the object is made in this process.
  SmiError error;
  OB_RUNTIME_CLASS* const type = proxy_class(s, name, error);
  made = nullptr;
  if (type) made = ob_create_object(s, type->handle());
  if (!made && !error.failed()) error = connection_error(smi_no_class, name);
  return error;
}

SmiError DKX_ClientConnection::createRemote(ObThis* s, std::u16string_view name, std::u16string_view proxy,
                                            OB_OBJECT_BASE*& made) {
  uint32_t instance = no_id;
  const uint32_t session = remote_ ? remote_->session_id : no_id;
  trace_->traceMessage(SMI_TRACE::object_calls, line_create, session, name, instance, smi_begins, 0);
  SmiError error;
  OB_RUNTIME_CLASS* const type = proxy_class(s, proxy, error);
  if (type)
    error = request(
        s, a_connection, [&](SMIMSG& message) { dkx_write_create_instance(s, message, name); },
        [&](const MessagePtr& reply) { return dkx_read_instance_reply(reply, instance); });
  made = nullptr;
  if (error.code == smi_done && remote_) made = OB_OBJECT_REMOTE::create(s, remote_, instance, *type);
  trace_->traceMessage(SMI_TRACE::object_life, line_create, session, name, instance, outcome_word(error.code),
                       error.code);
  return error;
}

SmiError DKX_ClientConnection::createInstanceFromProxy(ObThis* s, OB_OBJECT_BASE& proxy) {
  const OB_CLASS_HNDL nonvisual = class_handle(s->typedef_group_id, ids::type::nonvisualobject);
  if (!object_is_a(s, &proxy, nonvisual)) return connection_error(smi_no_class, proxy.getClassName());
  const std::u16string name(string_field(&proxy, ids::nonvisualobject::proxyname));
  const KeptValue keep(s, &proxy);
  OB_OBJECT_BASE* made = nullptr;
  SmiError error = createRemote(s, name, std::u16string(proxy.getClassName()), made);
  // A script may have destroyed the given proxy meanwhile.
  if (made && keep.value.object) proxy.moveHolders(made);
  return error;
}

// ---- For administrators

SmiError DKX_ClientConnection::remoteStopConnection(ObThis* s, std::u16string_view client) {
  trace_->traceMessage(SMI_TRACE::object_calls, line_ask_stop_client, transport_->id, client, smi_begins, 0);
  SmiError error = request(
      s, an_administrator, [&](SMIMSG& message) { dkx_write_stop_connect(s, message, client); }, dkx_read_ok_reply);
  trace_->traceMessage(SMI_TRACE::connection, line_ask_stop_client, transport_->id, client, outcome_word(error.code),
                       error.code);
  return error;
}

SmiError DKX_ClientConnection::remoteStopListening(ObThis* s) {
  trace_->traceMessage(SMI_TRACE::object_calls, line_ask_stop_server, transport_->id, smi_begins, 0);
  SmiError error = request(
      s, an_administrator, [&](SMIMSG& message) { dkx_write_stop_server(s, message); }, dkx_read_ok_reply);
  trace_->traceMessage(SMI_TRACE::connection, line_ask_stop_server, transport_->id, outcome_word(error.code),
                       error.code);
  return error;
}

// The server tells an administrator about all clients, and any other client only about itself.
SmiError DKX_ClientConnection::getConnectionInfo(ObThis* s, std::vector<DKX_ConnectionInfo>& found) {
  trace_->traceMessage(SMI_TRACE::object_calls, line_connection_info, transport_->id, smi_begins, 0);
  SmiError error = request(s, a_server, dkx_write_get_connection_info,
                           [&](const MessagePtr& reply) { return dkx_read_connection_info_reply(reply, found); });
  trace_->traceMessage(SMI_TRACE::connection, line_connection_info, transport_->id, outcome_word(error.code),
                       error.code);
  return error;
}

}  // namespace kx

// Answers clients who ask about the server's connections, and lets administrators end connections or the server. In
// each function, `answer` is the sequence number of the request, which the answer repeats. If the function returns an
// error, the connection sends this as the answer. Traces of `smi_calls` show that a request begins, and those of
// `object_life` how it has ended.
#include "features/network/session/requests.h"

namespace kx {
namespace {

// A boolean as traces show it.
std::u16string_view truth(bool value) { return value ? u"TRUE" : u"FALSE"; }

}  // namespace

void DKX_SESSION_SERVICE::addInfo(std::vector<DKX_ConnectionInfo>& all) const {
  const std::lock_guard lock(mutex_);
  if (!session_) return;
  all.push_back({.busy = pending_ > 0,
                 .client_id = format_text(u"Connection:%u", connection_.id),
                 .location = client_.location,
                 .user = client_.user,
                 .connect_user = client_.connect_user,
                 .connect_string = client_.connect_string,
                 .calls = int32_t(calls_),
                 .connected = connected_,
                 .last_call = datetime_local(last_call_)});
}

// Sends a list of clients, which begins with the client that asks. Only an administrator gets the other clients, too.
SmiError DKX_SESSION_SERVICE::sendConnections(uint32_t answer, SMIMSG_READER& in) {
  const bool all = in.readBoolean();
  SmiError error;
  if (in.failed()) error = reading_error(in.error());
  connection_.trace->traceMessage(SMI_TRACE::smi_calls, line_connections, connection_.id, truth(all), smi_begins,
                                  /*code=*/0);
  std::vector<DKX_ConnectionInfo> found;
  addInfo(found);
  if (all && privilege_ == connectwithadminprivilege) {
    for (const auto& other : connection_.listener->connections()) {
      const auto service = std::static_pointer_cast<DKX_SESSION_SERVICE>(other->getService());
      if (service && service.get() != this) service->addInfo(found);
    }
  }
  connection_.trace->traceMessage(SMI_TRACE::object_life, line_connections, connection_.id, truth(all),
                                  outcome_word(error.code), error.code);
  if (error.failed()) return error;
  SMIMSG reply;
  dkx_write_reply_header(reply, reply_connections, answer);
  write_connection_info(reply, found);
  (void)connection_.send(reply);  // a client that is gone misses nothing
  return {};
}

// Old clients ask for the sessions of their connection. A connection always has one session, which sendConnections has
// described already. So the answer only says that the request is done.
SmiError DKX_SESSION_SERVICE::sendSessions(uint32_t answer, SMIMSG_READER& in) {
  const bool all = in.readBoolean();
  SmiError error;
  if (in.failed()) error = reading_error(in.error());
  connection_.trace->traceMessage(SMI_TRACE::object_life, line_sessions, connection_.id, truth(all),
                                  outcome_word(error.code), error.code);
  if (!error.failed()) sendDone(answer);
  return error;
}

// An administrator sends a client away. The request names it "Connection:12", as addInfo does.
SmiError DKX_SESSION_SERVICE::stopConnection(uint32_t answer, SMIMSG_READER& in) {
  const std::u16string requester = in.readText();
  const std::u16string client = in.readText();
  connection_.trace->traceMessage(SMI_TRACE::smi_calls, line_stop_client, connection_.id, client, smi_begins,
                                  /*code=*/0);
  SmiError error;
  if (privilege_ != connectwithadminprivilege) {
    error = connection_error(smi_administrators_only);
  } else {
    const size_t colon = client.find(u':');
    const std::u16string id = colon == client.npos ? u"" : client.substr(colon + 1);
    std::shared_ptr<SMI_CONNECTION> stopped;
    // A damaged request names nobody, even if a number can be made out.
    const bool names_client = !in.failed() && is_number(id);
    if (names_client) stopped = connection_.listener->findConnection(parse_longlong(id));
    if (stopped) stopped->forceDisconnect(requester);
    else error = connection_error(smi_no_such_connection, client);
  }
  connection_.trace->traceMessage(SMI_TRACE::object_life, line_stop_client, connection_.id, client,
                                  outcome_word(error.code), error.code);
  if (!error.failed()) sendDone(answer);
  return error;
}

// An administrator ends the whole server. The answer is sent first, while there is still a connection.
SmiError DKX_SESSION_SERVICE::stopServer(uint32_t answer, SMIMSG_READER& in) {
  in.readText();  // the name of who asks, which isn't used
  const bool force = in.readBoolean();
  connection_.trace->traceMessage(SMI_TRACE::smi_calls, line_stop_server, connection_.id, truth(force), smi_begins,
                                  /*code=*/0);
  SmiError error;
  if (in.failed()) error = reading_error(in.error());
  else if (privilege_ != connectwithadminprivilege) error = connection_error(smi_administrators_only);
  connection_.trace->traceMessage(SMI_TRACE::object_life, line_stop_server, connection_.id, truth(force),
                                  outcome_word(error.code), error.code);
  if (error.failed()) return error;
  sendDone(answer);
  if (connection_.listener->stopServer) connection_.listener->stopServer();
  return {};
}

}  // namespace kx

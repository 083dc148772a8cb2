// How proxies reach their objects at the other end of a connection.
#include "features/network/connection/connection.h"
#include "features/network/session/messages.h"

namespace kx {

std::shared_ptr<OB_MARSHALING> DKX_RemoteSession::createChannel(ObThis* s, RemoteCall call) {
  if (closing_) return nullptr;
  return create_channel(s, std::move(call), shared_from_this());
}

// A posted call expects no reply. Neither does a call after the connection's end, which send_call() refuses.
int32_t DKX_RemoteSession::addRequest(const std::shared_ptr<ObInprocRequest>& request) {
  OB_MARSHALING& channel = *request->channel;
  if (channel.call.reply_wanted && !closing_) connection->expectReply();
  return send_call(channel);
}

void DKX_RemoteSession::detachProxy(OB_OBJECT_REMOTE& proxy) {
  if (closing_) return;
  SMI_TRACE& trace = *connection->trace;
  // The message has no values to trace, so this block is only its heading, and ends at once.
  SmiTraceBlock(trace, u"Write Release Request: %u\r\n", proxy.getRemoteHandle());
  trace.traceMessage(SMI_TRACE::object_life, line_release_object, session_id, proxy.getRemoteHandle());
  SMIMSG message;
  write_release_of_instance(proxy.session, message, proxy.getRemoteHandle());
  (void)connection->send(message);
}

void DKX_RemoteSession::closeAll(ObThis* s) {
  closing_ = true;  // first, so that the proxies that end now send nothing any more
  discard_proxies_of(s, *this);
}

}  // namespace kx

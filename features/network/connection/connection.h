// What the session service and the calls know of the connection objects that scripts use.
#pragma once
#include "features/network/transport/connection.h"
#include "runtime/distrib/distrib.h"

namespace kx {

// The connection as its session sees it. Only the session's own thread calls these.
class DKX_Connection {
 public:
  virtual ~DKX_Connection() = default;

  // What is to happen after a failure. At the client the script's `error` event decides, else `raise` makes a runtime
  // error of it. smi_done: the value in `substitute` is the result; smi_ignored: there is none; else the failure
  // stands. With `retry` the request is to be sent again.
  virtual uint32_t handleError(ObThis*, const SmiError&, bool& retry, OBDATA* substitute, bool raise) = 0;
  // The link was lost or the server has sent the client away: proxies become invalid, and handleError() follows.
  virtual void connectionLost(ObThis*, const SmiError&) = 0;
};

// The session on the other side, for the proxies of its objects.
class DKX_RemoteSession : public ObInterfaceBase, public std::enable_shared_from_this<DKX_RemoteSession> {
 public:
  DKX_RemoteSession(std::shared_ptr<SMI_CONNECTION>, uint32_t session_id);

  std::shared_ptr<OB_MARSHALING> createChannel(ObThis* caller, RemoteCall) override;
  int32_t addRequest(const RequestPtr&) override;  // sends the message of the request's channel
  void detachProxy(OB_OBJECT_REMOTE&) override;    // tells the other side that the object isn't needed here any more
  void closeAll(ObThis*);                          // the connection ends: so do the proxies

  const std::shared_ptr<SMI_CONNECTION> connection;
  const uint32_t session_id;
};

}  // namespace kx

// What stands behind a script's connection object.
//
// ObConnectObject has what the script sets and reads: properties, trace, the last failure. Once the script connects it
// also has an ObConnection, whose kind the property `driver` decides: DKX_ClientConnection for the transports of
// features/network/transport, or one to an application server, from features/components.
#pragma once
#include "features/network/transport/connection.h"
#include "runtime/distrib/distrib.h"

namespace kx {

struct ObConnectObject;

// Only the session's own thread calls these. Each may run scripts, which may end the connection: hold it meanwhile.
class ObConnection {
 public:
  virtual ~ObConnection() = default;
  virtual SmiError connect(ObThis*) = 0;
  virtual SmiError disconnect(ObThis*) = 0;
  virtual bool isConnected() const = 0;
  virtual void close(ObThis*) = 0;  // the script's object has gone

  // Has the server make an object of its class `name`. `made` becomes the proxy for it, an object of our class `proxy`,
  // which nobody holds yet. Without a `name`, the server's class has the same name as ours.
  virtual SmiError createInstance(ObThis*, std::optional<std::u16string_view> name, std::u16string_view proxy,
                                  OB_OBJECT_BASE*& made) = 0;
  // `proxy` is an object of a class that was made for clients, and its field `proxyname` names a class of the server.
  // The server makes an object of that class, and all variables that hold `proxy` hold the new object from then on.
  virtual SmiError createInstanceFromProxy(ObThis*, OB_OBJECT_BASE& proxy) = 0;
  // Finds a component, an object that an application server already has, by its name. Without a `name`, the name of our
  // class `proxy` is used. Other servers have no components.
  virtual SmiError lookup(ObThis*, [[maybe_unused]] std::optional<std::u16string_view> name,
                          [[maybe_unused]] std::u16string_view proxy, OB_OBJECT_BASE*& made) {
    made = nullptr;
    return {.code = smi_failed, .number = smi_general_number};
  }
};

// What a script's connection object has, whether it is connected or not.
struct ObConnectObject {
  const std::shared_ptr<SmiProperties> properties = std::make_shared<SmiProperties>();
  const std::shared_ptr<SMI_TRACE> trace = std::make_shared<SMI_TRACE>();
  SmiError error = {};                            // of the last operation
  OB_OBJECT_BASE* script = nullptr;               // the script's connection object itself
  std::shared_ptr<ObConnection> connection = {};  // null until the script has connected
};

// The record for a script's object, if the object is of the class connectobject; null for any other object.
std::shared_ptr<ObConnectObject> connect_object_of(ObThis*, const OB_OBJECT_BASE* script);

// The library of features/components has this function, for the drivers "Tamrix" and "Tamrix_DKX".
using TamrixEntry = std::shared_ptr<ObConnection> (*)(ObThis*, const std::shared_ptr<ObConnectObject>&);
extern "C" std::shared_ptr<ObConnection> kx_tamrix_connection(ObThis*, const std::shared_ptr<ObConnectObject>&);

// Finds the class that a new proxy gets, or tells that there is none.
OB_RUNTIME_CLASS* proxy_class(ObThis*, std::u16string_view name, SmiError&);

// ---- What both ends of a connection have. Each end sends requests to the other, and calls the objects that it was
// given. Only the session's thread calls these functions.

// The receiver of news about a connection and its calls. Only a client has one: its DKX_ClientConnection.
class DKX_Connection {
 public:
  virtual ~DKX_Connection() = default;
  // Runs the event `error` of the script's connection object, and answers what becomes of the request that has failed:
  // - smi_done: `substitute` has the result or, with `retry`, the request is to be sent again;
  // - smi_ignored: the request has no result;
  // - any other code: the failure stands. If there is a `substitute`, as for calls of objects, or the event has
  //   answered, the failure has become a runtime error.
  virtual uint32_t handleError(ObThis*, const SmiError&, bool& retry, OBDATA* substitute) = 0;
  // The link was lost, or the server has sent the client away.
  virtual void connectionLost(ObThis*, const SmiError&) = 0;
  // A call has its answer, at either end. If a script has wanted to disconnect meanwhile, the connection ends now,
  // unless other calls are still waiting. Disconnecting may run scripts, so `answer`, which nobody holds yet, is kept
  // until they are done.
  virtual void callEnded(ObThis*, OBDATA& answer) = 0;
};

// The session on the other side, for the proxies of its objects.
class DKX_RemoteSession final : public ObInterfaceBase, public std::enable_shared_from_this<DKX_RemoteSession> {
 public:
  DKX_RemoteSession(std::shared_ptr<SMI_CONNECTION> connection, uint32_t session_id)
      : connection(std::move(connection)), session_id(session_id) {}

  std::shared_ptr<OB_MARSHALING> createChannel(ObThis* caller, RemoteCall) override;  // for one call and its answer
  int32_t addRequest(const std::shared_ptr<ObInprocRequest>&) override;  // sends the message of the request's channel
  void detachProxy(OB_OBJECT_REMOTE&) override;  // tells the other side that the object isn't needed here any more

  void closeAll(ObThis*);  // the connection ends, and so do the proxies
  bool isClosed() const { return closing_; }

  const std::shared_ptr<SMI_CONNECTION> connection;
  const uint32_t session_id;
  uint32_t calls = 0;  // how many calls wait for their answers

 private:
  bool closing_ = false;
};

}  // namespace kx

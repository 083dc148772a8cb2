// DKX_ClientConnection: a script's connection to a server. It logs in, for which the server makes a session, and sends
// requests over its transport, the link to the server.
#pragma once
#include "features/network/connection/connection.h"
#include "features/network/session/messages.h"

namespace kx {

class DKX_ClientConnection final : public ObConnection,
                                   public DKX_Connection,
                                   public std::enable_shared_from_this<DKX_ClientConnection> {
 public:
  explicit DKX_ClientConnection(const std::shared_ptr<ObConnectObject>&);
  ~DKX_ClientConnection() override;

  SmiError connect(ObThis*) override;
  SmiError disconnect(ObThis*) override;
  bool isConnected() const override { return remote_ != nullptr; }
  void close(ObThis*) override;
  SmiError createInstance(ObThis*, std::optional<std::u16string_view> name, std::u16string_view proxy,
                          OB_OBJECT_BASE*& made) override;
  SmiError createInstanceFromProxy(ObThis*, OB_OBJECT_BASE& proxy) override;

  SmiError remoteStopConnection(ObThis*, std::u16string_view client);
  SmiError remoteStopListening(ObThis*);
  SmiError getConnectionInfo(ObThis*, std::vector<DKX_ConnectionInfo>&);

  uint32_t handleError(ObThis*, const SmiError&, bool& retry, OBDATA* substitute) override;
  void connectionLost(ObThis*, const SmiError&) override;
  void callEnded(ObThis*, OBDATA& answer) override;

 private:
  // What a request needs. Each of these needs includes the ones before it.
  enum Needs { a_connection, a_server, an_administrator };
  using Write = std::function<void(SMIMSG&)>;
  using Read = std::function<SmiError(const MessagePtr&)>;

  // Repeats some work for as long as it fails and the script's event `error` wants another attempt.
  SmiError attempt(ObThis*, const std::function<SmiError()>&);
  SmiError call(const SMIMSG&, const Read&);                    // sends a request once, and reads the reply
  SmiError request(ObThis*, Needs, const Write&, const Read&);  // attempts a call, if check() allows it
  SmiError check(Needs) const;
  SmiError createRemote(ObThis*, std::u16string_view name, std::u16string_view proxy, OB_OBJECT_BASE*& made);
  void finish(ObThis*);  // ends the proxies, and releases our objects that the server has
  bool isBusy() const;   // whether one end waits for the other's answer
  // A script that runs while an answer is awaited may disconnect. That is postponed until nothing is awaited any more.
  bool postpone();  // false: the script can disconnect at once
  void disconnectAtLast(ObThis*);

  const std::weak_ptr<ObConnectObject> object_;
  const std::shared_ptr<SmiProperties> properties_;
  const std::shared_ptr<SMI_TRACE> trace_;
  std::shared_ptr<SMI_CONNECTION> transport_;
  std::shared_ptr<DKX_RemoteSession> remote_;  // null unless connected
  DKX_Privilege privilege_ = noconnectprivilege;
  int waits_ = 0;                                  // how many nested requests of this object wait
  std::shared_ptr<DKX_ClientConnection> leaving_;  // this connection, kept alive until a postponed end is done
};

}  // namespace kx

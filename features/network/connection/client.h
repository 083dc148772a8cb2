// DKX_ClientConnection: a script's connection to a server.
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

  uint32_t handleError(ObThis*, const SmiError&, bool& retry, OBDATA* substitute, bool raise) override;
  void connectionLost(ObThis*, const SmiError&) override;
  void callEnded(ObThis*, OBDATA& answer) override;

 private:
  // What a request needs. Each kind also needs those before it.
  enum Needs { a_connection, a_server, an_administrator };
  using Write = std::function<void(SMIMSG&)>;
  using Read = std::function<SmiError(const MessagePtr&)>;

  // client.cpp tells what these do.
  SmiError attempt(ObThis*, const std::function<SmiError()>&);
  SmiError call(const SMIMSG&, const Read&);
  SmiError request(ObThis*, Needs, const Write&, const Read&);
  SmiError check(Needs) const;
  SmiError createRemote(ObThis*, std::u16string_view name, std::u16string_view proxy, OB_OBJECT_BASE*& made);
  void finish(ObThis*);
  // Whether a request or a call waits for its answer.
  bool isBusy() const {
    if (waits_ > 0) return true;
    return remote_ && remote_->calls > 0;
  }
  bool postpone();
  void disconnectAtLast(ObThis*);

  const std::weak_ptr<ObConnectObject> object_;
  const std::shared_ptr<SmiProperties> properties_;
  const std::shared_ptr<SMI_TRACE> trace_;
  std::shared_ptr<SMI_CONNECTION> transport_;
  std::shared_ptr<DKX_RemoteSession> remote_;  // null unless connected
  DKX_Privilege privilege_ = noconnectprivilege;
  int waits_ = 0;                                  // requests of this object, within each other
  std::shared_ptr<DKX_ClientConnection> leaving_;  // this connection, while it waits until it can disconnect
};

}  // namespace kx

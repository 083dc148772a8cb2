// Requests of the peer on their way to the session's thread.
#pragma once
#include "features/network/session/service.h"

namespace kx {

// A request of one of the kinds create_session to set_property, in the queue of the session that serves the peer. A
// disconnect_session without a message comes from this end of the connection: the link is down, or the client has to
// go.
class DKX_SessionRequest final : public ObOutsideRequest {
 public:
  DKX_SessionRequest(std::shared_ptr<SMI_CONNECTION>, std::shared_ptr<DKX_SESSION_SERVICE>, DKX_Request, MessagePtr,
                     const SMIMSG_READER&);
  ~DKX_SessionRequest() override;
  int32_t execute(ObThis*) override;
  int32_t abort(ObThis*) override;
  void cancel(ObThis*) override;
  // Synchronous requests are taken first, also while the session waits for an answer of the peer. Posted calls and the
  // peer's disconnect_session come after them, in the order in which they were sent. So all posted calls are done
  // before the peer's session ends.
  bool isSync() const override { return kind_ != invoke_async && kind_ != disconnect_session; }
  bool isEnd() const override { return kind_ == disconnect_session; }
  const OB_OBJECT_BASE* target(ObThis*) const override;
  bool endsTarget() const override { return kind_ == delete_instance; }
  std::u16string name(ObThis*) const override;

 private:
  bool comesTooLate() const;
  // The number by which the peer knows the answer; 0: nobody has asked, so no answer is sent.
  uint32_t sequence() const { return message_ ? message_->getSequenceNumber() : 0; }

  const std::shared_ptr<SMI_CONNECTION> connection_;
  const std::shared_ptr<DKX_SESSION_SERVICE> service_;
  const DKX_SESSION_SERVICE::Work work_{*service_};
  const DKX_Request kind_;
  const MessagePtr message_;
  SMIMSG_READER reader_;
};

// Tells a client's script that its server is gone, or has sent it away. If the script has connected again before this
// request is carried out, it isn't told.
class DKX_ConnectionLostRequest final : public ObRequest {
 public:
  DKX_ConnectionLostRequest(std::shared_ptr<SMI_CONNECTION> connection, std::shared_ptr<DKX_RemoteSession> lost,
                            uint32_t reason)
      : connection_(std::move(connection)), lost_(std::move(lost)), reason_(reason) {}
  int32_t execute(ObThis*) override;
  bool isLocal() const override { return true; }  // it comes from this process, not from the peer

 private:
  const std::shared_ptr<SMI_CONNECTION> connection_;
  const std::shared_ptr<DKX_RemoteSession> lost_;
  const uint32_t reason_;
};

// Begins a call for a web server (web.cpp).
SmiError execute_web_request(std::shared_ptr<SMI_CONNECTION>, const MessagePtr&, SMIMSG_READER&);
void send_web_error(SMI_CONNECTION&, uint32_t sequence, std::u16string_view text);

// Runs an event of the application object with three texts: connectionbegin, whose answer is a privilege, or
// connectionend. An application without such a script lets everybody in.
SmiError run_connection_event(ObThis*, uint16_t event, const DKX_Client&, DKX_Privilege&);
void log_refusal(const SMI_CONNECTION&, std::u16string_view user);  // of a client that the application doesn't let in
// Makes an object for a peer, if the class is one of the application's own and not a visual one. Null after a failure.
OB_OBJECT_BASE* create_object_for_client(ObThis*, std::u16string_view class_name, SmiError&);

}  // namespace kx

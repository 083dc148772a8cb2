// Calling components: the link that their proxies use, how they are found and made, and connections of scripts. What
// begins with "vek" belongs to this way of calling; docs/inside/architecture.md has a list of such names.
#pragma once
#include "features/components/marshal/marshal.h"
#include "features/network/transport/errors.h"
#include "features/network/transport/trace.h"

namespace kx {

// The connection or ORB object of a script through which calls go. A failed call is reported to it, and it knows more
// about the called component.
class CallOwner {
 public:
  virtual ~CallOwner() = default;
  // The script's object, whose event `error` decides what happens after a failed call. Null when it is gone.
  virtual OB_OBJECT_BASE* script() const = 0;
  // Whether the component with this name (PACKAGE/NAME) is written in scripts. Such components send their exceptions in
  // a form of their own.
  virtual bool isScriptComponent(std::u16string_view component) const = 0;
  virtual std::shared_ptr<SMI_TRACE> trace() const { return nullptr; }
  virtual void forgetError() {}  // a call begins, so the last error of the connection no longer counts
};

// The way from one session to components. A call is made by the session's own thread, which waits within the ORB.
class VekSession final : public ComponentLink {
 public:
  // `server`: the object SessionManager::Session that the server has given for a login. Without one, a session can only
  // call components to which it has got references in another way.
  explicit VekSession(orb::Ref server = {}, std::weak_ptr<CallOwner> owner = {})
      : server(std::move(server)), owner(std::move(owner)) {}
  ~VekSession() override { endLogin(); }

  // Makes this session end the login when it ends itself, if endLogin() hasn't been called before. Then `kx host` also
  // ends the login's objects. Other servers don't know this call, and keep the objects until they have waited long
  // enough.
  void ownLogin() { owns_login_ = server != nullptr; }
  void endLogin();

  // The two steps of a proxy's call: a channel is made, which takes the arguments, and then its request is sent.
  std::shared_ptr<OB_MARSHALING> createChannel(ObThis*, RemoteCall) override;
  int32_t addRequest(const std::shared_ptr<ObInprocRequest>&) override;

  const orb::Ref server;
  const std::weak_ptr<CallOwner> owner;
  uint32_t transaction = 0;  // the transaction to which the next calls belong; the host knows it by this number

 private:
  bool owns_login_ = false;
};

class ObConnection;
// The session of a script's connection; null unless the connection is open and leads to components.
std::shared_ptr<VekSession> vek_session(ObConnection&);

// Makes an object of a component, whose name is PACKAGE/NAME. `made` gets a proxy for the object, of the class with
// that name. Answers smi_done, or why there is no object.
uint32_t create_component(ObThis*, const std::shared_ptr<VekSession>&, std::u16string_view component,
                          std::u16string_view class_name, OB_OBJECT_BASE*& made);
// Finds the home of a component: the object that makes the component's other objects. `interface` is the interface that
// the home must have, such as "Bank.AccountHome". If it is empty, the usual interfaces are tried, whose names are made
// of `component` and `class_name`.
uint32_t look_up_component(ObThis*, const std::shared_ptr<VekSession>&, std::u16string_view component,
                           std::u16string_view class_name, std::u16string_view interface, OB_OBJECT_BASE*& made);

// The component to which a home belongs by its name: "account" for "accounthome". Any other name is answered as it is.
std::u16string_view component_of_home(std::u16string_view class_name);
// A component's name with only the last of its packages: "b/name" of "a/b/name". The name of its home's interface
// begins so.
std::u16string_view with_last_package(std::u16string_view component);

// The object at which clients of a server log in. The address is "iiop://HOST:PORT", "iiops://..." with TLS,
// "iiop://0:0" for this process, or a reference as text. Null when it is none of these.
orb::Ref manager_of_sessions(const std::string& address);
// Null unless the server lets this user in. `why` gets the status of the call that has failed.
orb::Ref log_in_to_manager(const orb::Ref& manager, std::u16string_view user, std::u16string_view password,
                           uint32_t* why = nullptr);
// Starts the ORB with the options that are for clients: pairs of "-ORBName" and a value.
bool start_orb(const std::vector<std::u16string>& options);

// What the event `error` of `script` decides about a failure; fail when there is no such event.
enum class ErrorAction { fail, ignore, retry, substitute };
ErrorAction ask_error_event(ObThis*, OB_OBJECT_BASE* script, const ErrorStruct&, OBDATA& substitute);

}  // namespace kx

// A script's connection to an application server that speaks CORBA, as `kx host` does: the driver "Tamrix" of the class
// connection.
#include "features/components/client/client.h"
#include "features/network/connection/connection.h"

namespace kx {
namespace {

class VekConnection final : public ObConnection, public CallOwner, public std::enable_shared_from_this<VekConnection> {
 public:
  explicit VekConnection(const std::shared_ptr<ObConnectObject>& object)
      : object_(object), properties_(object->properties) {}

  SmiError connect(ObThis*) override;
  SmiError disconnect(ObThis*) override;
  bool isConnected() const override { return session_ != nullptr; }
  void close(ObThis*) override { session_ = nullptr; }
  const std::shared_ptr<VekSession>& session() const { return session_; }
  SmiError createInstance(ObThis*, std::optional<std::u16string_view> name, std::u16string_view proxy,
                          OB_OBJECT_BASE*& made) override;
  // Components can only be made by createInstance().
  SmiError createInstanceFromProxy(ObThis*, OB_OBJECT_BASE&) override { return {.code = smi_failed}; }
  SmiError lookup(ObThis*, std::optional<std::u16string_view> name, std::u16string_view proxy,
                  OB_OBJECT_BASE*& made) override;

  OB_OBJECT_BASE* script() const override {
    const auto object = object_.lock();
    return object ? object->script : nullptr;
  }
  bool isScriptComponent(std::u16string_view component) const override;
  std::shared_ptr<SMI_TRACE> trace() const override {
    const auto object = object_.lock();
    return object ? object->trace : nullptr;
  }
  void forgetError() override {
    if (const auto object = object_.lock()) object->error = {};
  }

 private:
  // The value of a property; nothing if it isn't set, or empty.
  std::optional<std::u16string> find(std::u16string_view name) const {
    std::optional<std::u16string> value = properties_->find(name);
    if (value && value->empty()) value.reset();
    return value;
  }
  std::u16string with_package(std::u16string_view name) const;
  SmiError log_in(const std::u16string& location, const std::u16string& user, orb::Ref& server) const;

  const std::weak_ptr<ObConnectObject> object_;  // the connection of the script
  const std::shared_ptr<SmiProperties> properties_;
  std::shared_ptr<VekSession> session_;  // null unless connected
};

// References and addresses with a protocol are used as they are, all others are HOST:PORT.
std::string address_of(std::u16string_view location) {
  const std::string text = to_utf8(location);
  for (const char* reference : {"IOR:", "corbaloc:", "corbaname:"})
    if (text.starts_with(reference)) return text;
  return text.find("//") != text.npos ? text : "iiop://" + text;
}

SmiError VekConnection::connect(ObThis*) {
  if (session_) return {};
  const std::optional<std::u16string> user = properties_->find(u"__UserId");
  const std::optional<std::u16string> location = properties_->find(u"__Location");
  if (!user) return connection_error(smi_no_property, u"UserId");
  if (!location) return connection_error(smi_no_property, u"Location");
  orb::Ref server;
  const SmiError error = log_in(*location, *user, server);
  if (error.failed()) return error;
  session_ = std::make_shared<VekSession>(std::move(server), weak_from_this());
  session_->ownLogin();  // from now on, the login ends with the VekSession at the latest
  return {};
}

// The error is as exact as the ORB allows, since a script may then try another server, or ask the user.
SmiError VekConnection::log_in(const std::u16string& location, const std::u16string& user, orb::Ref& server) const {
  if (!start_orb(properties_->getOrbArguments())) return connection_error(smi_not_connected);
  orb::take_opened_connections();  // forgets those of earlier calls
  const orb::Ref manager = manager_of_sessions(address_of(location));
  uint32_t why = orb::fine;
  server = log_in_to_manager(manager, user, properties_->getString(u"__Password"), &why);
  const orb::Opened opened = orb::take_opened_connections();
  if (why == orb::no_permission) return connection_error(smi_refused, user);
  if (!opened.refused.empty())
    return connection_error(smi_communication, u"the server's certificate is refused: " + to_utf16(opened.refused));
  if (why && !opened.alert.empty())
    return connection_error(smi_communication, u"the server has refused the connection: " + to_utf16(opened.alert));
  const bool has_hung_up = why == orb::comm_failure || (why == orb::transient && opened.any);
  if (has_hung_up) return connection_error(smi_lost);  // such as a server that is just ending
  if (why == orb::transient) return connection_error(smi_not_found, location);
  if (why == orb::no_resources || why == orb::no_response) return connection_error(smi_busy, location);
  return server ? SmiError() : connection_error(smi_not_connected);
}

// Proxies that came over the connection end with it. If a script never calls this, the last of them ends the login.
SmiError VekConnection::disconnect(ObThis* s) {
  send_changed_values(s);  // of the objects that end here
  const std::shared_ptr<VekSession> session = std::exchange(session_, nullptr);
  if (!session) return connection_error(smi_not_connected);
  discard_proxies_of(s, *session);
  session->endLogin();
  return {};
}

// If the name has no package, the package is the property ApplicationName.
std::u16string VekConnection::with_package(std::u16string_view name) const {
  const bool has_package = name.find(u'/') != name.npos;
  const std::optional<std::u16string> package = find(u"__ApplicationName");
  if (has_package || !package) return std::u16string(name);
  return *package + u"/" + std::u16string(name);
}

// Without a name, the component has the name of its proxy's class.
SmiError VekConnection::createInstance(ObThis* s, std::optional<std::u16string_view> name, std::u16string_view proxy,
                                       OB_OBJECT_BASE*& made) {
  if (!session_) return connection_error(smi_not_connected);
  if (!name && !find(u"__ApplicationName")) return connection_error(smi_no_property, u"ApplicationName");
  const uint32_t code = create_component(s, session_, with_package(name.value_or(proxy)), proxy, made);
  if (code == smi_no_class) return connection_error(smi_no_class, proxy);
  if (code == smi_lost) return connection_error(smi_lost);
  return code ? connection_error(smi_no_object, name.value_or(proxy)) : SmiError();
}

// Without a name, the component is found by the name of its home's class. If the script names a home itself, the
// property "EJBHome" has it during the lookup.
SmiError VekConnection::lookup(ObThis* s, std::optional<std::u16string_view> name, std::u16string_view proxy,
                               OB_OBJECT_BASE*& made) {
  if (!session_) return connection_error(smi_not_connected);
  if (!name && !find(u"__ApplicationName")) return connection_error(smi_no_property, u"ApplicationName");
  const std::u16string component = with_package(name.value_or(component_of_home(proxy)));
  const uint32_t code = look_up_component(s, session_, component, proxy, properties_->getString(u"EJBHome"), made);
  if (code == smi_no_class) return connection_error(smi_no_class, proxy);
  if (code == smi_lost) return connection_error(smi_lost);
  return code ? connection_error(smi_no_object, component) : SmiError();
}

// The server's repository tells. False when the component's package isn't known, and true when the repository can't be
// asked.
bool VekConnection::isScriptComponent(std::u16string_view component) const {
  if (find(u"EJBHome")) return false;  // a component whose home the script has named counts as one of another kind
  const bool has_package = component.find(u'/') != component.npos;
  if (!has_package && !find(u"__ApplicationName")) return false;
  if (!session_) return true;
  orb::Stream stream;
  stream.put(std::string("Tamrix/Repository"));
  if (orb::invoke(session_->server, "create", stream)) return true;
  const orb::Ref repository = stream.get<orb::Ref>();
  stream.out = {std::string("component"), to_utf8(with_package(component))};  // the arguments of the next call
  if (orb::invoke(repository, "lookup", stream)) return true;
  // The answer is a list of names and values, with its length in front.
  bool script = true;
  for (uint32_t left = stream.get<uint32_t>(); left && !stream.status; --left) {
    const std::string name = stream.get<std::string>();
    const std::string value = stream.get<std::string>();
    if (name == "com.heltrix.tamrix.component.type") script = value == "kx";
  }
  return script;
}

}  // namespace

std::shared_ptr<VekSession> vek_session(ObConnection& connection) {
  const auto* const ours = dynamic_cast<VekConnection*>(&connection);
  return ours ? ours->session() : nullptr;
}

}  // namespace kx

// The class connection finds its drivers by names like this one.
extern "C" std::shared_ptr<kx::ObConnection> kx_tamrix_connection(kx::ObThis*,
                                                                  const std::shared_ptr<kx::ObConnectObject>& object) {
  return std::make_shared<kx::VekConnection>(object);
}

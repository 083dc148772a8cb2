// From an address to a component: the server's session manager, a login, the component's factory or home.
//
// The server answers for these interfaces, whose operations are called by name:
//   SessionManager::Manager   createSession(user, password)   a Session, or nothing
//   SessionManager::Session   lookup("PACKAGE/NAME")          a Factory, which is also the component's home
//   SessionManager::Factory   create()                        a new object
#include "features/components/client/client.h"

#include <algorithm>

#include "runtime/typedef/ids/types.h"

namespace kx {
namespace {

constexpr char manager_id[] = "IDL:SessionManager/Manager:1.0";
constexpr char factory_id[] = "IDL:SessionManager/Factory:1.0";

// Null after a failure, or when the answer has no object. `why` gets the status of the call.
orb::Ref ask(const orb::Ref& target, const std::string& operation, std::initializer_list<std::u16string_view> texts,
             uint32_t* why = nullptr) {
  orb::Stream stream;
  for (const std::u16string_view text : texts) stream.put(to_utf8(text));
  uint32_t status = orb::inv_objref;
  if (target) status = orb::invoke(target, operation, stream);
  if (why) *why = status;
  if (status) return nullptr;
  orb::Ref answer = stream.get<orb::Ref>();
  return stream.status ? nullptr : answer;
}

bool ends_with(std::u16string_view text, std::u16string_view end) {
  return text.size() >= end.size() && same_name(text.substr(text.size() - end.size()), end);
}

// The interfaces that a component's home may have, in the order in which they are tried.
std::vector<std::string> home_interfaces(std::u16string_view component, std::u16string_view class_name,
                                         std::u16string_view interface) {
  if (same_name(class_name, u"factory") || same_name(class_name, u"sessionmanager_factory")) return {factory_id};
  if (!interface.empty()) {
    std::string path = to_utf8(interface);
    for (char& c : path)
      if (c == '.') c = '/';
    return {"IDL:" + path + ":1.0"};
  }
  component = with_last_package(component);
  std::vector<std::string> ids{"IDL:" + to_utf8(component) + "Home:1.0"};
  // The home of "accountBean" may be that of "account".
  constexpr std::u16string_view bean = u"bean";
  if (ends_with(component, bean))
    ids.push_back("IDL:" + to_utf8(component.substr(0, component.size() - bean.size())) + "Home:1.0");
  // The class is named after the interface, in small letters: "accounthome" after "accountHome".
  constexpr std::u16string_view home = u"home";
  if (ends_with(class_name, home)) {
    std::string name = to_utf8(class_name);
    name[name.size() - home.size()] = 'H';
    const size_t slash = component.find(u'/');
    const std::string package = slash == component.npos ? "" : to_utf8(component.substr(0, slash + 1));
    ids.push_back("IDL:" + package + name + ":1.0");
  }
  return ids;
}

// Answers smi_done, or why there is no proxy.
uint32_t make_component_proxy(ObThis* s, VekSession& link, orb::Ref reference, std::u16string_view component,
                              std::u16string_view class_name, OB_OBJECT_BASE*& made) {
  const ClassPlace type = class_place(s, to_lower(class_name));
  if (!type.is_object()) return smi_no_class;
  if (type.is_system()) {
    const ClassPlace remote = class_place(s, class_handle(s->typedef_group_id, ids::type::corbaobject));
    // Built-in classes must descend from corbaobject, or corbaobject from them.
    const bool can_be_remote = ob_is_an_ancestor(s, type, remote) || ob_is_an_ancestor(s, remote, type);
    if (!can_be_remote) return smi_no_object;  // such as a data store, which can't be an object of the server
  }
  made = link.make_proxy(s, {std::move(reference), std::u16string(component)},
                         *ob_get_runtime_class(s, type.group, type.id()));
  return made ? smi_done : smi_no_object;
}

// The options of the ORB that a client may set; others are ignored.
constexpr std::u16string_view client_options[] = {u"-ORBInitRef",
                                                  u"-ORBDefaultInitRef",
                                                  u"-ORBclientCallTimeOutPeriod",
                                                  u"-ORBclientConnectTimeOutPeriod",
                                                  u"-ORBsupportPerThreadTimeOut",
                                                  u"-ORBmaxGIOPConnectionPerServer",
                                                  u"-ORBmaxGIOPVersion",
                                                  u"-ORBgiopMaxMsgSize",
                                                  u"-ORBoutConScanPeriod",
                                                  u"-ORBclientTransportRule",
                                                  u"-ORBtraceLevel",
                                                  u"-ORBtraceFile",
                                                  u"-ORBtraceInvocations",
                                                  u"-ORBtraceExceptions"};

// Why a server has given no component, from the status of the call.
uint32_t why_no_component(uint32_t status) { return orb::means_gone(status) ? smi_lost : smi_no_object; }

}  // namespace

std::u16string_view component_of_home(std::u16string_view class_name) {
  if (!ends_with(class_name, u"home")) return class_name;
  return class_name.substr(0, class_name.size() - 4);
}

std::u16string_view with_last_package(std::u16string_view component) {
  const size_t last = component.rfind(u'/');
  if (last == component.npos || last == 0) return component;
  const size_t before = component.rfind(u'/', last - 1);
  if (before == component.npos) return component;
  return component.substr(before + 1);
}

bool start_orb(const std::vector<std::u16string>& given) {
  std::vector<std::string> options;
  for (size_t i = 0; i + 1 < given.size(); i += 2) {  // a name and its value
    const auto known = std::ranges::find_if(client_options, [&](auto name) { return same_name(name, given[i]); });
    if (known == std::end(client_options)) continue;
    options.push_back(to_utf8(*known));
    options.push_back(to_utf8(given[i + 1]));
  }
  return orb::start(std::move(options));
}

orb::Ref manager_of_sessions(const std::string& address) {
  static const std::string key = "SessionManager";
  if (address == "iiop://0:0") return orb::served(key);  // this process
  static const std::string mark = "://";
  const size_t scheme_end = address.find(mark);
  if (scheme_end == std::string::npos) return orb::from_text(address);
  const std::string scheme = address.substr(0, scheme_end);
  if (scheme != "iiop" && scheme != "iiops") return orb::from_text(address);
  std::string host_and_port = address.substr(scheme_end + mark.size());
  if (host_and_port.ends_with('/')) host_and_port.pop_back();
  const std::string protocol = scheme == "iiop" ? "corbaloc::1.2@" : "corbaloc:ssliop:1.2@";  // GIOP 1.2
  return orb::from_text(protocol + host_and_port + "/" + key);
}

orb::Ref log_in_to_manager(const orb::Ref& manager, std::u16string_view user, std::u16string_view password,
                           uint32_t* why) {
  if (!orb::is_a(manager, manager_id, why)) return nullptr;
  return ask(manager, "createSession", {user, password}, why);
}

uint32_t create_component(ObThis* s, const std::shared_ptr<VekSession>& link, std::u16string_view component,
                          std::u16string_view class_name, OB_OBJECT_BASE*& made) {
  made = nullptr;
  uint32_t why = orb::fine;
  const orb::Ref factory = ask(link->server, "lookup", {component}, &why);
  if (!orb::is_a(factory, factory_id, &why)) return why_no_component(why);
  orb::Ref object = ask(factory, "create", {}, &why);
  if (!object) return why_no_component(why);
  return make_component_proxy(s, *link, std::move(object), component, class_name, made);
}

uint32_t look_up_component(ObThis* s, const std::shared_ptr<VekSession>& link, std::u16string_view component,
                           std::u16string_view class_name, std::u16string_view interface, OB_OBJECT_BASE*& made) {
  made = nullptr;
  uint32_t why = orb::fine;
  const orb::Ref home = ask(link->server, "lookup", {component}, &why);
  if (!home) return why_no_component(why);
  for (const std::string& id : home_interfaces(component, class_name, interface))
    if (orb::is_a(home, id, &why)) return make_component_proxy(s, *link, home, component, class_name, made);
  return orb::means_gone(why) ? smi_lost : smi_no_class;
}

}  // namespace kx

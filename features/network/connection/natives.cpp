// The functions of the script classes connectobject, connection and remoteobject.
#include <algorithm>
#include <unordered_map>

#include "features/network/connection/client.h"
#include "platform/library/modules.h"
#include "platform/text/errors.h"
#include "runtime/classes/classes.h"
#include "runtime/model/feature.h"
#include "runtime/model/rights.h"
#include "runtime/objmgr/objects/objects.h"
#include "runtime/objmgr/sessions/sessions.h"
#include "runtime/sysfuncs/arguments.h"
#include "runtime/typedef/ids/connection.h"
#include "runtime/typedef/ids/connectioninfo.h"
#include "runtime/typedef/ids/types.h"

namespace kx {
namespace {

constexpr uint16_t general_failure = smi_general_number;

// What stands behind the script objects of a session that can connect, each by its number. A script object has its
// number in a public field, which scripts can change, so nothing here relies on that.
struct Connections : FeatureState {
  std::unordered_map<uint32_t, std::shared_ptr<ObConnectObject>> all;
  uint32_t last = 0;  // the last number that was given

  // The session is ending and gives up its connections to others.
  void leaves_others(ObThis* s) override {
    close_all(s);
    close_all(s);  // what a server has called meanwhile may have connected once more
  }
  // This is called after leaves_others(). Scripts may have made further connections since, which end without an
  // answer of the server: the session hears no others any more.
  void run_ends(ObThis* s) override { close_all(s); }

 private:
  void close_all(ObThis* s) {
    const auto leaving = std::exchange(all, {});
    for (const auto& [number, object] : leaving) object->script = nullptr;  // scripts may end these objects meanwhile
    for (const auto& [number, object] : leaving)
      if (object->connection) object->connection->close(s);
  }
};

std::shared_ptr<ObConnectObject> connect_object(ObThis* s) { return connect_object_of(s, ot_get_curr_obinst_expr(s)); }

// If the script assigns null, the property stays as it is.
int32_t put_property(ObThis* s, std::u16string_view name) {
  Arguments arguments(s);
  const std::u16string_view value = arguments.text();
  const auto object = connect_object(s);
  if (object && !arguments.null) {
    // The options are a list of settings, such as "BufSize=4096, TimeOut=3000". Each of them becomes a property, too.
    if (name == u"__Options") object->properties->setList(name, value);
    else object->properties->set(name, value);
  }
  ot_no_return_val(s);
  return 1;
}

int32_t read_property(ObThis* s, std::u16string_view name) {
  const auto object = connect_object(s);
  return_string(s, object ? object->properties->getString(name) : u"");
  return 1;
}

int32_t answer_number(Arguments& arguments, int32_t number) { return arguments.answer(node_long(number)); }

// Keeps an error for the properties errcode and errtext, and answers its number. A DKX_ClientConnection has written the
// error into the trace itself; other connections haven't.
uint16_t keep_error(ObConnectObject& object, const ObConnection* connection, SmiError error) {
  const bool is_traced = dynamic_cast<const DKX_ClientConnection*>(connection) != nullptr;
  if (error.failed() && !error.number) error.number = general_failure;
  if (error.failed() && !is_traced)
    object.trace->traceMessage(SMI_TRACE::any, line_connection_error, /*connection=*/0, error.text, error.code);
  object.error = error;
  return error.number;
}

// Runs what needs a connection. Answers the number of the error, or 0.
template <class Work>
uint16_t with_connection(ObThis* s, Work&& work) {
  const std::shared_ptr<ObConnectObject> object = connect_object(s);
  if (!object) return general_failure;
  const std::shared_ptr<ObConnection> connection = object->connection;
  if (!connection) return keep_error(*object, nullptr, connection_error(smi_not_connected));
  return keep_error(*object, connection.get(), work(*connection));
}

// Runs what only connections of our own transports can do.
template <class Work>
uint16_t with_client(ObThis* s, Work&& work) {
  uint16_t number = general_failure;  // also when there is no connection
  with_connection(s, [&](ObConnection& connection) {
    auto* const client = dynamic_cast<DKX_ClientConnection*>(&connection);
    SmiError error{.code = smi_failed, .number = general_failure};
    if (client) error = work(*client);
    number = error.number;
    return error;
  });
  return number;
}

constexpr std::u16string_view components_library = u"libkxcomponents.so";

// Null when the library for Tamrix can't be loaded.
std::shared_ptr<ObConnection> tamrix_connection(ObThis* s, const std::shared_ptr<ObConnectObject>& object) {
  const auto entry = reinterpret_cast<TamrixEntry>(lasting_function(components_library, "kx_tamrix_connection"));
  if (!entry) return nullptr;
  return entry(s, object);
}

// The library for Tamrix may be missing, or another one that it needs.
SmiError missing_components() {
  SmiError error = connection_error(smi_no_driver, u"Tamrix");
  error.text = format_message(err_external_library, missing_library(components_library));
  return error;
}

// The property `driver` decides what kind of connection this is. After the first success the connection is kept, and
// the driver can't change any more. With "CORBA" there is nothing to connect, and that counts as success.
uint16_t connect(ObThis* s, const std::shared_ptr<ObConnectObject>& object) {
  const std::u16string driver = object->properties->getString(u"__DriverName");
  std::shared_ptr<ObConnection> connection = object->connection;
  if (!connection && same_name(driver, u"CORBA")) return keep_error(*object, nullptr, {});
  if (!connection) {
    const bool is_tamrix = same_name(driver, u"Tamrix") || same_name(driver, u"Tamrix_DKX");
    if (is_tamrix) connection = tamrix_connection(s, object);
    else connection = std::make_shared<DKX_ClientConnection>(object);
  }
  if (!connection) return keep_error(*object, nullptr, missing_components());
  const SmiError error = connection->connect(s);
  const bool can_be_kept = !error.failed() && object->script;  // the script's object may have gone
  // The event `error` may have connected to another server, and then have told us to ignore that this one has failed.
  const std::shared_ptr<ObConnection> other = object->connection;
  if (can_be_kept && (!other || connection->isConnected())) object->connection = connection;
  if (other && other != object->connection) other->close(s);
  return keep_error(*object, connection.get(), error);
}

// The name of the class that a variable is declared with.
std::u16string class_of(ObThis* s, const RefPackage* variable) {
  const ClassPlace place = class_place(s, class_handle(variable->group, variable->type));
  if (!place) return {};
  return std::u16string(place.name());
}

// Whether the session only finds out what a program needs. Then no application runs that could connect.
bool is_building(ObThis* s) { return ob_get_mode(s) == SessionMode::building; }

}  // namespace

std::shared_ptr<ObConnectObject> connect_object_of(ObThis* s, const OB_OBJECT_BASE* script) {
  const auto& all = state_of<Connections>(s).all;
  const auto found = std::ranges::find(all, script, [](const auto& known) { return known.second->script; });
  if (found == all.end()) return nullptr;
  return found->second;
}

// ---- Properties

// clang-format off
int32_t DKXApplicationNameSet(ObThis* s, uint32_t) { return put_property(s, u"__ApplicationName"); }
int32_t DKXApplicationNameGet(ObThis* s, uint32_t) { return read_property(s, u"__ApplicationName"); }
int32_t DKXDriverNameSet(ObThis* s, uint32_t) { return put_property(s, u"__DriverName"); }
int32_t DKXDriverNameGet(ObThis* s, uint32_t) { return read_property(s, u"__DriverName"); }
int32_t DKXLocationNameSet(ObThis* s, uint32_t) { return put_property(s, u"__Location"); }
int32_t DKXLocationNameGet(ObThis* s, uint32_t) { return read_property(s, u"__Location"); }
int32_t DKXOptionsSet(ObThis* s, uint32_t) { return put_property(s, u"__Options"); }
int32_t DKXOptionsGet(ObThis* s, uint32_t) { return read_property(s, u"__Options"); }
int32_t DKXUserIDSet(ObThis* s, uint32_t) { return put_property(s, u"__UserId"); }
int32_t DKXUserIDGet(ObThis* s, uint32_t) { return read_property(s, u"__UserId"); }
int32_t DKXConnectStringSet(ObThis* s, uint32_t) { return put_property(s, u"__ConnectString"); }
int32_t DKXConnectStringGet(ObThis* s, uint32_t) { return read_property(s, u"__ConnectString"); }
int32_t DKXPasswordSet(ObThis* s, uint32_t) { return put_property(s, u"__Password"); }
int32_t DKXPasswordGet(ObThis* s, uint32_t) { return read_property(s, u"__Password"); }
// clang-format on

// The options can name a file for the trace, which is then written anew.
int32_t DKXTraceSet(ObThis* s, uint32_t) {
  Arguments arguments(s);
  const std::u16string_view options = arguments.text();
  const auto object = connect_object(s);
  if (object && !arguments.null) object->trace->setOptions(options);
  ot_no_return_val(s);
  return 1;
}

int32_t DKXTraceGet(ObThis* s, uint32_t) {
  const auto object = connect_object(s);
  return_string(s, object ? object->trace->getOptions() : u"");
  return 1;
}

int32_t DKXDriverErrorStrGet(ObThis* s, uint32_t) {
  const auto object = connect_object(s);
  return_string(s, object ? object->error.text : u"");
  return 1;
}

int32_t DKXDriverErrorCodeGet(ObThis* s, uint32_t) {
  const auto object = connect_object(s);
  ot_set_return_val(s, node_long(object ? object->error.number : 0));
  return 1;
}

// ---- connection

int32_t DKXCreateConnectObject(ObThis* s, uint32_t) {
  if (!is_building(s)) {
    OB_OBJECT_BASE* const script = ot_get_curr_obinst_expr(s);
    Connections& state = state_of<Connections>(s);
    do ++state.last;  // to the next free number; 0 is none
    while (state.last == 0 || state.all.contains(state.last));
    const auto object = std::make_shared<ObConnectObject>();
    object->script = script;
    state.all[state.last] = object;
    ob_set_ulong_field(script, ids::connection::__connection, state.last);
  }
  ot_no_return_val(s);
  return 1;
}

// The script's object ends, and so does its connection. The object can have several connections, if a script has called
// createobject() again.
int32_t DKXDestroyConnectObject(ObThis* s, uint32_t) {
  const OB_OBJECT_BASE* const script = ot_get_curr_obinst_expr(s);
  while (const auto object = connect_object_of(s, script)) {
    std::erase_if(state_of<Connections>(s).all, [&](const auto& known) { return known.second == object; });
    if (const auto connection = object->connection) connection->close(s);
    object->script = nullptr;
    object->connection = nullptr;
  }
  ot_no_return_val(s);
  return 1;
}

int32_t DKXConnectToRemote(ObThis* s, uint32_t) {
  Arguments none(s);
  const std::shared_ptr<ObConnectObject> object = connect_object(s);
  // With the driver "Local" the objects live in the application itself.
  const bool leaves_application = object && !same_name(object->properties->getString(u"__DriverName"), u"Local");
  if (leaves_application && refused_when_secured(s, u"ConnectToServer")) return 0;
  if (!object) return answer_number(none, general_failure);
  return answer_number(none, connect(s, object));
}

int32_t DKXDisconnectRemote(ObThis* s, uint32_t) {
  Arguments none(s);
  return answer_number(none, with_connection(s, [s](ObConnection& c) { return c.disconnect(s); }));
}

int32_t DKXCreateInstance(ObThis* s, uint32_t count) {
  Arguments arguments(s, count);
  RefPackage* const variable = arguments.place();
  std::u16string type;
  if (variable) type = class_of(s, variable);
  std::optional<std::u16string> name;
  if (arguments.more()) name = arguments.text();
  if (arguments.null || !variable) return answer_number(arguments, general_failure);
  OB_OBJECT_BASE* made = nullptr;
  const uint16_t number = with_connection(s, [&](ObConnection& c) { return c.createInstance(s, name, type, made); });
  OBDATA keep;  // holds the new object until the script's variable does; if that can't take the object, it ends below
  refer_from_outside(s, &keep, made);
  if (made) ot_assign_ref_obinst(s, variable, made);
  ob_clear_instance_ref(s, &keep);
  return answer_number(arguments, number);
}

int32_t DKXCreateInstanceFromProxy(ObThis* s, uint32_t) {
  Arguments arguments(s);
  OB_OBJECT_BASE* const proxy = arguments.object();
  if (!proxy) {
    arguments.null = true;  // so the answer is null, too
    return answer_number(arguments, 0);
  }
  return answer_number(arguments,
                       with_connection(s, [&](ObConnection& c) { return c.createInstanceFromProxy(s, *proxy); }));
}

// (variable [, name [, home]]): finds a component. The home only counts for this call. It is set as a property, since
// connections read it there, and set back afterwards.
int32_t DKXLookup(ObThis* s, uint32_t count) {
  Arguments arguments(s, count);
  RefPackage* const variable = arguments.place();
  std::optional<std::u16string_view> name;
  if (arguments.more()) name = arguments.text();
  std::u16string home;
  if (arguments.more()) {
    arguments.null = false;  // with a home, the name can be null
    home = arguments.text();
  }

  const std::shared_ptr<ObConnectObject> object = connect_object(s);
  if (!object || !variable) return answer_number(arguments, general_failure);
  const std::u16string before = object->properties->getString(u"EJBHome");
  const bool has_home = count == 3;
  if (has_home) object->properties->set(u"EJBHome", home);
  OB_OBJECT_BASE* made = nullptr;
  uint16_t number = 0;
  if (!arguments.null)
    number = with_connection(s, [&](ObConnection& c) { return c.lookup(s, name, class_of(s, variable), made); });
  if (made) ot_assign_ref_obinst(s, variable, made);
  object->properties->set(u"EJBHome", before);
  return answer_number(arguments, number);
}

// ---- Information and administration

int32_t DKXRemoteServerStopUserConnection(ObThis* s, uint32_t) {
  Arguments arguments(s);
  const std::u16string client(arguments.text());
  return answer_number(arguments,
                       with_client(s, [&](DKX_ClientConnection& c) { return c.remoteStopConnection(s, client); }));
}

int32_t DKXRemoteServerStopListen(ObThis* s, uint32_t) {
  Arguments none(s);
  return answer_number(none, with_client(s, [s](DKX_ClientConnection& c) { return c.remoteStopListening(s); }));
}

// Fills the script's variable with the server's clients, and answers how many there are.
int32_t DKXGetConnectionInfo(ObThis* s, uint32_t) {
  Arguments arguments(s);
  RefPackage* const variable = arguments.place();
  std::vector<DKX_ConnectionInfo> found;
  bool known = false;
  with_client(s, [&](DKX_ClientConnection& c) {
    SmiError error = c.getConnectionInfo(s, found);
    known = error.code == smi_done;
    return error;
  });
  if (!known || !variable) return answer_number(arguments, 0);

  const OB_CLASS_HNDL type = class_handle(s->typedef_group_id, ids::type::connectioninfo);
  ScriptArray* const list = ot_array_create_unbounded(s, type, ot_type_node_flags(s, type), uint32_t(found.size()));
  for (uint32_t i = 0; list && i < found.size(); ++i) {
    using namespace ids::connectioninfo;
    const DKX_ConnectionInfo& info = found[i];
    OB_OBJECT_BASE* const item = list->at(i)->object;
    const std::pair<uint32_t, const std::u16string*> texts[] = {{location, &info.location},
                                                                {userid, &info.user},
                                                                {clientid, &info.client_id},
                                                                {connectuserid, &info.connect_user},
                                                                {connectstring, &info.connect_string}};
    for (const auto& [field, text] : texts) ob_set_field(item, field, node_string(s, *text));
    ob_set_field(item, connecttime, node_date(s, info.connected, type_datetime));
    ob_set_field(item, lastcalltime, node_date(s, info.last_call, type_datetime));
    ob_set_field(item, callcount, node_long(info.calls));
    ob_set_field(item, busy, node_boolean(info.busy));
  }
  ot_assign_ref_array(s, variable, list);
  return answer_number(arguments, int32_t(found.size()));
}

// ---- remoteobject: old proxies, which had functions of their own. They aren't supported any more.

int32_t KXOBJI_oldProxyError(ObThis* s, uint32_t) {
  rt_error(s, err_old_proxy);
  return 0;
}
int32_t KXOBJI_oldProxyIgnore(ObThis* s, uint32_t) {
  ot_no_return_val(s);
  return 1;
}

}  // namespace kx

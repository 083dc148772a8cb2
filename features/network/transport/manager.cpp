// The transports of the process, such as TCP, and its services.
#include <algorithm>

#include "features/network/transport/connection.h"
#include "features/network/transport/sockets.h"
#include "platform/library/modules.h"

namespace kx {

// Maps the names of transports to the functions that make their drivers, and the numbers of
// services to the factories that equip a new connection. Both tables belong to one manager, which
// the first call here creates, and a recursive mutex guards them. A request for a driver takes the
// name from the properties, lets entry() find the function, and has make_driver() call it. A
// factory must be set before createConnection() runs, since connections that exist already don't
// get its service from here.
SMI_SERVICE_MANAGER& smi_get_service_manager() {
  static SMI_SERVICE_MANAGER manager;
  return manager;
}

// The transport "Local" isn't registered, since it needs no driver: such a connection receives at once what it sends.
SMI_SERVICE_MANAGER::SMI_SERVICE_MANAGER() {
  registerTransport(u"Winsock", get_tcp_connection, get_tcp_listener);
  registerTransport(u"NamedPipes", get_pipe_connection, get_pipe_listener);
  registerTransport(u"Loopback", get_inproc_connection, get_inproc_listener);
  registerTransport(u"Inproc", get_inproc_connection, get_inproc_listener);
}

// The caller must hold the mutex, because the answer points into transports_ itself.
SMI_SERVICE_MANAGER::Transport* SMI_SERVICE_MANAGER::find(std::u16string_view name) {
  const auto found = std::ranges::find_if(transports_, [&](const Transport& t) { return same_name(t.name, name); });
  if (found == transports_.end()) return nullptr;
  return &*found;
}

// A known name gets a wholly new entry: the functions are replaced, and the library is cleared.
bool SMI_SERVICE_MANAGER::registerTransport(std::u16string_view name, SMI_CONNECTION_ENTRY connection,
                                            SMI_LISTENER_ENTRY listener) {
  const std::lock_guard lock(mutex_);
  Transport* known = find(name);
  const bool is_new = !known;
  if (is_new) known = &transports_.emplace_back();
  *known = {.name = std::u16string(name), .library = u"", .connection = connection, .listener = listener};
  return is_new;
}

bool SMI_SERVICE_MANAGER::registerDriverDll(std::u16string_view name, std::u16string_view library) {
  const std::lock_guard lock(mutex_);  // the mutex is recursive: registerTransport locks it again
  const bool is_new = registerTransport(name, /*connection=*/nullptr, /*listener=*/nullptr);
  // This must come after registerTransport(), which empties the library. The functions are null
  // now, so entry() will look them up in the new library.
  find(name)->library = library;
  return is_new;
}

// "NAME@LIBRARY" makes the name known. The library is loaded when its function is first needed.
template <class Entry>
Entry SMI_SERVICE_MANAGER::entry(std::u16string name, Entry Transport::*member, const char* prefix) {
  const std::lock_guard lock(mutex_);
  Transport* known = find(name);
  const size_t at = name.find(u'@');
  // "Foo@bar" has its @ at 3, so "Foo" is registered with the library "bar". This happens even if
  // "Foo" is known already, and then replaces its functions.
  if (!known && at != name.npos) {
    registerDriverDll(name.substr(0, at), name.substr(at + 1));
    name.resize(at);
    known = find(name);
  }
  if (!known) return nullptr;
  // For "Foo", the library is asked for "GetConnection_Foo" or "GetListener_Foo". A function that
  // is found is kept for later calls, while a null is looked up again next time.
  if (!(known->*member) && !known->library.empty())
    known->*member = reinterpret_cast<Entry>(lasting_function(known->library, prefix + to_utf8(name)));
  return known->*member;
}

template <class Driver, class Entry>
static SmiError make_driver(Entry entry, const SmiProperties& properties, SmiPlace unknown,
                            std::shared_ptr<Driver>& made) {
  if (!entry) return connection_error(unknown, properties.getString(u"__DriverName"));
  // The driver gets a copy, since other threads may change the properties while it reads a text.
  const SmiProperties copy(properties);
  // The mutex isn't held here, since entry() has released it, so a slow driver doesn't block the
  // manager.
  made.reset(entry(copy));
  if (!made) return connection_error(smi_failed);
  return {};
}

SmiError SMI_SERVICE_MANAGER::getConnectionDriver(const SmiProperties& properties,
                                                  std::shared_ptr<SMI_DRIVER_CONNECTION>& made) {
  const std::u16string name = properties.getString(u"__DriverName");
  return make_driver(entry(name, &Transport::connection, "GetConnection_"), properties, smi_no_driver, made);
}

SmiError SMI_SERVICE_MANAGER::getListenerDriver(const SmiProperties& properties,
                                                std::shared_ptr<SMI_DRIVER_LISTENER>& made) {
  const std::u16string name = properties.getString(u"__DriverName");
  return make_driver(entry(name, &Transport::listener, "GetListener_"), properties, smi_no_listener, made);
}

void SMI_SERVICE_MANAGER::setServiceFactory(uint8_t id, SMI_SERVICE_FACTORY factory) {
  const std::lock_guard lock(mutex_);
  // The number is the index: id 3 in an empty table makes four places, of which 0 to 2 stay empty.
  // 255 gives 256, as the sum is wider than a byte.
  factories_.resize(std::max<size_t>(factories_.size(), id + 1u));
  // The first factory for a number stays, and later ones are ignored.
  if (!factories_[id]) factories_[id] = std::move(factory);
}

std::shared_ptr<SMI_CONNECTION> SMI_SERVICE_MANAGER::createConnection(std::shared_ptr<SmiProperties> properties,
                                                                      std::shared_ptr<SMI_TRACE> trace,
                                                                      std::shared_ptr<SMI_LISTENER> listener) {
  const auto made = std::make_shared<SMI_CONNECTION>(std::move(properties), std::move(trace), std::move(listener));
  const std::lock_guard lock(mutex_);
  // The factories run under the lock, in the order of their numbers. As the mutex is recursive, a
  // factory may call the manager on this thread.
  for (size_t id = 0; id < factories_.size(); ++id)
    if (factories_[id]) made->setService(uint8_t(id), factories_[id](*made));
  return made;
}

}  // namespace kx

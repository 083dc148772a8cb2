#include "features/components/host/server.h"

#include <algorithm>

#include "platform/thread/thread.h"

namespace kx::components {
namespace {

using SteadyClock = std::chrono::steady_clock;

class LastUse {
 public:
  void now() { at_ = SteadyClock::now().time_since_epoch().count(); }
  SteadyClock::duration ago() const {
    return SteadyClock::now().time_since_epoch() - SteadyClock::duration(at_.load());
  }

 private:
  std::atomic<SteadyClock::rep> at_{SteadyClock::now().time_since_epoch().count()};
};

// The interface under which clients look for a component's factory: "IDL:demo/n_orderHome:1.0".
std::string home_of(const std::string& component) {
  const size_t slash = component.rfind('/'), before = slash ? component.rfind('/', slash - 1) : slash;
  const size_t first = slash == component.npos || before == component.npos ? 0 : before + 1;
  return "IDL:" + component.substr(first) + "Home:1.0";
}

constexpr char factory_id[] = "IDL:SessionManager/Factory:1.0";

}  // namespace

// What a client has got a reference to. The object behind it comes with the first call, and may be another one after a
// call that has finished its work.
struct Server::Seat {
  explicit Seat(std::shared_ptr<Component> c) : component(std::move(c)) {}

  void serve(orb::Stream& stream, std::string_view operation, const Client& client) {
    last_use.now();
    const std::unique_lock lock(mutex, std::chrono::seconds(30));
    if (!lock) return stream.fail(orb::transient);
    if (!depth && instance && instance->isDone()) vacate();
    if (!instance && !ended) replace(component->take(client));
    if (!instance) return stream.fail(orb::object_not_exist);
    ++depth;
    const bool served = instance->invoke(stream, operation, client) || try_another(stream, operation, client);
    if (!--depth && served && (ended || instance->isDone())) vacate();
    last_use.now();
  }

  // An object that refuses its client ends. If it has worked for others before, its own state may be why, and a new one
  // gets the call.
  bool try_another(orb::Stream& stream, std::string_view operation, const Client& client) {
    const std::shared_ptr<Instance> old = replace(nullptr);
    if (old->has_served()) replace(component->make(client));
    if (instance && instance->invoke(stream, operation, client)) return true;
    (instance ? instance : old)->answer_refusal(stream, operation);
    replace(nullptr);
    return false;
  }

  // The object goes back to the free ones if it may.
  void vacate() {
    const std::shared_ptr<Instance> leaving = replace(nullptr);
    if (!leaving) return;
    leaving->deactivate();
    if (leaving->canReuse()) component->keep(leaving);
  }

  std::shared_ptr<Instance> replace(std::shared_ptr<Instance> next) {
    const std::lock_guard lock(replacing);
    return std::exchange(instance, std::move(next));
  }
  void halt() {
    const std::lock_guard lock(replacing);
    if (instance) instance->halt();
  }

  const std::shared_ptr<Component> component;
  orb::Ref reference;
  LastUse last_use;
  std::mutex replacing;
  std::atomic<bool> ended = false;   // whoever holds the next one then lets the object go
  std::recursive_timed_mutex mutex;  // guards the others during a whole call; one may come back by way of others
  std::shared_ptr<Instance> instance;
  uint32_t depth = 0;
};

struct Server::Login {
  Client client;
  LastUse last_use;
  std::mutex mutex;  // guards all that follows
  bool ended = false;
  std::map<std::string, std::pair<std::shared_ptr<Component>, orb::Ref>> factories;
  std::vector<std::shared_ptr<Seat>> seats;
  orb::Ref repository;
};

// ---- Logging in

Server::Server(std::filesystem::path folder, const Limits& limits) : repository_(std::move(folder)), limits_(limits) {}

bool Server::open() {
  manager_ = orb::serve(
      {"IDL:SessionManager/Manager:1.0"},
      [this](orb::Stream& stream, std::string_view operation, const orb::Caller& caller) {
        manage(stream, operation, caller);
      },
      "SessionManager");
  if (!manager_) return false;
  if (!repository_.has_users()) log_line(u"Nobody can log in: there are no users yet.");
  sweeper_ = start_thread("unused", [this](std::stop_token stop) {
    Event wake;
    const std::stop_callback on_stop(stop, [&] { wake.set(); });
    const auto step = std::clamp<std::chrono::milliseconds>(limits_.idle / 10, std::chrono::milliseconds(100),
                                                            std::chrono::seconds(30));
    while (!wake.wait(step)) end_unused(limits_.idle);
  });
  return true;
}

void Server::manage(orb::Stream& stream, std::string_view operation, const orb::Caller& caller) {
  if (operation != "createSession") return stream.fail(orb::bad_operation);
  const std::string name = stream.get<std::string>(), password = stream.get<std::string>();
  if (stream.status) return;
  const std::optional<User> user = repository_.login(name, password);
  if (!user) {
    log_line(u"%s was refused, from %s", to_utf16(name.substr(0, 100)), to_utf16(caller.address));
    return stream.fail(orb::no_permission);
  }
  const auto login = std::make_shared<Login>();
  login->client.user = *user;
  login->client.session = orb::serve(
      {"IDL:SessionManager/Session:1.0"},
      [this, login](orb::Stream& s, std::string_view wanted, const orb::Caller&) { serve_session(login, s, wanted); });
  {
    const std::lock_guard lock(mutex_);
    if (!closing_ && login->client.session && logins_.size() < limits_.logins) {
      logins_.push_back(login);
      return stream.put(login->client.session);
    }
  }
  orb::withdraw(login->client.session);
  stream.fail(orb::no_resources);
}

// ---- What a login can reach

void Server::serve_session(const std::shared_ptr<Login>& login, orb::Stream& stream, std::string_view operation) {
  login->last_use.now();
  if (operation == "disconnect") {
    end(login);
    const std::lock_guard lock(mutex_);
    std::erase(logins_, login);
    return;
  }
  const std::string name = stream.get<std::string>();
  if (operation != "lookup" && operation != "create") return stream.fail(orb::bad_operation);
  if (stream.status) return;
  if (operation == "lookup") return stream.put(factory(login, name));
  if (name != "Tamrix/Repository") return stream.put(orb::Ref());
  const std::lock_guard lock(login->mutex);
  if (!login->repository && !login->ended)
    login->repository = orb::serve({"IDL:Tamrix/Repository:1.0"},
                                   [this, login](orb::Stream& s, std::string_view wanted, const orb::Caller&) {
                                     serve_repository(*login, s, wanted);
                                   });
  stream.put(login->repository);
}

void Server::serve_repository(Login& login, orb::Stream& stream, std::string_view operation) const {
  login.last_use.now();
  if (operation != "lookup") return stream.fail(orb::bad_operation);
  const std::string category = stream.get<std::string>(), name = stream.get<std::string>();
  if (stream.status) return;
  const std::optional<ComponentSettings> found =
      category == "component" ? repository_.properties(to_utf16(name)) : std::nullopt;
  // The others are between the component and its host: paths, databases, perhaps passwords.
  constexpr std::u16string_view for_clients[] = {u"com.heltrix.tamrix.component.name",
                                                 u"com.heltrix.tamrix.component.type"};
  stream.put(uint32_t(found ? std::size(for_clients) : 0));
  for (const std::u16string_view property : for_clients)
    if (found) stream.put(to_utf8(property)), stream.put(to_utf8(*found->property(property)));
}

// A change of the settings, such as a new version, counts from the next lookup on.
std::shared_ptr<Component> Server::component(const std::string& name) {
  std::u16string why;
  std::optional<ComponentSettings> settings = repository_.load(to_utf16(name), why);
  if (!settings) {
    log_line(u"KX Unable to get component information from repository for %s: %s", to_utf16(name.substr(0, 200)), why);
    return nullptr;
  }
  std::shared_ptr<Component> old, current;
  {
    const std::lock_guard lock(mutex_);
    std::shared_ptr<Component>& known = components_[name];
    if (known && known->settings == *settings) return known;
    current = std::make_shared<Component>(std::move(*settings));
    old = std::exchange(known, current);
  }
  if (old) old->retire();  // destructors of its objects may come back here
  return current;
}

// Every login has a factory of its own, so that objects know for whom they work.
orb::Ref Server::factory(const std::shared_ptr<Login>& login, const std::string& name) {
  const std::shared_ptr<Component> wanted = component(name);
  if (!wanted) return nullptr;
  const std::lock_guard lock(login->mutex);
  if (login->ended) return nullptr;
  auto& [served, reference] = login->factories[name];
  if (served == wanted && reference) return reference;
  if (reference) orb::withdraw(reference);
  served = wanted;
  return reference = orb::serve({home_of(name), factory_id},
                                [this, login, wanted](orb::Stream& s, std::string_view operation, const orb::Caller&) {
                                  login->last_use.now();
                                  if (operation != "create" && !operation.starts_with("create__"))
                                    return s.fail(orb::bad_operation);
                                  const orb::Ref made = create(login, wanted);
                                  made ? s.put(made) : s.fail(orb::no_resources);
                                });
}

orb::Ref Server::create(const std::shared_ptr<Login>& login, const std::shared_ptr<Component>& component) {
  const auto seat = std::make_shared<Seat>(component);
  const std::lock_guard lock(login->mutex);
  if (login->ended || login->seats.size() >= limits_.objects) return nullptr;
  seat->reference = orb::serve({"IDL:" + to_utf8(component->settings.full_name) + ":1.0"},
                               [login, seat](orb::Stream& s, std::string_view operation, const orb::Caller&) {
                                 login->last_use.now();
                                 seat->serve(s, operation, login->client);
                               });
  if (seat->reference) login->seats.push_back(seat);
  return seat->reference;
}

// ---- The end

// The servant of each object keeps it until its last call has ended.
bool Server::end(const std::shared_ptr<Login>& login, std::optional<SteadyClock::time_point> patience) {
  std::vector<std::shared_ptr<Seat>> seats;
  {
    const std::lock_guard lock(login->mutex);
    login->ended = true;
    seats.swap(login->seats);
    for (const auto& [name, factory] : login->factories) orb::withdraw(factory.second);
    login->factories.clear();
    if (login->repository) orb::withdraw(login->repository);
    orb::withdraw(login->client.session);
  }
  for (const auto& seat : seats) {
    orb::withdraw(seat->reference);
    seat->ended = true;
    std::unique_lock lock(seat->mutex, patience.value_or(SteadyClock::now()));
    if (!lock) seat->halt();
    if (!lock && patience && !lock.try_lock_until(*patience + std::chrono::seconds(5))) return false;
    if (lock) seat->vacate();
  }
  return true;
}

void Server::end_unused(SteadyClock::duration unused_for) {
  std::vector<std::shared_ptr<Login>> logins;
  std::vector<std::shared_ptr<Component>> components;
  {
    const std::lock_guard lock(mutex_);
    logins = logins_;
    for (const auto& [name, component] : components_) components.push_back(component);
  }
  for (const auto& component : components) component->end_free_ones(unused_for);
  for (const std::shared_ptr<Login>& login : logins) {
    std::vector<std::shared_ptr<Seat>> seats;
    {
      const std::lock_guard lock(login->mutex);
      seats = login->seats;
    }
    for (const std::shared_ptr<Seat>& seat : seats) {
      const std::unique_lock lock(seat->mutex, std::try_to_lock);
      if (!lock || seat->depth) continue;  // it is in use
      const bool unused = seat->last_use.ago() > unused_for;
      if (unused || (seat->instance && seat->instance->isDone())) seat->vacate();
      if (!unused) continue;
      seat->ended = true;
      orb::withdraw(seat->reference);
      const std::lock_guard list(login->mutex);
      std::erase(login->seats, seat);
    }
    if (login->last_use.ago() <= unused_for) continue;
    {
      const std::lock_guard lock(login->mutex);
      if (!login->seats.empty()) continue;
    }
    end(login);
    const std::lock_guard lock(mutex_);
    std::erase(logins_, login);
  }
}

bool Server::close() {
  sweeper_ = {};
  std::vector<std::shared_ptr<Login>> logins;
  {
    const std::lock_guard lock(mutex_);
    closing_ = true;
    logins.swap(logins_);
  }
  if (manager_) orb::withdraw(manager_);
  const SteadyClock::time_point patience = SteadyClock::now() + std::chrono::seconds(5);
  if (!std::ranges::all_of(logins, [&](const auto& login) { return end(login, patience); })) return false;
  for (const auto& [name, component] : components_) component->retire();
  return true;
}

}  // namespace kx::components

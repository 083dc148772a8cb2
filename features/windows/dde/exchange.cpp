// Knows which windows serve which names, and sends messages over the session bus. docs/dde.md describes the calls for
// other programs.
#include <future>
#include <mutex>
#include <set>

#include "features/windows/dde/dde.h"
#include "platform/bus/bus.h"

namespace kx::dde {
namespace {

// Where other processes find this one on the bus.
constexpr char path[] = "/kx/dde";
constexpr char interface[] = "kx.DDE1";

// What all threads of the process share, since their windows may serve each other.
struct Exchange {
  std::mutex mutex;
  // The names with the handles of the windows that serve them, the newest last.
  std::vector<std::pair<Names, uint32_t>> servers;
  // Our windows with their partners in other processes. Another process can reach only the windows that have such a
  // line to it.
  std::set<std::pair<uint32_t, Address>> lines;
};
Exchange& exchange() {
  static Exchange& one = *new Exchange;  // the bus's thread outlives static objects
  return one;
}

// The bus's name for a server: both names in lower case as hexadecimal digits, since the bus allows few characters.
// Names on the bus have at most 255 characters. A longer name is replaced by its hash.
std::string bus_name(const Names& names) {
  std::string name = "kx.dde";
  for (const std::u16string& part : {names.application, names.topic}) {
    name += ".x";
    for (const uint8_t byte : to_utf8(to_lower(part)))
      name += {"0123456789abcdef"[byte >> 4], "0123456789abcdef"[byte & 15]};
  }
  uint64_t hash = 0xCBF29CE484222325;  // FNV-1a
  for (const char c : name) hash = (hash ^ uint8_t(c)) * 0x100000001B3;
  return name.size() <= 255 ? name : "kx.dde.h" + std::to_string(hash);
}

void deliver(uint32_t window, Kind kind, const Address& from, Packet packet) {
  packet.peer = from.peer;
  Endpoint::post(
      {.window = window, .message = kind, .wparam = from.window, .attachment = std::make_shared<Packet>(packet)});
}

// Begins a conversation with a window of this process that serves these names, and answers the window's handle. Of
// several such windows, the newest gets the conversation. 0: there is none.
uint32_t initiate_here(const Names& names, const Address& client) {
  const std::lock_guard lock(exchange().mutex);
  const auto& servers = exchange().servers;
  const auto found = std::ranges::find(servers.rbegin(), servers.rend(), names, &std::pair<Names, uint32_t>::first);
  if (found == servers.rend()) return 0;
  if (!client.peer.empty()) exchange().lines.emplace(found->second, client);
  Packet packet;
  packet.item = names.application;
  packet.value = names.topic;
  deliver(found->second, WM_DDE_INITIATE, client, packet);
  return found->second;
}

// ---- On the bus's thread

// Another process calls "Initiate" to begin a conversation, and "Post" to send a message within a conversation. Each
// letter such as "ssu" stands for an argument: s for a text, u for a number. Answers 0 if the call isn't for us, or has
// other arguments.
int take_call(sd_bus_message* call, void*, sd_bus_error*) {
  const char* const sender = sd_bus_message_get_sender(call);
  if (!sender) return 0;
  uint32_t from;
  if (sd_bus_message_is_method_call(call, interface, "Initiate") > 0) {
    const char* application;
    const char* topic;
    if (sd_bus_message_read(call, "ssu", &application, &topic, &from) <= 0) return 0;
    const uint32_t server = initiate_here({to_utf16(application), to_utf16(topic)}, {sender, from});
    return sd_bus_reply_method_return(call, "u", server);
  }

  if (sd_bus_message_is_method_call(call, interface, "Post") <= 0) return 0;
  uint32_t to;
  uint32_t kind;
  const char* item;
  const char* value;
  Packet packet;
  const int status = sd_bus_message_read(call, "uuuuuuss", &to, &from, &kind, &packet.serial, &packet.format,
                                         &packet.flags, &item, &value);
  if (status <= 0) return 0;
  const std::lock_guard lock(exchange().mutex);
  const bool is_kind = kind > WM_DDE_INITIATE && kind <= WM_DDE_EXECUTE;  // WM_DDE_INITIATE has a call of its own
  if (!is_kind || !exchange().lines.contains({to, {sender, from}})) {
    sd_bus_reply_method_errorf(call, SD_BUS_ERROR_ACCESS_DENIED, "there is no such conversation");
    return 1;
  }
  packet.item = to_utf16(item);
  packet.value = to_utf16(value);
  deliver(to, Kind(kind), {sender, from}, packet);
  sd_bus_reply_method_return(call, "");
  return 1;
}

// The conversations with a process that has left the bus are over. If the name is empty, the bus itself has gone.
void peer_gone(const std::string& peer) {
  const std::lock_guard lock(exchange().mutex);
  std::erase_if(exchange().lines, [&](const auto& line) {
    if (!peer.empty() && line.second.peer != peer) return false;
    Packet end;
    end.flags = Packet::lost;
    deliver(line.first, WM_DDE_TERMINATE, line.second, end);
    return true;
  });
}

bool listen_on_bus() {
  if (!bus::run([](sd_bus* bus) { sd_bus_add_object(bus, nullptr, path, take_call, nullptr); })) return false;
  bus::watch_peers(peer_gone);
  return true;
}

bool on_bus() {
  static const bool joined = listen_on_bus();
  return joined && bus::available();
}

// A question for a server in another process. The answer comes to the bus's thread. That thread can't wait for the
// answer, since the other process may ask us something before it answers.
struct Initiation {
  uint32_t client;
  std::promise<std::optional<Address>> server;
};

// Gives the server's address to find_server(), which waits for it; no address when nobody has answered.
int take_answer(sd_bus_message* answer, void* asked, sd_bus_error*) {
  const std::unique_ptr<Initiation> initiation(static_cast<Initiation*>(asked));
  const char* const sender = sd_bus_message_get_sender(answer);
  uint32_t window = 0;
  const bool answered = sender && !sd_bus_message_is_method_error(answer, nullptr);
  const bool readable = answered && sd_bus_message_read(answer, "u", &window) > 0;
  if (!readable || !window) {
    initiation->server.set_value({});
    return 0;
  }
  const std::lock_guard lock(exchange().mutex);
  exchange().lines.insert({initiation->client, {sender, window}});
  initiation->server.set_value(Address{sender, window});
  return 0;
}

}  // namespace

void offer(const Names& names, uint32_t window) {
  {
    const std::lock_guard lock(exchange().mutex);
    exchange().servers.emplace_back(names, window);
  }
  // If another process serves the same names already, this process gets the bus's name when the other gives it back.
  if (on_bus()) bus::run([&](sd_bus* bus) { sd_bus_request_name(bus, bus_name(names).c_str(), SD_BUS_NAME_QUEUE); });
}

// A name on the bus belongs to all windows of this process that serve it, so the name is given back only when the last
// of these windows withdraws.
void withdraw(uint32_t window) {
  const std::lock_guard lock(exchange().mutex);
  auto& servers = exchange().servers;
  const auto own = std::ranges::find(servers, window, &std::pair<Names, uint32_t>::second);
  if (own == servers.end()) return;
  const Names names = own->first;
  servers.erase(own);
  if (std::ranges::count(servers, names, &std::pair<Names, uint32_t>::first) == 0)
    bus::post([name = bus_name(names)](sd_bus* bus) { sd_bus_release_name(bus, name.c_str()); });
}

std::optional<Address> find_server(const Names& names, uint32_t client, uint32_t timeout) {
  if (const uint32_t window = initiate_here(names, {{}, client})) return Address{{}, window};
  if (!on_bus()) return {};
  std::future<std::optional<Address>> server;
  bus::run([&](sd_bus* bus) {
    auto initiation = std::make_unique<Initiation>(Initiation{client, {}});
    const std::string application = bus::text_for_bus(names.application);
    const std::string topic = bus::text_for_bus(names.topic);
    const uint64_t microseconds = std::max(timeout, 1u) * uint64_t(1000);  // 0 would mean the bus's usual time
    sd_bus_message* call = nullptr;
    int status = sd_bus_message_new_method_call(bus, &call, bus_name(names).c_str(), path, interface, "Initiate");
    if (status >= 0) status = sd_bus_message_append(call, "ssu", application.c_str(), topic.c_str(), client);
    if (status >= 0) status = sd_bus_call_async(bus, nullptr, call, take_answer, initiation.get(), microseconds);
    if (status >= 0) server = initiation.release()->server.get_future();  // take_answer frees it
    sd_bus_message_unref(call);
  });
  return server.valid() ? server.get() : std::nullopt;
}

void send_over_bus(const Address& to, const Message& m) {
  const Packet* const packet = m.attached<Packet>();
  if (!packet) return;
  // `m.wparam` is the window that sends, as in deliver(). bus::run() returns only when the message has been sent, since
  // the application may be about to end.
  bus::run([&](sd_bus* bus) {
    sd_bus_call_method_async(bus, nullptr, to.peer.c_str(), path, interface, "Post", nullptr, nullptr, "uuuuuuss",
                             to.window, m.wparam, m.message, packet->serial, packet->format, packet->flags,
                             bus::text_for_bus(packet->item).c_str(), bus::text_for_bus(packet->value).c_str());
    sd_bus_flush(bus);
  });
}

void forget_on_bus(uint32_t window) {
  const std::lock_guard lock(exchange().mutex);
  std::erase_if(exchange().lines, [&](const auto& line) { return line.first == window; });
}

}  // namespace kx::dde

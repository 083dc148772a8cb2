// Conversations between windows. They are made of posted messages, each with a Packet; a partner in another process is
// a stand-in here that passes them over the session bus, so there is one path for both.
#pragma once
#include <list>
#include <map>

#include "features/windows/window.h"
#include "platform/message/endpoint.h"
#include "runtime/h/feature.h"

namespace kx::dde {

// clang-format off
enum Kind : uint32_t {
  WM_DDE_INITIATE = 0x3E0, WM_DDE_TERMINATE, WM_DDE_ADVISE, WM_DDE_UNADVISE, WM_DDE_ACK, WM_DDE_DATA, WM_DDE_REQUEST,
  WM_DDE_POKE, WM_DDE_EXECUTE
};
// clang-format on
enum Format : uint32_t { CF_TEXT = 1, CF_UNICODETEXT = 13 };

struct Packet : Attachment {
  enum Flag : uint32_t {
    response = 0x1000,  // data that answers a request
    positive = 0x8000,  // of an acknowledgement; data with it asks for one
    lost = 0x10000,     // an end that the partner didn't announce
    as_client = 0x20000,
    as_server = 0x40000  // of an end: what the sender was. Neither: all between the two ends
  };
  std::u16string item, value;  // of an initiate: application and topic
  uint32_t format = 0;
  uint32_t flags = 0;
  uint32_t serial = 0;  // an answer has that of its question
  std::string peer;     // the bus's name of the sender, while wparam is still its own number for its window
};

struct Names {
  std::u16string application;
  std::u16string topic;
  bool operator==(const Names& other) const {
    return same_name(application, other.application) && same_name(topic, other.topic);
  }
};

// ---- Between processes and threads (exchange.cpp)

void offer(const Names&, uint32_t window);
void withdraw(uint32_t window);

struct Address {
  std::string peer;  // empty: this process
  uint32_t window = 0;
  auto operator<=>(const Address&) const = default;
};
// Tells the window that serves these names of its new client.
std::optional<Address> find_server(const Names&, uint32_t client, uint32_t timeout);
void send_over_bus(const Address& to, const Message&);
void forget_on_bus(uint32_t window);

// ---- One application's

struct Conversation {
  uint32_t window;
  uint32_t partner;
  Names names;
  bool as_server;
  std::vector<std::u16string> links;  // the items of its hot links
  bool channel = false;               // a script has opened it, and closes it

  bool has_link(std::u16string_view item) const;
};

class Conversations final : public FeatureState, public WindowTalk {
 public:
  explicit Conversations(ObThis* s) : s_(s) {}
  static Conversations& of(ObThis*);

  struct Service {
    Names names;
    std::vector<std::u16string> items;  // none: all
  };
  // The message whose event runs.
  struct Current {
    Kind kind;
    uint32_t window;
    uint32_t partner;
    const Packet& packet;
    bool accepted = true;
  };
  enum Answer { none, refused, accepted, ended };

  std::map<uint32_t, Service> services;  // by window
  std::list<Conversation> all;
  Current* current = nullptr;

  uint32_t own_window();  // speaks for scripts that run without one
  Conversation* find(uint32_t window, uint32_t partner, bool as_server = false);
  uint32_t initiate(uint32_t window, const Names&, bool& existed);  // the server, or 0
  bool post(uint32_t window, uint32_t partner, Kind, Packet = {});
  // Posts and waits, while events go on. Data that answers comes back in the packet.
  std::optional<Answer> ask(uint32_t window, uint32_t partner, Kind, Packet&);
  bool terminate(uint32_t window, uint32_t partner, bool as_server = false);
  void count_listeners();

  std::optional<int32_t> take(uint32_t window, const Message&) override;
  void window_ends(uint32_t window) override;
  void application_ends(ObThis*) override;

 private:
  struct Wait {
    uint32_t window;
    uint32_t partner;
    uint32_t serial;
    Kind asked;
    Packet& packet;
    bool as_server;
    std::optional<Answer> answer;
  };
  uint32_t stand_in(const Address&);
  bool answers_wait(uint32_t window, uint32_t partner, Kind, const Packet&);
  bool is_served(uint32_t window, uint32_t partner, Kind, const Packet&);
  void serve(uint32_t window, uint32_t partner, Kind, const Packet&);

  ObThis* const s_;
  std::unique_ptr<Endpoint> own_;
  std::map<Address, std::unique_ptr<Endpoint>> stand_ins_;
  std::vector<Wait*> waits_;
  uint32_t last_serial_ = 0;
  bool listening_ = false;
};

}  // namespace kx::dde

// Conversations between windows, also of different programs (DDE). A server offers two names, an application and a
// topic. A client that knows these begins the conversation. Then it asks for items, sets them, sends commands, or has
// itself told of each change of an item, which is a hot link.
//
// Conversations are made of posted messages, each with a Packet. For a partner in another process, a stand-in here gets
// the messages and passes them over the session bus, so there is one path for both.
#pragma once
#include <list>
#include <map>

#include "features/windows/window.h"
#include "platform/message/endpoint.h"
#include "runtime/h/feature.h"

namespace kx::dde {

// The messages. Programs of other makers know them by these numbers, too (docs/dde.md).
// clang-format off
enum Kind : uint32_t {
  WM_DDE_INITIATE = 0x3E0, WM_DDE_TERMINATE, WM_DDE_ADVISE, WM_DDE_UNADVISE, WM_DDE_ACK, WM_DDE_DATA, WM_DDE_REQUEST,
  WM_DDE_POKE, WM_DDE_EXECUTE
};
// clang-format on
// How a value is written.
enum Format : uint32_t { CF_TEXT = 1, CF_UNICODETEXT = 13 };

// What a message carries.
struct Packet : Attachment {
  enum Flag : uint32_t {
    response = 0x1000,  // of data: it answers a request
    positive = 0x8000,  // of an acknowledgement: yes. Of data: the sender wants an acknowledgement
    // The others are for WM_DDE_TERMINATE.
    lost = 0x10000,       // the partner has gone without a word
    as_client = 0x20000,  // ends the conversation in which the sender is the client
    as_server = 0x40000,  // ends the one in which it is the server; with neither flag, both end
  };
  std::u16string item, value;  // of WM_DDE_INITIATE: application and topic
  uint32_t format = 0;
  uint32_t flags = 0;
  uint32_t serial = 0;  // an answer has that of its question
  // The sender's name on the bus; wparam is then the number that its window has there. Empty within this process.
  std::string peer;
};

// What a server offers. Upper and lower case are the same.
struct Names {
  std::u16string application;
  std::u16string topic;
  bool operator==(const Names& other) const {
    return same_name(application, other.application) && same_name(topic, other.topic);
  }
};

// ---- Between processes and threads (exchange.cpp)

void offer(const Names&, uint32_t window);  // the window becomes a server
void withdraw(uint32_t window);             // and is none any more

// Where a window is.
struct Address {
  std::string peer;  // empty: this process
  uint32_t window = 0;
  auto operator<=>(const Address&) const = default;
};
// Finds the window that serves these names, and tells it of its new client. Waits for so many milliseconds at most.
std::optional<Address> find_server(const Names&, uint32_t client, uint32_t timeout);
void send_over_bus(const Address& to, const Message&);
void forget_on_bus(uint32_t window);  // other processes can't reach it any more

// ---- One application's

// One end of a conversation. All windows are named by their handles.
struct Conversation {
  uint32_t window;   // of this application
  uint32_t partner;  // the window at the other end, or its stand-in
  Names names;
  bool as_server;                     // what `window` is in it
  std::vector<std::u16string> links;  // the items of its hot links
  bool channel = false;               // a script has opened it, and closes it

  bool has_link(std::u16string_view item) const;
};

// All conversations of an application, and the names that its windows serve.
// Through WindowTalk, each window passes on the messages that it gets, and tells that it ends.
class Conversations final : public FeatureState, public WindowTalk {
 public:
  explicit Conversations(ObThis* s) : s_(s) {}
  static Conversations& of(ObThis*);

  struct Service {
    Names names;
    std::vector<std::u16string> items;  // none: all
  };
  // The message whose event runs just now. In that event, scripts can ask who has sent it, and refuse it.
  struct Current {
    Kind kind;
    uint32_t window;
    uint32_t partner;
    const Packet& packet;
    bool accepted = true;
  };
  enum Answer { none, refused, accepted, ended };  // none: nobody has answered in time, or the partner is lost

  std::map<uint32_t, Service> services;  // by window
  std::list<Conversation> all;
  Current* current = nullptr;  // null when no such event runs

  uint32_t own_window();  // the handle that speaks for scripts without a window
  Conversation* find(uint32_t window, uint32_t partner, bool as_server = false);
  // Begins a conversation. Answers the server, or 0. `existed`: the two had one already.
  uint32_t initiate(uint32_t window, const Names&, bool& existed);
  bool post(uint32_t window, uint32_t partner, Kind, Packet = {});
  // Posts and waits for the answer, while events go on. Data that answers comes back in the packet. Nothing if the
  // message couldn't be posted.
  std::optional<Answer> ask(uint32_t window, uint32_t partner, Kind, Packet&);
  bool terminate(uint32_t window, uint32_t partner, bool as_server = false);
  // To be called when conversations or services have come or gone. An application without a window goes on waiting for
  // messages as long as another process can send it some.
  void update_listening();

  std::optional<int32_t> take(uint32_t window, const Message&) override;
  void window_ends(uint32_t window) override;
  void application_ends(ObThis*) override;

 private:
  // One `ask` that still waits for its answer.
  struct Wait {
    uint32_t window;
    uint32_t partner;
    uint32_t serial;
    Kind asked;
    Packet& packet;
    bool as_server;
    std::optional<Answer> answer;
  };
  uint32_t stand_in(const Address&);  // the handle by which the window is known here
  // A message is either the answer for which an `ask` waits, or a request, which runs an event of the window if that
  // serves such things.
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

// Conversations between windows, also of different programs (DDE). A server offers two names, an application and a
// topic. A client that knows these begins the conversation. Then the client asks for items, sets items or sends
// commands. With a hot link, it is told of each change of an item.
//
// Conversations are made of posted messages, each with a Packet. If the partner is in another process, this process has
// a stand-in for it: an endpoint that gets the messages and passes them over the session bus. So partners in this
// process and in others are handled in the same way.
#pragma once
#include <list>
#include <map>

#include "features/windows/window.h"
#include "platform/message/endpoint.h"
#include "runtime/model/feature.h"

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
    response = 0x1000,  // in WM_DDE_DATA: the data answers a request
    positive = 0x8000,  // in WM_DDE_ACK: yes. In WM_DDE_DATA: the sender wants an acknowledgement
    // The next three flags are for WM_DDE_TERMINATE.
    lost = 0x10000,       // the partner has gone without ending the conversation
    as_client = 0x20000,  // ends the conversation in which the sender is the client
    as_server = 0x40000,  // ends the conversation in which the sender is the server; with neither flag, both end
  };
  std::u16string item, value;  // in WM_DDE_INITIATE: the application and the topic
  uint32_t format = 0;
  uint32_t flags = 0;
  uint32_t serial = 0;  // an answer has the same number as its question
  // The name of the sender's process on the bus; wparam then has the number of the window in that process. Empty: the
  // sender is in this process.
  std::string peer;
};

// The two names that a server offers. Letter case doesn't matter.
struct Names {
  std::u16string application;
  std::u16string topic;
  bool operator==(const Names& other) const {
    return same_name(application, other.application) && same_name(topic, other.topic);
  }
};

// ---- Between processes and threads (exchange.cpp)

void offer(const Names&, uint32_t window);  // the window becomes a server
void withdraw(uint32_t window);             // the window is no server any more

// Where a window is.
struct Address {
  std::string peer;  // empty: this process
  uint32_t window = 0;
  auto operator<=>(const Address&) const = default;
};
// Finds the window that serves these names, and tells it of its new client. `timeout`: how many milliseconds to wait at
// most.
std::optional<Address> find_server(const Names&, uint32_t client, uint32_t timeout);
void send_over_bus(const Address& to, const Message&);
void forget_on_bus(uint32_t window);  // other processes can't reach the window any more

// ---- The conversations of one application

// One end of a conversation. All windows are named by their handles.
struct Conversation {
  uint32_t window;   // of this application
  uint32_t partner;  // the window at the other end, or its stand-in
  Names names;
  bool as_server;                     // `window` is the server, not the client
  std::vector<std::u16string> links;  // the items of its hot links
  bool channel = false;               // a script has opened the conversation as a channel, and will close it

  bool has_link(std::u16string_view item) const;
};

// All conversations of an application, and the names that its windows serve. Through WindowTalk, each window passes on
// its messages, and tells when it ends.
class Conversations final : public FeatureState, public WindowTalk {
 public:
  explicit Conversations(ObThis* s) : s_(s) {}
  static Conversations& of(ObThis*);

  struct Service {
    Names names;
    std::vector<std::u16string> items;  // empty: all items
  };
  // The message whose event is running now. In that event, scripts can ask who has sent the message, and refuse it.
  struct Current {
    Kind kind;
    uint32_t window;
    uint32_t partner;
    const Packet& packet;
    bool accepted = true;
  };
  // What the partner has answered. `accepted`: yes, or the data that were asked for. `ended`: the partner has ended the
  // conversation. `none`: there was no answer in time, or the partner is lost.
  enum Answer { none, refused, accepted, ended };

  std::map<uint32_t, Service> services;  // by window
  std::list<Conversation> all;
  Current* current = nullptr;  // null when no event for a message is running

  uint32_t own_window();  // the handle of a hidden endpoint, for scripts that have no window
  Conversation* find(uint32_t window, uint32_t partner, bool as_server = false);
  // Begins a conversation. Answers the server's handle, or 0. `existed`: the two windows had a conversation already.
  uint32_t initiate(uint32_t window, const Names&, bool& existed);
  bool post(uint32_t window, uint32_t partner, Kind, Packet = {});
  // Posts a message and waits for the answer, while events go on running. Data that were asked for come back in the
  // packet. The result is empty, and not `none`, if the message couldn't be posted.
  std::optional<Answer> ask(uint32_t window, uint32_t partner, Kind, Packet&);
  bool terminate(uint32_t window, uint32_t partner, bool as_server = false);
  // For a client that is done with the partner: ends the conversation, unless there is none, or a hot link or an open
  // channel still needs it. False: the partner hasn't confirmed the end.
  bool end_if_unused(uint32_t window, uint32_t partner);
  // To be called when conversations or services have come or gone. An application without a window keeps running as
  // long as another process can send it messages.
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
  // A conversation that the window has ended. Its partner is still to confirm that, perhaps long after ask() has given
  // up, and when the two have begun another conversation.
  struct Ending {
    uint32_t window;
    uint32_t partner;
    bool as_server;
    uint32_t serial;
  };
  uint32_t stand_in(const Address&);  // the handle by which this process knows the window
  void take_end(uint32_t window, uint32_t partner, bool as_server, bool is_lost);
  // A message is either the answer for which a call of ask() waits, or a request. A request runs an event of the
  // window, if the window serves it.
  bool answers_wait(uint32_t window, uint32_t partner, Kind, const Packet&);
  bool is_served(uint32_t window, uint32_t partner, Kind, const Packet&);
  void serve(uint32_t window, uint32_t partner, Kind, const Packet&);

  ObThis* const s_;
  std::unique_ptr<Endpoint> own_;
  std::map<Address, std::unique_ptr<Endpoint>> stand_ins_;
  std::vector<Wait*> waits_;
  std::vector<Ending> endings_;  // the oldest first
  uint32_t last_serial_ = 0;
  bool listening_ = false;
};

}  // namespace kx::dde

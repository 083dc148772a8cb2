// How a window asks its partner, the window at the other end of a conversation, and waits for the answer; and how it
// handles the partner's messages. Events may close any window and end any conversation, so windows and conversations
// are looked up again after each event.
#include "features/windows/dde/dde.h"
#include "platform/bus/bus.h"
#include "platform/toolkit/desktop.h"
#include "runtime/events/app_info.h"
#include "runtime/objmgr/sessions/run.h"

namespace kx::dde {
namespace {

bool names_item(const std::vector<std::u16string>& items, std::u16string_view item) {
  return std::ranges::any_of(items, [&](const std::u16string& one) { return same_name(one, item); });
}

// In milliseconds: how long to wait for a partner.
uint32_t patience_of(const ObThis* s) { return s->app_info ? s->app_info->ddeTimeout : 20000; }

Packet acknowledgement(const Packet& received, bool positive) {
  Packet ack;
  ack.item = received.item;
  ack.serial = received.serial;
  ack.flags = positive ? uint32_t(Packet::positive) : 0;
  return ack;
}

SystemEvent event_of(Kind kind) {
  switch (kind) {
    case WM_DDE_ADVISE: return kxm_ddeadvise;
    case WM_DDE_UNADVISE: return kxm_ddeunadvise;
    case WM_DDE_DATA: return kxm_ddedata;
    case WM_DDE_REQUEST: return kxm_dderequest;
    case WM_DDE_POKE: return kxm_ddepoke;
    default: return kxm_ddeexecute;
  }
}

// Two windows may serve each other. Then each of them has two conversations: one as the server, and one as the client.
auto is_between(uint32_t window, uint32_t partner, bool as_server) {
  return [=](const auto& one) { return one.window == window && one.partner == partner && one.as_server == as_server; };
}

Conversation* in_role(std::list<Conversation>& all, uint32_t window, uint32_t partner, bool as_server) {
  const auto found = std::ranges::find_if(all, is_between(window, partner, as_server));
  return found == all.end() ? nullptr : &*found;
}

bool forget(std::list<Conversation>& all, uint32_t window, uint32_t partner, bool as_server) {
  return all.remove_if(is_between(window, partner, as_server)) > 0;
}

// The message that ends a conversation says whether the sender was the server or the client in it.
Packet end_of(bool as_server) {
  Packet end;
  end.flags = as_server ? Packet::as_server : Packet::as_client;
  return end;
}
// Whether the message ends the conversation in which its receiver is the server or, with `as_server` false, the client.
bool ends_role(const Packet& end, bool as_server) {
  const uint32_t roles = end.flags & (Packet::as_client | Packet::as_server);
  if (!roles) return true;  // without a role, all conversations between the two windows end
  const uint32_t other_role = as_server ? Packet::as_client : Packet::as_server;
  return roles == other_role;
}

// If the partner begins a conversation again under other names, it has forgotten the old conversation. So the new one
// replaces it.
void begin(std::list<Conversation>& all, const Conversation& wanted) {
  Conversation* const known = in_role(all, wanted.window, wanted.partner, wanted.as_server);
  if (!known) all.push_back(wanted);
  else if (known->names != wanted.names) *known = wanted;
}

// Runs `work` when the answer is destroyed, that is when the caller's block ends, also by a halt.
template <class Work>
auto afterwards(Work work) {
  return std::shared_ptr<void>(nullptr, [work](void*) { work(); });
}

}  // namespace

bool Conversation::has_link(std::u16string_view item) const { return names_item(links, item); }

Conversations& Conversations::of(ObThis* s) {
  Conversations& conversations = state_of<Conversations>(s);
  if (s->app_info) Windows::of(s).talk = &conversations;
  return conversations;
}

uint32_t Conversations::own_window() {
  if (!own_)
    own_ = std::make_unique<Endpoint>([this](const Message& m) { return take(m.window, m).value_or(0); },
                                      /*gets_broadcasts=*/false);
  return own_->handle();
}

uint32_t Conversations::stand_in(const Address& address) {
  if (address.peer.empty()) return address.window;
  std::unique_ptr<Endpoint>& known = stand_ins_[address];
  if (!known)
    known = std::make_unique<Endpoint>(
        [address](const Message& m) {
          send_over_bus(address, m);
          return 0;
        },
        /*gets_broadcasts=*/false);
  return known->handle();
}

Conversation* Conversations::find(uint32_t window, uint32_t partner, bool as_server) {
  return in_role(all, window, partner, as_server);
}

// Without a display, an application that only waits is ended, unless it has listeners: ways in which work can arrive
// from outside. A service counts as such a way in, and so does a partner in another process.
void Conversations::update_listening() {
  const bool has_partners = !all.empty() && !stand_ins_.empty();
  const bool listens = (has_partners || !services.empty()) && bus::available();
  if (!s_->app_info) return;
  if (listens == listening_) return;
  if (listens) ++s_->app_info->listeners;
  else --s_->app_info->listeners;
  listening_ = listens;
}

// ---- Asking

uint32_t Conversations::initiate(uint32_t window, const Names& names, bool& existed) {
  const std::optional<Address> server = find_server(names, window, patience_of(s_));
  const uint32_t partner = server ? stand_in(*server) : 0;
  existed = find(window, partner, /*as_server=*/false) != nullptr;
  if (partner) begin(all, {.window = window, .partner = partner, .names = names, .as_server = false, .links = {}});
  update_listening();
  return partner;
}

bool Conversations::post(uint32_t window, uint32_t partner, Kind kind, Packet packet) {
  const Message message{
      .window = partner, .message = kind, .wparam = window, .attachment = std::make_shared<Packet>(packet)};
  // A stand-in passes the message on at once. If the message were posted, the stand-in might be gone before the message
  // arrives.
  for (const auto& [address, endpoint] : stand_ins_)
    if (endpoint->handle() == partner) return Endpoint::send(message).has_value();
  // Scripts name a partner by its number, and could pass the number that means all windows.
  return partner != Endpoint::everybody && Endpoint::post(message);
}

std::optional<Conversations::Answer> Conversations::ask(uint32_t window, uint32_t partner, Kind kind, Packet& packet) {
  packet.serial = ++last_serial_;
  if (!post(window, partner, kind, packet)) return {};
  const bool as_server = packet.flags & Packet::as_server;
  if (kind == WM_DDE_TERMINATE) endings_.push_back({window, partner, as_server, packet.serial});
  Wait wait{.window = window,
            .partner = partner,
            .serial = packet.serial,
            .asked = kind,
            .packet = packet,
            .as_server = as_server,
            .answer = {}};
  MessageQueue& queue = *MessageQueue::of_thread();
  const uint32_t patience = patience_of(s_);
  const uint32_t start = queue.ticks();
  // The timer does nothing but wake the loop below when the time is over.
  const uint32_t alarm = queue.set_timer(/*window=*/0, /*id=*/0, patience, [](uint32_t, uint32_t, uint32_t) {});
  waits_.push_back(&wait);
  const auto end = afterwards([&] {
    std::erase(waits_, &wait);
    queue.kill_timer(/*window=*/0, alarm);
  });
  const bool shown = s_->app_info && s_->app_info->windows && s_->app_info->windows->any_open();
  if (shown) ui::desktop().force_cursor({"wait"}, /*until_input=*/true);
  FN_DoMessageLoop(s_, [&] { return wait.answer || queue.ticks() - start >= patience || !Endpoint::exists(window); });
  if (shown) ui::desktop().force_cursor({});
  return wait.answer.value_or(none);
}

bool Conversations::terminate(uint32_t window, uint32_t partner, bool as_server) {
  if (!forget(all, window, partner, as_server)) return false;
  Packet packet = end_of(as_server);
  const bool done = ask(window, partner, WM_DDE_TERMINATE, packet) == ended;
  update_listening();
  return done;
}

bool Conversations::end_if_unused(uint32_t window, uint32_t partner) {
  const Conversation* const conversation = find(window, partner);
  const bool is_unused = conversation && !conversation->channel && conversation->links.empty();
  return !is_unused || terminate(window, partner);
}

// The partner has ended the conversation in which the window is the server or, with `as_server` false, the client. Each
// side says so once for each conversation. So if the window itself has ended one before, this belongs to that.
void Conversations::take_end(uint32_t window, uint32_t partner, bool as_server, bool is_lost) {
  const auto is_meant = is_between(window, partner, as_server);
  const auto confirmed = std::ranges::find_if(endings_, is_meant);
  const uint32_t serial = confirmed == endings_.end() || is_lost ? 0 : confirmed->serial;
  for (Wait* const wait : waits_) {
    if (!is_meant(*wait) || wait->answer) continue;
    if (!serial || wait->serial == serial) wait->answer = is_lost ? none : ended;
  }
  if (serial) endings_.erase(confirmed);
  else if (forget(all, window, partner, as_server)) post(window, partner, WM_DDE_TERMINATE, end_of(as_server));
  if (is_lost) std::erase_if(endings_, is_meant);
}

// True: the packet brought the data for which a call of ask() had asked.
bool Conversations::answers_wait(uint32_t window, uint32_t partner, Kind kind, const Packet& packet) {
  bool taken = false;
  for (Wait* wait : waits_) {
    if (wait->window != window || wait->partner != partner || wait->answer) continue;
    if (packet.serial != wait->serial) continue;
    if (kind == WM_DDE_ACK) {
      // A request is answered by data. An acknowledgement in place of data means that there are none.
      const bool positive = packet.flags & Packet::positive && wait->asked != WM_DDE_REQUEST;
      wait->answer = positive ? accepted : refused;
      continue;
    }
    const bool has_data = kind == WM_DDE_DATA && packet.flags & Packet::response;
    if (has_data && same_name(packet.item, wait->packet.item)) {
      wait->answer = accepted;
      wait->packet = packet;
      taken = true;
    }
  }
  return taken;
}

// ---- Being asked

// Whether the window's script may see this request: it must serve the names and the item, and know the format.
bool Conversations::is_served(uint32_t window, uint32_t partner, Kind kind, const Packet& packet) {
  const Conversation* conversation = in_role(all, window, partner, /*as_server=*/true);
  if (kind == WM_DDE_DATA) return !(packet.flags & Packet::response);  // an answer that nobody waits for is too late
  if (kind == WM_DDE_EXECUTE) return conversation || packet.peer.empty();  // other processes need a conversation
  const auto service = services.find(window);
  if (!conversation || service == services.end()) return false;
  if (service->second.names != conversation->names) return false;
  const std::vector<std::u16string>& items = service->second.items;
  if (!items.empty() && !names_item(items, packet.item)) return false;
  return kind == WM_DDE_UNADVISE || packet.format == CF_TEXT || packet.format == CF_UNICODETEXT;
}

void Conversations::serve(uint32_t window, uint32_t partner, Kind kind, const Packet& packet) {
  const Ref<CtlData> record = FN_GetWindowRecord(window);
  const bool served = record && is_served(window, partner, kind, packet);
  // While the event runs, its script can still refuse what is accepted here.
  Current now{.kind = kind, .window = window, .partner = partner, .packet = packet, .accepted = served};
  if (now.accepted) {
    Current* const outer = current;
    current = &now;
    const auto restore = afterwards([this, outer] { current = outer; });
    record->trigger(event_of(kind));
    if (!record->live || kind == WM_DDE_REQUEST) return;  // its script answers by setdatadde
  }
  Conversation* const conversation = now.accepted ? in_role(all, window, partner, /*as_server=*/true) : nullptr;
  if (conversation) {  // updates the hot links: the items of whose changes the partner is told
    if (kind == WM_DDE_ADVISE && !conversation->has_link(packet.item)) conversation->links.push_back(packet.item);
    if (kind == WM_DDE_UNADVISE)
      std::erase_if(conversation->links,
                    [&](const auto& item) { return packet.item.empty() || same_name(item, packet.item); });
  }
  // In data, the flag `positive` asks for an acknowledgement.
  const bool wants_answer = kind != WM_DDE_DATA || packet.flags & Packet::positive;
  if (wants_answer) post(window, partner, WM_DDE_ACK, acknowledgement(packet, now.accepted));
}

std::optional<int32_t> Conversations::take(uint32_t window, const Message& m) {
  const Packet* const packet = m.attached<Packet>();
  if (!packet) return {};
  const Address from{packet->peer, m.wparam};
  const uint32_t partner = stand_in(from);
  const Kind kind = Kind(m.message);
  if (answers_wait(window, partner, kind, *packet)) {
    const bool wants_answer = packet->flags & Packet::positive;
    if (wants_answer) post(window, partner, WM_DDE_ACK, acknowledgement(*packet, /*positive=*/true));
    return 0;
  }
  if (kind == WM_DDE_INITIATE) {
    const Names names{.application = packet->item, .topic = packet->value};
    begin(all, {.window = window, .partner = partner, .names = names, .as_server = true, .links = {}});
  } else if (kind == WM_DDE_TERMINATE) {
    for (const bool as_server : {false, true})
      if (ends_role(*packet, as_server)) take_end(window, partner, as_server, packet->flags & Packet::lost);
    const bool is_known = std::ranges::count(all, partner, &Conversation::partner) != 0 ||
                          std::ranges::count(endings_, partner, &Ending::partner) != 0;
    if (!is_known) stand_ins_.erase(from);
  } else if (kind != WM_DDE_ACK) {
    serve(window, partner, kind, *packet);
    return 0;
  }
  update_listening();
  return {};  // for WM_DDE_INITIATE, WM_DDE_TERMINATE and WM_DDE_ACK, the window also runs its ordinary events
}

// Ends the window's conversations without waiting for the partners, since a partner that hangs mustn't keep the window
// open.
void Conversations::window_ends(uint32_t window) {
  if (services.erase(window)) withdraw(window);
  for (const Conversation& c : all)
    if (c.window == window) post(window, c.partner, WM_DDE_TERMINATE, end_of(c.as_server));
  all.remove_if([&](const Conversation& c) { return c.window == window; });
  std::erase_if(endings_, [&](const Ending& ending) { return ending.window == window; });
  forget_on_bus(window);
  update_listening();
}

void Conversations::application_ends(ObThis*) {
  while (!services.empty()) window_ends(services.begin()->first);
  while (!all.empty()) window_ends(all.front().window);
  endings_.clear();
  stand_ins_.clear();
  own_.reset();
}

}  // namespace kx::dde

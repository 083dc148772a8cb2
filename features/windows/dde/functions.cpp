// The script functions for conversations between applications. Each exists twice: as a global function, which speaks
// for the window whose event is running, and as a function of windows.
#include <algorithm>

#include "features/windows/dde/dde.h"
#include "runtime/events/app_info.h"
#include "runtime/model/error.h"
#include "runtime/sysfuncs/arguments.h"

namespace kx {
namespace {

using namespace dde;

// What the functions answer.
constexpr int16_t success = 1;
constexpr int16_t failed = -1;         // nobody serves the names, or the function can't be used now
constexpr int16_t not_taken = -2;      // the partner has refused, or hasn't answered in time
constexpr int16_t not_ended = -3;      // the partner hasn't confirmed the end of the conversation
constexpr int16_t null_argument = -9;  // scripts get null in place of this code
constexpr int16_t no_window = -10;     // together with a runtime error

class Call : public Arguments {
 public:
  Call(ObThis* s, uint32_t count, bool of_window) : Arguments(s, count), s(s), talk(Conversations::of(s)) {
    if (of_window) window = window_of(ot_get_curr_obinst_expr(s));
    if (!window && s->app_info) window = s->app_info->currentWindow;
  }
  Names names() {
    const std::u16string application(text());
    return {application, std::u16string(text())};
  }
  // Some functions can have a last argument, which names another window as the client. If that is no window of this
  // application, the client is own_window(), which gets messages but is never seen.
  void take_client() {
    if (more()) window = uint32_t(whole());
    const Ref<CtlData> record = FN_GetWindowRecord(window);
    const bool is_ours = record && record->runtime == s;
    const Ref<WindowRecord> around = is_ours ? record->window() : nullptr;
    if (around) window = around->widget->handle();
    else window = talk.own_window();
  }
  bool has_window() const { return std::dynamic_pointer_cast<WindowRecord>(FN_GetWindowRecord(window)) != nullptr; }
  int32_t result(int code) {
    if (code == no_window && !null) rt_error(s, err_null_object);
    return answer(node_integer(int16_t(code)));
  }

  ObThis* const s;
  Conversations& talk;
  uint32_t window = 0;
};

// The format that is offered first: Unicode, unless the environment variable KX_DDE_ANSI asks for the older format.
Format first_format() {
  const char* const wish = std::getenv("KX_DDE_ANSI");
  const std::u16string word = to_lower(to_utf16(wish ? wish : ""));
  constexpr std::u16string_view agreement[] = {u"t", u"true", u"y", u"yes"};
  const bool ansi = std::ranges::count(agreement, word) > 0;
  return ansi ? CF_TEXT : CF_UNICODETEXT;
}

Packet packet_of(std::u16string_view item, std::u16string_view value = {}) {
  Packet packet;
  packet.item = item;
  packet.value = value;
  packet.format = first_format();
  return packet;
}

// ---- Clients

// Asks the partner, and answers the code for the script. If the partner refuses the first format, it is asked again
// with the other one. The same is done if the partner is still there but hasn't answered, except when it was asked for
// data.
int exchange_with(Call& call, uint32_t partner, Kind kind, Packet& packet) {
  std::optional<Conversations::Answer> answer = call.talk.ask(call.window, partner, kind, packet);
  if (kind == WM_DDE_EXECUTE) {
    const bool ended = answer == Conversations::ended;  // the command may have told the partner to end
    const bool taken = ended || answer == Conversations::accepted;
    return taken ? success : not_taken;
  }
  const bool silent = answer == Conversations::none && kind != WM_DDE_REQUEST;
  const bool still_there = silent && call.talk.find(call.window, partner);
  if (answer == Conversations::refused || still_there) {
    packet.format = packet.format == CF_TEXT ? CF_UNICODETEXT : CF_TEXT;
    answer = call.talk.ask(call.window, partner, kind, packet);
  }
  if (!answer) return failed;  // the message couldn't be posted
  return answer == Conversations::accepted ? success : not_taken;
}

// Asks the partner that the remaining arguments name: by an open channel [and a window], or by application, topic [and
// window]. In the second case, a conversation is begun only for this call, unless there is one already.
int converse(Call& call, Kind kind, Packet& packet) {
  const OBDATA first = call.any();
  const bool by_names = first.type == type_string;
  Names names;
  if (by_names) {
    names.application = text_of(first);
    names.topic = call.text();
  }
  call.take_client();
  if (call.null) return null_argument;

  bool existed = true;
  uint32_t partner = 0;
  if (by_names) {
    partner = call.talk.initiate(call.window, names, existed);
    if (!partner) return failed;
  } else {
    partner = uint32_t(ot_get_long_value(first));
  }
  const int code = exchange_with(call, partner, kind, packet);
  if (existed) return code;
  const bool ended = call.talk.end_if_unused(call.window, partner);
  if (code != success) return code;
  return ended ? success : not_ended;
}

int32_t open_channel(Call call) {
  const Names names = call.names();
  call.take_client();
  bool existed;
  uint32_t partner = 0;
  if (!call.null) partner = call.talk.initiate(call.window, names, existed);
  if (Conversation* const opened = call.talk.find(call.window, partner)) opened->channel = true;
  return call.answer(node_long(partner ? int32_t(partner) : failed));
}

int32_t close_channel(Call call) {
  const uint32_t partner = uint32_t(call.whole());
  call.take_client();
  Conversation* const conversation = call.null ? nullptr : call.talk.find(call.window, partner);
  const bool was_open = conversation && std::exchange(conversation->channel, false);
  if (!was_open) return call.result(not_ended);
  return call.result(call.talk.end_if_unused(call.window, partner) ? success : not_ended);
}

int32_t exec_remote(Call call) {
  Packet packet = packet_of({}, call.text());
  return call.result(converse(call, WM_DDE_EXECUTE, packet));
}

int32_t get_remote(Call call) {
  Packet packet = packet_of(call.text());
  RefPackage* const variable = call.variable();
  const int code = converse(call, WM_DDE_REQUEST, packet);
  if (code == success || code == not_ended) ot_assign_ref_string(call.s, variable, packet.value);
  return call.result(code);
}

int32_t set_remote(Call call) {
  const std::u16string_view item = call.text();
  Packet packet = packet_of(item, call.text());
  return call.result(converse(call, WM_DDE_POKE, packet));
}

Conversation* client_conversation(Call& call, const Names& names) {
  for (Conversation& c : call.talk.all)
    if (c.window == call.window && !c.as_server && c.names == names) return &c;
  return nullptr;
}

int32_t start_hot_link(Call call) {
  const std::u16string item(call.text());
  const Names names = call.names();
  if (call.null || !call.has_window()) return call.result(no_window);
  const Conversation* const known = client_conversation(call, names);
  if (known && known->has_link(item)) return call.result(failed);
  bool existed = true;
  uint32_t partner = 0;
  if (known) partner = known->partner;
  else partner = call.talk.initiate(call.window, names, existed);
  if (!partner) return call.result(failed);

  Packet packet = packet_of(item);
  const int code = exchange_with(call, partner, WM_DDE_ADVISE, packet);
  // The conversation may have ended before the answer came.
  Conversation* const now = client_conversation(call, names);
  if (now && code == success) now->links.push_back(item);
  else if (!existed) call.talk.end_if_unused(call.window, partner);
  const bool lost = code == success && !now;
  return call.result(lost ? not_taken : code);
}

int32_t stop_hot_link(Call call) {
  Packet packet = packet_of(call.text());
  const Names names = call.names();
  if (call.null || !call.has_window()) return call.result(no_window);
  Conversation* const known = client_conversation(call, names);
  if (!known) return call.result(failed);
  const size_t removed = std::erase_if(known->links, [&](const auto& item) { return same_name(item, packet.item); });
  if (!removed) return call.result(failed);
  const uint32_t partner = known->partner;
  const auto answer = call.talk.ask(call.window, partner, WM_DDE_UNADVISE, packet);
  const bool taken = answer == Conversations::accepted || answer == Conversations::ended;

  const bool ended = call.talk.end_if_unused(call.window, partner);
  if (!taken) return call.result(not_taken);
  return call.result(ended ? success : not_ended);
}

// ---- Servers

bool is_of_server(const Conversation& c, uint32_t window, const Names& names) {
  return c.window == window && c.as_server && c.names == names;
}

// Reads ([window,] application, topic).
Names served_names(Call& call) {
  OBDATA first = call.any();
  if (first.type != type_string) {
    call.window = window_of(first.is_object() ? first.object : nullptr);
    first = call.any();
  }
  const std::u16string application(first.type == type_string ? text_of(first) : u"");
  return {application, std::u16string(call.text())};
}

// startserverdde([window,] application, topic [, item ...])
int32_t start_server(Call call) {
  Conversations::Service service{served_names(call), {}};
  if (call.null || !call.has_window()) return call.result(no_window);
  while (call.more()) {
    const OBDATA item = call.any();
    if (item.is_null()) break;
    if (item.type == type_string) service.items.emplace_back(text_of(item));
  }
  call.null = false;  // a null only ends the list of items
  for (const auto& [window, other] : call.talk.services)
    if (window == call.window || other.names == service.names) return call.result(failed);
  offer(service.names, call.window);
  call.talk.services[call.window] = std::move(service);
  call.talk.update_listening();  // without a display, an application keeps running as long as clients can come
  return call.result(success);
}

int32_t stop_server(Call call) {
  const Names names = served_names(call);
  if (call.null || !call.has_window()) return call.result(no_window);
  if (!call.talk.services.erase(call.window)) return call.result(failed);
  withdraw(call.window);
  bool all_ended = true;
  for (const Conversation& c : std::list(call.talk.all)) {  // a copy, since each end changes the list
    if (!is_of_server(c, call.window, names)) continue;
    // The next partner may have left while this loop waited for another one.
    if (call.talk.find(c.window, c.partner, /*as_server=*/true))
      all_ended &= call.talk.terminate(c.window, c.partner, /*as_server=*/true);
  }
  call.talk.update_listening();
  return call.result(all_ended ? success : not_ended);
}

// setdatadde(value) answers the running event; with (value, application, topic, item) it tells all clients that have a
// hot link to the item.
int32_t set_data(Call call) {
  Packet packet = packet_of({}, call.text());
  if (!call.more()) {
    const Conversations::Current* now = call.talk.current;
    if (call.null || !now) return call.result(failed);
    if (now->kind == WM_DDE_EXECUTE) return call.result(failed);
    packet.item = now->packet.item;
    if (now->kind == WM_DDE_REQUEST) {
      packet.format = now->packet.format;
      packet.flags = Packet::response;
      packet.serial = now->packet.serial;  // tells the partner which request this answers
    }
    const bool sent = call.talk.post(now->window, now->partner, WM_DDE_DATA, packet);
    return call.result(sent ? success : failed);
  }
  const Names names = call.names();
  packet.item = call.text();
  if (call.null || !call.has_window()) return call.result(no_window);
  bool told = false;
  for (const Conversation& c : call.talk.all)
    if (is_of_server(c, call.window, names) && c.has_link(packet.item))
      told |= call.talk.post(c.window, c.partner, WM_DDE_DATA, packet);
  return call.result(told ? success : failed);
}

// ---- While an event runs

// Assigns the texts to the variables that the script has passed, which may be fewer. If there are no texts, no event is
// running, or one of another kind. Then the function fails.
int32_t tell(Call& call, const std::vector<std::u16string>& texts) {
  std::vector<RefPackage*> variables;
  while (call.more()) variables.push_back(call.variable());
  if (call.null || texts.empty()) return call.result(failed);
  for (size_t i = 0; i < variables.size(); ++i) ot_assign_ref_string(call.s, variables[i], texts[i]);
  return call.result(success);
}

int32_t get_value(Call call, bool command) {
  const Conversations::Current* now = call.talk.current;
  if (!now) return tell(call, {});
  const bool is_data = now->kind == WM_DDE_DATA || now->kind == WM_DDE_POKE;
  const bool fits = command ? now->kind == WM_DDE_EXECUTE : is_data;
  if (!fits) return tell(call, {});
  return tell(call, {now->packet.value});
}

int32_t get_origin(Call call, bool command) {
  const Conversations::Current* now = call.talk.current;
  if (!now) return tell(call, {});
  const bool is_command = now->kind == WM_DDE_EXECUTE;
  if (is_command != command) return tell(call, {});
  const bool as_server = now->kind != WM_DDE_DATA;  // only clients get data, and only servers get everything else
  const Conversation* const conversation = call.talk.find(now->window, now->partner, as_server);
  if (!conversation) return tell(call, {});
  return tell(call, {conversation->names.application, conversation->names.topic, now->packet.item});
}

int32_t get_data(Call call) { return get_value(call, /*command=*/false); }
int32_t get_command(Call call) { return get_value(call, /*command=*/true); }
int32_t get_data_origin(Call call) { return get_origin(call, /*command=*/false); }
int32_t get_command_origin(Call call) { return get_origin(call, /*command=*/true); }

// respondremote(boolean): the script of the running event accepts or refuses the partner's message.
int32_t respond(Call call) {
  const bool accept = call.boolean();
  if (call.talk.current && !call.null) call.talk.current->accepted = accept;
  return call.result(call.talk.current ? success : failed);
}

}  // namespace

#define BOTH_FORMS(name, body)                                                                  \
  int32_t fn##name(ObThis* s, uint32_t count) { return body({s, count, /*of_window=*/false}); } \
  int32_t fnw##name(ObThis* s, uint32_t count) { return body({s, count, /*of_window=*/true}); }

BOTH_FORMS(OpenChannel, open_channel)
BOTH_FORMS(CloseChannel, close_channel)
BOTH_FORMS(ExecRemote, exec_remote)
BOTH_FORMS(GetRemote, get_remote)
BOTH_FORMS(SetRemote, set_remote)
BOTH_FORMS(StartHotLink, start_hot_link)
BOTH_FORMS(StopHotLink, stop_hot_link)
BOTH_FORMS(StartServerDDE, start_server)
BOTH_FORMS(StopServerDDE, stop_server)
BOTH_FORMS(SetDataDDE, set_data)
BOTH_FORMS(GetDataDDE, get_data)
BOTH_FORMS(GetDataDDEOrigin, get_data_origin)
BOTH_FORMS(GetCommandDDE, get_command)
BOTH_FORMS(GetCommandDDEOrigin, get_command_origin)
BOTH_FORMS(RespondRemote, respond)

}  // namespace kx

#include "platform/com/bus/exchange.h"

#include "platform/com/processes.h"

namespace kx::com {
namespace {

constexpr char path[] = "/kx/automation";
constexpr char interface[] = "kx.Automation1";
// In milliseconds.
constexpr uint32_t input_patience = 3000;
constexpr uint32_t retry_pause = 300;
constexpr uint32_t look_interval = 50;

using OwnedMessage = std::unique_ptr<sd_bus_message, decltype([](sd_bus_message* m) { sd_bus_message_unref(m); })>;

// A call of another process; null when the values don't fit into a message. The bus mustn't start a program to deliver
// it.
OwnedMessage new_call(sd_bus* bus, const std::string& peer, const char* method, const Wires& values) {
  sd_bus_message* made = nullptr;
  sd_bus_message_new_method_call(bus, &made, peer.c_str(), path, interface, method);
  OwnedMessage call(made);
  if (!call || !append_wires(made, values)) return nullptr;
  if (sd_bus_message_set_auto_start(made, 0) < 0) return nullptr;
  return call;
}

// A call that is on its way, as the bus's thread and the caller's share it.
struct Pending {
  Answer answer;
  Event done;
  sd_bus_slot* slot = nullptr;  // the bus's thread's own
};

// Other errors than these two leave the answer as it is at first: as if the peer had gone.
void read_answer(sd_bus_message* m, Answer& answer) {
  const bool nobody_there = sd_bus_message_is_method_error(m, SD_BUS_ERROR_SERVICE_UNKNOWN) ||
                            sd_bus_message_is_method_error(m, SD_BUS_ERROR_NAME_HAS_NO_OWNER);
  if (nobody_there) {
    answer.result = MK_E_UNAVAILABLE;
    return;
  }
  if (sd_bus_message_is_method_error(m, nullptr)) return;
  const bool is_complete = sd_bus_message_read(m, "i", &answer.result) > 0 && read_wires(m, answer.values);
  if (is_complete) answer.sender = sd_bus_message_get_sender(m);
  else answer = {};
}

int answered(sd_bus_message* m, void* given, sd_bus_error*) {
  Pending& pending = *static_cast<Pending*>(given);
  read_answer(m, pending.answer);
  pending.done.set();
  return 0;
}

// Windows stay painted, and what the user has typed at a call that hangs isn't meant for what comes after it. All other
// messages wait, since their scripts would run in the middle of this one.
void keep_windows_alive(uint32_t waited) {
  MessageQueue& queue = *MessageQueue::of_thread();
  Message m;
  for (int turn = 0; turn < 100 && queue.take_paint(m); ++turn) dispatch_message(m);
  if (waited > input_patience) queue.discard_input();
}

// One call, from its first try to its end.
class Waiting {
 public:
  Waiting() : nested_(count_++) {}
  ~Waiting() { --count_; }
  Waiting(const Waiting&) = delete;
  uint32_t waited() const { return tick_count() - start_; }

  // Takes the calls of others meanwhile. False: the call is given up.
  bool until(Event& done, uint32_t at_most = UINT32_MAX) const {
    Apartment& own = *Apartment::of_thread();
    Event* const events[] = {&done, &own.arrived};
    const uint32_t from = tick_count();
    while (bus::available()) {
      const int woken = wait_any(events, std::chrono::milliseconds(look_interval));
      if (woken == 0 || tick_count() - from >= at_most) return true;
      if (woken > 0) own.run_waiting();
      if (!goes_on()) return done.wait(std::chrono::milliseconds(0));
    }
    return false;
  }

 private:
  // Asks the application's filter, if it has one, whether to wait on. Without one, the time-out ends the outermost
  // call.
  bool goes_on() const {
    const Ref filter(message_filter());
    if (!filter) {
      if (!nested_ && waited() > call_timeout()) return false;
      keep_windows_alive(waited());
      return true;
    }
    uint32_t verdict = PENDINGMSG_WAITNOPROCESS;
    try {
      verdict = filter->MessagePending(waited(), nested_ ? PENDINGTYPE_NESTED : PENDINGTYPE_TOPLEVEL);
    } catch (...) {  // a broken filter is no reason to lose the answer
    }
    if (verdict == PENDINGMSG_WAITDEFPROCESS) keep_windows_alive(waited());
    return verdict != PENDINGMSG_CANCELCALL;
  }

  static inline thread_local uint32_t count_ = 0;
  const uint32_t start_ = tick_count();
  const bool nested_;
};

// The call is sent by the bus's thread, while this one waits.
Answer ask_once(const Waiting& waiting, const std::string& peer, const char* method, Wires values) {
  const auto pending = std::make_shared<Pending>();
  bus::post([=, values = std::move(values)](sd_bus* bus) {
    const OwnedMessage call = new_call(bus, peer, method, values);
    if (!call) {
      pending->answer.result = DISP_E_OVERFLOW;
      pending->done.set();
      return;
    }
    const int sent = sd_bus_call_async(bus, &pending->slot, call.get(), answered, pending.get(), UINT64_MAX);
    if (sent < 0) pending->done.set();
  });
  Answer answer;
  if (waiting.until(pending->done)) answer = std::move(pending->answer);
  else if (bus::available()) answer.result = RPC_E_CALL_CANCELED;
  bus::post([pending](sd_bus*) { sd_bus_slot_unref(pending->slot); });
  return answer;
}

}  // namespace

const std::shared_ptr<Apartment>& Apartment::of_thread() {
  thread_local const struct Own {
    std::shared_ptr<Apartment> apartment = std::make_shared<Apartment>();
    ~Own() { apartment->close(); }
  } own;
  return own.apartment;
}

// The message only says that there is something, so one for a full list is enough.
void Apartment::post(std::function<void()> work) {
  const std::lock_guard lock(mutex_);
  if (closed_) return;
  waiting_.push_back(std::move(work));
  arrived.set();
  queue_->cancel_calls(this);
  queue_->post_call([](void* self) { static_cast<Apartment*>(self)->run_waiting(); }, this);
}

// Each piece of work runs without the lock, since it may post more.
bool Apartment::run_waiting() {
  bool any = false;
  while (true) {
    std::unique_lock lock(mutex_);
    if (waiting_.empty()) {
      queue_->cancel_calls(this);
      return any;
    }
    const std::function<void()> work = std::move(waiting_.front());
    waiting_.pop_front();
    lock.unlock();
    work();
    any = true;
  }
}

void Apartment::close() {
  const std::lock_guard lock(mutex_);
  closed_ = true;
  waiting_.clear();
}

// A short spell of being busy shouldn't cost a whole pause, so the first tries follow each other at once.
Answer ask(const std::string& peer, const char* method, const std::function<Wires()>& values) {
  const Waiting waiting;
  Event never;
  while (true) {
    Answer answer = ask_once(waiting, peer, method, values());
    if (answer.result != RPC_E_CALL_REJECTED) return answer;
    if (waiting.waited() <= retry_pause) continue;
    if (waiting.waited() > call_timeout()) return {RPC_E_CALL_CANCELED};
    if (!waiting.until(never, retry_pause)) return {RPC_E_CALL_CANCELED};
  }
}

void tell(const std::string& peer, const char* method, Wires values) {
  bus::post([=, values = std::move(values)](sd_bus* bus) {
    const OwnedMessage call = new_call(bus, peer, method, values);
    if (!call) return;
    sd_bus_message_set_expect_reply(call.get(), 0);
    sd_bus_send(bus, call.get(), nullptr);
  });
}

Request::Request(sd_bus_message* m)
    : sender(sd_bus_message_get_sender(m)), method(sd_bus_message_get_member(m)), message_(sd_bus_message_ref(m)) {}

// Sends the answer, which may have been set by any thread, from that of the bus.
Request::~Request() {
  bus::post([call = message_, answer = std::move(answer)](sd_bus* bus) {
    const OwnedMessage owned(call);
    sd_bus_message* made = nullptr;
    if (!sd_bus_message_get_expect_reply(call) || sd_bus_message_new_method_return(call, &made) < 0) return;
    const OwnedMessage reply(made);
    const bool fits = sd_bus_message_append(made, "i", answer.result) >= 0 && append_wires(made, answer.values);
    if (fits) sd_bus_send(bus, made, nullptr);
    else sd_bus_reply_method_errorf(call, SD_BUS_ERROR_LIMITS_EXCEEDED, "The answer is too large for the bus");
  });
}

// A session bus lets in only the user's own processes.
std::string listen(void (*handler)(std::shared_ptr<Request>)) {
  const auto arrived = [](sd_bus_message* m, void* given, sd_bus_error*) {
    if (!sd_bus_message_is_method_call(m, interface, nullptr) || !sd_bus_message_get_sender(m)) return 0;
    auto request = std::make_shared<Request>(m);
    if (read_wires(m, request->values)) reinterpret_cast<decltype(handler)>(given)(std::move(request));
    else request->answer.result = E_INVALIDARG;
    return 1;
  };
  const char* name = "";
  bus::run([&](sd_bus* bus) {
    sd_bus_add_object(bus, nullptr, path, arrived, reinterpret_cast<void*>(handler));
    sd_bus_get_unique_name(bus, &name);
  });
  return name;
}

}  // namespace kx::com

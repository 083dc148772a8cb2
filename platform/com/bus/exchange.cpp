// Calls between processes, as requests over the user's D-Bus.
#include "platform/com/bus/exchange.h"

#include "platform/com/processes.h"

namespace kx::com {
namespace {

constexpr char path[] = "/kx/automation";
constexpr char interface[] = "kx.Automation1";
// All in milliseconds.
constexpr uint32_t input_patience = 3000;  // after a wait of this length, the user's keys and clicks are thrown away
constexpr uint32_t retry_pause = 300;      // until a busy peer is asked again
constexpr uint32_t look_interval = 50;     // after which a waiting thread looks after its windows again

using OwnedMessage = std::unique_ptr<sd_bus_message, decltype([](sd_bus_message* m) { sd_bus_message_unref(m); })>;

// A message that calls another process; null when the values don't fit into it.
OwnedMessage new_call(sd_bus* bus, const std::string& peer, const char* method, const Wires& values) {
  sd_bus_message* made = nullptr;
  sd_bus_message_new_method_call(bus, &made, peer.c_str(), path, interface, method);
  OwnedMessage call(made);
  if (!call || !append_wires(made, values)) return nullptr;
  // The bus isn't to start a program in order to deliver the call.
  if (sd_bus_message_set_auto_start(made, 0) < 0) return nullptr;
  return call;
}

// The bus's thread and the caller's thread share it.
struct Pending {
  Answer answer;
  Event done;
  sd_bus_slot* slot = nullptr;  // sd-bus's handle for the call; only the bus's thread uses it
};

// An answer begins with the result RPC_E_DISCONNECTED, which means that the peer has gone. This result stays after an
// error, or when the message makes no sense. If nobody has the peer's name, the result becomes MK_E_UNAVAILABLE.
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

// Called by sd-bus, in its thread.
int answered(sd_bus_message* m, void* given, sd_bus_error*) {
  Pending& pending = *static_cast<Pending*>(given);
  read_answer(m, pending.answer);
  pending.done.set();
  return 0;
}

// While a thread waits for an answer, its windows are still painted. If the wait is long, the user's keys and clicks
// are thrown away, since they aren't meant for what comes after the wait. All other messages stay in the queue: their
// scripts would run in the middle of the script that has made the call.
void keep_windows_alive(uint32_t waited) {
  MessageQueue& queue = *MessageQueue::of_thread();
  Message m;
  for (int turn = 0; turn < 100 && queue.take_paint(m); ++turn) dispatch_message(m);
  if (waited > input_patience) queue.discard_input();
}

// The time in which the caller waits for one call, from the first try to the end. Meanwhile the thread answers calls
// from other processes. The scripts that run for these may make calls themselves, which are nested.
class Waiting {
 public:
  Waiting() : nested_(count_ > 0) { ++count_; }
  ~Waiting() { --count_; }
  Waiting(const Waiting&) = delete;
  uint32_t waited() const { return tick_count() - start_; }  // milliseconds

  // Waits until the event is set, or for `at_most` milliseconds. False: the call is given up.
  bool until(Event& done, uint32_t at_most = UINT32_MAX) const {
    Apartment& own = *Apartment::of_thread();
    Event* const events[] = {&done, &own.arrived};
    const uint32_t from = tick_count();
    while (bus::available()) {
      // The index of the event that is set, or -1 if neither was in this time.
      const int woken = wait_any(events, std::chrono::milliseconds(look_interval));
      if (woken == 0 || tick_count() - from >= at_most) return true;
      if (woken > 0) own.run_waiting();
      if (!goes_on()) return done.wait(std::chrono::milliseconds(0));  // true if the answer has just come
    }
    return false;
  }

 private:
  // Whether to go on waiting. The application's message filter decides that, if there is one. Without one, the time-out
  // ends the outermost call, and nested calls go on.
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

  static inline thread_local uint32_t count_ = 0;  // how many calls the thread waits for
  const uint32_t start_ = tick_count();
  const bool nested_;
};

// The bus's thread sends the call, while the calling thread waits.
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
  // When the slot is released, sd-bus forgets the call, which may have been given up. Until then `pending` must live,
  // since `answered` uses it.
  bus::post([pending](sd_bus*) { sd_bus_slot_unref(pending->slot); });
  return answer;
}

}  // namespace

const std::shared_ptr<Apartment>& Apartment::of_thread() {
  thread_local const struct Own {  // closes the apartment at the thread's end, while others may still hold it
    std::shared_ptr<Apartment> apartment = std::make_shared<Apartment>();
    ~Own() { apartment->close(); }
  } own;
  return own.apartment;
}

// Wakes the thread in both ways in which it may wait: by the event while it waits for an answer, and by a message while
// it dispatches those. One message is enough for all the work, so an earlier message is taken back.
void Apartment::post(std::function<void()> work) {
  const std::lock_guard lock(mutex_);
  if (closed_) return;
  waiting_.push_back(std::move(work));
  arrived.set();
  queue_->cancel_calls(this);
  queue_->post_call([](void* self) { static_cast<Apartment*>(self)->run_waiting(); }, this);
}

// Each piece of work runs without the lock, since it may post more work.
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

// A peer may be busy for a moment only, so at first the tries follow each other without a pause.
Answer ask(const std::string& peer, const char* method, const std::function<Wires()>& values) {
  const Waiting waiting;
  Event never;  // is never set, so waiting for it takes as long as the pause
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

// Any thread may have set the answer, and be the last to let go of the request. The bus's thread sends it.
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

// Requests need no further check of who sends them: a session bus lets in only the user's own processes.
std::string listen(void (*handler)(std::shared_ptr<Request>)) {
  const auto arrived = [](sd_bus_message* m, void* given, sd_bus_error*) {
    const bool is_request = sd_bus_message_is_method_call(m, interface, nullptr) && sd_bus_message_get_sender(m);
    if (!is_request) return 0;  // sd-bus may look for another handler
    auto request = std::make_shared<Request>(m);
    if (read_wires(m, request->values)) reinterpret_cast<decltype(handler)>(given)(std::move(request));
    else request->answer.result = E_INVALIDARG;
    return 1;  // the message is dealt with
  };
  const char* name = "";
  bus::run([&](sd_bus* bus) {
    sd_bus_add_object(bus, nullptr, path, arrived, reinterpret_cast<void*>(handler));
    sd_bus_get_unique_name(bus, &name);
  });
  return name;
}

}  // namespace kx::com

// Calls of objects in other processes travel as requests over the user's D-Bus. This file declares how requests are
// sent, and how threads answer them. Every method of the bus interface "kx.Automation1" takes a list of values
// (wire.h), and answers with a result and another list. A thread answers while it dispatches messages, or while it
// waits for an answer itself.
#pragma once
#include <deque>
#include <memory>
#include <mutex>

#include "platform/com/bus/wire.h"
#include "platform/message/queue.h"

namespace kx::com {

// A thread with objects that others call. Objects are only ever used on their own thread, so calls are posted to it.
class Apartment {
 public:
  static const std::shared_ptr<Apartment>& of_thread();
  void post(std::function<void()>);  // from any thread; the work is dropped if the apartment's thread has ended
  bool run_waiting();                // runs what was posted; false: there was nothing
  void close();
  Event arrived{/*automatic=*/true};  // something was posted; resets itself when the thread has seen it
  uint32_t held = 0;  // how many of its objects other processes hold; only the thread itself counts them

 private:
  const std::shared_ptr<MessageQueue> queue_ = MessageQueue::of_thread();
  std::mutex mutex_;  // guards what follows
  std::deque<std::function<void()>> waiting_;
  bool closed_ = false;
};

// The answer to a request. Until one arrives, the result says that the other side has gone.
struct Answer {
  HRESULT result = RPC_E_DISCONNECTED;
  Wires values;
  std::string sender;  // the name on the bus of the process that has answered
};
// Calls another process and waits. The result is MK_E_UNAVAILABLE when nobody has the name `peer`, and
// RPC_E_CALL_CANCELED after the thread's time-out. A peer that is busy rejects the call, which is then repeated.
// `values` makes the list anew for each try, since the peer has already released the objects in the old one.
Answer ask(const std::string& peer, const char* method, const std::function<Wires()>& values);
void tell(const std::string& peer, const char* method, Wires);  // doesn't wait for an answer

// A request that has come in. Whoever drops it without an answer tells its sender that the object has gone.
class Request {
 public:
  explicit Request(sd_bus_message*);
  ~Request();
  Request(const Request&) = delete;
  const std::string sender;
  const std::string method;
  Wires values;
  Answer answer;  // is sent when the last owner lets go of the request

 private:
  sd_bus_message* const message_;
};
// From now on this process takes requests: the handler is called with each request, on the bus's thread. Answers the
// process's name on the bus.
std::string listen(void (*handler)(std::shared_ptr<Request>));

}  // namespace kx::com

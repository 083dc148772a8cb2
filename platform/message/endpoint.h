// What every window is before it shows anything: a handle to which any thread can post and send messages, and a
// procedure that gets them in the thread that has made it.
#pragma once
#include <functional>

#include "platform/message/queue.h"

namespace kx {

class Endpoint {
 public:
  using Procedure = std::function<int32_t(const Message&)>;
  static constexpr uint32_t everybody = 0xFFFF;  // as a message's window: the top-level ones of this program

  explicit Endpoint(Procedure, bool top_level = true);
  ~Endpoint();  // in its own thread, also from within its procedure
  Endpoint(const Endpoint&) = delete;
  Endpoint& operator=(const Endpoint&) = delete;
  uint32_t handle() const { return handle_; }

  static bool exists(uint32_t handle);
  static bool is_own(uint32_t handle);  // of the calling thread
  // False, and nothing, when there is no such window. Sending waits for the procedure's answer.
  static bool post(const Message&);
  static std::optional<int32_t> send(const Message&);
  static int32_t deliver(const Message&);  // in the window's thread; 0 when it has gone meanwhile

 private:
  const Procedure procedure_;
  const std::shared_ptr<MessageQueue> queue_ = MessageQueue::of_thread();
  const uint32_t handle_;
};

}  // namespace kx

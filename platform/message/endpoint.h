// Every window is an endpoint, even before it shows anything: a handle to which any thread can post and send messages,
// and a procedure that gets these messages in the thread that has made the window.
#pragma once
#include <functional>

#include "platform/message/queue.h"

namespace kx {

// An object belongs to one window, and lives as long as that window. The static functions find a window by its handle.
class Endpoint {
 public:
  using Procedure = std::function<int32_t(const Message&)>;
  // As the window of a message, it makes a broadcast to all top-level windows.
  static constexpr uint32_t everybody = 0xFFFF;

  explicit Endpoint(Procedure, bool gets_broadcasts = true);
  ~Endpoint();  // only in the thread that has made the object; the window's own procedure may end it
  Endpoint(const Endpoint&) = delete;
  Endpoint& operator=(const Endpoint&) = delete;
  uint32_t handle() const { return handle_; }

  static bool exists(uint32_t handle);
  static bool is_own(uint32_t handle);  // whether the calling thread has made the window
  static bool post(const Message&);     // doesn't wait; false when there is no such window
  // Sends a message, waits for the result of the window's procedure, and answers it. Nothing when there is no such
  // window.
  static std::optional<int32_t> send(const Message&);
  // Runs the procedure. Only for the window's own thread; 0 when the window has gone meanwhile.
  static int32_t deliver(const Message&);

 private:
  const Procedure procedure_;
  const std::shared_ptr<MessageQueue> queue_ = MessageQueue::of_thread();
  const uint32_t handle_;
};

}  // namespace kx

// What every window is before it shows anything: a handle to which any thread can post and send messages, and a
// procedure that gets them in the thread that has made it.
#pragma once
#include <functional>

#include "platform/message/queue.h"

namespace kx {

// An object is one window, and lives as long as it. The static functions know a window by its handle.
class Endpoint {
 public:
  using Procedure = std::function<int32_t(const Message&)>;
  static constexpr uint32_t everybody = 0xFFFF;  // as a message's window: a broadcast to all top-level windows

  explicit Endpoint(Procedure, bool gets_broadcasts = true);
  ~Endpoint();  // only in the thread that has made it; the window's own procedure may do it
  Endpoint(const Endpoint&) = delete;
  Endpoint& operator=(const Endpoint&) = delete;
  uint32_t handle() const { return handle_; }

  static bool exists(uint32_t handle);
  static bool is_own(uint32_t handle);  // whether the calling thread has made the window
  static bool post(const Message&);     // doesn't wait; false when there is no such window
  // Waits for what the window's procedure answers. Nothing when there is no such window.
  static std::optional<int32_t> send(const Message&);
  // Runs the procedure. Only for the window's own thread; 0 when the window has gone meanwhile.
  static int32_t deliver(const Message&);

 private:
  const Procedure procedure_;
  const std::shared_ptr<MessageQueue> queue_ = MessageQueue::of_thread();
  const uint32_t handle_;
};

}  // namespace kx

// The message queue of a thread: posted messages, the request to quit, and timers. It works without any display; one
// that is attached later feeds its input in here.
#pragma once
#include <cstdint>
#include <deque>
#include <map>
#include <memory>
#include <mutex>
#include <optional>

#include "platform/thread/thread.h"

namespace kx {

enum WindowMessage : uint32_t { WM_QUIT = 0x12, WM_TIMER = 0x113, WM_USER = 0x400 };

struct Message {
  uint32_t window = 0;                         // its handle; 0: for the thread itself
  uint32_t message = 0;
  uint64_t wparam = 0;
  int64_t lparam = 0;
  uint32_t time = 0;                           // ticks when it was posted
};

using TimerProc = void (*)(uint32_t window, uint32_t timer, uint32_t time);

class MessageQueue {
 public:
  static const std::shared_ptr<MessageQueue>& of_thread();     // the calling thread's

  // From any thread
  void post(Message);
  void post_call(void (*call)(void*), void* argument);         // runs when the thread dispatches its messages
  void cancel_calls(void* argument);                           // that wait with this argument
  void post_quit(int32_t exit_code);

  // The thread's own. Posted messages come first, then the request to quit, then timers that are due.
  bool peek(Message&, bool remove);
  std::optional<int32_t> take_quit();
  // Until there is a message, or the event is set.
  void wait(Event& other);

  // A timer without a window calls the procedure when its message is dispatched. 0 ms: as often as possible (10 ms).
  uint32_t set_timer(uint32_t window, uint32_t id, uint32_t milliseconds, TimerProc);
  bool kill_timer(uint32_t window, uint32_t id);

 private:
  struct Timer {
    uint32_t interval;
    int64_t due;                               // Clock::elapsed_nano
    TimerProc call;
  };
  bool next_timer(Message&, bool remove);
  std::optional<std::chrono::milliseconds> until_next_timer() const;

  std::mutex mutex_;                           // guards the next three
  std::deque<Message> posted_;
  std::optional<int32_t> quit_;
  Event arrived_;
  std::map<std::pair<uint32_t, uint32_t>, Timer> timers_;      // by window and id; the thread's own
  uint32_t last_timer_ = 0;
};

// Hands a message to its window, or runs what a timer or a posted call asks for.
void dispatch_message(const Message&);

}  // namespace kx

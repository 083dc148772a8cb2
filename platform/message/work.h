// What people do at the screen is numbered, and all work has the number of what it stems from: a script that a click
// runs, its timers and posts, and what other sessions answer. So a question can tell whether somebody waits for it, or
// has gone on to something else.
#pragma once
#include <atomic>
#include <cstdint>
#include <memory>

namespace kx {

class MessageQueue;

// What a key or click asks for by itself. Letters ask for nothing, or half a date would be complained about.
enum class Asks : uint8_t {
  question,    // and for all else that its scripts bring up
  acceptance,  // of the value that is being typed, as Tab does
  nothing
};

struct Deed {
  static Deed begin(Asks);  // the person in front of this thread's windows does something

  uint64_t number = 0;               // one that is newer is higher; 0: nobody has done it
  std::weak_ptr<MessageQueue> by{};  // the thread of the windows in which it was done
  bool presses_nothing = false;      // a key does it that is held, or that belongs to a word for elsewhere
};

// While an object lives, the thread does what stems from a deed. Below it on the stack is the work that waits for this.
class Work {
 public:
  explicit Work(Deed);
  ~Work();
  Work(const Work&) = delete;
  static Work& now();

  // Whether the person has done nothing else since. Work that nobody has asked for mustn't disturb people who may be in
  // the middle of a word.
  static bool is_asked_for(Asks = Asks::question);
  void go_on() { deed = last_within_; }  // after a wait, with what has ended that
  void ask_only_for(Asks);               // what the person has done asks for no more, as Enter in a grid

  Deed deed;
  const uint64_t begun;  // a number as those of deeds
  Work* const outer;     // null for what a thread does outside of all messages and requests

 private:
  Work();
  Deed last_within_;
};

}  // namespace kx

// Who may use a session now. Foreign code calls from threads of its own, and also when the session has ended.
#pragma once
#include "platform/memory/lent.h"

namespace kx {

// Outlives its session, so that the question can always be asked.
struct SessionUse {
  std::atomic<pthread_t> owner{0};  // 0: any thread may run the session
  OneThread host;                   // without an owner: the thread whose call is under way
};

// While this lives, the thread may use the session. False when another thread is at work there; nobody waits.
class SessionTurn {
 public:
  explicit SessionTurn(SessionUse& use) : use_(use) {
    const pthread_t owner = use.owner;
    is_owner_ = owner == ::pthread_self();
    if (!owner) has_entered_ = use.host.enter();
  }
  ~SessionTurn() {
    if (has_entered_) use_.host.leave();
  }
  SessionTurn(const SessionTurn&) = delete;
  SessionTurn& operator=(const SessionTurn&) = delete;
  explicit operator bool() const { return is_owner_ || has_entered_; }

 private:
  SessionUse& use_;
  bool is_owner_;
  bool has_entered_ = false;
};

}  // namespace kx

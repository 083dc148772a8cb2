// Work that waits in a session's queue (runtime/objmgr/sessions/queue.h). It comes from other sessions, from other
// threads, or from the session's own scripts, which post calls to be run later.
#pragma once
#include <atomic>
#include <chrono>
#include <cstdint>
#include <memory>
#include <string>

#include "platform/message/work.h"
#include "platform/text/guid.h"

namespace kx {

struct ObThis;
class OB_OBJECT_BASE;

// A call can lead from one session to others and back to the first. All requests on this way have the same CallId. So a
// session that waits for an answer knows the calls that come from the very call that it has made, and runs these at
// once.
using CallId = Guid;

// Posts of a session to itself that lead to each other. Such a chain may have no end, so it is noted for how long it
// has held up what others have posted, and the end of the session's client.
struct PostChain {
  std::chrono::steady_clock::duration held_up{}, held_up_end{};
};

// Any thread can add a request, and the session's own thread runs it. Whoever queues a request shares it with the
// queue.
class ObRequest {
 public:
  virtual ~ObRequest() = default;
  virtual int32_t execute(ObThis*) = 0;           // answers a QueueStatus; negative: the request has failed
  virtual int32_t abort(ObThis*) { return 0; }    // called when `execute` has thrown a C++ exception
  virtual void cancel(ObThis*) {}                 // called in place of `execute` when the queue is cleared
  virtual bool isSync() const { return false; }   // the sender waits until it is done
  virtual bool isLocal() const { return false; }  // posted by the session itself, not by another one
  virtual bool isReply() const { return false; }  // the answer for which the session waits
  // Ends what the session works for. So it waits until no script runs there, even if a script lets other work in.
  virtual bool isEnd() const { return false; }
  virtual bool asksWindows() const { return false; }  // whether the application may end
  // The object for which something was posted, or that another session destroys (endsTarget). Null for all other
  // requests, and when the object is gone.
  virtual const OB_OBJECT_BASE* target(ObThis*) const { return nullptr; }
  virtual bool endsTarget() const { return false; }
  virtual void markReferences(ObThis*) {}  // tells the collector which objects it holds
  // The function or event that a script has posted, such as "n_export.write". Empty for all other requests.
  virtual std::u16string name(ObThis*) const { return {}; }

  CallId id{};                          // the call to which the request belongs
  Deed deed = Work::now().deed;         // from which it stems
  uint32_t sequence = next_sequence();  // the request's own number; the reply to it has the same
  std::shared_ptr<PostChain> chain;     // that it continues; null: the chain hasn't held up anybody

 private:
  static uint32_t next_sequence() {
    static std::atomic<uint32_t> last{0};
    return ++last;
  }
};
using RequestPtr = std::shared_ptr<ObRequest>;

int32_t ob_add_request(ObThis*, RequestPtr);  // negative when the session takes none any more

}  // namespace kx

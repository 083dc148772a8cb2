// Work for a session that arrives from other sessions, threads, or its own scripts as posted calls.
#pragma once
#include <atomic>
#include <cstdint>
#include <memory>

#include "platform/text/guid.h"

namespace kx {

struct ObThis;
using RequestId = Guid;

// Any thread can add a request, and the session's own thread runs it. Whoever queues a request shares it with the
// queue.
class ObRequest {
 public:
  virtual ~ObRequest() = default;
  virtual int32_t execute(ObThis*) = 0;           // negative: it failed (QueueStatus)
  virtual int32_t abort(ObThis*) { return 0; }    // `execute` has thrown: releases what the request owns
  virtual void cancel(ObThis*) {}                 // the queue was cleared instead of running it
  virtual bool isSync() const { return false; }   // the sender waits until it is done
  virtual bool isLocal() const { return false; }  // posted within this process
  virtual bool isReply() const { return false; }
  virtual void markReferences(ObThis*) {}  // tells the collector which objects it holds

  RequestId id{};                       // of the queue that waits for the reply
  uint32_t sequence = next_sequence();  // by which the reply is recognized

 private:
  static uint32_t next_sequence() {
    static std::atomic<uint32_t> last{0};
    return ++last;
  }
};
using RequestPtr = std::shared_ptr<ObRequest>;

int32_t ob_add_request(ObThis*, RequestPtr);  // negative when the session takes none any more

}  // namespace kx

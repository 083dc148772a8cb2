// Work that reaches a session from its own scripts, from other sessions and from other threads, and the loop in which
// the session's thread does it.
#pragma once
#include <deque>
#include <functional>
#include <mutex>
#include <vector>

#include "platform/file/descriptor.h"
#include "platform/thread/thread.h"
#include "runtime/h/request.h"
#include "runtime/h/session.h"

namespace kx {

// What adding or running a request has come to; negative: it failed.
enum QueueStatus : int32_t {
  queue_done = 0,
  queue_failed = int32_t(0x80004005),        // closed, or another thread's session
  queue_aborted = int32_t(0x80040C70),       // the wait for a reply was broken off
  queue_retry = int32_t(0x80040C60),         // whoever handled a failure wants the request sent again
  queue_nobody_waits = int32_t(0x80040C72),  // for this reply
  queue_idle = 0x40C73                       // there was nothing to do
};

// A way to another process that the session's thread can read itself while it waits for an answer from there.
class ObReceiver {
 public:
  virtual ~ObReceiver() = default;
  // The descriptor that tells when something has arrived; -1: another thread has to read.
  virtual int beginReceiving() = 0;
  virtual void endReceiving(bool arrived) = 0;  // after beginReceiving; adds what has arrived to the queue
};

// Any thread may add requests; the session's own takes them out, in this order: what belongs to a call that is running
// here (nested), synchronous requests, local posts, remote posts. While the session waits for another process, the
// synchronous requests of that process count as nested, too, since it can't answer before it has its own answer.
class ObRequestQueue {
 public:
  // Which requests somebody wants: all, nested ones and local posts, or only nested ones.
  enum Mode { everything = 0, local = 1, nested = 2 };

  // Ends the sleep of the session's thread.
  class Waker {
   public:
    void set();

   private:
    friend ObRequestQueue;
    Event event_{/*automatic=*/true};
    FileDescriptor interrupt_;            // for a thread that waits for a receiver
    std::atomic<bool> receiving_{false};  // the thread waits for a receiver now
  };

  explicit ObRequestQueue(ObThis*);
  ~ObRequestQueue();

  int32_t addRequest(RequestPtr);
  // The same without waking the session's thread. This is for callers that hold a lock which that thread may want. They
  // call wake->set() when the lock is free again.
  int32_t addRequest(RequestPtr, std::shared_ptr<Waker>& wake);
  RequestPtr nextRequest(Mode);
  bool hasRequests(Mode) const;
  // Waits until there is a request of the mode or, unless the mode is nested, a window message. False when nothing can
  // come.
  bool wait(Mode);
  bool isClosed() const;
  void cancelAll();
  void markReferences();  // for the collector

  // Replies: whoever sends a request to another session first calls expectReply() with its sequence number. `link` is
  // the connection that the request goes over; null: the request stays in this process.
  void expectReply(uint32_t sequence, const void* link = nullptr);
  bool replyReady() const;
  int32_t takeReply(RequestPtr& reply);
  void abortWaits(const void* link = nullptr);  // ends the waits that this link hasn't answered; null: all waits
  void abortLastWait();
  // Requests of that caller that wait here become nested ones: the caller waits for them, and this session for the
  // caller. False when there are none.
  bool countAsNested(const RequestId& caller);
  // Names the receiver that can read the replies of that link. Only the session's thread calls this.
  void addReceiver(const void* link, std::weak_ptr<ObReceiver>);
  bool isStuck() const;  // only another thread can end the last wait
  void dropWait();       // removes the last wait, which has been given up

  // Refuses new requests and ends the loop. From another thread it waits for that end.
  int32_t shutDown();
  bool close();                                                   // the same without waiting; false the second time
  void refuseLocalPosts();                                        // the session can't give itself new work any more
  std::shared_ptr<Event> shutDownDone() const { return ended_; }  // to be set when the session's loop has ended

  // Requests that carry this id belong to the call that runs here.
  RequestId getId() const;
  void setId(const RequestId&);
  bool setInOwnLoop(bool);  // whether the session's thread is in ob_run_dispatch_loop; answers what it was before
  // The session's thread runs a message loop that isn't ours: requests announce themselves with a message.
  void setExternalMessageLoop(bool);

 private:
  // A call to another session whose reply hasn't been taken yet.
  struct Wait {
    uint32_t sequence;  // of the request
    const void* link;   // see expectReply()
    RequestPtr reply;   // null until it has come
    bool aborted;
  };
  int32_t addReply(RequestPtr&, std::shared_ptr<Waker>&);
  void signal();    // wakes the session's thread, wherever it waits
  void notify();    // only in a message loop that isn't ours, where a message calls onNotify
  void onNotify();  // does the waiting work
  bool has(Mode) const;
  bool receive();
  std::deque<RequestPtr>::const_iterator ofAwaitedPeer() const;

  ObThis* const session_;
  mutable std::mutex mutex_;  // guards all that follows
  std::deque<RequestPtr> nested_;
  std::deque<RequestPtr> sync_;
  std::deque<RequestPtr> local_;
  std::deque<RequestPtr> remote_;
  std::vector<Wait> waits_;  // one within the other, the innermost last
  RequestId id_;
  bool closed_ = false;
  bool no_local_ = false;                       // see refuseLocalPosts()
  bool in_own_loop_ = false;                    // see setInOwnLoop()
  bool notify_pending_ = false;                 // the message that announces requests is on its way
  std::shared_ptr<class MessageQueue> notify_;  // of the thread with a foreign loop
  const std::shared_ptr<Waker> wake_ = std::make_shared<Waker>();
  const std::shared_ptr<Event> ended_ = std::make_shared<Event>();
  // Only the session's thread uses the receivers.
  std::vector<std::pair<const void*, std::weak_ptr<ObReceiver>>> receivers_;
};

// A request from another process. `link` is the connection that it has come over.
class ObOutsideRequest : public ObRequest {
 public:
  explicit ObOutsideRequest(const void* link) : link(link) {}
  const void* const link;
};

// The answer to a request, with that request's sequence number. An answer from outside counts only if the request has
// gone over the same connection.
class ObDataRequest : public ObOutsideRequest {
 public:
  explicit ObDataRequest(uint32_t answered, const void* link = nullptr) : ObOutsideRequest(link) {
    sequence = answered;
  }
  int32_t execute(ObThis*) override { return queue_failed; }
  bool isSync() const override { return true; }
  bool isReply() const override { return true; }
};

// Pumps window messages between two requests.
class ObDispatchHandler {
 public:
  virtual ~ObDispatchHandler() = default;
  virtual void attach(ObThis* s) { session = s; }
  virtual int32_t pumpOneMessage(bool& got_message, bool& stop) = 0;
  virtual int32_t onIdle() { return 0; }
  virtual bool isDone() const { return false; }  // the loop ends when no request waits any more
  virtual void beforeWait() {}                   // nothing is left to do

 protected:
  ObThis* session = nullptr;
};
// Pumps the message queue of the calling thread.
class FN_DispatchHandler final : public ObDispatchHandler {
 public:
  // With `stop_on_user` the loop ends when a host posts WM_USER to the thread.
  explicit FN_DispatchHandler(bool stop_on_user = false) : stop_on_user_(stop_on_user) {}
  // The loop ends when `done` holds, or when the scripts are halted.
  explicit FN_DispatchHandler(std::function<bool()> done) : done_(std::move(done)) {}
  int32_t pumpOneMessage(bool& got_message, bool& stop) override;
  bool isDone() const override;
  void beforeWait() override;

 private:
  const bool stop_on_user_ = false;
  const std::function<bool()> done_;
};

ObDispatchHandler* ob_set_windows_dispatch_handler(ObThis*, ObDispatchHandler*);  // answers the old one

// ---- The loop (dispatch.cpp). These functions run on the session's own thread.

// Does the session's work until its queue is closed, its handler is done or the thread is asked to quit; with
// `exit_on_idle` only until nothing waits. `local_only`: of the requests, only nested ones and local posts.
int32_t ob_run_dispatch_loop(ObThis*, bool local_only, bool exit_on_idle);
// One request or, if none waits and `allow_pump`, one window message. `more` tells whether there may be another one.
int32_t ob_execute_single_message(ObThis*, bool local_only, bool allow_pump, bool& more);
// For natives that work for long: runs what is posted, typed or due. False when their script is ending.
bool ob_run_waiting_work(ObThis*);
// Waits for the reply, and runs only nested requests meanwhile. `from` is the thread that is to answer. By it, threads
// that wait for each other in a ring are noticed. Of two such threads, one then runs the other's call while it waits.
// In a larger ring, a thread whose request hasn't been begun gets queue_aborted.
int32_t ob_wait_for_reply(ObThis*, RequestPtr& reply, pthread_t from = 0);
// Hands a synchronous request over with `send`, and waits for its reply.
int32_t ob_send_and_wait(ObThis*, ObRequest&, const std::function<int32_t()>& send, RequestPtr& reply, pthread_t from,
                         const void* link = nullptr);
RequestId ob_get_queue_id(ObThis*);
void ob_set_external_message_loop(ObThis*, bool on);

// ---- A session on a thread of its own (dispatch.cpp)

// With `thread`, the caller has to join the new thread.
int32_t ob_activate_session(ObThis*, std::jthread* thread = nullptr);
// Ends its loop; with `destroy` the thread then destroys the session. From another thread it waits for the end.
int32_t ob_deactivate_session(ObThis*, bool destroy);
void ob_join_session_threads();  // of sessions that have ended or are ending

}  // namespace kx

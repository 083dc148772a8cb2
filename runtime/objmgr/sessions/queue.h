// The requests that wait for a session, and the loop in which the session's thread carries them out.
//
// A request is synchronous if its sender waits for the reply; otherwise it is a post. A session that waits for a reply
// still carries out nested requests: these come from the very call that it has made, which couldn't end otherwise.
#pragma once
#include <deque>
#include <functional>
#include <mutex>
#include <vector>

#include "platform/file/descriptor.h"
#include "platform/thread/thread.h"
#include "runtime/model/request.h"
#include "runtime/model/session.h"

namespace kx {

struct WaitingMessages;

// How adding a request, running one or waiting for a reply has ended. A negative number is a failure.
enum QueueStatus : int32_t {
  queue_done = 0,
  queue_failed = int32_t(0x80004005),        // the queue is closed, or the calling thread doesn't own the session
  queue_aborted = int32_t(0x80040C70),       // the wait for a reply was broken off
  queue_retry = int32_t(0x80040C60),         // the request has failed, but a script has asked to send it once more
  queue_nobody_waits = int32_t(0x80040C72),  // a reply has come for which nobody waits any more
  queue_idle = 0x40C73                       // there was nothing to do
};

// A connection to another process. While the session's thread waits for a reply that comes over it, that thread can
// read from the connection itself, which saves a switch to another thread.
class ObReceiver {
 public:
  virtual ~ObReceiver() = default;
  // The descriptor that tells when something has arrived; -1: another thread has to read.
  virtual int beginReceiving() = 0;
  virtual void endReceiving(bool arrived) = 0;  // after beginReceiving; adds what has arrived to the queue
};

// Any thread may add requests; only the session's own thread takes them out. Nested requests come first, then the other
// synchronous ones, then what the session has posted itself (local posts), and the posts of others (remote posts) last.
// But local posts that go on leading to others hold up the remote ones only for a time. Then the oldest comes first.
//
// Before a script destroys an object from outside, the object does what was posted to it earlier. The request for its
// end steps aside, and comes next when such a post has ended or lets other work in.
//
// While the session waits for another process, all synchronous requests of that process, and of all its servers if it
// is a client, count as nested: they may need the replies before the awaited one can come.
class ObRequestQueue {
 public:
  // Which requests are taken out.
  enum Mode {
    everything = 0,
    local = 1,  // nested ones and local posts
    nested = 2  // only nested ones
  };

  // Ends the sleep of the session's thread.
  class Waker {
   public:
    void set();

   private:
    friend ObRequestQueue;
    Event event_{/*automatic=*/true};
    std::atomic<bool> receiving_{false};  // the thread sleeps until an ObReceiver has something to read
    FileDescriptor interrupt_;            // writing to it ends that sleep, too
  };

  explicit ObRequestQueue(ObThis*);
  ~ObRequestQueue();

  int32_t addRequest(RequestPtr);
  // The same without waking the session's thread. This is for callers that hold a lock which that thread may want. They
  // call wake->set() when the lock is free again.
  int32_t addRequest(RequestPtr, std::shared_ptr<Waker>& wake);
  RequestPtr nextRequest(Mode);  // takes it out; null when there is none
  bool hasRemotePosts() const;
  // What the session posts to itself from now on continues that chain. Answers the one before.
  std::shared_ptr<PostChain> follow(std::shared_ptr<PostChain>);
  // A post of that chain has run for this long while remote ones waited.
  void addHoldUp(PostChain&, std::chrono::steady_clock::duration);
  bool hasRequests(Mode) const;
  // Takes out the first post that came before `end` to the object that this request destroys. Null when there is none.
  RequestPtr takePostBefore(const ObRequest& end);
  // Takes out the first post of others to a proxy of that link; null when there is none.
  RequestPtr takePostVia(const class ObInterfaceBase&);
  void stepAside(RequestPtr);            // it comes next again, as soon as everything is taken
  void comeBack(const RequestPtr& end);  // if it has stepped aside, it comes next as a nested one
  // Whether a script that waits here may need the answer to the request, which then can't wait for the script's end.
  bool isAwaited(const ObRequest&) const;
  RequestPtr takeQuestion();  // the request that asks the windows, also if posts come before it
  // Waits until there is a request of the mode or, unless the mode is nested, a window message. False if the queue is
  // closed, so that nothing can come.
  bool wait(Mode);
  bool isIdle() const { return idle_; }  // the thread sleeps there, and what ends its sleep can be a window message
  bool isClosed() const;
  void cancelAll(Mode = everything);  // takes them out: none is executed, each one is cancelled
  void markReferences();              // tells the collector which objects the requests hold
  std::vector<RequestPtr> waiting() const;

  // ---- Replies. Before a request is sent, expectReply() notes that the session waits for the reply to it. While it
  // waits it may carry out a request that waits in turn. So there can be several waits, and the last one has to end
  // first.

  // `sequence`: of the request. `link`: the connection over which it is sent; null: it stays in this process.
  void expectReply(uint32_t sequence, const void* link = nullptr);
  // The last wait is over. A reply has to wait for the nested requests that have come before it: scripts then see the
  // same order as the other side.
  bool replyReady() const;
  int32_t takeReply(RequestPtr& reply);         // removes the last wait; queue_aborted if it was broken off
  void dropWait();                              // removes the last wait, which has been given up
  void abortWaits(const void* link = nullptr);  // ends the waits that this link hasn't answered; null: all waits
  void abortLastWait();
  // Whether the session's thread can do nothing but sleep until another thread brings the reply to its last request.
  bool canOnlySleep() const;
  // The requests of that call which wait here become nested ones, although this session hasn't made the call. So it can
  // carry them out while it waits itself. False when there are none. `from_outside`: only those of other processes.
  bool letIn(const CallId&, bool from_outside = false);
  void giveUp(uint32_t sequence);            // takes out the request of that number, so that it is never begun
  bool hasWaiting(uint32_t sequence) const;  // the request of that number hasn't been begun
  uint32_t awaited() const;                  // the number of the request for whose reply the session's thread waits
  bool isToEnd(const CallId&) const;  // what that call wants of this session, and waits for, is the end of an object
  // Names the receiver that can read the replies of that link. Only the session's thread calls this.
  void addReceiver(const void* link, std::weak_ptr<ObReceiver>);

  // ---- The end

  // Refuses new requests and ends the loop. From another thread it waits for that end.
  int32_t shutDown();
  bool close();                                                   // the same without waiting; false the second time
  void refuseLocalPosts();                                        // the session can't give itself new work any more
  std::shared_ptr<Event> shutDownDone() const { return ended_; }  // to be set when the session's loop has ended

  // ---- The state of the session's thread

  // The call that runs here. Requests with the same id are nested.
  CallId getId() const;
  void setId(const CallId&);
  bool setInOwnLoop(bool);  // whether the session's thread is in ob_run_dispatch_loop; answers what it was before
  // The session's thread runs a message loop that isn't ours: requests announce themselves with a message.
  void setExternalMessageLoop(bool);

 private:
  struct Wait {  // see expectReply()
    uint32_t sequence;
    const void* link;
    CallId call;           // that waits
    RequestPtr reply;      // null until it has come
    bool aborted;          // no reply will come
    size_t waits_for = 0;  // so many nested requests have come before the reply, and are still to run
  };
  int32_t addReply(RequestPtr&, std::shared_ptr<Waker>&);
  void signal();    // wakes the session's thread, wherever it waits
  void notify();    // only in a message loop that isn't ours, where a message calls onNotify
  void onNotify();  // does the waiting work
  bool has(Mode) const;
  bool receive();
  bool isLetIn(const RequestPtr&) const;
  std::deque<RequestPtr>::const_iterator firstOfAwaitedProcess() const;
  std::deque<RequestPtr>::const_iterator firstRemotePost() const;
  bool isRemotePostDue() const;

  ObThis* const session_;
  std::atomic<bool> idle_{false};
  mutable std::mutex mutex_;  // guards all that follows
  std::deque<RequestPtr> nested_;
  std::deque<RequestPtr> aside_;  // have stepped aside, the last one first
  std::deque<RequestPtr> sync_;
  std::deque<RequestPtr> local_;
  std::deque<RequestPtr> remote_;
  std::vector<Wait> waits_;  // one within the other, the innermost last
  CallId id_;
  bool closed_ = false;
  bool no_local_ = false;                       // see refuseLocalPosts()
  bool in_own_loop_ = false;                    // see setInOwnLoop()
  bool notify_pending_ = false;                 // the message that announces requests is on its way
  std::shared_ptr<PostChain> chain_;            // see follow()
  std::shared_ptr<class MessageQueue> notify_;  // where that message goes; null unless a foreign loop runs
  const std::shared_ptr<Waker> wake_ = std::make_shared<Waker>();
  const std::shared_ptr<Event> ended_ = std::make_shared<Event>();
  // Only the session's thread uses the receivers.
  std::vector<std::pair<const void*, std::weak_ptr<ObReceiver>>> receivers_;
};

// A request from another process. `link` is the connection that it has come over.
class ObOutsideRequest : public ObRequest {
 public:
  explicit ObOutsideRequest(const void* link, bool is_from_server = false)
      : link(link), is_from_server(is_from_server) {}
  const void* const link;
  const bool is_from_server;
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

// Gives the session's loop window messages between two requests, and says when the loop is to end.
class ObDispatchHandler {
 public:
  virtual ~ObDispatchHandler() = default;
  void attach(ObThis* s) { session = s; }  // null: the session has another handler now
  // Takes one message, if need be only of `waiting`, and carries it out. `got_message`: there was one. `stop`: the
  // message has asked the loop to end.
  virtual void pumpOneMessage(bool& got_message, bool& stop, WaitingMessages* waiting) = 0;
  virtual bool isDone() const { return false; }  // true: the loop is to end as soon as no request waits
  virtual void beforeWait() {}                   // the loop is about to wait until there is something to do

 protected:
  ObThis* session = nullptr;
};
// Takes the window messages of the calling thread.
class FN_DispatchHandler final : public ObDispatchHandler {
 public:
  // With `stop_on_user` the loop ends when a host posts WM_USER to the thread.
  explicit FN_DispatchHandler(bool stop_on_user = false) : stop_on_user_(stop_on_user) {}
  // The loop ends when `done` holds, or when the scripts are halted.
  explicit FN_DispatchHandler(std::function<bool()> done) : done_(std::move(done)) {}
  void pumpOneMessage(bool& got_message, bool& stop, WaitingMessages* waiting) override;
  bool isDone() const override;
  void beforeWait() override;

 private:
  const bool stop_on_user_ = false;
  const std::function<bool()> done_;
};

ObDispatchHandler* ob_set_windows_dispatch_handler(ObThis*, ObDispatchHandler*);  // answers the old one

// ---- The loop (dispatch.cpp). These functions run on the session's own thread.

enum class DispatchLoop {
  until_closed,     // or until the session's handler is done or the thread is asked to quit
  until_idle,       // until nothing waits
  until_local_idle  // the same, but of the requests it takes only nested ones and local posts
};
// Carries out requests and window messages. Also ends after a request that has failed, and answers its QueueStatus.
int32_t ob_run_dispatch_loop(ObThis*, DispatchLoop = DispatchLoop::until_closed);
// Carries out one request or, if none waits and `allow_pump` is set, one window message. `more` tells whether there may
// be something else to do at once. A script that lets in what waits, and then goes on, calls this in a loop with the
// window messages that wait at its beginning; requests also run if they come by others.
int32_t ob_execute_single_message(ObThis*, bool allow_pump, bool& more, WaitingMessages* waiting = nullptr);
// For natives that work for long: carries out requests and window messages that wait, so that windows stay alive. False
// when the native's own script is ending.
bool run_waiting_work(ObThis*);
// Waits for the reply to the last request, and carries out only nested requests meanwhile. `from` is the thread that is
// to answer; 0 if it is in another process. By it, threads that wait for each other in a ring are noticed. Of two such
// threads, one then runs the other's call while it waits. In a larger ring, a thread whose request hasn't been begun
// gets queue_aborted.
int32_t ob_wait_for_reply(ObThis*, RequestPtr& reply, pthread_t from = 0);
// Sends a synchronous request by calling `send`, and waits for its reply. `from` is as above, `link` as in
// expectReply().
int32_t send_and_wait(ObThis*, ObRequest&, const std::function<int32_t()>& send, RequestPtr& reply, pthread_t from,
                      const void* link = nullptr);
CallId ob_get_queue_id(ObThis*);  // the call that runs in the session: its requests to other sessions get this id
void ob_set_external_message_loop(ObThis*, bool on);

// ---- A session on a thread of its own (dispatch.cpp)

// With `thread`, the caller has to join the new thread.
int32_t ob_activate_session(ObThis*, std::jthread* thread = nullptr);
// Ends its loop; with `destroy` the thread then destroys the session. From another thread it waits for the end.
int32_t ob_deactivate_session(ObThis*, bool destroy);
void join_session_threads();  // of sessions that have ended or are ending

}  // namespace kx

#include "runtime/objmgr/sessions/queue.h"

#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "platform/trace/levels.h"
#include "runtime/distrib/distrib.h"
#include "runtime/engine/engine.h"
#include "runtime/objmgr/sessions/process.h"
#include "runtime/objmgr/sessions/sessions.h"
#include "platform/message/queue.h"

namespace kx {

// The connection over which the request or reply has come; null: it is from this process.
static const void* link_of(const ObRequest& request) {
  const auto* const outside = dynamic_cast<const ObOutsideRequest*>(&request);
  return outside ? outside->link : nullptr;
}

static void trace(ObThis* s, const ObRequest& request, const char16_t* what) {
  if (!s->debug_trace.on(debug_requests)) return;
  s->debug_trace.write(debug_requests, u"Queue(%08X) %s: (%08X)", uint32_t(uintptr_t(s)), std::u16string_view(what),
                       uint32_t(uintptr_t(&request)));
}

ObRequestQueue::ObRequestQueue(ObThis* s) : session_(s), id_(new_guid()) {}

ObRequestQueue::~ObRequestQueue() {
  {
    std::lock_guard lock(mutex_);
    closed_ = true;
  }
  cancelAll();
  setExternalMessageLoop(false);
}

// ---- Adding

int32_t ObRequestQueue::addRequest(RequestPtr request) {
  std::shared_ptr<Waker> wake;
  const int32_t status = addRequest(std::move(request), wake);
  if (wake) wake->set();  // by now the session may have done its work and be gone
  return status;
}

// Gives a reply to the innermost call that waits for it. The lock is held, so a reply that nobody wants stays with
// whoever has brought it: its end may lead back here.
int32_t ObRequestQueue::addReply(RequestPtr& reply, std::shared_ptr<Waker>& wake) {
  trace(session_, *reply, u"Got Reply");
  const void* const link = link_of(*reply);
  const auto waiting = std::find_if(waits_.rbegin(), waits_.rend(), [&](const Wait& w) {
    return w.sequence == reply->sequence && w.link == link && !w.reply;
  });
  if (waiting == waits_.rend()) return queue_nobody_waits;
  waiting->reply = std::move(reply);
  waiting->aborted = false;
  waiting->waits_for = nested_.size() + size_t(std::ranges::count_if(sync_, [this](auto& r) { return isLetIn(r); }));
  wake = wake_;
  notify();
  return queue_done;
}

int32_t ObRequestQueue::addRequest(RequestPtr request, std::shared_ptr<Waker>& wake) {
  {
    std::lock_guard lock(mutex_);
    if (closed_) {
      trace(session_, *request, u"Ignoring Request");
      return queue_failed;
    }
    if (request->isReply()) return addReply(request, wake);
    if (no_local_ && request->isLocal()) return queue_failed;
    std::deque<RequestPtr>* list = nullptr;
    if (request->isSync()) {
      // With this id, the request belongs to the very call that waits here for another session, which has called this
      // one in turn. What runs here meanwhile for somebody else doesn't count: he may have had his answer already.
      const bool is_nested = request->id == (waits_.empty() ? id_ : waits_.back().call);
      list = is_nested ? &nested_ : &sync_;
      trace(session_, *request, is_nested ? u"Add NESTED Request" : u"Add SYNC Request");
    } else {
      list = request->isLocal() ? &local_ : &remote_;
      if (request->isLocal()) request->chain = chain_;
      trace(session_, *request, request->isLocal() ? u"Add Local ASYNC Request" : u"Add Remote ASYNC Request");
    }

    // If the sender is on this session's own thread, it can't wait until the thread takes the request out. So the
    // request runs right away, without the lock.
    const bool runs_now = list == &sync_ && on_owner_thread(session_) && !link_of(*request);
    if (!runs_now) {
      list->push_back(std::move(request));
      wake = wake_;
      notify();
      return queue_done;
    }
  }
  const ThreadBinding binding(session_);
  return request->execute(session_);
}

// Tells the session's thread that there is something new. It may wait for the queue, or be in a message loop that isn't
// ours and only hears messages. `signal` and `notify` are called with the lock held: once it is free, the session may
// have done its work and be gone.
void ObRequestQueue::signal() {
  wake_->set();
  notify();
}

void ObRequestQueue::notify() {
  if (in_own_loop_ || !notify_) return;
  if (notify_pending_) return;
  notify_pending_ = true;
  notify_->post_call([](void* queue) { static_cast<ObRequestQueue*>(queue)->onNotify(); }, this);
}

void ObRequestQueue::onNotify() {
  {
    std::lock_guard lock(mutex_);
    notify_pending_ = false;  // what comes from now on announces itself anew
    // The thread is in our own loop after all, which does the work. A second loop inside could take the message that is
    // to end the first.
    if (in_own_loop_) return;
  }
  const ThreadBinding binding(session_);
  ob_run_dispatch_loop(session_, DispatchLoop::until_idle);
}

void ObRequestQueue::setExternalMessageLoop(bool on) {
  if (!on_owner_thread(session_)) return;
  if (on) bind_to_thread(session_);
  std::lock_guard lock(mutex_);
  if (!on && notify_pending_) notify_->cancel_calls(this);
  notify_ = on ? MessageQueue::of_thread() : nullptr;
  notify_pending_ = false;
}

// ---- Taking

// Whether this session waits for the process from which the request has come or, as its client, for any other one.
bool ObRequestQueue::isLetIn(const RequestPtr& request) const {
  const auto* const outside = dynamic_cast<const ObOutsideRequest*>(request.get());
  return outside && std::ranges::any_of(waits_, [outside](const Wait& wait) {
           return wait.link && (outside->is_from_server || wait.link == outside->link);
         });
}

std::deque<RequestPtr>::const_iterator ObRequestQueue::firstOfAwaitedProcess() const {
  return std::ranges::find_if(sync_, [this](const RequestPtr& request) { return isLetIn(request); });
}

// The numbers begin anew some day.
static bool is_older(const ObRequest& one, const ObRequest& other) {
  return int32_t(one.sequence - other.sequence) < 0;
}

// The first post of others that can run now; the end of the list when there is none.
std::deque<RequestPtr>::const_iterator ObRequestQueue::firstRemotePost() const {
  if (!nesting_level(session_)) return remote_.begin();
  return std::ranges::find_if(remote_, [](const RequestPtr& request) { return !request->isEnd(); });
}

// Whether the first remote post comes before the local ones: it is older, and all of them belong to chains that have
// held up others for long enough. An end waits anew, so that what a client's last posts lead to is still done.
bool ObRequestQueue::isRemotePostDue() const {
  constexpr std::chrono::seconds longest_hold_up{5};
  const auto first = firstRemotePost();
  if (first == remote_.end() || !is_older(**first, *local_.front())) return false;
  const auto time = (*first)->isEnd() ? &PostChain::held_up_end : &PostChain::held_up;
  return std::ranges::all_of(
      local_, [&](const RequestPtr& post) { return post->chain && (*post->chain).*time >= longest_hold_up; });
}

bool ObRequestQueue::hasRemotePosts() const {
  std::lock_guard lock(mutex_);
  return !remote_.empty();
}

std::shared_ptr<PostChain> ObRequestQueue::follow(std::shared_ptr<PostChain> chain) {
  std::lock_guard lock(mutex_);
  return std::exchange(chain_, std::move(chain));
}

void ObRequestQueue::addHoldUp(PostChain& chain, std::chrono::steady_clock::duration time) {
  std::lock_guard lock(mutex_);
  const auto first = firstRemotePost();
  const bool is_end = first == remote_.end() || (*first)->isEnd();
  (is_end ? chain.held_up_end : chain.held_up) += time;
}

static RequestPtr take_first(std::deque<RequestPtr>& list, auto is_wanted) {
  const auto found = std::ranges::find_if(list, is_wanted);
  if (found == list.end()) return nullptr;
  const RequestPtr request = *found;
  list.erase(found);
  return request;
}

RequestPtr ObRequestQueue::takePostBefore(const ObRequest& end) {
  const OB_OBJECT_BASE* const object = end.endsTarget() ? end.target(session_) : nullptr;
  if (!object) return nullptr;
  std::lock_guard lock(mutex_);
  const auto is_before = [&](const RequestPtr& post) {
    return is_older(*post, end) && post->target(session_) == object;
  };
  const RequestPtr own = take_first(local_, is_before);
  return own ? own : take_first(remote_, is_before);
}

RequestPtr ObRequestQueue::takePostVia(const ObInterfaceBase& link) {
  std::lock_guard lock(mutex_);
  return take_first(remote_, [&](const RequestPtr& post) {
    const auto* const proxy = dynamic_cast<const OB_OBJECT_REMOTE*>(post->target(session_));
    return proxy && proxy->getRemoteInterface().get() == &link;
  });
}

bool ObRequestQueue::isAwaited(const ObRequest& request) const {
  const auto* const outside = dynamic_cast<const ObOutsideRequest*>(&request);
  std::lock_guard lock(mutex_);
  return !outside || outside->is_from_server || std::ranges::find(waits_, request.id, &Wait::call) != waits_.end();
}

void ObRequestQueue::stepAside(RequestPtr request) {
  std::lock_guard lock(mutex_);
  aside_.push_front(std::move(request));
}

void ObRequestQueue::comeBack(const RequestPtr& end) {
  std::lock_guard lock(mutex_);
  if (std::erase(aside_, end)) nested_.push_front(end);
}

RequestPtr ObRequestQueue::takeQuestion() {
  std::lock_guard lock(mutex_);
  return take_first(remote_, [](const RequestPtr& request) { return request->asksWindows(); });
}

bool ObRequestQueue::has(Mode mode) const {
  if (!nested_.empty()) return true;
  if (mode == nested) return firstOfAwaitedProcess() != sync_.end();
  if (!local_.empty()) return true;
  return mode == everything && (!aside_.empty() || !sync_.empty() || firstRemotePost() != remote_.end());
}

bool ObRequestQueue::hasRequests(Mode mode) const {
  std::lock_guard lock(mutex_);
  return has(mode);
}

RequestPtr ObRequestQueue::nextRequest(Mode mode) {
  std::lock_guard lock(mutex_);
  if (!has(mode)) return nullptr;
  if (!waits_.empty() && waits_.back().waits_for) --waits_.back().waits_for;
  if (mode == nested) {  // a process that is awaited gets its turns in the order in which it has asked
    const auto found = firstOfAwaitedProcess();
    if (found != sync_.end() && (nested_.empty() || is_older(**found, *nested_.front()))) {
      const RequestPtr request = *found;
      sync_.erase(found);
      trace(session_, *request, u"Returning SYNC request");
      return request;
    }
  }
  std::deque<RequestPtr>* from = &remote_;
  if (!nested_.empty()) from = &nested_;
  else if (mode == everything && !aside_.empty()) from = &aside_;
  else if (mode == everything && !sync_.empty()) from = &sync_;
  else if (!local_.empty() && !(mode == everything && isRemotePostDue())) from = &local_;
  const auto first = from == &remote_ ? firstRemotePost() : from->cbegin();
  RequestPtr request = *first;
  from->erase(first);
  if (from == &nested_) trace(session_, *request, u"Returning NESTED request");
  else if (from == &sync_ || from == &aside_) trace(session_, *request, u"Returning SYNC request");
  else if (from == &local_) trace(session_, *request, u"Returning Local ASYNC request");
  else trace(session_, *request, u"Returning Remote ASYNC request");
  return request;
}

bool ObRequestQueue::wait(Mode mode) {
  {
    std::lock_guard lock(mutex_);
    if (has(mode)) return true;
    if (closed_) return false;
  }
  if (mode != nested) {
    idle_ = true;
    MessageQueue::of_thread()->wait(wake_->event_);  // also for window messages
    idle_ = false;
    return true;
  }
  if (!receive()) wake_->event_.wait();
  return true;
}

void ObRequestQueue::Waker::set() {
  constexpr uint64_t one = 1;
  event_.set();
  if (receiving_) (void)!::write(interrupt_.get(), &one, sizeof one);
}

void ObRequestQueue::addReceiver(const void* link, std::weak_ptr<ObReceiver> receiver) {
  std::erase_if(receivers_, [link](const auto& known) { return known.first == link || known.second.expired(); });
  receivers_.emplace_back(link, std::move(receiver));
}

// False when only another thread can read there.
bool ObRequestQueue::receive() {
  const void* link = nullptr;
  {
    std::lock_guard lock(mutex_);
    if (!waits_.empty()) link = waits_.back().link;
  }
  const auto found = std::ranges::find(receivers_, link, [](const auto& known) { return known.first; });  // by its link
  const std::shared_ptr<ObReceiver> receiver = found == receivers_.end() ? nullptr : found->second.lock();
  if (!receiver) return false;

  // The thread waits for the connection and for requests from elsewhere, which write to `interrupt`.
  FileDescriptor& interrupt = wake_->interrupt_;
  if (!interrupt) interrupt = FileDescriptor(::eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK));
  if (!interrupt) return false;
  const int descriptor = receiver->beginReceiving();
  if (descriptor < 0) return false;
  pollfd ends[] = {{descriptor, POLLIN, 0}, {interrupt.get(), POLLIN, 0}};
  wake_->receiving_ = true;
  // Asked only now: what came before `receiving_` was set hasn't written to `interrupt`, and poll() would miss it.
  if (canOnlySleep())
    while (::poll(ends, std::size(ends), -1) < 0 && errno == EINTR) {}
  wake_->receiving_ = false;
  uint64_t count;
  if (ends[1].revents) (void)!::read(interrupt.get(), &count, sizeof count);
  receiver->endReceiving(ends[0].revents != 0);
  return true;
}

bool ObRequestQueue::isClosed() const {
  std::lock_guard lock(mutex_);
  return closed_;
}

void ObRequestQueue::cancelAll(Mode mode) {
  while (const RequestPtr request = nextRequest(mode)) {
    trace(session_, *request, u"Cancel Request");
    if (const auto& session = session_->links->session_object) session->tellDropped(*request);
    request->cancel(session_);
  }
}

std::vector<RequestPtr> ObRequestQueue::waiting() const {
  std::vector<RequestPtr> all;
  std::lock_guard lock(mutex_);
  for (const auto* list : {&nested_, &aside_, &sync_, &local_, &remote_})
    all.insert(all.end(), list->begin(), list->end());
  return all;
}

void ObRequestQueue::markReferences() {
  for (const RequestPtr& request : waiting()) request->markReferences(session_);
}

// ---- Replies

void ObRequestQueue::expectReply(uint32_t sequence, const void* link) {
  std::lock_guard lock(mutex_);
  waits_.push_back({sequence, link, id_, nullptr, false});
}

bool ObRequestQueue::replyReady() const {
  std::lock_guard lock(mutex_);
  if (waits_.empty()) return false;
  const Wait& last = waits_.back();
  return last.aborted || (last.reply && !(last.waits_for && has(nested)));
}

int32_t ObRequestQueue::takeReply(RequestPtr& reply) {
  std::lock_guard lock(mutex_);
  if (waits_.empty()) return queue_failed;
  Wait& last = waits_.back();
  const bool aborted = last.aborted;
  if (!last.reply && !aborted) return queue_failed;
  reply = std::move(last.reply);
  waits_.pop_back();
  return aborted ? queue_aborted : queue_done;
}

void ObRequestQueue::dropWait() {
  std::lock_guard lock(mutex_);
  if (!waits_.empty()) waits_.pop_back();
}

void ObRequestQueue::abortWaits(const void* link) {
  std::lock_guard lock(mutex_);
  for (Wait& wait : waits_) {
    const bool is_lost = wait.link == link && !wait.reply;
    if (!link || is_lost) wait.aborted = true;
  }
  signal();
}

void ObRequestQueue::abortLastWait() {
  std::lock_guard lock(mutex_);
  if (!waits_.empty() && !waits_.back().reply) waits_.back().aborted = true;
  signal();
}

bool ObRequestQueue::letIn(const CallId& call, bool from_outside) {
  std::lock_guard lock(mutex_);
  if (sync_.empty()) return false;

  // Moves the call's requests after all others, and from there to the nested ones.
  const auto is_other = [&](const RequestPtr& request) {
    return request->id != call || (from_outside && !link_of(*request));
  };
  const auto first_of_call = std::stable_partition(sync_.begin(), sync_.end(), is_other);
  if (first_of_call == sync_.end()) return false;
  nested_.insert(nested_.end(), first_of_call, sync_.end());
  sync_.erase(first_of_call, sync_.end());
  signal();
  return true;
}

void ObRequestQueue::giveUp(uint32_t sequence) {
  RequestPtr given_up;  // ends after the lock is released
  std::lock_guard lock(mutex_);
  given_up = take_first(sync_, [&](const RequestPtr& request) { return request->sequence == sequence; });
}

bool ObRequestQueue::hasWaiting(uint32_t sequence) const {
  std::lock_guard lock(mutex_);
  return std::ranges::find(sync_, sequence, &ObRequest::sequence) != sync_.end();
}

uint32_t ObRequestQueue::awaited() const {
  std::lock_guard lock(mutex_);
  return waits_.empty() ? 0 : waits_.back().sequence;
}

bool ObRequestQueue::isToEnd(const CallId& call) const {
  std::lock_guard lock(mutex_);
  return std::ranges::any_of(sync_, [&](const auto& request) { return request->id == call && request->endsTarget(); });
}

bool ObRequestQueue::canOnlySleep() const {
  std::lock_guard lock(mutex_);
  if (closed_ || has(nested)) return false;
  if (waits_.empty()) return false;
  return !waits_.back().reply && !waits_.back().aborted;
}

// ---- Ending

bool ObRequestQueue::close() {
  std::lock_guard lock(mutex_);
  if (closed_) return false;
  closed_ = true;
  session_->debug_trace.write(debug_requests, u"Queue(%08X) Shutting Down...", uint32_t(uintptr_t(session_)));
  signal();
  return true;
}

void ObRequestQueue::refuseLocalPosts() {
  std::lock_guard lock(mutex_);
  no_local_ = true;
}

int32_t ObRequestQueue::shutDown() {
  const bool own_thread = on_owner_thread(session_);
  const std::shared_ptr<Event> ended = ended_;
  if (!close()) return queue_failed;
  if (!own_thread) ended->wait();  // by then the session may be gone
  return queue_done;
}

CallId ObRequestQueue::getId() const {
  std::lock_guard lock(mutex_);
  return id_;
}
void ObRequestQueue::setId(const CallId& id) {
  std::lock_guard lock(mutex_);
  id_ = id;
}
bool ObRequestQueue::setInOwnLoop(bool on) {
  std::lock_guard lock(mutex_);
  const bool before = std::exchange(in_own_loop_, on);
  if (notify_ && has(everything)) signal();  // for requests that have come since the loop last looked
  return before;
}

int32_t ob_add_request(ObThis* s, RequestPtr request) {
  const int32_t status = s->request_queue->addRequest(request);
  if (status != queue_failed || !request->isLocal()) return status;
  const auto& session = s->links->session_object;
  if (!tell_refused_post(s, request->name(s)) && session) session->tellDropped(*request);
  return status;
}
CallId ob_get_queue_id(ObThis* s) { return s->request_queue->getId(); }
void ob_set_external_message_loop(ObThis* s, bool on) { s->request_queue->setExternalMessageLoop(on); }

}  // namespace kx

#include "platform/message/work.h"

#include <algorithm>

#include "platform/message/queue.h"

namespace kx {

static std::atomic<uint64_t> last_number = 0;  // of all threads
static thread_local Work* innermost = nullptr;

// The numbers in between are for work that asks for less, and so is older than the deed itself.
Deed Deed::begin(Asks asks) {
  constexpr uint64_t step = uint64_t(Asks::nothing) + 1;
  const std::shared_ptr<MessageQueue>& queue = MessageQueue::of_thread();
  queue->newest_deed = last_number += step;
  queue->last_done = queue->ticks();
  return {queue->newest_deed - uint64_t(asks), queue};
}

Work::Work() : begun(0), outer(nullptr) { innermost = this; }

Work::Work(Deed of) : deed(std::move(of)), begun(++last_number), outer(&now()) {
  if (!deed.number) deed.by = MessageQueue::of_thread();  // whoever works here is disturbed by it
  innermost = this;
}

Work::~Work() {
  innermost = outer;
  if (outer) outer->last_within_ = std::move(deed);
}

void Work::ask_only_for(Asks what) {
  if (const auto by = deed.by.lock()) deed.number = std::min(deed.number, by->newest_deed - uint64_t(what));
}

Work& Work::now() {
  static thread_local Work outermost;
  return innermost ? *innermost : outermost;
}

// Another session's thread may work for the person, who hasn't done anything in that thread's own windows.
bool Work::is_asked_for(Asks what) {
  const Deed& deed = now().deed;
  const auto is_newest = [&](const MessageQueue& queue) { return deed.number + uint64_t(what) >= queue.newest_deed; };
  const std::shared_ptr<MessageQueue> by = deed.by.lock();
  return is_newest(*MessageQueue::of_thread()) && (!by || is_newest(*by));
}

}  // namespace kx

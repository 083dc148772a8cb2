#include "features/components/host/endings.h"

#include <algorithm>
#include <utility>

#include "platform/thread/thread.h"

namespace kx::components {

// Never destroyed: a thread whose work hangs lasts until the process ends.
Endings& endings() {
  static auto* const all = new Endings;
  return *all;
}

std::future<void> Endings::add(std::function<void()> work) {
  const auto entry = std::make_shared<Entry>();
  entry->work = std::move(work);
  std::future<void> done = entry->promise.get_future();
  const auto run = [this, entry](std::stop_token) {
    // The objects that the work holds end with it, on this thread.
    std::exchange(entry->work, nullptr)();
    const std::lock_guard lock(mutex_);
    entry->done = true;
    entry->promise.set_value();
  };
  forget_ended();
  std::unique_lock lock(mutex_);
  try {
    entry->thread = start_thread("end", run);
    all_.push_back(entry);
  } catch (const std::system_error&) {
    lock.unlock();
    run({});
  }
  return done;
}

// A thread that has done its work still has its entry, so it is joined here, or it would have to join itself.
void Endings::forget_ended() {
  std::list<std::shared_ptr<Entry>> ended;
  {
    const std::lock_guard lock(mutex_);
    for (auto at = all_.begin(); at != all_.end();) {
      const auto one = at++;
      if ((*one)->done) ended.splice(ended.end(), all_, one);
    }
  }
  for (const auto& one : ended) one->thread.join();
}

bool Endings::all_done() {
  const std::lock_guard lock(mutex_);
  return std::ranges::all_of(all_, [](const auto& work) { return work->done; });
}

}  // namespace kx::components

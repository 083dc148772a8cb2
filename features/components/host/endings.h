// The end of objects runs scripts: kxm_component_deactivate and destructors. One that takes long, or waits for a
// database, mustn't hold up others. So objects end on threads of their own, unless a client's call ends them.
#pragma once
#include <atomic>
#include <functional>
#include <future>
#include <list>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

namespace kx::components {

class Endings {
 public:
  // Runs the work on a thread of its own, or on this one if there are no more threads.
  std::future<void> add(std::function<void()> work);
  bool all_done();
  std::atomic<bool> lost_work = false;  // a last script was halted, for which nobody waits

 private:
  struct Entry {
    std::function<void()> work;
    bool done = false;
    std::promise<void> promise;
    std::jthread thread;
  };
  void forget_ended();

  std::mutex mutex_;
  std::list<std::shared_ptr<Entry>> all_;
};
Endings& endings();  // of this process

}  // namespace kx::components

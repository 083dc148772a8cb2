// The end of objects runs scripts: kxm_component_deactivate and destructors. One that takes long, or waits for a
// database, mustn't hold up others. So objects end on threads of their own, unless a client's call ends them.
#pragma once
#include <pthread.h>

#include <atomic>
#include <functional>
#include <future>
#include <list>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

namespace kx {
class WatchedSessions;
}

namespace kx::components {

class Endings {
 public:
  // Runs the work on a thread of its own, or on this one if there are no more threads. `awaited`: a client has asked
  // for it, so its scripts may take as long as they like, until the host itself ends.
  std::future<void> add(std::function<void()> work, bool awaited = false);
  bool all_done();
  // To be called every second: halts scripts for which nobody waits and that have run for too long.
  void hurry();
  std::atomic<bool> lost_work = false;  // a last script was halted, for which nobody waits

 private:
  struct Entry {
    std::function<void()> work;
    bool awaited = false;
    bool done = false;
    std::promise<void> promise;
    pthread_t id = 0;
    std::jthread thread;
  };
  void forget_ended();

  std::mutex mutex_;
  std::list<std::shared_ptr<Entry>> all_;
};
Endings& endings();  // of this process

WatchedSessions& object_sessions();  // those of all objects of the process

}  // namespace kx::components

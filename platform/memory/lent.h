// What programs in C get in place of our objects: numbers in the form of pointers. Each number is given only once, and
// none is an address. So if a program passes anything else, or the number of an object that has ended, nothing is
// found.
#pragma once
#include <pthread.h>

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <unordered_map>

namespace kx {

uintptr_t new_lent_number();

// `Handle` is the type that C programs know, of which there are only pointers: FNRuntime, for example.
template <class Handle>
Handle* new_lent_handle() {
  return reinterpret_cast<Handle*>(new_lent_number());
}

// A lock for an object that C programs use. One thread at a time holds it, and may take it again meanwhile. Other
// threads don't wait, but are refused.
class OneThread {
 public:
  bool enter() {
    const pthread_t self = ::pthread_self();
    if (thread_.load(std::memory_order_relaxed) != self) {  // only this thread can have stored its own id
      pthread_t nobody = 0;
      if (!thread_.compare_exchange_strong(nobody, self)) return false;
    }
    ++depth_;
    return true;
  }
  void leave() {
    --depth_;
    if (!depth_) thread_.store(0, std::memory_order_release);
  }

 private:
  std::atomic<pthread_t> thread_ = 0;
  uint32_t depth_ = 0;
};

// The objects behind the handles, for all threads. Whoever has found an object keeps it until he lets go, even
// when its handle has ended.
template <class Handle, class Object>
class LentObjects {
 public:
  Handle* add(std::shared_ptr<Object> object) {
    Handle* const handle = new_lent_handle<Handle>();
    const std::lock_guard lock(mutex_);
    objects_[handle] = std::move(object);
    return handle;
  }
  std::shared_ptr<Object> find(const Handle* handle) const {
    const std::lock_guard lock(mutex_);
    const auto found = objects_.find(handle);
    if (found == objects_.end()) return nullptr;
    return found->second;
  }
  // From now on the handle finds nothing. Answers the handle's object; null if there is none.
  std::shared_ptr<Object> end(const Handle* handle) {
    const std::lock_guard lock(mutex_);
    const auto entry = objects_.extract(handle);
    if (!entry) return nullptr;
    return std::move(entry.mapped());
  }
  template <class Condition>
  bool any(Condition&& holds) const {
    const std::lock_guard lock(mutex_);
    return std::ranges::any_of(objects_, [&](const auto& entry) { return holds(*entry.second); });
  }

 private:
  mutable std::mutex mutex_;
  std::unordered_map<const Handle*, std::shared_ptr<Object>> objects_;
};

}  // namespace kx

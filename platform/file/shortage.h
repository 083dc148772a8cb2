// What is open for a moment only, and has no way to tell of a failure, must work in a process that has used up its file
// descriptors, too: loading ICU, finding a name in a folder.
#pragma once
#include <dlfcn.h>
#include <pthread.h>
#include <unistd.h>

#include <cerrno>

namespace kx {

inline bool is_shortage(int error) { return error == EMFILE || error == ENFILE; }

// Waits while `work` runs on a thread with a table of descriptors of its own, empty but for the standard three. So it
// can neither use nor leave an open file, and it must not throw. Where there is no such thread to be had, it doesn't
// run.
template <class Work>
void with_own_descriptors(Work work) {
  const auto body = [](void* given) -> void* {
    if (::close_range(STDERR_FILENO + 1, ~0u, CLOSE_RANGE_UNSHARE) == 0) (*static_cast<Work*>(given))();
    return nullptr;
  };
  pthread_t thread;
  if (::pthread_create(&thread, nullptr, body, &work) == 0) ::pthread_join(thread, nullptr);
}

// Answers what `attempt` does, which is false after a failure. If that was for want of a descriptor, there is a second
// attempt.
template <class Attempt>
auto despite_shortage(Attempt attempt) {
  auto result = attempt();
  if (!result && errno == EMFILE) with_own_descriptors([&] { result = attempt(); });
  return result;
}

// The loader doesn't say in errno why it failed.
inline void* open_needed_library(const char* file) {
  void* library = ::dlopen(file, RTLD_LAZY);
  if (!library) with_own_descriptors([&] { library = ::dlopen(file, RTLD_LAZY); });
  return library;
}

}  // namespace kx

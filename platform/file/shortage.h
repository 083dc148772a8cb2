// Some files are open for a moment only, in functions that have no way to tell of a failure: to load ICU, or to find a
// name in a folder. Here they can be opened even if the process has used up its file descriptors.
#pragma once
#include <dlfcn.h>
#include <pthread.h>
#include <unistd.h>

#include <cerrno>

namespace kx {

// Whether the process, or the whole system, has no descriptor left.
inline bool is_shortage(int error) { return error == EMFILE || error == ENFILE; }

// Runs `work` on a thread with a table of descriptors of its own, empty but for the standard three, and waits for its
// end. So `work` can neither use the process's open files nor leave it one, and it must not throw. If the system has no
// such thread to give, `work` doesn't run.
template <class Work>
void with_own_descriptors(Work work) {
  const auto body = [](void* given) -> void* {
    // Gives the thread a copy of the table, and closes all but the standard three there.
    if (::close_range(STDERR_FILENO + 1, /*last=*/~0u, CLOSE_RANGE_UNSHARE) == 0) (*static_cast<Work*>(given))();
    return nullptr;
  };
  pthread_t thread;
  if (::pthread_create(&thread, nullptr, body, &work) == 0) ::pthread_join(thread, nullptr);
}

// Answers what `attempt` does, which is false after a failure. If the process had no file descriptor left, there is a
// second attempt with a new table. That wouldn't help when the whole system has none left.
template <class Attempt>
auto despite_shortage(Attempt attempt) {
  auto result = attempt();
  if (!result && errno == EMFILE) with_own_descriptors([&] { result = attempt(); });
  return result;
}

// Every failure gets a second attempt here, since dlopen doesn't set errno.
inline void* open_needed_library(const char* file) {
  void* library = ::dlopen(file, RTLD_LAZY);
  if (!library) with_own_descriptors([&] { library = ::dlopen(file, RTLD_LAZY); });
  return library;
}

}  // namespace kx

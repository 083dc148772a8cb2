#include "platform/memory/reserve.h"

#include <malloc.h>
#include <pthread.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <mutex>
#include <new>
#include <thread>
#include <utility>

namespace kx {
namespace {

// The reserve lies in pieces, since one error uses up a part of what it gets, and the next may come before anything is
// freed. Each has more than a megabyte, which is what malloc asks the system for when memory gets short. The pieces
// take addresses only.
constexpr int most_pieces = 8;
size_t piece_bytes = 1280 << 10;

void* take_addresses(size_t bytes) {
  void* const taken = ::mmap(nullptr, bytes, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
  if (taken == MAP_FAILED) return nullptr;
  return taken;
}

std::mutex lock;
void* pieces[most_pieces];
std::atomic<int> held = 0;
std::atomic<int> wanted = 0;  // as many as there was room for at the start
thread_local bool emergency = false;
thread_local bool takes_much = false;
bool are_short = false;

// False when the reserve is used up.
bool give_a_piece() {
  const std::lock_guard guard(lock);
  if (held == 0) return false;
  --held;
  ::munmap(pieces[held], piece_bytes);
  return true;
}

// Puts by so many pieces, but only when there is as much again besides: what a greedy script has left is needed for
// telling it so.
void fill_up(int count) {
  const std::lock_guard guard(lock);
  while (held < count) {
    const size_t all = piece_bytes * size_t(2 * count - held);
    void* const probe = take_addresses(all);
    if (!probe) return;
    ::munmap(probe, all);
    pieces[held] = take_addresses(piece_bytes);
    if (!pieces[held]) return;
    ++held;
  }
}

void put_by_again() {
  if (held < wanted) fill_up(wanted);
}

// In a server the others soon give back what they have taken, or fail. Who takes little himself waits for that; false
// when he has done so for long enough.
bool wait_for_others() {
  using Clock = std::chrono::steady_clock;
  constexpr std::chrono::milliseconds patience{10'000};
  constexpr std::chrono::milliseconds pause{5};
  constexpr std::chrono::milliseconds calm{100};  // after this long, the next wait begins anew
  thread_local Clock::time_point begun;
  thread_local Clock::time_point last;
  if (!are_short || takes_much) return false;
  const Clock::time_point now = Clock::now();
  if (now - last > calm) begun = now;
  if (now - begun > patience) return false;
  std::this_thread::sleep_for(pause);
  last = Clock::now();
  return true;
}

std::new_handler earlier;

// C++ calls this when `new` finds no memory, and tries again when it returns.
void when_new_fails() {
  if (emergency && give_a_piece()) return;
  if (wait_for_others()) return;
  if (!earlier) throw std::bad_alloc();
  earlier();
}

// Whether scripts must do without more memory. Half of the reserve is enough, but in a server what others have given
// back is for those who need little.
bool is_reserve_low() {
  put_by_again();
  const int enough = are_short ? wanted.load() : wanted / 2;
  return held < enough;
}

// Memory for a script. Only in an emergency may it use up the reserve.
template <class Allocate>
void* for_scripts(size_t taken, Allocate&& allocate) {
  takes_much = taken > piece_bytes;
  while (true) {
    const bool may_try = emergency || held == wanted || !is_reserve_low();
    if (may_try) {
      if (void* const memory = allocate()) return memory;
    }
    if (emergency && give_a_piece()) continue;
    if (!wait_for_others()) throw std::bad_alloc();
  }
}

}  // namespace

size_t resident_memory() {
  size_t pages = 0;
  if (std::FILE* const file = std::fopen("/proc/self/statm", "re")) {
    if (std::fscanf(file, "%*u %zu", &pages) != 1) pages = 0;
    std::fclose(file);
  }
  return pages * size_t(sysconf(_SC_PAGESIZE));
}

MemoryEmergency::MemoryEmergency(bool is_one) : before_(emergency) { emergency = is_one; }
MemoryEmergency::~MemoryEmergency() {
  const bool is_over = emergency && !before_;
  emergency = before_;
  if (is_over) put_by_again();
}

bool memory_is_short() { return emergency || held < wanted; }

void put_memory_by() {
  static const bool once = [] {
    earlier = std::set_new_handler(when_new_fails);
    fill_up(most_pieces);
    wanted = held.load();
    return true;
  }();
  (void)once;
}

void keep_freed_memory() {
  mallopt(M_MMAP_THRESHOLD, 32 << 20);
  mallopt(M_TRIM_THRESHOLD, 128 << 20);
}

bool addresses_are_short() { return are_short; }

void fit_into_limit() {
  constexpr size_t stack_bytes = 1 << 20;
  rlimit limit{};
  if (::getrlimit(RLIMIT_AS, &limit) != 0 || limit.rlim_cur == RLIM_INFINITY) return;
  are_short = true;
  piece_bytes = std::max(piece_bytes, limit.rlim_cur / 128 >> 16 << 16);  // whole pages
  mallopt(M_ARENA_MAX, 1);
  mallopt(M_MMAP_THRESHOLD, 128 << 10);
  mallopt(M_TRIM_THRESHOLD, 128 << 10);
  pthread_attr_t threads;
  pthread_attr_init(&threads);
  pthread_attr_setstacksize(&threads, stack_bytes);
  pthread_setattr_default_np(&threads);
  pthread_attr_destroy(&threads);
}

// For what takes memory by itself, such as a thread: gives up pieces of the reserve until so much fits.
bool make_room(size_t bytes) {
  do {
    put_by_again();
    while (held > wanted / 2) {
      if (void* const probe = take_addresses(bytes)) {
        ::munmap(probe, bytes);
        return true;
      }
      give_a_piece();
    }
  } while (wait_for_others());
  return false;
}

// Sanitizers allocate by themselves. The C library's memory is then never set up, and threads that ask for it crash.
void give_back_memory() {
#ifndef KX_SANITIZED
  constexpr size_t much = 16 << 20;
  const struct mallinfo2 now = ::mallinfo2();
  if (resident_memory() < now.uordblks + now.hblkhd + much) return;
  ::malloc_trim(0);
#endif
}

void* allocate_for_scripts(size_t bytes, size_t taken) {
  return for_scripts(taken + bytes, [&] { return std::malloc(bytes); });
}

void* resize_for_scripts(void* block, size_t bytes, size_t taken) {
  return for_scripts(taken + bytes, [&] { return std::realloc(block, bytes); });
}

}  // namespace kx

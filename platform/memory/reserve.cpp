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

// The reserve is made of pieces, and an emergency gets one piece at a time, since the next emergency may come before
// any memory is freed. Each piece has more than a megabyte, which is what malloc asks the system for when memory gets
// short. The pieces are only addresses without memory behind them. Giving a piece up makes room under a limit of the
// address space.
constexpr int most_pieces = 8;
size_t piece_bytes = 1280 << 10;  // 1.25 MB

void* take_addresses(size_t bytes) {
  void* const taken = ::mmap(nullptr, bytes, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
  if (taken == MAP_FAILED) return nullptr;
  return taken;
}

std::mutex lock;  // guards the pieces
void* pieces[most_pieces];
std::atomic<int> held = 0;             // how many pieces there are now
std::atomic<int> wanted = 0;           // how many pieces there was room for at the start
thread_local bool emergency = false;   // this thread may use up the reserve
thread_local bool takes_much = false;  // the script that allocates on this thread has more than a piece
bool address_space_limited = false;    // use_memory_sparingly has found a limit

// False when the reserve is used up.
bool give_a_piece() {
  const std::lock_guard guard(lock);
  if (held == 0) return false;
  --held;
  ::munmap(pieces[held], piece_bytes);
  return true;
}

// Fills the reserve up to `count` pieces, but only while there is room for another `count` pieces besides. If a greedy
// script has left less room, the little that there is stays free for telling people about the script's error.
void fill_up(int count) {
  const std::lock_guard guard(lock);
  while (held < count) {
    const int missing = count - held;
    const size_t all = piece_bytes * size_t(missing + count);
    void* const probe = take_addresses(all);  // taken only to see whether there is so much room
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

// In a server with a limited address space, the other calls soon give back what they have taken, or fail. A caller who
// has taken little himself waits a moment for that, and then tries again. False when waiting is of no use, or no
// longer.
bool wait_for_others() {
  using Clock = std::chrono::steady_clock;
  constexpr std::chrono::milliseconds patience{10'000};
  constexpr std::chrono::milliseconds pause{5};
  constexpr std::chrono::milliseconds calm{100};  // after this long, the next wait begins anew
  thread_local Clock::time_point begun;           // when this wait began; it goes on over many calls
  thread_local Clock::time_point last;
  if (!address_space_limited || takes_much) return false;
  const Clock::time_point now = Clock::now();
  if (now - last > calm) begun = now;
  if (now - begun > patience) return false;
  std::this_thread::sleep_for(pause);
  last = Clock::now();
  return true;
}

std::new_handler earlier_handler;  // the one that the program had before ours

// C++ calls this when `new` finds no memory, and tries again when it returns.
void when_new_fails() {
  if (emergency && give_a_piece()) return;
  if (wait_for_others()) return;
  if (!earlier_handler) throw std::bad_alloc();
  earlier_handler();
}

// Whether scripts must do without more memory. Usually scripts may go on while half of the reserve is there. With a
// limited address space, the whole reserve must be there, since the memory that others have given back is meant for
// callers who need little.
bool is_reserve_low() {
  put_by_again();
  const int enough = address_space_limited ? wanted.load() : wanted / 2;
  return held < enough;
}

// Gets memory for a script; `taken` is what the script has together with this. Only in an emergency may the script use
// up the reserve.
template <class Allocate>
void* for_scripts(size_t taken, Allocate&& allocate) {
  takes_much = taken > piece_bytes;
  while (true) {
    const bool may_try = emergency || held == wanted || !is_reserve_low();  // usually the reserve is whole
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
    // Takes the second number; the first one counts addresses.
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
  static const bool once = [] {  // runs in the first call only
    earlier_handler = std::set_new_handler(when_new_fails);
    fill_up(most_pieces);
    wanted = held.load();
    return true;
  }();
  (void)once;
}

void keep_freed_memory() {
  mallopt(M_MMAP_THRESHOLD, 32 << 20);   // bytes: only larger blocks go back to the system when they are freed
  mallopt(M_TRIM_THRESHOLD, 128 << 20);  // bytes: as much may lie free at the end of the heap
}

bool addresses_are_short() { return address_space_limited; }

void use_memory_sparingly() {
  mallopt(M_ARENA_MAX, int(std::thread::hardware_concurrency()));  // heaps; else there could be eight for each core
  rlimit limit{};
  if (::getrlimit(RLIMIT_AS, &limit) != 0 || limit.rlim_cur == RLIM_INFINITY) return;
  address_space_limited = true;
  const size_t whole_reserve = limit.rlim_cur / 16;
  piece_bytes = std::max(piece_bytes, whole_reserve / most_pieces >> 16 << 16);  // in steps of 64 KB, so in whole pages
  mallopt(M_ARENA_MAX, 1);                                                       // all threads share one heap
  // The C library's usual values, in bytes. Once they are set, the library no longer raises them by itself.
  mallopt(M_MMAP_THRESHOLD, 128 << 10);
  mallopt(M_TRIM_THRESHOLD, 128 << 10);
  constexpr size_t stack_bytes = 1 << 20;
  pthread_attr_t threads;
  pthread_attr_init(&threads);
  pthread_attr_setstacksize(&threads, stack_bytes);
  pthread_setattr_default_np(&threads);
  pthread_attr_destroy(&threads);
  put_memory_by();  // else the first who needs room would wait for others
}

// Gives up at most half of the reserve's pieces until there is room for so many bytes. The caller then takes these
// bytes from the system himself.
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

// Sanitizers allocate by themselves. The C library's own heap is then never set up, and threads that ask about it
// crash.
void give_back_memory() {
#ifndef KX_SANITIZED
  constexpr size_t much = 16 << 20;  // bytes
  const struct mallinfo2 now = ::mallinfo2();
  const size_t in_use = now.uordblks + now.hblkhd;  // blocks in the heap, and those that have their own pages
  if (resident_memory() < in_use + much) return;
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

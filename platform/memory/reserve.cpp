#include "platform/memory/reserve.h"

#include <malloc.h>

#include <atomic>
#include <cstdlib>
#include <mutex>
#include <new>
#include <utility>

namespace kx {
namespace {

// Pieces, since one error uses up a part of what it gets, and the next may come before anything is freed. malloc itself
// asks the system for a megabyte at a time when memory gets short. They are never written, so they take addresses only.
constexpr size_t piece_bytes = 1280 << 10;
constexpr int most_pieces = 8;

std::mutex lock;
void* pieces[most_pieces];
std::atomic<int> held = 0, wanted = 0;  // as many as there was room for at the start
thread_local bool emergency = false;

bool give_a_piece() {
  const std::lock_guard guard(lock);
  if (!held) return false;
  std::free(pieces[--held]);
  return true;
}

// Only when there is as much again besides: what a greedy script has left is needed for telling it so.
void fill_up(int count) {
  const std::lock_guard guard(lock);
  while (held < count) {
    void* const probe = std::malloc(piece_bytes * size_t(2 * count - held));
    std::free(probe);
    if (!probe || !(pieces[held] = std::malloc(piece_bytes))) return;
    ++held;
  }
}

void put_by_again() {
  if (held < wanted) fill_up(wanted);
}

std::new_handler earlier;

void when_new_fails() {
  if (emergency && give_a_piece()) return;
  if (!earlier) throw std::bad_alloc();
  earlier();
}

template <class Allocate>
void* for_scripts(Allocate&& allocate) {
  if (!emergency && held < wanted) {
    put_by_again();
    if (held < wanted / 2) throw std::bad_alloc();
  }
  for (;;) {
    if (void* const memory = allocate()) return memory;
    if (!emergency || !give_a_piece()) throw std::bad_alloc();
  }
}

}  // namespace

MemoryEmergency::MemoryEmergency(bool is_one) : before_(std::exchange(emergency, is_one)) {}
MemoryEmergency::~MemoryEmergency() {
  if (std::exchange(emergency, before_) && !before_) put_by_again();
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

void* allocate_for_scripts(size_t bytes) {
  return for_scripts([&] { return std::malloc(bytes); });
}

void* resize_for_scripts(void* block, size_t bytes) {
  return for_scripts([&] { return std::realloc(block, bytes); });
}

}  // namespace kx

// The table of handles. A handle has the index of a slot in its lower 20 bits. The 11 bits above are the slot's
// generation, which changes each time the slot is used anew, so an old handle finds nothing. The slot knows the kind of
// its object. Lookups take no lock.
#include "platform/memory/memory.h"
#include "platform/memory/lent.h"

#include <atomic>
#include <deque>
#include <stdexcept>

namespace kx {
namespace {

constexpr uint32_t index_bits = 20;
constexpr uint32_t index_mask = (1u << index_bits) - 1;
constexpr uint32_t generation_step = 1u << index_bits;
constexpr uint32_t generation_mask = 0x7FFFFFFF & ~index_mask;  // without the top bit, since handles are positive
constexpr uint32_t chunk_size = 1024;                           // slots

struct Slot {
  std::atomic<uint32_t> handle = 0;  // the handle that is valid now, or 0
  std::atomic<HandleKind> kind = {};
  std::atomic<void*> object = nullptr;
  uint32_t generation = generation_step;
};

// Slots are made in chunks, which never move or go.
struct Table {
  std::atomic<Slot*> chunks[(1u << index_bits) / chunk_size] = {};
  std::mutex mutex;           // guards `used`, `free` and all changes of slots
  uint32_t used = 0;          // how many slots have ever been used
  std::deque<uint32_t> free;  // the indexes of freed slots; the first one was freed first
};

// Never destroyed: handles may be freed while the process ends.
Table& all_handles() {
  static Table* const table = new Table;
  return *table;
}

// Null when there has never been such a slot.
Slot* slot_of(Table& table, uint32_t handle) {
  const uint32_t index = handle & index_mask;
  Slot* chunk = table.chunks[index / chunk_size].load(std::memory_order_acquire);
  if (!chunk) return nullptr;
  return chunk + index % chunk_size;
}

// The index for a new handle. Freed slots wait until there are many of them, so that generations last long and a stale
// handle isn't soon taken for a new one.
uint32_t take_index(Table& table) {
  const bool is_full = table.used > index_mask;
  const bool takes_freed = table.free.size() >= chunk_size || (is_full && !table.free.empty());
  if (takes_freed) {
    const uint32_t index = table.free.front();
    table.free.pop_front();
    return index;
  }
  if (is_full) throw std::length_error("no handles are left");
  if (table.used % chunk_size == 0)
    table.chunks[table.used / chunk_size].store(new Slot[chunk_size], std::memory_order_release);
  const uint32_t index = table.used;
  ++table.used;
  return index;
}

}  // namespace

uint32_t handle_create(HandleKind kind, void* object) {
  if (!object) return 0;
  Table& table = all_handles();
  std::lock_guard lock(table.mutex);
  const uint32_t index = take_index(table);
  Slot* slot = slot_of(table, index);
  const uint32_t handle = slot->generation | index;
  slot->kind.store(kind, std::memory_order_release);
  slot->object.store(object, std::memory_order_release);
  slot->handle.store(handle, std::memory_order_release);  // stored last, since the handle is found from now on
  return handle;
}

void* handle_find(HandleKind kind, uint32_t handle) noexcept {
  const Slot* slot = slot_of(all_handles(), handle);
  if (!handle || !slot || slot->handle.load(std::memory_order_acquire) != handle) return nullptr;
  if (slot->kind.load(std::memory_order_acquire) != kind) return nullptr;
  void* object = slot->object.load(std::memory_order_acquire);
  // The slot may have been given to another object in between.
  if (slot->handle.load(std::memory_order_acquire) != handle) return nullptr;
  return object;
}

void* handle_free(HandleKind kind, uint32_t handle) noexcept {
  Table& table = all_handles();
  std::lock_guard lock(table.mutex);
  void* object = handle_find(kind, handle);
  if (!object) return nullptr;
  Slot* slot = slot_of(table, handle);
  slot->handle.store(0, std::memory_order_release);
  slot->generation = (slot->generation + generation_step) & generation_mask;
  // With 0, the first slot would have the handle 0, which means none.
  if (!slot->generation) slot->generation = generation_step;
  table.free.push_back(handle & index_mask);
  return object;
}

// These numbers (lent.h) are multiples of 16, as the addresses of most objects are. But they lie between all addresses
// that a program can have and all addresses of the kernel.
uintptr_t new_lent_number() {
  static std::atomic<uintptr_t> last = uintptr_t(1) << 62;
  return last += 16;
}

}  // namespace kx

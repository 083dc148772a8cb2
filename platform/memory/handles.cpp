// The table of handles: a handle is 11 bits generation and 20 bits index, the slot knows the kind.
// Lookups take no lock.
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
constexpr uint32_t generation_mask = 0x7FFFFFFF & ~index_mask;
constexpr uint32_t chunk_size = 1024;

struct Slot {
  std::atomic<uint32_t> handle = 0;  // the handle that is valid now, or 0
  std::atomic<HandleKind> kind = {};
  std::atomic<void*> object = nullptr;
  uint32_t generation = generation_step;
};

struct Table {
  std::atomic<Slot*> chunks[(1u << index_bits) / chunk_size] = {};
  std::mutex mutex;  // guards what follows and all changes of slots
  uint32_t used = 0;
  std::deque<uint32_t> free;
};

// Never destroyed: handles may be freed while the process ends.
Table& table() {
  static Table* const the_table = new Table;
  return *the_table;
}

Slot* slot_of(Table& t, uint32_t handle) {
  const uint32_t index = handle & index_mask;
  Slot* chunk = t.chunks[index / chunk_size].load(std::memory_order_acquire);
  if (!chunk) return nullptr;
  return chunk + index % chunk_size;
}

// Freed slots wait in line, so that a stale handle is not soon taken for a new one.
uint32_t take_index(Table& t) {
  const bool is_full = t.used > index_mask;
  const bool takes_freed = t.free.size() >= chunk_size || (is_full && !t.free.empty());
  if (takes_freed) {
    const uint32_t index = t.free.front();
    t.free.pop_front();
    return index;
  }
  if (is_full) throw std::length_error("no handles are left");
  if (t.used % chunk_size == 0) t.chunks[t.used / chunk_size].store(new Slot[chunk_size], std::memory_order_release);
  const uint32_t index = t.used;
  ++t.used;
  return index;
}

}  // namespace

uint32_t handle_create(HandleKind kind, void* object) {
  if (!object) return 0;
  Table& t = table();
  std::lock_guard lock(t.mutex);
  const uint32_t index = take_index(t);
  Slot* slot = slot_of(t, index);
  const uint32_t handle = slot->generation | index;
  slot->kind.store(kind, std::memory_order_release);
  slot->object.store(object, std::memory_order_release);
  slot->handle.store(handle, std::memory_order_release);
  return handle;
}

void* handle_find(HandleKind kind, uint32_t handle) noexcept {
  const Slot* slot = slot_of(table(), handle);
  if (!handle || !slot || slot->handle.load(std::memory_order_acquire) != handle) return nullptr;
  if (slot->kind.load(std::memory_order_acquire) != kind) return nullptr;
  void* object = slot->object.load(std::memory_order_acquire);
  // The slot may have been given to another object in between.
  if (slot->handle.load(std::memory_order_acquire) != handle) return nullptr;
  return object;
}

void* handle_free(HandleKind kind, uint32_t handle) noexcept {
  Table& t = table();
  std::lock_guard lock(t.mutex);
  void* object = handle_find(kind, handle);
  if (!object) return nullptr;
  Slot* slot = slot_of(t, handle);
  slot->handle.store(0, std::memory_order_release);
  slot->generation = (slot->generation + generation_step) & generation_mask;
  if (!slot->generation) slot->generation = generation_step;
  t.free.push_back(handle & index_mask);
  return object;
}

// These numbers lie between the addresses that a program can have and those of the kernel.
uintptr_t new_lent_number() {
  static std::atomic<uintptr_t> last = uintptr_t(1) << 62;
  return last += 16;
}

}  // namespace kx

// Memory of script values and groups (pools and sub-pools), and the process-wide table of 32-bit handles.
#pragma once
#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

namespace kx {

struct PoolStats {
  uint64_t blocks = 0;     // blocks in use
  uint64_t allocated = 0;  // bytes those blocks can hold
  uint64_t total = 0;      // bytes taken from the system
};

class SubPool;

// The head of a run: a piece of memory that is cut into blocks of one size, or holds a single large block. pool.cpp
// tells more.
struct alignas(16) PoolRun {
  SubPool* owner;
  int32_t size_class;            // the number of the blocks' size; -1: the run holds one large block
  uint32_t live;                 // how many blocks are in use, or in the owner's `recent_`
  PoolRun *previous, *next;      // in one of the owner's lists
  struct PoolHeader* free_list;  // free blocks that were used before
  char* unused;                  // from here to `end`, no block was handed out yet
  char* end;
};

// Stands in front of each block.
struct PoolHeader {
  static constexpr uint64_t one_owner = uint64_t(1) << 48;  // adds one to the owners in `size`
  PoolRun* run;
  uint64_t size;  // the bytes asked for, and from bit 48 on the number of further owners
  size_t bytes() const { return size & (one_owner - 1); }
  bool shared() const { return size >= one_owner; }
  // A free block has the address of the next free block where its contents were.
  PoolHeader*& next() { return *reinterpret_cast<PoolHeader**>(this + 1); }
};

// Blocks that belong together: each can be freed alone, or all at once with the sub-pool. Only one thread at a time may
// use a sub-pool, unless it was made `locked`; then any thread may allocate, resize and free its blocks.
class SubPool {
 public:
  SubPool(uint32_t id, std::string name, bool locked);
  ~SubPool() { clear(); }
  SubPool(const SubPool&) = delete;
  SubPool& operator=(const SubPool&) = delete;

  void* alloc(size_t bytes);                // aligned to 16 bytes, not zeroed; std::bad_alloc when exhausted
  char16_t* dup(std::u16string_view text);  // a copy with a terminating NUL
  void* dup(const void* data, size_t bytes);
  // Saves copying a block whose contents nobody changes from then on: answers the block itself, which then has one more
  // owner. Each owner frees the block, and gets a block of his own by resizing it. A block that can't be shared, such
  // as one of another sub-pool, is copied.
  void* share(void* block);
  void clear() noexcept;  // frees every block

  uint32_t id() const { return id_; }  // names the sub-pool in traces
  const std::string& name() const { return name_; }
  PoolStats stats() const;

 private:
  friend void pool_free(void*) noexcept;
  friend void* pool_resize(void*, size_t);
  friend void* pool_resize_slow(void*, size_t);
  static constexpr int class_count = 24;       // sizes of blocks, up to 1,024 bytes
  static constexpr uint32_t most_recent = 15;  // blocks of each size

  std::unique_lock<std::mutex> guard() const;  // takes the lock if the sub-pool is `locked`
  void* alloc_slow(size_t bytes);
  void free_slow(PoolHeader* block) noexcept;
  PoolHeader* take_block(size_t bytes);
  void give_block(PoolHeader* block) noexcept;
  void* resize_block(void* block, size_t bytes);
  PoolHeader* add_large(size_t bytes);
  void* resize_large(PoolRun* run, size_t bytes);
  PoolRun* add_run(int size_class);
  void drop_run(PoolRun* run) noexcept;

  struct Recent {  // the blocks of one size that were freed last, and will be used next
    PoolHeader* first = nullptr;
    uint32_t count = 0;
  };
  Recent recent_[class_count];
  const bool locked_;
  const uint32_t id_;
  PoolRun* open_[class_count] = {};  // runs with room, by size class
  PoolRun* full_ = nullptr;          // runs without room, and large blocks
  uint64_t total_ = 0;               // bytes of all runs
  const std::string name_;
  mutable std::mutex mutex_;
};

// These functions need only the block's address, whatever sub-pool it belongs to.
void pool_free(void* block) noexcept;          // the block may be null
void* pool_resize(void* block, size_t bytes);  // keeps the contents, and may move the block
void* pool_resize_slow(void* block, size_t bytes);
// The bytes asked for.
inline size_t pool_block_size(const void* block) { return (static_cast<const PoolHeader*>(block) - 1)->bytes(); }

// These are the quick ways to allocate and free, which scripts take most of the time. The slow ways are in pool.cpp.
// Blocks of up to 256 bytes have sizes in steps of 16, so a division finds the list of the blocks of that size that
// were freed last. (For 0 bytes, `bytes - 1` wraps round, and the slow way is taken.)
inline void* SubPool::alloc(size_t bytes) {
  if (bytes - 1 >= 256 || locked_) return alloc_slow(bytes);
  Recent& recent = recent_[(bytes - 1) / 16];
  PoolHeader* block = recent.first;
  if (!block) return alloc_slow(bytes);
  recent.first = block->next();
  --recent.count;
  block->size = bytes;
  return block + 1;
}

inline void* SubPool::share(void* address) {
  PoolHeader* block = static_cast<PoolHeader*>(address) - 1;
  const uint64_t size = block->size + PoolHeader::one_owner;
  const bool has_too_many = size < PoolHeader::one_owner;  // the number of owners has wrapped round
  if (block->run->owner != this || locked_ || has_too_many) return dup(address, block->bytes());
  block->size = size;
  return address;
}

inline void pool_free(void* address) noexcept {
  if (!address) return;
  PoolHeader* block = static_cast<PoolHeader*>(address) - 1;
  const PoolRun* run = block->run;
  SubPool* owner = run->owner;
  if (block->shared()) {  // the other owners keep the block
    block->size -= PoolHeader::one_owner;
    return;
  }
  if (run->size_class < 0 || owner->locked_) return owner->free_slow(block);
  SubPool::Recent& recent = owner->recent_[run->size_class];
  if (recent.count == SubPool::most_recent) return owner->free_slow(block);
  block->next() = recent.first;
  recent.first = block;
  ++recent.count;
}

// Each block has room for a multiple of 16 bytes, so it can stay if the old and the new size need the same multiple. A
// shared block goes the slow way: with the owners in its high bits, `size` is far larger than any number of bytes.
inline void* pool_resize(void* address, size_t bytes) {
  PoolHeader* block = static_cast<PoolHeader*>(address) - 1;
  if ((block->size - 1) / 16 != (bytes - 1) / 16 || block->run->owner->locked_) return pool_resize_slow(address, bytes);
  block->size = bytes;
  return address;
}

// The memory of a session or a loader: its own blocks and any number of sub-pools. All blocks are freed with the pool.
class Pool {
 public:
  explicit Pool(std::string name, bool locked = false);
  SubPool& own() { return *subpools_.front(); }
  SubPool& create_subpool(std::string name);
  void free_subpool(SubPool& subpool);  // ends the sub-pool and frees its blocks
  PoolStats stats() const;
  const std::string& name() const { return subpools_.front()->name(); }

 private:
  const bool locked_;
  mutable std::mutex mutex_;
  std::vector<std::unique_ptr<SubPool>> subpools_;
};

// ---- handles.cpp

// What a script may hold as a number: a 32-bit handle, always positive. A stale handle, one of another kind or any
// other number finds nothing. 0 is no handle. Add kinds as they are needed.
enum class HandleKind : uint8_t {
  window = 1,
  menu,
  font,
  brush,
  pen,
  bitmap,
  cursor,
  icon,
  image_list,
  surface,
  region,
  timer,
  module,
  trace_file,
  profile,
  trace_tree,
  node,
  connection,
  storage,
  stream,
  channel,
  print_job,
  process,
  object,
  text
};

uint32_t handle_create(HandleKind kind, void* object);         // 0 for a null object
void* handle_find(HandleKind kind, uint32_t handle) noexcept;  // any thread; the object's owner keeps it alive
void* handle_free(HandleKind kind, uint32_t handle) noexcept;  // what the handle named, or null

template <class T>
T* handle_find(HandleKind kind, uint32_t handle) noexcept {
  return static_cast<T*>(handle_find(kind, handle));
}

}  // namespace kx

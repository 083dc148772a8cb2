// Sub-pools: blocks of up to 1,024 bytes are cut from runs, one size class to a run; a larger block is a run of its
// own, with the size class -1. A run that becomes empty goes back to the system, so that no size class keeps memory
// that others need.
//
// memory.h has the quick ways to allocate and free. The functions here with `slow` in their names do what those can't.
#include "platform/memory/memory.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <cstdlib>
#include <cstring>
#include <new>
#include <optional>
#include <utility>

#include "platform/memory/pages.h"
#include "platform/memory/reserve.h"

namespace kx {

static_assert(sizeof(PoolHeader) == 16 && sizeof(PoolRun) % 16 == 0);  // blocks are aligned to 16 bytes

namespace {

#ifdef KX_SANITIZED
constexpr bool all_are_large = true;  // every block comes from malloc, so that the sanitizer sees its borders
#else
constexpr bool all_are_large = false;
#endif
constexpr size_t largest_small = all_are_large ? 0 : 1024;  // bytes

// The number of the size that has room for so many bytes. Blocks have 16, 32 ... 256 bytes, then there are four sizes
// for each doubling.
int size_class(size_t bytes) {
  if (bytes <= 256) return bytes ? int((bytes - 1) / 16) : 0;
  const int shift = std::bit_width(bytes - 1) - 3;
  const int highest_bits = int((bytes - 1) >> shift);  // three of them: 4 to 7, for the four sizes of a doubling
  const int doublings = shift - 6;                     // beyond the first doubling, from 256 to 512 bytes
  return 16 + doublings * 4 + (highest_bits - 4);
}

// From 256 bytes on, the four sizes of a doubling are 5, 6, 7 and 8 quarters of it: 320, 384, 448, 512.
size_t class_bytes(int size_class) {
  if (size_class < 16) return size_t(size_class + 1) * 16;
  return size_t(5 + size_class % 4) << (6 + (size_class - 16) / 4);
}

PoolHeader* first_block(PoolRun* run) { return reinterpret_cast<PoolHeader*>(run + 1); }
bool has_room(const PoolRun* run) { return run->free_list || run->unused < run->end; }

size_t capacity(const PoolHeader* block) {
  const PoolRun* const run = block->run;
  if (run->size_class >= 0) return class_bytes(run->size_class);
  return size_t(run->end - reinterpret_cast<const char*>(block + 1));
}

size_t run_bytes(const PoolRun* run) { return size_t(run->end - reinterpret_cast<const char*>(run)); }

size_t large_run_bytes(size_t block_bytes) {
  if (block_bytes > PTRDIFF_MAX / 2) throw std::bad_alloc();
  return (sizeof(PoolRun) + sizeof(PoolHeader) + block_bytes + 15) & ~size_t(15);
}

void link(PoolRun*& list, PoolRun* run) {
  run->previous = nullptr;
  run->next = list;
  if (list) list->previous = run;
  list = run;
}

void unlink(PoolRun*& list, PoolRun* run) {
  if (run->previous) run->previous->next = run->next;
  else list = run->next;
  if (run->next) run->next->previous = run->previous;
}

// The large block that the thread has freed last. A program that works on a long text needs a block of that size again
// and again, and getting it from the system each time takes longer than the work itself.
struct SpareRun {
  static constexpr size_t smallest = 64 << 10;
  static constexpr size_t largest = 32 << 20;
  void* memory = nullptr;
  size_t bytes = 0;
  ~SpareRun() { drop(); }
  void drop() {
    std::free(memory);
    memory = nullptr;
  }

  // The block, if it has at least so many bytes and not too many more; else null. `wanted` becomes the size of the
  // block.
  void* take(size_t& wanted) {
    const bool fits = memory && wanted <= bytes && wanted >= bytes / 2;
    if (!fits) return nullptr;
    wanted = bytes;
    void* const taken = memory;
    memory = nullptr;
    return taken;
  }
  // Asks the system for memory. If allocate_for_scripts() finds none, or too little is left of the reserve (reserve.h),
  // the spare block is given back first. A sub-pool that has taken little may also use the reserve, so that its owner
  // can go on while somebody else uses up the memory.
  void* allocate(size_t size, uint64_t taken) {
    constexpr uint64_t little = 1 << 20;
    std::optional<MemoryEmergency> may_use_reserve;  // allowed as long as this has a value
    if (taken + size <= little) may_use_reserve.emplace();
    try {
      return allocate_for_scripts(size, taken);
    } catch (const std::bad_alloc&) {
      if (!memory) throw;
      drop();
      return allocate_for_scripts(size, taken);
    }
  }
  // False when the run isn't worth keeping.
  bool keep(void* run, size_t size) {
    if (size < smallest || size > largest || all_are_large) return false;
    drop();
    memory = run;
    bytes = size;
    return true;
  }
};
thread_local SpareRun spare;

}  // namespace

void free_spare_block() { spare.drop(); }

SubPool::SubPool(uint32_t id, std::string name, bool locked) : locked_(locked), id_(id), name_(std::move(name)) {}

std::unique_lock<std::mutex> SubPool::guard() const {
  if (locked_) return std::unique_lock(mutex_);
  return std::unique_lock<std::mutex>();
}

void* SubPool::dup(const void* data, size_t bytes) {
  void* copy = alloc(bytes);
  if (bytes) std::memcpy(copy, data, bytes);
  return copy;
}

char16_t* SubPool::dup(std::u16string_view text) {
  auto* copy = static_cast<char16_t*>(alloc((text.size() + 1) * sizeof(char16_t)));
  char16_t* end = copy;
  if (text.size() < 4) {  // a call would take longer
    for (const char16_t c : text) *end++ = c;
  } else {
    end = std::copy(text.begin(), text.end(), copy);
  }
  *end = 0;
  return copy;
}

void* SubPool::alloc_slow(size_t bytes) {
  const auto lock = guard();
  return take_block(bytes) + 1;
}

void SubPool::free_slow(PoolHeader* block) noexcept {
  const auto lock = guard();
  give_block(block);
}

PoolHeader* SubPool::take_block(size_t bytes) {
  if (bytes > largest_small || all_are_large) return add_large(bytes);
  const int c = size_class(bytes);
  PoolRun* run = open_[c] ? open_[c] : add_run(c);
  PoolHeader* block = run->free_list;
  if (block) {
    run->free_list = block->next();
  } else {
    block = reinterpret_cast<PoolHeader*>(run->unused);
    run->unused += sizeof(PoolHeader) + class_bytes(c);
  }
  ++run->live;
  if (!has_room(run)) {
    unlink(open_[c], run);
    link(full_, run);
  }
  *block = {run, bytes};
  return block;
}

void SubPool::give_block(PoolHeader* block) noexcept {
  PoolRun* run = block->run;
  if (run->size_class < 0) {
    unlink(full_, run);
    return drop_run(run);
  }
  PoolRun*& open = open_[run->size_class];
  if (!has_room(run)) {
    unlink(full_, run);
    link(open, run);
  }
  block->next() = run->free_list;
  run->free_list = block;
  --run->live;
  // The only run of a size stays, since the next block of that size needs it.
  const bool is_only_one = !run->previous && !run->next;
  if (run->live == 0 && !is_only_one) {
    unlink(open, run);
    drop_run(run);
  }
}

PoolHeader* SubPool::add_large(size_t bytes) {
  size_t total = large_run_bytes(bytes);
  auto* run = static_cast<PoolRun*>(spare.take(total));
  if (!run) run = static_cast<PoolRun*>(spare.allocate(total, total_));
  *run = {.owner = this, .size_class = -1, .live = 1, .end = reinterpret_cast<char*>(run) + total};
  link(full_, run);
  total_ += total;
  *first_block(run) = {run, bytes};
  return first_block(run);
}

// Runs grow with the sub-pool: a small group takes a few kilobytes, a busy session 16 KB at a time. When the last run
// that became full was of the same size class, many blocks of that size are being made, and the next run is twice as
// large, with its pages taken in one go. A run never has more than an eighth of the sub-pool's memory, and where memory
// is short, a run has the usual size.
PoolRun* SubPool::add_run(int c) {
  constexpr size_t usual = 16 << 10;
  constexpr size_t largest = 8 << 20;
  const size_t block = sizeof(PoolHeader) + class_bytes(c);
  const auto bytes_for = [&](size_t most) {
    const size_t blocks = std::clamp<size_t>(total_ / 8, 512, most) / block;
    return sizeof(PoolRun) + std::max<size_t>(4, blocks) * block;
  };
  const size_t doubled = full_ && full_->size_class == c ? std::min(2 * run_bytes(full_), largest) : 0;
  size_t total = bytes_for(std::max(usual, doubled));
  PoolRun* run = nullptr;
  const bool is_large = total > usual + usual / 2;  // a usual run can have a little more than `usual`, for its head
  if (is_large && !memory_is_short()) run = static_cast<PoolRun*>(std::malloc(total));
  if (run) {
    take_pages(run, total);
  } else {
    total = bytes_for(usual);
    run = static_cast<PoolRun*>(spare.allocate(total, total_));
  }
  char* const first = reinterpret_cast<char*>(run + 1);
  *run = {.owner = this, .size_class = c, .unused = first, .end = reinterpret_cast<char*>(run) + total};
  link(open_[c], run);
  total_ += total;
  return run;
}

void SubPool::drop_run(PoolRun* run) noexcept {
  const size_t bytes = run_bytes(run);
  total_ -= bytes;
  const bool is_kept = run->size_class < 0 && spare.keep(run, bytes);
  if (!is_kept) std::free(run);
}

// Null when another block is needed.
void* SubPool::resize_block(void* address, size_t bytes) {
  PoolHeader* const block = static_cast<PoolHeader*>(address) - 1;
  const size_t room = capacity(block);
  if (block->shared()) return nullptr;  // its other owners keep the block as it is
  if (bytes <= room && bytes >= room / 2) {
    block->size = bytes;
    return address;
  }
  const bool stays_large = block->run->size_class < 0 && bytes > largest_small;
  if (!stays_large) return nullptr;
  return resize_large(block->run, bytes);
}

// A block that grows will probably grow again: it gets a quarter more, so that building up a text takes linear time.
void* SubPool::resize_large(PoolRun* run, size_t bytes) {
  const size_t old_total = run_bytes(run);
  const bool grows = bytes > first_block(run)->bytes() && !all_are_large;
  // If `bytes` is absurdly large, the sum wraps round, and `bytes` itself counts.
  const size_t total = large_run_bytes(grows ? std::max(bytes, bytes + bytes / 4) : bytes);
  unlink(full_, run);
  PoolRun* moved;
  try {
    moved = static_cast<PoolRun*>(resize_for_scripts(run, total, total_));
  } catch (const std::bad_alloc&) {
    link(full_, run);
    throw;
  }
  moved->end = reinterpret_cast<char*>(moved) + total;
  link(full_, moved);
  total_ += total - old_total;
  *first_block(moved) = {moved, bytes};
  return first_block(moved) + 1;
}

void SubPool::clear() noexcept {
  const auto lock = guard();
  const auto drop_all = [](PoolRun*& list) {
    while (PoolRun* run = list) {
      list = run->next;
      std::free(run);
    }
  };
  for (PoolRun*& list : open_) drop_all(list);
  drop_all(full_);
  for (Recent& recent : recent_) recent = {};  // the blocks that were freed last lay in those runs
  total_ = 0;
}

// The blocks are counted only now, so that allocating them doesn't take longer.
PoolStats SubPool::stats() const {
  const auto lock = guard();
  PoolStats stats{0, 0, total_};
  const auto add = [&](uint64_t blocks, size_t bytes) {
    stats.blocks += blocks;
    stats.allocated += blocks * bytes;
  };
  const auto add_runs = [&](PoolRun* run) {
    for (; run; run = run->next)
      add(run->live, run->size_class < 0 ? first_block(run)->bytes() : class_bytes(run->size_class));
  };
  for (PoolRun* list : open_) add_runs(list);
  add_runs(full_);
  // The blocks that were freed last wait to be used again, and still count as live in their runs.
  for (int c = 0; c < class_count; ++c) {
    stats.blocks -= recent_[c].count;
    stats.allocated -= recent_[c].count * class_bytes(c);
  }
  return stats;
}

void* pool_resize_slow(void* address, size_t bytes) {
  PoolHeader* const block = static_cast<PoolHeader*>(address) - 1;
  SubPool* const owner = block->run->owner;
  {
    const auto lock = owner->guard();
    if (void* const resized = owner->resize_block(address, bytes)) return resized;
  }
  // A block that grows gets half more, since a text is often joined of many parts.
  const bool grows = bytes > block->bytes() && bytes < largest_small;
  void* const moved = owner->alloc(grows ? std::min(bytes + bytes / 2, largest_small) : bytes);
  (static_cast<PoolHeader*>(moved) - 1)->size = bytes;
  std::memcpy(moved, address, std::min(block->bytes(), bytes));
  pool_free(address);
  return moved;
}

Pool::Pool(std::string name, bool locked) : locked_(locked) {
  subpools_.push_back(std::make_unique<SubPool>(0, std::move(name), locked));
}

SubPool& Pool::create_subpool(std::string name) {
  static std::atomic<uint32_t> last_id;
  auto subpool = std::make_unique<SubPool>(++last_id, std::move(name), locked_);
  std::lock_guard lock(mutex_);
  return *subpools_.emplace_back(std::move(subpool));
}

void Pool::free_subpool(SubPool& subpool) {
  std::unique_ptr<SubPool> gone;  // its blocks are freed after the lock is released
  std::lock_guard lock(mutex_);
  // The first one is the pool's own, and stays.
  const auto at = std::find_if(subpools_.begin() + 1, subpools_.end(), [&](auto& s) { return s.get() == &subpool; });
  if (at == subpools_.end()) return;
  gone = std::move(*at);
  *at = std::move(subpools_.back());
  subpools_.pop_back();
}

PoolStats Pool::stats() const {
  std::lock_guard lock(mutex_);
  PoolStats sum;
  for (const auto& subpool : subpools_) {
    const PoolStats one = subpool->stats();
    sum.blocks += one.blocks;
    sum.allocated += one.allocated;
    sum.total += one.total;
  }
  return sum;
}

}  // namespace kx

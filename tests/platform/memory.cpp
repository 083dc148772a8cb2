// Pools and handles: blocks keep their contents whatever happens around them, and stale handles find nothing.
#include <gtest/gtest.h>

#include "platform/memory/memory.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <random>
#include <thread>

namespace kx {
namespace {

// Pool tests allocate, resize and free blocks, and handle tests create, find and free handles.
// Each Block records its address, size and fill byte, so intact can later tell whether work on
// other blocks has touched it. churn does such work at random on one thread and then on four, and
// frees all it took, so the counts must return to where they were. The handle tests only compare
// the addresses they register.
struct Block {
  char* at;
  size_t size;
  char fill;
};

// size may be less than block.size: after a resize only the part common to both sizes still has
// the fill, while pool_block_size must already give the new size.
bool intact(const Block& block, size_t size) {
  for (size_t i = 0; i < size; ++i)
    if (block.at[i] != block.fill) return false;
  return pool_block_size(block.at) == block.size && uintptr_t(block.at) % 16 == 0;
}

// Allocates, resizes and frees at random; every block is checked whenever it is touched.
void churn(SubPool& subpool, unsigned seed, int rounds) {
  std::minstd_rand random(seed);
  std::vector<Block> blocks;
  const auto size = [&] { return size_t(random() % 8 ? random() % 300 : random() % 5000); };
  for (int i = 0; i < rounds; ++i) {
    // Below 50 blocks it only allocates. Above that about half the rounds allocate, a quarter
    // resize and a quarter free, so the list keeps growing.
    if (blocks.size() < 50 || random() % 2) {
      Block block{nullptr, size(), char(random())};
      block.at = static_cast<char*>(subpool.alloc(block.size));
      std::memset(block.at, block.fill, block.size);
      blocks.push_back(block);
      continue;
    }
    // Moved to the end so that a freed block can leave by pop_back.
    std::swap(blocks[random() % blocks.size()], blocks.back());
    Block& block = blocks.back();
    ASSERT_TRUE(intact(block, block.size));
    if (random() % 2) {
      const size_t old = block.size;
      block.size = size();
      block.at = static_cast<char*>(pool_resize(block.at, block.size));
      // From 100 to 250 bytes or back, the first 100 must have survived. The memset below then
      // fills the grown part for the next check.
      ASSERT_TRUE(intact(block, std::min(old, block.size)));
      std::memset(block.at, block.fill, block.size);
    } else {
      pool_free(block.at);
      blocks.pop_back();
    }
  }
  for (const Block& block : blocks) {
    ASSERT_TRUE(intact(block, block.size));
    pool_free(block.at);
  }
}

TEST(PoolTest, KeepsBlocksAndCountsThem) {
  Pool pool("session");
  SubPool& values = pool.create_subpool("values");
  void* const own = pool.own().alloc(5);
  churn(values, 1, 50000);
  EXPECT_EQ(values.stats().blocks, 0u);
  EXPECT_EQ(values.stats().allocated, 0u);

  std::vector<void*> many;
  for (int i = 0; i < 20000; ++i) many.push_back(values.alloc(100));
  EXPECT_GT(values.stats().total, 2'000'000u);
  for (void* block : many) pool_free(block);
  EXPECT_LT(values.stats().total, 2'000'000u) << "empty runs go back to the system";

  EXPECT_EQ(std::u16string_view(values.dup(u"")), u"");
  for (int i = 0; i < 1000; ++i) values.alloc(size_t(i) * 7);
  // The 1000 allocations, the first of them of size 0, the copy of the empty string, and own.
  EXPECT_EQ(pool.stats().blocks, 1002u);
  pool.free_subpool(values);
  EXPECT_EQ(pool.stats().blocks, 1u);
  pool_free(own);
  EXPECT_THROW(pool.own().alloc(SIZE_MAX - 8), std::bad_alloc);
  void* const large = pool.own().alloc(5000);
  // A quarter more than this size is just above SIZE_MAX. The failed resize must leave the block
  // usable, as it is freed next.
  EXPECT_THROW(pool_resize(large, SIZE_MAX / 5 * 4 + 1), std::bad_alloc);
  pool_free(large);
  EXPECT_EQ(pool.stats().allocated, 0u);
}

TEST(PoolTest, ThreadsShareALockedPool) {
  Pool pool("groups", true);
  std::vector<std::jthread> threads;
  for (unsigned seed = 1; seed <= 4; ++seed) {
    threads.emplace_back([&pool, seed] {
      churn(pool.own(), seed, 5000);
      SubPool& group = pool.create_subpool("group");
      group.alloc(100);
      pool.free_subpool(group);
    });
  }
  // Destroying a jthread joins it, so the count is read when all are done.
  threads.clear();
  EXPECT_EQ(pool.stats().blocks, 0u);
}

TEST(HandleTest, FindsOnlyWhatIsMeant) {
  int one = 1, two = 2;
  const uint32_t window = handle_create(HandleKind::window, &one);
  EXPECT_GT(int32_t(window), 0);
  EXPECT_EQ(handle_find<int>(HandleKind::window, window), &one);
  EXPECT_EQ(handle_find(HandleKind::menu, window), nullptr);
  for (const uint32_t wrong : {0u, window + 1, ~0u, window | 0x80000000}) {
    EXPECT_EQ(handle_find(HandleKind::window, wrong), nullptr);
    EXPECT_EQ(handle_free(HandleKind::window, wrong), nullptr);
  }
  EXPECT_EQ(handle_free(HandleKind::window, window), &one);
  // Each handle is freed at once, so places may be used again, but the first handle's value must
  // not come back.
  for (int i = 0; i < 100000; ++i) {
    const uint32_t next = handle_create(HandleKind::window, &two);
    ASSERT_EQ(handle_find(HandleKind::window, window), nullptr) << i;
    ASSERT_EQ(handle_free(HandleKind::window, next), &two);
  }
}

TEST(HandleTest, ThreadsFindTheirOwn) {
  // Declared before the threads, so it outlives them: they are joined first.
  std::atomic<uint32_t> seen = 0;
  std::vector<std::jthread> threads;
  for (int thread = 0; thread < 4; ++thread) {
    threads.emplace_back([&] {
      for (int i = 0; i < 5000; ++i) {
        int mine;
        const uint32_t handle = handle_create(HandleKind::node, &mine);
        handle_find(HandleKind::node, seen.exchange(handle));  // another thread's, perhaps gone
        ASSERT_EQ(handle_free(HandleKind::node, handle), &mine);
      }
    });
  }
}

}  // namespace
}  // namespace kx

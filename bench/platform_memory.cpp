// Payloads of script values beside malloc: ten million short texts made and freed, one after the other or with a
// thousand alive.
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <random>
#include <vector>

#include "platform/memory/memory.h"

namespace {

template <class Make, class Free>
double nanoseconds(size_t texts, Make make, Free free) {
  std::minstd_rand random(1);
  // Sizes and places are drawn before the clock starts, so random numbers cost no measured time.
  // There are 4096 of each, which lets i & 4095 wrap around.
  std::vector<size_t> sizes(4096), places(4096);
  // 2 to 17 bytes for a text at a time, 2 to 81 with many alive.
  for (size_t& size : sizes) size = 2 + random() % (texts == 1 ? 16 : 80);
  for (size_t& place : places) place = random() % texts;
  std::vector<void*> alive(texts);
  for (void*& block : alive) block = make(8);
  constexpr int count = 10'000'000;
  const auto start = std::chrono::steady_clock::now();
  for (int i = 0; i < count; ++i) {
    // A block is freed before its successor is made in the same place, so the number alive stays
    // the same at each step's end. With one text the place is always 0.
    void*& block = alive[places[i & 4095]];
    free(block);
    block = make(sizes[i & 4095]);
  }
  const std::chrono::duration<double, std::nano> time = std::chrono::steady_clock::now() - start;
  for (void* block : alive) free(block);
  return time.count() / count;
}

}  // namespace

int main() {
  // Both pools are called from one thread here, so the last line shows no waiting between threads.
  kx::Pool pool("bench"), locked("bench", true);
  std::printf("%-30s %10s %10s %7s\n", "", "here", "malloc", "ratio");
  const auto compare = [](const char* name, size_t texts, kx::SubPool& subpool) {
    const double here = nanoseconds(
        texts, [&](size_t size) { return subpool.alloc(size); }, kx::pool_free);
    const double peer = nanoseconds(texts, std::malloc, std::free);
    std::printf("%-30s %7.1f ns %7.1f ns %7.2f\n", name, here, peer, here / peer);
  };
  compare("a text at a time", 1, pool.own());
  compare("a thousand texts alive", 1000, pool.own());
  compare("the same, shared by threads", 1000, locked.own());
}

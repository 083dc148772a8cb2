// Timing for the benchmark programs: each line compares our way with a peer's in the same run.
#pragma once

#include <chrono>
#include <cstdio>

// Nanoseconds for one of `count` steps, the best of five rounds.
template <class Work>
double time_of(size_t count, Work work) {
  double best = 1e300;
  for (int round = 0; round < 5; ++round) {
    auto start = std::chrono::steady_clock::now();
    work();
    std::chrono::duration<double, std::nano> time = std::chrono::steady_clock::now() - start;
    best = std::min(best, time.count() / count);
  }
  return best;
}

template <class Ours, class Theirs>
void compare(const char* what, size_t count, Ours ours, const char* peer, Theirs theirs) {
  double a = time_of(count, ours), b = time_of(count, theirs);
  std::printf("%-40s %8.1f ns  %8.1f ns %-14s %6.2f x\n", what, a, b, peer, b / a);
}

// Keeps a result from being optimised away.
inline void keep(long long value) { asm volatile("" : : "r"(value)); }

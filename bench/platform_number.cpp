// Decimal arithmetic beside GCC's 128-bit decimal floating point: ten million operations on sums of money each.
#include <chrono>
#include <cstdio>
#include <random>
#include <vector>

#include "platform/number/number.h"

#ifndef __DEC128_MANT_DIG__
int main() { std::puts("This compiler has no _Decimal128 for this processor."); }
#else
namespace {

using kx::Decimal;
using Peer = float __attribute__((mode(TD)));  // _Decimal128, which C++ has no name for

constexpr int rounds = 10'000, count = 1000;

// The same values in both types, index by index, so that both sides compute the same sums.
struct Numbers {
  std::vector<Decimal> mine;
  std::vector<Peer> theirs;

  Numbers(std::mt19937_64& random, int places, uint64_t limit) {
    for (int i = 0; i < count; ++i) {
      // At least 1, never zero, because these numbers also serve as divisors.
      const uint64_t digits = random() % limit + 1;
      Peer peer = Peer(digits);
      // Dividing by ten once for each place sets the point, and odd digits make the number
      // negative: 12345 with 2 places becomes -123.45 in both lists.
      for (int j = 0; j < places; ++j) peer /= Peer(10);
      mine.push_back(Decimal::make(digits & 1, places, digits));
      theirs.push_back(digits & 1 ? -peer : peer);
    }
  }
};

// Each of the 1000 pairs is worked through 10,000 times, and the time is divided by both counts.
template <class Work>
double nanoseconds(Work work) {
  const auto start = std::chrono::steady_clock::now();
  for (int round = 0; round < rounds; ++round) {
    for (int i = 0; i < count; ++i) {
      const auto result = work(i);
      __asm__ volatile("" : : "m"(result));  // the result counts as used
    }
  }
  return std::chrono::duration<double, std::nano>(std::chrono::steady_clock::now() - start).count() / rounds / count;
}

template <class Mine, class Theirs>
void compare(const char* name, const Numbers& a, const Numbers& b, Mine mine, Theirs theirs) {
  const double here = nanoseconds([&](int i) {
    // Our functions write their result through a reference, so it is returned from here for the
    // measuring loop to use.
    Decimal result;
    (void)mine(result, a.mine[i], b.mine[i]);
    return result;
  });
  const double there = nanoseconds([&](int i) { return theirs(a.theirs[i], b.theirs[i]); });
  std::printf("%-26s %6.1f ns %9.1f ns %7.2f\n", name, here, there, here / there);
}

}  // namespace

int main() {
  std::mt19937_64 random(1);
  // Prices run from 0.01 to 100,000.00 and rates from 0.0001 to 2.0000, either sign. Adding the
  // two has to bring 2 and 4 places together first.
  const Numbers prices(random, 2, 10'000'000), more(random, 2, 10'000'000), rates(random, 4, 20'000),
      large(random, 6, uint64_t(1) << 62);
  const auto add = [](Decimal& r, const Decimal& a, const Decimal& b) { return dec_add(r, a, b); };
  const auto multiply = [](Decimal& r, const Decimal& a, const Decimal& b) { return dec_mul(r, a, b); };
  const auto peer_add = [](Peer a, Peer b) { return a + b; };
  const auto peer_multiply = [](Peer a, Peer b) { return a * b; };

  std::printf("%-26s %9s %12s %7s\n", "", "here", "_Decimal128", "ratio");
  compare("add, same places", prices, more, add, peer_add);
  compare("add, other places", prices, rates, add, peer_add);
  compare("multiply", prices, rates, multiply, peer_multiply);
  compare("multiply, 19 digits each", large, large, multiply, peer_multiply);
  compare("divide", prices, rates, kx::dec_div, [](Peer a, Peer b) { return a / b; });
}
#endif

// The listed places that hold an object: most objects have one, some have thousands.
#pragma once
#include <cstdint>
#include <memory>
#include <vector>

#include "runtime/h/value.h"

namespace kx {

// `inside` says that the place lies in another script value, which the collector reaches through its container; places
// outside are roots. Those that aren't counted are emptied when the object dies, but don't keep it alive.
struct Holder {
  OBDATA* place = nullptr;
  bool counted = false, inside = false;
};

class HolderList {
 public:
  HolderList() = default;
  HolderList(const HolderList&) = delete;
  HolderList& operator=(const HolderList&) = delete;
  HolderList(HolderList&& other) noexcept : word_(std::exchange(other.word_, 0)) {}
  HolderList& operator=(HolderList&& other) noexcept { return std::swap(word_, other.word_), *this; }
  ~HolderList() { clear(); }

  explicit operator bool() const { return word_; }
  size_t size() const { return !word_ ? 0 : single() ? 1 : many()->all.size(); }
  void add(const Holder&);
  Holder remove(const OBDATA* place);  // without a place when it wasn't listed
  void clear();

  template <class Visit>
  void each(Visit&& visit) const {
    if (single()) return visit(unpack(word_));
    if (word_)
      for (uint64_t packed : many()->all) visit(unpack(packed));
  }

 private:
  // A holder in one word: places lie on multiples of 8. Bit 0 tells it from the address of a longer list.
  static uint64_t pack(const Holder& h) {
    return reinterpret_cast<uintptr_t>(h.place) | 1 | uint64_t(h.counted) << 1 | uint64_t(h.inside) << 2;
  }
  static Holder unpack(uint64_t w) { return {reinterpret_cast<OBDATA*>(w & ~uint64_t(7)), (w & 2) != 0, (w & 4) != 0}; }
  static constexpr size_t indexed_from = 32;
  struct Index;
  struct Many {
    Many();
    ~Many();
    std::vector<uint64_t> all;
    std::unique_ptr<Index> index;  // of long lists
  };
  bool single() const { return word_ & 1; }
  Many* many() const { return reinterpret_cast<Many*>(word_); }

  uint64_t word_ = 0;
};

}  // namespace kx

// The listed places that hold an object: most objects have one or two, some have thousands. Long lists are in
// runtime/objmgr/objects/holders.cpp.
#pragma once
#include <cstdint>
#include <utility>

#include "runtime/h/value.h"

namespace kx {

struct Holder {
  OBDATA* place = nullptr;
  bool counted = false;  // the place keeps the object alive; any other is only emptied when the object dies
  bool inside = false;   // the place lies in another script value, where the collector finds it; false: it is a root
};

class HolderList {
 public:
  HolderList() = default;
  HolderList(const HolderList&) = delete;
  HolderList& operator=(const HolderList&) = delete;
  HolderList(HolderList&& other) noexcept
      : first_(std::exchange(other.first_, 0)), second_(std::exchange(other.second_, 0)) {}
  HolderList& operator=(HolderList&& other) noexcept {
    std::swap(first_, other.first_);
    std::swap(second_, other.second_);
    return *this;
  }
  ~HolderList() { clear(); }

  explicit operator bool() const { return first_; }
  size_t size() const {
    if (!first_) return 0;
    if (is_long()) return many()->count;
    return second_ ? 2 : 1;
  }
  void add(const Holder& holder) {
    if (!first_) first_ = pack(holder);
    else if (!second_ && !is_long()) second_ = pack(holder);
    else add_to_many(holder);
  }
  Holder remove(const OBDATA* place) {  // the result has no place if the list hasn't had it
    if (is_long()) return remove_from_many(place);
    const uint64_t address = reinterpret_cast<uintptr_t>(place);
    if (first_ && (first_ & ~flags) == address) {
      const Holder holder = unpack(first_);
      first_ = std::exchange(second_, 0);
      return holder;
    }
    if (second_ && (second_ & ~flags) == address) return unpack(std::exchange(second_, 0));
    return {};
  }
  void clear();

  template <class Visit>
  void each(Visit&& visit) const {
    if (is_long()) {
      for (uint32_t i = 0; i < many()->count; ++i) visit(unpack(many()->all()[i]));
      return;
    }
    const uint64_t first = first_;  // copies, since a visit may change the list
    const uint64_t second = second_;
    if (first) visit(unpack(first));
    if (second) visit(unpack(second));
  }

 private:
  // A holder takes one word: places lie on multiples of 8, so the three lowest bits are free for flags. Bit 0 is always
  // set, which tells a holder from the address of a longer list.
  static constexpr uint64_t flags = 7;
  static uint64_t pack(const Holder& h) {
    return reinterpret_cast<uintptr_t>(h.place) | 1 | uint64_t(h.counted) << 1 | uint64_t(h.inside) << 2;
  }
  static Holder unpack(uint64_t w) { return {reinterpret_cast<OBDATA*>(w & ~flags), (w & 2) != 0, (w & 4) != 0}; }
  struct Index;
  struct Many {  // in one block with the holders, which follow it
    uint32_t count;
    uint32_t room;
    Index* index;  // finds a place in a long list; null in a short one
    uint64_t* all() { return reinterpret_cast<uint64_t*>(this + 1); }
  };
  bool is_long() const { return first_ && !(first_ & 1); }
  Many* many() const { return reinterpret_cast<Many*>(first_); }
  void add_to_many(const Holder&);
  Holder remove_from_many(const OBDATA* place);

  uint64_t first_ = 0;
  uint64_t second_ = 0;
};

}  // namespace kx

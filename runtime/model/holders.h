// The list that each object has of the places that refer to it (see object.h): most objects have one or two, some have
// thousands. What only long lists need is in runtime/objmgr/objects/holders.cpp.
#pragma once
#include <cstdint>
#include <utility>

#include "runtime/model/value.h"

namespace kx {

struct Holder {
  enum Kind : uint8_t {
    outside,  // keeps the object alive in any case
    inside,   // lies in another script value, such as a field: the collector keeps the object only if it reaches that
    from_within,  // an inner object's link to the object around it; only emptied when that one dies
    watcher       // an extension's place (extensions.h); only emptied, too
  };

  OBDATA* place = nullptr;
  Kind kind = watcher;

  bool is_counted() const { return kind <= inside; }  // whether the place keeps the object alive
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
  Holder remove(const OBDATA* place) {  // the answer's own place is null if the list hasn't had this one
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
  // A holder takes one word: places lie on multiples of 8, so the three lowest bits of their addresses are free for
  // flags. Bit 0 is always set. So if it isn't set in `first_`, that is no holder but the address of a long list.
  static constexpr uint64_t flags = 7;
  static uint64_t pack(const Holder& h) { return reinterpret_cast<uintptr_t>(h.place) | 1 | uint64_t(h.kind) << 1; }
  static Holder unpack(uint64_t w) { return {reinterpret_cast<OBDATA*>(w & ~flags), Holder::Kind((w & flags) >> 1)}; }
  struct Index;
  struct Many {  // the head of a long list; its holders follow it in the same block of memory
    uint32_t count;
    uint32_t room;
    Index* index;  // finds a place in a long list; null in a short one
    uint64_t* all() { return reinterpret_cast<uint64_t*>(this + 1); }
  };
  bool is_long() const { return first_ && !(first_ & 1); }
  Many* many() const { return reinterpret_cast<Many*>(first_); }
  void add_to_many(const Holder&);
  Holder remove_from_many(const OBDATA* place);

  uint64_t first_ = 0;  // a holder, or the address of a Many; 0: the list is empty
  uint64_t second_ = 0;
};

}  // namespace kx

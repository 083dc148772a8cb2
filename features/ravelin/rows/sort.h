// Sorting rows. The values that decide a row's place are written down once, as one string of bytes: the row's key. Keys
// compare byte by byte as the values would, and are sorted by radix, eight bytes at a time.
#pragma once
#include <vector>

#include "features/ravelin/rows/column.h"

namespace kx::ravelin {

class SortKeys {
 public:
  explicit SortKeys(RowSlot slots) : keys_(slots) {}
  // Each row begins, and then gets its values, the most important one first.
  void begin_row(RowSlot slot) {
    key_ = &keys_[slot];
    *key_ = {bytes_.size(), 0};
  }
  void add(const Value&, uint16_t type, bool descending);
  // Rows with equal keys keep their order.
  void sort(std::vector<RowSlot>&) const;

 private:
  // Where the key of a row lies in `bytes_`.
  struct Key {
    uint64_t start : 40;
    uint64_t size : 24;
  };
  struct Entry;
  void add_number(uint64_t number, int bytes);
  void add_decimal(const Decimal&);
  uint64_t word(RowSlot, size_t depth) const;

  std::string bytes_;
  std::vector<Key> keys_;  // by slot
  Key* key_ = nullptr;     // of the row that has begun last
};

}  // namespace kx::ravelin

// Sorting rows. All that decides a row's place is written once as a string of bytes in that order, and these are sorted
// by radix, eight bytes at a time.
#pragma once
#include <vector>

#include "features/ravelin/rows/column.h"

namespace kx::ravelin {

// The keys of all rows, and their order.
class SortKeys {
 public:
  explicit SortKeys(RowSlot slots) : keys_(slots) {}
  // The values of one row after the other, the most important first.
  void begin_row(RowSlot slot) {
    key_ = &keys_[slot];
    *key_ = {bytes_.size(), 0};
  }
  void add(const Value&, uint16_t type, bool descending);
  // Rows with equal keys keep their order.
  void sort(std::vector<RowSlot>&) const;

 private:
  struct Key {
    uint64_t start : 40;
    uint64_t size : 24;
  };
  struct Entry;
  void add_number(uint64_t number, int bytes);
  void add_decimal(const Decimal&);
  uint64_t word(RowSlot, size_t depth) const;

  std::string bytes_;
  std::vector<Key> keys_;
  Key* key_ = nullptr;
};

}  // namespace kx::ravelin

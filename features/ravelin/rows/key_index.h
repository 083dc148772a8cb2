// Where rows are found by the values of some columns, so that repeated searches for such values needn't look at every
// row.
#pragma once
#include <bit>
#include <unordered_map>

#include "features/ravelin/rows/slot_list.h"

namespace kx::ravelin {

// Made of a value, and the same for equal values. Of what only a comparison can judge, such as a text with accents of
// their own, the key is `any_key`. Null equals nothing.
using SearchKey = uint32_t;
constexpr SearchKey null_key = 0;
constexpr SearchKey any_key = 1;
SearchKey key_of(const Value&);
// The key of values that are searched for together.
inline SearchKey joined_key(SearchKey a, SearchKey b) {
  if (a <= any_key || b <= any_key) return std::min(a, b);
  return SearchKey((uint64_t(a) << 32 | b) * 0x9E3779B97F4A7C15 >> 32) | 2;
}

// Up to four columns that are searched together, in the order of the condition: 16 bits for each.
class KeyColumns {
 public:
  bool operator==(const KeyColumns&) const = default;
  bool empty() const { return !columns_; }
  bool has_room_for(int column) const { return !(columns_ >> 48) && column < 0xFFFF; }
  // The column's number, one higher so that 0 means none, goes into the first 16 bits that are free.
  void add(int column) { columns_ |= uint64_t(column + 1) << (std::bit_width(columns_) + 15) / 16 * 16; }
  bool has(int column) const {
    uint64_t rest = columns_;
    while (rest && int(rest & 0xFFFF) != column + 1) rest >>= 16;
    return rest;
  }
  // The joined key of what `value_of` gives for each.
  template <class ValueOf>
  SearchKey key(const ValueOf& value_of) const {
    SearchKey all = null_key;
    for (uint64_t rest = columns_; rest; rest >>= 16) {
      const SearchKey one = key_of(value_of(int(rest & 0xFFFF) - 1));
      all = rest == columns_ ? one : joined_key(all, one);
    }
    return all;
  }

 private:
  uint64_t columns_ = 0;
};

// Rows of a list by the keys of their values.
class KeyIndex {
 public:
  explicit KeyIndex(SlotList& rows) : rows_(&rows) {}

  // Of a row that is in the list. Others may come and go.
  void add(SearchKey, RowSlot);
  void remove(SearchKey, RowSlot);
  // The first row from there on that may have values with this key; 0: there is none. Backwards with a negative step.
  int32_t next(SearchKey, int32_t from, int step) const;

 private:
  struct Entry {
    SearchKey key = null_key;  // free
    RowSlot slot = no_slot;    // the rows are in `several_`
  };
  size_t place_of(SearchKey key) const {  // where the key is, else where it would be
    size_t place = key >> shift_;
    while (entries_[place].key != null_key && entries_[place].key != key) place = behind(place);
    return place;
  }
  size_t behind(size_t place) const { return (place + 1) & (entries_.size() - 1); }
  void grow();
  void drop_entry(size_t place);
  // Lists of rows with one key, in their order.
  size_t place_in(const SlotList&, uint64_t mark) const;
  void insert_into(SlotList&, RowSlot);
  void erase_from(SlotList&, RowSlot);
  int32_t next_in(const SlotList&, int32_t from, int step) const;

  SlotList* rows_;
  std::vector<Entry> entries_;  // a hash table, at most half full, where none is free between a key and its own place
  int shift_ = 32;
  size_t used_ = 0;
  std::unordered_map<SearchKey, SlotList> several_;
  SlotList any_;  // rows with any key
};

}  // namespace kx::ravelin

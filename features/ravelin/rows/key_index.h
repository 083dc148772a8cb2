// An index in which rows are found by the values of some columns, so that repeated searches for such values needn't
// look at every row.
#pragma once
#include <bit>
#include <unordered_map>

#include "features/ravelin/rows/slot_list.h"

namespace kx::ravelin {

// A hash of a value, the same for equal values. Some values can only be judged by a comparison, such as a text with
// accents that are characters of their own: their key is `any_key`. Null equals nothing, and has `null_key`.
using SearchKey = uint32_t;
constexpr SearchKey null_key = 0;
constexpr SearchKey any_key = 1;
SearchKey key_of(const Value&);
// The key of values that are searched for together. A null among them decides, and then a value with `any_key`.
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
  // The column's number, one higher so that 0 means none, goes into the first 16 bits that are free: the bits in use
  // are rounded up to a multiple of 16.
  void add(int column) { columns_ |= uint64_t(column + 1) << (std::bit_width(columns_) + 15) / 16 * 16; }
  bool has(int column) const {
    uint64_t rest = columns_;
    while (rest && int(rest & 0xFFFF) != column + 1) rest >>= 16;
    return rest;
  }
  // The joined key of the values that `value_of` gives for the columns.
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

// Rows of a list by the keys of their values. Only a comparison tells whether a row that is found really has the
// values.
class KeyIndex {
 public:
  explicit KeyIndex(SlotList& rows) : rows_(&rows) {}

  // The row must be in the list when it is added or removed here. Meanwhile, other rows may come and go there.
  void add(SearchKey, RowSlot);
  void remove(SearchKey, RowSlot);
  // The first row from the row `from` on that may have values with this key; 0: there is none. Both count from 1. A
  // negative `step` searches backwards. The key is never `null_key` or `any_key`.
  int32_t next(SearchKey, int32_t from, int step) const;

 private:
  struct Entry {
    SearchKey key = null_key;  // null_key: the entry is free
    RowSlot slot = no_slot;    // no_slot: several rows have the key, and are in `several_`
  };
  size_t place_of(SearchKey key) const {  // where the key is, else where it would be
    size_t place = key >> shift_;
    while (entries_[place].key != null_key && entries_[place].key != key) place = behind(place);
    return place;
  }
  size_t behind(size_t place) const { return (place + 1) & (entries_.size() - 1); }  // the first follows the last
  void grow();
  void drop_entry(size_t place);
  // ---- Lists of rows with one key, in the order of the rows. The marks of rows grow from each row to the next.
  size_t place_in(const SlotList&, uint64_t mark) const;
  void insert_into(SlotList&, RowSlot);
  void erase_from(SlotList&, RowSlot);
  int32_t next_in(const SlotList&, int32_t from, int step) const;

  SlotList* rows_;
  std::vector<Entry> entries_;  // a hash table, at most half full; no entry is free between a key and its own place
  int shift_ = 32;              // leaves of a key the bits that are its own place
  size_t used_ = 0;             // entries that aren't free
  std::unordered_map<SearchKey, SlotList> several_;
  SlotList any_;  // rows with `any_key`
};

}  // namespace kx::ravelin

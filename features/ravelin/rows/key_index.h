// Where the items of a column are found again, so that repeated searches for a key needn't look at every row.
#pragma once
#include <set>

#include "features/ravelin/rows/slot_list.h"

namespace kx::ravelin {

class KeyIndex {
 public:
  explicit KeyIndex(SlotList& rows) : entries_(Order{&rows}) {}

  // The same for equal values. Of what only a comparison can judge, such as a text with accents, it is `any_key`.
  static uint32_t key_of(const Value&);
  static constexpr uint32_t any_key = 0;

  // Of a row that is in the list. Others may come and go.
  void add(const Value&, RowSlot);
  void remove(const Value&, RowSlot);
  size_t different_keys() const { return different_keys_; }
  // The first row from there on that may have a value with this key; 0: there is none. Backwards with a negative step.
  int32_t next(uint32_t key, int32_t from, int step) const;

 private:
  struct Entry {
    uint32_t key;
    RowSlot slot;
  };
  struct Place {
    uint32_t key;
    uint64_t mark;
  };
  // By keys, those of one key by their rows.
  struct Order {
    using is_transparent = void;
    bool operator()(const Entry& a, const Entry& b) const {
      return a.key != b.key ? a.key < b.key : rows->mark_of(a.slot) < rows->mark_of(b.slot);
    }
    bool operator()(const Entry& a, const Place& b) const {
      return a.key != b.key ? a.key < b.key : rows->mark_of(a.slot) < b.mark;
    }
    bool operator()(const Place& a, const Entry& b) const {
      return a.key != b.key ? a.key < b.key : a.mark < rows->mark_of(b.slot);
    }
    SlotList* rows;
  };
  using Entries = std::set<Entry, Order>;
  bool has_its_key_alone(Entries::const_iterator) const;
  int32_t next_of(uint32_t key, int32_t from, int step) const;

  Entries entries_;
  size_t different_keys_ = 0;
};

}  // namespace kx::ravelin

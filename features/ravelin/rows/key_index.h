// Where the items of a column are found again, so that repeated searches for a key needn't look at every row.
#pragma once
#include <set>

#include "features/ravelin/rows/item.h"

namespace kx::ravelin {

class KeyIndex {
 public:
  // The same for equal values. Of what only a comparison can judge, such as a text with accents, it is `any_key`.
  static uint32_t key_of(const Value&);
  static constexpr uint32_t any_key = 0;

  void add(const Value& value, int32_t row) { places_.emplace(key_of(value), row); }
  void remove(const Value& value, int32_t row) { places_.erase({key_of(value), row}); }
  // The first row from there on that may have a value with this key; 0: there is none. Backwards with a negative step.
  int32_t next(uint32_t key, int32_t from, int step) const;

 private:
  int32_t next_of(uint32_t key, int32_t from, int step) const;

  std::set<std::pair<uint32_t, int32_t>> places_;  // keys with their rows
};

}  // namespace kx::ravelin

// The arrays of the script language. An array either has bounds, which never change, or it grows as items are added:
// then it is called unbounded. Items never move while they live, since objects know the addresses of the items that
// hold them. So an unbounded array grows by further chunks of items.
#pragma once
#include "runtime/model/group.h"

namespace kx {

// The lowest and the highest number of an item in one dimension.
struct ArrayBound {
  int32_t lower;
  int32_t upper;
  uint64_t extent() const { return upper < lower ? 0 : uint64_t(int64_t(upper) - lower + 1); }
};

// Behind the ScriptArray, in the same block of memory, lie the bounds and then the items of a bounded array. The
// functions of runtime/values/values.h make and free arrays.
struct ScriptArray {
  static constexpr uint32_t max_items = 1u << 28;

  OBDATA empty;               // a new item is a copy of this; it has the type, flags and group of all items
  OBDATA* items = nullptr;    // the first chunk
  OBDATA** chunks = nullptr;  // unbounded: further chunks, each with as many items as all before it
  uint32_t count = 0;         // items in use
  uint32_t first_size = 0;    // items of the first chunk; unbounded: a power of two
  uint16_t dimensions = 0;    // 1 when unbounded
  bool unbounded = false;
  bool owns_items = true;  // false: a view of another array's items
  // How many temporaries own the array besides its variable. They do so while a script runs that may change the
  // variable. All owners see changes of the items, so whoever stores the value of a temporary copies the array.
  uint32_t further_owners = 0;

  uint16_t item_type() const { return empty.type; }
  OB_CLASS_HNDL item_class() const { return class_handle(empty.group, empty.type); }
  // The bounds of each dimension; an unbounded array has none.
  std::span<ArrayBound> bounds() { return {reinterpret_cast<ArrayBound*>(this + 1), unbounded ? 0u : dimensions}; }
  std::span<const ArrayBound> bounds() const { return const_cast<ScriptArray*>(this)->bounds(); }

  // The item at a place counted from 0, which must be below count.
  OBDATA* at(uint32_t i) {
    if (i < first_size) [[likely]]
      return items + i;
    // Each chunk has as many items as all before it, so chunks[k] begins with item first_size * 2^k.
    const int chunk = std::bit_width(i) - std::bit_width(first_size);
    return chunks[chunk] + (i - (first_size << chunk));
  }
  const OBDATA* at(uint32_t i) const { return const_cast<ScriptArray*>(this)->at(i); }
};

}  // namespace kx

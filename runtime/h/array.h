// Script arrays: {element type, bounds, items}. Items never move while they live, since their addresses are
// registered with the objects they hold: an unbounded array grows in chunks.
#pragma once
#include <memory>
#include <vector>

#include "runtime/h/group.h"

namespace kx {

struct ArrayBound {
  int32_t lower, upper;
  uint32_t extent() const { return uint32_t(int64_t(upper) - lower + 1); }
};

struct ScriptArray {
  static constexpr uint32_t first_chunk = 16;   // each further chunk holds as many items as all before it

  OB_CLASS_HNDL item_class = 0;                 // group 0xFFFF for simple types, the type in the high half
  uint16_t item_flags = 0;                      // flag word of new items
  bool unbounded = false;
  bool owns_items = true;
  uint32_t count = 0;                           // items in use
  std::vector<ArrayBound> bounds;               // one for each dimension; an unbounded array has none
  std::vector<std::unique_ptr<OBDATA[]>> chunks;   // a bounded array has one

  uint16_t item_type() const { return handle_class(item_class); }
  uint16_t item_group() const { return handle_group(item_class); }

  // The item at a place counted from 0, which must be below count.
  OBDATA* at(uint32_t i) {
    if (!unbounded || i < first_chunk) return &chunks[0][i];
    int chunk = std::bit_width(i / first_chunk);
    return &chunks[chunk][i - (first_chunk << (chunk - 1))];
  }
  const OBDATA* at(uint32_t i) const { return const_cast<ScriptArray*>(this)->at(i); }
};

}  // namespace kx

// Value nodes as library entries and constant pools hold them: 8 bytes.
#pragma once
#include <cstring>

#include "runtime/h/group.h"

namespace kx {

struct StoredNode {
  uint32_t value;
  uint16_t flags, type;
};
static_assert(sizeof(StoredNode) == 8);

// Numbers, offsets and table indexes; live values must have become constants before.
inline StoredNode store_node(const OBDATA& node) { return {uint32_t(node.u), node.flags, node.type}; }

// A node whose value word is a plain number: entries of directories and of routine names.
inline OBDATA load_plain_node(const StoredNode& stored) {
  const StorageStyle style = StorageStyle((stored.flags & style_mask) >> style_shift);
  const bool narrow = style == style_word || style == style_none5;
  return make_node(narrow ? stored.value & 0xFFFF : stored.value, stored.flags, stored.type);
}

// A value. Whatever the flags say, no word from outside is ever taken for an address: only constants and what lives in
// the word itself keep it. False for a type that doesn't exist.
inline bool load_value_node(const StoredNode& stored, OBDATA& node) {
  if (stored.type >= type_code_count && stored.type < 0x4000) return false;
  node = load_plain_node(stored);
  const StorageStyle style = node.style();
  bool keep;
  switch (node.type) {
    case type_double: case type_longlong: case type_string: case type_decimal: case type_date: case type_time:
    case type_datetime: case type_cursor: case type_dbproc: keep = style == style_constant; break;
    case type_blob: keep = style == style_constant || style == style_long; break;   // long: the length it is to get
    default: keep = style != style_heap && (!node.is_class() || node.is_enumerated());
  }
  if (node.is_array()) keep = style == style_constant;
  if (!keep || node.is_reference()) node.u = 0;
  return true;
}

}  // namespace kx

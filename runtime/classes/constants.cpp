// Reads the values in the constant pools of libraries, so that nodes can borrow their payloads, and writes live values
// as constants.
#include <cstring>
#include <mutex>
#include <unordered_map>

#include "platform/date/date.h"
#include "platform/number/number.h"
#include "runtime/classes/groups.h"
#include "runtime/classes/stored/stored.h"
#include "runtime/model/statement.h"

namespace kx {

// A blob is stored as its length, its bytes and a zero byte.
constexpr size_t blob_extra = sizeof(uint32_t) + 1;

// ---- Reading

std::span<const uint8_t> pooled_value(const ConstPool& pool, uint32_t reference, uint16_t type) {
  auto bytes = [&](size_t size) {
    const uint8_t* at = pool.at(reference, size);
    return at ? std::span(at, size) : std::span<const uint8_t>();
  };
  switch (type) {
    case type_string: {
      const std::u16string_view text = pool.text(reference);
      return text.data() ? bytes((text.size() + 1) * 2) : std::span<const uint8_t>();
    }
    case type_blob: {
      const uint8_t* length = pool.at(reference, 4);
      return length ? bytes(size_t(load<uint32_t>(length)) + blob_extra) : std::span<const uint8_t>();
    }
    case type_decimal: return bytes(sizeof(Decimal));
    case type_date:
    case type_time:
    case type_datetime: return bytes(sizeof(DateTime));
    default: return {};
  }
}

std::u16string_view get_declaration(const ConstPool& pool, const OBDATA& first_value) {
  const uint8_t* const stored = pool.at(uint32_t(first_value.u), sizeof(SqlRecord));
  const uint32_t declaration = stored ? load<SqlRecord>(stored).declaration : no_offset;
  return declaration == no_offset ? std::u16string_view() : pool.text(declaration);
}

// The payloads that nodes have borrowed from a pool so far.
struct PooledPayloads::Blocks {
  std::unordered_map<uint64_t, void*> by_key;  // offset and type
};

PooledPayloads::~PooledPayloads() {
  if (!blocks) return;
  for (const auto& [key, block] : blocks->by_key) pool_free(block);
  delete blocks;
}

void* payload_constant(const ConstPool& pool, uint32_t reference, uint16_t type) {
  static std::mutex mutex;  // locked only once for each constant of a routine
  static SubPool& memory = *new SubPool(/*id=*/0, "constants", /*locked=*/true);  // this memory outlives every group
  std::lock_guard lock(mutex);
  const uint64_t key = uint64_t(type) << 32 | ConstPool::offset(reference);
  PooledPayloads::Blocks*& blocks = pool.payloads.blocks;
  if (!blocks) blocks = new PooledPayloads::Blocks;
  void*& block = blocks->by_key[key];
  if (block) return block;
  const std::span<const uint8_t> bytes = pooled_value(pool, reference, type);
  if (!bytes.empty()) block = memory.dup(bytes.data(), bytes.size());
  return block;
}

// ---- Array bounds: u16 number of pairs, with bit 14 set for a bounded array; u16 item flags; pairs of bounds. With
// bit 15, a further pair has the length with which the items, blobs, are declared

namespace {

constexpr uint16_t bounded_flag = 0x4000;
constexpr uint16_t length_flag = 0x8000;
constexpr uint16_t dimensions_mask = 0x3FFF;
constexpr uint64_t most_items = 0x7FFFFFFF;

// Reads pairs of bounds, and counts the items of such an array. False when there can be no array with these bounds.
bool read_bounds(const uint8_t* at, uint16_t dimensions, std::vector<ArrayBound>& bounds, uint64_t& items) {
  bounds.resize(dimensions);
  if (dimensions) std::memcpy(bounds.data(), at, dimensions * sizeof(ArrayBound));
  items = 1;
  for (const ArrayBound& b : bounds) {
    if (b.upper < b.lower) return false;
    items *= uint64_t(int64_t(b.upper) - b.lower + 1);
    if (items > most_items) return false;
  }
  return true;
}

}  // namespace

std::optional<ArrayBounds> get_array_bounds(const ConstPool& pool, uint32_t reference) {
  const uint8_t* head = pool.at(reference, 4);
  if (!head) return {};
  const uint16_t word = load<uint16_t>(head);
  uint16_t dimensions = word & dimensions_mask;
  const uint8_t* pairs = pool.at(ConstPool::offset(reference) + 4, dimensions * sizeof(ArrayBound));
  ArrayBounds result{.unbounded = !(word & bounded_flag), .item_flags = load<uint16_t>(head + 2), .bounds = {}};
  if (!pairs) return {};
  if (word & length_flag && dimensions) {
    --dimensions;
    result.item_length = load<uint32_t>(pairs + dimensions * sizeof(ArrayBound));
  }
  if (result.unbounded) return result;
  uint64_t items;
  if (!read_bounds(pairs, dimensions, result.bounds, items)) return {};
  return result;
}

uint32_t add_array_bounds(ConstPool& pool, const ArrayBounds& bounds) {
  std::vector<ArrayBound> pairs = bounds.bounds;
  if (bounds.item_length) pairs.push_back({int32_t(bounds.item_length), 0});
  uint16_t word = uint16_t(pairs.size());
  if (!bounds.unbounded) word |= bounded_flag;
  if (bounds.item_length) word |= length_flag;
  std::vector<uint16_t> record = {word, bounds.item_flags};
  record.resize(2 + pairs.size() * sizeof(ArrayBound) / 2);
  if (!pairs.empty()) std::memcpy(&record[2], pairs.data(), pairs.size() * sizeof(ArrayBound));
  return ob_add_const_data(pool, record.data(), pool_bounds, /*count=*/1, record.size() * 2);
}

// ---- Arrays: a descriptor, the bounds, the items

namespace {

struct StoredArray {
  uint16_t item_group;
  uint16_t item_type;
  uint16_t unbounded;
  uint16_t item_flags;
  uint32_t count;
  uint16_t item_size;
  uint16_t dimensions;
  uint32_t addresses[3];  // addresses that the array had in memory
  uint16_t owns_items;
  uint16_t item_length;  // of blobs that are declared with one
};
static_assert(sizeof(StoredArray) == 32);

}  // namespace

std::optional<ArrayConstant> get_array_constant(const ConstPool& pool, uint32_t reference) {
  const uint32_t begin = ConstPool::offset(reference);
  const uint8_t* head = pool.at(begin, sizeof(StoredArray));
  if (!head) return {};
  const auto stored = load<StoredArray>(head);
  const size_t items_at = sizeof(StoredArray) + stored.dimensions * sizeof(ArrayBound);
  const uint8_t* whole = pool.at(begin, items_at + size_t(stored.count) * sizeof(StoredNode));
  ArrayConstant result{stored.item_type, stored.item_flags, stored.unbounded != 0, {}, {}, stored.item_length};
  uint64_t items;
  if (!whole || stored.item_size != sizeof(StoredNode)) return {};
  if (!stored.count && result.unbounded) return result;
  if (!read_bounds(whole + sizeof(StoredArray), stored.dimensions, result.bounds, items)) return {};
  if (stored.count && stored.count != items) return {};
  result.items.resize(stored.count);
  for (uint32_t i = 0; i < stored.count; ++i) {
    if (!load_value_node(load<StoredNode>(whole + items_at + i * sizeof(StoredNode)), result.items[i])) return {};
  }
  if (result.unbounded) result.bounds.clear();
  return result;
}

// ---- Writing

namespace {

// A node like `value` that refers to the constant at `offset` in the pool. Nothing when the pool had no room.
std::optional<OBDATA> constant(const OBDATA& value, uint32_t selector, uint32_t offset) {
  if (offset == no_offset) return {};
  OBDATA node = value;
  node.u = offset | selector;
  node.flags = uint16_t((value.flags & ~style_mask) | style_constant << style_shift);
  node.mark = mark_owned;  // `value` may have been a borrowed one
  return node;
}

std::optional<OBDATA> array_constant(ConstPool& pool, uint32_t selector, const OBDATA& value) {
  const ScriptArray& array = *value.array;
  std::vector<ArrayBound> bounds(array.bounds().begin(), array.bounds().end());
  if (array.unbounded) bounds = {{1, int32_t(array.count)}};
  const StoredArray head{.item_group = no_group,
                         .item_type = array.item_type(),
                         .unbounded = array.unbounded,
                         .item_flags = array.empty.flags,
                         .count = array.count,
                         .item_size = sizeof(StoredNode),
                         .dimensions = uint16_t(bounds.size()),
                         .addresses = {},
                         .owns_items = 1,
                         .item_length = array.item_type() == type_blob ? uint16_t(array.empty.u) : uint16_t(0)};
  std::vector<uint8_t> bytes(sizeof head + bounds.size() * sizeof(ArrayBound) + array.count * sizeof(StoredNode));
  uint8_t* at = bytes.data();
  auto put = [&](const void* data, size_t size) {
    std::memcpy(at, data, size);
    at += size;
  };
  put(&head, sizeof head);
  if (!bounds.empty()) put(bounds.data(), bounds.size() * sizeof(ArrayBound));
  for (uint32_t i = 0; i < array.count; ++i) {
    const std::optional<OBDATA> item = constant_node(pool, selector, *array.at(i));
    if (!item) return {};
    const StoredNode stored = store_node(*item);
    put(&stored, sizeof stored);
  }
  return constant(value, selector, ob_add_const_data(pool, bytes.data(), pool_array, /*count=*/1, bytes.size()));
}

// An empty node like `value`, for values that need no constant, and for objects, which can't be stored.
OBDATA empty_place(const OBDATA& value) {
  OBDATA node = value;
  node.u = 0;
  node.mark = mark_owned;
  return node;
}

}  // namespace

std::optional<OBDATA> constant_node(ConstPool& pool, uint32_t selector, const OBDATA& value) {
  // Numbers of up to 32 bits, for example, are stored in the node itself. A double or longlong needs a constant, since
  // a stored node has no room for it.
  if (value.style() != style_heap || value.is_reference()) return value;
  if (!value.u || value.is_null()) return empty_place(value);
  if (value.is_array()) return array_constant(pool, selector, value);
  auto add = [&](PoolKind kind, const void* data, size_t size) {
    return constant(value, selector, ob_add_const_data(pool, data, kind, /*count=*/1, size));
  };
  switch (value.type) {
    case type_double: return add(pool_double, &value.d, 8);
    case type_longlong: return add(pool_longlong, &value.i, 8);
    case type_decimal: return add(pool_decimal, value.dec, sizeof(Decimal));
    case type_string: return add(pool_text, value.text, (std::char_traits<char16_t>::length(value.text) + 1) * 2);
    // Blobs are added as texts, since both are stored only once if they are equal.
    case type_blob: return add(pool_text, value.blob, size_t(load<uint32_t>(value.blob)) + blob_extra);
    case type_date:
    case type_time:
    case type_datetime: return add(pool_datetime, value.date, sizeof(DateTime));
    default:
      if (!value.is_class()) return {};
      return empty_place(value);
  }
}

std::optional<OBDATA> any_constant(ConstPool& pool, uint32_t selector, const OBDATA& value) {
  const std::optional<OBDATA> held = constant_node(pool, selector, value);
  if (!held) return {};
  const StoredNode stored = store_node(*held);
  return constant(node_empty(type_any), selector,
                  ob_add_const_data(pool, &stored, pool_node, /*count=*/1, sizeof stored));
}

std::optional<OBDATA> get_any_constant(const ConstPool& pool, uint32_t reference) {
  const uint8_t* at = pool.at(reference, sizeof(StoredNode));
  if (!at) return {};
  OBDATA held;
  if (!load_value_node(load<StoredNode>(at), held)) return {};
  return held;
}

}  // namespace kx

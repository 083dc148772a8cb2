// Constant pools, tables of names and global symbols: what everything in a group refers to by number.
#include <cstring>

#include "platform/text/text.h"
#include "runtime/classes/groups.h"
#include "runtime/h/object.h"

namespace kx {

// ---- TextIndex

void TextIndex::reserve(size_t items) {
  const size_t wanted = std::bit_ceil(std::max<size_t>(8, items + items / 2 + 1));
  if (wanted <= cells_.size()) return;
  std::vector<Cell> old = std::move(cells_);
  std::erase_if(old, [](const Cell& c) { return c.item == none; });
  std::sort(old.begin(), old.end(), [](const Cell& a, const Cell& b) { return a.item < b.item; });
  cells_.assign(wanted, {});
  used_ = 0;
  for (const Cell& c : old) add(c.hash, c.item);
}

void TextIndex::add(uint32_t hash, uint32_t item) {
  if ((used_ + 1) * 3 > cells_.size() * 2) reserve(std::max<size_t>(5, used_ * 2));
  const size_t mask = cells_.size() - 1;
  size_t i = hash & mask;
  while (cells_[i].item != none) i = (i + 1) & mask;
  cells_[i] = {hash, item};
  ++used_;
}

// ---- Constant pools

namespace {

constexpr size_t largest_pool = 0x7FFFFFFE;

uint32_t hash_bytes(const void* data, size_t size) {
  return uint32_t(std::hash<std::string_view>()({static_cast<const char*>(data), size}));
}

// A pool that was read has no index yet. Texts and blobs have no records of their own, but a text begins behind the
// end of another datum, and equal bytes serve as well as the text itself.
void index_texts(ConstPool& pool) {
  const size_t units = pool.data.size() / 2;
  const char16_t* text = reinterpret_cast<const char16_t*>(pool.data.data());
  for (size_t begin = 0, i = 0; i < units; ++i) {
    if (text[i]) continue;
    pool.texts.add(hash_bytes(text + begin, (i + 1 - begin) * 2), uint32_t(begin * 2));
    begin = i + 1;
  }
}

size_t alignment(PoolKind kind) {
  switch (int(kind)) {
    case 0: case 1: case 10: case 11: case 14: case 22: return 2;
    case 4: case 23: return 8;
    default: return 4;
  }
}

}  // namespace

std::u16string_view ConstPool::text(uint32_t reference) const {
  const size_t begin = offset(reference);
  if (begin & 1 || begin >= data.size()) return {};
  const char16_t* first = reinterpret_cast<const char16_t*>(data.data() + begin);
  const size_t most = (data.size() - begin) / 2;
  const char16_t* end = std::char_traits<char16_t>::find(first, most, u'\0');
  return end ? std::u16string_view(first, end - first) : std::u16string_view();
}

const uint8_t* ConstPool::at(uint32_t reference, size_t size) const {
  const size_t begin = offset(reference);
  return begin <= data.size() && size <= data.size() - begin ? data.data() + begin : nullptr;
}

PooledPayloads::~PooledPayloads() {
  for (const auto& [offset, block] : blocks) pool_free(block);
}

ConstPool ob_init_conpool() {
  ConstPool pool;
  add_text(pool, u"       ");
  return pool;
}

uint32_t ob_add_const_data(ConstPool& pool, const void* data, PoolKind kind, uint16_t count, size_t size) {
  const uint32_t hash = kind == pool_text ? hash_bytes(data, size) : 0;
  if (kind == pool_text) {
    if (pool.texts.empty()) index_texts(pool);
    const uint32_t found = pool.texts.find(hash, [&](uint32_t offset) {
      const uint8_t* there = pool.at(offset, size);
      return there && !std::memcmp(there, data, size);
    });
    if (found != TextIndex::none) return found;
  }
  const size_t align = alignment(kind), begin = (pool.data.size() + align - 1) / align * align;
  if (begin > largest_pool || size > largest_pool - begin) return no_offset;
  const uint8_t* bytes = static_cast<const uint8_t*>(data);
  pool.data.resize(begin);
  pool.data.insert(pool.data.end(), bytes, bytes + size);
  if (kind == pool_text) pool.texts.add(hash, uint32_t(begin));
  else pool.mappings.push_back({uint32_t(begin), kind, count});
  return uint32_t(begin);
}

uint32_t add_text(ConstPool& pool, std::u16string_view text) {
  const std::u16string copy(text.substr(0, text.find(u'\0')));          // with its terminator
  return ob_add_const_data(pool, copy.c_str(), pool_text, 1, (copy.size() + 1) * 2);
}

}  // namespace kx

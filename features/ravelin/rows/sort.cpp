// Keys for sorting, and the radix sort.
#include "features/ravelin/rows/sort.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>

#include "platform/text/sort_key.h"

namespace kx::ravelin {

// ---- Keys. The bytes of a value are never the beginning of those of another value of its type. So values can stand
// one after the other, and all bits of a value can be inverted when it is sorted in descending order.

// Adds the lowest bytes of a number, of these the highest first: that one decides in a comparison of bytes, too.
void SortKeys::add_number(uint64_t number, int bytes) {
  const uint64_t high_first = __builtin_bswap64(number << (64 - 8 * bytes));
  bytes_.append(reinterpret_cast<const char*>(&high_first), size_t(bytes));
}

// The sign with the place of the first digit, then always 28 digits, as many as a decimal can have: so 12.5 and 12.50
// come out the same.
void SortKeys::add_decimal(const Decimal& number) {
  static constexpr auto powers = [] {
    std::array<uint128, 30> all{1};
    for (size_t i = 1; i < all.size(); ++i) all[i] = all[i - 1] * 10;
    return all;
  }();
  // In the first byte zero is 128. Numbers above zero have more, the greater the more, and those below have less.
  constexpr int zero = 128;
  if (number.is_zero()) return add_number(zero, 1);
  const int count = int(std::ranges::upper_bound(powers, number.digits()) - powers.begin());
  const int magnitude = count - number.places() + 40;  // at least 11, since there are up to 30 places
  uint128 digits = number.digits() * powers[size_t(std::max(28 - count, 0))];
  if (number.negative()) digits = ~digits;
  add_number(uint64_t(number.negative() ? zero - magnitude : zero + magnitude), 1);
  add_number(uint64_t(digits >> 64), 4);  // 28 digits need 94 bits
  add_number(uint64_t(digits), 8);
}

// Null is a byte 0, with which no other value begins, so null comes first. Texts are in the order of the language.
void SortKeys::add(const Value& value, uint16_t type, bool descending) {
  constexpr uint64_t top = uint64_t(1) << 63;  // when this bit of signed numbers is inverted, negative ones come first
  const size_t start = bytes_.size();
  if (is_null(value)) {
    add_number(0, 1);
  } else if (const auto* whole = std::get_if<int64_t>(&value)) {
    if (type == type_longlong) {
      add_number(1, 1);
      add_number(uint64_t(*whole) ^ top, 8);
    } else {
      // These lie between -2^31 and 2^32. With 2^33 more, the first of five bytes is 1 or 2.
      add_number(uint64_t(*whole + (int64_t(1) << 33)), 5);
    }
  } else if (const auto* number = std::get_if<double>(&value)) {
    // Read as a whole number, the bits of a double grow with it, and those of a negative one with its distance from 0.
    const auto bits = std::bit_cast<uint64_t>(*number + 0.0);  // which makes 0 of -0
    const uint64_t ordered = bits & top ? ~bits : bits | top;
    // The lowest would begin with 0, as null does. So those that begin with 0 or 1 get another 1 in front.
    if (ordered >> 56 <= 1) add_number(1, 1);
    add_number(ordered, 8);
  } else if (const auto* decimal = std::get_if<Decimal>(&value)) {
    add_decimal(*decimal);
  } else if (const auto* moment = std::get_if<DateTime>(&value)) {
    add_number(uint64_t(pack(*moment)) | top, 8);
  } else if (const auto* text = std::get_if<Text>(&value)) {
    append_sort_key(*text, bytes_);
  }
  if (descending) {
    for (size_t i = start; i < bytes_.size(); ++i) bytes_[i] = char(~bytes_[i]);
  }
  key_->size = std::min<size_t>(bytes_.size() - key_->start, (1 << 24) - 1);  // what is after 16 MB doesn't count
}

// The eight bytes after the first `depth` ones of a row's key, as a number that sorts like them. After the end of the
// key are zeros.
uint64_t SortKeys::word(RowSlot slot, size_t depth) const {
  const Key key = keys_[slot];
  uint64_t bytes = 0;
  if (key.size >= depth + 8) std::memcpy(&bytes, bytes_.data() + key.start + depth, 8);
  else if (key.size > depth) std::memcpy(&bytes, bytes_.data() + key.start + depth, key.size - depth);
  return __builtin_bswap64(bytes);
}

// ---- Sorting

// A row with the eight bytes that are being sorted by.
struct __attribute__((packed, aligned(4))) SortKeys::Entry {
  uint64_t word;
  RowSlot slot;
};

namespace {

// By insertion, the quickest way for a few entries.
template <class Entry>
void sort_few(Entry* entries, size_t count) {
  for (size_t i = 1; i < count; ++i) {
    const Entry entry = entries[i];
    size_t at = i;
    for (; at && entries[at - 1].word > entry.word; --at) entries[at] = entries[at - 1];
    entries[at] = entry;
  }
}

// Spreads the entries into buckets by the highest eight bits in which they differ, and so on within each bucket. Each
// time they go from `entries` to `other`, or back. In the end they lie in `other` if they shall `move`, else in
// `entries`.
template <class Entry>
void sort_words(Entry* entries, Entry* other, size_t count, bool move = false) {
  uint64_t differing = 0;  // the bits that aren't the same in all entries; stays 0 for a few, which are sorted at once
  constexpr size_t few = 48;
  if (count <= few) {
    sort_few(entries, count);
  } else {
    for (size_t i = 1; i < count; ++i) differing |= entries[i].word ^ entries[0].word;
  }
  if (!differing) {  // they are in order
    if (move) std::copy_n(entries, count, other);
    return;
  }
  const int shift = std::max(int(std::bit_width(differing)) - 8, 0);
  uint32_t ends[256] = {};
  for (size_t i = 0; i < count; ++i) ++ends[entries[i].word >> shift & 255];
  // So far these are the sizes of the buckets. Each becomes the beginning of its bucket, and moves to the end while the
  // bucket is filled.
  uint32_t sum = 0;
  for (uint32_t& end : ends) {
    const uint32_t size = end;
    end = sum;
    sum += size;
  }
  for (size_t i = 0; i < count; ++i) {
    uint32_t& end = ends[entries[i].word >> shift & 255];
    other[end] = entries[i];
    ++end;
  }
  // The buckets lie in `other` now, so those that shall not move have to go back.
  for (uint32_t begin = 0; const uint32_t end : ends) {
    if (begin != end) sort_words(other + begin, entries + begin, end - begin, !move);
    begin = end;
  }
}

}  // namespace

void SortKeys::sort(std::vector<RowSlot>& slots) const {
  // Rows, side by side by now, whose keys agree in the first `depth` bytes. At first all rows are one run.
  struct Run {
    size_t begin;
    size_t end;
    size_t depth;
  };
  std::vector<Entry> entries(slots.size());
  const std::unique_ptr<Entry[]> spare(new Entry[slots.size()]);
  for (size_t i = 0; i < slots.size(); ++i) entries[i].slot = slots[i];
  for (std::vector<Run> open{{0, slots.size(), 0}}; !open.empty();) {
    const auto [begin, end, depth] = open.back();
    open.pop_back();
    bool longer = false;  // a key goes on after the next eight bytes
    for (size_t i = begin; i < end; ++i) {
      // The keys lie anywhere in memory, so they are asked for some rows ahead.
      if (i + 16 < end) __builtin_prefetch(&keys_[entries[i + 16].slot]);
      if (i + 8 < end) __builtin_prefetch(bytes_.data() + keys_[entries[i + 8].slot].start + depth);
      entries[i].word = word(entries[i].slot, depth);
      longer |= keys_[entries[i].slot].size > depth + 8;
    }
    sort_words(entries.data() + begin, spare.get() + begin, end - begin);
    if (!longer) continue;

    // Rows that still agree are sorted again, by the next eight bytes.
    size_t first = begin;
    while (first < end) {
      size_t next = first + 1;
      while (next < end && entries[next].word == entries[first].word) ++next;
      if (next - first > 1) open.push_back({first, next, depth + 8});
      first = next;
    }
  }
  for (size_t i = 0; i < slots.size(); ++i) slots[i] = entries[i].slot;
}

}  // namespace kx::ravelin

// Keys for sorting, and the radix sort.
#include "features/ravelin/rows/sort.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>

#include "platform/text/sort_key.h"

namespace kx::ravelin {

// ---- Keys. None is the beginning of another of its type, so they can be joined, and turned round by their bits.

// The highest byte comes first, as in a comparison of texts.
void SortKeys::add_number(uint64_t number, int bytes) {
  const uint64_t high_first = __builtin_bswap64(number << (64 - 8 * bytes));
  bytes_.append(reinterpret_cast<const char*>(&high_first), size_t(bytes));
}

// The sign with the place of the first digit, then always as many digits: 12.5 and 12.50 come out the same.
void SortKeys::add_decimal(const Decimal& number) {
  static constexpr auto powers = [] {
    std::array<uint128, 30> all{1};
    for (size_t i = 1; i < all.size(); ++i) all[i] = all[i - 1] * 10;
    return all;
  }();
  if (number.is_zero()) return add_number(128, 1);
  const int count = int(std::ranges::upper_bound(powers, number.digits()) - powers.begin());
  const int magnitude = count - number.places() + 40;
  uint128 digits = number.digits() * powers[size_t(std::max(28 - count, 0))];
  if (number.negative()) digits = ~digits;
  add_number(uint64_t(number.negative() ? 128 - magnitude : 128 + magnitude), 1);
  add_number(uint64_t(digits >> 64), 4);
  add_number(uint64_t(digits), 8);
}

// Null begins with the lowest byte, so it comes first. The others are written so that their bytes are in the order of
// the values: numbers with their sign turned round, texts as the language sorts them.
void SortKeys::add(const Value& value, uint16_t type, bool descending) {
  constexpr uint64_t top = uint64_t(1) << 63;
  const size_t start = bytes_.size();
  if (is_null(value)) {
    add_number(0, 1);
  } else if (const auto* whole = std::get_if<int64_t>(&value)) {
    if (type == type_longlong) {
      add_number(1, 1);
      add_number(uint64_t(*whole) ^ top, 8);
    } else {
      add_number(uint64_t(*whole + (int64_t(2) << 32)), 5);
    }
  } else if (const auto* number = std::get_if<double>(&value)) {
    // The lowest numbers would begin like null, so they all get one byte more.
    const auto bits = std::bit_cast<uint64_t>(*number + 0.0);
    const uint64_t ordered = bits & top ? ~bits : bits | top;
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
  key_->size = std::min<size_t>(bytes_.size() - key_->start, (1 << 24) - 1);
}

// Eight bytes of a row's key as a number that sorts like them; behind the end are zeros.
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

// Spreads the entries into heaps by the highest eight bits in which they differ, and so on within each heap. They
// change places with `other` each time, and are to end up there if they `move`.
template <class Entry>
void sort_words(Entry* entries, Entry* other, size_t count, bool move = false) {
  // The bits that aren't the same in all of them.
  uint64_t differing = 0;
  if (count <= 48) {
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
  // From the size of each heap to its beginning, which moves to its end while the heap is filled.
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
  for (uint32_t begin = 0; const uint32_t end : ends) {
    if (begin != end) sort_words(other + begin, entries + begin, end - begin, !move);
    begin = end;
  }
}

}  // namespace

void SortKeys::sort(std::vector<RowSlot>& slots) const {
  struct Run {
    size_t begin;
    size_t end;
    size_t depth;
  };
  // Runs are rows that agree in the bytes before `depth`. At first all rows are one.
  std::vector<Entry> entries(slots.size());
  const std::unique_ptr<Entry[]> spare(new Entry[slots.size()]);
  for (size_t i = 0; i < slots.size(); ++i) entries[i].slot = slots[i];
  for (std::vector<Run> open{{0, slots.size(), 0}}; !open.empty();) {
    const auto [begin, end, depth] = open.back();
    open.pop_back();
    bool longer = false;
    for (size_t i = begin; i < end; ++i) {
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

#include "features/ravelin/rows/key_index.h"

#include <algorithm>
#include <bit>

#include "platform/text/weight.h"

namespace kx::ravelin {

namespace {

// A number that equal decimals have in common, although they may differ in their places, as 1.5 and 1.50 do, or in the
// sign of a zero.
uint64_t bits_of(const Decimal& number) {
  uint128 digits = number.digits();
  int places = number.places();
  for (; places && digits % 10 == 0; --places) digits /= 10;
  return uint64_t(digits) ^ uint64_t(places) << 58 ^ uint64_t(number.negative() && digits) << 57;
}

}  // namespace

// The lowest bit but one of a hash is always set, so that it is neither `null_key`, 0, nor `any_key`, 1.
SearchKey key_of(const Value& value) {
  constexpr uint64_t spread = 0x9E3779B97F4A7C15;  // multiplying by it mixes all bits into the highest ones
  uint64_t hash = 1;
  if (const auto* whole = std::get_if<int64_t>(&value)) {
    hash = uint64_t(*whole);
  } else if (const auto* text = std::get_if<Text>(&value)) {
    for (const char16_t c : *text) {
      if (!equals_only_itself(c)) return any_key;
      hash = (hash ^ c) * spread;
    }
  } else if (const auto* decimal = std::get_if<Decimal>(&value)) {
    hash = bits_of(*decimal);
  } else if (const auto* number = std::get_if<double>(&value)) {
    hash = std::bit_cast<uint64_t>(*number + 0.0);  // -0.0 becomes 0.0, which it equals
  } else if (const auto* moment = std::get_if<DateTime>(&value)) {
    hash = uint64_t(pack(*moment) >> fraction_bits);  // conditions compare whole seconds
  } else {
    return is_null(value) ? null_key : any_key;
  }
  return SearchKey(hash * spread >> 32) | 2;
}

void KeyIndex::add(SearchKey key, RowSlot slot) {
  if (key == null_key) return;  // nobody finds null, which equals nothing
  if (key == any_key) return insert_into(any_, slot);
  if (2 * (used_ + 1) > entries_.size()) grow();
  Entry& entry = entries_[place_of(key)];
  if (entry.key == null_key) {
    entry = {key, slot};
    ++used_;
    return;
  }

  SlotList& rows = several_[key];
  if (entry.slot != no_slot) insert_into(rows, entry.slot);
  entry.slot = no_slot;
  insert_into(rows, slot);
}

void KeyIndex::remove(SearchKey key, RowSlot slot) {
  if (key == null_key) return;
  if (key == any_key) return erase_from(any_, slot);
  const size_t place = place_of(key);
  if (entries_[place].slot == slot) return drop_entry(place);
  const auto rows = several_.find(key);
  erase_from(rows->second, slot);
  if (rows->second.size()) return;  // even if one row is left: the list may soon grow again
  several_.erase(rows);
  drop_entry(place);
}

int32_t KeyIndex::next(SearchKey key, int32_t from, int step) const {
  int32_t row = 0;
  const Entry entry = used_ ? entries_[place_of(key)] : Entry();  // at first there is no table to look into
  if (entry.key == key) {
    if (entry.slot == no_slot) row = next_in(several_.find(key)->second, from, step);
    else row = int32_t(rows_->index_of(entry.slot) + 1);
    const bool lies_behind = (row - from) * step < 0;  // the search has begun beyond it
    if (lies_behind) row = 0;
  }
  // A row that only a comparison can judge, and so is in `any_`, may come first.
  const int32_t any = any_.size() ? next_in(any_, from, step) : 0;
  if (!row) return any;
  if (!any) return row;
  return step < 0 ? std::max(row, any) : std::min(row, any);
}

// ---- The hash table

// The highest bits of a key are its own place in the table: as many as it takes to number the entries, whose count is a
// power of 2. If that place is taken, the key has the next free one.
void KeyIndex::grow() {
  std::vector<Entry> old(std::max<size_t>(16, 2 * entries_.size()));
  old.swap(entries_);  // now `entries_` is the larger table, and empty
  shift_ = 32 - std::countr_zero(entries_.size());
  for (const Entry& entry : old) {
    if (entry.key != null_key) entries_[place_of(entry.key)] = entry;
  }
}

void KeyIndex::drop_entry(size_t place) {
  // Entries after this one that found their own places taken move up, or they wouldn't be found after the gap. None
  // moves to a place before its own.
  for (size_t next = behind(place); entries_[next].key != null_key; next = behind(next)) {
    // How far `next` is after another place. The table is a ring, where the first entry follows the last.
    const auto steps_from = [&](size_t other) { return (next - other) & (entries_.size() - 1); };
    if (steps_from(entries_[next].key >> shift_) < steps_from(place)) continue;
    entries_[place] = entries_[next];
    place = next;
  }
  entries_[place] = {};
  --used_;
}

// ---- Lists

// Where in the list the first row with this mark or a higher one is. Mostly that is the beginning or the end.
size_t KeyIndex::place_in(const SlotList& rows, uint64_t mark) const {
  size_t first = 0;
  size_t end = rows.size();
  if (!end || rows_->mark_of(rows[0]) >= mark) return 0;
  if (rows_->mark_of(rows[end - 1]) < mark) return end;
  while (first < end) {
    const size_t middle = (first + end) / 2;
    if (rows_->mark_of(rows[middle]) < mark) first = middle + 1;
    else end = middle;
  }
  return first;
}

void KeyIndex::insert_into(SlotList& rows, RowSlot slot) {
  rows.insert(place_in(rows, rows_->mark_of(slot)), {&slot, 1});
}

void KeyIndex::erase_from(SlotList& rows, RowSlot slot) { rows.erase(place_in(rows, rows_->mark_of(slot)), 1); }

int32_t KeyIndex::next_in(const SlotList& rows, int32_t from, int step) const {
  const uint64_t mark = rows_->mark_of((*rows_)[size_t(from - 1)]);
  // Backwards it is the last row up to the mark. If there is none, the place becomes a huge number.
  const size_t place = step < 0 ? place_in(rows, mark + 1) - 1 : place_in(rows, mark);
  return place < rows.size() ? int32_t(rows_->index_of(rows[place]) + 1) : 0;
}

}  // namespace kx::ravelin

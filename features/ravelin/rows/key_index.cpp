#include "features/ravelin/rows/key_index.h"

#include <algorithm>
#include <bit>

#include "platform/text/weight.h"

namespace kx::ravelin {

namespace {

// Equal decimals differ in their places.
uint64_t bits_of(const Decimal& number) {
  uint128 digits = number.digits();
  int places = number.places();
  for (; places && digits % 10 == 0; --places) digits /= 10;
  return uint64_t(digits) ^ uint64_t(places) << 58 ^ uint64_t(number.negative() && digits) << 57;
}

}  // namespace

SearchKey key_of(const Value& value) {
  constexpr uint64_t spread = 0x9E3779B97F4A7C15;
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
    hash = std::bit_cast<uint64_t>(*number + 0.0);  // there are two zeros
  } else if (const auto* moment = std::get_if<DateTime>(&value)) {
    hash = uint64_t(pack(*moment) >> fraction_bits);  // seconds are compared
  } else {
    return is_null(value) ? null_key : any_key;
  }
  return SearchKey(hash * spread >> 32) | 2;
}

// What stands for a row where a key has several.
constexpr RowSlot in_several = no_slot;

void KeyIndex::add(SearchKey key, RowSlot slot) {
  if (key == null_key) return;
  if (key != any_key) {
    const auto [known, is_new] = single_.try_emplace(key, slot);
    if (is_new || known->second == slot) return;
    if (known->second != in_several) several_.insert({key, known->second});
    known->second = in_several;
  }
  several_.insert({key, slot});
}

void KeyIndex::remove(SearchKey key, RowSlot slot) {
  const auto known = single_.find(key);
  if (known != single_.end() && known->second == slot) return void(single_.erase(known));
  const auto entry = several_.find(Entry{key, slot});
  if (entry == several_.end()) return;
  const auto next = several_.erase(entry);
  const bool more =
      (next != several_.end() && next->key == key) || (next != several_.begin() && std::prev(next)->key == key);
  if (!more && known != single_.end()) single_.erase(known);
}

int32_t KeyIndex::next_of_several(SearchKey key, int32_t from, int step) const {
  SlotList& rows = *several_.key_comp().rows;
  const Place place{key, rows.mark_of(rows[size_t(from - 1)])};
  auto found = step < 0 ? several_.upper_bound(place) : several_.lower_bound(place);
  if (found == (step < 0 ? several_.begin() : several_.end())) return 0;
  if (step < 0) --found;
  return found->key == key ? int32_t(rows.index_of(found->slot) + 1) : 0;
}

int32_t KeyIndex::next(SearchKey key, int32_t from, int step) const {
  int32_t row = 0;
  if (const auto known = single_.find(key); known != single_.end()) {
    if (known->second == in_several) row = next_of_several(key, from, step);
    else row = int32_t(several_.key_comp().rows->index_of(known->second) + 1);
    if ((row - from) * step < 0) row = 0;
  }
  const bool has_any = !several_.empty() && several_.begin()->key == any_key;
  const int32_t any = has_any ? next_of_several(any_key, from, step) : 0;
  if (!row || !any) return row + any;
  return step < 0 ? std::max(row, any) : std::min(row, any);
}

}  // namespace kx::ravelin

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

uint32_t KeyIndex::key_of(const Value& value) {
  constexpr uint64_t spread = 0x9E3779B97F4A7C15;
  uint64_t hash = 1;
  if (const auto* whole = std::get_if<int64_t>(&value)) {
    hash = uint64_t(*whole);
  } else if (const auto* text = std::get_if<Text>(&value)) {
    for (const char16_t c : *text) {
      if (!has_weight(c)) return any_key;
      hash = (hash ^ c) * spread;
    }
  } else if (const auto* decimal = std::get_if<Decimal>(&value)) {
    hash = bits_of(*decimal);
  } else if (const auto* number = std::get_if<double>(&value)) {
    hash = std::bit_cast<uint64_t>(*number + 0.0);  // there are two zeros
  } else if (const auto* moment = std::get_if<DateTime>(&value)) {
    hash = uint64_t(pack(*moment) >> fraction_bits);  // seconds are compared
  } else if (!is_null(value)) {
    return any_key;
  }
  return uint32_t(hash * spread >> 32) | 1;
}

int32_t KeyIndex::next_of(uint32_t key, int32_t from, int step) const {
  SlotList& rows = *entries_.key_comp().rows;
  const Place place{key, rows.mark_of(rows[size_t(from - 1)])};
  auto found = step < 0 ? entries_.upper_bound(place) : entries_.lower_bound(place);
  if (found == (step < 0 ? entries_.begin() : entries_.end())) return 0;
  if (step < 0) --found;
  return found->key == key ? int32_t(rows.index_of(found->slot) + 1) : 0;
}

int32_t KeyIndex::next(uint32_t key, int32_t from, int step) const {
  const bool has_any = !entries_.empty() && entries_.begin()->key == any_key;
  const int32_t known = next_of(key, from, step), any = has_any ? next_of(any_key, from, step) : 0;
  if (!known || !any) return known + any;
  return step < 0 ? std::max(known, any) : std::min(known, any);
}

}  // namespace kx::ravelin

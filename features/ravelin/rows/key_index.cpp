#include "features/ravelin/rows/key_index.h"

#include <algorithm>

#include "platform/text/weight.h"

namespace kx::ravelin {

uint32_t KeyIndex::key_of(const Value& value) {
  constexpr uint64_t spread = 0x9E3779B97F4A7C15;
  uint64_t hash = 1;
  if (const auto* whole = std::get_if<int64_t>(&value)) {
    hash = uint64_t(*whole);
  } else if (const auto* text = std::get_if<Text>(&value)) {
    if (!std::ranges::all_of(*text, has_weight)) return any_key;
    for (const char16_t c : *text) hash = (hash ^ c) * spread;
  } else if (!is_null(value)) {
    return any_key;
  }
  return uint32_t(hash * spread >> 32) | 1;
}

int32_t KeyIndex::next_of(uint32_t key, int32_t from, int step) const {
  auto found = step < 0 ? places_.upper_bound({key, from}) : places_.lower_bound({key, from});
  if (found == (step < 0 ? places_.begin() : places_.end())) return 0;
  if (step < 0) --found;
  return found->first == key ? found->second : 0;
}

int32_t KeyIndex::next(uint32_t key, int32_t from, int step) const {
  const int32_t known = next_of(key, from, step), any = next_of(any_key, from, step);
  if (!known || !any) return known + any;
  return step < 0 ? std::max(known, any) : std::min(known, any);
}

}  // namespace kx::ravelin

/*
 * Answers names that `recent_` misses, from `all_` or else the definition, and puts them into
 * `recent_`, replacing whatever had the same hash.
 */
#include "features/ravelin/store/known_names.h"

namespace kx::ravelin {

const KnownName KnownNames::nothing_;

const KnownName& KnownNames::search(Text name, const Definition& definition, const Rows& rows) {
  auto known = all_.find(name);
  if (known == all_.end()) {
    const int number = definition.field_number(name);
    if (!number) return nothing_;
    constexpr size_t most = 1000;  // a script may make up ever new spellings
    if (all_.size() == most) forget();
    known = all_.emplace(name, number).first;
  }
  const int number = known->second;
  const Column* const cells = number <= definition.column_count() ? &rows.column(number - 1) : nullptr;
  const Spelling spelling(name);
  KnownName& recent = recent_[spelling.hash()];
  // The map's keys stay in place when it grows, so this pointer holds until `all_` is cleared.
  recent = {.spelling = spelling, .name = known->first.data(), .number = number, .cells = cells};
  return recent;
}

void KnownNames::forget() {
  all_.clear();
  // Its entries point into the keys just freed.
  recent_ = {};
}

}  // namespace kx::ravelin

#include "runtime/model/feature.h"

#include <algorithm>
#include <stdexcept>
#include <typeindex>

namespace kx {

// Each kind of state gets a number at its first use, which is its place in all sessions.
size_t feature_slot(const std::type_info& type) {
  static std::mutex mutex;
  static auto& known = *new std::vector<std::type_index>;  // threads may outlive static objects
  const std::lock_guard lock(mutex);
  const size_t slot = size_t(std::ranges::find(known, std::type_index(type)) - known.begin());
  if (slot == FeatureStates::most) throw std::length_error("too many kinds of FeatureState");
  if (slot == known.size()) known.emplace_back(type);
  return slot;
}

void tell_features(ObThis* s, void (FeatureState::*what)(ObThis*)) {
  // The loop uses an index, since a feature that is told may make a further state.
  for (size_t i = s->features.all.size(); i-- > 0;) {
    FeatureState& state = *s->features.all[i];
    (state.*what)(s);
  }
}

// The youngest state ends first. While a state ends, the older ones can still be used.
void end_features(ObThis* s) {
  FeatureStates& features = s->features;
  while (!features.all.empty()) {
    const std::shared_ptr<FeatureState> last = std::move(features.all.back());
    features.all.pop_back();
    *std::ranges::find(features.by_slot, last.get()) = nullptr;
  }
}

}  // namespace kx

// When the collector last looked for objects that only refer to each other, and whether it is worth doing again.
#pragma once
#include "runtime/h/feature.h"

namespace kx {

struct RingSearch : FeatureState {
  uint32_t end = 0;       // of the last search, in milliseconds
  uint32_t duration = 0;  // of that search, in milliseconds
  uint32_t left = 0;      // the fewest objects that there have been since
  // Since then an object with scripts of its own was made, or one has lost a listed holder and kept others. Other new
  // objects only cost memory, and are counted when the next search is considered.
  bool needed = true;
};

// Memory has run short of what a script's rings may hold: it looks for them at its next backward jump.
constexpr auto attention_rings = Attention(16);
void ob_consider_ring_search(ObThis*);  // when objects are about to take more memory
void ob_search_rings_in_script(ObThis*);

inline void need_ring_search(ObThis* s) {
  if (RingSearch* search = find_state<RingSearch>(s)) search->needed = true;
}

// For lists that are made when the memory may be used up: false when there is no room for one more. A list that has
// once been refused some keeps to what it has.
template <class List>
bool add_if_room(List& list, typename List::value_type one, bool& is_short) {
  if (list.size() == list.capacity() && is_short) return false;
  try {
    list.push_back(one);
    return true;
  } catch (const std::bad_alloc&) {
    is_short = true;
    return false;
  }
}

}  // namespace kx

// Rings are objects that only refer to each other, which the collector has to look for. Here is when it did so last,
// and whether it is worth doing again.
#pragma once
#include "runtime/h/feature.h"

namespace kx {

struct RingSearch : FeatureState {
  uint32_t end = 0;       // of the last search: its time as tick_count() gives it, in milliseconds
  uint32_t duration = 0;  // of that search, in milliseconds
  uint32_t left = 0;      // the fewest objects that there have been since
  // Whether a ring may have come loose since then: an object is no longer held by one place, such as a field, but still
  // by others; or a new object was made. Objects of light classes (light.h), which no script hears of, don't count as
  // new here: they only cost memory, so their number decides.
  bool needed = true;
};

// A further reason for the interpreter to look up from its loop: the running script has taken much memory, which its
// rings may hold. They are searched for at its next backward jump.
constexpr auto attention_rings = Attention(16);
void ob_consider_ring_search(ObThis*);    // objects are about to take more memory: asks for a search if it is worth it
void ob_search_rings_in_script(ObThis*);  // the search itself

inline void need_ring_search(ObThis* s) {
  if (RingSearch* search = find_state<RingSearch>(s)) search->needed = true;
}

// For lists that are made when the memory may be used up: false when there is no room for one more. `is_short` says
// that more memory has been refused once; from then on the list only uses the room that it has.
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

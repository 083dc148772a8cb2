// Rings are objects that only refer to each other, so the collector (collector.cpp) has to search for them. This header
// knows when the last search was, and whether another one may be worth it.
#pragma once
#include "runtime/model/feature.h"

namespace kx {

struct RingSearch : FeatureState {
  uint32_t end = 0;       // of the last search: its time as tick_count() gives it, in milliseconds
  uint32_t duration = 0;  // of that search, in milliseconds
  uint32_t left = 0;      // the fewest objects that there have been since that search
  // Whether a ring may have come loose since that search. This is so if an object has lost one holder, such as a field,
  // but still has others, or if a new object was made. New objects of light classes (light.h) aren't noted here: they
  // only cost memory, so their number decides.
  bool needed = true;
};

// A reason for the interpreter to interrupt its loop: the running script has taken much memory, which rings may hold.
// The interpreter has them searched for at the script's next backward jump.
constexpr auto attention_rings = Attention(16);
void consider_ring_search(ObThis*);    // called before objects take more memory: asks for a search if it is worth it
void search_rings_in_script(ObThis*);  // the search itself

inline void need_ring_search(ObThis* s) {
  if (RingSearch* search = find_state<RingSearch>(s)) search->needed = true;
}

// Adds an element to a list that is made when the memory may be used up. False when there is no room for the element.
// `is_short` says that more memory has been refused once: from then on, only the room that is there already is used.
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

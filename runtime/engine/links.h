// What code refers to but each session resolves for itself: shared and global variables, classes, global functions.
// Instructions name them by one number for the whole process; each session has a table of addresses.
#pragma once
#include "runtime/engine/code.h"

namespace kx {

// What an instruction refers to, seen from the group of its code.
struct Link {
  enum Kind : uint8_t {
    shared_variable,  // number: its place in the group's table; gives its OBDATA
    global_variable,  // number: the group's global symbol; gives the declaring group's OBDATA
    object_class,     // number: a class id as the group writes it; gives the SessionClass
    function          // number: a routine symbol of the class in `type`, `slot` its slot; gives the CallTarget
  };
  Kind kind;
  OB_GROUP_DATA* group;
  uint16_t number;
  uint16_t slot = 0;
  uint16_t type = no_class;
};

// A thing keeps its number however often its group is loaded, as long as that has the same number. Throws BadCode when
// there are too many.
uint32_t link_number(const Link&);
size_t most_links();                           // as many as a session's table holds
void* resolve_link(ObThis*, uint32_t number);  // also enters it in the session's table; null after an error
// Does so quickly when the session has resolved the link before.
inline void* follow_link(ObThis* s, uint32_t number) {
  void* const known = s->engine.links[number];
  return known ? known : resolve_link(s, number);
}
// The session has dropped or rebuilt the group, or (null) names may lead elsewhere.
void forget_links(ObThis*, const OB_GROUP_DATA*);

}  // namespace kx

// What code refers to but each session resolves for itself: shared and global variables, classes, global functions.
// Instructions name them by one number for the whole process; each session has a table of addresses.
#pragma once
#include "runtime/engine/code.h"

namespace kx {

// What an instruction refers to, seen from the group of its code. A SessionClass is a class as this session has it, and
// a CallTarget is what a call needs to know of a function.
struct Link {
  enum Kind : uint8_t {
    shared_variable,  // number: the variable's place in the group's table; leads to its OBDATA
    global_variable,  // number: the group's global symbol; leads to the declaring group's OBDATA
    object_class,     // number: a class id as the group writes it; leads to the SessionClass
    function          // number: a symbol of the class `type`; slot: the routine's; leads to the CallTarget
  };
  Kind kind;
  OB_GROUP_DATA* group;
  uint16_t number;
  uint16_t slot = 0;
  uint16_t type = no_class;
};

// The number of a link. It stays the same when its group is loaded again, as long as the group gets the same number.
// Throws BadCode when there are too many links.
uint32_t link_number(const Link&);
size_t most_links();  // how many links a session's table has room for
// Finds what the link leads to in this session, and enters it in the session's table. Null after an error.
void* resolve_link(ObThis*, uint32_t number);
inline void* follow_link(ObThis* s, uint32_t number) {
  void* const known = s->engine.links[number];
  return known ? known : resolve_link(s, number);
}
// Has the session look up everything again: it has dropped or rebuilt a group, or names may lead elsewhere.
void forget_links(ObThis*);

}  // namespace kx

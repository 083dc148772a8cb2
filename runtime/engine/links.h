// What code refers to but each session resolves for itself: shared and global variables, classes, global functions.
// Instructions name them by numbers, and each session has a table of addresses.
#pragma once
#include <compare>
#include <memory>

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
  uint16_t group;  // each session has a copy of it, under the same number
  uint16_t number;
  uint16_t slot = 0;
  uint16_t type = no_class;
  auto operator<=>(const Link&) const = default;
};

// The numbers of links in the code that the sessions of a loader run. They belong to the loader and end with it. Only
// the code of the built-in classes has numbers that stay: there is one copy of it for the process.
class LinkNumbers;
std::shared_ptr<LinkNumbers> new_link_numbers();

// The number of a link. It stays the same when its group is loaded again, as long as the group gets the same number.
// Throws BadCode when there are too many links.
uint32_t link_number(ObThis*, const Link&);

// Every session has a table with so many places for what it finds behind links, from the beginning. The loop calls only
// routines whose links have a place there. All others are entered by push_frame, which makes the table larger first.
size_t usual_link_places();
void make_link_table(EngineState&, size_t places);  // an empty one, in place of the one before
void free_link_table(EngineState&);

// What the link leads to in this session; null after an error.
void* follow_link(ObThis*, uint32_t number);
// Has the session look up everything again: it has dropped or rebuilt a group, or names may lead elsewhere.
void forget_links(ObThis*);

}  // namespace kx

// Keeps applications running that were compiled before the built-in classes have grown.
//
// Compiled code names members by number: a field by its place in the object, a function or event by its slot. A new
// member of a built-in class moves all members after it, also in the classes of applications that descend from it. So
// each group notes which built-in classes it uses, with a hash of their declarations and how many members they had.
// When another machine reads the group and a hash differs, the group gets the new numbers before anybody uses it.
// Members of a built-in class are found by name, and all other members move by as much as the built-in ancestor has
// grown. From then on the group costs no more than code that was compiled today.
//
// Groups that are older than such notes get them when they are read, from a table of the numbers that all machines had
// then (first_numbers.h).
#pragma once
#include "runtime/model/group.h"

namespace kx {

// Makes the notes of a group that has just been compiled.
void note_built_in(ObThis*, OB_GROUP_DATA&);
// Gives a group that has just been read the numbers of this machine, before its classes get their tables of slots.
void follow_built_in(ObThis*, OB_GROUP_DATA&);

}  // namespace kx

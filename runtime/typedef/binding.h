// Sessions that run machine code: which function stands in which slot. What a session may run depends on its rights,
// and the built-in classes are shared with sessions that interpret them. So each session has these tables for itself.
//
// The functions of an application's library are in its module. Either somebody has written them by hand, and they stand
// in these tables, or the compiler has generated them from p-code, and they need no tables.
#pragma once
#include <map>
#include <optional>
#include <vector>

#include "runtime/engine/calls/from_scripts.h"
#include "runtime/engine/engine.h"
#include "runtime/typedef/machine_code.h"

namespace kx {

struct BoundGroup {
  bool machine_code = false;                           // else its library has p-code only, which is interpreted
  const TypedefGroupDescriptor* descriptor = nullptr;  // null: the module has failed to give one
  std::u16string name;                                 // of the group, as in "w_main"
  std::vector<std::vector<NativeFunction>> tables;     // one for each class, by class_index; made on first use
};

struct MachineCodeState {
  // The path of the module beside a program, with the functions of the program's own objects. Empty when the program
  // has these functions itself.
  std::u16string program_module;
  std::map<std::u16string, bool, NameLess> handwritten;  // by library: whether its functions are written by hand
  bool has_handwritten = false;                          // whether any library has such functions
  bool has_generated = false;                            // whether any library has generated ones
  // The group's number in this session, by its GroupIndex, which is the same in all sessions of the process.
  std::vector<uint16_t> MachineCodeGroupMap;
  std::vector<BoundGroup> groups;      // by the group's number in this session
  std::vector<uint16_t> unbound;       // groups that are loaded, but whose functions are still to be found
  std::vector<uint16_t> built_in;      // such groups that come with the machine; they wait until a slot is asked for
  OB_CLASS_HNDL called_class = 0;      // the class of the called routine, until the routine makes its frame
  uint16_t called_prototype = 0xFFFF;  // the number of that routine's prototype
};

// Tells the path of the module beside a program, which has the functions of the program's own objects.
void set_program_module(ObThis*, std::u16string_view path);

// The loader notes each group that it loads with the first function, and binds them all with the second when it is
// done: binding loads modules, whose own code may call the loader.
void await_binding(ObThis*, uint16_t group);
void ob_bind_group_classes(ObThis*);

// What a call of the slot runs.
BoundSlot bound_slot(ObThis*, const OB_RUNTIME_CLASS&, uint16_t slot);

// Where a running routine in machine code stands. `depth` counts all running routines, from 0 for the innermost. If
// number `depth` is an interpreted script, nothing is answered, and `depth` becomes its number among the interpreted
// scripts alone. This function is in frame.cpp.
std::optional<CodePlace> machine_code_place(ObThis*, uint32_t& depth);

// ---- The groups that come with the machine. Like any group in machine code, each has a function that answers the
// table of its functions, a GroupEntry.

// The group of all built-in classes (tables.cpp).
extern GroupIndex typedef_index;
void getVtableInfo__typedef(ObThis*, uint16_t group, const TypedefGroupDescriptor**);
// The function of another such group, whose sources are in objects/. Null if no group has that name. (objects.cpp)
GroupEntry builtin_object_entry(std::u16string_view group_name);

// A group's name as a part of a C function's name: signs become capitals, or an X with two digits.
std::u16string ob_sanitize_kx_name(std::u16string_view name, size_t longest = SIZE_MAX);

}  // namespace kx

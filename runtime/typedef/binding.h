// Sessions that run machine code: which function stands in which slot. What a session may run depends on its rights,
// and the built-in classes are shared with sessions that interpret them, so all of this is the session's own.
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
  std::u16string name;                                 // of the object
  std::vector<std::vector<NativeFunction>> tables;     // by the low bits of the class id, made on first use
};

struct MachineCodeState {
  std::u16string program_module;                         // beside a program, for the objects that it carries
  std::map<std::u16string, bool, NameLess> handwritten;  // by library: its module has functions in place of p-code
  bool has_handwritten = false;
  bool has_generated = false;
  // The group's number in this session, by its GroupIndex, which is the same in all sessions of the process.
  std::vector<uint16_t> MachineCodeGroupMap;
  std::vector<BoundGroup> groups;      // by that number
  std::vector<uint16_t> unbound;       // groups that are loaded, but whose functions are still to be found
  std::vector<uint16_t> built_in;      // the same of the machine's own groups, which wait until a slot is asked for
  OB_CLASS_HNDL called_class = 0;      // of the routine that is about to make its frame
  uint16_t called_prototype = 0xFFFF;  // that routine
};

// The program's own objects have a module beside it.
void ob_set_program_module(ObThis*, std::u16string_view path);

// The loader first notes each group that it loads, and has all of them bound when it is done: binding loads modules,
// whose own code may call the loader.
void ob_group_awaits_binding(ObThis*, uint16_t group);
void ob_bind_group_classes(ObThis*);

// What a call of the slot runs.
BoundSlot ob_bound_slot(ObThis*, const OB_RUNTIME_CLASS&, uint16_t slot);

// Where a running routine stands that is machine code. `depth` counts all running ones, from 0 for the innermost. If an
// interpreted script has that number, nothing is answered, and `depth` becomes its number among such scripts alone.
std::optional<CodePlace> machine_code_place(ObThis*, uint32_t& depth);

// ---- The groups that come with the machine. Like any group in machine code, each has a function that answers the
// table of its functions, a GroupEntry.

// The group of all built-in classes.
extern GroupIndex typedef_index;
void getVtableInfo__typedef(ObThis*, uint16_t group, const TypedefGroupDescriptor**);
// The other ones, whose sources are in objects/. Null if none has that name.
GroupEntry builtin_object_entry(std::u16string_view group_name);

// A group's name as a part of a C function's name: signs become capitals, or an X with two digits.
std::u16string ob_sanitize_kx_name(std::u16string_view name, size_t longest = SIZE_MAX);

}  // namespace kx

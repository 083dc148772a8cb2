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
  std::vector<uint16_t> MachineCodeGroupMap;  // by GroupIndex: the group's number in this session
  std::vector<BoundGroup> groups;             // by that number
  std::vector<uint16_t> unbound;              // groups that are loaded, but whose functions are still to be found
  std::vector<uint16_t> built_in;             // such groups of the machine's own, which wait until tables are used
  OB_CLASS_HNDL called_class = 0;             // of the routine that is about to make its frame
  uint16_t called_prototype = 0xFFFF;         // that routine
};

// The program's own objects have a module beside it.
void ob_set_program_module(ObThis*, std::u16string_view path);

// The loader first notes each group that it loads, and has all of them bound when it is done: binding loads modules,
// whose own code may call the loader.
void ob_group_awaits_binding(ObThis*, uint16_t group);
void ob_bind_group_classes(ObThis*);

BoundSlot ob_bound_slot(ObThis*, const OB_RUNTIME_CLASS&, uint16_t slot);

// The routine in machine code that is the `depth`th of all running ones. If that is a script instead, `depth` then
// counts scripts only.
std::optional<CodePlace> machine_code_place(ObThis*, uint32_t& depth);

// ---- The groups that come with the machine

extern GroupIndex typedef_index;
void getVtableInfo__typedef(ObThis*, uint16_t group, const TypedefGroupDescriptor**);
GroupEntry builtin_object_entry(std::u16string_view group_name);  // of those in objects/; null when there is none

// A name as other tools accept it: lower-case letters, digits, _ and escapes.
std::u16string ob_sanitize_kx_name(std::u16string_view name, size_t longest = SIZE_MAX);

}  // namespace kx

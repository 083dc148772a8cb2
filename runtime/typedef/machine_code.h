// Modules are written against this header. A module is a shared object in which the scripts of an application's library
// are functions in C++. tests/machine_code/module/app.cpp is a complete module.
//
// The library keeps its compiled groups, which declare classes, fields and routines as always. A session that runs
// machine code asks the module for the tables of each group that it loads, and calls their functions in place of
// p-code.
#pragma once
#include <atomic>
#include <initializer_list>

#include "runtime/model/error.h"
#include "runtime/model/native.h"

// The one function that a module exports. It answers the GroupEntry of a group, or null when the module has none for
// it. `entry_name` is a name like "_getVtableInfo_NAME@12", where NAME is the group's name as ob_sanitize_kx_name
// writes it. (The entries can't be exported by these names themselves: "@" would begin the version of a symbol.)
extern "C" void* kx_module_lookup(const char* entry_name);

namespace kx {

struct OB_GROUP_DATA;

// This number goes up with every change to this header, or to the two headers that it includes, after which modules
// have to be compiled again. Modules with another version are refused.
constexpr uint32_t machine_code_version = 1;

// ---- The tables of a group

struct NativeMethodRecord {
  uint16_t slot = 0;
  NativeFunction function = nullptr;
};

// The functions of a class itself. In all other slots it has those of its ancestor.
struct NativeClassRecord {
  uint16_t class_id = 0;
  uint32_t count = 0;
  uint32_t first = 0;  // the index of the first one among the group's methods
};

struct TypedefGroupDescriptor {
  uint32_t version = machine_code_version;
  // Of all classes, one after the other. The first class begins at index 1: the record at index 0 is always empty.
  std::span<const NativeMethodRecord> methods;
  std::span<const NativeClassRecord> classes;  // every object class of the group, in the order of its directory
};

// The number of a group in the whole process, while each session has a number of its own for it. A module has a static
// GroupIndex for each of its groups.
struct GroupIndex {
  static constexpr uint32_t unset = 0xFFFFFFFF;
  std::atomic<uint32_t> word{unset};
};

// A module has such a function for each group. It is called whenever a session loads the group. It passes the group's
// GroupIndex and its number in the session to register_machine_code_group (binding.cpp), and answers the tables.
using GroupEntry = void (*)(ObThis*, uint16_t group, const TypedefGroupDescriptor**);
void register_machine_code_group(ObThis*, GroupIndex&, uint16_t group);

// ---- Around every routine (frame.cpp)

// As long as a GroupScope exists, the session has one more call in progress, and the group is the session's current
// one: class numbers mean the classes of this group. If the session hasn't loaded the group, there is no current group.
class GroupScope {
 public:
  GroupScope(ObThis*, const GroupIndex&);
  ~GroupScope();
  GroupScope(const GroupScope&) = delete;
  GroupScope& operator=(const GroupScope&) = delete;
  uint16_t group() const;  // its number in the session, or no_group

 protected:
  ObThis* const session_;
  OB_GROUP_DATA *const group_, *const outer_group_;
};

// The frame of a running routine. A routine is a native (see native.h) that begins by making its frame, and returns
// what finish() or error_tail() answer. The steps between, such as invoke(), answer whether the routine goes on:
//
//   RoutineFrame f(s, orders_index, {node_long(0)});
//   if (!f.invoke(f.self(), total)) return f.error_tail();
//   return f.finish(node_borrowed(f.result()));
class RoutineFrame : public GroupScope {
 public:
  // `locals` are the first values of local variables. These lie where the collector sees them, and end with the frame.
  RoutineFrame(ObThis*, const GroupIndex&, std::initializer_list<OBDATA> locals = {});
  ~RoutineFrame();

  uint16_t line = 0;                 // of the script, for the texts of errors
  OBDATA* variable(uint32_t index);  // parameters first, then locals; null when there is none
  OB_OBJECT_BASE* self();            // the object whose routine this is; null after the error for a null object
  OBDATA& result();                  // the value of the last call, until the next call

  // Calls the routine that the object's own class has in the slot. invoke_as calls the routine of an ancestor instead:
  // `class_id` is the number that this group has for the ancestor's class. Arguments are handed over, unless they are
  // borrowed.
  bool invoke(OB_OBJECT_BASE*, uint16_t slot, std::span<OBDATA> arguments = {});
  bool invoke_as(uint16_t class_id, OB_OBJECT_BASE*, uint16_t slot, std::span<OBDATA> arguments = {});
  // Calls a global or built-in function, which has a class but no object.
  bool call(uint16_t class_id, uint16_t slot, std::span<OBDATA> arguments = {});
  bool create(uint16_t class_id);  // the new object is the result
  // Whether the routine goes on. This must be asked after anything else that can fail or raise an error.
  bool check(bool succeeded = true);

  int32_t finish();
  int32_t finish(const OBDATA& value);
  int32_t error_tail();  // 1: an exception is on its way; 0: a step has failed

 private:
  friend struct FrameChain;  // which finds out where a run stands
  bool after_call(int32_t status, std::span<OBDATA> arguments, const OBDATA& value);
  void keep_result(const OBDATA&);

  const ArgumentList arguments_;
  OT_EXPR_STACK_SLOT* const slots_;  // the object, the last result, the locals
  const uint32_t slot_count_;
  RoutineFrame* const outer_;
  const void* const caller_;  // the interpreter's frame when this frame began
  uint16_t class_id_;
  uint16_t prototype_;
  bool failed_ = false;
};

// ---- What p-code has instructions for. An int32_t is 1, or 0 when there is no such place or the run has to end.

OBDATA node_string(ObThis*, std::u16string_view text);

// a + b becomes the routine's result.
int32_t otcg_string_cat(ObThis*, std::u16string_view a, bool a_null, std::u16string_view b, bool b_null);
int32_t otcg_binary_cat(ObThis*, std::span<const uint8_t> a, bool a_null, std::span<const uint8_t> b, bool b_null);
// From now on the place keeps the object alive that it refers to. Frames do this for their routine's arguments.
void otcg_add_object_argument_reference(ObThis*, OBDATA& argument);
uint16_t otcg_embedded_group(ObThis*, uint16_t group, uint16_t class_id);  // the group that declares the class

// The place of a local variable (counted as by RoutineFrame::variable), of a shared variable, or of a field. If a
// parameter is a reference, the place is the variable that it refers to.
OBDATA* ot_get_local_var(ObThis*, uint32_t index);
OBDATA* ot_get_shared_var(ObThis*, uint16_t group, uint32_t index);
OBDATA* ot_get_field_lv(ObThis*, OB_OBJECT_BASE*, uint32_t field);
// Storing takes the value over, unless it is borrowed. Items count from 1.
int32_t ot_set_local_var(ObThis*, uint32_t index, OBDATA value);
int32_t ot_set_shared_var(ObThis*, uint16_t group, uint32_t index, OBDATA value);
int32_t ot_set_obinst_var(ObThis*, OB_OBJECT_BASE*, uint32_t field, OBDATA value);
int32_t ot_set_local_array_item(ObThis*, uint32_t index, uint32_t item, OBDATA value);
int32_t ot_set_shared_array_item(ObThis*, uint16_t group, uint32_t index, uint32_t item, OBDATA value);
int32_t ot_set_obinst_array_item(ObThis*, OB_OBJECT_BASE*, uint32_t field, uint32_t item, OBDATA value);

}  // namespace kx

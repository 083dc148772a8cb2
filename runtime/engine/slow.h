// The long halves of the loop's instructions: functions for cases that are rare, or take long anyway. Most are named
// after their instruction: get_field is for GET_FIELD. runtime/engine/code.h lists the instructions and says what their
// operands mean.
//
// An `Ins*` is the running instruction, whose operands a, b and c name slots of the frame that begins at `base`. Unless
// a comment says otherwise, a bool tells whether the run goes on. After a failure the run goes on if an exception is
// pending, since a script may catch the exception. This is why answers look like `item || s->engine.pending_exception`.
#pragma once
#include <cfloat>
#include <cstring>

#include "runtime/engine/calls/by_name.h"

namespace kx {

// The second half of a node has its flags, type, group and mark. These are the second halves of a node that refers to
// no object, and of a node that has no value.
constexpr uint64_t no_object_meta = flags_heap | uint64_t(no_class) << 16 | uint64_t(no_group) << 32;
constexpr uint64_t no_value_meta = flag_in_use | uint64_t(no_group) << 32;

// Two marks of nodes besides those in runtime/model/value.h.
//
// A gap lies between the slots of a script and those of a run that interrupts the script: its value says how many slots
// below it aren't in use.
constexpr uint16_t mark_gap = 3;
// A temporary that counts as a holder of its object until its call has returned.
constexpr uint16_t mark_held = 5;

// What a session remembers of its calls.
struct CallRecords {
  std::vector<std::span<Slot>> interrupted;  // the frames that wait for code outside the interpreter
  // What was looked up before, so that it is found at once the next time; see calls/by_name.h.
  std::vector<KnownCall> by_name;
  std::vector<KnownEvent> events;
  std::vector<NamedClass> named_classes;  // of objects that scripts make by `create using`
  // Of objects that are made in other ways than by the instruction CREATE.
  std::array<std::pair<OB_CLASS_HNDL, SessionClass*>, 16> classes{};
  size_t link_places = 0;  // how many EngineState::links has
  size_t links_end = 0;    // the links behind which something was found have numbers below this one
};

// Copies a node in two halves, as nodes are written: a move of all 16 bytes would wait until both halves are stored.
// The empty asm keeps compilers from merging the two moves. Generated code (machine/generated.h) does without the asm.
[[gnu::always_inline]] inline void copy_node(OBDATA& to, const OBDATA& from) {
  uint64_t word = from.u;
  uint64_t meta;
  std::memcpy(&meta, &from.flags, sizeof meta);
#ifndef KX_GENERATED
  asm("" : "+r"(word));
#endif
  to.u = word;
  std::memcpy(&to.flags, &meta, sizeof meta);
}

// Makes `to` show the value of `from`, which goes on owning its text, array or other payload. Only a decimal is copied,
// since it lies in the slot itself.
void move_any_slow(Slot& to, const Slot& from);
inline void move_any(Slot& to, const Slot& from) {
  if (from.node.type != type_decimal && from.node.type < first_class_type && !from.node.is_array()) {
    copy_node(to.node, from.node);
    if (to.node.mark == mark_owned) to.node.mark = mark_borrowed;
  } else if (from.node.is_object()) {
    // The slot doesn't hold the object. When an object that is `stacked` ends, such slots are emptied.
    if (from.node.object) from.node.object->stacked = true;
    copy_node(to.node, from.node);
  } else {
    move_any_slow(to, from);
  }
}
void move_out(Slot& to, Slot& from);  // `from` is empty afterwards

// Whether something has to be freed before a temporary is overwritten. `ot_type_loc`: the node's value is an address.
inline bool owns_something(const OBDATA& n) { return n.mark == mark_owned && n.u && ot_type_loc(n) && !n.is_object(); }
// Converts the value to that simple type. A value that can't be converted becomes null, and the answer is false unless
// the value was null before.
bool force_type(ObThis*, Slot&, uint16_t type);

// ---- Numbers

// Stores the result of an instruction on reals, or raises an error if it is too large for its type. `exact`: the result
// before it was rounded to that type.
bool store_large(ObThis*, const Ins*, Slot* base, const OBDATA& result, double exact);
bool divide_by_zero(ObThis*, const Ins*, Slot* base);  // raises the error, unless an operand is null
// Whether a result is the largest number of its type, which counts as an overflow of the called routine.
inline bool is_largest(const OBDATA& n) {
  const bool largest = (n.type == type_double && n.d == DBL_MAX) || (n.type == type_real && n.real() == FLT_MAX);
  return largest && !n.is_null() && !n.is_array();
}

// ---- Fields, variables and items

bool get_field(ObThis*, const Ins*, Slot* base);
const Ins* read_last(ObThis*, const Ins*);  // answers where the loop goes on
bool set_field(ObThis*, const Ins*, Slot* base);
bool add_to_field(ObThis*, const Ins*, Slot* base);
bool assign_field(ObThis*, const Ins*, Slot* base);
bool field_reference(ObThis*, const Ins*, Slot* base);
bool item_reference(ObThis*, const Ins*, Slot* base);
bool get_variable(ObThis*, const Ins*, Slot* base);
bool set_variable(ObThis*, const Ins*, Slot* base);
bool link_place(ObThis*, const Ins*, Slot* base);
bool get_item(ObThis*, const Ins*, Slot* base);
bool get_object(ObThis*, const Ins*, Slot* base);
bool get_field_object(ObThis*, const Ins*, Slot* base);
bool get_argument_object(ObThis*, const Ins*, Slot* base);
bool set_item(ObThis*, const Ins*, Slot* base);
bool add_to_item(ObThis*, const Ins*, Slot* base);
bool assign_item(ObThis*, const Ins*, Slot* base);
bool item_place(ObThis*, const Ins*, Slot* base);

// A far array is a field of an object in another session. Only the item that is used travels. Until then the array's
// slot has the object and, in `payload.head`, the number of the field. Indexes count from 0.

// The object of a far array; null when the slot has an array of this session, or nothing.
class OB_OBJECT_REMOTE* far_array(const Slot&);
OBDATA* far_item(const Slot& array, uint32_t index, bool to_change);          // null after an error
bool put_far_item(ObThis*, Slot& result, const Slot& array, uint32_t index);  // the place of the item

// The slot gets the place of a variable or field, for an instruction or call that stores something there.
void put_place(Slot&, OBDATA& variable);
void put_field_place(Slot&, OB_OBJECT_LOCAL&, uint32_t field);
void free_reference(ObThis*, Slot&);  // empties a slot that has a package

// The next three are in handlers/assign.cpp.

// The variable, field or item that a slot leads to: by its place, by an array with an item's number, or by the package
// that an argument by reference is. Null when there is none.
OBDATA* target_place(ObThis*, const Slot& target);
// Assigns the value, or changes the target by it, as the opcode of the p-code does. `of_variable`: the value belongs to
// a variable, which keeps it; otherwise the target takes it over.
bool assign_value(ObThis*, OBDATA& target, Slot& value, uint16_t opcode, bool of_variable);
bool change_value(ObThis*, OBDATA& target, Slot& value, uint16_t opcode);

// ---- Objects, texts, temporaries

bool create_object(ObThis*, const Ins*, Slot* base);
OB_OBJECT_BASE* unless_thrown(ObThis*, OB_OBJECT_BASE* made);
bool init_variable(ObThis*, OBDATA& variable, uint16_t number);  // gives the variable its first value
void drop_value(ObThis*, Slot&, bool object_dies);
inline bool drop_slot(ObThis* s, Slot& slot, bool object_dies) {
  const OBDATA& n = slot.node;
  if (n.is_class() || (n.mark == mark_owned && (ot_type_loc(n) || n.is_reference()))) drop_value(s, slot, object_dies);
  else slot.node = OBDATA{};
  return true;
}
// Both empty a slot and release what it owns; always true. The second one also ends an object that nobody holds.
inline bool drop_temporary(ObThis* s, Slot& slot) { return drop_slot(s, slot, false); }
inline bool drop_temporary_with_object(ObThis* s, Slot& slot) { return drop_slot(s, slot, true); }
bool concatenate(ObThis*, const Ins*, Slot* base);
bool append(ObThis*, const Ins*, Slot* base);
bool append_field(ObThis*, const Ins*, Slot* base);
bool append_any(ObThis*, const Ins*, Slot* base);
bool append_place(ObThis*, const Ins*, Slot* base);

// ---- Calls and returns

bool call_native(ObThis*, const Ins*, Slot* base);  // this and the next one are in calls/from_scripts.cpp
// To be called when a routine returns and nothing but its call has held its object. Ends the object, and answers where
// the loop goes on.
const Ins* leave_last_call(ObThis*, OB_OBJECT_BASE*);
// Releases what the running frame's temporaries own or hold, from that slot on. In calls/unwinding.cpp.
void cut_stack(ObThis*, uint32_t from_slot);
// Gives an argument a copy of an array or structure that is only lent to it. With `callers_stay_lent`, those that
// belong to a variable of the caller aren't copied.
bool own_argument(ObThis*, OBDATA&, bool callers_stay_lent = false);
// To be called before a call, which could end what a temporary only shows. Makes the temporary an owner of its value
// and, with `objects`, also a holder of its object until release_value.
void keep_value(ObThis*, OBDATA&, bool objects);
void release_value(OBDATA&);
bool free_texts(const FrameLayout&, Slot* base);  // frees texts and other payloads that variables own; always true
// To be called when a routine ends: lets go of what its variables hold, if that frees nothing but texts and the like.
// Otherwise the answer is false, and nothing has changed.
[[gnu::always_inline]] inline bool release_simply(const FrameLayout& layout, Slot* base) {
  const uint16_t* const first = layout.release.data();
  const uint16_t* const end = first + layout.release.size();
  const uint16_t* slot = first;
  bool texts = false;
  for (; slot != end; ++slot) {
    const OBDATA& n = base[*slot].node;
    if (!n.u || !ot_type_loc(n)) continue;
    if (n.is_object()) {
      // The object would end now, unless it is the result, which lies in the frame's first slot.
      if (n.object->holder_count == 1 && n.object != base->node.object) break;
      --n.object->holder_count;
    } else if (n.mark == mark_owned) {
      if (n.flags & (flag_array | mode_mask)) break;  // arrays and references take more than texts do
      texts = true;
    }
  }
  if (slot == end) return !texts || free_texts(layout, base);
  while (slot-- != first) {  // gives back the holders that were taken off
    const OBDATA& n = base[*slot].node;
    if (n.u && n.is_object()) ++n.object->holder_count;
  }
  return false;
}

// ---- debug/debugger.cpp

const Ins* rt_debug_line_hook(ObThis*, const Ins*);  // HOOK; answers where the loop goes on
void trace_routine(ObThis*, const DecodedRoutine&, bool begins);
void ot_dbg_funccall(ObThis*, std::u16string_view label, const OB_GROUP_DATA&, const OB_CLASS_ENTRY&,
                     const OB_PROTOTYPE&);
void ot_dbg_funccall(ObThis*, std::u16string_view label, const OB_GROUP_DATA&, const OB_CLASS_ENTRY&,
                     std::u16string_view routine);
void report_inconsistency(ObThis*, std::string_view source, std::string_view text);  // a fault of the system itself
void end_watched_routine(ObThis*);  // called when watched variables are about to end
void watch_trace(ObThis*);          // called before a run: finds out whether the trace wants to see it

}  // namespace kx

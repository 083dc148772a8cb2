// The decoder makes the loop's instructions (code.h) of a routine's p-code.
//
// P-code works on a stack of values: push x, push 1, add. The decoder goes through it once and keeps a description of
// each value that would lie on the stack, an Operand. A value that is only pushed isn't copied: the instruction that
// uses the value names the slot where it already lies. Each operand also has a temporary of its own, the operand's own
// slot, into which the value goes
//   - if the loop has no instruction for what comes next, and an ordinary handler (handlers/) does the work
//   - before scripts can run that change the variable where the value lies (protect)
//   - before paths of the code meet, since all paths must leave the values in the same slots (flush)
//
// Everywhere here, `op` points to an instruction of the p-code: op[0] is its opcode, the words behind are its operands
// (opcodes.def). So the next instruction lies 1 + opcode_info(op[0])->operands words further. Jumps name their target
// in bytes; half of that is the target's word.
#pragma once
#include <optional>
#include <set>

#include "runtime/engine/compute_numbers.h"
#include "runtime/engine/compute_values.h"
#include "runtime/engine/decode/known_type.h"
#include "runtime/engine/decode/verify.h"
#include "runtime/engine/links.h"
#include "runtime/engine/references.h"

namespace kx {

struct BuiltIn;

// The type of an array's items, as far as the array's declaration tells. When the code runs, each item's type is
// checked.
inline uint16_t known_items(OBDATA declared) {
  if (!declared.is_array() || declared.is_reference()) return unknown_type;
  declared.flags &= uint16_t(~flag_array);
  const uint16_t type = known_type(declared);
  if (type == known_object) return type;
  const bool is_number = type < type_code_count && held_in_node(type);
  return is_number ? type : uint16_t(unknown_type);
}

// The declaration of the variable that a parameter by reference stands for.
inline OBDATA variable_behind(OBDATA declared) {
  declared.flags &= uint16_t(~mode_mask);
  return declared;
}

// What the decoder knows of one value of the stack.
struct Operand {
  // Where the value really lies.
  enum Where : uint8_t {
    temporary,  // in the temporary `slot`
    frame,      // in `slot`, which belongs to a variable or constant: whoever keeps the value copies it
    // A decimal is wanted, and `slot` has the number of which it will be made, or shows a decimal that will be copied.
    // Instructions on decimals take any number, so all this is only done if an instruction of another kind comes.
    to_decimal,
    // In no slot yet:
    number,    // `value` itself, which the next instruction may carry
    constant,  // `node`
    offset,    // `value` says where a constant lies in its pool
    function,  // `value` has a function's symbol and, above it, its class (SM_PUSH_FUNC_CLASS)
    // No value, but a place to be assigned to:
    variable,  // the variable in `slot`; only such an operand has no temporary of its own
    link,      // the variable of link `value`
    field,     // field `value` of the object in `slot`
    item,      // the item of the array in `slot` whose number is in slot `index`
    released   // nowhere any more: an argument that the call has released
  };
  Where where = temporary;
  // What the p-code has at this place of its stack, by a letter of opcodes.def: v a value, r a reference package, p the
  // place of a variable, i that of an array item, d the offset of a constant, c the class of a function.
  char kind = 'v';
  uint16_t type = unknown_type;   // see known_type.h
  uint16_t items = unknown_type;  // the type of an array's items
  uint16_t slot = 0;
  uint16_t index = 0;
  int32_t value = 0;
  uint32_t reference = 0;  // of a field: where the constants have its FieldRef (references.h)
  OBDATA node;

  // Can a routine that is called now change the value? One of these is set if the value belongs to a variable, field or
  // constant; for a field or item to be assigned to, they speak of its object or array. Neither is set for a value that
  // nobody else has, such as a sum.
  bool changeable = false;  // yes: it belongs to a field, for example
  bool steady = false;      // no: it belongs to a variable of this routine, for example

  // Must something be released when the value has been used? If neither is set, the type tells: texts must be released,
  // unless they belong to somebody else, and numbers needn't.
  bool self_contained = false;  // no: the value points to nothing outside its slot, although its type allows that
  bool may_own = false;         // perhaps: it may own a text or the like, or be the last to have an object

  // For the result of a call: the last cell of that call in the code. For a value read from a temporary object, which
  // may end with the read: the LAST_READ in front of the read. If the value has to be a number, that instruction is
  // told to make sure of it (At::wants_number). For all other values: -1.
  int32_t checker = -1;
  int32_t read = -1;     // the instruction that has read the value from a field or an argument; -1: none
  bool notify = false;   // a field whose assignment a live control is told of
  bool checked = false;  // a field whose object is known to be there
  bool of_last = false;  // a field of a temporary object, which perhaps ends when the field has been used
  bool wide = false;     // an item whose computed index lies in the temporary after its own
  bool narrow = false;   // a long whose slot still has the integer that it comes from
  // Not null for a number of which the p-code makes a list of subscripts: the instruction that does so. The list is
  // only made if something needs it (defer_list).
  const uint16_t* list = nullptr;

  bool lies_in_frame() const { return where == frame; }
};

// Translates one routine: each instruction of its p-code in turn, then the jumps between them.
class Decoder {
 public:
  Decoder(ObThis*, DecodedRoutine&, const OB_PCODE_BLK&, Decoding);
  void run();

 private:
  // A jump whose distance is entered when all instructions have their places.
  struct OpenJump {
    uint32_t at;      // the instruction that jumps
    uint32_t target;  // the word of the p-code that it leads to
    enum Field : uint8_t { a, b, c } field;
  };

  // ---- decode.cpp

  // The frame
  void lay_out_frame();
  void lay_out_constants();
  void lay_out_variable(uint16_t number);
  void list_statements();
  void emit_prologue();
  void begin_parameter(uint16_t number);
  void begin_variable(uint16_t number);
  void own_parameter(uint16_t number);
  // What the slot of a parameter, variable or constant begins as. Slot 0 has the object whose script runs, so the list
  // begins with slot 1.
  const OBDATA& first_value(uint16_t slot) const { return frame_.initial[slot - 1u]; }
  // Routines with loops have their constants in the frame, after the variables. The slot where such a constant lies;
  // -1: nowhere.
  int constant_slot(const OBDATA&) const;
  bool is_frame_constant(const Operand& operand) const {
    return operand.lies_in_frame() && operand.slot >= first_constant_;
  }
  OBDATA pooled_number(const uint16_t* op) const;  // the double or longlong that the instruction pushes

  // The code
  void begin_instruction();
  void finish();
  void enter_distances();
  void join_pairs();
  // Adds an instruction to the code, and answers where it stands there.
  uint32_t emit(InsCode, uint32_t a = 0, uint32_t b = 0, int32_t c = 0);
  uint32_t emit(InsCode, uint32_t a, uint32_t b, uint32_t c0, uint32_t c1);
  void emit_pointer(const void*);                    // a second cell with an address
  void emit_number(int32_t);                         // a second cell with a number, in its c
  void emit_constant(uint16_t slot, const OBDATA&);  // an instruction that puts the constant into the slot
  void take_back(size_t cells = 1);                  // removes the last cells of the code
  // The instruction at `ins` jumps to the word `target` of the p-code; `field` gets the distance.
  void jump(uint32_t ins, uint32_t target, OpenJump::Field field) { open_jumps_.push_back({ins, target, field}); }
  uint16_t offset(uint32_t slot) const { return uint16_t(slot * slot_step); }  // as instructions name a slot
  uint16_t live() const;  // how many slots of the frame hold values
  void note_uncounted();

  // The operands, from the lowest to the one on top
  uint16_t own_slot(size_t index) const;  // the temporary that is reserved for an operand
  uint16_t next_slot() const { return own_slot(stack_.size()); }
  Operand& top(size_t below = 0) { return stack_[stack_.size() - 1 - below]; }
  Operand& push(Operand);
  // Both push what the last instruction has written into next_slot(). After the first one, that instruction can be made
  // to write its result to another slot.
  void push_result(uint16_t type);
  void push_fixed_result(uint16_t type);
  void pop(size_t count = 1) { stack_.resize(stack_.size() - count); }
  bool just_made(const Operand&) const;  // whether the last instruction made it, and could write it to another slot
  void send_last_to(uint16_t slot) { code_.code[size_t(movable_)].a = offset(slot); }
  // The function of the last instruction if this is a COMPUTE_NUMBER that could write to another slot; or null.
  NumberFunction last_number_function() const;

  void flush_operand(size_t index);           // puts the operand's value into its own slot
  void flush(size_t from = 0);                // does so for all operands from that one on
  void protect_operand(size_t index);         // the same, but a place to be assigned to stays one, and keeps its object
  void protect(size_t except = SIZE_MAX);     // does so for all operands but one
  void before_change(uint16_t slot);          // before that variable changes: flushes the operands that still lie there
  void move_to(size_t index, uint16_t slot);  // puts the operand's value there; its description stays as it is
  // Who owns the value in a slot. In a temporary, whoever takes the value takes it over; all other slots belong to a
  // variable or constant of the frame, which keeps its value.
  bool is_temporary(uint16_t slot) const { return slot >= first_temp_; }
  // Whether there is nothing to release when the operand has been read.
  bool stays(const Operand& operand) const {
    if (operand.where == Operand::constant || operand.lies_in_frame()) return true;
    if (operand.self_contained || held_in_node(operand.type)) return true;
    return operand.type == unknown_type && !operand.may_own;
  }
  // Where an instruction can read the operand. If the value lies in no slot yet, it is put into the operand's own.
  uint16_t slot_of(size_t index);
  uint16_t low_bits_of(size_t index);  // for an instruction that reads only the lower 16 bits of a long
  uint16_t number_slot(size_t index);  // for one that takes any number as a decimal
  uint16_t object_slot(size_t index);  // for one that relies on an object being there

  // ---- operands.cpp: what is known of the values that instructions take and leave

  void check_operands(const uint16_t* op);
  void expect_number(Operand&, const uint16_t* op);
  void describe_result(const uint16_t* op);
  void put_off_decimal();
  void describe_made(Operand&, const uint16_t* op);

  // ---- translate.cpp: one instruction of the p-code each

  void translate(const uint16_t* op);
  void general(const uint16_t* op);  // any instruction for which the loop has none: an ordinary handler does the work
  void push_variable(const uint16_t* op);
  void push_variable_place(const uint16_t* op);
  void push_this();
  void push_argument(const uint16_t* op);
  void push_link(const uint16_t* op, Link::Kind variable, char kind);
  void push_constant(const OBDATA& value);
  void push_enumerated(const uint16_t* op);
  void push_null(const uint16_t* op);
  void push_date(const uint16_t* op);
  void push_reference(const uint16_t* op, Operand::Where, char kind);
  void push_pooled(const uint16_t* op, uint16_t type);
  // `sign`: 1 for a sum and -1 for a difference of whole numbers. The instruction can then carry one of the numbers
  // itself.
  void arithmetic(InsCode, uint16_t type, int sign = 0);
  void unary(InsCode, uint16_t type);
  void divide(const uint16_t* op);
  void square_root();
  void compute_value(const uint16_t* op);
  void emit_value_computation(const ValueComputation&, size_t first);
  void compute_number(const uint16_t* op);
  void compute_number(const NumberComputation&, size_t first, size_t operands, int number = 0);
  void compute_any(const uint16_t* op);
  void ask(const uint16_t* op, InsCode, uint16_t type);  // a question about the value on top, such as isvalid()
  void upper_bound(const uint16_t* op);
  void test_null(const uint16_t* op);
  void pass_items(const uint16_t* op);  // passes an array with bounds to a parameter without bounds
  void compare(const uint16_t* op, InsCode first, uint16_t type);
  bool counting_loop(const uint16_t* op, InsCode relation, uint16_t type);
  bool stepping_loop(const uint16_t* op, InsCode relation);
  void convert(const uint16_t* op, InsCode, uint16_t type);
  void convert_by(const NumberComputation&, const uint16_t* op);
  bool makes_integer();
  bool divide_whole(const uint16_t* op);
  void jump_if(const uint16_t* op);
  void jump_on_top(bool when, uint32_t target);
  std::optional<uint32_t> way_out(const uint16_t* jump);  // where the `exit` of `if x then exit` leads
  void jump_to(uint32_t target);
  void repeat_test(uint32_t head, uint32_t last);
  std::optional<uint32_t> test_of_loop(uint32_t head) const;
  void concatenate(const uint16_t* op);
  void append(const uint16_t* assignment);
  void add_any(const uint16_t* op);
  void copy_value(const uint16_t* op);
  void push_try(const uint16_t* op);
  void pop_try();
  void gosub(const uint16_t* op);
  void return_sub();
  void drop_top(const uint16_t* op);
  void return_value(const uint16_t* op);
  InsCode return_ins(uint16_t type) const;
  uint16_t whose_result(const Operand&) const;
  // How the variables of the routine end, as the instructions that return are told. Slowly if there is more to do than
  // to release them: objects that parameters hold, an open `try`, somebody who watches the calls.
  enum Ending : uint16_t {
    ends_slowly = 0,
    ends_at_once = 1,    // there is nothing to release
    ends_releasing = 2,  // there may be something to release
  };
  Ending how_it_ends() const {
    if (!frame_.only_held.empty() || has_try_ || kind_ != Decoding::lean) return ends_slowly;
    return frame_.release.empty() ? ends_at_once : ends_releasing;
  }

  // ---- conditions.cpp: `and` and `or`, whose first part may already decide the whole condition

  struct EarlyDecision {
    uint32_t joined = 0;  // the `and` or `or`, whose second part alone now gives the result
    uint32_t target = 0;  // where the code goes on if the first part decides the condition; 0: it never does
    bool when = false;    // whether the first part decides the condition by being true, or by being false
    explicit operator bool() const { return target; }
  };
  EarlyDecision early_decision() const;
  void decide_early(const uint16_t* op);
  uint32_t end_of_part(uint32_t at) const;
  bool has_run(uint32_t begin, uint32_t end) const;

  // ---- translate_places.cpp: fields, items and assignments

  void read_field(const uint16_t* op);
  void field_place(const uint16_t* op);
  uint16_t field_type(const Operand& object, uint16_t field) const;
  void subscript(const uint16_t* op);
  void subscript_of_several(const uint16_t* op);
  bool joins_subscripts(uint16_t to, uint16_t from, int32_t lower, int32_t upper, uint32_t stride);
  void use_item(const uint16_t* next, bool reads);
  void before_growth(const uint16_t* next, size_t array);
  bool refer_to_item(const uint16_t* next);
  void note_shown(size_t read);                // notes for the last instruction which values it must not lose
  void needs_only_part(const Operand& array);  // notes that only an item or the bounds of the array are needed
  void assign(const uint16_t* op);
  uint16_t value_slot(const uint16_t* op);
  bool computes_into(uint16_t variable);
  void assign_variable(const uint16_t* op);
  void assign_number(const uint16_t* op, uint16_t variable);
  uint16_t stored_type(uint16_t assigned) const;
  bool adds_to_field();
  void assign_field(const uint16_t* op);
  void change(const uint16_t* op, InsCode = ins_EXIT);  // ins_EXIT: no single instruction computes the new value
  bool change_item(const uint16_t* op, InsCode, bool has_value);
  void change_variable(const uint16_t* op, InsCode, bool has_value);
  void let_go(const Operand& target);
  uint16_t field_index(const Operand& reference) const;
  bool make_read_as(uint16_t type);
  bool make_read_object(const Operand&);
  void duplicate_target(const uint16_t* op);

  // ---- translate_calls.cpp

  void call_object(const uint16_t* op);
  void call_event(const uint16_t* op);
  void build_list(const uint16_t* op);
  std::optional<uint32_t> call_quickly(const CallRef&, std::u16string_view function, size_t object);
  bool defer_list(const uint16_t* op);
  void call_named(size_t object);
  void trigger_event(uint16_t first, uint16_t object);
  bool is_for_named_call(const uint16_t* push) const;
  void push_place(const uint16_t* op);
  void take_place(size_t field);
  void call_function(const uint16_t* op);
  void call_native(const uint16_t* op);
  void check_arguments(const BuiltIn&, size_t begin);
  void call_global(const uint16_t* op, uint32_t function);
  void after_call(uint16_t result_slot, uint16_t type);
  void after_general_call(size_t first);
  void take_result(size_t drop);
  void free_argument(const uint16_t* op);
  int32_t link(const Link&);  // its number
  uint16_t signature(size_t arguments) const;
  void keep_operands(size_t holders = 0, size_t end = SIZE_MAX);
  void keep_result();
  void release_operands();
  void create(const uint16_t* op);

  // ---- What the p-code says, in translate.cpp unless it stands here

  uint32_t operand32(const uint16_t* op, int first = 1) const { return op[first] | uint32_t(op[first + 1]) << 16; }
  // The group and the constants that the instruction at pc_ refers to.
  OB_GROUP_DATA* group() const { return routine_.group_at(pc_); }
  const ConstPool& pool(uint32_t reference) const { return routine_.pool_at(pc_, reference); }
  // The place of what follows `op` in the code.
  uint32_t behind(const uint16_t* op) const {
    return uint32_t(op - block_.code.data()) + 1 + opcode_info(op[0])->operands;
  }
  const uint16_t* next_op(const uint16_t* op) const;  // null when a jump leads there, or the code ends
  // The instruction that takes the value at that place of the stack; null when a jump comes first.
  const uint16_t* taker_of(const uint16_t* op, size_t depth, size_t index) const;
  bool lends(const uint16_t* copy, size_t index) const;
  bool lends_items(const uint16_t* op) const;
  bool only_reads(const uint16_t* push, bool structures) const;
  bool is_computation(const uint16_t* call) const;
  bool leaves_all_alone() const;
  bool leaves_alone(const uint16_t* op) const;
  void skip(const uint16_t* op) { next_ = behind(op); }

  ObThis* session_;
  DecodedRoutine& routine_;
  const OB_PCODE_BLK& block_;  // the p-code
  const Decoding kind_;
  const bool hooked_;  // somebody looks on between the instructions of the p-code, so none may be joined
  VerifiedCode verified_;

  // What is being made
  FrameLayout frame_;
  DecodedCode code_;
  std::vector<OpenJump> open_jumps_;
  std::vector<int32_t> where_;  // by word of the p-code: where its first instruction stands in the code

  // The frame's slots
  std::vector<bool> shared_;          // by slot: a reference to the variable may exist
  std::vector<bool> changed_;         // by slot: the routine may store into the variable
  std::vector<uint16_t> slot_types_;  // by slot: the type of the variable
  size_t first_constant_ = SIZE_MAX;  // the slot of the first constant that lies in the frame, if any does
  uint32_t first_temp_ = 1;           // the slot of the first temporary
  uint32_t read_only_ = 0;            // how many slots of frame_.release have read-only objects; these slots come first
  bool has_try_ = false;
  bool has_finally_ = false;

  // How far the translation has come
  std::vector<Operand> stack_;
  uint32_t pc_ = 0;              // the word of the p-code that is translated
  uint32_t next_ = 0;            // the word that comes next
  uint32_t unchanged_from_ = 0;  // from that word of the p-code on, nothing but reading and computing has been done
  // Each `and` and `or` for which no instruction is needed: if its first part decides the condition, that part has
  // jumped already. Otherwise the second part alone gives the result.
  std::set<uint32_t> superfluous_;
  uint32_t field_ = 0;    // the `reference` of the field that the next instructions work on
  int64_t movable_ = -1;  // where the instruction stands that made the top temporary and can write elsewhere; or -1
  // These three describe the last call, until an instruction takes its result.
  uint16_t result_slot_ = 0;
  uint16_t result_type_ = unknown_type;
  int32_t result_call_ = -1;
  struct QuickForm {
    uint32_t at;    // the CALL_QUICK
    uint32_t call;  // the last cell of the usual call after it
  };
  std::vector<QuickForm> quick_calls_;
  std::vector<uint16_t> held_;  // slots that hold their objects until the call's arguments have gone (keep_operands)
  uint16_t opcode_ = 0;         // the opcode of the assignment, perhaps with assign_copy
  bool copies_ = false;         // the next assignment stores a copy of a structure
};

// The signature of a list of types (code.h). Equal lists have equal ones, and none has 0.
uint16_t signature_number(const std::vector<uint16_t>& types);

}  // namespace kx

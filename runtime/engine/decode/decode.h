// The decoder walks through the p-code with a description of every slot of the value stack. A value that is only pushed
// isn't copied: the instruction that uses the value names the slot where it already lies.
//
// Everywhere here, `op` points to an instruction of the p-code: op[0] is its opcode, the words behind are its operands
// (opcodes.def). So the next instruction lies 1 + opcode_info(op[0])->operands words further. Jumps name their target
// in bytes; half of that is the target's word.
#pragma once
#include <optional>
#include <set>

#include "runtime/engine/calculate.h"
#include "runtime/engine/compute.h"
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
  const bool is_number = type < type_code_count && is_word(type);  // is_word: the value lies in the node itself
  return is_number ? type : uint16_t(unknown_type);
}

// The declaration of the variable that a parameter by reference stands for.
inline OBDATA variable_behind(OBDATA declared) {
  declared.flags &= uint16_t(~mode_mask);
  return declared;
}

// What the decoder knows of one slot of the value stack: where the value really lies, its type, and who else has it.
struct Operand {
  enum Where : uint8_t {
    temporary,   // in `slot`
    frame,       // in the slot of a variable or constant, not copied yet
    to_decimal,  // a decimal that hasn't been made yet from the number in `slot`
    number,      // `value` itself
    constant,    // `node`
    variable,    // the place of the variable in `slot`; for all other operands a temporary is reserved (own_slot)
    link,        // the place of the variable of link `value`
    field,       // field `value` of the object in `slot`, to be assigned to
    item,        // the item of the array in `slot` whose number is in slot `index`, to be assigned to
    offset,      // `value` says where a constant lies in its pool
    function,    // `value` has a function's symbol and, above it, its class (SM_PUSH_FUNC_CLASS)
    released     // nowhere: an argument that the call has released
  };
  Where where = temporary;
  // A letter of opcodes.def: v a value, r a reference package, p the place of a variable, i that of an array item, d
  // the offset of a constant, c the class of a function.
  char kind = 'v';
  uint16_t type = unknown_type;   // see known_type.h
  uint16_t items = unknown_type;  // the type of an array's items
  uint16_t slot = 0;
  uint16_t index = 0;
  int32_t value = 0;
  uint32_t reference = 0;  // of a field: where the constants have its FieldRef (references.h)
  OBDATA node;
  // The next five say to whom the value belongs. So the decoder knows when it must be copied or released.
  bool of_variable = false;  // `slot` is the slot of a variable or constant: whoever keeps the value copies it
  bool foreign = false;      // the value belongs to a variable or field that called routines can change
  bool lasting = false;      // the value belongs to a variable or constant that no called routine can change
  bool plain = false;        // whatever its type, the value points to nothing outside its slot: nothing to release
  // The value lies in a temporary, which has to be released: it may own a text or the like, or be the last to have an
  // object.
  bool owns = false;
  // For the result of a call: the last word of that call in the code. For a value read from a temporary object, which
  // may end with the read: the LAST_READ in front of the read. For all other values: -1.
  int32_t call = -1;
  int32_t read = -1;     // the instruction that has read the value from a field or an argument; -1: none
  bool notify = false;   // a field whose assignment a live control is told of
  bool checked = false;  // a field whose object is known to be there
  bool of_last = false;  // a field of a temporary object, which perhaps ends when the field has been used
  bool wide = false;     // an item whose computed index lies in the temporary behind its own
  bool narrow = false;   // a long whose slot still has the integer that it comes from
  // Not null for a number that the p-code makes a list of subscripts: the instruction that does so. The list is only
  // made if something needs it (defer_list).
  const uint16_t* list = nullptr;
};

// Translates one routine: each instruction of its p-code in turn, then the jumps between them.
class Decoder {
 public:
  Decoder(ObThis*, DecodedRoutine&, const OB_PCODE_BLK&, Decoding);
  void run();

 private:
  // A jump whose distance is entered when all instructions have their places.
  struct Fix {
    uint32_t at;      // the instruction that jumps
    uint32_t target;  // the word of the p-code that it leads to
    enum Field : uint8_t { a, b, c } field;
  };

  // decode.cpp: frames, slots and instructions
  void lay_out_frame();
  void lay_out_constants();
  void lay_out_variable(uint16_t number);
  void emit_prologue();
  void begin_parameter(uint16_t number);
  void begin_variable(uint16_t number);
  void own_parameter(uint16_t number);
  void begin_instruction();
  void finish();
  void fix_jumps();
  void join_pairs();

  uint16_t off(uint32_t slot) const { return uint16_t(slot * slot_words); }  // as instructions name a slot
  uint16_t own_slot(size_t index) const;                                     // the temporary that belongs to an operand
  uint16_t next_slot() const { return own_slot(stack_.size()); }
  Operand& top(size_t below = 0) { return stack_[stack_.size() - 1 - below]; }
  uint16_t live() const;  // slots of the frame that hold values
  // Adds an instruction to the code, and answers where it stands there.
  uint32_t emit(InsCode, uint32_t a = 0, uint32_t b = 0, int32_t c = 0);
  uint32_t emit(InsCode, uint32_t a, uint32_t b, uint32_t c0, uint32_t c1);
  void emit_pointer(const void*);
  void emit_constant(uint16_t slot, const OBDATA&);
  void emit_word(int32_t number);
  void take_back(size_t words = 1);  // removes the last words of the code
  // The instruction at `ins` jumps to the word `target` of the p-code; `field` gets the distance.
  void jump(uint32_t ins, uint32_t target, Fix::Field field) { fixes_.push_back({ins, target, field}); }

  Operand& push(Operand);
  void push_result(uint16_t type, bool movable = true);  // the last instruction wrote the next free temporary
  void pop(size_t count = 1) { stack_.resize(stack_.size() - count); }
  bool just_made(const Operand&) const;  // whether the last instruction made it, and could write it to another slot
  void send_last_to(uint16_t slot) { code_.code[size_t(movable_)].a = off(slot); }
  // The function of the last instruction if this is a CALCULATE that could write to another slot; or null.
  NumberFunction last_calculation() const;

  void to_temporary(size_t index);  // puts the operand's value into the temporary that is reserved for it
  void move_to(size_t index, uint16_t slot);
  void settle_operand(size_t index);      // does for one operand what settle() does for all
  void flush(size_t from = 0);            // before paths meet: brings every operand into its own slot
  void settle(size_t except = SIZE_MAX);  // before scripts can run: copies what they could change
  void before_change(uint16_t slot);      // before that variable changes: copies what operands show of it
  // Whether there is nothing to release when the operand has been read.
  static bool stays(const Operand& operand) {
    if (operand.where == Operand::constant || operand.of_variable) return true;
    if (operand.plain || is_word(operand.type)) return true;
    return operand.type == unknown_type && !operand.owns;
  }
  uint16_t slot_of(size_t index);      // where an operand can be read
  uint16_t low_bits_of(size_t index);  // where the lower 16 bits of a long can be read
  uint16_t number_slot(size_t index);  // where CALCULATE can read an operand; it needs no decimal, but takes any number
  uint16_t object_slot(size_t index);  // where an operand can be read, surely as an object
  int hidden_slot(const OBDATA&) const;  // where a constant lies in the frame, hidden behind the variables; -1: nowhere
  // Whether the operand is such a constant. Item i of frame_.initial lies in slot i + 1, hence `>` and not `>=`.
  bool is_hidden(const Operand& operand) const {
    return operand.where == Operand::frame && operand.slot > hidden_from_;
  }
  OBDATA pooled_number(const uint16_t* op) const;

  // operands.cpp: what is known of the values that instructions take and leave
  void check_operands(const uint16_t* op);
  void expect_number(Operand&, const uint16_t* op);
  void describe_result(const uint16_t* op);
  void show_decimal();  // the value on top becomes a decimal that is read where it lies
  void describe_made(Operand&, const uint16_t* op);

  // translate.cpp: one instruction of the p-code each
  void translate(const uint16_t* op);
  void general(const uint16_t* op);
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
  void compute(const uint16_t* op);
  void emit_computation(const Computation&, size_t first);
  void calculate(const uint16_t* op);
  void calculate(const Calculation&, size_t first, size_t operands, int number = 0);
  void compute_any(const uint16_t* op);
  void ask(const uint16_t* op, InsCode, uint16_t type);  // a question about the value on top, such as isvalid()
  void upper_bound(const uint16_t* op);
  void test_null(const uint16_t* op);
  void show_items(const uint16_t* op);  // passes an array with bounds to a parameter without bounds
  void compare(const uint16_t* op, InsCode first, uint16_t type);
  bool counting_loop(const uint16_t* op, InsCode relation, uint16_t type);
  bool stepping_loop(const uint16_t* op, InsCode relation);
  void convert(const uint16_t* op, InsCode, uint16_t type);
  void convert_by(const Calculation&, const uint16_t* op);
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

  // conditions.cpp: `and` and `or`. To settle a condition is to decide it by its first part. That has nothing to do
  // with settle(), which is about operands.

  // Where a condition leads as soon as its first part is known.
  struct Early {
    uint32_t joined = 0;  // the `and` or `or`, whose second part alone now gives the result
    uint32_t target = 0;  // where the first part leads if it settles the condition; 0: it never does
    bool when = false;    // whether the first part settles the condition by being true, or by being false
    explicit operator bool() const { return target; }
  };
  Early settles_condition() const;
  void settle_early(const uint16_t* op);
  uint32_t end_of_part(uint32_t at) const;
  bool has_run(uint32_t begin, uint32_t end) const;

  // translate_places.cpp: fields, items and assignments
  void read_field(const uint16_t* op);
  void field_place(const uint16_t* op);
  uint16_t field_type(const Operand& object, uint16_t field) const;
  void subscript(const uint16_t* op);
  void subscript_of_several(const uint16_t* op);
  bool joins_subscripts(uint16_t to, uint16_t from, int32_t lower, int32_t upper, uint32_t stride);
  void use_item(const uint16_t* next, bool reads);
  bool refer_to_item(const uint16_t* next);
  void uses_part(const Operand& array);  // notes that only an item or the bounds of the array are needed
  void assign(const uint16_t* op);
  uint16_t value_slot(const uint16_t* op);
  bool calculates_into(uint16_t variable);
  void assign_variable(const uint16_t* op);
  void assign_word(const uint16_t* op, uint16_t variable);
  uint16_t stored_type(uint16_t assigned) const;
  bool adds_to_field();
  void assign_field(const uint16_t* op);
  void change(const uint16_t* op, InsCode = ins_EXIT);  // ins_EXIT: no single instruction computes the new value
  bool change_item(const uint16_t* op, InsCode, bool has_value);
  void change_variable(const uint16_t* op, InsCode, bool has_value);
  void let_go(const Operand& target);
  uint16_t field_index(const Operand& offset) const;
  bool make_read_as(uint16_t type);
  bool make_read_object(const Operand&);
  void duplicate_target(const uint16_t* op);

  // translate_calls.cpp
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
  uint16_t signature(size_t arguments) const;
  void keep_operands(size_t holders = 0);
  void release_operands();
  void create(const uint16_t* op);

  uint32_t operand32(const uint16_t* op, int first = 1) const { return op[first] | uint32_t(op[first + 1]) << 16; }
  // The group and the constants that the instruction at pc_ refers to.
  OB_GROUP_DATA* group() const { return routine_.group_at(pc_); }
  const ConstPool& pool(uint32_t reference) const { return routine_.pool_at(pc_, reference); }
  const uint16_t* next_op(const uint16_t* op) const;  // null when a jump leads there, or the code ends
  // The instruction that takes the value at that place of the stack; null when a jump comes first.
  const uint16_t* taker_of(const uint16_t* op, size_t depth, size_t index) const;
  bool lends(const uint16_t* copy, size_t index) const;
  bool lends_items(const uint16_t* op) const;
  bool only_reads(const uint16_t* push, bool structures) const;
  bool is_computation(const uint16_t* call) const;
  bool leaves_all_alone() const;
  bool leaves_alone(const uint16_t* op) const;
  void skip_to(const uint16_t* op) { next_ = uint32_t(op - block_.code.data()); }

  ObThis* session_;
  DecodedRoutine& routine_;
  FrameLayout frame_;
  const OB_PCODE_BLK& block_;
  const Decoding kind_;
  const bool hooked_;  // instructions stay apart, for the hooks between them
  VerifiedCode verified_;
  DecodedCode code_;
  std::vector<Operand> stack_;
  std::vector<Fix> fixes_;
  std::vector<int32_t> where_;     // by word of the p-code: where its first instruction stands in the code
  std::vector<bool> shared_;       // by slot: a reference to the variable may exist
  std::vector<bool> changed_;      // by slot: the routine may store into the variable
  std::vector<uint16_t> known_;    // by slot: the type of the variable
  size_t hidden_from_ = SIZE_MAX;  // where the constants begin in frame_.initial
  uint32_t first_temp_ = 1;        // the slot of the first temporary
  uint32_t read_only_ = 0;         // how many slots of frame_.release have read-only objects; these slots come first
  uint32_t pc_ = 0;                // the word of the p-code that is translated
  uint32_t next_ = 0;              // the word that comes next
  uint32_t unchanged_from_ = 0;    // from that word of the p-code on, nothing but reading and computing has been done
  // Each `and` and `or` for which no instruction is needed: if its first part decides the condition, that part has
  // jumped already. Otherwise the second part alone gives the result.
  std::set<uint32_t> settled_;
  uint32_t field_ = 0;    // the `reference` of the field that the next instructions work on
  int64_t movable_ = -1;  // where the instruction stands that made the top temporary and can write elsewhere; or -1
  // These three describe the last call, until an instruction takes its result.
  uint16_t result_slot_ = 0;
  uint16_t result_type_ = unknown_type;
  int32_t result_call_ = -1;
  struct QuickForm {
    uint32_t at;    // the CALL_QUICK
    uint32_t call;  // the last word of the usual call behind it
  };
  std::vector<QuickForm> quick_calls_;
  std::vector<uint16_t> held_;  // slots that hold their objects until the call has returned (keep_operands)
  bool has_try_ = false;
  bool has_finally_ = false;
  uint16_t opcode_ = 0;  // the opcode of the assignment, perhaps with assign_copy
  bool copies_ = false;  // the next assignment stores a copy of a structure
};

// The signature of a list of types (code.h). Equal lists have equal ones, and none has 0.
uint16_t signature_number(const std::vector<uint16_t>& types);

}  // namespace kx

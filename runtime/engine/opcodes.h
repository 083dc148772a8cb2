// The instructions of p-code: numbers, names, operands and what they do to the value stack. All of it comes from the
// rows of opcodes.def, whose first lines explain them. Including opcodes.inc goes through these rows.
#pragma once
#include <cstdint>
#include <string_view>

namespace kx {

enum Opcode : uint16_t {
#define OP(number, name, ...) name = number,
#include "runtime/engine/opcodes.inc"
};
constexpr uint16_t opcode_count = 550;

// clang-format off
enum class OpFamily : uint8_t {
  control, exceptions, push, object, call, copy, sql, arithmetic, compare, convert, assign, array, inline_function, retired
};
// clang-format on

// What an assignment, increment or compound assignment does to its target.
enum class TargetChange : uint8_t { assign, increment, decrement, add, subtract, multiply };

// What else the decoder has to know of an instruction. The first ones say what it may run and change.
enum class OpFact : uint32_t {
  none = 0,
  runs_scripts = 1 << 0,  // constructors and destructors among them
  reaches_out = 1 << 1,   // changes more than variables of its own routine, or lets others do so
  frees_values = 1 << 2,  // which variables had, so no value on the stack may still lie in one
  spares_stack = 1 << 3,  // its scripts can't change what lies on the stack
  // The rows use these words for them:
  lends = reaches_out,
  asks = runs_scripts,
  calls = runs_scripts | reaches_out,
  stores = runs_scripts | frees_values,
  statement = calls | frees_values,
  makes_items = runs_scripts | spares_stack,
  makes_objects = makes_items | reaches_out,

  only_computes = 1 << 4,    // from numbers, texts and variables of the routine, and can't fail
  reads_member = 1 << 5,     // a field or an item, which can fail
  takes_no_object = 1 << 6,  // what it reads out of an object or array is none itself
  subscript = 1 << 7,        // makes an item's number of the subscript in a script
  uses_item = 1 << 8,        // of an array, by the number above it
  grows_array = 1 << 9,      // if it lacks the item
  leaves_result = 1 << 10,   // beside the stack, from where one that takes_result brings it
  takes_result = 1 << 11,
  frees_argument = 1 << 12,       // which may come between these two
  calls_object = 1 << 13,         // a function of the object below the arguments
  calls_function = 1 << 14,       // one without an object; SM_PUSH_FUNC_CLASS stands before it
  names_type = 1 << 15,           // by operand 1
  lent_decimal = 1 << 16,         // pushes a decimal that still lies in its variable or field, where it can change
  lent_any = 1 << 17,             // pushes an any, which may be such a decimal
  of_caller = 1 << 18,            // pushes what belongs to whoever passed the reference
  jumps = 1 << 19,                // operand 1 is a place in the code, in bytes
  jumps_twice = jumps | 1 << 20,  // and so is operand 2
};
constexpr OpFact operator|(OpFact a, OpFact b) { return OpFact(uint32_t(a) | uint32_t(b)); }

struct OpcodeInfo {
  std::string_view name;  // with its prefix: SM_RETURN
  uint8_t operands;       // words after the opcode
  OpFamily family;
  std::string_view takes;  // from the value stack, a letter for each slot
  std::string_view leaves;
  OpFact facts;
  TargetChange change = TargetChange::assign;  // this and `stored` only say something of assignments
  uint16_t stored = 0xFFFF;                    // the type of number that is stored; 0xFFFF (unknown_type) for all else

  constexpr bool is(OpFact fact) const { return (uint32_t(facts) & uint32_t(fact)) == uint32_t(fact); }
  constexpr int jumps() const { return is(OpFact::jumps) + is(OpFact::jumps_twice); }  // how many operands are targets
  constexpr bool changes_below() const { return takes.starts_with('@') || takes.starts_with('#'); }
  constexpr bool works_below() const { return changes_below() || takes.starts_with('&'); }
};
// Null for numbers that no instruction has, from opcode_count on.
const OpcodeInfo* opcode_info(uint16_t opcode);

// How many operand words an instruction has, and its name. For numbers that none has: 0, and an empty name.
uint32_t rt_semfun_args_index(uint16_t opcode);
std::string_view rt_pcode_name_index(uint16_t opcode);

// Compound assignments to decimals: +=, -= and *=.
constexpr bool is_decimal_change(uint16_t opcode) {
  return opcode == SM_ADDASSIGN_DEC || opcode == SM_SUBASSIGN_DEC || opcode == SM_MULTASSIGN_DEC;
}

}  // namespace kx

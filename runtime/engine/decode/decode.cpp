// Decoding: the course of it, the layout of frames, where operands lie, and how instructions and jumps are put down.
#include "runtime/engine/decode/decode.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <map>
#include <mutex>

#include "runtime/classes/classes.h"
#include "runtime/typedef/ids/types.h"
#include "runtime/values/values.h"

namespace kx {

// The upper bits say how many types there are. For each such count, the lower bits have their own series of numbers.
uint16_t signature_number(const std::vector<uint16_t>& types) {
  static std::mutex mutex;
  static std::map<std::vector<uint16_t>, uint16_t> numbers;
  static std::array<uint16_t, most_counted + 1> given_out;
  std::lock_guard lock(mutex);
  const auto found = numbers.find(types);
  if (found != numbers.end()) return found->second;
  const uint16_t count = uint16_t(std::min<size_t>(types.size(), most_counted));
  const uint16_t upper_bits = uint16_t(count << 12);
  const bool is_full = given_out[count] + 1 == unnumbered_types;
  if (is_full) return upper_bits | unnumbered_types;
  ++given_out[count];
  const uint16_t number = upper_bits | given_out[count];
  numbers[types] = number;
  return number;
}

Decoder::Decoder(ObThis* session, DecodedRoutine& routine, const OB_PCODE_BLK& block, Decoding kind)
    : session_(session), routine_(routine), block_(block), kind_(kind),
      hooked_(kind == Decoding::hooked || kind == Decoding::lines), verified_(verify(block)) {}

// Goes through the p-code once. Instructions that no path reaches are left out, and so are instructions whose work an
// earlier instruction already does.
void Decoder::run() {
  lay_out_frame();
  emit_prologue();
  where_.assign(block_.code.size() + 1, -1);
  auto next_line = block_.lines.begin();
  for (pc_ = 0; pc_ < block_.code.size(); pc_ = next_) {
    const uint16_t* op = &block_.code[pc_];
    next_ = pc_ + 1 + opcode_info(op[0])->operands;
    if (!verified_.reached[pc_]) continue;
    begin_instruction();
    if (superfluous_.contains(pc_)) continue;
    if (stack_.empty()) unchanged_from_ = pc_;  // a statement begins, which has changed nothing so far

    // The places of lines are in bytes, and a word of the p-code has two.
    const auto line_before = next_line;
    while (next_line != block_.lines.end() && next_line->pc <= pc_ * 2u) ++next_line;
    const bool line_may_begin = next_line != line_before || verified_.targets[pc_];
    const bool wants_hook = kind_ == Decoding::hooked || (kind_ == Decoding::lines && line_may_begin);
    if (wants_hook) {
      const uint32_t line = next_line == block_.lines.begin() ? 0 : next_line[-1].line;
      emit(ins_HOOK, line);
    }

    check_operands(op);
    translate(op);
    describe_result(op);
    decide_early(op);  // jumps if this was the first part of an `and` or `or`, and decides the condition
  }
  begin_instruction();  // jumps can lead to the end of the code, too
  finish();
}

// ---- The frame

void Decoder::lay_out_frame() {
  const std::vector<LookupEntry>& variables = routine_.source->locals.entries;
  constexpr size_t spare_slots = 64;  // for constants, and parameters that get a variable of their own
  if (variables.size() + verified_.depth + spare_slots > max_frame_slots) throw BadCode("too many variables");
  slot_types_.assign(1, known_object);  // slot 0 has the object whose script runs
  shared_.assign(1, false);
  for (uint16_t k = 0; k < variables.size(); ++k) lay_out_variable(k);

  // An object argument comes with its own class, perhaps a descendant's. So the parameter gets another slot, a variable
  // of the declared class.
  for (uint16_t k = 0; k < routine_.parameters; ++k) {
    const OBDATA declared = frame_.initial[k];
    if (slot_types_[k + 1] != known_object || (declared.flags & mode_mask)) continue;
    frame_.initial.push_back(declared);
    slot_types_.push_back(known_object);
    shared_.push_back(false);
    frame_.variable_slot[k] = uint16_t(frame_.initial.size());
    std::erase(frame_.release, uint16_t(k + 1));
    frame_.release.push_back(frame_.variable_slot[k]);
  }

  changed_.assign(shared_.size(), false);
  for (size_t at = 0; at < block_.code.size(); at += 1 + opcode_info(block_.code[at])->operands) {
    const uint16_t* op = &block_.code[at];
    const bool refers = op[0] == SM_PUSH_LOCAL_VAR_RP;  // makes a package for the variable
    const bool takes_place = refers || op[0] == SM_PUSH_LOCAL_VAR_LV;
    if (takes_place && op[1] < variables.size()) {
      const uint16_t slot = frame_.variable_slot[op[1]];
      changed_[slot] = true;
      if (refers) shared_[slot] = true;
    }
    if (op[0] == SM_GOSUB) has_finally_ = true;
    if (op[0] == SM_PUSH_TRY || has_finally_) has_try_ = true;
  }
  if (verified_.leaves_value && !routine_.is_expression) throw BadCode("it leaves values behind");
  const bool has_loops = !verified_.jumps_back.empty();
  if (has_loops && routine_.embedded.empty()) lay_out_constants();
  first_temp_ = uint32_t(frame_.initial.size() + 1);
  constexpr uint32_t above_stack = 3;  // calls and compound assignments use slots above the highest operand
  frame_.bytes = uint32_t((first_temp_ + verified_.depth + above_stack) * sizeof(Slot));
}

void Decoder::list_statements() {
  const auto add = [&](size_t word) {
    const auto label = verified_.labels.find(uint32_t(word));
    const bool is_between_values = label != verified_.labels.end() && !label->second.slots.empty();
    if (verified_.reached[word] && !is_between_values) routine_.statements.push_back(uint16_t(word));
  };
  for (const OB_PCODE_BLK::Line& line : block_.lines) {
    if (line.pc % 2 == 0 && line.pc / 2u < block_.code.size()) add(line.pc / 2u);
  }
  for (size_t at = 0; at < block_.code.size(); at += 1 + opcode_info(block_.code[at])->operands) {
    if (block_.code[at] == SM_RETURN_SUB) add(at);
  }
  std::ranges::sort(routine_.statements);
}

// The slot of a parameter or variable: what it begins as, and what has to be done with it when the routine ends.
void Decoder::lay_out_variable(uint16_t number) {
  const LookupEntry& variable = routine_.source->locals.entries[number];
  constexpr int global_reference = 1;
  const bool is_global = variable.reference_kind() == global_reference;  // the routine has only its name
  OBDATA node = is_global ? node_long(0) : variable.node;
  if (!node.is_array()) node = constant_value(session_, pool(uint32_t(node.u)), node);
  node.flags |= flag_in_use;
  if (class_kind(node.type) == ClassKind::group) node.group = routine_.group->id;
  const uint16_t type = known_type(node);
  if (held_by_pointer(node.type)) node.mark = mark_borrowed;
  if (type == known_array) node.u = 0;
  frame_.initial.push_back(node);
  const uint16_t slot = uint16_t(frame_.initial.size());
  frame_.variable_slot.push_back(slot);
  slot_types_.push_back(type);
  shared_.push_back(false);

  // A parameter may be lent: a package, or a read-only value that stays the caller's.
  const bool lent = number < routine_.parameters && node.flags & mode_mask;
  if (!held_in_node(type) && !lent) {
    frame_.release.push_back(slot);
  } else if (type == known_object) {  // lent objects come first in the list, in front of what the routine owns
    frame_.release.insert(frame_.release.begin() + read_only_, slot);
    ++read_only_;
  } else if (lent && type == unknown_type && !node.is_reference()) {  // the argument may turn out to be an object
    frame_.only_held.push_back(slot);
  }
}

// In a routine with loops, constants that instructions can't carry lie in the frame, so that they aren't loaded in each
// round of the loop.
void Decoder::lay_out_constants() {
  constexpr size_t most_constants = 32;
  first_constant_ = frame_.initial.size() + 1;  // `initial` begins with slot 1
  const size_t full = frame_.initial.size() + most_constants;
  const auto add = [&](const OBDATA& value) {
    const bool is_there = constant_slot(value) >= 0;
    if (is_there || frame_.initial.size() == full) return;
    frame_.initial.push_back(value);
    slot_types_.push_back(value.type);
    shared_.push_back(false);
  };
  const std::vector<uint16_t>& code = block_.code;
  for (size_t at = 0; at < code.size(); at += 1 + opcode_info(code[at])->operands) {
    const uint16_t* op = &code[at];
    if (op[0] == SM_PUSH_CONST_DOUBLE || op[0] == SM_PUSH_CONST_LONGLONG) add(pooled_number(op));
    if (op[0] == SM_PUSH_CONST_STRING || op[0] == SM_PUSH_CONST_DEC) {
      const uint16_t type = op[0] == SM_PUSH_CONST_DEC ? type_decimal : type_string;
      void* payload = payload_constant(pool(operand32(op)), operand32(op), type);
      if (payload) add(node_pointer(payload, type, mark_borrowed));
    }
    if (op[0] == SM_PUSH_CONST_FLOAT) add(node_real(std::bit_cast<float>(operand32(op))));

    // Multiplications and most calls of built-in functions have no form that carries a number.
    const uint16_t* next = op + 1 + opcode_info(op[0])->operands;
    if (next >= code.data() + code.size()) break;
    const bool calls_built_in = next[0] == SM_PUSH_FUNC_CLASS && next[2] == ids::type::systemfunctions;
    if (next[0] != SM_MULT_LONG && !calls_built_in) continue;
    if (op[0] == SM_PUSH_CONST_LONG) add(node_long(int32_t(operand32(op))));
    if (op[0] == SM_PUSH_CONST_INT) add(node_integer(int16_t(op[1])));
  }
}

int Decoder::constant_slot(const OBDATA& value) const {
  for (size_t slot = first_constant_; slot <= frame_.initial.size(); ++slot) {
    const OBDATA& constant = first_value(uint16_t(slot));
    if (constant.u == value.u && constant.type == value.type) return int(slot);
  }
  return -1;
}

OBDATA Decoder::pooled_number(const uint16_t* op) const {
  int64_t word;
  const uint8_t* data = pool(operand32(op)).at(operand32(op), sizeof word);
  if (!data) throw BadCode("a constant lies outside its pool");
  std::memcpy(&word, data, sizeof word);
  return op[0] == SM_PUSH_CONST_DOUBLE ? node_double(std::bit_cast<double>(word)) : node_longlong(word);
}

// Callers lend structures and arrays. A routine that might change one, or see it change, makes a copy first.
void Decoder::own_parameter(uint16_t number) {
  const uint16_t type = known_type(frame_.initial[number]);
  const bool structures = frame_.initial[number].flags & flag_autoinstantiate;
  const bool structure = type == known_object && structures;
  if (type != known_array && type != unknown_type && !structure) return;
  bool only_read = type != unknown_type && !changed_[frame_.variable_slot[number]];
  const std::vector<uint16_t>& code = block_.code;
  for (size_t at = 0; only_read && at < code.size(); at += 1 + opcode_info(code[at])->operands) {
    if (code[at] == SM_PUSH_LOCAL_VAR && code[at + 1] == number) only_read = only_reads(&code[at], structures);
    else if (code[at] == SM_PUSH_LOCAL_VAR_ANY && code[at + 1] == number) only_read = false;
  }
  if (!only_read || !leaves_all_alone()) emit(ins_OWN, offset(number + 1u), only_read);
}

// The instructions that give parameters and variables their first values, as far as copying FrameLayout::initial
// doesn't.
void Decoder::emit_prologue() {
  for (uint16_t k = 0; k < frame_.variable_slot.size(); ++k) {
    if (k < routine_.parameters) begin_parameter(k);
    else begin_variable(k);
  }
}

void Decoder::begin_parameter(uint16_t number) {
  const OBDATA& node = frame_.initial[number];
  const uint16_t slot = frame_.variable_slot[number];
  if (node.flags & mode_mask) {  // the argument stays the caller's
    const bool may_hold = std::ranges::count(frame_.only_held, slot) || std::ranges::count(frame_.release, slot);
    if (may_hold) emit(ins_HOLD, offset(slot), offset(slot));
    return;
  }
  own_parameter(number);
  const bool has_own_variable = slot != number + 1;  // as object parameters have
  if (has_own_variable || slot_types_[slot] == unknown_type) emit(ins_HOLD, offset(number + 1u), offset(slot));
  // An argument still has the shape of the variable that it came from: its decimal places, or the length of a blob.
  // That mustn't limit what is stored in the parameter.
  const bool decimal = node.type == type_decimal;
  const bool shaped = decimal || node.type == type_blob || node.type == type_any;
  bool gets_shape = decimal;
  if (!node.is_array()) {
    const bool is_rounded = decimal && node.places() != any_places;
    const bool is_stored_into = shaped && changed_[slot];
    gets_shape = is_rounded || is_stored_into;
  }
  if (gets_shape) emit(ins_INIT, offset(slot), 0, number);
}

// Structures, arrays and blobs of a fixed length are there from the beginning.
void Decoder::begin_variable(uint16_t number) {
  const OBDATA& node = frame_.initial[number];
  const uint16_t slot = frame_.variable_slot[number];
  if (node.is_object() && node.flags & flag_autoinstantiate) {
    emit(ins_CREATE, offset(first_temp_), 0, link({Link::object_class, routine_.group->id, node.type}));
    emit(ins_ASSIGN_OBJECT, offset(slot), offset(first_temp_));
  } else if (node.is_array() || (node.type == type_blob && node.style() == style_long)) {
    emit(ins_INIT, offset(slot), 0, number);
  }
}

// ---- Instructions

// Where paths meet, nothing is known of the values on the stack but their kinds. So the decoder expects the worst of
// them, and each lies in its own slot.
void Decoder::begin_instruction() {
  const auto label = verified_.labels.find(pc_);
  const bool is_label = label != verified_.labels.end();
  // The debugger may go on at the first instruction of any line.
  const bool may_resume = hooked_ && is_label && label->second.slots.empty();
  if (verified_.targets[pc_] || may_resume) {
    flush();
    movable_ = -1;  // the last instruction can't write its result elsewhere any more
    stack_.clear();
    const std::string_view kinds = is_label ? std::string_view(label->second.slots) : std::string_view();
    for (const char kind : kinds) {
      Operand value;
      value.kind = kind;
      value.slot = next_slot();
      value.changeable = true;
      value.may_own = true;
      stack_.push_back(value);
    }
  }
  where_[pc_] = int32_t(code_.code.size());
}

// Each operand has one temporary, in order. But a `wide` one has two, and the place of a variable has none.
uint16_t Decoder::own_slot(size_t index) const {
  size_t slot = first_temp_ + index;
  for (size_t i = 0; i < index; ++i) {
    if (stack_[i].wide) ++slot;
    if (stack_[i].where == Operand::variable) --slot;
  }
  return uint16_t(slot);
}

// An operand that lies elsewhere leaves its temporary free. Temporaries after such a gap don't count as in use.
uint16_t Decoder::live() const {
  uint16_t slots = uint16_t(first_temp_);
  for (const Operand& operand : stack_) {
    const Operand::Where where = operand.where;
    if (where == Operand::variable) continue;
    const bool has_slot = where == Operand::temporary || where == Operand::field || where == Operand::to_decimal;
    if (!has_slot || operand.slot != slots) break;
    ++slots;
  }
  return slots;
}

// Lists those of them that lead to an object, an array or a place.
void Decoder::note_uncounted() {
  const At& at = code_.at.back();
  std::vector<uint16_t> slots;
  for (const Operand& operand : stack_) {
    const bool is_target = operand.where == Operand::item || operand.where == Operand::field;
    const bool has_other_type = operand.type < type_code_count && operand.type != type_any;
    const bool leads_on = is_target || (operand.where == Operand::temporary && !has_other_type);
    if (leads_on && is_temporary(operand.slot) && operand.slot >= at.live)
      slots.push_back(operand.slot | uncounted_slot);
  }
  if (slots.empty() || code_.shown.size() > UINT16_MAX) return;
  if (code_.shown.back() != slots) code_.shown.push_back(std::move(slots));
  code_.at.back().shown = uint16_t(code_.shown.size() - 1);
}

uint32_t Decoder::emit(InsCode code, uint32_t a, uint32_t b, int32_t c) {
  if (a > 0xFFFF || b > 0xFFFF) throw BadCode("the frame is too large");
  Ins ins{ins_labels[code], uint16_t(a), uint16_t(b), {c}};
  code_.code.push_back(ins);
  code_.at.push_back({.pc = uint16_t(pc_), .live = live(), .field = field_});
  note_uncounted();
  movable_ = -1;
  return uint32_t(code_.code.size() - 1);
}

uint32_t Decoder::emit(InsCode code, uint32_t a, uint32_t b, uint32_t c0, uint32_t c1) {
  if (c0 > 0xFFFF || c1 > 0xFFFF) throw BadCode("an operand is too large");
  return emit(code, a, b, int32_t(c0 | c1 << 16));
}

void Decoder::take_back(size_t cells) {
  code_.code.resize(code_.code.size() - cells);
  code_.at.resize(code_.at.size() - cells);
}

void Decoder::emit_pointer(const void* address) {
  code_.code.push_back({address, 0, 0, {0}});
  code_.at.push_back(code_.at.back());
}

void Decoder::emit_constant(uint16_t slot, const OBDATA& value) {
  emit(ins_LOAD_CONST, offset(slot));
  Ins second_cell;
  static_assert(sizeof second_cell == sizeof value);
  std::memcpy(&second_cell, &value, sizeof second_cell);
  code_.code.push_back(second_cell);
  code_.at.push_back(code_.at.back());
}

void Decoder::emit_number(int32_t number) {
  emit_pointer(nullptr);
  code_.code.back().c = number;
}

void Decoder::finish() {
  if (routine_.is_expression && !stack_.empty()) {
    const uint16_t value = slot_of(stack_.size() - 1);
    emit(ins_RETURN_ANY, offset(value), whose_result(top()));
  }
  emit(ins_RETURN, 0, how_it_ends());
  enter_distances();
  // If the result of a call is read as a number, the call's quick form has to know that, too.
  for (const QuickForm& form : quick_calls_) {
    if (!code_.at[form.call].wants_number) continue;
    QuickPlaces& places = reinterpret_cast<QuickPlaces&>(code_.code[form.at + 1]);
    places.ending |= QuickPlaces::wants_number;
  }
  join_pairs();
  if (kind_ != Decoding::lean) {  // the frame is the same as that of the lean code
    routine_.other_code(kind_).publish(std::move(code_));
    routine_.watched = true;
    return;
  }
  if (has_finally_) list_statements();
  routine_.frame = std::move(frame_);
  const std::vector<OBDATA>& all = routine_.frame.initial;
  if (all.size() > routine_.parameters) {
    routine_.copied = all.data() + routine_.parameters;
    routine_.copied_end = all.data() + all.size();
  }
  routine_.lean = std::move(code_);
}

void Decoder::enter_distances() {
  for (const OpenJump& jump : open_jumps_) {
    const int32_t distance = where_[jump.target] - int32_t(jump.at);
    Ins& ins = code_.code[jump.at];
    if (jump.field != OpenJump::c && distance != int16_t(distance)) throw BadCode("a jump is too long");
    if (jump.field == OpenJump::a) ins.a = uint16_t(distance);
    if (jump.field == OpenJump::b) ins.b = uint16_t(distance);
    if (jump.field == OpenJump::c) ins.c = distance;
  }
}

// Makes one instruction of two where there is a form for that (KX_PAIRS). Where it matters, the second instruction must
// use the result of the first. Of two operations on reals, the first one's result must be the left operand of the
// second, and not the right one, too.
void Decoder::join_pairs() {
  static constexpr struct {
    InsCode first, second, both;
  } pairs[] = {
#define PAIR(unused, first, second) {ins_##first, ins_##second, ins_##first##_THEN_##second},
      KX_PAIRS(PAIR, )
#undef PAIR
  };
  for (size_t at = 0; at + 1 < code_.code.size(); ++at) {
    Ins& first = code_.code[at];
    const size_t next = at + (first.label == ins_labels[ins_COMPUTE_VALUE] ? 2 : 1);
    if (next == code_.code.size()) break;
    Ins& second = code_.code[next];
    const auto* pair = std::ranges::find_if(pairs, [&](const auto& known) {
      return first.label == ins_labels[known.first] && second.label == ins_labels[known.second];
    });
    // The second cell of these instructions holds data, which could look like an instruction.
    constexpr InsCode with_data[] = {ins_LOAD_CONST, ins_SUBSCRIPT, ins_SUBSCRIPTS, ins_CALL_QUICK};
    if (std::ranges::any_of(with_data, [&](InsCode code) { return first.label == ins_labels[code]; })) ++at;
    if (pair == std::end(pairs)) continue;

    const bool reads = pair->first == ins_GET_FIELD || pair->first == ins_GET_OBJECT;
    if (reads && (second.b != first.a || second.a != first.a)) continue;
    if (pair->first == ins_GET_ARGUMENT && second.b != first.a) continue;
    if (pair->first == ins_COMPUTE_VALUE && second.a != first.a) continue;
    const bool of_reals = pair->first >= ins_ADD_DOUBLE;  // all other pairs begin with an earlier instruction
    if (of_reals) {
      if (second.c == first.a && pair->second != ins_SUB_DOUBLE) {  // a sum or product is the same the other way round
        second.c = second.b;
        second.b = first.a;
      }
      if (second.b != first.a || second.c == first.a) continue;
    }
    first.label = ins_labels[pair->both];
  }
}

// ---- Operands

Operand& Decoder::push(Operand operand) {
  stack_.push_back(operand);
  return stack_.back();
}

void Decoder::push_result(uint16_t type) {
  push_fixed_result(type);
  movable_ = int64_t(code_.code.size()) - 1;
}

void Decoder::push_fixed_result(uint16_t type) {
  Operand operand;
  operand.type = type;
  operand.slot = next_slot();
  stack_.push_back(operand);
  movable_ = -1;
}

bool Decoder::just_made(const Operand& operand) const {
  if (operand.where != Operand::temporary || operand.narrow || movable_ < 0) return false;
  return code_.code[size_t(movable_)].a == offset(operand.slot);
}

NumberFunction Decoder::last_number_function() const {
  if (movable_ < 0 || code_.code[size_t(movable_)].label != ins_labels[ins_COMPUTE_NUMBER]) return nullptr;
  // The function's address is in the instruction's second cell.
  return reinterpret_cast<NumberFunction>(const_cast<void*>(code_.code.back().label));
}

void Decoder::move_to(size_t i, uint16_t to) {
  const Operand& operand = stack_[i];
  if (operand.narrow) {
    emit(ins_INT_TO_LONG, offset(to), offset(operand.slot));
    return;
  }
  switch (operand.where) {
    case Operand::temporary:
      if (operand.slot != to) emit(ins_MOVE_OUT, offset(to), offset(operand.slot));
      break;
    case Operand::frame: {
      const bool as_it_stands = held_in_node(operand.type) || is_frame_constant(operand);
      emit(as_it_stands ? ins_MOVE : ins_MOVE_ANY, offset(to), offset(operand.slot));
      break;
    }
    case Operand::to_decimal:
      emit(ins_COMPUTE_NUMBER, offset(to), offset(operand.slot));
      emit_pointer(reinterpret_cast<const void*>(to_decimal));
      break;
    case Operand::number: emit(ins_LOAD, offset(to), operand.type, operand.value); break;
    case Operand::offset:
    case Operand::function: emit(ins_LOAD, offset(to), type_ulong, operand.value); break;
    case Operand::constant: emit_constant(to, operand.node); break;
    case Operand::variable: throw BadCode("a jump leads into an assignment");
    case Operand::link: emit(ins_LINK_PLACE, offset(to), 0, operand.value); break;
    case Operand::field:
      field_ = operand.reference;
      emit(ins_FIELD_REF, offset(to), offset(operand.slot), uint32_t(operand.value), operand.notify);
      break;
    case Operand::item: emit(ins_ITEM_PLACE, offset(to), offset(operand.slot), offset(operand.index), 0); break;
    case Operand::released: break;
  }
}

// If the value is a subscript whose list has been put off (defer_list), the list with this one item is made now.
void Decoder::flush_operand(size_t i) {
  const uint16_t own = own_slot(i);
  const uint16_t* const list = stack_[i].list;
  stack_[i].list = nullptr;
  move_to(i, own);
  Operand& operand = stack_[i];
  if (operand.where == Operand::field) operand.may_own = true;
  if (operand.where == Operand::to_decimal) operand.self_contained = true;
  operand.where = Operand::temporary;
  operand.wide = false;
  operand.narrow = false;
  operand.slot = own;
  if (!list) return;
  emit(ins_GENERAL, offset(own + 1u), list[0], int32_t(list - block_.code.data()));  // its only operand lies in `own`
  operand = Operand();
  operand.slot = own;
  describe_made(operand, list);
}

void Decoder::flush(size_t from) {
  for (size_t i = from; i < stack_.size(); ++i) flush_operand(i);
}

// Of a field that will be assigned to, only the object is put into the operand's own slot, and the code checks now that
// there is an object.
void Decoder::protect_operand(size_t i) {
  Operand& operand = stack_[i];
  if (operand.where == Operand::variable || operand.where == Operand::released) return;
  if (operand.list) {  // the number gets its own slot, and the list is still put off
    const uint16_t* const list = operand.list;
    operand.list = nullptr;
    flush_operand(i);
    operand.list = list;
    return;
  }
  if (operand.where != Operand::field) return flush_operand(i);

  const uint16_t own = own_slot(i);
  if (!operand.checked) emit(ins_CHECK_OBJECT, offset(operand.slot));
  operand.checked = true;
  const InsCode move = operand.steady ? ins_MOVE : ins_MOVE_ANY;  // a variable holds its object
  if (operand.slot != own) emit(move, offset(own), offset(operand.slot));
  operand.slot = own;
}

void Decoder::protect(size_t except) {
  for (size_t i = 0; i < stack_.size(); ++i) {
    if (i != except) protect_operand(i);
  }
}

void Decoder::before_change(uint16_t slot) {
  for (size_t i = 0; i < stack_.size(); ++i) {
    const Operand& operand = stack_[i];
    const bool has_value = operand.lies_in_frame() || operand.where == Operand::to_decimal;
    const bool is_place = operand.where == Operand::item || operand.where == Operand::field;
    const bool lies_there = has_value && operand.slot == slot;
    const bool found_by_variable = is_place && (operand.slot == slot || operand.index == slot);
    if (lies_there || found_by_variable) flush_operand(i);
  }
}

// A constant that lies in the frame anyway, for another instruction, is read there.
uint16_t Decoder::slot_of(size_t i) {
  Operand& operand = stack_[i];
  if (operand.where == Operand::number || operand.where == Operand::constant) {
    OBDATA value = operand.node;
    if (operand.where == Operand::number)
      value = make_node(uint32_t(operand.value), flags_of_type(operand.type), operand.type);
    if (const int slot = constant_slot(value); slot >= 0) {
      operand.where = Operand::frame;
      operand.slot = uint16_t(slot);
    }
  }
  const bool has_slot = operand.lies_in_frame() || operand.where == Operand::temporary;
  if (operand.narrow || !has_slot) flush_operand(i);
  return operand.slot;
}

uint16_t Decoder::low_bits_of(size_t i) { return stack_[i].narrow ? stack_[i].slot : slot_of(i); }

uint16_t Decoder::number_slot(size_t i) { return stack_[i].where == Operand::to_decimal ? stack_[i].slot : slot_of(i); }

uint16_t Decoder::object_slot(size_t i) {
  const uint16_t slot = slot_of(i);
  if (stack_[i].type != known_object) {
    if (!make_read_object(stack_[i])) emit(ins_CHECK_OBJECT, offset(slot));
    stack_[i].type = known_object;
  }
  return slot;
}

void decode(ObThis* session, DecodedRoutine& routine, Decoding kind) {
  Decoder(session, routine, routine.source->code, kind).run();
}

// Frames can run different decodings of a routine at the same time. The answer is the one that has the instruction.
const DecodedCode& DecodedRoutine::watched_code_of(const Ins* ip) const {
  if (lean.contains(ip)) return lean;
  for (const LateCode* late : {&for_calls, &for_lines, &hooked}) {
    const DecodedCode* const code = late->get();
    if (code && code->contains(ip)) return *code;
  }
  return lean;
}

}  // namespace kx

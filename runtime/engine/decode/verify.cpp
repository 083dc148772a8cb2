// The verifier follows every path through the code once, with the kinds of the stack's slots instead of their values. A
// kind is one of the letters that StackState::slots explains. What an instruction takes and leaves is written as a
// pattern of such letters in opcodes.def. Patterns also have letters that stand for several kinds: see fits().
#include "runtime/engine/decode/verify.h"

#include <algorithm>

namespace kx {
namespace {

[[noreturn]] void bad(const uint16_t* instruction, const char* what) {
  throw BadCode(std::string(rt_pcode_name_index(instruction[0])) + ": " + what);
}

// The kind of a slot that a letter of a pattern stands for.
char kind_of(char letter) { return std::string_view("nwsby").find(letter) == std::string_view::npos ? letter : 'v'; }

// Whether a slot of that kind will do where the pattern of the instruction has the letter.
bool fits(char letter, char kind, const uint16_t* instruction) {
  // The arguments for an object of another system are a list of any, which may also hold packages for variables.
  if (instruction[0] == SM_BUILD_UNBOUNDED_ARRAYLIST && instruction[1] == type_any) letter = 'a';
  switch (letter) {
    case 'x': return true;                                       // anything
    case 'a': return kind == 'v' || kind == 'r';                 // an argument
    case 'l': return kind == 'p' || kind == 'i' || kind == 'r';  // a target to store into
    case 't':                                                    // a target, too, but operand 1 tells its kind
      if (instruction[1]) return kind == 'r';
      return kind == 'p' || kind == 'i';
    default: return kind_of(letter) == kind;
  }
}

// Calls `each(letter)` for every slot that a pattern stands for. A digit names the operand that says how many slots the
// next letter stands for.
template <class Each>
void expand(std::string_view pattern, const uint16_t* instruction, Each&& each) {
  uint32_t times = 1;
  for (const char letter : pattern) {
    const bool is_count = letter >= '1' && letter <= '9';
    if (is_count) {
      times = instruction[letter - '0'];
      continue;
    }
    for (uint32_t i = 0; i < times; ++i) {
      if (letter == 'w') each(i ? 'n' : 'v');
      else each(letter);
    }
    times = 1;
  }
}

// The patterns without what they say of a slot that the instruction works on and doesn't take.
std::string_view taken_slots(const OpcodeInfo& info) { return info.takes.substr(info.works_below()); }
std::string_view left_slots(const uint16_t* op) {
  const std::string_view leaves = opcode_info(op[0])->leaves;
  const bool only_checks = op[0] == SM_DOT_LV && !op[1];  // that the field's object is there
  return only_checks || leaves.starts_with('@') ? "" : leaves;
}

// How many slots the innermost try statement or subroutine leaves alone.
size_t floor_of(const StackState& state) { return state.regions.empty() ? 0 : state.regions.back().floor; }

// The slot that an instruction works on without taking it: its first operand says how far below the top that lies.
void check_slot_below(const uint16_t* instruction, const StackState& state, char kind) {
  const size_t depth = instruction[1];
  if (!depth || depth + floor_of(state) > state.slots.size()) bad(instruction, "reaches below the stack");
  if (state.slots[state.slots.size() - depth] != kind) bad(instruction, "finds another kind of slot");
}

bool is_type(uint16_t type) { return type < type_code_count || (type >= first_class_type && type < no_class); }

// Single operands that the patterns can't express.
void check_operands(const uint16_t* op) {
  if (op[0] == SM_RETURN && op[1] > 1) bad(op, "returns several values");
  if (op[0] == SM_CALC_COMPLEX_ARRAY_BOUND && op[3] > 1) bad(op, "has an unknown form");
  const OpcodeInfo& info = *opcode_info(op[0]);
  if (info.takes.ends_with('w')) {  // a value, and a number if there are two
    const uint16_t count = op[info.takes[0] - '0'];
    if (count != 1 && count != 2) bad(op, "has an unknown form");
  }
  // The two bounds lie above the text that is converted.
  if (op[0] == SM_CNV_STRING_TO_BOUNDED_CHARARRAY && op[1] < 3) bad(op, "converts its own bounds");
  if (op[0] == SM_PUSH_CONST_ENUM && (op[2] < first_class_type || !is_type(op[2]))) bad(op, "names no enumeration");
  if (info.is(OpFact::names_type) && !is_type(op[1])) bad(op, "names no type");
}

// Goes along the code from label to label. A label is an instruction where paths may meet: the first path that reaches
// it says what the stack is like there, and all others must bring the same.
class Verifier {
 public:
  explicit Verifier(const OB_PCODE_BLK& block) : code_(block.code), lines_(block.lines) {}

  VerifiedCode run() {
    find_instructions();
    flow_to(0, {});
    while (!waiting_.empty()) {
      const uint32_t at = waiting_.back();
      waiting_.pop_back();
      follow(at);
    }
    return std::move(out_);
  }

 private:
  void find_instructions() {
    constexpr size_t most_words = 0x7FFF;  // jumps name a byte, in 16 bits
    if (code_.size() > most_words) throw BadCode("the code is too long");
    starts_.assign(code_.size() + 1, false);
    out_.targets.assign(code_.size() + 1, false);
    out_.reached.assign(code_.size() + 1, false);
    is_label_.assign(code_.size() + 1, false);
    for (uint32_t at = 0; at < code_.size(); at += 1 + opcode_info(code_[at])->operands) {
      const OpcodeInfo* const info = opcode_info(code_[at]);
      if (!info) throw BadCode("unknown instruction " + std::to_string(code_[at]));
      if (at + info->operands >= code_.size()) bad(&code_[at], "is cut off");
      starts_[at] = true;
    }
    starts_[code_.size()] = true;
    is_label_[0] = true;
    for (uint32_t at = 0; at < code_.size(); at += 1 + opcode_info(code_[at])->operands) {
      const JumpTargets jumps = jump_targets(&code_[at]);
      for (int i = 0; i < jumps.count; ++i) {
        if (!is_instruction(jumps.at[i])) bad(&code_[at], "leads into the middle of an instruction");
        const uint32_t target = jumps.at[i] / 2;
        is_label_[target] = true;
        out_.targets[target] = true;
      }
    }
    for (const OB_PCODE_BLK::Line& line : lines_) {
      if (is_instruction(line.pc)) is_label_[line.pc / 2] = true;
    }
  }

  // Whether an instruction begins at that byte, or the code ends there.
  bool is_instruction(uint32_t byte) const {
    const uint32_t word = byte / 2;
    return byte % 2 == 0 && word <= code_.size() && starts_[word];
  }

  void flow_to(uint32_t at, StackState state) {
    if (state.spent) throw BadCode("a result is left at " + std::to_string(at * 2));
    auto [label, is_new] = out_.labels.try_emplace(at, state);
    if (is_new) waiting_.push_back(at);
    else if (label->second != state) throw BadCode("paths meet with different stacks at " + std::to_string(at * 2));
  }

  void follow(uint32_t at) {
    StackState state = out_.labels[at];
    for (;;) {
      if (at == code_.size()) {
        out_.leaves_value |= !state.slots.empty();
        return;
      }
      out_.reached[at] = true;
      const uint16_t* op = &code_[at];
      const uint32_t next = at + 1 + opcode_info(op[0])->operands;
      if (!step(op, at, next, state)) return;
      out_.depth = std::max(out_.depth, uint32_t(state.slots.size()));
      if (out_.depth > max_frame_slots) throw BadCode("the stack grows too deep");
      if (is_label_[next]) return flow_to(next, std::move(state));
      at = next;
    }
  }

  bool step(const uint16_t* op, uint32_t at, uint32_t next, StackState& state) {
    check_operands(op);
    apply_stack_use(op, state);
    const JumpTargets jumps = jump_targets(op);
    for (int i = 0; i < jumps.count; ++i) {
      const uint32_t target = jumps.at[i] / 2;
      if (target <= at) out_.jumps_back.push_back(uint16_t(target));
    }
    switch (op[0]) {
      case SM_JUMP: flow_to(op[1] / 2, state); return false;
      case SM_JUMPTRUE:
      case SM_JUMPFALSE: flow_to(op[1] / 2, state); return true;
      case SM_PUSH_TRY:  // its clauses and its end belong to the statement, until an SM_POP_TRY
        state.regions.push_back({.at = uint16_t(at), .floor = uint16_t(state.slots.size()), .is_try = true});
        flow_to(op[1] / 2, state);
        flow_to(op[2] / 2, state);
        return true;
      case SM_POP_TRY:
        if (state.regions.empty() || !state.regions.back().is_try) bad(op, "ends no try statement");
        state.regions.pop_back();
        return true;
      case SM_GOSUB: {
        StackState inside = state;
        inside.regions.push_back({.at = uint16_t(op[1] / 2), .floor = uint16_t(state.slots.size()), .is_try = false});
        flow_to(op[1] / 2, std::move(inside));
        flow_to(next, state);
        return false;
      }
      case SM_RETURN_SUB:
        if (state.regions.empty() || state.regions.back().is_try) return false;  // raises an error when it runs
        if (state.slots.size() != state.regions.back().floor) bad(op, "leaves values behind");
        return false;
      case SM_RETURN:
        if (!state.slots.empty()) bad(op, "leaves values behind");
        return false;
      default: return opcode_info(op[0])->family != OpFamily::retired;
    }
  }

  const std::vector<uint16_t>& code_;
  const std::vector<OB_PCODE_BLK::Line>& lines_;
  std::vector<bool> starts_;       // words at which an instruction begins
  std::vector<bool> is_label_;     // instructions where paths may meet
  std::vector<uint32_t> waiting_;  // labels whose stack is known, and which haven't been followed yet
  VerifiedCode out_;
};

}  // namespace

// First what the instruction takes, slot for slot, then what it leaves, then the rules about the results of calls.
void apply_stack_use(const uint16_t* op, StackState& state) {
  const OpcodeInfo& info = *opcode_info(op[0]);
  if (info.works_below()) check_slot_below(op, state, info.takes[0] == '&' ? 'r' : 'v');
  const std::string_view takes = taken_slots(info);

  size_t taken = 0;
  expand(takes, op, [&](char) { ++taken; });
  std::string& slots = state.slots;
  if (taken + floor_of(state) > slots.size()) bad(op, "takes more than the stack holds");
  const size_t left = slots.size() - taken;
  const std::string before(slots, left);  // the kinds of the slots that it takes
  size_t i = 0;
  expand(takes, op, [&](char letter) {
    if (!fits(letter, before[i], op)) bad(op, "finds another kind of slot");
    ++i;
  });

  slots.erase(left);
  i = 0;
  expand(left_slots(op), op, [&](char letter) {
    const bool was_only_looked_at = letter == 'a' || letter == 'l';
    slots += was_only_looked_at ? before[i] : kind_of(letter);
    ++i;
  });

  if (info.is(OpFact::takes_result)) {
    if (state.spent != taken) bad(op, "finds no such result");
    state.spent.reset();
  } else if (state.spent) {
    const bool frees_spent_slot = info.is(OpFact::frees_argument) && op[1] <= *state.spent;
    if (!frees_spent_slot) bad(op, "comes between a call and its result");
  }
  if (info.is(OpFact::leaves_result)) state.spent = uint32_t(slots.size() - left);
}

void expand_stack_use(const uint16_t* op, std::string& takes, std::string& leaves) {
  expand(taken_slots(*opcode_info(op[0])), op, [&](char letter) { takes += letter; });
  expand(left_slots(op), op, [&](char letter) { leaves += kind_of(letter); });
}

JumpTargets jump_targets(const uint16_t* op) {
  const int count = opcode_info(op[0])->jumps();
  return {{count > 0 ? op[1] : uint16_t(0), count > 1 ? op[2] : uint16_t(0)}, count};
}

VerifiedCode verify(const OB_PCODE_BLK& block) { return Verifier(block).run(); }

}  // namespace kx

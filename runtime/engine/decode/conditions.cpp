// Conditions that are decided by their first part. By the rules of the language, both sides of `and` and `or` are
// evaluated. But nobody notices when the second side is left out, if it only computes and can't fail.
#include "runtime/engine/decode/decode.h"

namespace kx {

// Whether an instruction does no more than to compute its result, from numbers, texts and variables of the frame. A
// division also needs the instruction `before` it, which tells whether the divisor can be 0.
static bool only_computes(const uint16_t* op, const uint16_t* before = nullptr) {
  if (op[0] == SM_MOD_LONG) return before && before[0] == SM_PUSH_CONST_LONG && (before[1] || before[2]);
  return opcode_info(op[0])->is(OpFact::only_computes);
}

static bool reads_member(uint16_t op) { return opcode_info(op)->is(OpFact::reads_member); }
static bool is_subscript(uint16_t op) { return opcode_info(op)->is(OpFact::subscript); }

// Whether the same words as this part of the p-code have just run without an error, so that this part can't fail
// either. They must lie between `unchanged_from_`, after which nothing has been changed, and `next_`, the word that
// comes next.
bool Decoder::has_run(uint32_t begin, uint32_t end) const {
  const std::vector<uint16_t>& code = block_.code;
  const uint32_t length = end - begin;
  for (uint32_t at = unchanged_from_; at + length <= next_; at += 1 + opcode_info(code[at])->operands) {
    if (std::equal(code.begin() + begin, code.begin() + end, code.begin() + at)) return true;
  }
  return false;
}

// The `and` or `or` whose second part begins at that word and may be left out; or 0. The first part lies on the stack,
// so the second has ended when an instruction takes more than what has been pushed since. A part to which jumps lead
// (`targets`) must stay.
uint32_t Decoder::end_of_part(uint32_t at) const {
  std::vector<uint32_t> begins;  // for each value on the stack, where the code that computes it begins
  std::string takes;
  std::string leaves;
  const uint16_t* before = nullptr;
  while (at < block_.code.size() && !verified_.targets[at]) {
    const uint16_t* op = &block_.code[at];
    const uint32_t end = at + 1 + opcode_info(op[0])->operands;
    takes.clear();
    leaves.clear();
    expand_stack_use(op, takes, leaves);  // a letter for each value that the instruction takes or leaves
    const bool takes_first_part = takes.size() > begins.size();
    if (takes_first_part) {
      const bool joins = op[0] == SM_AND || op[0] == SM_OR;
      return joins && begins.size() == 1 ? at : 0;
    }
    const size_t first = begins.size() - takes.size();
    const uint32_t begin = takes.empty() ? at : begins[first];
    const bool computes = only_computes(op, before) || is_subscript(op[0]);
    const bool reads_again = reads_member(op[0]) && has_run(begin, end);
    if (!computes && !reads_again) return 0;
    begins.resize(first);
    begins.resize(first + leaves.size(), begin);
    at = end;
    before = op;
  }
  return 0;
}

// Finds where the first part of a condition leads if that part decides the whole condition. Then the code can jump at
// once, and the other parts only run when they decide. Several parts can be joined by the same word, `and` or `or`. The
// stack must hold nothing but the first part.
Decoder::EarlyDecision Decoder::early_decision() const {
  EarlyDecision early;
  uint32_t at = next_;
  while (at < block_.code.size() && !verified_.targets[at]) {
    const uint16_t* op = &block_.code[at];
    if (superfluous_.contains(at)) {
      ++at;
      continue;
    }
    if (op[0] == SM_JUMPFALSE) {
      const uint32_t when_false = op[1] / 2u;  // the jump counts in bytes, `at` in words
      const uint32_t when_true = behind(op);
      const bool leads_back = when_false <= at;
      if (!early.joined || leads_back) return {};
      early.target = early.when ? when_true : when_false;
      return early;
    }
    const uint32_t joined = end_of_part(at);
    if (!joined) return {};
    const bool when = block_.code[joined] == SM_OR;  // true decides an `or`, and false an `and`
    if (!early.joined) early = {.joined = joined, .when = when};
    else if (early.when != when) return {};
    at = joined + 1;
  }
  return {};
}

void Decoder::decide_early(const uint16_t* op) {
  if (!only_computes(op) && !reads_member(op[0]) && !is_subscript(op[0])) unchanged_from_ = next_;
  const bool is_alone = stack_.size() == 1;
  if (hooked_ || !is_alone || top().kind != 'v') return;  // 'v': a value, not a place
  if (top().type != type_boolean && top().type != unknown_type) return;
  const EarlyDecision early = early_decision();
  if (!early) return;
  expect_number(top(), op);  // the jump reads the value as a number, and drops it
  jump_on_top(early.when, early.target);
  superfluous_.insert(early.joined);
}

}  // namespace kx

// The instructions of a routine, as far as its generated function depends on them. Every process finds the function by
// a fingerprint of these instructions, so nothing that differs between processes may be in the fingerprint.
//
// A new instruction may need a case in three functions of this file. If the case is missing in `open_operands`, other
// processes don't find generated functions with this instruction. If it is missing in `jump_of`, such functions are
// slower, and if it is missing in `is_looked_at`, they are wrong.
#include "runtime/engine/machine/steps.h"

#include <algorithm>
#include <cstring>
#include <unordered_map>

#include "runtime/engine/decode/known_type.h"

namespace kx {
namespace {

// The code of an instruction; for a pair (KX_PAIRS), the code of its first instruction. Generated code has no pairs,
// since a C++ compiler joins instructions by itself.
InsCode code_of(const Ins& ins) {
  static const auto codes = [] {
    std::unordered_map<const void*, InsCode> all;
    for (int code = 0; code < ins_count; ++code) all.emplace(ins_labels[code], InsCode(code));
#define PAIR(unused, first, second) all[ins_labels[ins_##first##_THEN_##second]] = ins_##first;
    KX_PAIRS(PAIR, )
#undef PAIR
    return all;
  }();
  return codes.at(ins.label);
}

// The operands that the source of a function can't contain, since each process gives out its own numbers of links and
// signatures. The function reads them from the decoded instruction, as it does with the second cells of instructions.
MachineStep::Open open_operands(InsCode code) {
  switch (code) {
    case ins_GET_VARIABLE:
    case ins_SET_VARIABLE:
    case ins_LINK_PLACE:
    case ins_CREATE: return MachineStep::in_c;
    case ins_CALL:
    case ins_CALL_OWN:
    case ins_CALL_CLASS: return MachineStep::in_c0;
    case ins_CALL_GLOBAL: return MachineStep::in_b_and_c;
    default: return MachineStep::none;
  }
}

// How far the instruction may jump, if it does. The function jumps there itself; wherever else an instruction leads,
// the interpreter's loop takes over.
std::optional<int32_t> jump_of(InsCode code, const Ins& ins) {
  if ((code >= ins_JUMP && code <= ins_JUMP_BACK_IF) || code == ins_GOSUB) return ins.c;
  if (code == ins_COMPUTE_ANY || code == ins_CALL_QUICK) return ins.c1;
  // Comparisons that jump (JEQ_LONG and the like), and the ends of for loops.
  if (ins_name(code).starts_with('J') || ins_name(code).starts_with("NEXT")) return int16_t(ins.b);
  return std::nullopt;
}

// In decoded code, the instruction MACHINE takes the place of one at which a generated function can begin. It must not
// replace the following instructions, since functions in slow.cpp and calls/from_scripts.cpp look for them.
bool is_looked_at(InsCode code) {
  switch (code) {
    case ins_CALL:
    case ins_CALL_OWN:
    case ins_CALL_CLASS:
    case ins_CALL_GLOBAL:
    case ins_CALL_NATIVE:
    case ins_RETURN:
    case ins_SUB_FIELD_INT:
    case ins_SUB_FIELD_LONG:
    case ins_SUB_FIELD_DOUBLE:
    case ins_STEP_FIELD_INT:
    case ins_STEP_FIELD_LONG: return true;
    default: return false;
  }
}

}  // namespace

// The instructions, with zeros for operands that belong to the process.
static std::vector<MachineStep> steps_of(const DecodedCode& decoded) {
  std::vector<MachineStep> steps;
  for (uint32_t at = 0; at < decoded.code.size(); ++at) {
    const Ins& ins = decoded.code[at];
    const InsCode code = code_of(ins);
    MachineStep step{.at = at,
                     .code = code,
                     .a = ins.a,
                     .b = ins.b,
                     .live = decoded.at[at].live,
                     .c = ins.c,
                     .jump = jump_of(code, ins),
                     .open = open_operands(code)};
    if (step.open == MachineStep::in_c0) step.c &= ~0xFFFF;  // c0 is the low half
    else if (step.open != MachineStep::none) step.c = 0;
    if (step.open == MachineStep::in_b_and_c) step.b = 0;
    steps.push_back(step);
    at += length_of(code) - 1;  // an instruction's second cell
  }
  return steps;
}

RoutineParts::RoutineParts(const DecodedRoutine& routine)
    : steps(steps_of(routine.lean)), parameters(routine.parameters) {
  const std::vector<OBDATA>& all = routine.frame.initial;
  // Processes number groups differently, and have different addresses. So a first value with a group's number or an
  // address can't stand in the function, which copies such a value from the routine.
  for (size_t i = parameters; i < all.size(); ++i) {
    const OBDATA& first = all[i];
    const bool has_address = first.u && !held_in_node(known_type(first));
    const bool is_same_everywhere = first.group == no_group && !has_address;
    Variable variable{.copied = !is_same_everywhere, .word = 0, .meta = 0};
    if (is_same_everywhere) {
      variable.word = first.u;
      std::memcpy(&variable.meta, &first.flags, sizeof variable.meta);
    }
    variables.push_back(variable);
  }
  // Slot 0 has the object whose script runs, so `all` begins with slot 1.
  for (const uint16_t slot : routine.frame.release) released.push_back({slot, known_type(all[slot - 1])});
}

Fingerprint RoutineParts::fingerprint() const {
  std::vector<uint64_t> words{parameters, variables.size(), released.size()};
  for (const Variable& variable : variables) words.insert(words.end(), {variable.copied, variable.word, variable.meta});
  for (const Released& one : released) words.push_back(uint64_t(one.slot) << 16 | one.type);
  for (const MachineStep& step : steps) {
    words.push_back(uint64_t(step.code) << 32 | uint32_t(step.c));
    words.push_back(uint64_t(step.live) << 32 | uint32_t(step.a) << 16 | step.b);
  }
  return fingerprint_of(std::as_bytes(std::span(words)));
}

std::set<uint32_t> entries_of(const std::vector<MachineStep>& steps) {
  std::set<uint32_t> entries;
  // Adds the next instruction, from `at` on, that MACHINE may replace.
  const auto add = [&](uint32_t at) {
    auto step = std::ranges::lower_bound(steps, at, {}, &MachineStep::at);
    while (step != steps.end() && is_looked_at(step->code)) ++step;
    if (step != steps.end()) entries.insert(step->at);
  };
  add(0);
  for (const MachineStep& step : steps) {
    const bool jumps_back = step.jump && *step.jump <= 0;
    if (jumps_back) add(step.at + *step.jump);
  }
  return entries;
}

}  // namespace kx

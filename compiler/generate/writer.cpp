// Writes each routine as a C++ function, with a line for each of its decoded instructions. The lines call macros of
// runtime/engine/machine/generated.h.
#include "compiler/generate/writer.h"

#include <algorithm>
#include <cstdio>

#include "runtime/classes/classes.h"
#include "runtime/engine/machine/machine.h"

namespace kx::compiler {
namespace {

// A unit is a source file. To compile one takes a second for the headers, and some 70 KB of memory for each hundred
// instructions.
constexpr size_t instructions_of_unit = 4000;

// The function of a routine is named after its fingerprint. Only routines that do the same have the same fingerprint.
std::string name_of(const Fingerprint& print) {
  char name[40];
  std::snprintf(name, sizeof name, "r%016lx%016lx", print.high, print.low);
  return name;
}

// Whether the body of an instruction stands in the generated code. Otherwise the code calls a function of the runtime.
// A long body takes the C++ compiler milliseconds each time, so some bodies only stand in code that runs often.
bool is_inline(InsCode code, bool runs_often) {
  switch (code) {
    case ins_CALL:
    case ins_CALL_OWN:
    case ins_CALL_GLOBAL:
    case ins_GET_ARGUMENT:
    case ins_GET_ARGUMENT_OBJECT:
    case ins_DROP:
    case ins_MOVE_OUT:
    case ins_COMPUTE_VALUE:
    case ins_COMPUTE_ANY:
    case ins_CALL_QUICK:
    case ins_COMPUTE_NUMBER:
    case ins_JN_DECIMALS:
    case ins_PLACE:
    case ins_LINK_PLACE:
    case ins_ITEM_PLACE:
    case ins_FIELD_REF:
    case ins_ITEM_REF:
    case ins_FIELD_PLACE:
    case ins_FREE_REF:
    case ins_ASSIGN:
    case ins_SET_DECIMAL:
    case ins_SET_DECIMAL_ITEM:
    case ins_SET_DECIMAL_FIELD:
    case ins_CHANGE:
    case ins_ASSIGN_FIELD:
    case ins_ASSIGN_ITEM:
    case ins_CREATE:
    case ins_ASSIGN_OBJECT:
    case ins_ASSIGN_CHECKED:
    case ins_INIT:
    case ins_CAT:
    case ins_APPEND:
    case ins_APPEND_FIELD:
    case ins_APPEND_PLACE:
    case ins_APPEND_ANY:
    case ins_CALL_NATIVE:
    case ins_GENERAL: return runs_often;
    case ins_CALL_CLASS:
    case ins_CALL_NAMED:
    case ins_PUSH_TRY:
    case ins_POP_TRY:
    case ins_GOSUB:
    case ins_RETURN_SUB:
    case ins_RAISE: return false;
    default: return true;
  }
}

bool returns(InsCode code) { return ins_name(code).starts_with("RETURN") && code != ins_RETURN_SUB; }

// The operands b and c as C++ source. Each process gives out its own numbers for some things, such as links. Operands
// with these are `open`: the function reads them from the decoded instruction. `own` is the source for that
// instruction, such as "code[7]".
std::string operand_b(const MachineStep& step, const std::string& own) {
  return step.open == MachineStep::in_b_and_c ? own + ".b" : std::to_string(step.b);
}
std::string operand_c(const MachineStep& step, const std::string& own) {
  switch (step.open) {
    case MachineStep::none: return std::to_string(step.c);
    // Only the lower half of c is open.
    case MachineStep::in_c0: return std::to_string(step.c) + " | " + own + ".c0";
    default: return own + ".c";
  }
}

// One call of a macro of runtime/engine/machine/generated.h, which explains the macros.
std::string line_of(const MachineStep& step, bool runs_often) {
  const std::string at = std::to_string(step.at);
  const std::string own = "code[" + at + "]";
  // A return's body stands in the routine (RETURN) if it runs often, or if there is nothing to release, as the two
  // forms below say. Else the runtime's function does the work (LAST).
  bool is_inline_return = returns(step.code) && runs_often;
  if (step.code == ins_RETURN_NUMBER) is_inline_return = true;
  if (step.code == ins_RETURN && step.b == 1) is_inline_return = true;
  std::string macro;
  std::string operands;
  if (is_inline_return) {
    macro = "RETURN";
    operands = std::to_string(step.a) + ", " + std::to_string(step.b) + ", ";
  } else if (returns(step.code)) {
    macro = "LAST";
  } else if (!is_inline(step.code, runs_often)) {
    macro = step.jump ? "CALL_BRANCH" : "CALL";
  } else {
    macro = step.jump ? "BRANCH" : "DO";
    operands = std::to_string(step.a) + ", " + operand_b(step, own) + ", " + operand_c(step, own) + ", ";
  }
  std::string line = "  " + macro + "(" + at + ", " + std::string(ins_name(step.code)) + ", " + operands;
  line += std::to_string(step.live);  // how many slots of the frame are in use
  if (step.jump) line += ", " + std::to_string(int64_t(step.at) + *step.jump);
  return line + ")\n";
}

// Tells for each instruction whether it is in a loop, or in a short routine, which loops may call.
std::vector<bool> often_run(const std::vector<MachineStep>& steps) {
  constexpr size_t most_of_short = 34;  // instructions
  std::vector<bool> often(steps.size(), steps.size() <= most_of_short);
  for (size_t end = 0; end < steps.size(); ++end) {
    const bool ends_a_loop = steps[end].jump && *steps[end].jump <= 0;
    if (!ends_a_loop) continue;
    const int64_t begin = int64_t(steps[end].at) + *steps[end].jump;
    for (size_t i = 0; i <= end; ++i)
      if (steps[i].at >= begin) often[i] = true;
  }
  return often;
}

}  // namespace

// All scripts of the group's own classes.
void ModuleWriter::add_group(ObThis* s, OB_GROUP_DATA* group) {
  for (const ClassSlot& slot : group->types.classes) {
    if (!slot.get()) continue;
    OB_GROUP_DATA* owner = group;  // the next call changes it to the group that declares the class
    OB_CLASS_ENTRY* const type = ob_get_class_entry(s, owner, slot->descriptor.id);
    if (!type || owner != group) continue;
    for (uint16_t prototype = 0; prototype < type->prototypes.size(); ++prototype) {
      // This decodes a copy of the script that nobody runs. It is null for a prototype without a script.
      if (const auto routine = decode_apart(s, group, type, prototype)) add(*routine);
    }
  }
}

// Writes one routine, unless a routine that does the same has already been written.
void ModuleWriter::add(const DecodedRoutine& routine) {
  const RoutineParts parts(routine);
  const std::vector<MachineStep>& steps = parts.steps;
  const Fingerprint print = parts.fingerprint();
  if (!fingerprints_.insert(print).second) return;
  if (steps.size() > room_) {  // begins a new unit; build.cpp puts module.h, with the macros used below, beside it
    units_.emplace_back("#include \"module.h\"\nusing namespace kx;\n");
    room_ = std::max(steps.size(), instructions_of_unit);
  }
  room_ -= steps.size();

  // What the routine releases, where it can be entered, and its variables.
  std::string& out = units_.back();
  out += "RELEASES(" + name_of(print) + ",";
  for (const RoutineParts::Released& one : parts.released)
    out += " RELEASED(" + std::to_string(one.slot) + ", " + std::to_string(one.type) + ")";
  out += ")\nROUTINE(" + name_of(print) + ") {\n  RELEASED_BY(" + name_of(print) + ")\n";
  out += "  ENTRIES(";
  for (const uint32_t entry : entries_of(steps))
    if (entry) out += "ENTRY(" + std::to_string(entry) + ") ";  // 0, the beginning, needs no ENTRY
  out += ")\n";
  size_t slot = parts.parameters;  // of the last parameter: slot 0 has the object whose script runs
  for (const RoutineParts::Variable& variable : parts.variables) {
    ++slot;
    const std::string at = std::to_string(slot);
    // VARIABLE has the variable's first value as two words. A value that differs between processes is copied from the
    // routine by COPIED: the list there begins after the parameters, so COPIED has to know how many there are.
    if (variable.copied) out += "  COPIED(" + at + ", " + std::to_string(parts.parameters) + ")\n";
    else
      out += "  VARIABLE(" + at + ", " + std::to_string(variable.word) + "u, " + std::to_string(variable.meta) + "u)\n";
  }

  const std::vector<bool> often = often_run(steps);
  for (size_t i = 0; i < steps.size(); ++i) out += line_of(steps[i], often[i]);
  out += "  __builtin_trap();\n}\n";  // never reached, since a routine ends with a return
}

// A note in the module's file, which says for which machine the module was made. The runtime reads the note before it
// loads the module (read_module_note). All notes have this form: the sizes of two texts, a number, the texts.
static std::string module_note() {
  const std::string owner = machine_code_note;
  const std::string stamp = machine_code_stamp;
  const std::string sizes = std::to_string(owner.size() + 1) + ", " + std::to_string(stamp.size());
  std::string code = "asm(\n";
  for (const std::string& line :
       {std::string(R"(.pushsection .note.kx,\"a\",%note)"), std::string(".balign 4"), ".long " + sizes + ", 1",
        R"(.asciz \")" + owner + R"(\")", std::string(".balign 4"), R"(.ascii \")" + stamp + R"(\")",
        std::string(".balign 4"), std::string(".popsection")})
    code += "  \"" + line + "\\n\"\n";
  return code + ");\n";
}

// The last unit is a table by which the runtime finds a routine's function. An empty row ends it. The table only needs
// the functions' addresses, so it declares them without their parameters.
std::vector<std::string> ModuleWriter::finish() {
  std::string table = module_note() + "struct Row { unsigned long high, low; bool (*function)(); };\nextern \"C\" {\n";
  std::string rows;
  for (const Fingerprint& print : fingerprints_) {
    const std::string name = name_of(print);
    table += "[[gnu::visibility(\"hidden\")]] bool " + name + "();\n";
    rows += "  {" + std::to_string(print.high) + "u, " + std::to_string(print.low) + "u, " + name + "},\n";
  }
  units_.push_back(table + "extern const Row kx_generated[] = {\n" + rows + "  {}};\n}\n");
  return std::move(units_);
}

}  // namespace kx::compiler

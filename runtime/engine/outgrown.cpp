#include "runtime/engine/outgrown.h"

#include <algorithm>
#include <cstring>
#include <set>

#include "platform/text/text.h"
#include "runtime/classes/class_ids.h"
#include "runtime/classes/classes.h"
#include "runtime/classes/faces.h"
#include "runtime/classes/internal.h"
#include "runtime/engine/first_numbers.h"
#include "runtime/engine/opcodes.h"
#include "runtime/engine/rebind.h"
#include "runtime/typedef/ids/types.h"

namespace kx {
namespace {

// ---- The instructions that name members

enum class Member : uint8_t { none, field, routine, function };  // function: a function without an object

Member member_of(const uint16_t* op) {
  const OpcodeInfo* const info = opcode_info(op[0]);
  if (op[0] == SM_PUSH_CONST_REF) return Member::field;  // the field after a dot
  if (info && info->is(OpFact::calls_object)) return op[4] & call_by_name ? Member::none : Member::routine;
  return info && info->is(OpFact::calls_function) ? Member::function : Member::none;
}

// The class of a function without an object stands in the instruction before, SM_PUSH_FUNC_CLASS, as its last operand.
uint16_t& function_class(uint16_t* op) { return op[-1]; }

// Calls `use` with every instruction of the group that names a member.
template <class Use>
void for_each_member(OB_GROUP_DATA& group, const Use& use) {
  for (const ClassSlot& type : group.types.classes) {
    for (Routine& routine : type->routines) {
      std::vector<uint16_t>& code = routine.code.code;
      size_t next = 0;
      for (size_t at = 0; at < code.size(); at = next) {
        next = at + 1 + rt_semfun_args_index(code[at]);  // after the instruction's operands
        if (next > code.size()) break;
        const Member member = member_of(&code[at]);
        if (member == Member::none) continue;
        const bool has_class = at >= 3 && code[at - 3] == SM_PUSH_FUNC_CLASS;  // with two operands
        if (member == Member::function && !has_class) continue;
        use(member, &code[at], routine);
      }
    }
  }
}

// The record in which an instruction says what it wants of its member (references.h). `record` is a copy, which store()
// puts back.
template <class Record>
class RecordPlace {
 public:
  RecordPlace(OB_GROUP_DATA& group, Routine& routine, const uint16_t* op)
      : reference_(op[1] | uint32_t(op[2]) << 16),
        pool_(reference_ & pool_of_group ? group.constants : routine.constants),
        found_(pool_.at(reference_, sizeof record)) {
    if (found_) std::memcpy(&record, place(), sizeof record);
  }
  explicit operator bool() const { return found_; }  // false: the reference leads nowhere
  uint8_t* place() const { return pool_.data.data() + ConstPool::offset(reference_); }
  std::u16string_view text(uint32_t reference) const { return pool_.text(reference); }
  void store() const { std::memcpy(place(), &record, sizeof record); }

  Record record{};

 private:
  const uint32_t reference_;
  ConstPool& pool_;
  const bool found_;
};

// ---- What a group has to remember

struct FunctionText {
  std::u16string name;
  std::u16string signature;
};

// The machine for which a group was compiled, as far as its built-in classes go.
class Machine {
 public:
  virtual ~Machine() = default;
  virtual BuiltInClass describe(uint16_t type) const = 0;
  virtual std::optional<FunctionText> function(uint16_t slot) const = 0;  // a global function
};

class ThisMachine : public Machine {
 public:
  explicit ThisMachine(ObThis* s) : s_(s) {}
  BuiltInClass describe(uint16_t type) const override { return describe_built_in(*s_->typedef_group, type); }
  std::optional<FunctionText> function(uint16_t slot) const override {
    const ClassPlace all = class_place(s_, s_->typedef_group, ids::type::systemfunctions);
    const PrototypePlace one = ob_type_vtable_module_srch(s_, all, slot);
    if (!one) return {};
    const OB_TYPEDEF& types = s_->typedef_group->types;
    return FunctionText{std::u16string(types.names.text(one.prototype->name)),
                        std::u16string(types.arguments.text(one.prototype->signature))};
  }

 private:
  ObThis* const s_;
};

// The machine as it was first delivered. Applications of that time have no notes.
class FirstMachine : public Machine {
 public:
  static bool differs_from(const Machine& other) {
    return std::ranges::any_of(first_numbers::classes,
                               [&](const auto& type) { return other.describe(type.id).face != type.face; });
  }
  BuiltInClass describe(uint16_t type) const override {
    const auto found = std::ranges::find(first_numbers::classes, type, &first_numbers::Class::id);
    if (found == std::end(first_numbers::classes)) return {};
    return {found->fields, found->slots, found->face};
  }
  std::optional<FunctionText> function(uint16_t slot) const override {
    if (slot >= std::size(first_numbers::functions)) return {};
    const std::string_view text = first_numbers::functions[slot];
    const size_t space = text.find(' ');
    return FunctionText{to_utf16(text.substr(0, space)), to_utf16(text.substr(space + 1))};
  }
};

// Notes in a group which built-in classes and functions it uses, and what these are like on `machine`.
class BuiltInNotes {
 public:
  BuiltInNotes(ObThis* s, OB_GROUP_DATA& group, const Machine& machine) : s_(s), group_(group), machine_(machine) {}

  void make() {
    for (const ClassSlot& type : group_.types.classes) {
      if (type->descriptor.is_class()) classes_.insert(type->descriptor.id);
    }
    for_each_member(group_, [this](Member member, uint16_t* op, Routine& routine) { add(member, op, routine); });
    group_.built_in = {};
    for (const uint16_t type : classes_) note_class(type);
    for (const uint16_t slot : functions_) note_function(slot);
  }

 private:
  // `asked_class` is the class of the expression in front of the dot.
  void add(Member member, uint16_t* op, Routine& routine) {
    if (member == Member::field) classes_.insert(RecordPlace<FieldBinding>(group_, routine, op).record.asked_class);
    if (member == Member::routine) classes_.insert(RecordPlace<CallBinding>(group_, routine, op).record.asked_class);
    if (member != Member::function) return;
    classes_.insert(function_class(op));
    if (function_class(op) == ids::type::systemfunctions) functions_.insert(op[1]);
  }

  // The built-in class from which a class descends. An indirect class is one of another group. This group has a symbol
  // for it, which also tells the built-in class, so the other group isn't loaded.
  uint16_t system_class(uint16_t type) const {
    OB_GROUP_DATA* group = &group_;
    for (int steps = 0; steps < most_ancestors && class_kind(type) == ClassKind::group; ++steps) {
      if (ob_is_class_indirect(*group, type)) {
        const GlobalSymbol* const symbol =
            session_symbol(s_, *group, uint32_t(group->types.types.entries[class_index(type)].node.u));
        return symbol ? symbol->type_id : no_class;  // of a class: the built-in class above it
      }
      const ClassPlace place = class_place(s_, group, type);
      if (!place.is_object()) return no_class;
      group = place.group;
      type = place.entry->header.ancestor;
    }
    return type;
  }

  void note_class(uint16_t type) {
    const uint16_t system = system_class(type);
    const BuiltInClass known = machine_.describe(system);
    if (known.face) group_.built_in.classes.push_back({type, system, known.fields, known.slots, known.face});
  }

  void note_function(uint16_t slot) {
    const std::optional<FunctionText> function = machine_.function(slot);
    if (!function) return;
    const uint32_t name = add_text(group_.constants, function->name);
    const uint32_t signature = add_text(group_.constants, function->signature);
    group_.built_in.functions.push_back({name, signature, slot});
  }

  ObThis* const s_;
  OB_GROUP_DATA& group_;
  const Machine& machine_;
  std::set<uint16_t> classes_;
  std::set<uint16_t> functions_;
};

// ---- New numbers

// A global function that this machine doesn't have gets this number as its slot, or a higher one. No class has so many
// slots, so a call fails, and the error finds the function's name in the notes by this slot.
constexpr uint16_t first_missing_function = 0x8000;

class Renumbering {
 public:
  Renumbering(ObThis* s, OB_GROUP_DATA& group) : s_(s), group_(group), then_(group.built_in) {}

  void run() {
    for (const ClassSlot& type : group_.types.classes) {
      if (type->descriptor.in_use()) mark_own_routines(*type);
    }
    renumber_built_in_functions();
    for_each_member(group_, [this](Member member, uint16_t* op, Routine& routine) {
      if (member == Member::field) renumber(RecordPlace<FieldBinding>(group_, routine, op));
      if (member == Member::routine) renumber(RecordPlace<CallBinding>(group_, routine, op), op[4] & call_event);
      if (member == Member::function) op[1] = renumbered_function(function_class(op), op[1]);
    });
    for (BuiltInUse::Class& type : group_.built_in.classes) {
      const BuiltInClass now = today(type);
      type.fields = now.fields;
      type.slots = now.slots;
      type.face = now.face;
    }
    group_.outgrown = true;
  }

 private:
  BuiltInClass today(const BuiltInUse::Class& type) const {
    return describe_built_in(*s_->typedef_group, type.system_class);
  }

  // What the group has noted of the class, or null.
  const BuiltInUse::Class* find(uint16_t type) const {
    const auto found = std::ranges::lower_bound(then_.classes, type, {}, &BuiltInUse::Class::id);
    if (found == then_.classes.end() || found->id != type) return nullptr;
    return &*found;
  }

  ClassPlace system_class(const BuiltInUse::Class& type) const {
    return class_place(s_, s_->typedef_group, type.system_class);
  }

  // The number that a member of the class `type` has today. For a field, `count_then` and `count_now` are how many
  // fields the built-in class had and has; for a routine, how many slots. The built-in class's own members have the
  // numbers below that count, and `search` finds them. The members of its descendants follow, and move with the count.
  // The answer is `found_by_name` if the search finds nothing, or if the group has noted nothing of the class: then
  // each use looks for the name.
  template <class Search>
  uint16_t renumbered(uint16_t type, uint16_t number, uint16_t BuiltInUse::Class::*count_then,
                      uint16_t BuiltInClass::*count_now, const Search& search) const {
    const BuiltInUse::Class* const then = find(type);
    if (!then || number == found_by_name) return found_by_name;
    const BuiltInClass now = today(*then);
    if (now.face == then->face) return number;
    if (number >= then->*count_then) return uint16_t(number - then->*count_then + now.*count_now);
    return search(system_class(*then)).value_or(found_by_name);
  }

  // Marks the routines of the application that replaced no built-in one when the group was compiled: their slots lay
  // after those of the built-in class. The mark keeps them from replacing a routine that the built-in class has got
  // since.
  void mark_own_routines(OB_CLASS_ENTRY& type) {
    const BuiltInUse::Class* const then = find(type.descriptor.id);
    if (!then) return;
    for (OB_PROTOTYPE& prototype : type.prototypes) {
      if (prototype.slot >= then->slots) prototype.state |= state_beside_built_in;
    }
  }

  void renumber(RecordPlace<FieldBinding> place) {
    if (!place || !done_.insert(place.place()).second) return;
    FieldBinding& field = place.record;
    const auto search = [&](const ClassPlace& type) -> std::optional<uint16_t> {
      const FieldPlace found = ob_type_field_ref(s_, type, place.text(field.name));
      if (!found) return {};
      const uint32_t shape = shape_of_entry(*found.owner.group, found.owner.entry->fields, *found.entry);
      if (shape != field.shape) return {};  // the field has another type now
      return found.slot;
    };
    field.index = renumbered(field.asked_class, field.index, &BuiltInUse::Class::fields, &BuiltInClass::fields, search);
    place.store();
  }

  void renumber(RecordPlace<CallBinding> place, bool event) {
    if (!place || !done_.insert(place.place()).second) return;
    CallBinding& call = place.record;
    const auto search = [&](const ClassPlace& type) {
      return slot_by_signature(s_, type, place.text(call.call.name), place.text(call.signature), event);
    };
    call.call.slot =
        renumbered(call.asked_class, call.call.slot, &BuiltInUse::Class::slots, &BuiltInClass::slots, search);
    place.store();
  }

  // The slot of a function without an object: a built-in one, or one of the application.
  uint16_t renumbered_function(uint16_t type, uint16_t slot) const {
    if (type != ids::type::systemfunctions) {
      // The function is the application's own, so there is nothing to search for in the built-in class.
      const auto nowhere = [](const ClassPlace&) { return std::optional<uint16_t>(); };
      return renumbered(type, slot, &BuiltInUse::Class::slots, &BuiltInClass::slots, nowhere);
    }
    const auto found = std::ranges::find(then_.functions, slot, &BuiltInUse::Function::slot);
    if (found == then_.functions.end()) return slot;
    // The group's own notes have the new numbers by now, in the same order as `then_`.
    return group_.built_in.functions[size_t(found - then_.functions.begin())].slot;
  }

  void renumber_built_in_functions() {
    const ClassPlace all = class_place(s_, s_->typedef_group, ids::type::systemfunctions);
    uint16_t missing = first_missing_function;
    const ConstPool& texts = group_.constants;
    for (BuiltInUse::Function& function : group_.built_in.functions) {
      const std::u16string_view name = texts.text(function.name);
      const auto slot = slot_by_signature(s_, all, name, texts.text(function.signature), /*event=*/false);
      if (slot) {
        function.slot = *slot;
      } else {
        function.slot = missing;
        ++missing;
      }
    }
  }

  ObThis* const s_;
  OB_GROUP_DATA& group_;
  const BuiltInUse then_;          // the notes as they were read, with the old numbers
  std::set<const uint8_t*> done_;  // several instructions can share a record
};

}  // namespace

void note_built_in(ObThis* s, OB_GROUP_DATA& group) { BuiltInNotes(s, group, ThisMachine(s)).make(); }

void follow_built_in(ObThis* s, OB_GROUP_DATA& group) {
  if (!s->typedef_group) return;
  const ThisMachine now(s);
  // Without a face, the group's code may be of an older form, whose records don't say enough to make notes.
  const bool lacks_notes = group.face && group.built_in.classes.empty();
  if (lacks_notes && FirstMachine::differs_from(now)) BuiltInNotes(s, group, FirstMachine()).make();
  const auto is_current = [&](const BuiltInUse::Class& type) {
    return now.describe(type.system_class).face == type.face;
  };
  if (!std::ranges::all_of(group.built_in.classes, is_current)) Renumbering(s, group).run();
}

}  // namespace kx

// Whether classes still have the ancestors with which they were compiled: libraries are delivered apart from each
// other. If a group is in order, the session's slot of the group remembers this (GroupSlot::validated).

#include "runtime/classes/classes.h"
#include "runtime/classes/faces.h"
#include "runtime/classes/internal.h"
#include "runtime/model/error.h"
#include "runtime/objmgr/groups/loader.h"
#include "runtime/typedef/ids/types.h"

namespace kx {
namespace {

// Values of the session's last_error, besides those of GroupCode.
constexpr uint32_t missing_ancestor = 8;
constexpr uint32_t conflicting_ancestor = 9;
constexpr int deepest_line = 1000;  // of ancestors; damaged libraries can make circles

class AncestryCheck {
 public:
  explicit AncestryCheck(ObThis* s) : s_(s) {}
  void check(const ClassPlace& type, int depth = 0);
  struct Fault {
    bool conflict = false;  // an ancestor's group declares the class's name, too; otherwise an ancestor is missing
    std::u16string type;
    std::u16string group;
    std::u16string other;  // the group whose class lacks its ancestor, or the conflicting one
  };
  std::vector<Fault> faults;

 private:
  bool validated(const ClassPlace& type) const {
    return type.group->id < s_->group_table.size() && s_->group_table[type.group->id].validated;
  }
  void check_line(const ClassPlace& type);
  void add(const ClassPlace& type, const OB_GROUP_DATA& other, bool conflict) {
    faults.push_back({.conflict = conflict,
                      .type = std::u16string(type.name()),
                      .group = std::u16string(type.group->group_name()),
                      .other = std::u16string(other.group_name())});
  }

  ObThis* const s_;
};

// Whether the ancestor's group, which has changed since the class was compiled, now declares a class of the same name
// that is no ancestor.
bool conflicts(ObThis* s, const ClassPlace& type, const ClassPlace& ancestor) {
  if (!has_changed_for(*ancestor.group, *type.group)) return false;
  const uint16_t id = ob_type_reference(*ancestor.group, type.name());
  const bool is_declared_there = id != no_class && !ob_is_class_indirect(*ancestor.group, id);  // not only mentioned
  if (!is_declared_there) return false;
  const ClassPlace namesake = class_place(s, ancestor.group, id);
  return namesake && !ob_is_an_ancestor(s, type, namesake);
}

void AncestryCheck::check_line(const ClassPlace& type) {
  ClassPlace reached = type;
  for (int steps = 0; !reached.is_system() && steps < deepest_line; ++steps) {
    const ClassPlace ancestor = ob_get_parent_class(s_, reached);
    if (!ancestor) return add(type, *reached.group, /*conflict=*/false);
    if (conflicts(s_, type, ancestor)) return add(type, *ancestor.group, /*conflict=*/true);
    reached = ancestor;
  }
}

// Checks the groups of the class's ancestors, and then its own. A group that has passed once isn't checked again.
void AncestryCheck::check(const ClassPlace& type, int depth) {
  if (!type || type.is_system()) return;
  if (depth > deepest_line || validated(type)) return;
  const ClassPlace ancestor = ob_get_parent_class(s_, type);
  if (ancestor && ancestor.group != type.group) check(ancestor, depth + 1);
  // If the class descends directly from a built-in one, its group counts as being in order. If the ancestor is missing,
  // check_line() finds that.
  if (!ancestor.is_system()) {
    for (const auto& entry : type.group->types.classes) {
      const ClassPlace one{type.group, entry.get()};
      if (entry->descriptor.in_use() && one.is_object()) check_line(one);
    }
  }
  if (faults.empty() && type.group->id < s_->group_table.size()) s_->group_table[type.group->id].validated = true;
}

}  // namespace

bool ob_validate_class_ancestors(ObThis* s, OB_GROUP_DATA& group, uint16_t id) {
  AncestryCheck ancestry(s);
  ancestry.check(class_place(s, &group, id));
  if (ancestry.faults.empty()) return true;
  // One error is enough for the script; the first fault is that of the topmost ancestor.
  const AncestryCheck::Fault& fault = ancestry.faults.front();
  s->last_error = fault.conflict ? conflicting_ancestor : missing_ancestor;
  if (fault.conflict) rt_error(s, err_conflicting_ancestor, fault.type, fault.group, fault.other);
  else if (!same_name(fault.other, fault.type)) rt_error(s, err_missing_ancestor_in, fault.type, fault.other);
  else rt_error(s, err_missing_ancestor, fault.type);
  return false;
}

namespace {

// Finds a script of the class that should replace an inherited routine, but has a slot of its own, where nobody would
// call it. This happens if the ancestor has changed and now has a routine with the same name and such parameters. Null:
// there is no such script.
const OB_PROTOTYPE* parted_script(ObThis* s, const ClassPlace& type) {
  const ClassPlace ancestor = ob_get_parent_class(s, type);
  if (!ancestor) return nullptr;
  for (const OB_PROTOTYPE& p : type.entry->prototypes) {
    if (p.state & (state_local | state_beside_built_in)) continue;  // it isn't meant to replace a routine
    if (p.slot < ancestor.entry->vtable.size()) continue;           // it replaces an inherited routine
    std::vector<Parameter> parameters;
    for (int i = 0; i < p.parameter_count(); ++i) parameters.push_back(get_parameter(*type.group, p, i));
    const RoutineFilter filter = p.is_event() ? RoutineFilter::events : RoutineFilter::functions;
    for (const PrototypePlace& above : ob_lookup_routine_by_name(s, ancestor, prototype_name(*type.group, p), filter)) {
      if (p.is_event()) return &p;  // events are told apart by their names alone
      const Likeness likeness = compare_parameters(s, *above.owner.group, *above.prototype, *type.group, parameters);
      if (likeness != Likeness::different) return &p;
    }
  }
  return nullptr;
}

// Whether an object's event `constructor` or `destructor` runs exactly once. For each class the compiler has made an
// event `create` or `destroy`, which runs it if no ancestor did so at that time. If the ancestors have changed since,
// two of these made events may run it, or none. Both names are written as in the tables of symbols, with a plus sign.
bool runs_once(ObThis* s, const OB_RUNTIME_CLASS& type, std::u16string_view event, std::u16string_view made_event) {
  int runners = 0;
  bool has_script = false;
  for (const OB_RUNTIME_CLASS* c = &type; c; c = c->parent) {
    // The made events of windows, controls and applications don't run `constructor` and `destructor`.
    if (c->id == ids::type::graphicobject || c->id == ids::type::application) return true;
    if (c->group == s->typedef_group) continue;
    // Only a group that is as a compile has left it has a face, a hash of what it declares. Nothing is known of other
    // groups.
    if (!c->group->face) return true;
    const SymbolTable& symbols = c->entry->modules;
    const uint16_t made = ob_looksym_reference(symbols, made_event);
    if (made != no_entry && symbols.entries[made].attributes & symbol_runs_life_event) ++runners;
    if (ob_looksym_reference(symbols, event) != no_entry) has_script = true;
  }
  return !has_script || runners == 1;
}

// Raises the error for a script that can't run as it was compiled, and answers false.
bool must_be_compiled(ObThis* s, const ClassPlace& type, std::u16string_view script) {
  raise_error_text(s, err_conflicting_function,
                   format_text(u"%s: '%s' of %s doesn't fit its changed ancestor; compile it again",
                               message_text(err_conflicting_function), script, type.name()));
  return false;
}

}  // namespace

bool fits_changed_ancestors(ObThis* s, const OB_RUNTIME_CLASS& type) {
  for (const OB_RUNTIME_CLASS* c = &type; c && c->group != s->typedef_group; c = c->parent) {
    const ClassPlace place{c->group, c->entry};
    const bool newer = ob_is_ancestor_group_newer(s, place);
    // Built-in classes change as well: `parted` says that they have lost a slot which a script of the group may have
    // replaced.
    if (newer || c->group->parted) {
      const OB_PROTOTYPE* const parted = parted_script(s, place);
      if (parted) return must_be_compiled(s, place, prototype_name(*c->group, *parted));
    }
    if (!newer) continue;
    if (!runs_once(s, type, u"+constructor", u"+create")) return must_be_compiled(s, place, u"constructor");
    if (!runs_once(s, type, u"+destructor", u"+destroy")) return must_be_compiled(s, place, u"destructor");
  }
  return true;
}

}  // namespace kx

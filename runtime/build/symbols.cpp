#include "runtime/build/symbols.h"

#include <algorithm>
#include <unordered_set>

#include "platform/file/paths.h"
#include "platform/library/library.h"
#include "platform/text/text.h"
#include "runtime/objmgr/groups/loader.h"

namespace kx {
namespace {

bool is_object_type(ObThis* s, OB_GROUP_DATA* group, uint16_t type) {
  return type >= first_class_type && class_place(s, group, type).is_object();
}

std::optional<Symbol> variable(ObThis* s, OB_GROUP_DATA* group, uint16_t index, Symbol::Scope scope) {
  if (!group || index >= group->shared.entries.size()) return {};
  return Symbol{.scope = scope, .is_object = is_object_type(s, group, group->shared.entries[index].node.type)};
}

// The table of shared variables also has the group's global ones, and references to those of other groups.
std::optional<Symbol> shared_variable(ObThis* s, OB_GROUP_DATA& group, std::u16string_view name) {
  const uint16_t index = ob_looksym_reference(group.shared, name);
  if (index == no_entry || group.shared.entries[index].reference_kind()) return {};
  if (ob_glbsym_decl_search(group, name, GlobalSymbol::variable)) return {};
  return variable(s, &group, index, Symbol::shared);
}

std::optional<Symbol> field(ObThis* s, const ClassPlace& type, std::u16string_view name, Symbol::Scope scope) {
  if (!type) return {};
  const FieldPlace f = ob_type_field_ref(s, type, name);
  if (!f) return {};
  const bool is_private = f.entry->node.flags >> access_shift == access_private;
  return Symbol{scope, f.owner, is_private, is_object_type(s, f.owner.group, f.entry->node.type)};
}

// Whether the routine can have a script. It can't if its code is in a library, in this machine or in a database.
bool can_have_script(const OB_PROTOTYPE& p) {
  return p.kind() != OB_PROTOTYPE::external && p.kind() != OB_PROTOTYPE::native && p.kind() != OB_PROTOTYPE::procedure;
}

// The slots of the class's events, or of its functions, with the inherited ones. With `all`, the list also has
// functions that can't have a script, but no stored procedures.
std::vector<uint16_t> slots_in_table(ObThis* s, const ClassPlace& type, bool events, bool all) {
  std::vector<uint16_t> slots;
  for (uint16_t slot = 0; slot < type.entry->vtable.size(); ++slot) {
    const OB_PROTOTYPE* const p = ob_type_vtable_module_srch(s, type, slot).prototype;
    if (!p || p->is_event() != events) continue;
    const bool wanted = all ? p->kind() != OB_PROTOTYPE::procedure : can_have_script(*p);
    if (wanted) slots.push_back(slot);
  }
  return slots;
}

}  // namespace

std::optional<Symbol> ob_symbol_search_extended(ObThis* s, const ClassPlace& type, std::u16string_view name,
                                                bool fields_only, bool from_ancestor) {
  if (!fields_only) {
    if (type) {
      if (const auto shared = shared_variable(s, *type.group, name)) return shared;
    }
    const GlobalDeclaration declared = ob_global_decl_search(s, name);
    if (const auto global = variable(s, ob_group_data_srch(s, declared.group), declared.index, Symbol::global))
      return global;
  }
  if (!type) return {};
  const ClassPlace first = from_ancestor ? ob_get_parent_class(s, type) : type;
  if (const auto own = field(s, first, name, Symbol::field)) return own;
  ClassPlace around = ob_get_within_class(s, type);
  // A damaged group may have classes that lie within each other, so the number of steps is limited.
  for (size_t left = type.group->types.classes.size(); left > 0 && around; --left) {
    if (const auto outer = field(s, around, name, Symbol::enclosing_field)) return outer;
    around = ob_get_within_class(s, around);
  }
  return {};
}

std::vector<uint16_t> slots_of(const std::vector<PrototypePlace>& places) {
  std::vector<uint16_t> slots;
  std::unordered_set<uint16_t> seen{no_entry};  // no_entry stands for no slot, and isn't listed
  for (const PrototypePlace& place : places) {
    if (seen.insert(place.slot).second) slots.push_back(place.slot);
  }
  return slots;
}

std::vector<uint16_t> ob_get_function_vtable_ids(ObThis* s, const ClassPlace& type, bool all, bool with_ancestors) {
  if (with_ancestors) return slots_in_table(s, type, /*events=*/false, all);
  std::vector<PrototypePlace> own = ob_get_type_proto_names(s, type, RoutineFilter::functions, /*ancestors=*/false);
  if (!all) std::erase_if(own, [](const PrototypePlace& p) { return !can_have_script(*p.prototype); });
  return slots_of(own);
}

std::vector<uint16_t> ob_get_event_vtable_ids(ObThis* s, const ClassPlace& type, bool all) {
  return slots_in_table(s, type, /*events=*/true, all);
}

// If several scripts have the same name, the key says how many of them stand before the wanted one. The compiler
// numbers a class's routines in the order of the source, so the scripts of this name with a lower number are counted.
std::optional<SourceKey> script_key(ObThis* s, const ClassPlace& type, uint16_t slot) {
  const PrototypePlace found = ob_type_vtable_module_srch(s, type, slot);
  if (!found) return {};
  const OB_PROTOTYPE& wanted = *found.prototype;
  const std::u16string_view name = prototype_name(*found.owner.group, wanted);
  // If the class has only inherited the routine, its own script would stand after all others. So `routine` is
  // no_entry, which is higher than any number.
  const uint16_t routine = found.owner == type ? wanted.routine : no_entry;
  const auto stands_before = [&](const OB_PROTOTYPE& p) {
    if (p.routine >= routine || p.is_event() != wanted.is_event()) return false;
    if (!can_have_script(p)) return false;
    return same_name(prototype_name(*type.group, p), name);
  };
  return SourceKey{SourceKind::script, type.name(), name, wanted.is_event(),
                   uint32_t(std::ranges::count_if(type.entry->prototypes, stands_before))};
}

bool obUpdateSrcLastEdit(const std::u16string& library, std::u16string_view entry, std::u16string_view type,
                         uint16_t slot) {
  Library file(native_path(library), Library::read_write);
  // In this mode groups that are only partly built are read, too.
  const std::unique_ptr<OB_GROUP_DATA> group = ob_read_group(file, entry, SessionMode::compile_planning).group;
  if (!group) return false;
  const auto is_wanted = [&](const ClassSlot& each) {
    return each->descriptor.is_class() && same_name(type_name(*group, *each), type);
  };
  const auto found = std::ranges::find_if(group->types.classes, is_wanted);
  if (found == group->types.classes.end()) return false;
  (*found)->header.current_routine = slot;
  const std::vector<uint8_t> bytes = ob_group_write(*group);
  file.write(entry, std::as_bytes(std::span(bytes)));
  file.commit();
  return true;
}

}  // namespace kx

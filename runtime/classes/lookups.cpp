// Finding functions and events by slot, by name, by signature.
//
// A class has three tables for this: `prototypes` are the declarations of its own routines, `modules` their names, and
// `vtable` says for each slot, inherited ones included, which class implements it with which prototype.
#include <algorithm>

#include "runtime/classes/internal.h"
#include "runtime/objmgr/groups/loader.h"

namespace kx {
namespace {

PrototypePlace prototype_place(const ClassPlace& owner, uint16_t index) {
  if (!owner || index >= owner.entry->prototypes.size()) return {};
  const OB_PROTOTYPE& p = owner.entry->prototypes[index];
  return {owner, &p, index, p.slot};
}

PrototypePlace own_event(const ClassPlace& type, std::u16string_view name) {
  if (!type.is_object()) return {};
  // Names of events are stored with a plus sign in front.
  std::u16string stored(name);
  if (!name.starts_with(u'+')) stored.insert(0, 1, u'+');
  const uint16_t symbol = ob_looksym_reference(type.entry->modules, stored);
  if (symbol == no_entry) return {};
  return prototype_place(type, uint16_t(type.entry->modules.entries[symbol].node.u));
}

}  // namespace

// ---- By slot

PrototypePlace ob_type_vtable_module_srch(ObThis* s, const ClassPlace& type, uint16_t slot) {
  if (!type || slot >= type.entry->vtable.size()) return {};
  const VtableSlot& v = type.entry->vtable[slot];
  if (v.prototype == no_entry) return {};
  if (v.group == type.group->id && v.type == type.id()) return prototype_place(type, v.prototype);

  // An ancestor implements the slot. All built-in classes are in the session's `typedef_group`, whatever `v.group`
  // says.
  OB_GROUP_DATA* group = s->typedef_group;
  if (class_kind(v.type) != ClassKind::system) {
    group = type.group;
    if (v.group != group->id) group = ob_group_data_srch(s, v.group);
  }
  return prototype_place(class_place(s, group, v.type), v.prototype);
}

PrototypePlace ob_get_prototype(ObThis* s, const ClassPlace& type, uint16_t slot) {
  PrototypePlace result = ob_type_vtable_module_srch(s, type, slot);
  if (!result || result.prototype->state & state_local) return result;  // local: it overrides nothing
  for (const ClassPlace& c : ancestors_of(s, type)) {
    const PrototypePlace above = ob_type_vtable_module_srch(s, c, slot);
    if (!above) break;
    result = above;
  }
  return result;
}

uint16_t ob_get_routid_from_vtable_id(const OB_CLASS_ENTRY& type, uint16_t slot) {
  return slot < type.vtable.size() ? type.vtable[slot].routine : no_entry;
}

bool ob_does_event_script_exist(ObThis* s, const ClassPlace& type, uint16_t slot, bool inherited) {
  const PrototypePlace found = ob_type_vtable_module_srch(s, type, slot);
  if (!found || (!inherited && found.owner != type)) return false;
  const Routine* routine = ob_fetch_routine(*found.owner.entry, found.prototype->routine);
  return routine && routine->is_script();
}

// ---- Events

PrototypePlace ob_find_first_event(ObThis* s, const ClassPlace& type, std::u16string_view name) {
  PrototypePlace result = own_event(type, name);
  for (const ClassPlace& c : ancestors_of(s, type)) {
    if (const PrototypePlace above = own_event(c, name)) result = above;
  }
  return result;
}

PrototypePlace ob_get_event_token_id(ObThis* s, const ClassPlace& type, std::u16string_view name) {
  PrototypePlace found;
  climb(s, type, [&](const ClassPlace& c) {
    found = own_event(c, name);
    return bool(found);
  });
  return found;
}

uint16_t ob_get_event_id_from_token(const OB_CLASS_ENTRY& type, uint16_t system_event) {
  const auto at = std::ranges::lower_bound(type.event_map, system_event, {}, &EventMapEntry::event_id);
  if (at == type.event_map.end() || at->event_id != system_event) return no_entry;
  return at->slot;
}

// ---- Lists and names

std::vector<PrototypePlace> ob_get_type_proto_names(ObThis* s, const ClassPlace& type, RoutineFilter filter,
                                                    bool with_ancestors) {
  std::vector<ClassPlace> lineage;  // the class, its ancestor, and so on
  if (with_ancestors) lineage = ancestors_of(s, type);
  lineage.insert(lineage.begin(), type);
  std::vector<PrototypePlace> result;
  for (auto c = lineage.rbegin(); c != lineage.rend() && c->is_object(); ++c) {
    for (size_t i = 0; i < c->entry->prototypes.size(); ++i) {
      const RoutineFilter kind = c->entry->prototypes[i].is_event() ? RoutineFilter::events : RoutineFilter::functions;
      if (filter == RoutineFilter::both || filter == kind) result.push_back(prototype_place(*c, uint16_t(i)));
    }
  }
  return result;
}

namespace {

// What these classes declare by that name. For each slot it is the routine that the last class runs, which may override
// those of the others.
std::vector<PrototypePlace> find_declared(ObThis* s, std::span<const ClassPlace> classes, std::u16string_view name,
                                          RoutineFilter filter) {
  std::vector<uint16_t> slots;
  const auto add_slots = [&slots](const ClassPlace& c, std::u16string_view stored) {
    const SymbolTable& symbols = c.entry->modules;
    for (uint16_t i = ob_looksym_reference(symbols, stored); i != no_entry;
         i = ob_looksym_next_reference(symbols, stored, i)) {
      const LookupEntry& symbol = symbols.entries[i];
      // Outside routines belong to another group: the class's code only calls them.
      if (!symbol.is_outside_routine()) slots.push_back(prototype_place(c, uint16_t(symbol.node.u)).slot);
    }
  };
  const std::u16string event_name = u"+" + std::u16string(name);
  for (const ClassPlace& c : classes) {
    if (!c.is_object()) continue;
    if (filter != RoutineFilter::events) add_slots(c, name);
    if (filter != RoutineFilter::functions) add_slots(c, event_name);
  }

  // Each slot only once: descendants declare it again when they override it.
  std::ranges::sort(slots);
  slots.erase(std::unique(slots.begin(), slots.end()), slots.end());
  std::vector<PrototypePlace> result;
  for (const uint16_t slot : slots) {
    if (const PrototypePlace p = ob_type_vtable_module_srch(s, classes.back(), slot)) result.push_back(p);
  }
  return result;
}

}  // namespace

std::vector<PrototypePlace> ob_lookup_routine_by_name(ObThis* s, const ClassPlace& type, std::u16string_view name,
                                                      RoutineFilter filter) {
  std::vector<ClassPlace> classes = ancestors_of(s, type);
  classes.push_back(type);  // as the last one, since its routines are wanted
  return find_declared(s, classes, name, filter);
}

std::vector<PrototypePlace> find_own_routines(ObThis* s, const ClassPlace& type, std::u16string_view name,
                                              RoutineFilter filter) {
  return find_declared(s, {&type, 1}, name, filter);
}

int32_t ob_find_method_by_name(ObThis* s, const ClassPlace& type, std::u16string_view name, bool public_only,
                               PrototypePlace& found) {
  std::vector<PrototypePlace> all = ob_lookup_routine_by_name(s, type, name, RoutineFilter::both);
  if (public_only) std::erase_if(all, [](const PrototypePlace& p) { return p.prototype->access() != access_public; });
  found = {};
  if (all.empty()) return call_no_routine;
  if (all.size() > 1) return call_overloaded;
  found = all[0];
  return call_done;
}

PrototypePlace ob_find_method_by_signature(ObThis* s, const ClassPlace& type, std::u16string_view name,
                                           std::u16string_view signature, bool public_only) {
  for (const PrototypePlace& p : ob_lookup_routine_by_name(s, type, name, RoutineFilter::both)) {
    if (public_only && p.prototype->access() != access_public) continue;
    if (signature.empty() || p.owner.group->types.arguments.text(p.prototype->signature) == signature) return p;
  }
  return {};
}

}  // namespace kx

// Finds the group that declares a class, from the name or number that somebody has for the class, and the classes
// around and above it.
//
// A group has a symbol, a reference, for each class of another group that it uses. What it leads to depends on the
// session's library list, so each session resolves its own copies of the symbols (session_symbol).

#include "platform/text/text.h"
#include "runtime/classes/class_ids.h"
#include "runtime/classes/faces.h"
#include "runtime/classes/internal.h"
#include "runtime/objmgr/groups/loader.h"
#include "runtime/values/values.h"

namespace kx {

// ---- References of a group, as this session knows them

GlobalSymbol* session_symbol(ObThis* s, OB_GROUP_DATA& group, uint32_t index) {
  if (index >= group.globals.size()) return nullptr;
  if (group.id >= s->group_table.size()) return &group.globals[index];  // it has no number, so only this session has it
  std::vector<GlobalSymbol>& known = s->group_table[group.id].globals;
  while (known.size() < group.globals.size()) {  // more were declared
    GlobalSymbol& symbol = known.emplace_back(group.globals[known.size()]);
    // Only within a built program do references lead where they led when the group was stored.
    if (symbol.is_reference() && !is_program_group(s, group.id)) symbol.unresolve();
  }
  return &known[index];
}

bool resolve_symbol(ObThis* s, OB_GROUP_DATA& group, GlobalSymbol& symbol) {
  if (symbol.is_resolved()) return true;
  return ob_resolve_indirect_ref(s, group, symbol) && symbol.is_resolved();
}

namespace {

// Answers false for what leads nowhere, and empties the group and the id.
bool nowhere(OB_GROUP_DATA*& group, uint16_t& id) {
  group = nullptr;
  id = no_class;
  return false;
}

// From a symbol of the group to the group and number of the class that it stands for.
bool follow_reference(ObThis* s, OB_GROUP_DATA*& group, uint16_t& id, uint32_t symbol) {
  GlobalSymbol* reference = session_symbol(s, *group, symbol);
  if (!reference) return nowhere(group, id);
  const bool known = reference->is_resolved();
  if (!known && !resolve_symbol(s, *group, *reference)) return nowhere(group, id);
  const uint16_t target_id = reference->index;
  OB_GROUP_DATA* target = ob_group_data_srch(s, reference->group);
  if (!target) return nowhere(group, id);

  // When a class is used for the first time, its ancestors may have changed since it was compiled. While a menu is
  // edited, `image_rebuild` is off, and nobody asks for that.
  const bool may_have_changed = !known && s->running && s->image_rebuild;
  if (may_have_changed && !ob_validate_class_ancestors(s, *target, target_id)) return nowhere(group, id);
  group = target;
  id = target_id;
  return true;
}

OB_GROUP_DATA* group_of(ObThis* s, OB_CLASS_HNDL type) {
  if (class_kind(handle_class(type)) == ClassKind::system) return s->typedef_group;
  if (handle_group(type) == no_group) return s->current_group;
  return ob_group_data_srch(s, handle_group(type));
}

}  // namespace

bool ob_class_indirect(ObThis* s, OB_GROUP_DATA*& group, uint16_t& id) {
  if (!group || class_kind(id) == ClassKind::simple || class_kind(id) == ClassKind::none) return nowhere(group, id);
  if (class_kind(id) == ClassKind::system && group != s->typedef_group) {
    if (!s->typedef_group) return nowhere(group, id);
    group = s->typedef_group;
    return true;
  }

  const std::vector<LookupEntry>& entries = group->types.types.entries;
  const size_t index = class_index(id);
  if (index >= entries.size() || !entries[index].in_use()) return nowhere(group, id);
  const LookupEntry& entry = entries[index];
  if (entry.reference_kind() == refers_to_symbol) return follow_reference(s, group, id, uint32_t(entry.node.u));
  if (entry.reference_kind() != refers_to_inner_class) return true;

  // An inner class is found by way of the outer one.
  if (entry.node.u >= group->types.classes.size()) return nowhere(group, id);
  const OB_TYPE_DESCRIPT& inherited = group->types.classes[entry.node.u]->descriptor;
  uint16_t outer = inherited.container_class;
  if (inherited.inherited_class == no_class || !ob_class_indirect(s, group, outer)) return nowhere(group, id);
  id = inherited.inherited_class;
  return true;
}

// ---- Finding a class

ClassPlace class_place(ObThis* s, OB_GROUP_DATA* group, uint16_t id) {
  OB_CLASS_ENTRY* entry = ob_get_class_entry(s, group, id);
  if (!entry) return {};
  return {group, entry};
}

ClassPlace class_place(ObThis* s, OB_CLASS_HNDL type) { return class_place(s, group_of(s, type), handle_class(type)); }

ClassPlace class_place(ObThis* s, std::u16string_view name) {
  return class_place(s, ob_find_class_in_liblist(s, name));
}

ClassPlace class_place(ObThis* s, OB_GROUP_DATA& group, std::u16string_view name) {
  for (OB_GROUP_DATA* where : {&group, s->typedef_group}) {
    const uint16_t id = where ? ob_type_reference(*where, name) : no_class;
    if (id != no_class) return class_place(s, where, id);
  }
  return class_place(s, name);
}

OB_CLASS_HNDL ob_get_class_from_name(ObThis* s, std::u16string_view name) {
  const uint16_t simple = ot_type_srch(to_lower(name));
  if (simple == no_entry) return ob_find_class_in_liblist(s, name);
  return class_handle(no_group, simple);
}

std::u16string_view ob_class_name(ObThis* s, OB_CLASS_HNDL type) { return class_place(s, type).name(); }

uint16_t ob_type_reference(const OB_GROUP_DATA& group, std::u16string_view name) {
  const SymbolTable& types = group.types.types;
  const uint16_t index = ob_looksym_reference(types, name);
  if (index == no_entry) return no_class;
  const LookupEntry& entry = types.entries[index];
  if (entry.reference_kind() == refers_to_symbol) return group_class(index);
  if (entry.node.u >= group.types.classes.size()) return no_class;
  return group.types.classes[entry.node.u]->descriptor.id;
}

// A loaded class stays with the ancestor that it was completed with, whatever that name leads to by now.
ClassPlace ob_get_parent_class(ObThis* s, const ClassPlace& type) {
  if (!type.is_object()) return {};
  const bool completed = !type.group->ancestors.empty() && type.entry->runtime;
  const OB_RUNTIME_CLASS* above = completed ? type.entry->runtime->parent : nullptr;
  if (above && ob_group_data_srch(s, above->group->id) == above->group) return {above->group, above->entry};
  return class_place(s, type.group, type.entry->header.ancestor);
}

ClassPlace ob_get_within_class(ObThis* s, const ClassPlace& type) {
  if (!type.is_object()) return {};
  return class_place(s, type.group, type.entry->header.enclosing);
}

ClassPlace ob_get_primary_class(ObThis* s, const ClassPlace& type) {
  ClassPlace outermost = type;
  for (int steps = 0; steps < most_ancestors; ++steps) {
    const ClassPlace around = ob_get_within_class(s, outermost);
    if (!around) break;
    outermost = around;
  }

  // A file's main class has the file's name. Other classes that lie in no class belong to it as well.
  if (!outermost || outermost.group == s->typedef_group) return outermost;
  if (same_name(outermost.name(), outermost.group->group_name())) return outermost;
  return class_place(s, outermost.group, ob_type_reference(*outermost.group, outermost.group->group_name()));
}

std::vector<ClassPlace> ancestors_of(ObThis* s, const ClassPlace& type) {
  std::vector<ClassPlace> result;
  for (ClassPlace c = ob_get_parent_class(s, type); c && result.size() < most_ancestors; c = ob_get_parent_class(s, c))
    result.push_back(c);
  return result;
}

ClassPlace ob_get_ancestor_system_class(ObThis* s, const ClassPlace& type) {
  return climb(s, type, [](const ClassPlace& c) { return c.is_system(); });
}

bool ob_is_an_ancestor(ObThis* s, const ClassPlace& type, const ClassPlace& ancestor) {
  if (!type || !ancestor) return false;
  // The run-time classes of groups that are complete know their parents without a search.
  const bool is_complete = type.is_system() || !type.group->ancestors.empty();
  if (!is_complete || !type.entry->runtime)
    return bool(climb(s, type, [&](const ClassPlace& c) { return c == ancestor; }));
  const OB_RUNTIME_CLASS* c = type.entry->runtime.get();
  while (c && c->entry != ancestor.entry) c = c->parent;
  return c;
}

ClassPlace ob_find_common_ancestor(ObThis* s, const ClassPlace& a, const ClassPlace& b) {
  const ClassPlace above = ob_get_parent_class(s, b);  // `b` itself doesn't count as its ancestor
  return climb(s, a, [&](const ClassPlace& c) { return ob_is_an_ancestor(s, above, c); });
}

int ob_find_type_ancestor(ObThis* s, OB_CLASS_HNDL a, OB_CLASS_HNDL b) {
  const ClassPlace first = class_place(s, a);
  const ClassPlace second = class_place(s, b);
  if (!first || !second) return 0;
  if (first == second) return 1;
  int found = 0;
  if (ob_is_an_ancestor(s, second, first)) found = 1;       // `b` descends from `a`
  else if (ob_is_an_ancestor(s, first, second)) found = 2;  // `a` descends from `b`
  const bool are_structures = first.entry->descriptor.autoinstantiate() && second.entry->descriptor.autoinstantiate();
  return are_structures ? -found : found;
}

ClassPlace ob_type_reference_inherited(ObThis* s, const ClassPlace& type, std::u16string_view name) {
  ClassPlace inner;  // one that lies within the class where it was found
  ClassPlace any;    // the first of the name, wherever it lies
  climb(s, type, [&](const ClassPlace& c) {
    const uint16_t id = c.is_system() ? no_class : ob_type_reference(*c.group, name);
    if (id == no_class || ob_is_class_indirect(*c.group, id)) return false;
    const ClassPlace found = class_place(s, c.group, id);
    if (!any) any = found;
    if (ob_get_within_class(s, found) == c) inner = found;
    return bool(inner);
  });
  return inner ? inner : any;
}

std::vector<ClassPlace> ob_get_classes_within_group(ObThis* s, OB_GROUP_DATA& group, const ClassPlace& ancestor) {
  std::vector<ClassPlace> result;
  for (const auto& entry : group.types.classes) {
    const ClassPlace type{&group, entry.get()};
    if (entry->descriptor.in_use() && ob_is_an_ancestor(s, type, ancestor)) result.push_back(type);
  }
  return result;
}

bool ob_is_class_inherited(ObThis* s, const ClassPlace& type) {
  const ClassPlace ancestor = ob_get_parent_class(s, type);
  if (!ancestor || ancestor.is_system()) return false;
  if (type.entry->header.enclosing == no_class) return true;
  // An inner object is inherited when its ancestor is the same object of its file's ancestor.
  return type.group->types.types.entries[class_index(type.entry->header.ancestor)].reference_kind() ==
         refers_to_inner_class;
}

bool ob_is_ancestor_group_newer(ObThis* s, const ClassPlace& type) {
  ClassPlace c = type;
  for (int steps = 0; c && !c.is_system() && steps < most_ancestors; ++steps) {
    if (c.entry->header.ancestor == no_class) return false;
    const ClassPlace ancestor = ob_get_parent_class(s, c);
    if (!ancestor) return true;
    if (!ancestor.is_system() && has_changed_for(*ancestor.group, *type.group)) return true;
    c = ancestor;
  }
  return false;
}

bool same_type(ObThis* s, OB_GROUP_DATA& a_group, uint16_t a, OB_GROUP_DATA& b_group, uint16_t b) {
  if (a < first_class_type || b < first_class_type) return a == b;
  const ClassPlace place = class_place(s, &a_group, a);
  return place && place == class_place(s, &b_group, b);
}

// ---- Objects

ClassPlace ob_get_obinst_class_hndl(const OB_OBJECT_BASE* object) {
  const OB_RUNTIME_CLASS* type = object ? object->getClassInfo() : nullptr;
  if (!type) return {};
  return {type->group, type->entry};
}

OB_OBJECT_BASE* ob_instantiate_system_object(ObThis* s, uint16_t system_class) {
  return ob_create_object(s, class_handle(s->typedef_group_id, system_class));
}

OB_OBJECT_BASE* ob_instantiate_child_object(ObThis* s, OB_OBJECT_BASE* parent, uint16_t system_class, uint32_t field) {
  OB_OBJECT_BASE* child = ob_instantiate_system_object(s, system_class);
  if (child) ob_set_obinst_field(parent, field, child);
  return child;
}

// ---- Who may use a member

MemberAccess ob_get_proto_access_type(ObThis* s, const ClassPlace& type, const ClassPlace& user) {
  if (!user) return MemberAccess::open;
  if (user == type || user.kind() == OB_TYPE_DESCRIPT::var_block) return MemberAccess::own;
  const ClassPlace primary = ob_get_primary_class(s, user);
  if (primary == type) return MemberAccess::own;
  const bool descends = ob_is_an_ancestor(s, user, type) || ob_is_an_ancestor(s, primary, type);
  return descends ? MemberAccess::descendant : MemberAccess::stranger;
}

bool ob_is_class_member_accessable(int access, MemberAccess user, bool inherited, bool from_system) {
  if (user == MemberAccess::open || access == access_public) return true;
  if (user == MemberAccess::own && !inherited) return true;
  if (user == MemberAccess::stranger) return false;
  // What is left are descendants, and the class itself with an inherited member.
  if (access == access_system) return from_system;
  return access == access_protected;
}

// ---- What a group calls the classes of others

namespace {

// Flags of a directory entry that is a reference: in use, and of which kind.
constexpr uint16_t symbol_reference = 0x1540;
constexpr uint16_t inner_class_reference = 0x1580;

// The lowest level at which the group uses a class counts.
void ob_update_class_ref(OB_GROUP_DATA& group, uint16_t id, GlobalSymbol::Level level) {
  if (class_kind(id) != ClassKind::group || !ob_is_class_indirect(group, id)) return;
  GlobalSymbol& symbol = group.globals[group.types.types.entries[class_index(id)].node.u];
  if (level < symbol.level()) symbol.set_level(level);
}

// The directory entry for a reference. Another entry of that name can stand for something else.
uint16_t ob_indirect_type_declare(OB_GROUP_DATA& group, std::u16string_view name, uint16_t symbol) {
  SymbolTable& types = group.types.types;
  for (uint16_t i = ob_looksym_reference(types, name); i != no_entry; i = ob_looksym_next_reference(types, name, i)) {
    const LookupEntry& entry = types.entries[i];
    if (entry.reference_kind() == refers_to_symbol && entry.node.u == symbol) return group_class(i);
  }
  const uint16_t index = ob_looksym_dup_declare(types, name);
  if (index == no_entry) return no_class;
  types.entries[index].node = make_node(symbol, symbol_reference, 0);
  return group_class(index);
}

uint16_t reference_to_class(ObThis* s, OB_GROUP_DATA& group, std::u16string_view name, const ClassPlace& type) {
  const SymbolTable& types = group.types.types;
  for (uint16_t i = ob_looksym_reference(types, name); i != no_entry; i = ob_looksym_next_reference(types, name, i)) {
    const uint16_t id = group_class(i);
    if (types.entries[i].reference_kind() && class_place(s, &group, id) == type) return id;
  }
  return no_class;
}

// The directory entry and record of a class that lies within a class of another group.
uint16_t ob_inherited_type_declare(OB_GROUP_DATA& group, std::u16string_view qualified, uint16_t outer,
                                   uint16_t inner) {
  SymbolTable& types = group.types.types;
  const uint16_t index = ob_looksym_declare(types, qualified);
  if (index == no_entry) return no_class;
  LookupEntry& entry = types.entries[index];
  if (entry.reference_kind() != refers_to_inner_class) {
    entry.node = make_node(group.types.classes.size(), inner_class_reference, 0);
    ob_type_descript_add_slot(group.types, OB_TYPE_DESCRIPT::inherited).descriptor.id = group_class(index);
  }
  OB_TYPE_DESCRIPT& descriptor = group.types.classes[entry.node.u]->descriptor;
  descriptor.inherited_class = inner;
  descriptor.container_class = outer;
  return descriptor.id;
}

}  // namespace

uint16_t ob_add_external_class_ref(ObThis* s, OB_GROUP_DATA& group, std::u16string_view name, OB_CLASS_HNDL target,
                                   GlobalSymbol::Level level) {
  const ClassPlace type = class_place(s, target);
  if (!type) return no_class;
  if (type.group == &group || type.is_system()) return type.id();
  const uint16_t system = ob_get_ancestor_system_class(s, type).id();
  const uint16_t index = ob_add_glbsym_class(group, name, level, /*group=*/no_group, type.id(), system);
  if (index == no_entry) return no_class;
  GlobalSymbol* symbol = session_symbol(s, group, index);
  if (!symbol) return no_class;
  if (group.id < s->group_table.size()) {  // what it stands for needs no search
    *symbol = group.globals[index];
    symbol->group = type.group->id;
    symbol->mark_resolved();
  }
  return ob_indirect_type_declare(group, name, index);
}

uint16_t ob_get_local_class(ObThis* s, OB_GROUP_DATA& group, std::u16string_view name, GlobalSymbol::Level level) {
  const uint16_t id = ob_type_reference(group, name);
  if (id == no_class) return ob_get_local_class(s, group, class_place(s, group, name), level);
  ob_update_class_ref(group, id, level);
  return id;
}

uint16_t ob_get_local_class(ObThis* s, OB_GROUP_DATA& group, const ClassPlace& type, GlobalSymbol::Level level) {
  if (!type || type.group == &group || type.is_system()) return type.id();
  const ClassPlace primary = ob_get_primary_class(s, type);
  const bool inner = primary && primary != type;
  std::u16string name(type.name());
  if (inner) name = ob_build_qual_sec_class_name(primary.name(), name);
  const uint16_t known = reference_to_class(s, group, name, type);
  if (known != no_class) {
    ob_update_class_ref(group, known, level);
    return known;
  }
  if (!inner) return ob_add_external_class_ref(s, group, name, type.handle(), level);

  // The group needs the outer class first.
  const uint16_t outer = ob_get_local_class(s, group, primary);
  if (outer == no_class) return no_class;
  return ob_inherited_type_declare(group, name, outer, type.id());
}

uint16_t ob_resolve_type_name(ObThis* s, OB_GROUP_DATA& group, std::u16string_view name) {
  const uint16_t simple = ot_type_srch(to_lower(name));
  if (simple != no_entry) return simple;
  return ob_get_local_class(s, group, name);
}

std::u16string ob_build_qual_sec_class_name(std::u16string_view outer, std::u16string_view inner) {
  return std::u16string(outer) + u'`' + std::u16string(inner);
}

uint16_t ob_decl_indirect_sec_class(ObThis* s, OB_GROUP_DATA& group, std::u16string_view outer,
                                    std::u16string_view inner) {
  const ClassPlace around = class_place(s, &group, ob_get_local_class(s, group, outer));
  if (!around) return no_class;
  const ClassPlace type = class_place(s, around.group, ob_type_reference(*around.group, inner));
  if (!type || type.group != around.group) return no_class;
  return ob_get_local_class(s, group, type);
}

}  // namespace kx

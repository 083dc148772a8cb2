// Besides the variables that a group declares, it has one for its object, which is named like the class.
#include "runtime/classes/info.h"

#include <algorithm>

#include "platform/text/text.h"
#include "runtime/classes/class_ids.h"
#include "runtime/classes/internal.h"
#include "runtime/engine/debug/debugger.h"
#include "runtime/engine/engine.h"
#include "runtime/objmgr/groups/entries.h"
#include "runtime/objmgr/groups/loader.h"
#include "runtime/values/values.h"

namespace kx {

// ---- Classes

ClassPlace ob_global_reference_in_lib(ObThis* s, std::u16string_view library, std::u16string_view name, uint16_t kind) {
  const QuietErrors quiet(s);
  return class_place(s, ob_classhndl_of_entry(s, library, ob_get_qualified_name(name, kind)));
}

uint16_t ob_get_obinst_system_class(ObThis* s, const OB_OBJECT_BASE* object) {
  return ob_get_ancestor_system_class(s, ob_get_obinst_class_hndl(object)).id();
}

std::vector<ClassPlace> ob_get_orphaned_classes(ObThis* s, OB_GROUP_DATA& group) {
  const QuietErrors quiet(s);
  std::vector<ClassPlace> result;
  for (const ClassSlot& entry : group.types.classes) {
    const ClassPlace type{&group, entry.get()};
    if (entry->descriptor.in_use() && type.is_object() && !ob_get_ancestor_system_class(s, type))
      result.push_back(type);
  }
  return result;
}

// ---- Variables

namespace {

// The compiler's own variables have names that no script can write.
bool is_internal(const VariableInfo& variable) { return variable.name.starts_with(u'\1'); }

// If a class can't be found, the group still has its name.
std::u16string_view name_of_type(ObThis* s, OB_GROUP_DATA& group, uint16_t type) {
  if (class_kind(type) != ClassKind::group) return ot_get_class_name(s, type);
  const SymbolTable& types = group.types.types;
  if (class_index(type) >= types.entries.size()) return {};
  // The name of an inner class may have that of the outer one in front.
  const std::u16string_view name = types.name(class_index(type));
  return name.substr(name.find(u'`') + 1);
}

// What the declaration says, with the empty value of its type.
VariableInfo declared(ObThis* s, OB_GROUP_DATA& group, const SymbolTable& table, const LookupEntry& entry) {
  const OBDATA& n = entry.node;
  VariableInfo info;
  info.name = table.names.text(entry.name);
  info.type_name = name_of_type(s, group, n.type);
  info.value = make_node(0, flags_of_type(n.type) | flag_null, n.type, n.is_class() ? group.id : no_group);
  if (n.type == type_decimal) info.value.flags = uint16_t((info.value.flags & ~places_mask) | (n.flags & places_mask));
  if (n.is_array()) info.bounds = get_array_bounds(table.names, entry.extra);
  info.access = uint8_t(n.flags >> access_shift);
  info.read = entry.attributes >> 4 & 3;  // who may read it, an AccessCode
  info.write = entry.attributes >> 6 & 3;
  info.constant = entry.attributes & field_constant;
  info.indirect = entry.attributes & field_indirect;
  info.writable = !info.constant;
  info.variable = n.flags & flag_variable;
  return info;
}

void set_value(ObThis* s, VariableInfo& info, const OBDATA& value) {
  info.value = node_borrowed(value);
  if (value.is_enumerated() && !value.is_array() && !value.is_null())
    info.value_name = ob_get_enum_value_name(s, class_handle(value.group, value.type), int16_t(value.u));
}

// `node` is where the variable has its value; null when it has no such place.
void set_node(ObThis* s, VariableInfo& info, OBDATA* node) {
  if (!node) return;
  info.node = node;
  info.watchpoint = rt_find_watchpoint_for_node(s, node);
  set_value(s, info, *node);
}

// Nothing for an entry that is free or that only refers to another group's variable.
std::optional<VariableInfo> group_variable(ObThis* s, OB_GROUP_DATA* group, uint16_t index) {
  if (!group || index >= group->shared.entries.size()) return {};
  const LookupEntry& entry = group->shared.entries[index];
  if (!entry.in_use() || entry.reference_kind()) return {};
  VariableInfo info = declared(s, *group, group->shared, entry);
  info.index = index;
  set_node(s, info, ob_get_shared_var_node(s, group, index));
  return info;
}

std::optional<VariableInfo> named(VariableList list, std::u16string_view name) {
  const auto at = std::ranges::find_if(list, [&](const VariableInfo& one) { return same_name(one.name, name); });
  if (at == list.end()) return {};
  return std::move(*at);
}

}  // namespace

VariableList ob_get_shared_var_info(ObThis* s, uint16_t id, VariableScope scope) {
  const QuietErrors quiet(s);
  VariableList list;
  OB_GROUP_DATA* group = ob_group_data_srch(s, id);
  for (uint16_t i = 0; group && i < group->shared.entries.size(); ++i) {
    std::optional<VariableInfo> info = group_variable(s, group, i);
    if (!info || is_internal(*info) || same_name(info->name, group->group_name())) continue;
    const bool is_global = ob_glbsym_decl_search(*group, info->name, GlobalSymbol::variable);
    const VariableScope own_scope = is_global ? VariableScope::global : VariableScope::shared;
    if (scope == VariableScope::both || scope == own_scope) list.push_back(std::move(*info));
  }
  return list;
}

VariableList ob_get_local_var_info(ObThis* s, uint32_t depth) {
  const QuietErrors quiet(s);
  VariableList list;
  const std::optional<CodePlace> place = code_place(s, depth);
  if (!place || !place->type) return list;
  const Routine* routine = ob_fetch_routine(*place->type, place->routine);
  if (!routine) return list;
  for (uint16_t i = 0; i < routine->locals.entries.size(); ++i) {
    const LookupEntry& entry = routine->locals.entries[i];
    VariableInfo info = declared(s, *place->group, routine->locals, entry);
    const bool is_global = entry.reference_kind() == refers_to_symbol;  // of another group: the script only uses it
    if (!entry.in_use() || is_global || is_internal(info)) continue;
    info.index = i;
    set_node(s, info, frame_variable(s, depth, i));
    list.push_back(std::move(info));
  }
  return list;
}

std::optional<VariableInfo> ob_named_global_var_info(ObThis* s, std::u16string_view name) {
  const QuietErrors quiet(s);
  const GlobalDeclaration found = ob_global_decl_search(s, name);
  return group_variable(s, ob_group_data_srch(s, found.group), found.index);
}

std::optional<VariableInfo> ob_named_shared_var_info(ObThis* s, uint16_t id, std::u16string_view name) {
  const QuietErrors quiet(s);
  OB_GROUP_DATA* group = ob_group_data_srch(s, id);
  if (!group) return {};
  std::optional<VariableInfo> info = group_variable(s, group, ob_looksym_reference(group->shared, name));
  if (info && !info->variable) info.reset();  // the variable for the object, which nobody has declared
  return info;
}

std::optional<VariableInfo> ob_named_local_var_info(ObThis* s, std::u16string_view name, uint32_t depth) {
  return named(ob_get_local_var_info(s, depth), name);
}

std::optional<VariableInfo> ob_named_special_var_info(ObThis* s, std::u16string_view name) {
  const bool is_parent = same_name(name, u"parent");
  if (!is_parent && !same_name(name, u"this")) return {};
  OB_OBJECT_BASE* object = current_instance(s);
  if (object && is_parent) object = object->getParent();
  if (!object) return {};
  const OB_CLASS_HNDL type = ob_get_obinst_class_hndl(object).handle();
  VariableInfo info;
  info.name = is_parent ? u"parent" : u"this";
  info.type_name = object->getClassName();
  info.value = node_borrowed(node_object(object, handle_class(type), handle_group(type)));
  return info;
}

std::u16string ob_get_array_bounds_string(const OBDATA& value) {
  if (!value.is_array() || value.is_reference() || !value.array) return {};
  const std::span<const ArrayBound> bounds = value.array->bounds();
  return ob_format_array_bounds(
      {.unbounded = value.array->unbounded, .item_flags = 0, .bounds = {bounds.begin(), bounds.end()}});
}

// ---- Fields

namespace {

// What the declaration of a field says, for the class `type`, which has declared or inherited it.
VariableInfo declared(ObThis* s, const ClassPlace& type, const FieldInfo& field) {
  const SymbolTable& table = field.owner.entry->fields;
  VariableInfo info = declared(s, *field.owner.group, table, *field.entry);
  info.index = field.slot;
  info.inherited = field.owner != type;
  info.built_in = field.owner.is_system();
  if (!info.indirect) return info;

  // What can be done with an indirect field depends on the functions that it has.
  info.functions =
      ob_field_get_indattr_funcs(*field.owner.group, *field.owner.entry, uint16_t(field.entry - table.entries.data()));
  const auto has = [&](FieldFunction::Kind whole, FieldFunction::Kind item) {
    return std::ranges::any_of(info.functions,
                               [&](const FieldFunction& f) { return f.kind == whole || f.kind == item; });
  };
  info.readable = has(FieldFunction::get, FieldFunction::get_item);
  info.writable = has(FieldFunction::set, FieldFunction::set_item);
  return info;
}

}  // namespace

VariableList ob_get_obinst_all_field_info(ObThis* s, OB_OBJECT_BASE* object, bool slots_only) {
  const QuietErrors quiet(s);
  const ClassPlace type = ob_get_obinst_class_hndl(object);
  VariableList list;
  for (const FieldInfo& field : slots_only ? fields_with_slots(s, type) : ob_get_type_field_info(s, type)) {
    VariableInfo& info = list.emplace_back(declared(s, type, field));
    info.object = object;
    if (field.slot != no_entry) set_node(s, info, object->getFieldRef(field.slot));
  }
  return list;
}

VariableList ob_get_obinst_field_info(ObThis* s, OB_OBJECT_BASE* object, bool slots_only) {
  VariableList list = ob_get_obinst_all_field_info(s, object, slots_only);
  std::erase_if(list, is_internal);
  return list;
}

std::optional<VariableInfo> ob_named_field_info(ObThis* s, OB_OBJECT_BASE* object, std::u16string_view name) {
  return named(ob_get_obinst_all_field_info(s, object, /*slots_only=*/true), name);
}

VariableList ob_get_class_field_info(ObThis* s, const ClassPlace& type) {
  const QuietErrors quiet(s);
  VariableList list;
  for (const FieldInfo& field : ob_get_type_field_info(s, type)) {
    VariableInfo info = declared(s, type, field);
    // Fields of objects have their first values in the image. Constants have theirs in a group's pool.
    if (field.slot < type.entry->image.size()) {
      set_value(s, info, type.entry->image[field.slot]);
    } else if (info.constant && !info.bounds) {
      OBDATA value = field.value->node;
      value.flags &= flag_null | places_mask | style_mask;  // the others say how the field is declared
      value.group = info.value.group;
      set_value(s, info, constant_value(s, field.value_owner.group->constants, value));
    }
    if (!is_internal(info)) list.push_back(std::move(info));
  }
  return list;
}

VariableList ob_get_instance_field_info(ObThis* s, const ClassPlace& type) {
  VariableList list = ob_get_class_field_info(s, type);
  std::erase_if(list, [](const VariableInfo& f) {
    const bool is_hidden = f.inherited && f.access == access_private;
    return is_hidden || !f.variable;
  });
  return list;
}

// ---- Functions and events

namespace {

ArgumentInfo argument(ObThis* s, OB_GROUP_DATA& group, const Parameter& p) {
  ArgumentInfo info;
  info.mode = p.mode();
  if (info.mode == Parameter::open_list) return info;
  const ConstPool& names = group.types.names;
  info.name = names.text(p.name);
  info.type_name = name_of_type(s, group, p.type);
  if (p.is_array()) info.bounds = ob_format_array_bounds(get_array_bounds(names, p.bounds).value_or(ArrayBounds()));
  return info;
}

// A script may name its arguments otherwise than the first declaration does. They are its first local variables.
void take_names_from_script(std::vector<ArgumentInfo>& arguments, const PrototypePlace& running) {
  const Routine* script = ob_fetch_routine(*running.owner.entry, running.prototype->routine);
  if (!script) return;
  const size_t count = std::min(arguments.size(), script->locals.entries.size());
  for (uint16_t i = 0; i < count; ++i) {
    const std::u16string_view name = script->locals.name(i);
    if (!name.starts_with(u'\1')) arguments[i].name = name;
  }
}

// A global function has a class of its own. `found.index` is the index of the function's name in that class, which
// leads to its prototype.
PrototypePlace global_function(ObThis* s, const GlobalDeclaration& found) {
  if (found.group == no_group) return {};
  const ClassPlace type = class_place(s, class_handle(found.group, found.class_id));
  if (!type || found.index >= type.entry->modules.entries.size()) return {};
  const uint64_t prototype = type.entry->modules.entries[found.index].node.u;
  if (prototype >= type.entry->prototypes.size()) return {};
  return ob_type_vtable_module_srch(s, type, type.entry->prototypes[prototype].slot);
}

}  // namespace

std::optional<PrototypeInfo> ob_get_proto_info(ObThis* s, const ClassPlace& type, uint16_t slot) {
  const QuietErrors quiet(s);
  const PrototypePlace first = ob_get_prototype(s, type, slot);
  if (!first) return {};
  OB_GROUP_DATA& group = *first.owner.group;
  const OB_PROTOTYPE& p = *first.prototype;
  PrototypeInfo info;
  info.name = prototype_name(group, p);
  if (p.return_type != type_void) info.return_type = name_of_type(s, group, p.return_type);
  info.signature = group.types.arguments.text(p.signature);
  if (p.kind() == OB_PROTOTYPE::external) info.library = group.types.names.text(p.library);
  for (int i = 0; i < p.parameter_count(); ++i)
    info.arguments.push_back(argument(s, group, get_parameter(group, p, i)));
  take_names_from_script(info.arguments, ob_type_vtable_module_srch(s, type, slot));
  for (const uint16_t thrown : get_exceptions(group, p)) {
    if (const ClassPlace exception = class_place(s, &group, thrown)) info.exceptions.push_back(exception);
  }
  info.access = uint8_t(p.access());
  info.event = p.is_event();
  if (info.event) info.event_id = p.event_id;
  info.external_event = p.state & state_external;
  info.obsolete = p.state & state_obsolete;
  info.inherited = first.owner != type;
  return info;
}

PrototypePlace ob_get_global_func_index(ObThis* s, std::u16string_view name) {
  const QuietErrors quiet(s);
  return global_function(s, ob_global_func_decl_search(s, name));
}

}  // namespace kx

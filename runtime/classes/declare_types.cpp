// Declaring types: object classes with what they inherit, and enumerations.
//
// A file has its own version of every object within its ancestor: when w_main descends from w_base, which has a button
// cb_ok, then w_main has a class cb_ok of its own, which descends from that of w_base.
#include <algorithm>

#include "platform/text/text.h"
#include "runtime/classes/class_ids.h"
#include "runtime/classes/internal.h"

namespace kx {
namespace {

// Flags of an entry in a group's directory of types, which has the names of all that the group declares or mentions.
// Types have a style of their own. The other styles tell how a value is stored.
constexpr uint16_t type_entry_flags = flag_in_use | style_none5 << style_shift;
// Flags of a type's record, the OB_TYPE_DESCRIPT.
constexpr uint16_t type_kind_mask = 0x0E;
constexpr uint16_t autoinstantiate_bit = 0x100;

// Null when the directory is full.
OB_CLASS_ENTRY* ob_type_declare_class(ObThis* s, OB_GROUP_DATA& group, std::u16string_view name,
                                      OB_TYPE_DESCRIPT::Kind kind) {
  SymbolTable& types = group.types.types;
  const uint16_t index = ob_looksym_declare(types, to_lower(name));
  if (index == no_entry) return nullptr;
  LookupEntry& entry = types.entries[index];
  // An entry that was just made has no style yet. One that referred to another group's class gets a class of its own.
  const bool known = entry.node.flags & style_mask && entry.reference_kind() != refers_to_symbol;
  if (!known) {
    const size_t record = group.types.classes.size();  // the index that the new one gets below
    entry.node = make_node(record, type_entry_flags, type_void);
    const uint16_t id = &group == s->typedef_group ? uint16_t(index | first_class_type) : group_class(index);
    ob_type_descript_add_slot(group.types, kind).descriptor.id = id;
  }
  OB_CLASS_ENTRY& type = *group.types.classes[entry.node.u];
  type.descriptor.flags = uint16_t((type.descriptor.flags & ~type_kind_mask) | kind << 1);
  return &type;
}

bool descends_from_structure(ObThis* s, const ClassPlace& type) {
  if (!s->typedef_group) return false;
  const uint16_t structure = ob_type_reference(*s->typedef_group, u"structure");
  return ob_is_an_ancestor(s, type, class_place(s, s->typedef_group, structure));
}

// The group of the class needs ids for the types of the fields that are inherited from another file.
void ob_set_inherited_field_types(ObThis* s, const ClassPlace& type) {
  const ClassPlace ancestor = ob_get_parent_class(s, type);
  if (!ancestor || ancestor.group == type.group || ancestor.is_system()) return;
  for (const FieldInfo& field : ob_get_type_field_info(s, ancestor)) {
    if (handle_class(field.type) >= first_class_type) ob_promote_class(s, type, class_place(s, field.type));
  }
}

}  // namespace

ClassPlace own_version(ObThis* s, const ClassPlace& around, const ClassPlace& type) {
  if (!type.is_object() || type.is_system() || type.group == around.group) return type;
  const ClassPlace own = class_place(s, around.group, ob_type_reference(*around.group, type.name()));
  return ob_is_an_ancestor(s, own, type) ? own : type;
}

// Whether the type is an object within an ancestor of the file's main class, of which the file has no version yet. The
// file uses an ancestor's structures as they are, so they don't count.
static bool is_inherited_inner_object(ObThis* s, const ClassPlace& around, const ClassPlace& type) {
  if (!type.is_object() || type.is_system() || type.group == around.group) return false;
  const ClassPlace main = ob_get_primary_class(s, type);
  if (!main || main == type) return false;
  return !descends_from_structure(s, type) && ob_is_an_ancestor(s, ob_get_primary_class(s, around), main);
}

uint16_t ob_promote_class(ObThis* s, const ClassPlace& around, const ClassPlace& type) {
  const ClassPlace own = own_version(s, around, type);
  const bool has_version = own != type;
  if (has_version || !is_inherited_inner_object(s, around, type)) return ob_get_local_class(s, *around.group, own);

  // The file's own version lies within its version of the class that is around the inherited object.
  const uint16_t ancestor = ob_get_local_class(s, *around.group, type);
  const ClassPlace outer = own_version(s, around, ob_get_within_class(s, type));
  const uint16_t within = outer.group == around.group ? outer.id() : ob_get_primary_class(s, around).id();
  const uint16_t id = ob_type_declare(s, *around.group, type.name(), OB_TYPE_DESCRIPT::a_class, ancestor, within);
  if (id != no_class) ob_build_instance_image(s, *around.group, id);  // the first values of its fields
  return id;
}

uint16_t ob_type_declare(ObThis* s, OB_GROUP_DATA& group, std::u16string_view name, OB_TYPE_DESCRIPT::Kind kind,
                         uint16_t ancestor, uint16_t enclosing, bool autoinstantiate) {
  OB_CLASS_ENTRY* entry = ob_type_declare_class(s, group, name, kind);
  if (!entry) return no_class;
  const ClassPlace type{&group, entry};
  if (!type.is_object()) return type.id();
  const ClassPlace above = class_place(s, &group, ancestor);
  if (ob_is_an_ancestor(s, above, type)) return no_class;  // classes that descend from each other

  entry->header.ancestor = ancestor;
  entry->header.enclosing = enclosing;
  autoinstantiate |= above && above.entry->descriptor.autoinstantiate();  // this is inherited
  entry->descriptor.flags &= uint16_t(~autoinstantiate_bit);
  if (autoinstantiate) entry->descriptor.flags |= autoinstantiate_bit;

  // What follows from the ancestor: the class as calls see it (`runtime`), its table of functions, its fields' types.
  if (entry->runtime) describe_runtime_class(s, type, *entry->runtime);
  ob_build_proto_vtable(s, group, *entry);
  ob_set_inherited_field_types(s, type);
  return type.id();
}

uint16_t ob_class_declare(ObThis* s, OB_GROUP_DATA& group, std::u16string_view name, uint16_t ancestor,
                          uint16_t enclosing, bool autoinstantiate) {
  const uint16_t id = ob_type_declare(s, group, name, OB_TYPE_DESCRIPT::a_class, ancestor, enclosing, autoinstantiate);
  const ClassPlace around = class_place(s, &group, enclosing);
  if (id == no_class || !around) return id;

  const std::u16string field = to_lower(name);
  const FieldPlace known = ob_type_field_search(s, around, field);
  const bool is_taken = known && known.entry->node.type != id;
  if (is_taken) return no_class;
  if (known) return id;
  const uint16_t declared = ob_type_field_decl(s, around, {.name = field, .type = id, .variable = false});
  return declared == no_entry ? no_class : id;
}

// ---- Enumerations. One table has the names of all values of a group.

bool ob_enum_decl_process(OB_GROUP_DATA& group, uint16_t id, std::span<const EnumItem> items) {
  SymbolTable& names = group.types.enum_values;
  const uint64_t record = group.types.types.entries[class_index(id)].node.u;
  OB_CLASS_ENTRY& type = *group.types.classes[record];

  // The values of an earlier declaration are deleted.
  for (size_t i = 0; i < names.entries.size(); ++i) {
    const LookupEntry& value = names.entries[i];
    if (value.in_use() && value.node.type == id) ob_looksym_delete(names, uint16_t(i));
  }
  type.values.clear();

  for (size_t i = 0; i < items.size(); ++i) {
    const std::u16string name = to_lower(items[i].name);
    if (ob_looksym_reference(names, name) != no_entry) return false;
    const uint16_t index = ob_looksym_declare(names, name);
    if (index == no_entry) return false;
    const uint16_t value = uint16_t(items[i].value.value_or(int16_t(i)));
    names.entries[index].node = make_node(value, flags_word, id);
    type.values.push_back({names.entries[index].name, value});
  }
  std::ranges::sort(type.values, {}, [&](const EnumValue& v) { return names.names.text(v.name); });
  return true;
}

std::optional<EnumReference> ob_enum_reference(ObThis* s, const OB_GROUP_DATA& group, std::u16string_view name) {
  for (const OB_GROUP_DATA* where : {&group, static_cast<const OB_GROUP_DATA*>(s->typedef_group)}) {
    if (!where) continue;
    const uint16_t index = ob_looksym_reference(where->types.enum_values, name);
    if (index == no_entry) continue;
    const OBDATA& value = where->types.enum_values.entries[index].node;
    return EnumReference{where->id, value.type, int16_t(value.u)};
  }
  return {};
}

std::vector<EnumValueInfo> ob_get_enum_info(ObThis* s, OB_CLASS_HNDL type) {
  const ClassPlace place = class_place(s, type);
  std::vector<EnumValueInfo> result;
  if (!place.is_enum()) return result;
  for (const EnumValue& v : place.entry->values)
    result.push_back({place.group->types.enum_values.names.text(v.name), int16_t(v.value)});
  return result;
}

std::u16string_view ob_get_enum_value_name(ObThis* s, OB_CLASS_HNDL type, int16_t value) {
  const ClassPlace place = class_place(s, type);
  if (!place.is_enum()) return {};
  for (const EnumValue& v : place.entry->values) {
    if (int16_t(v.value) == value) return place.group->types.enum_values.names.text(v.name);
  }
  return {};
}

bool ob_is_type_enum(ObThis* s, OB_CLASS_HNDL type) { return class_place(s, type).is_enum(); }

}  // namespace kx

// Fields of classes: declaring and finding them, and the image from which objects are made.
//
// A field that needs room in an object has a slot. Slots are counted from the topmost ancestor down, in the order of
// the tables. Constants have none, nor have indirect fields, which functions read and write, and declarations that only
// give an inherited field another first value.
#include <algorithm>
#include <cstring>

#include "platform/text/text.h"
#include "runtime/classes/internal.h"
#include "runtime/typedef/ids/types.h"
#include "runtime/values/values.h"

namespace kx {
namespace {

bool has_slot(const LookupEntry& field) { return field.in_use() && !(field.attributes & field_no_slot); }

uint16_t count_slots(const SymbolTable& fields, size_t end) {
  return uint16_t(std::count_if(fields.entries.begin(), fields.entries.begin() + ptrdiff_t(end), has_slot));
}

// The slot of the first field that the class itself declares.
uint16_t first_slot(ObThis* s, const ClassPlace& type) {
  size_t slots = 0;
  for (const ClassPlace& c : ancestors_of(s, type))
    slots += count_slots(c.entry->fields, c.entry->fields.entries.size());
  return uint16_t(slots);
}

uint16_t slot_of(ObThis* s, const FieldPlace& field) {
  if (!has_slot(*field.entry)) return no_entry;
  return uint16_t(first_slot(s, field.owner) + count_slots(field.owner.entry->fields, field.index));
}

// Searches the class's own table, redeclarations included.
FieldPlace own_field(const ClassPlace& type, std::u16string_view name) {
  FieldPlace place;
  if (!type.is_object()) return place;
  place.index = ob_looksym_reference(type.entry->fields, name);
  if (place.index == no_entry) return place;
  place.status = FieldPlace::found;
  place.owner = type;
  place.entry = &type.entry->fields.entries[place.index];
  return place;
}

// The type of a field that `owner` declares, as `around` has it (own_version).
OB_CLASS_HNDL field_type(ObThis* s, const ClassPlace& around, const ClassPlace& owner, uint16_t type) {
  if (type < first_class_type) return class_handle(no_group, type);
  const ClassPlace declared = class_place(s, owner.group, type);
  if (!declared) return class_handle(owner.group->id, type);
  return own_version(s, around, declared).handle();
}

std::optional<ArrayBounds> declared_bounds(const ClassPlace& owner, const LookupEntry& field) {
  if (!field.node.is_array()) return {};
  return get_array_bounds(owner.entry->fields.names, field.extra);
}

}  // namespace

uint16_t declared_flags(ObThis* s, OB_GROUP_DATA& group, uint16_t type) {
  if (type < first_class_type) return ot_type_node_flags(s, class_handle(no_group, type));
  const ClassPlace place = class_place(s, &group, type);
  if (place.is_enum()) return style_word << style_shift | flag_enumerated;
  constexpr uint16_t object = style_heap << style_shift;
  const bool makes_its_object = place && place.entry->descriptor.autoinstantiate();
  return makes_its_object ? object | flag_autoinstantiate : object;
}

// ---- Finding fields

FieldPlace ob_type_field_search(ObThis* s, const ClassPlace& type, std::u16string_view name) {
  FieldPlace place = own_field(type, name);
  if (!place || place.entry->attributes & field_redeclared) return {};
  place.type = field_type(s, type, type, place.entry->node.type);
  place.slot = slot_of(s, place);
  return place;
}

FieldPlace ob_type_field_ref(ObThis* s, const ClassPlace& type, std::u16string_view name, const ClassPlace& user) {
  FieldPlace place;
  // The class that has declared the field first: declarations below it are passed over.
  const ClassPlace owner = climb(s, type, [&](const ClassPlace& c) {
    place = own_field(c, name);
    return place && !(place.entry->attributes & field_redeclared);
  });
  if (!owner) return {};
  place.slot = slot_of(s, place);
  place.type = field_type(s, type, owner, place.entry->node.type);
  place.relation = ob_get_proto_access_type(s, type, user);
  place.inherited = owner != type;
  const int access = place.entry->node.flags >> access_shift;
  if (!ob_is_class_member_accessable(access, place.relation, place.inherited, user && user.is_system()))
    place.status = FieldPlace::not_accessible;
  return place;
}

static std::vector<FieldInfo> list_fields(ObThis* s, const ClassPlace& type, bool slots_only) {
  std::vector<ClassPlace> line = ancestors_of(s, type);  // the class, its ancestor, and so on
  line.insert(line.begin(), type);
  std::vector<FieldInfo> result;
  uint16_t slot = 0;  // of the next field that has one
  // The topmost ancestor comes first.
  for (auto owner = line.rbegin(); owner != line.rend() && owner->is_object(); ++owner) {
    const SymbolTable& fields = owner->entry->fields;
    for (size_t i = 0; i < fields.entries.size(); ++i) {
      const LookupEntry& field = fields.entries[i];
      if (!field.in_use()) continue;
      const std::u16string_view name = fields.name(uint16_t(i));

      if (field.attributes & field_redeclared) {
        const auto first = std::ranges::find_if(result, [&](const FieldInfo& f) { return same_name(f.name, name); });
        if (first == result.end() || !same_shape(first->entry->node, field.node)) continue;  // the ancestor has changed
        first->value_owner = *owner;
        first->value = &field;
        continue;
      }

      if (!has_slot(field) && slots_only) continue;
      result.push_back({.name = name,
                        .owner = *owner,
                        .entry = &field,
                        .value_owner = *owner,
                        .value = &field,
                        .type = field_type(s, type, *owner, field.node.type),
                        .bounds = declared_bounds(*owner, field),
                        .slot = no_entry});
      if (!has_slot(field)) continue;
      result.back().slot = slot;
      ++slot;
    }
  }
  return result;
}

std::vector<FieldInfo> ob_get_type_field_info(ObThis* s, const ClassPlace& type) {
  return list_fields(s, type, /*slots_only=*/false);
}
std::vector<FieldInfo> fields_with_slots(ObThis* s, const ClassPlace& type) {
  return list_fields(s, type, /*slots_only=*/true);
}

// ---- Declaring fields

namespace {

// Whether the new declaration is of the same kind and type as the inherited field.
bool may_redeclare(ObThis* s, const ClassPlace& type, const FieldPlace& inherited, const FieldDeclaration& d) {
  const bool was_variable = inherited.entry->node.flags & flag_variable;
  if (inherited.is_array() != d.bounds.has_value()) return false;
  if (d.variable && !was_variable) return false;  // it was made for an inner object, such as a button of the window
  if (d.type < first_class_type) return handle_class(inherited.type) == d.type;
  const ClassPlace wanted = class_place(s, type.group, d.type);
  return wanted && wanted == class_place(s, inherited.type);
}

// `word` goes into the variable's value: the length of a blob that has a fixed one.
uint16_t add_variable(SymbolTable& table, std::u16string_view name, uint16_t flags, uint16_t attributes, uint16_t type,
                      const std::optional<ArrayBounds>& bounds, uint64_t word = 0) {
  const uint16_t index = ob_looksym_declare(table, to_lower(name));
  if (index == no_entry) return index;
  LookupEntry& entry = table.entries[index];
  entry.attributes = attributes;
  // An array has its own style. That of the items stands with the bounds.
  if (bounds) {
    ArrayBounds record = *bounds;
    record.item_flags = flags & (style_mask | places_mask);
    if (word) record.item_length = uint32_t(word);
    entry.extra = add_array_bounds(table.names, record);
    flags = uint16_t((flags & ~style_mask) | flag_array | style_heap << style_shift);
    word = 0;
  }
  entry.node = make_node(word, flags | flag_in_use, type);
  return index;
}

uint16_t declare_variable(ObThis* s, OB_GROUP_DATA& group, SymbolTable& table, const FieldDeclaration& d,
                          uint16_t attributes) {
  uint16_t flags = declared_flags(s, group, d.type);
  uint64_t word = 0;
  // Decimals can have a fixed number of places, blobs a fixed length.
  if (d.type == type_decimal && d.places >= 0) flags = uint16_t((flags & ~places_mask) | d.places << places_shift);
  if (d.type == type_blob && d.length) {
    constexpr uint16_t has_fixed_length = 1;  // in place of a number of decimal places
    flags = uint16_t((flags & ~style_mask) | style_long << style_shift | has_fixed_length << places_shift);
    word = d.length;  // until there is a value, the length stands in the place of its address
  }
  if (d.variable) flags |= flag_variable;
  flags |= uint16_t(d.access << access_shift);
  if (d.constant) attributes |= field_constant;
  attributes |= uint16_t(d.read << 4 | d.write << 6);  // as FieldPlace::read_access() and write_access() find them
  return add_variable(table, d.name, flags, attributes, d.type, d.bounds, word);
}

// The value goes into the group's pool, or straight into the entry when it is small.
bool set_first_value(OB_GROUP_DATA& group, LookupEntry& entry, const OBDATA& value) {
  const bool is_any = entry.node.type == type_any && !entry.node.is_array();
  std::optional<OBDATA> constant;
  if (is_any) constant = any_constant(group.constants, pool_of_group, value);
  else constant = constant_node(group.constants, pool_of_group, value);
  if (!constant) return false;
  const uint16_t from_value = flag_null | style_mask;  // flags; the others belong to the declaration
  entry.node.u = constant->u;
  entry.node.flags = uint16_t((entry.node.flags & ~from_value) | (constant->flags & from_value));
  return true;
}

}  // namespace

uint16_t ob_global_var_declare(ObThis* s, OB_GROUP_DATA& group, const FieldDeclaration& d) {
  if (ob_looksym_reference(group.shared, d.name) != no_entry) return no_entry;
  return declare_variable(s, group, group.shared, d, /*attributes=*/0);
}

bool ob_global_set_var(OB_GROUP_DATA& group, uint16_t index, const OBDATA& value) {
  return set_first_value(group, group.shared.entries[index], value);
}

uint16_t ob_type_field_decl(ObThis* s, const ClassPlace& type, const FieldDeclaration& d) {
  if (!type.is_object() || own_field(type, d.name)) return no_entry;
  const FieldPlace inherited = ob_type_field_ref(s, type, d.name);
  if (inherited && !may_redeclare(s, type, inherited, d)) return no_entry;
  return declare_variable(s, *type.group, type.entry->fields, d, inherited ? field_redeclared : 0);
}

uint16_t redeclared_field(ObThis* s, const ClassPlace& type, std::u16string_view name) {
  if (const FieldPlace own = own_field(type, name)) return own.index;
  const FieldPlace inherited = ob_type_field_ref(s, type, name);
  if (!inherited || inherited.slot == no_entry) return no_entry;
  // Each group has its own numbers for classes. If this group has none for the field's class, it gets one.
  uint16_t type_id = handle_class(inherited.type);
  if (type_id >= first_class_type) type_id = ob_promote_class(s, type, class_place(s, inherited.type));
  const std::optional<ArrayBounds> bounds = declared_bounds(inherited.owner, *inherited.entry);
  uint16_t flags = inherited.entry->node.flags & uint16_t(~flag_array);
  if (bounds) {  // the inherited entry has the style of an array, but add_variable wants that of the items
    const uint16_t item = bounds->item_flags ? bounds->item_flags : declared_flags(s, *type.group, type_id);
    flags = uint16_t((flags & ~style_mask) | (item & style_mask));
  }
  const uint16_t attributes = uint16_t(inherited.entry->attributes | field_redeclared);
  return add_variable(type.entry->fields, name, flags, attributes, type_id, bounds);
}

bool ob_type_field_rename(const ClassPlace& type, std::u16string_view field, std::u16string_view name) {
  if (!own_field(type, field) || own_field(type, name)) return false;
  return ob_looksym_rename(type.entry->fields, field, to_lower(name));
}

bool ob_type_field_delete(const ClassPlace& type, std::u16string_view name) {
  const FieldPlace field = own_field(type, name);
  if (field) ob_looksym_delete(type.entry->fields, field.index);
  return bool(field);
}

bool ob_set_field_init_value(const ClassPlace& type, uint16_t field, const OBDATA& value) {
  return set_first_value(*type.group, type.entry->fields.entries[field], value);
}

// An indirect field has a record of its functions, with room for this many.
constexpr size_t most_functions = 6;

// The record stands among the constants of the table of fields, the names of the functions among those of the group.
bool ob_field_decl_indattr_funcs(const ClassPlace& type, uint16_t field, std::span<const FieldFunction> functions) {
  std::vector<IndirectAttribute> record;
  for (const FieldFunction& f : functions) {
    const uint32_t name = f.kind == FieldFunction::unused ? no_offset : add_text(type.group->constants, f.name);
    record.push_back({.name = name, .reserved = 0, .arguments = f.arguments, .kind = f.kind, .unused = 0});
  }
  constexpr IndirectAttribute free{
      .name = no_offset, .reserved = 0, .arguments = 0, .kind = FieldFunction::unused, .unused = 0};
  while (record.size() < most_functions) record.push_back(free);
  const uint32_t offset = ob_add_const_data(type.entry->fields.names, record.data(), pool_indirect,
                                            uint16_t(record.size()), record.size() * sizeof(IndirectAttribute));
  if (offset == no_offset) return false;
  LookupEntry& entry = type.entry->fields.entries[field];
  entry.attributes |= field_indirect;
  entry.node.u = offset;
  entry.node.flags = uint16_t((entry.node.flags & ~style_mask) | style_constant << style_shift);
  return true;
}

std::vector<FieldFunction> ob_field_get_indattr_funcs(const OB_GROUP_DATA& group, const OB_CLASS_ENTRY& type,
                                                      uint16_t field) {
  std::vector<FieldFunction> result;
  const SymbolTable& fields = type.fields;
  if (field >= fields.entries.size() || !(fields.entries[field].attributes & field_indirect)) return result;
  IndirectAttribute record[most_functions];
  const uint8_t* at = fields.names.at(uint32_t(fields.entries[field].node.u), sizeof record);
  if (!at) return result;
  std::memcpy(record, at, sizeof record);
  for (const IndirectAttribute& f : record) {
    if (f.name == no_offset || f.kind == FieldFunction::unused) continue;
    result.push_back({group.constants.text(f.name), f.arguments, FieldFunction::Kind(f.kind)});
  }
  return result;
}

// ---- Images

namespace {

// While one of these exists, new values belong to the group, since that outlives the session. The session is in a mode
// in which fields of structures make no objects. No other group may be loaded meanwhile: in this mode, a group that is
// only partly built would be taken, too.
class GroupValues {
 public:
  GroupValues(ObThis* s, OB_GROUP_DATA& group) : s_(s), pool_(s->lvalue_subpool), mode_(s->mode) {
    s->lvalue_subpool = &group.values;
    s->mode = SessionMode::extension_import;
  }
  ~GroupValues() {
    s_->lvalue_subpool = pool_;
    s_->mode = mode_;
  }

 private:
  ObThis* s_;
  SubPool* pool_;
  SessionMode mode_;
};

// A field as objects begin with it: they copy the node, and what it points to stays the group's.
OBDATA image_value(ObThis* s, OB_GROUP_DATA& value_group, OBDATA stored, uint16_t type, uint16_t group) {
  stored.flags &= value_flags;
  stored.type = type;
  stored.group = type < first_class_type ? no_group : group;
  if (needs_declaring_group(stored)) stored.group = value_group.id;
  if (!stays_in_pool(stored)) stored = constant_value(s, value_group.constants, stored);
  stored = own_value(s, stored);
  const bool has_payload = owns_payload(stored) || stored.is_array();
  if (stored.u && has_payload) stored.mark = mark_borrowed;
  return stored;
}

// The type of the field as the class's group names it. If its class is missing, and only an ancestor's group has an id
// for it, the field is one for any object.
uint16_t image_type(ObThis* s, const ClassPlace& type, const FieldInfo& field) {
  if (handle_class(field.type) < first_class_type) return handle_class(field.type);
  const uint16_t id = ob_promote_class(s, type, class_place(s, field.type));
  if (id != no_class) return id;
  return field.owner.group == type.group ? field.entry->node.type : ids::type::fluxobject;
}

// An array without a first value is made with its bounds. `id`: the field's type.
OBDATA first_value(ObThis* s, const ClassPlace& type, const FieldInfo& field, uint16_t id) {
  const OBDATA& stored = field.value->node;
  if (!field.bounds || stored.style() == style_constant)
    return image_value(s, *field.value_owner.group, stored, id, type.group->id);
  return node_borrowed(ob_init_array(s, *field.bounds, class_handle(type.group->id, id)));
}

void set_first_user_field(ObThis* s, const ClassPlace& type) {
  uint16_t& first = type.entry->header.first_user_field;
  first = uint16_t(type.entry->image.size());
  if (type.is_system()) return;
  if (const ClassPlace ancestor = ob_get_parent_class(s, type)) first = ancestor.entry->header.first_user_field;
}

}  // namespace

void free_image(ObThis* s, std::vector<OBDATA>& image) {
  for (OBDATA& value : image) {
    // Constants belong to the group's pool, and an image has no objects.
    if (value.style() == style_constant || value.is_object()) continue;
    value.mark = mark_owned;  // it was marked as borrowed for the copies in objects
    ot_free_out_node(s, value);
  }
  image.clear();
}

bool ob_build_instance_image(ObThis* s, OB_GROUP_DATA& group, uint16_t id) {
  const ClassPlace type = class_place(s, &group, id);
  if (!type.is_object()) return false;
  const QuietErrors quiet(s);
  // The types are found first, since this can load other groups.
  const std::vector<FieldInfo> fields = fields_with_slots(s, type);
  std::vector<uint16_t> types;
  for (const FieldInfo& field : fields) types.push_back(image_type(s, type, field));
  std::vector<OBDATA> image;
  GroupValues values(s, *type.group);
  for (size_t i = 0; i < fields.size(); ++i) image.push_back(first_value(s, type, fields[i], types[i]));

  free_image(s, type.entry->image);
  type.entry->image = std::move(image);
  set_first_user_field(s, type);
  return true;
}

void load_instance_image(ObThis* s, OB_GROUP_DATA& group, OB_CLASS_ENTRY& type) {
  const auto is_unset_array = [](const OBDATA& v) { return v.is_array() && v.style() != style_constant; };
  const auto needs_field = [&](const OBDATA& v) { return needs_declaring_group(v) || is_unset_array(v); };
  const QuietErrors quiet(s);

  // Finding fields and classes can load other groups. That isn't allowed once GroupValues is at work, so it is done
  // first. The fields are only needed for values that the stored image doesn't have itself.
  std::vector<FieldInfo> fields;
  if (std::ranges::any_of(type.image, needs_field)) fields = fields_with_slots(s, {&group, &type});
  for (const OBDATA& value : type.image) {
    if (value.is_array() && value.is_class()) class_place(s, &group, value.type);
  }
  set_first_user_field(s, {&group, &type});

  GroupValues values(s, group);
  for (size_t i = 0; i < type.image.size(); ++i) {
    OBDATA& value = type.image[i];
    if (needs_declaring_group(value) && i < fields.size()) {
      value = first_value(s, {&group, &type}, fields[i], value.type);
    } else if (is_unset_array(value)) {
      if (i < fields.size() && fields[i].bounds)
        value = node_borrowed(ob_init_array(s, *fields[i].bounds, class_handle(group.id, value.type)));
    } else {
      value = image_value(s, group, value, value.type, group.id);
    }
  }
}

bool ob_field_requires_update_notification(ObThis* s, const ClassPlace& type, uint16_t slot) {
  const ClassPlace system = ob_get_ancestor_system_class(s, type);
  if (!system || slot >= system.entry->image.size()) return false;
  // Behind objects of these classes stands something live, such as a widget or a database connection.
  constexpr std::u16string_view live[] = {u"application", u"graphicobject", u"graxis",   u"grdispattr",
                                          u"transaction", u"pipeline",      u"datastore"};
  return std::ranges::any_of(live, [&](std::u16string_view name) {
    const ClassPlace above = class_place(s, system.group, ob_type_reference(*system.group, name));
    return above && ob_is_an_ancestor(s, system, above);
  });
}

}  // namespace kx

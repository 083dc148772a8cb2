// Makes and compares faces. They are stored, so nothing goes into them that differs between compiles or machines.
#include "runtime/classes/faces.h"

#include <algorithm>

#include "platform/text/text.h"
#include "runtime/classes/class_ids.h"
#include "runtime/classes/internal.h"
#include "runtime/classes/stored/stored.h"
#include "runtime/engine/outgrown.h"
#include "runtime/objmgr/groups/loader.h"

namespace kx {
namespace {

class Hash {
 public:
  uint64_t value() const { return value_; }

  // Spreads each bit over the whole value: by multiplying with 2^64 / 1.618..., an odd number without a pattern, and by
  // bringing high bits down.
  void number(uint64_t n) {
    value_ = (value_ ^ n) * 0x9E3779B97F4A7C15;
    value_ ^= value_ >> 29;
  }
  void text(std::u16string_view characters) {
    number(characters.size());
    for (const char16_t c : characters) number(c);
  }

 private:
  uint64_t value_ = 1;
};

// Who relies on a declaration. Code that was compiled before needs the numbers and types in it. A compiler also takes
// texts from it: the names of an event's parameters, which scripts without a list of their own use, the functions of a
// property, and the statement of a cursor. No compiler works with an old form of the built-in classes, so their faces
// are for code only.
enum class FaceReader : uint8_t { code, compiler };

class FaceHash : public Hash {
 public:
  explicit FaceHash(const OB_GROUP_DATA& group, FaceReader reader = FaceReader::compiler)
      : group_(group), reader_(reader) {}
  void shape(const SymbolTable&, const LookupEntry&);
  void variables(const SymbolTable&);
  void declared_class(const OB_CLASS_ENTRY&);

 private:
  void type(uint16_t id);
  void first_value(const OBDATA&);
  void prototype(const OB_PROTOTYPE&);

  const OB_GROUP_DATA& group_;
  const FaceReader reader_;
};

// A class counts by its name, since every group has its own number for it. A group calls an inner class of another file
// OUTER`INNER, of which only INNER counts.
void FaceHash::type(uint16_t id) {
  const SymbolTable& directory = group_.types.types;
  if (class_kind(id) != ClassKind::group || class_index(id) >= directory.entries.size()) return number(id);
  const std::u16string_view name = directory.name(class_index(id));
  text(name.substr(name.find(u'`') + 1));
}

// The type, and of an array its bounds.
void FaceHash::shape(const SymbolTable& table, const LookupEntry& variable) {
  type(variable.node.type);
  number(variable.node.is_array());
  if (variable.node.is_class()) number(variable.node.flags & (flag_enumerated | flag_autoinstantiate));
  if (!variable.node.is_array()) return;
  const ArrayBounds bounds = get_array_bounds(table.names, variable.extra).value_or(ArrayBounds());
  for (const ArrayBound& b : bounds.bounds) {
    number(uint32_t(b.lower));
    number(uint32_t(b.upper));
  }
}

void FaceHash::first_value(const OBDATA& stored) {
  const ConstPool& pool = group_.constants;
  const uint32_t at = uint32_t(stored.u);
  type(stored.type);
  number(stored.flags);
  if (stored.type == type_cursor || stored.type == type_dbproc) return text(get_declaration(pool, stored));
  // Constants lie in the pool, at places that can differ between compiles: what lies there counts.
  if (stored.style() != style_constant) {
    if (!ot_type_loc(stored)) number(stored.u);  // an address would be another one each time
  } else if (stored.is_array()) {
    for (const OBDATA& item : get_array_constant(pool, at).value_or(ArrayConstant()).items) first_value(item);
  } else if (stored.type == type_any) {
    first_value(get_any_constant(pool, at).value_or(OBDATA()));
  } else if (stored.type == type_double || stored.type == type_longlong) {
    if (const uint8_t* bytes = pool.at(at, sizeof(uint64_t))) number(load<uint64_t>(bytes));
  } else {
    for (const uint8_t byte : pooled_value(pool, at, stored.type)) number(byte);
  }
}

// First values count, since descendants and the users of constants have copies of them.
void FaceHash::variables(const SymbolTable& table) {
  for (uint16_t i = 0; i < table.entries.size(); ++i) {
    const LookupEntry& variable = table.entries[i];
    if (!variable.in_use()) continue;
    text(table.name(i));
    number(variable.attributes);
    shape(table, variable);
    const bool is_indirect =
        variable.attributes & field_indirect;  // has functions that read and write it in place of a value
    if (!is_indirect) first_value(variable.node);
  }
}

// All that others can use of a function or event. The list has every member of a prototype, so that the compiler asks
// here about a new one. Not needed are: where things lie, and what a call finds in the class that declares the routine.
void FaceHash::prototype(const OB_PROTOTYPE& p) {
  const auto& [name, signature, parameters, alias, library, slot, module, routine, system_id, return_type, bits,
               event_id, state, exception_count, exceptions] = p;
  text(group_.types.names.text(name));
  text(group_.types.arguments.text(signature));
  number(bits);
  number(event_id);
  number(routine != no_entry);  // whether the class has a routine for it, or only declares it
  // An event of a descendant rounds as this one does.
  if (get_return_places(p) != any_places) number(uint64_t(get_return_places(p)));
  for (int i = 0; i < p.parameter_count(); ++i) {
    const int places = get_parameter_places(group_, p, i);
    if (places != any_places) number(uint64_t(i) << 8 | uint64_t(places));
    if (reader_ == FaceReader::compiler && p.is_event())
      text(group_.types.names.text(get_parameter(group_, p, i).name));
  }
  // A function that replaces a built-in one has its slot; one that stands beside it has a slot of its own.
  if (state & state_replaces_built_in) number(1);
}

// All that others can use of a class: its place among the classes, fields, enumerated values, functions and events. As
// above, the list has every member of its record.
void FaceHash::declared_class(const OB_CLASS_ENTRY& entry) {
  const auto& [descriptor, header, fields, prototypes, modules, routines, vtable, event_map, compiled,
               indirect_attributes, image, values, runtime, state] = entry;
  type(descriptor.id);
  type(header.ancestor);
  type(header.enclosing);
  number(descriptor.autoinstantiate());
  variables(fields);
  if (reader_ == FaceReader::compiler) {
    for (uint16_t i = 0; i < fields.entries.size(); ++i) {
      for (const FieldFunction& function : ob_field_get_indattr_funcs(group_, entry, i)) {
        number(function.kind);
        text(function.name);
      }
    }
  }
  for (const EnumValue& value : values) {
    text(group_.types.enum_values.names.text(value.name));
    number(value.value);
  }
  for (const OB_PROTOTYPE& p : prototypes) prototype(p);
}

uint64_t key_of(const OB_GROUP_DATA& group) { return ob_face_key(group.group_name()); }

// A global variable is noted among the known faces as if it were a group, with its shape for a face.
Face variable_face(const OB_GROUP_DATA& group, uint16_t variable) {
  FaceHash key(group);
  key.number(GlobalSymbol::variable);
  key.text(group.shared.name(variable));
  return {key.value(), shape_of_entry(group, group.shared, group.shared.entries[variable])};
}

// Whether the group was compiled when the face under that key was another one.
bool knows_another(const OB_GROUP_DATA& user, const Face& face) {
  const auto known = std::ranges::lower_bound(user.known_faces, face.key, {}, &Face::key);
  return known != user.known_faces.end() && known->key == face.key && known->hash != face.hash;
}

void add_with_ancestors(ObThis* s, OB_GROUP_DATA* group, std::vector<OB_GROUP_DATA*>& all) {
  if (!group || group == s->typedef_group || std::ranges::count(all, group)) return;
  all.push_back(group);
  for (size_t i = 0; i < group->types.classes.size(); ++i) {
    OB_CLASS_ENTRY* const entry = group->types.classes[i].get();
    if (entry->descriptor.in_use()) add_with_ancestors(s, ob_get_parent_class(s, {group, entry}).group, all);
  }
}

}  // namespace

uint64_t ob_face_key(std::u16string_view group_name) {
  Hash hash;
  hash.text(to_lower(group_name));
  return hash.value();
}

bool is_global_of_every_application(std::u16string_view name) {
  return std::ranges::any_of(globals_of_every_application, [&](auto one) { return same_name(one, name); });
}

uint32_t shape_of_entry(const OB_GROUP_DATA& group, const SymbolTable& table, const LookupEntry& variable) {
  FaceHash hash(group);
  hash.shape(table, variable);
  return uint32_t(hash.value());
}

uint32_t face_of_class(const OB_GROUP_DATA& group, const OB_CLASS_ENTRY& type, uint32_t ancestor_face) {
  FaceHash hash(group, FaceReader::code);
  hash.number(ancestor_face);
  hash.declared_class(type);
  return uint32_t(hash.value()) | 1;  // never 0, which means that there is no face
}

void make_face(OB_GROUP_DATA& group) {
  FaceHash hash(group);
  for (const ClassSlot& type : group.types.classes) {
    const bool is_class_or_enum = type->descriptor.kind() <= OB_TYPE_DESCRIPT::an_enum;
    if (type->descriptor.in_use() && is_class_or_enum) hash.declared_class(*type);
  }
  // Of shared variables only those of the application are seen by others.
  if (group.entry_name.ends_with(u".apl")) hash.variables(group.shared);
  group.face = {key_of(group), hash.value() | 1};  // never 0, as above
}

void note_known_faces(ObThis* s, OB_GROUP_DATA& group, const std::unordered_set<uint16_t>& consulted) {
  std::vector<OB_GROUP_DATA*> used;
  std::vector<Face> faces;
  for (const GlobalSymbol& symbol : group.globals) {
    const std::u16string_view name = group.constants.text(symbol.name);
    if (!symbol.is_reference()) continue;  // the group declares it, and doesn't use it from another group
    if (symbol.kind() == GlobalSymbol::type) add_with_ancestors(s, class_place(s, group, name).group, used);
    if (symbol.kind() != GlobalSymbol::variable) continue;

    // Of a global variable both its own shape and the group that declares it are noted.
    const GlobalDeclaration found = ob_global_decl_search(s, name);
    OB_GROUP_DATA* const declaring = ob_group_data_srch(s, found.group);
    if (!declaring || found.index >= declaring->shared.entries.size()) continue;
    faces.push_back(variable_face(*declaring, found.index));
    if (!is_global_of_every_application(name)) add_with_ancestors(s, declaring, used);
  }
  for (const uint16_t id : consulted) add_with_ancestors(s, ob_group_data_srch(s, id), used);
  for (const OB_GROUP_DATA* other : used) {
    if (other != &group && other->face) faces.push_back(other->face);
  }
  std::ranges::sort(faces, {}, &Face::key);
  group.known_faces = std::move(faces);
  note_built_in(s, group);  // built-in classes have notes of their own (outgrown.h)
}

bool group_knows(const OB_GROUP_DATA& user, const OB_GROUP_DATA& used) {
  return std::ranges::binary_search(user.known_faces, key_of(used), {}, &Face::key);
}

bool has_changed_for(const OB_GROUP_DATA& used, const OB_GROUP_DATA& user) {
  if (&used == &user) return false;
  if (used.face && user.face) return knows_another(user, used.face);
  const Face none{key_of(used), 0};  // any face that the user knows is another one
  return used.edit_time > user.compile_time || knows_another(user, none);
}

// ---- FacesMet

void FacesMet::add(const OB_GROUP_DATA& group) {
  const auto meet = [this](const Face& face) {
    const auto [known, is_new] = hashes_.emplace(face.key, face.hash);
    if (!is_new && known->second != face.hash) known->second = 0;  // several faces under one key: no agreement
  };
  meet(group.face);
  if (group.types.stored) return;  // a built-in group, which uses no other
  only_times_ |= !group.face;
  std::ranges::for_each(group.known_faces, meet);
}

bool FacesMet::agree_on(const Face& face) const {
  if (!face || only_times_) return false;
  const auto known = hashes_.find(face.key);
  return known != hashes_.end() && known->second == face.hash;
}

bool FacesMet::agree_with(const OB_GROUP_DATA& user) const {
  return !only_times_ && std::ranges::all_of(user.known_faces, [this](const Face& face) { return agree_on(face); });
}

bool has_variable_changed_for(const OB_GROUP_DATA& declaring, uint16_t variable, const OB_GROUP_DATA& user) {
  return variable < declaring.shared.entries.size() && knows_another(user, variable_face(declaring, variable));
}

}  // namespace kx

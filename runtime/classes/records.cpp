// Routines, prototypes and class records: from a number to the record, and what belongs to making and dropping one.
#include <cstring>
#include <mutex>

#include "platform/text/text.h"
#include "runtime/classes/class_ids.h"
#include "runtime/classes/internal.h"
#include "runtime/classes/stored/stored.h"
#include "runtime/model/object.h"
#include "runtime/model/session.h"

namespace kx {

OB_CLASS_ENTRY::OB_CLASS_ENTRY() = default;
OB_CLASS_ENTRY::~OB_CLASS_ENTRY() = default;

// ---- Routines

namespace {

SymbolTable local_table() {
  SymbolTable table;
  table.pool_increment = 100;  // only stored, see SymbolTable
  return table;
}

}  // namespace

uint16_t ob_add_routine(OB_CLASS_ENTRY& type, bool event, uint16_t prototype) {
  if (type.routines.size() >= most_routines) return no_entry;
  Routine& routine = type.routines.emplace_back();
  routine.kind = Routine::script;
  routine.prototype = prototype;
  routine.locals = local_table();
  const uint16_t number = uint16_t(type.routines.size() - 1);
  return event ? number | routine_of_event : number;
}

void ob_reuse_routine(OB_CLASS_ENTRY& type, uint16_t id, uint16_t prototype) {
  Routine* routine = ob_fetch_routine(type, id);
  if (!routine) return;
  routine->constants = {};
  routine->code = {};
  routine->locals = local_table();
  routine->kind = Routine::script;
  routine->prototype = prototype;
}

// Empties the routine, which keeps its place in the list and its prototype.
void ob_del_routine(Routine& routine) {
  const uint16_t prototype = routine.prototype;
  routine = {};
  routine.prototype = prototype;
}

Routine* ob_fetch_routine(OB_CLASS_ENTRY& type, uint16_t id) {
  const size_t index = routine_index(id);
  return index < type.routines.size() ? &type.routines[index] : nullptr;
}

// ---- Prototypes

std::u16string_view prototype_name(const OB_GROUP_DATA& group, const OB_PROTOTYPE& prototype) {
  std::u16string_view name = group.types.names.text(prototype.name);
  if (prototype.is_event() && name.starts_with(u'+')) name.remove_prefix(1);  // the mark of events in tables
  return name;
}

Parameter get_parameter(const OB_GROUP_DATA& group, const OB_PROTOTYPE& prototype, int index) {
  static_assert(sizeof(Parameter) == 12);  // as it is stored
  Parameter result;
  const size_t begin = ConstPool::offset(prototype.parameters) + size_t(index) * sizeof(Parameter);
  // An offset has 31 bits. The bit above them, pool_of_group, says whose pool it leads into.
  if (begin >= pool_of_group) return {};
  if (const uint8_t* at = group.types.arguments.at(uint32_t(begin), sizeof(Parameter)))
    std::memcpy(&result, at, sizeof(Parameter));
  return simple_or_class(result.type) ? result : Parameter{};
}

// Places are stored as what is missing to any_places. So they are any in what was compiled before they were stored.
int get_return_places(const OB_PROTOTYPE& prototype) {
  return prototype.is_script() ? any_places - (prototype.system_id & any_places) : any_places;
}

int get_parameter_places(const OB_GROUP_DATA& group, const OB_PROTOTYPE& prototype, int index) {
  const size_t end = ConstPool::offset(prototype.parameters) + (size_t(index) + 1) * sizeof(Parameter);
  if (end > pool_of_group) return any_places;
  const uint8_t* const last = group.types.arguments.at(uint32_t(end - 1), 1);
  return last ? any_places - (*last & any_places) : any_places;
}

std::vector<uint16_t> get_exceptions(const OB_GROUP_DATA& group, const OB_PROTOTYPE& prototype) {
  std::vector<uint16_t> result(prototype.exception_count);
  const size_t bytes = result.size() * sizeof(uint16_t);
  const uint8_t* at = group.types.names.at(prototype.exceptions, bytes);
  if (!at || result.empty()) return {};
  std::memcpy(result.data(), at, bytes);
  return result;
}

namespace {

// A simple type is one letter. A class is a C with its name and a full stop.
void add_type_element(ObThis* session, std::u16string& text, const OB_GROUP_DATA& group, uint16_t type) {
  static constexpr std::u16string_view letters = u"QILFDMSBANUOYTWJPGHZK";  // by TypeCode
  if (type < letters.size()) {
    text += letters[type];
  } else {
    text += u'C';
    text += class_place(session, const_cast<OB_GROUP_DATA*>(&group), type).name();
    text += u'.';
  }
}

// "[]", "[10]", "[0TO9,3]"
void add_bounds_element(std::u16string& text, const std::optional<ArrayBounds>& bounds) {
  text += u'[';
  if (bounds && !bounds->unbounded) {
    for (size_t i = 0; i < bounds->bounds.size(); ++i) {
      const ArrayBound b = bounds->bounds[i];
      if (i) text += u',';
      if (b.lower != 1) text += longlong_text(b.lower) + u"TO";
      text += longlong_text(b.upper);
    }
  }
  text += u']';
}

}  // namespace

std::u16string ob_build_proto_signature(ObThis* session, const OB_GROUP_DATA& group, uint16_t return_type,
                                        std::span<const Parameter> parameters) {
  std::u16string text;
  add_type_element(session, text, group, return_type);
  for (const Parameter& p : parameters) {
    constexpr std::u16string_view modes[] = {u"", u"R", u"V", u"X"};  // by Parameter::Mode
    text += modes[p.mode()];
    if (p.mode() != Parameter::open_list) add_type_element(session, text, group, p.type);
    if (p.is_array()) add_bounds_element(text, get_array_bounds(group.types.names, p.bounds));
  }
  return text;
}

// ---- Types. The table of a group's classes also has those of other groups that it mentions. `reference_kind()` is 0
// only for the group's own classes.

std::u16string_view type_name(const OB_GROUP_DATA& group, const OB_CLASS_ENTRY& type) {
  const SymbolTable& types = group.types.types;
  const size_t index = class_index(type.descriptor.id);
  if (index >= types.entries.size()) return {};
  return types.name(uint16_t(index));
}

namespace {

// The rest of a class that was read on demand. Its ancestors are completed on the way, by the same thread.
void complete_class(ObThis* session, OB_GROUP_DATA& group, OB_CLASS_ENTRY& type) {
  static std::recursive_mutex mutex;
  std::lock_guard lock(mutex);
  if (type.state.load(std::memory_order_relaxed) != OB_CLASS_ENTRY::as_stored) return;
  type.state.store(OB_CLASS_ENTRY::in_work, std::memory_order_relaxed);  // this thread may meet the class again
  ob_build_class_vtab(session, group, type);
  load_instance_image(session, group, type);
  type.runtime = ob_new_runtime_class(session, group, type);
  type.state.store(OB_CLASS_ENTRY::complete, std::memory_order_release);
}

}  // namespace

OB_CLASS_ENTRY* ob_get_class_entry(ObThis* session, OB_GROUP_DATA*& group, uint16_t id) {
  if (!group || !ob_class_indirect(session, group, id) || !group) return nullptr;
  const SymbolTable& types = group->types.types;
  const size_t index = class_index(id);
  if (id == no_class || index >= types.entries.size() || !types.entries[index].in_use()) return nullptr;
  const size_t slot = types.entries[index].node.u;
  if (types.entries[index].reference_kind() || slot >= group->types.classes.size()) return nullptr;

  OB_CLASS_ENTRY* type = group->types.classes[slot].get();
  if (type->state.load(std::memory_order_acquire) != OB_CLASS_ENTRY::complete) [[unlikely]]
    complete_class(session, *group, *type);
  return type;
}

bool ob_is_class_indirect(const OB_GROUP_DATA& group, uint16_t id) {
  const std::vector<LookupEntry>& entries = group.types.types.entries;
  const size_t index = class_index(id);
  return index < entries.size() && entries[index].reference_kind() == refers_to_symbol;
}

OB_RUNTIME_CLASS* ob_get_runtime_class(ObThis* session, OB_GROUP_DATA* group, uint16_t id) {
  OB_CLASS_ENTRY* type = ob_get_class_entry(session, group, id);
  if (!type || type->descriptor.kind() != OB_TYPE_DESCRIPT::a_class) return nullptr;
  if (!type->runtime) type->runtime = ob_new_runtime_class(session, *group, *type);
  return type->runtime.get();
}

std::vector<TypeName> ob_list_group_classes(const OB_GROUP_DATA& group) {
  std::vector<TypeName> result;
  for (const auto& type : group.types.classes) {
    const OB_TYPE_DESCRIPT& d = type->descriptor;
    const bool is_type = d.kind() == OB_TYPE_DESCRIPT::a_class || d.kind() == OB_TYPE_DESCRIPT::an_enum;
    if (d.in_use() && is_type) result.push_back({type_name(group, *type), d.id, d.kind()});
  }
  return result;
}

OB_CLASS_ENTRY& ob_type_descript_add_slot(OB_TYPEDEF& types, OB_TYPE_DESCRIPT::Kind kind) {
  OB_CLASS_ENTRY& type = *types.classes.emplace_back(std::make_unique<OB_CLASS_ENTRY>());
  type.descriptor.flags = uint16_t(1 | kind << 1);  // in use, of that kind
  return type;
}

bool ob_resolve_inherited_slot(ObThis* session, OB_GROUP_DATA& group, OB_CLASS_ENTRY& type) {
  const std::u16string_view name = type_name(group, type);
  OB_GROUP_DATA* outer = &group;
  uint16_t outer_id = type.descriptor.container_class;
  if (!ob_class_indirect(session, outer, outer_id) || !outer) return false;
  type.descriptor.inherited_class = ob_type_reference(*outer, name.substr(name.find(u'`') + 1));
  return type.descriptor.inherited_class != no_class;
}

}  // namespace kx

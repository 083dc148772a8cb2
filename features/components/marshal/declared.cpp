// What declarations say about the calls of components: the types of values, and the names by which clients call
// routines.
#include "features/components/marshal/marshal.h"
#include "runtime/model/feature.h"
#include "runtime/values/values.h"

namespace kx {

ValueType declared_type(ObThis* s, OB_GROUP_DATA& declaring, uint16_t type, bool array, uint32_t bounds) {
  OB_GROUP_DATA* group = &declaring;
  const bool is_class = type >= first_class_type;
  // The class may belong to another group. Then `group` and `type` become that group and the class's number there.
  if (is_class && !ob_class_indirect(s, group, type)) return {node_null(type_void), {}};
  ValueType result{ot_init_node_for_type(s, class_handle(is_class ? group->id : no_group, type)), {}};
  if (array) result.array = get_array_bounds(declaring.types.names, bounds).value_or(ArrayBounds());
  return result;
}

ValueType type_of_place(const OBDATA& place) {
  if (!place.is_array()) return {place, {}};
  // An array that is null tells the type of its items, but no bounds.
  if (!place.array) return {make_node(0, uint16_t(place.flags & ~flag_array), place.type, place.group), ArrayBounds()};
  const ScriptArray& array = *place.array;
  ArrayBounds declared{.unbounded = array.unbounded, .item_flags = array.empty.flags};
  declared.bounds.assign(array.bounds().begin(), array.bounds().end());
  return {array.empty, std::move(declared)};
}

namespace {

// The signature as a part of an operation's name, in which brackets, dots and commas can't be.
std::string mangled(std::u16string_view signature) {
  std::string name;
  for (const char c : to_utf8(signature)) {
    if (c == '.') name += "__C";
    else if (c == '[' || c == ']') name += "__";
    else if (c == ',') name += '_';
    else name += c;
  }
  return name;
}

// The name by which clients call a routine: its alias, or else its name and signature, since scripts can have several
// routines of one name.
std::string operation_of(const PrototypePlace& routine) {
  const ConstPool& names = routine.owner.group->types.names;
  const OB_PROTOTYPE& prototype = *routine.prototype;
  std::string name = to_utf8(prototype_name(*routine.owner.group, prototype));
  const std::u16string_view alias = prototype.alias == no_offset ? std::u16string_view() : names.text(prototype.alias);
  if (!alias.empty()) name = to_utf8(alias);
  if (prototype.is_event()) name = "KXEVT_" + name;
  if (alias.empty()) name += "__" + mangled(routine.owner.group->types.arguments.text(prototype.signature));
  return name;
}

// Parameters whose old value needn't travel have names that end with "__out".
bool is_out(std::u16string_view name) { return name.size() > 4 && same_name(name.substr(name.size() - 5), u"__out"); }

std::shared_ptr<const ComponentRoutine> describe(ObThis* s, OB_RUNTIME_CLASS& type, uint16_t slot) {
  const PrototypePlace found = ob_get_prototype(s, {type.group, type.entry}, slot);
  if (!found) return nullptr;
  OB_GROUP_DATA& group = *found.owner.group;
  const OB_PROTOTYPE& prototype = *found.prototype;
  auto routine = std::make_shared<ComponentRoutine>();
  routine->slot = slot;
  routine->operation = operation_of(found);
  routine->null_marks = routine->operation.ends_with("__N");
  routine->event = prototype.is_event();
  routine->result = declared_type(s, group, prototype.return_type);
  for (int i = 0; i < prototype.parameter_count(); ++i) {
    const Parameter p = get_parameter(group, prototype, i);
    if (p.mode() == Parameter::open_list) return nullptr;
    const bool out = p.mode() == Parameter::by_reference && is_out(group.types.names.text(p.name));
    routine->arguments.push_back({declared_type(s, group, p.type, p.is_array(), p.bounds), p.mode(), out});
  }
  return routine;
}

// The descriptions that the session has made. A class ends with its group, and another class may get the same address,
// so each entry knows its group.
struct KnownRoutines : FeatureState {
  struct Entry {
    std::weak_ptr<OB_GROUP_DATA> group;
    std::shared_ptr<const ComponentRoutine> routine;
  };
  std::unordered_map<const OB_RUNTIME_CLASS*, std::unordered_map<uint16_t, Entry>> all;
};

}  // namespace

std::shared_ptr<const ComponentRoutine> component_routine(ObThis* s, OB_RUNTIME_CLASS& type, uint16_t slot) {
  KnownRoutines::Entry& known = state_of<KnownRoutines>(s).all[&type][slot];
  const std::shared_ptr<OB_GROUP_DATA>& group = s->group_table[type.group->id].share;
  // Pointers to one object have equal owners, also when that object has gone.
  const bool other_group = known.group.owner_before(group) || group.owner_before(known.group);
  if (!known.routine || other_group) known = {group, describe(s, type, slot)};
  return known.routine;
}

}  // namespace kx

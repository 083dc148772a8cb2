// Definitions of scripts and variables.
#include "features/inspect/reflection/context.h"
#include "runtime/build/source.h"
#include "runtime/classes/internal.h"
#include "runtime/events/events.h"
#include "runtime/objmgr/groups/entries.h"
#include "runtime/objmgr/groups/loader.h"
#include "runtime/typedef/ids/types.h"
#include "runtime/values/values.h"

namespace kx::inspect {
namespace {

std::u16string_view text_at(const ConstPool& pool, uint32_t offset) {
  return offset == no_offset ? std::u16string_view() : pool.text(offset);
}

// A field can be declared so that fewer classes may read or write it than its access says, but never more.
Access narrowed(int access, int limit) {
  if (limit == access_public) return access_of(access);
  if (limit == access_protected && access != access_public) return access_of(access);
  return access_of(limit);
}

// Turns a value of an enumeration of the session `from` into one of the asking session `s`. If `s` has no such
// enumeration, it gets the number.
OBDATA enumerated_for(ObThis* s, ObThis* from, const ClassPlace& type, uint16_t value) {
  ClassPlace own = type;
  if (s != from) own = class_place(s, type.name());
  if (!own.is_enum()) return node_integer(int16_t(value));
  return node_enumerated(value, own.id(), own.group->id);
}

// A copy of the value that belongs to the session. The original's text or other contents only live as long as its
// group.
OBDATA copy_for(ObThis* s, const OBDATA& value) {
  if (value.is_null()) return node_null(value.type);
  switch (value.type) {
    case type_string: return node_string(s, text_of(value));
    case type_blob: return node_blob(s, bytes_of(value));
    case type_decimal: return node_decimal(s, decimal_of(value));
    case type_date:
    case type_time:
    case type_datetime: return node_date(s, date_of(value), value.type);
    default: return make_node(value.u, flags_of_type(value.type), value.type);
  }
}

// Variables of these types begin without a value that a script could be told.
bool has_first_value(uint16_t type) {
  switch (type) {
    case type_void:
    case type_any:
    case type_cursor:
    case type_dbproc:
    case type_basictype:
    case type_objhandle: return false;
    default: return true;
  }
}

}  // namespace

// ---- Scripts

// A function has its script in the class that declares it. An event can be declared by one class and have a script in
// any descendant, so for events it matters which class is inspected.
ScriptDefinition::ScriptDefinition(const std::shared_ptr<TypeInfoContext>& context, const PrototypePlace& found,
                                   const ClassPlace& inspected)
    : ClassDefinitionObject(ids::type::scriptdefinition, {context, found.owner}), index_(found.index) {
  const OB_PROTOTYPE& p = *found.prototype;
  const OB_TYPEDEF& types = found.owner.group->types;
  name = prototype_name(*found.owner.group, p);
  alias = text_at(types.names, p.alias);
  signature = text_at(types.arguments, p.signature);
  if (p.kind() == OB_PROTOTYPE::external) external_library = text_at(types.names, p.library);
  if (p.kind() == OB_PROTOTYPE::native) {
    system_library = text_at(types.names, p.library);
    alias = alias.substr(0, alias.find(u"_for_"));  // natives of different classes can share a name up to there
  }
  access = access_of(p.access());
  slot = found.slot;
  exception_count = p.exception_count;
  is_event = p.is_event();
  is_rpc = p.kind() == OB_PROTOTYPE::procedure;
  is_external_event = p.state & state_external;
  is_locally_scripted = found.owner == inspected;
  if (!is_event) return;
  if (p.event_id != no_entry) {
    event_id = p.event_id;
    event_id_name = FN_SysEvtName(p.event_id);
  }
  is_locally_defined = found.owner == inspected;
  is_locally_scripted &= ob_does_event_script_exist(context->session(), inspected, slot, /*inherited=*/false);
  is_scripted = ob_does_event_script_exist(context->session(), inspected, slot);
}

// The class can have been loaded anew with fewer routines.
const OB_PROTOTYPE* ScriptDefinition::prototype() const {
  const ClassPlace type = where_.place();
  if (!type || index_ >= type.entry->prototypes.size()) return nullptr;
  return &type.entry->prototypes[index_];
}

// Null if there is no compiled script.
const Routine* ScriptDefinition::routine() const {
  const OB_PROTOTYPE* p = prototype();
  if (!p || p->routine == no_entry) return nullptr;
  const Routine* found = ob_fetch_routine(*where_.place().entry, p->routine);
  if (!found || !found->kind) return nullptr;
  return found;
}

std::u16string ScriptDefinition::source() const {
  if (!routine()) return {};
  const ClassPlace type = where_.place();
  // The source is an entry of its own in the library that has the compiled group.
  const auto bytes = read_entry_beside(where_.session(), type.group->id, ob_src_entry_name(type.group->entry_name));
  if (bytes.empty() || !load_compiler()) return {};

  // If several scripts have this name, they are numbered (`overload`). The numbers of routines follow the order of the
  // scripts in the source, so scripts with a lower number come before this one.
  SourceKey key{SourceKind::script, type.name(), name, is_event};
  for (const OB_PROTOTYPE& other : type.entry->prototypes) {
    if (other.is_event() != is_event || other.routine >= prototype()->routine) continue;
    if (same_name(prototype_name(*type.group, other), name)) ++key.overload;
  }

  const ObjectText text(decode({reinterpret_cast<const char*>(bytes.data()), bytes.size()}, Encoding::utf16le));
  const SourceBlock* block = text.find(key);
  // In the source, a global function stands in no class.
  if (!block && type.entry->header.ancestor == ids::type::function_object) {
    key.owner = {};
    block = text.find(key);
  }
  if (!block) return {};
  return std::u16string(from_its_heading(text.text_of(*block)));  // without the comments in front of the script
}

std::shared_ptr<TypeDefinition> ScriptDefinition::return_type() {
  const OB_PROTOTYPE* const p = prototype();
  if (p && !return_type_) return_type_ = where_.context()->describe_declared(*where_.place().group, p->return_type);
  return return_type_;
}

// An argument has the name that the script gives it. If the script gives no name, or one that the compiler has made up,
// the argument has the name in the prototype.
const List<VariableDefinition>& ScriptDefinition::arguments() {
  if (arguments_) return *arguments_;
  List<VariableDefinition>& list = arguments_.emplace();
  const OB_PROTOTYPE* p = prototype();
  if (!p) return list;
  const OB_GROUP_DATA& group = *where_.place().group;
  const Routine* script = routine();
  for (uint16_t i = 0; i < p->parameter_count(); ++i) {
    const Parameter parameter = get_parameter(group, *p, i);
    std::u16string_view called;
    if (script && i < script->locals.entries.size()) called = script->locals.name(i);
    if (is_hidden_from_scripts(called)) called = text_at(group.types.names, parameter.name);
    list.push_back(std::make_shared<VariableDefinition>(where_, called, parameter, slot, i));
  }
  return list;
}

// A script's table of variables begins with its arguments, which are left out here. References to variables and
// functions of other groups are left out, too, and so are variables that the compiler has made for itself.
const List<VariableDefinition>& ScriptDefinition::local_variables() {
  if (locals_) return *locals_;
  List<VariableDefinition>& list = locals_.emplace();
  const Routine* script = routine();
  if (!script) return list;
  for (size_t i = size_t(prototype()->parameter_count()); i < script->locals.entries.size(); ++i) {
    const LookupEntry& entry = script->locals.entries[i];
    if (!entry.in_use() || entry.reference_kind() == refers_to_symbol) continue;
    if (is_hidden_from_scripts(script->locals.name(uint16_t(i)))) continue;
    list.push_back(std::make_shared<VariableDefinition>(where_, VariableKind::local, script->locals, entry));
  }
  return list;
}

// ---- Variables

ArrayBoundsDefinition::ArrayBoundsDefinition(ArrayBound bound)
    : ClassDefinitionObject(ids::type::arraybounds, {}), lower(bound.lower), upper(bound.upper) {}

VariableCardinalityDefinition::VariableCardinalityDefinition(const std::optional<ArrayBounds>& declared)
    : ClassDefinitionObject(ids::type::variablecardinalitydefinition, {}) {
  if (!declared) return;
  if (declared->unbounded) {
    cardinality = Cardinality::unbounded;
    bounds.push_back(std::make_shared<ArrayBoundsDefinition>(ArrayBound{0, 0}));
    return;
  }
  cardinality = Cardinality::bounded;
  for (const ArrayBound bound : declared->bounds) bounds.push_back(std::make_shared<ArrayBoundsDefinition>(bound));
}

VariableDefinition::VariableDefinition(ClassReference where, VariableKind kind, const SymbolTable& table,
                                       const LookupEntry& entry)
    : ClassDefinitionObject(ids::type::variabledefinition, std::move(where)), name(table.names.text(entry.name)),
      kind(kind), type_id_(entry.node.type), value_owner_(where_) {
  const ClassPlace owner = where_.place();
  is_user_defined = !owner.is_system();
  is_constant = entry.attributes & field_constant;
  if (entry.node.is_array()) declared_bounds = get_array_bounds(table.names, entry.extra).value_or(ArrayBounds());
  else if (!(entry.attributes & field_indirect)) stored_value_ = entry.node;  // an indirect field is read by a function
  if (kind == VariableKind::local) {
    convention = Convention::by_value;
    stored_value_.reset();  // a local variable gets its value when the script runs
    return;
  }
  const int access = entry.node.flags >> access_shift;
  read_access = narrowed(access, entry.attributes >> 4 & 3);  // bits 4 and 5 say who may read, 6 and 7 who may write
  write_access = narrowed(access, entry.attributes >> 6 & 3);
  if (kind != VariableKind::instance || !owner) return;
  const auto index = uint32_t(&entry - table.entries.data());
  property_owner_ = PropertyOwner{PropertyOwner::field, index};  // tools can attach named texts to the field
  has_application_class = class_kind(type_id_) == ClassKind::group;
  const bool is_object = entry.node.is_class() && !(entry.node.flags & flag_variable);  // such as a window's button
  if (!is_object) return;
  ObThis* const s = where_.session();
  is_control = descends_from(s, class_place(s, owner.group, type_id_), ids::type::graphicobject);
}

VariableDefinition::VariableDefinition(ClassReference where, std::u16string_view name, const Parameter& parameter,
                                       uint16_t slot, uint32_t index)
    : ClassDefinitionObject(ids::type::variabledefinition, std::move(where)), name(name), kind(VariableKind::argument),
      type_id_(parameter.type), property_owner_(PropertyOwner{PropertyOwner::argument, slot, index}) {
  using enum Convention;
  constexpr Convention of_mode[] = {by_value, by_reference, open_list, readonly};
  convention = of_mode[parameter.mode()];
  const ClassPlace owner = where_.place();
  is_user_defined = !owner.is_system();
  if (owner && parameter.is_array())
    declared_bounds = get_array_bounds(owner.group->types.names, parameter.bounds).value_or(ArrayBounds());
}

void VariableDefinition::redeclare(ClassReference by, const LookupEntry& entry) {
  overrides_ancestor_value = true;
  value_owner_ = std::move(by);
  if (stored_value_) stored_value_ = entry.node;
  type_id_ = entry.node.type;  // an inherited control has a class of its own
}

// The number of the type is only valid in the group that has declared the variable, or has declared it again.
std::shared_ptr<TypeDefinition> VariableDefinition::type() {
  if (type_) return type_;
  const ClassPlace owner = overrides_ancestor_value ? value_owner_.place() : where_.place();
  if (owner) type_ = where_.context()->describe_declared(*owner.group, type_id_);
  return type_;
}

bool VariableDefinition::has_type(uint16_t simple, const ClassPlace& type) const {
  if (!type) return type_id_ == simple;
  if (class_kind(type_id_) == ClassKind::simple) return false;
  const ClassPlace owner = where_.place();
  if (!owner) return false;
  return class_place(where_.session(), owner.group, type_id_) == type;
}

std::shared_ptr<VariableCardinalityDefinition> VariableDefinition::cardinality() {
  if (!cardinality_) cardinality_ = std::make_shared<VariableCardinalityDefinition>(declared_bounds);
  return cardinality_;
}

// A value of an enumeration is translated for the asking session. The value of a variable for objects is a null object
// of the class `fluxobject`, from which all classes descend.
OBDATA VariableDefinition::initial_value(ObThis* s) const {
  const ClassPlace owner = value_owner_.place();
  if (!stored_value_ || !owner) return node_null(type_any);
  if (!has_first_value(stored_value_->type)) return node_null(type_any);

  ObThis* const from = value_owner_.session();
  OBDATA value = *stored_value_;
  if (value.is_class()) {
    const QuietErrors quiet(from);
    const ClassPlace type = class_place(from, owner.group, value.type);
    if (!type.is_enum() || value.is_null()) return as_null(object_value(s, ids::type::fluxobject, nullptr));
    return enumerated_for(s, from, type, uint16_t(value.u));
  }

  // The value is stored in a declaration, so flags of the variable are left out. If a text, blob or the like isn't a
  // constant, its word is no pointer but tells something else, such as the length of a blob.
  value.flags &= flag_null | places_mask | style_mask;
  if (held_by_pointer(value.type) && value.style() != style_constant) value.u = 0;
  return copy_for(s, constant_value(from, owner.group->constants, value));
}

}  // namespace kx::inspect

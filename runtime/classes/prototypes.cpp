// Declaring functions and events, and the table that says who implements each slot of a class.
//
// A prototype is the declaration of a function or event. The names of a class's prototypes are in its table `modules`,
// in small letters; ob_looksym_reference() and the like find them whatever the case of the name that they are given.
#include <algorithm>
#include <cstdlib>
#include <deque>

#include "platform/text/text.h"
#include "runtime/classes/internal.h"
#include "runtime/events/events.h"
#include "runtime/model/compile.h"
#include "runtime/model/hooks.h"

namespace kx {
namespace {

// Flags of an entry in `modules`. `outside_routine` is added when the entry stands for a function of another group.
constexpr uint16_t routine_symbol = flag_in_use | style_none5 << style_shift;
constexpr uint16_t outside_routine = 2;
constexpr size_t most_parameters = 255;
constexpr size_t most_prototypes = 0xFFFE;

// Functions and events can have the same name: those of events are stored with a plus sign in front.
std::u16string stored_name(std::u16string_view name, bool event) { return (event ? u"+" : u"") + to_lower(name); }

std::vector<Parameter> stored_parameters(ConstPool& names, std::span<const ParameterDeclaration> declared) {
  std::vector<Parameter> result;
  for (const ParameterDeclaration& d : declared) {
    Parameter p;
    p.name = d.name.empty() ? no_offset : add_text(names, to_lower(d.name));
    p.bounds = d.bounds ? add_array_bounds(names, *d.bounds) : no_offset;
    p.type = d.type;
    p.bits = uint8_t(d.mode << 1 | d.bounds.has_value());
    result.push_back(p);
  }
  return result;
}

// A Parameter as it is stored. In memory it ends with a byte that nobody sets; here that byte has the places of a
// decimal (get_parameter_places).
struct StoredParameter {
  uint32_t name;
  uint32_t bounds;
  uint16_t type;
  uint8_t bits;
  uint8_t places;
};
static_assert(sizeof(StoredParameter) == sizeof(Parameter));

std::vector<StoredParameter> parameter_records(std::span<const Parameter> parameters,
                                               std::span<const ParameterDeclaration> declared) {
  std::vector<StoredParameter> result;
  for (size_t i = 0; i < parameters.size(); ++i) {
    const Parameter& p = parameters[i];
    result.push_back({p.name, p.bounds, p.type, p.bits, uint8_t(any_places - declared[i].places)});
  }
  return result;
}

template <class T>
uint32_t add_list(ConstPool& pool, PoolKind kind, const std::vector<T>& items) {
  if (items.empty()) return no_offset;
  return ob_add_const_data(pool, items.data(), kind, uint16_t(items.size()), items.size() * sizeof(T));
}

// An event has one prototype in a class, whatever its parameters; functions of one name differ in the types of theirs.
uint16_t declare_prototype(ObThis* s, const ClassPlace& type, const PrototypeDeclaration& d,
                           std::span<const Parameter> parameters) {
  SymbolTable& symbols = type.entry->modules;
  std::vector<OB_PROTOTYPE>& prototypes = type.entry->prototypes;
  const std::u16string name = stored_name(d.name, d.event);
  for (uint16_t i = ob_looksym_reference(symbols, name); i != no_entry;
       i = ob_looksym_next_reference(symbols, name, i)) {
    if (symbols.entries[i].is_outside_routine()) continue;
    const uint16_t known = uint16_t(symbols.entries[i].node.u);
    if (d.event) return known;
    const Likeness found = compare_parameters(s, *type.group, prototypes[known], *type.group, parameters);
    if (found != Likeness::different) return known;
  }
  if (prototypes.size() >= most_prototypes) return no_entry;
  const uint16_t symbol = ob_looksym_dup_declare(symbols, name);
  if (symbol == no_entry) return no_entry;
  const uint16_t index = uint16_t(prototypes.size());
  symbols.entries[symbol].node = make_node(index, routine_symbol, no_class);
  prototypes.emplace_back().module = symbol;
  return index;
}

}  // namespace

Likeness compare_parameters(ObThis* s, OB_GROUP_DATA& a_group, const OB_PROTOTYPE& a, OB_GROUP_DATA& b_group,
                            std::span<const Parameter> b) {
  if (size_t(a.parameter_count()) != b.size()) return Likeness::different;
  Likeness result = Likeness::same;
  for (size_t i = 0; i < b.size(); ++i) {
    const Parameter p = get_parameter(a_group, a, int(i));
    if (p.is_array() != b[i].is_array()) return Likeness::different;
    if (!same_type(s, a_group, p.type, b_group, b[i].type)) return Likeness::different;
    if (p.mode() == b[i].mode()) continue;
    // A built-in class stores "..." as an any, so its type hasn't told it from a parameter that is one. In scripts
    // "..." has no type, and has been told from all others above.
    if (p.mode() == Parameter::open_list) return Likeness::different;
    result = Likeness::passed_otherwise;
  }
  return result;
}

uint16_t ob_type_proto_decl(ObThis* s, const ClassPlace& type, const PrototypeDeclaration& d) {
  if (!type.is_object() || d.parameters.size() > most_parameters) return no_entry;
  OB_TYPEDEF& types = type.group->types;
  const std::vector<Parameter> parameters = stored_parameters(types.names, d.parameters);
  const uint16_t index = declare_prototype(s, type, d, parameters);
  if (index == no_entry) return no_entry;

  // A known prototype is declared anew. It keeps its place and its routine.
  OB_PROTOTYPE& p = type.entry->prototypes[index];
  p.name = add_text(types.names, stored_name(d.name, d.event));
  p.parameters = add_list(types.arguments, pool_parameters, parameter_records(parameters, d.parameters));
  p.exceptions = add_list(types.names, pool_u16_list, d.exceptions);
  p.exception_count = uint8_t(d.exceptions.size());
  p.signature = add_text(types.arguments, ob_build_proto_signature(s, *type.group, d.return_type, parameters));
  p.library = d.library.empty() ? no_offset : add_text(types.names, d.library);
  p.alias = d.alias.empty() ? no_offset : add_text(types.names, d.alias);
  p.system_id = d.kind <= OB_PROTOTYPE::script1 ? uint16_t(any_places - d.return_places) : d.system_id;
  p.return_type = d.return_type;
  p.bits = uint16_t(parameters.size() | d.event << 8 | d.kind << 9 | d.access << 12);  // see OB_PROTOTYPE's functions
  p.event_id = d.event_id;
  p.state = 0;
  if (d.obsolete) p.state |= state_obsolete;
  if (d.local) p.state |= state_local;  // new in this class: it isn't meant to override another one
  return index;
}

Routine* ob_rout_declare(const ClassPlace& type, uint16_t prototype) {
  OB_PROTOTYPE& p = type.entry->prototypes[prototype];
  if (p.routine == no_entry) p.routine = ob_add_routine(*type.entry, p.is_event(), prototype);
  else ob_reuse_routine(*type.entry, p.routine, prototype);
  return ob_fetch_routine(*type.entry, p.routine);
}

uint16_t declare_outside_routine(OB_CLASS_ENTRY& type, std::u16string_view name, uint16_t reference,
                                 std::u16string_view signature) {
  SymbolTable& modules = type.modules;
  const uint32_t text = signature.empty() ? no_offset : add_text(modules.names, signature);
  for (uint16_t i = ob_looksym_reference(modules, name); i != no_entry;
       i = ob_looksym_next_reference(modules, name, i)) {
    const LookupEntry& known = modules.entries[i];
    if (known.is_outside_routine() && known.node.u == reference && known.extra == text) return i;
  }
  const uint16_t symbol = ob_looksym_dup_declare(modules, to_lower(name));
  if (symbol == no_entry) return no_entry;
  modules.entries[symbol].node = make_node(reference, routine_symbol | outside_routine, no_class);
  modules.entries[symbol].extra = text;
  return symbol;
}

// ---- Taking inherited declarations over

namespace {

// A declaration that has its own copies of names. The names of an inherited one can lie in the pool to which declaring
// it again adds, and which moves as it grows.
struct CopiedDeclaration : PrototypeDeclaration {
  std::deque<std::u16string> texts;

  std::u16string_view keep(std::u16string_view text) { return texts.emplace_back(text); }
  void copy_parameters(ObThis* s, OB_GROUP_DATA& target, const PrototypePlace& from);
};

// Takes over the parameters and the result. Classes get the ids that the group `target` has for them.
void CopiedDeclaration::copy_parameters(ObThis* s, OB_GROUP_DATA& target, const PrototypePlace& from) {
  OB_GROUP_DATA& source = *from.owner.group;
  const auto local = [&](uint16_t type) {
    if (type < first_class_type) return type;
    return ob_get_local_class(s, target, class_place(s, &source, type));
  };
  return_type = local(from.prototype->return_type);
  return_places = uint8_t(get_return_places(*from.prototype));
  parameters.clear();
  for (int i = 0; i < from.prototype->parameter_count(); ++i) {
    const Parameter p = get_parameter(source, *from.prototype, i);
    std::optional<ArrayBounds> bounds;
    if (p.is_array()) bounds = get_array_bounds(source.types.names, p.bounds).value_or(ArrayBounds());
    const std::u16string_view name = p.name == no_offset ? u"" : source.types.names.text(p.name);
    const int places = get_parameter_places(source, *from.prototype, i);
    parameters.push_back({keep(name), local(p.type), p.mode(), bounds, uint8_t(places)});
  }
}

}  // namespace

uint16_t ob_new_event(ObThis* s, const ClassPlace& type, PrototypeDeclaration d, std::u16string_view system_event,
                      bool has_parameters) {
  CopiedDeclaration event{std::move(d), {}};
  event.event = true;
  if (!system_event.empty()) {
    event.event_id = FN_SysEvtSrch(system_event);
    if (event.event_id == no_system_event) return no_entry;
  }
  if (has_parameters) return ob_type_proto_decl(s, type, event);

  if (event.event_id != no_system_event) {
    event.return_type = type_long;
    event.parameters.clear();
    for (const SystemEventArgument& a : FN_LookupEventDecl(event.event_id))
      event.parameters.push_back({a.name, a.type, a.by_reference ? Parameter::by_reference : Parameter::by_value});
  } else if (const PrototypePlace inherited = ob_find_first_event(s, ob_get_parent_class(s, type), event.name)) {
    event.copy_parameters(s, *type.group, inherited);
  }
  return ob_type_proto_decl(s, type, event);
}

// ---- Slots
//
// Applications can be older than the built-in classes from which their classes descend. A group is outgrown when the
// built-in classes have changed since it was compiled (runtime/engine/outgrown.h). If a built-in class has got a
// routine like one that the application's class had already, the two stand beside each other, each with its own slot.

// A routine is undeclared if it was meant to override another one, but no ancestor declares such a routine.
bool warns_of_undeclared() {
  const char* setting = std::getenv("KX_WARNING_FOR_NODECLARATION");
  if (!setting) return true;
  const std::u16string value = to_lower(to_utf16(setting));
  constexpr std::u16string_view off[] = {u"false", u"f", u"no", u"n", u"0"};
  return std::ranges::find(off, value) == std::end(off);
}

namespace {

// Signatures have only the names of classes, and two files can each have a class of that name. So this asks whether the
// classes of `p` are those of the routine that it may override. The classes of `p` may also descend from those of the
// routine, as a file's own version of an inherited inner object does.
bool names_same_classes(ObThis* s, OB_GROUP_DATA& group, const OB_PROTOTYPE& p, OB_GROUP_DATA& above,
                        const OB_PROTOTYPE& overridden) {
  const auto agree = [&](uint16_t own, uint16_t inherited) {
    if (own < first_class_type) return true;
    return ob_is_an_ancestor(s, class_place(s, &group, own), class_place(s, &above, inherited));
  };
  for (int i = 0; i < p.parameter_count(); ++i) {
    if (!agree(get_parameter(group, p, i).type, get_parameter(above, overridden, i).type)) return false;
  }
  return agree(p.return_type, overridden.return_type);
}

// Whether `p` is for a system event that has got more arguments since the group was compiled. Its script gets the
// arguments that it knows.
bool has_grown(ObThis* s, OB_GROUP_DATA& group, const OB_PROTOTYPE& p, OB_GROUP_DATA& above,
               const OB_PROTOTYPE& event) {
  if (!group.outgrown || p.parameter_count() >= event.parameter_count()) return false;
  if (p.return_type != event.return_type) return false;
  std::vector<Parameter> first;
  for (int i = 0; i < p.parameter_count(); ++i) first.push_back(get_parameter(above, event, i));
  return compare_parameters(s, group, p, above, first) == Likeness::same;
}

struct Overridden {
  const OB_PROTOTYPE* prototype = nullptr;
  bool built_in = false;  // declared by a built-in class
};

// What the prototype overrides. When several ancestors declare it, the topmost one counts. But a routine that stands
// beside a built-in one counts before all above it, since it has a slot of its own.
Overridden find_overridden(ObThis* s, OB_GROUP_DATA& group, const OB_PROTOTYPE& p,
                           std::span<const ClassPlace> ancestors) {
  Overridden result;
  const std::u16string_view name = group.types.names.text(p.name);
  const std::u16string_view signature = group.types.arguments.text(p.signature);
  for (auto c = ancestors.rbegin(); c != ancestors.rend(); ++c) {
    if (c->is_system() && p.state & state_beside_built_in) continue;
    const SymbolTable& modules = c->entry->modules;
    for (uint16_t i = ob_looksym_reference(modules, name); i != no_entry;
         i = ob_looksym_next_reference(modules, name, i)) {
      const LookupEntry& symbol = modules.entries[i];
      if (symbol.is_outside_routine() || symbol.node.u >= c->entry->prototypes.size()) continue;
      const OB_PROTOTYPE& found = c->entry->prototypes[symbol.node.u];
      if (result.prototype && !(found.state & state_beside_built_in)) continue;
      if (found.is_event() != p.is_event()) continue;
      bool overrides = c->group->types.arguments.text(found.signature) == signature &&
                       names_same_classes(s, group, p, *c->group, found);
      if (!overrides && p.is_event() && c->is_system()) overrides = has_grown(s, group, p, *c->group, found);
      if (overrides) result = {&found, c->is_system()};
    }
  }
  return result;
}

// Notes which event a system event runs. If several events are declared for one system event, the first one is run.
void map_event(std::vector<EventMapEntry>& map, uint16_t event_id, uint16_t slot) {
  const auto at = std::ranges::lower_bound(map, event_id, {}, &EventMapEntry::event_id);
  if (at == map.end() || at->event_id != event_id) map.insert(at, {event_id, slot});
}

}  // namespace

bool ob_build_proto_vtable(ObThis* s, OB_GROUP_DATA& group, OB_CLASS_ENTRY& entry) {
  const std::vector<ClassPlace> ancestors = ancestors_of(s, {&group, &entry});
  OB_CLASS_HEADER& header = entry.header;
  if (ancestors.empty() && header.ancestor != no_class) return false;

  // The table begins as a copy of the ancestor's.
  entry.vtable.clear();
  entry.event_map.clear();
  entry.compiled.clear();  // the slots as they were read from a library
  header.function_slots = 0;
  header.event_slots = 0;
  if (!ancestors.empty()) {
    const OB_CLASS_ENTRY& above = *ancestors.front().entry;
    entry.vtable = above.vtable;
    entry.event_map = above.event_map;
    header.function_slots = above.header.function_slots;
    header.event_slots = above.header.event_slots;
  }

  // Then the class takes over the slots of what it overrides, and adds others for what is new.
  for (size_t i = 0; i < entry.prototypes.size(); ++i) {
    OB_PROTOTYPE& p = entry.prototypes[i];
    const auto [overridden, built_in] = find_overridden(s, group, p, ancestors);
    p.state &= uint8_t(~state_replaces_built_in);
    if (overridden) {
      if (overridden->slot >= entry.vtable.size()) return false;
      p.slot = overridden->slot;
      p.state &= uint8_t(~state_local);  // what overrides is nothing new
      if (p.is_event() && overridden->event_id != no_entry) p.event_id = overridden->event_id;
      if (!p.is_event() && built_in) p.state |= state_replaces_built_in;  // a part of the group's face (faces.cpp)
    } else {
      // In an outgrown group, state_beside_built_in marks the routines that overrode no built-in one. A routine without
      // the mark did, but the built-in classes have no slot for that one any more: the two have parted.
      const bool parted = group.outgrown && !(p.state & state_beside_built_in);
      group.parted |= parted;
      if (entry.vtable.size() >= no_entry) return false;
      p.slot = uint16_t(entry.vtable.size());
      entry.vtable.emplace_back();
      if (p.is_event()) ++header.event_slots;
      else ++header.function_slots;
      // Without state_local, the routine was meant to override another one.
      const bool undeclared = !(p.state & state_local) && !parted;
      if (undeclared && hooks.compiler && warns_of_undeclared())
        hooks.compiler->error(s, compile_not_declared, prototype_name(group, p));
    }
    entry.vtable[p.slot] = {p.routine, uint16_t(i), group.id, entry.descriptor.id};
    if (p.is_event() && p.event_id != no_entry && p.routine != no_entry) map_event(entry.event_map, p.event_id, p.slot);
  }
  header.slots = uint16_t(entry.vtable.size());

  // What the run-time class knows of where calls lead is no longer true: it finds that out again.
  if (entry.runtime) {
    entry.runtime->has_targets = false;
    entry.runtime->targets.clear();
  }
  return true;
}

bool ob_type_process_protos(ObThis* s, const ClassPlace& type) {
  OB_CLASS_ENTRY& entry = *type.entry;
  const bool built = ob_build_proto_vtable(s, *type.group, entry);

  const auto is_local_event = [](const OB_PROTOTYPE& p) { return p.is_event() && p.state & state_local; };
  OB_CLASS_HEADER& header = entry.header;
  header.events = uint16_t(std::ranges::count_if(entry.prototypes, &OB_PROTOTYPE::is_event));
  header.functions = uint16_t(entry.prototypes.size() - header.events);
  header.local_events = uint16_t(std::ranges::count_if(entry.prototypes, is_local_event));
  // Tools ask for the last prototype, and only want to know it if it is a function.
  const bool ends_with_function = !entry.prototypes.empty() && !entry.prototypes.back().is_event();
  header.last_function = ends_with_function ? uint16_t(entry.prototypes.size() - 1) : no_entry;
  return built;
}

// ---- Classes that were read from a library

bool ob_build_class_vtab(ObThis* s, OB_GROUP_DATA& group, OB_CLASS_ENTRY& entry) {
  const ClassPlace ancestor = ob_get_parent_class(s, {&group, &entry});
  if (!ancestor && entry.header.ancestor != no_class) return false;

  // The ancestor's slots, with those in place that the class implements itself.
  entry.vtable = ancestor ? ancestor.entry->vtable : std::vector<VtableSlot>();
  entry.vtable.resize(std::max<size_t>(entry.vtable.size(), entry.header.slots));
  for (const CompiledSlot& own : entry.compiled) {
    if (own.slot >= entry.vtable.size() || own.prototype >= entry.prototypes.size()) return false;
    OB_PROTOTYPE& p = entry.prototypes[own.prototype];
    p.slot = own.slot;
    entry.vtable[own.slot] = {p.routine, own.prototype, group.id, entry.descriptor.id};
  }
  entry.compiled.clear();
  return true;
}

void describe_runtime_class(ObThis* s, const ClassPlace& type, OB_RUNTIME_CLASS& runtime) {
  runtime.group = type.group;
  runtime.entry = type.entry;
  runtime.id = type.id();
  runtime.name = type.name();
  runtime.parent = nullptr;
  runtime.depth = 0;
  if (ancestors_of(s, type).size() == most_ancestors) return;  // a damaged library, where ancestors form a circle
  if (const ClassPlace ancestor = ob_get_parent_class(s, type))
    runtime.parent = ob_get_runtime_class(s, ancestor.group, ancestor.id());
  if (runtime.parent) runtime.depth = uint16_t(runtime.parent->depth + 1);
}

std::unique_ptr<OB_RUNTIME_CLASS> ob_new_runtime_class(ObThis* s, OB_GROUP_DATA& group, OB_CLASS_ENTRY& entry) {
  auto result = std::make_unique<OB_RUNTIME_CLASS>();
  describe_runtime_class(s, {&group, &entry}, *result);
  return result;
}

}  // namespace kx

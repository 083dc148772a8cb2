// Definitions of simple types, enumerations and classes.
#include <algorithm>

#include "features/inspect/reflection/context.h"
#include "platform/text/characters.h"
#include "runtime/classes/internal.h"
#include "runtime/objmgr/groups/loader.h"
#include "runtime/typedef/ids/types.h"
#include "runtime/values/values.h"

namespace kx::inspect {
namespace {

// Whether this is the main class of its file, which has the same name as the file.
bool is_primary(const ClassPlace& type) { return same_name(type.name(), type.group->group_name()); }

// Adds the variables that the file of a class declares: shared ones, which all objects of the class have in common, and
// in the file of the application's class the global ones.
void add_group_variables(const ClassReference& where, const ClassPlace& type, List<VariableDefinition>& list) {
  const SymbolTable& table = type.group->shared;
  const bool is_application = descends_from(where.session(), type, ids::type::application);
  for (const LookupEntry& entry : table.entries) {
    const std::u16string_view name = table.names.text(entry.name);
    if (!entry.in_use() || entry.reference_kind()) continue;  // such a reference stands for a variable of another file
    if (is_hidden_from_scripts(name) || same_name(name, type.name()))
      continue;  // every class has a variable with the name of the class
    const bool is_global = ob_glbsym_decl_search(*type.group, name, GlobalSymbol::variable);
    if (is_global && !is_application) continue;  // in all other files, a global variable only stands for a class
    const VariableKind kind = is_global ? VariableKind::global : VariableKind::shared;
    list.push_back(std::make_shared<VariableDefinition>(where, kind, table, entry));
  }
}

void add_classes_within(TypeInfoContext& context, const ClassPlace& outer, List<ClassDefinition>& list) {
  for (const TypeName& declared : ob_list_group_classes(*outer.group)) {
    const ClassPlace inner = class_place(context.session(), outer.group, declared.id);
    const bool is_class_of_file = inner.is_object() && inner.group == outer.group;  // not an enumeration
    if (!is_class_of_file) continue;
    if (ob_get_within_class(context.session(), inner) == outer) list.push_back(context.describe_class(inner));
  }
}

// ---- Arguments as texts

// A script can look for a function by the types of its arguments, such as "ref string". This is one such argument. Its
// type is a simple one or, if `type` is set, a class or enumeration.
struct WantedArgument {
  bool by_reference = false;
  uint16_t simple = type_void;
  ClassPlace type;
  std::optional<std::vector<ArrayBound>> bounds;  // no value: no array; an empty list: an unbounded array
};

// The functions that begin with `take` remove what they find at the start of the text, with the blanks after it. This
// function answers whether the text began with `start`.
bool take(std::u16string_view& text, std::u16string_view start) {
  if (!text.starts_with(start)) return false;
  text = trimmed(text.substr(start.size()));
  return true;
}

bool take_word(std::u16string_view& text, std::u16string_view word) {
  const bool is_whole_word = text.size() > word.size() && is_blank(text[word.size()]);
  if (!is_whole_word) return false;
  return take(text, word);
}

// None when there are no digits or the number is too large.
std::optional<int32_t> take_number(std::u16string_view& text) {
  const bool negative = take(text, u"-");
  const size_t digits = std::min(text.size(), text.find_first_not_of(u"0123456789"));
  const int64_t size = parse_longlong(text.substr(0, digits));
  const int64_t value = negative ? -size : size;
  text = trimmed(text.substr(digits));
  if (!digits || value != int32_t(value)) return {};
  return int32_t(value);
}

// The bounds of an array, from after the opening bracket to the closing one. None when they are wrong.
std::optional<std::vector<ArrayBound>> read_bounds(std::u16string_view text) {
  std::vector<ArrayBound> bounds;
  while (text != u"]") {
    if (!bounds.empty() && !take(text, u",")) return {};
    std::optional<int32_t> lower = 1;  // if only one number is given: "5" means "1 to 5"
    std::optional<int32_t> upper = take_number(text);
    if (take(text, u"to")) {
      lower = upper;
      upper = take_number(text);
    }
    if (!lower || !upper) return {};
    bounds.push_back({*lower, *upper});
  }
  return bounds;
}

// Reads an argument such as "ref string" or "long[2 to 5, 3]". The answer is empty when the type is unknown or the
// bounds are wrong.
std::optional<WantedArgument> read_argument(ObThis* s, OB_GROUP_DATA& group, std::u16string_view given) {
  const std::u16string lower = to_lower(given);
  std::u16string_view text = trimmed(lower);
  WantedArgument wanted;
  if (!take_word(text, u"readonly")) wanted.by_reference = take_word(text, u"ref");
  const size_t bracket = text.find(u'[');
  if (bracket != text.npos) {
    wanted.bounds = read_bounds(trimmed(text.substr(bracket + 1)));
    if (!wanted.bounds) return {};
  }
  const std::u16string_view name = trimmed(text.substr(0, bracket));
  const uint16_t simple = ot_type_srch(name);
  if (simple != no_entry) {
    wanted.simple = simple;
    return wanted;
  }
  wanted.type = class_place(s, group, name);
  if (!wanted.type) return {};
  return wanted;
}

// Whether the parameter is declared as wanted. A readonly parameter counts as one that is passed by value.
bool fits(const VariableDefinition& parameter, const WantedArgument& wanted) {
  const bool by_reference = parameter.convention == Convention::by_reference;
  if (by_reference != wanted.by_reference) return false;
  if (!parameter.has_type(wanted.simple, wanted.type)) return false;
  const std::optional<ArrayBounds>& declared = parameter.declared_bounds;
  if (declared.has_value() != wanted.bounds.has_value()) return false;
  if (!declared) return true;
  if (declared->unbounded) return wanted.bounds->empty();
  return std::ranges::equal(declared->bounds, *wanted.bounds,
                            [](ArrayBound a, ArrayBound b) { return a.lower == b.lower && a.upper == b.upper; });
}

// Whether a function with these parameters can be called with the arguments. An open list, "...", takes all further
// arguments.
bool takes(const List<VariableDefinition>& parameters, const std::vector<WantedArgument>& arguments) {
  for (size_t i = 0; i < parameters.size(); ++i) {
    if (parameters[i]->convention == Convention::open_list) return true;
    if (i == arguments.size() || !fits(*parameters[i], arguments[i])) return false;
  }
  return parameters.size() == arguments.size();
}

}  // namespace

TypeDefinition::TypeDefinition(uint16_t script_class, ClassReference where)
    : ClassDefinitionObject(script_class, std::move(where)) {
  const ClassPlace type = where_.place();
  if (!type) return;
  ObThis* const s = where_.session();
  const QuietErrors quiet(s);  // while this lives, a class that can't be found raises no error
  data_type = type.is_enum() ? type.name() : ob_get_ancestor_system_class(s, type).name();
  const bool has_own_file = type.is_system() || is_primary(type);
  if (has_own_file) name = type.name();
  else name = ob_build_qual_sec_class_name(type.group->group_name(), type.name());  // FILE`CLASS
  if (is_hidden_from_scripts(type.name())) name.clear();
  library_name = ob_get_group_lib(s, type.group->id);
  category = type.is_enum() ? TypeCategory::enumerated : TypeCategory::class_or_structure;
  is_system = type.is_system();
  is_visual = descends_from(s, type, ids::type::graphicobject);
  is_structure = descends_from(s, type, ids::type::structure);
}

std::shared_ptr<ClassDefinition> TypeDefinition::data_type_class() const {
  const ClassPlace type = where_.place();
  if (!type.is_object()) return {};
  return where_.context()->describe_class(ob_get_ancestor_system_class(where_.session(), type));
}

SimpleTypeDefinition::SimpleTypeDefinition(ObThis* s, uint16_t type, uint16_t group)
    : TypeDefinition(ids::type::simpletypedefinition, {}) {
  data_type = u"[No Type]";
  if (type == type_void) return;
  data_type = ot_get_class_name(s, type);
  name = data_type;
  library_name = ob_get_group_lib(s, group);
  is_variable_length = type == type_string || type == type_blob || type == type_any;
  is_system = false;
}

EnumerationItemDefinition::EnumerationItemDefinition(std::u16string_view name, uint32_t value)
    : ClassDefinitionObject(ids::type::enumerationitemdefinition, {}), name(name), value(value) {}

EnumerationDefinition::EnumerationDefinition(ClassReference where)
    : TypeDefinition(ids::type::enumerationdefinition, std::move(where)) {
  const ClassPlace type = where_.place();
  if (!type) return;
  std::vector<EnumValueInfo> values = ob_get_enum_info(where_.session(), type.handle());
  std::ranges::stable_sort(values, {}, &EnumValueInfo::value);
  for (const EnumValueInfo& one : values)
    items.push_back(std::make_shared<EnumerationItemDefinition>(one.name, uint32_t(one.value)));
}

// ---- Classes

ClassDefinition::ClassDefinition(ClassReference where) : TypeDefinition(ids::type::classdefinition, std::move(where)) {
  const ClassPlace type = where_.place();
  lists_ = type ? where_.context()->lists_of(type) : std::make_shared<ClassLists>();
  is_autoinstantiate = type && type.entry->descriptor.autoinstantiate();
}

std::shared_ptr<ClassDefinition> ClassDefinition::ancestor() const {
  const ClassPlace type = where_.place();
  if (type && !lists_->ancestor)
    lists_->ancestor = where_.context()->describe_class(ob_get_parent_class(where_.session(), type));
  return lists_->ancestor;
}

std::shared_ptr<ClassDefinition> ClassDefinition::parent_class() const {
  const ClassPlace type = where_.place();
  if (type && !lists_->parent)
    lists_->parent = where_.context()->describe_class(ob_get_within_class(where_.session(), type));
  return lists_->parent;
}

// The list has the fields of the class and of its ancestors, except for private objects of an ancestor. The main class
// of a file also has the file's variables.
const List<VariableDefinition>& ClassDefinition::variables() const {
  if (lists_->variables) return *lists_->variables;
  List<VariableDefinition>& list = lists_->variables.emplace();
  const ClassPlace type = where_.place();
  if (!type) return list;
  const QuietErrors quiet(where_.session());
  for (const FieldInfo& field : ob_get_type_field_info(where_.session(), type)) {
    const bool has_type = field.entry->node.type != no_class;
    if (is_hidden_from_scripts(field.name) || !has_type) continue;
    // A field that is no variable is an object within the class, such as a control.
    const bool is_variable = field.entry->node.flags & flag_variable;
    const bool is_private_object = !is_variable && field.access() == access_private;
    if (is_private_object && field.owner != type) continue;
    list.push_back(std::make_shared<VariableDefinition>(ClassReference(where_.context(), field.owner),
                                                        VariableKind::instance, field.owner.entry->fields,
                                                        *field.entry));
    // A descendant may have declared the field again, with another first value.
    if (field.value != field.entry) list.back()->redeclare({where_.context(), field.value_owner}, *field.value);
  }
  if (is_primary(type)) add_group_variables(where_, type, list);
  return list;
}

// The functions come first, then the events, both in the order of declaration. If a descendant declares a routine
// again, the new one takes the old one's place in the list.
const List<ScriptDefinition>& ClassDefinition::scripts() const {
  if (lists_->scripts) return *lists_->scripts;
  List<ScriptDefinition>& list = lists_->scripts.emplace();
  const ClassPlace type = where_.place();
  if (!type) return list;
  std::map<uint16_t, size_t> place_of_slot;
  for (const RoutineFilter sort : {RoutineFilter::functions, RoutineFilter::events}) {
    for (const PrototypePlace& one : ob_get_type_proto_names(where_.session(), type, sort)) {
      if (!one || one.slot == no_entry) continue;
      const auto [known, first] = place_of_slot.try_emplace(one.slot, list.size());
      if (first) list.emplace_back();
      list[known->second] = std::make_shared<ScriptDefinition>(where_.context(), one, type);
    }
  }
  return list;
}

// The list has the classes within this class, then the structures of its file, then the classes within its ancestors.
// It ends before the first ancestor that is built in, or that lies in the same file as the class which descends from
// it.
const List<ClassDefinition>& ClassDefinition::nested_classes() const {
  if (lists_->nested) return *lists_->nested;
  List<ClassDefinition>& list = lists_->nested.emplace();
  const ClassPlace type = where_.place();
  if (!type || type.is_system()) return list;
  ObThis* const s = where_.session();
  TypeInfoContext& context = *where_.context();
  const QuietErrors quiet(s);
  add_classes_within(context, type, list);
  if (is_primary(type)) {
    const ClassPlace structure = class_place(s, s->typedef_group, ids::type::structure);
    for (const ClassPlace& local : ob_get_classes_within_group(s, *type.group, /*ancestor=*/structure))
      if (local != type && ob_get_within_class(s, local) != type) list.push_back(context.describe_class(local));
  }
  const OB_GROUP_DATA* group_of_descendant = type.group;
  for (const ClassPlace& above : ancestors_of(s, type)) {
    if (above.is_system() || above.group == group_of_descendant) break;
    group_of_descendant = above.group;
    add_classes_within(context, above, list);
  }
  return list;
}

// The types must be the same; types that could be converted don't count.
std::shared_ptr<ScriptDefinition> ClassDefinition::FindMatchingFunction(std::u16string_view script_name,
                                                                        std::span<const std::u16string> texts) const {
  const ClassPlace type = where_.place();
  if (!type) return {};
  const QuietErrors quiet(where_.session());
  std::vector<WantedArgument> arguments;
  for (const std::u16string& text : texts) {
    std::optional<WantedArgument> argument = read_argument(where_.session(), *type.group, text);
    if (!argument) return {};
    arguments.push_back(std::move(*argument));
  }
  for (const auto& script : scripts())
    if (same_name(script->name, script_name) && takes(script->arguments(), arguments)) return script;
  return {};
}

std::u16string ClassDefinition::binary_text() const {
  const ClassPlace type = where_.place();
  if (!type) return {};
  const std::vector<uint8_t> bytes = read_entry_beside(where_.session(), type.group->id, name + u".bin");
  return decode({reinterpret_cast<const char*>(bytes.data()), bytes.size()}, Encoding::utf16le);
}

}  // namespace kx::inspect

// The functions and properties of the script classes that describe classes, such as classdefinition. Each of them only
// passes on what the native definition behind the script object tells. An object without a definition answers null.
#include <functional>

#include "features/inspect/reflection/definitions.h"
#include "runtime/sysfuncs/arguments.h"
#include "runtime/typedef/ids/enums.h"
#include "runtime/typedef/ids/types.h"

namespace kx {

using namespace inspect;

namespace {

// ---- What a definition tells, as a script's value

OBDATA value_of(ObThis*, bool value) { return node_boolean(value); }
OBDATA value_of(ObThis*, int32_t value) { return node_long(value); }
OBDATA value_of(ObThis*, uint32_t value) { return node_ulong(value); }
OBDATA value_of(ObThis* s, const std::u16string& text) { return node_string(s, text); }
OBDATA value_of(ObThis* s, TypeCategory value) { return enumerated(s, ids::type::typecategory, uint16_t(value)); }
OBDATA value_of(ObThis* s, VariableKind value) { return enumerated(s, ids::type::variablekind, uint16_t(value)); }
OBDATA value_of(ObThis* s, Access value) { return enumerated(s, ids::type::varaccess, uint16_t(value)); }
OBDATA value_of(ObThis* s, Convention value) { return enumerated(s, ids::type::argcallingconvention, uint16_t(value)); }
OBDATA value_of(ObThis* s, Cardinality value) {
  return enumerated(s, ids::type::variablecardinalitytype, uint16_t(value));
}

template <class Value>
OBDATA value_of(ObThis* s, const std::optional<Value>& value) {
  if (!value) return as_null(value_of(s, Value()));
  return value_of(s, *value);
}

// The script class for a kind of definition. Definitions of types share one script class, except for definitions of
// classes.
template <class Definition>
constexpr uint16_t script_class = ids::type::typedefinition;
template <>
constexpr uint16_t script_class<ClassDefinition> = ids::type::classdefinition;
template <>
constexpr uint16_t script_class<ScriptDefinition> = ids::type::scriptdefinition;
template <>
constexpr uint16_t script_class<VariableDefinition> = ids::type::variabledefinition;
template <>
constexpr uint16_t script_class<VariableCardinalityDefinition> = ids::type::variablecardinalitydefinition;
template <>
constexpr uint16_t script_class<ArrayBoundsDefinition> = ids::type::arraybounds;
template <>
constexpr uint16_t script_class<EnumerationItemDefinition> = ids::type::enumerationitemdefinition;

template <class Definition>
OBDATA value_of(ObThis* s, const std::shared_ptr<Definition>& definition) {
  OB_OBJECT_BASE* object = nullptr;
  if (definition) object = definition->getInstance(s);
  return object_value(s, script_class<Definition>, object);
}

template <class Definition>
OBDATA value_of(ObThis* s, const List<Definition>& list) {
  ScriptArray* const array = new_list(s, script_class<Definition>, list.size());
  if (array)
    for (size_t i = 0; i < list.size(); ++i) set_item(s, *array, i, list[i]->getInstance(s));
  return node_array(array, script_class<Definition>, s->typedef_group_id);
}

// Null of the script's type for a Value, or an empty list. The pointer only chooses between the two functions.
template <class Value>
OBDATA null_of(ObThis* s, const Value*) {
  return as_null(value_of(s, Value()));
}
template <class Definition>
OBDATA null_of(ObThis* s, const List<Definition>*) {
  return node_array(nullptr, script_class<Definition>, s->typedef_group_id);
}

// ---- The kinds of natives. `member` is the field or function of a definition whose value a native passes on.

template <class Definition, class Member>
int32_t tell(ObThis* s, Member Definition::*member) {
  using Value = std::remove_cvref_t<std::invoke_result_t<decltype(member), Definition&>>;
  const auto self = native_of_this<Definition>(s);
  if (!self) return answer(s, null_of(s, static_cast<Value*>(nullptr)));
  return answer(s, value_of(s, std::invoke(member, *self)));
}

// What scripts get for an item that the list doesn't have: null, or an object variable that is empty but not null.
enum class Beyond { null, empty };

// Answers an item of a list. The machine passes the number of subscripts, 1 if the script is right, and an array with
// them.
template <class Definition, class Member>
int32_t tell_item(ObThis* s, uint32_t count, Member Definition::*member, Beyond beyond) {
  using Item = typename std::remove_cvref_t<std::invoke_result_t<decltype(member), Definition&>>::value_type;
  Arguments in(s, count);
  const int32_t dimensions = in.whole();
  const auto self = native_of_this<Definition>(s);
  OBDATA nothing = value_of(s, Item());
  if (!self || in.null) return answer(s, nothing);
  const OBDATA subscripts = in.any();
  const ScriptArray* const given = subscripts.is_array() ? subscripts.array : nullptr;
  const bool has_subscript = given && given->count;
  // Subscripts count from 1; 0 becomes the largest number, which no list has. With none or several subscripts, the
  // script gets the first item.
  uint32_t index = 0;
  if (dimensions == 1 && has_subscript) index = ot_get_ulong_value(*given->at(0)) - 1;

  const auto& list = std::invoke(member, *self);
  if (index < list.size()) return answer(s, value_of(s, list[index]));
  if (beyond == Beyond::empty) nothing.flags &= uint16_t(~flag_null);
  return answer(s, nothing);
}

// Answers a bound of a list, or null without one. Lists have one dimension; `of_other` is the answer for any other.
int32_t tell_bound(ObThis* s, uint32_t count, std::optional<int32_t> bound, int32_t of_other = -1) {
  Arguments in(s, count);
  int32_t dimension = 1;
  if (count) dimension = in.whole();
  if (!bound) in.null = true;
  if (dimension != 1) return in.answer(node_long(of_other));
  return in.answer(node_long(bound.value_or(0)));
}

// How many items the list has; nothing when the script object has no definition.
template <class Definition, class Member>
std::optional<int32_t> length(ObThis* s, Member Definition::*member) {
  const auto self = native_of_this<Definition>(s);
  if (!self) return {};
  return int32_t(std::invoke(member, *self).size());
}

// The items of an array of strings; nothing when it or one of them is null.
std::optional<std::vector<std::u16string>> texts_of(const OBDATA& list) {
  if (!list.is_array() || list.is_null()) return {};
  std::vector<std::u16string> texts;
  if (!list.array) return texts;
  for (uint32_t i = 0; i < list.array->count; ++i) {
    const OBDATA& item = *list.array->at(i);
    if (item.is_null()) return {};
    texts.push_back(ot_get_string_value(item));
  }
  return texts;
}

// (name [, libraries]): finds a definition by its name.
template <class Definition>
int32_t find(ObThis* s, uint32_t count,
             std::shared_ptr<Definition> (*finder)(ObThis*, std::u16string_view, Libraries)) {
  Arguments in(s, count);
  const std::u16string_view name = in.text();
  std::optional<std::vector<std::u16string>> libraries = std::vector<std::u16string>();
  if (in.more()) libraries = texts_of(in.any());
  std::shared_ptr<Definition> found;
  if (!in.null && libraries) found = finder(s, name, *libraries);
  return answer(s, value_of(s, found));
}

}  // namespace

// ---- Finding

int32_t fnFindClass(ObThis* s, uint32_t count) { return find(s, count, find_class_definition); }
int32_t fnFindType(ObThis* s, uint32_t count) { return find(s, count, find_type_definition); }
int32_t fnFindFunctionDefinition(ObThis* s, uint32_t count) { return find(s, count, find_function_definition); }

int32_t FluxObject_getClassDefinition(ObThis* s, uint32_t) {
  return answer(s, value_of(s, class_definition_of(s, ob_get_obinst_class_hndl(ot_get_curr_obinst_expr(s)))));
}

int32_t ClassDefinitionObject_destroyObject(ObThis* s, uint32_t) {
  NativeObject_Set(s, ot_get_curr_obinst_expr(s), nullptr);
  ot_no_return_val(s);
  return 1;
}

int32_t ClassDef_FindMatchingFunction(ObThis* s, uint32_t count) {
  Arguments in(s, count);
  const std::u16string_view name = in.text();
  const auto arguments = texts_of(in.any());
  const auto self = native_of_this<ClassDefinition>(s);
  std::shared_ptr<ScriptDefinition> found;
  if (self && !in.null && arguments) found = self->FindMatchingFunction(name, *arguments);
  return answer(s, value_of(s, found));
}

// ---- Properties: TELLS hands on a member, ITEM an item of a list, UPPER the number of its items.

// clang-format off
#define TELLS(native, member) int32_t native(ObThis* s, uint32_t) { return tell(s, &member); }
#define ITEM(native, member, beyond) \
  int32_t native(ObThis* s, uint32_t count) { return tell_item(s, count, &member, Beyond::beyond); }
#define UPPER(native, member) \
  int32_t native(ObThis* s, uint32_t count) { return tell_bound(s, count, length(s, &member)); }

TELLS(TypeDefinition_GetName,              TypeDefinition::name)
TELLS(TypeDefinition_GetLibraryName,       TypeDefinition::library_name)
TELLS(TypeDefinition_GetDataTypeOf,        TypeDefinition::data_type)
TELLS(TypeDefinition_GetClassType,         TypeDefinition::data_type_class)
TELLS(TypeDefinition_GetCategory,          TypeDefinition::category)
TELLS(TypeDefinition_GetIsVariableLength,  TypeDefinition::is_variable_length)
TELLS(TypeDefinition_GetIsSystemType,      TypeDefinition::is_system)
TELLS(TypeDefinition_GetIsVisualType,      TypeDefinition::is_visual)
TELLS(TypeDefinition_GetIsStructure,       TypeDefinition::is_structure)

TELLS(ClassDef_GetAncestor,                ClassDefinition::ancestor)
TELLS(ClassDef_GetWithInClass,             ClassDefinition::parent_class)
TELLS(ClassDef_GetIsAutoinstantiate,       ClassDefinition::is_autoinstantiate)
TELLS(ClassDef_GetRoutineList,             ClassDefinition::scripts)
ITEM(ClassDef_GetRoutine,                  ClassDefinition::scripts, empty)
TELLS(ClassDef_GetNestedClassList,         ClassDefinition::nested_classes)
ITEM(ClassDef_GetNestedClass,              ClassDefinition::nested_classes, empty)
UPPER(ClassDef_GetNumNstClasses,           ClassDefinition::nested_classes)
TELLS(ClassDef_GetVariableList,            ClassDefinition::variables)
ITEM(ClassDef_GetVariable,                 ClassDefinition::variables, empty)

TELLS(ScriptDef_GetName,                   ScriptDefinition::name)
TELLS(ScriptDef_GetSource,                 ScriptDefinition::source)
TELLS(ScriptDef_GetIsScripted,             ScriptDefinition::is_scripted)
TELLS(ScriptDef_GetIsLocallyScripted,      ScriptDefinition::is_locally_scripted)
TELLS(ScriptDef_GetIsLocallyDefined,       ScriptDefinition::is_locally_defined)
TELLS(ScriptDef_GetExternalUserFunction,   ScriptDefinition::external_library)
TELLS(ScriptDef_GetSystemFunction,         ScriptDefinition::system_library)
TELLS(ScriptDef_GetIsRPCFunction,          ScriptDefinition::is_rpc)
TELLS(ScriptDef_GetAliasName,              ScriptDefinition::alias)
TELLS(ScriptDef_GetEventIdName,            ScriptDefinition::event_id_name)
TELLS(ScriptDef_GetEventId,                ScriptDefinition::event_id)
TELLS(ScriptDef_GetIsExternalEvent,        ScriptDefinition::is_external_event)
TELLS(ScriptDef_GetAccess,                 ScriptDefinition::access)
TELLS(ScriptDef_GetArgumentList,           ScriptDefinition::arguments)
ITEM(ScriptDef_GetArgument,                ScriptDefinition::arguments, null)
UPPER(ScriptDef_ArgsUpperBound,            ScriptDefinition::arguments)
TELLS(ScriptDef_GetLocalVariableList,      ScriptDefinition::local_variables)
ITEM(ScriptDef_GetLocalVariable,           ScriptDefinition::local_variables, null)
UPPER(ScriptDef_LocsUpperBound,            ScriptDefinition::local_variables)

TELLS(VariableDef_GetName,                 VariableDefinition::name)
TELLS(VariableDef_GetTypeInfo,             VariableDefinition::type)
TELLS(VariableDef_GetCardinality,          VariableDefinition::cardinality)
TELLS(VariableDef_GetOverridesAncestorValue, VariableDefinition::overrides_ancestor_value)
TELLS(VariableDef_GetReadAccess,           VariableDefinition::read_access)
TELLS(VariableDef_GetWriteAccess,          VariableDefinition::write_access)
TELLS(VariableDef_GetIsConstant,           VariableDefinition::is_constant)
TELLS(VariableDef_GetArgumentKind,         VariableDefinition::convention)
TELLS(VariableDef_GetKind,                 VariableDefinition::kind)
TELLS(VariableDef_GetIsUserDefined,        VariableDefinition::is_user_defined)
TELLS(VariableDef_GetIsControl,            VariableDefinition::is_control)
// No property has the last one, which can only be called by its name.
TELLS(VariableDef_GetIsLocallyDefined,     VariableDefinition::has_application_class)  // despite the native's name

TELLS(VariableCardinalityDef_GetCardinality, VariableCardinalityDefinition::cardinality)
TELLS(VariableCardinalityDef_GetArrayDefns,  VariableCardinalityDefinition::bounds)
ITEM(VariableCardinalityDef_GetArrayDefn,    VariableCardinalityDefinition::bounds, null)
TELLS(ArrayBounds_getLowerbound,           ArrayBoundsDefinition::lower)
TELLS(ArrayBounds_getUpperbound,           ArrayBoundsDefinition::upper)

TELLS(EnumerationDefinition_GetEnumerationList, EnumerationDefinition::items)
ITEM(EnumerationDefinition_GetEnumeration,      EnumerationDefinition::items, null)
UPPER(EnumerationDefinition_EnumUpperBound,     EnumerationDefinition::items)
TELLS(EnumerationItemDefinition_getName,   EnumerationItemDefinition::name)
TELLS(EnumerationItemDefinition_getValue,  EnumerationItemDefinition::value)
// clang-format on

int32_t fn1DLowerBound(ObThis* s, uint32_t count) { return tell_bound(s, count, /*bound=*/1); }

int32_t ClassDef_GetNumScripts(ObThis* s, uint32_t count) {
  // Without a definition, this list has the bound -1, while the others have null.
  return tell_bound(s, count, length(s, &ClassDefinition::scripts).value_or(-1));
}

int32_t ClassDef_GetNumVariables(ObThis* s, uint32_t count) {
  return tell_bound(s, count, length(s, &ClassDefinition::variables), /*of_other=*/0);
}

int32_t VariableCardinalityDef_UpperBound(ObThis* s, uint32_t count) {
  const auto self = native_of_this<VariableCardinalityDefinition>(s);
  return tell_bound(s, count, self ? std::optional(self->dimensions()) : std::nullopt);
}

int32_t ScriptDef_GetKind(ObThis* s, uint32_t) {
  using namespace ids::scriptkind;
  const auto self = native_of_this<ScriptDefinition>(s);
  if (!self) return answer(s, as_null(enumerated(s, ids::type::scriptkind, scriptevent)));
  return answer(s, enumerated(s, ids::type::scriptkind, self->is_event ? scriptevent : scriptfunction));
}

int32_t ScriptDef_GetReturnType(ObThis* s, uint32_t) {
  const auto self = native_of_this<ScriptDefinition>(s);
  std::shared_ptr<TypeDefinition> found;
  if (self) found = self->return_type();
  OBDATA type = value_of(s, found);
  type.flags &= uint16_t(~flag_null);  // without an object it is an empty variable
  return answer(s, type);
}

int32_t VariableDef_GetInitialValue(ObThis* s, uint32_t) {
  const auto self = native_of_this<VariableDefinition>(s);
  if (!self) return answer(s, node_null(type_any));
  return answer(s, self->initial_value(s));
}

}  // namespace kx

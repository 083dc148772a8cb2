// Descriptions of types, scripts and variables, for scripts (natives.cpp) and for native code. A definition has plain
// facts as fields. Functions lead to further definitions, which are made when they are first asked for, and then kept.
// Only the session's thread may use a definition. After the end of the run its fields stay, and its functions find
// nothing more.
//
// Each definition comes from a context: a list of libraries in which names are looked up (context.h).
#pragma once
#include <optional>
#include <string>
#include <vector>

#include "features/inspect/binding.h"
#include "runtime/classes/declare.h"
#include "runtime/classes/properties.h"

namespace kx::inspect {

class TypeInfoContext;
struct ClassLists;
class ClassDefinition;
class ScriptDefinition;
class VariableDefinition;

template <class Definition>
using List = std::vector<std::shared_ptr<Definition>>;

// These have the values of the script language's enumerations.
enum class TypeCategory : uint16_t { simple, enumerated, class_or_structure };
enum class VariableKind : uint16_t { global, shared, instance, argument, local };
enum class Access : uint16_t { is_private, is_public, is_protected, is_system };
enum class Convention : uint16_t { by_reference, by_value, readonly, open_list };
enum class Cardinality : uint16_t { scalar, unbounded, bounded };

// A class or enumeration as the session of a context knows it. The reference keeps its group in memory.
class ClassReference {
 public:
  ClassReference() = default;
  ClassReference(std::shared_ptr<TypeInfoContext>, const ClassPlace&);

  ObThis* session() const;  // null when the run has ended
  // Empty when the run has ended, or when the session has another version of the class by now.
  ClassPlace place() const;
  const std::shared_ptr<TypeInfoContext>& context() const { return context_; }
  PropertySet properties(PropertyOwner) const;  // texts that tools have attached: see runtime/classes/properties.h

 private:
  std::shared_ptr<TypeInfoContext> context_;
  std::shared_ptr<OB_GROUP_DATA> share_;
  ClassPlace place_;
};

// What all definitions have in common: the class that they describe or belong to, and their script object.
class ClassDefinitionObject : public ObNativeObject, public std::enable_shared_from_this<ClassDefinitionObject> {
 public:
  // The script object that stands for this definition, which is made when there is none. Null after an error. As long
  // as that object lives, nobody can change the file of the class.
  OB_OBJECT_BASE* getInstance(ObThis*);
  void unbound(ObThis*) override;

 protected:
  ClassDefinitionObject(uint16_t script_class, ClassReference where)
      : where_(std::move(where)), script_class_(script_class) {}
  const ClassReference where_;  // the class that is described, or that declares what is described

 private:
  const uint16_t script_class_;
  OB_OBJECT_BASE* instance_ = nullptr;
  uint16_t locked_group_ = no_group;  // the group whose file is locked as long as `instance_` lives
};

// ---- Types

// What is known of any type: a simple one, an enumeration, a class or a structure.
class TypeDefinition : public ClassDefinitionObject {
 public:
  std::u16string name;  // OUTER`INNER for a class in the file of another class
  // Empty: this stands for a missing type, for example of a function without a result.
  std::optional<std::u16string> library_name;
  std::u16string data_type;  // of a class: its first built-in ancestor
  TypeCategory category = TypeCategory::simple;
  bool is_variable_length = false;
  bool is_visual = false;
  bool is_structure = false;
  std::optional<bool> is_system;  // whether it is a built-in class or enumeration; empty when `library_name` is

  // The class that `data_type` names; null unless the type is a class.
  std::shared_ptr<ClassDefinition> data_type_class() const;

 protected:
  TypeDefinition(uint16_t script_class, ClassReference);
};

class SimpleTypeDefinition final : public TypeDefinition {
 public:
  // `group` mentions the type, and its library becomes `library_name`. type_void: no type.
  SimpleTypeDefinition(ObThis*, uint16_t type, uint16_t group);
};

class EnumerationItemDefinition final : public ClassDefinitionObject {
 public:
  EnumerationItemDefinition(std::u16string_view name, uint32_t value);
  const std::u16string name;
  const uint32_t value;
};

class EnumerationDefinition final : public TypeDefinition {
 public:
  explicit EnumerationDefinition(ClassReference);
  List<EnumerationItemDefinition> items;  // in the order of their values
};

class ClassDefinition final : public TypeDefinition {
 public:
  explicit ClassDefinition(ClassReference);

  bool is_autoinstantiate = false;
  std::shared_ptr<ClassDefinition> ancestor() const;
  std::shared_ptr<ClassDefinition> parent_class() const;  // the class around this one, such as a control's window
  // All definitions of a class share these lists.
  const List<VariableDefinition>& variables() const;
  const List<ScriptDefinition>& scripts() const;  // functions, then events
  const List<ClassDefinition>& nested_classes() const;
  // Arguments are written as "ref string", "long[2 to 5, 3]".
  std::shared_ptr<ScriptDefinition> FindMatchingFunction(std::u16string_view name,
                                                         std::span<const std::u16string> arguments) const;
  std::u16string binary_text() const;  // the text of the entry NAME.bin, which the library has beside the class
  PropertySet properties() const { return where_.properties({}); }

 private:
  std::shared_ptr<ClassLists> lists_;
};

// ---- Scripts

// A function or event of a class.
class ScriptDefinition final : public ClassDefinitionObject {
 public:
  // `inspected` is the class whose scripts are listed. It can have inherited this one.
  ScriptDefinition(const std::shared_ptr<TypeInfoContext>&, const PrototypePlace&, const ClassPlace& inspected);

  std::u16string name;
  std::u16string alias;  // for an external function or a native: its name in its library
  std::u16string event_id_name;
  std::u16string signature;
  std::u16string external_library;  // of an external function
  std::u16string system_library;    // of a native
  Access access = Access::is_public;
  int32_t event_id = -1;  // the number of the system event that runs this event; -1: none
  uint16_t slot = no_entry;
  uint8_t exception_count = 0;
  bool is_event = false;
  bool is_rpc = false;
  bool is_external_event = false;    // an event of an outside object
  bool is_scripted = true;           // false: an event for which neither the class nor an ancestor has a script
  bool is_locally_scripted = false;  // the inspected class has a script of its own
  bool is_locally_defined = true;    // the inspected class declares the event

  std::u16string source() const;  // empty in a library without sources
  std::shared_ptr<TypeDefinition> return_type();
  const List<VariableDefinition>& arguments();
  const List<VariableDefinition>& local_variables();
  PropertySet properties() const { return where_.properties({PropertyOwner::routine, slot}); }

 private:
  const OB_PROTOTYPE* prototype() const;  // null when the class is gone
  const Routine* routine() const;

  const uint16_t index_;  // the number of the prototype in the class
  std::shared_ptr<TypeDefinition> return_type_;
  std::optional<List<VariableDefinition>> arguments_;
  std::optional<List<VariableDefinition>> locals_;
};

// ---- Variables

class ArrayBoundsDefinition final : public ClassDefinitionObject {
 public:
  explicit ArrayBoundsDefinition(ArrayBound);
  int32_t lower;
  int32_t upper;
};

class VariableCardinalityDefinition final : public ClassDefinitionObject {
 public:
  explicit VariableCardinalityDefinition(const std::optional<ArrayBounds>&);
  Cardinality cardinality = Cardinality::scalar;
  List<ArrayBoundsDefinition> bounds;  // an unbounded array has one, from 0 to 0
  int32_t dimensions() const { return cardinality == Cardinality::scalar ? -1 : int32_t(bounds.size()); }
};

class VariableDefinition final : public ClassDefinitionObject {
 public:
  // A field of the class, a variable of its file, or a local variable of one of its scripts.
  VariableDefinition(ClassReference, VariableKind, const SymbolTable&, const LookupEntry&);
  // An argument of the class's routine in that slot.
  VariableDefinition(ClassReference, std::u16string_view name, const Parameter&, uint16_t slot, uint32_t index);
  // Is called when the descendant `by` gives the variable another first value.
  void redeclare(ClassReference by, const LookupEntry&);

  std::u16string name;
  VariableKind kind;
  Access read_access = Access::is_public;
  Access write_access = Access::is_public;
  Convention convention = Convention::by_reference;
  bool is_constant = false;
  bool is_control = false;      // it holds a control, or another object that can be seen
  bool is_user_defined = true;  // no built-in class declares it
  bool overrides_ancestor_value = false;
  bool has_application_class = false;  // the type of this field is a class of the application, not a built-in one
  std::optional<ArrayBounds> declared_bounds;

  std::shared_ptr<TypeDefinition> type();  // null when its class can't be found
  std::shared_ptr<VariableCardinalityDefinition> cardinality();
  // A value that belongs to the given session. For arguments, local variables, arrays and properties it is a null of
  // type any.
  OBDATA initial_value(ObThis*) const;
  PropertySet properties() const { return property_owner_ ? where_.properties(*property_owner_) : PropertySet(); }
  // Whether the variable has that class; without a class, whether it has that simple type.
  bool has_type(uint16_t simple, const ClassPlace&) const;

 private:
  uint16_t type_id_ = type_void;  // a number that means something only in the group that declares the variable
  std::optional<PropertyOwner> property_owner_;
  ClassReference value_owner_;          // the class that gives the variable its first value
  std::optional<OBDATA> stored_value_;  // the first value, as that class has it
  std::shared_ptr<TypeDefinition> type_;
  std::shared_ptr<VariableCardinalityDefinition> cardinality_;
};

// ---- Finding definitions by name: along the session's own library list, or along the given one. Null when there is no
// such definition.

using Libraries = std::span<const std::u16string>;
std::shared_ptr<ClassDefinition> find_class_definition(ObThis*, std::u16string_view name, Libraries = {});
std::shared_ptr<TypeDefinition> find_type_definition(ObThis*, std::u16string_view name, Libraries = {});
std::shared_ptr<ScriptDefinition> find_function_definition(ObThis*, std::u16string_view name, Libraries = {});
std::shared_ptr<ClassDefinition> class_definition_of(ObThis*, const ClassPlace&);

}  // namespace kx::inspect

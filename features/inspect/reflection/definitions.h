// Descriptions of types, scripts and variables, for scripts (natives.cpp) and for native code. What is plain stands in
// fields; what leads to further definitions is a function, and kept once it has been asked for. A definition belongs
// to its session's thread. After the end of the run its fields stay, and its functions find nothing more.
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

// A class or enumeration in the session that a context looks through. It keeps the group in memory.
class ClassReference {
 public:
  ClassReference() = default;
  ClassReference(std::shared_ptr<TypeInfoContext>, const ClassPlace&);

  ObThis* session() const;   // null when the run has ended
  ClassPlace place() const;  // none then, and when the session has another version of the class by now
  const std::shared_ptr<TypeInfoContext>& context() const { return context_; }
  PropertySet properties(PropertyOwner) const;

 private:
  std::shared_ptr<TypeInfoContext> context_;
  std::shared_ptr<OB_GROUP_DATA> share_;
  ClassPlace place_;
};

class ClassDefinitionObject : public ObNativeObject, public std::enable_shared_from_this<ClassDefinitionObject> {
 public:
  // The script object that stands for it, made when there is none; null after an error. The described class stays
  // loaded as long as that object lives.
  OB_OBJECT_BASE* getInstance(ObThis*);
  void unbound(ObThis*) override;

 protected:
  ClassDefinitionObject(uint16_t script_class, ClassReference where)
      : where_(std::move(where)), script_class_(script_class) {}
  const ClassReference where_;  // the class that it is, or that declares it

 private:
  const uint16_t script_class_;
  OB_OBJECT_BASE* instance_ = nullptr;
  uint16_t locked_group_ = no_group;
};

// ---- Types

class TypeDefinition : public ClassDefinitionObject {
 public:
  std::u16string name;                         // OUTER`INNER for a class within another one's file
  std::optional<std::u16string> library_name;  // none: it stands for no type
  std::u16string data_type;                    // of a class: its first built-in ancestor
  TypeCategory category = TypeCategory::simple;
  bool is_variable_length = false;
  bool is_visual = false;
  bool is_structure = false;
  std::optional<bool> is_system;

  std::shared_ptr<ClassDefinition> data_type_class() const;  // null unless it is a class

 protected:
  TypeDefinition(uint16_t script_class, ClassReference);
};

class SimpleTypeDefinition final : public TypeDefinition {
 public:
  SimpleTypeDefinition(ObThis*, uint16_t type, uint16_t group);  // type_void: no type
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
  List<EnumerationItemDefinition> items;  // by value
};

class ClassDefinition final : public TypeDefinition {
 public:
  explicit ClassDefinition(ClassReference);

  bool is_autoinstantiate = false;
  std::shared_ptr<ClassDefinition> ancestor() const;
  std::shared_ptr<ClassDefinition> parent_class() const;  // the one around it
  // All definitions of a class share these lists.
  const List<VariableDefinition>& variables() const;
  const List<ScriptDefinition>& scripts() const;  // functions, then events
  const List<ClassDefinition>& nested_classes() const;
  // Arguments are written as "ref string", "long[2 to 5, 3]".
  std::shared_ptr<ScriptDefinition> FindMatchingFunction(std::u16string_view name,
                                                         std::span<const std::u16string> arguments) const;
  std::u16string binary_text() const;  // of the entry NAME.bin beside it
  PropertySet properties() const { return where_.properties({}); }

 private:
  std::shared_ptr<ClassLists> lists_;
};

// ---- Scripts

class ScriptDefinition final : public ClassDefinitionObject {
 public:
  // As the class `inspected` has it.
  ScriptDefinition(const std::shared_ptr<TypeInfoContext>&, const PrototypePlace&, const ClassPlace& inspected);

  std::u16string name;
  std::u16string alias;
  std::u16string event_id_name;
  std::u16string signature;
  std::u16string external_library;  // of an external function
  std::u16string system_library;    // of a native
  Access access = Access::is_public;
  int32_t event_id = -1;
  uint16_t slot = 0xFFFF;
  uint8_t exception_count = 0;
  bool is_event = false;
  bool is_rpc = false;
  bool is_external_event = false;
  bool is_scripted = true;
  bool is_locally_scripted = false;
  bool is_locally_defined = true;

  std::u16string source() const;  // empty in a library without sources
  std::shared_ptr<TypeDefinition> return_type();
  const List<VariableDefinition>& arguments();
  const List<VariableDefinition>& local_variables();
  PropertySet properties() const { return where_.properties({PropertyOwner::routine, slot}); }

 private:
  const OB_PROTOTYPE* prototype() const;  // null when the class is gone
  const Routine* routine() const;

  const uint16_t index_;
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
  void redeclare(ClassReference by, const LookupEntry&);  // a descendant gives it another first value

  std::u16string name;
  VariableKind kind;
  Access read_access = Access::is_public;
  Access write_access = Access::is_public;
  Convention convention = Convention::by_reference;
  bool is_constant = false;
  bool is_control = false;
  bool is_user_defined = true;
  bool overrides_ancestor_value = false;
  bool has_application_class = false;  // of a field
  std::optional<ArrayBounds> declared_bounds;

  std::shared_ptr<TypeDefinition> type();  // null when its class can't be had
  std::shared_ptr<VariableCardinalityDefinition> cardinality();
  // A value of the given session, which owns it. A null any for arguments, local variables, arrays and properties.
  OBDATA initial_value(ObThis*) const;
  PropertySet properties() const { return property_owner_ ? where_.properties(*property_owner_) : PropertySet(); }
  // Whether it has that simple type, or else that class.
  bool has_type(uint16_t simple, const ClassPlace&) const;

 private:
  uint16_t type_id_ = type_void;  // as its group names it
  std::optional<PropertyOwner> property_owner_;
  ClassReference value_owner_;
  std::optional<OBDATA> stored_value_;
  std::shared_ptr<TypeDefinition> type_;
  std::shared_ptr<VariableCardinalityDefinition> cardinality_;
};

// ---- Finding them: along the session's own library list, or along the given one. Null when there is none.

using Libraries = std::span<const std::u16string>;
std::shared_ptr<ClassDefinition> find_class_definition(ObThis*, std::u16string_view name, Libraries = {});
std::shared_ptr<TypeDefinition> find_type_definition(ObThis*, std::u16string_view name, Libraries = {});
std::shared_ptr<ScriptDefinition> find_function_definition(ObThis*, std::u16string_view name, Libraries = {});
std::shared_ptr<ClassDefinition> class_definition_of(ObThis*, const ClassPlace&);

}  // namespace kx::inspect

// The classes that a session knows, as the group being compiled sees them. Answers are kept, since scripts use the same
// names over and over.
#pragma once
#include <string>
#include <unordered_map>
#include <unordered_set>

#include "compiler/check/names.h"
#include "runtime/classes/classes.h"
#include "runtime/objmgr/groups/loader.h"

namespace kx::compiler {

// Answers the compiler's questions about names while one group is compiled. Model, in names.h, explains the questions.
class GroupModel : public Model {
 public:
  GroupModel(ObThis* session, OB_GROUP_DATA& group, NameTable& names, Arena& arena)
      : s_(session), group_(group), names_(names), arena_(arena) {}

  // The class whose scripts are compiled next. Classes must have their slots by then.
  void set_self(const ClassPlace&);
  // Forgets what was found, since more has been declared.
  void forget();
  // The groups whose classes have been looked at. When one of these declares something else, the answers may differ.
  const std::unordered_set<uint16_t>& consulted() const { return consulted_; }
  const std::unordered_set<std::u16string>& constants_from() const { return constants_from_; }

  Type type_of(const ClassPlace&) const;
  // The type for a type code, or for the number that the group has for a class.
  Type type_of(const OB_GROUP_DATA&, uint16_t id) const;
  ClassPlace place(const Type&) const;
  // The type of a variable or field in a table of the group.
  Type variable_type(const OB_GROUP_DATA&, const SymbolTable&, const LookupEntry&);
  // A function or event with its parameters and result, as the syntax tree refers to it.
  const Target* target(const PrototypePlace&);

  Type self() override { return type_of(self_); }
  Type object() override { return has_object_ ? self() : Type(type_void); }  // global functions have no `this`
  std::optional<Type> find_class(Name) override;
  std::u16string class_name(const Type&) override;
  uint16_t local_id(const Type&) override;
  Type ancestor(const Type&) override;
  Type enclosing(const Type&) override;
  bool descends(const Type& type, const Type& from) override;
  const Constant* find_value(Name, const Type* of) override;
  const Field* find_field(const Type&, Name) override;
  std::vector<Type> structure_fields(const Type&) override;
  std::optional<SharedVariable> find_shared(Name) override;
  std::optional<SharedVariable> find_global(Name) override;
  std::optional<SharedVariable> find_object_variable(Name) override;
  Found find_routine(const Type&, Name, std::span<const GivenArgument>, bool event) override;
  Found find_ignoring_access(const Type&, Name, std::span<const GivenArgument>) override;
  std::vector<const Target*> routines_named(const Type&, Name, bool event) override;
  Type inner_with(const Type&, Name, bool event) override;
  Found find_function(Name, std::span<const GivenArgument>) override;
  Type system_functions() override;
  uint32_t next_identity() override;

 private:
  const Constant* constant(const OB_GROUP_DATA&, const OBDATA& value, const Type&);
  Type with_bounds(Type, const std::optional<ArrayBounds>&);
  void note_use_of(const ClassPlace&) const;
  enum class Made : uint8_t { by_declaration, for_object };  // how a variable has come about
  static Made made_as(const LookupEntry& variable);
  std::optional<SharedVariable> own_variable(Name, Made);
  std::optional<SharedVariable> outside_variable(Name, Made);
  // `user` is the class whose script calls. Without a user everything is accessible.
  Found search(const ClassPlace&, Name, bool event, std::span<const GivenArgument>, const ClassPlace& user);
  void name_functions(Field&, const FieldPlace&);
  const Target* outside_function(const PrototypePlace&, Name);

  ObThis* s_;
  OB_GROUP_DATA& group_;
  NameTable& names_;
  Arena& arena_;
  ClassPlace self_;
  bool has_object_ = false;
  mutable std::unordered_set<uint16_t> consulted_;
  mutable uint16_t last_consulted_ = no_group;
  std::unordered_set<std::u16string> constants_from_;
  uint32_t declared_ = 0;  // how many cursors and procedures have got their identity
  std::unordered_map<Name, std::optional<Type>> classes_;
  std::unordered_map<uint64_t, uint16_t> local_ids_;      // by group and class id
  std::unordered_map<std::string, const Field*> fields_;  // by calling class, class and name
  std::unordered_map<std::string, Found> calls_;          // by calling class, class, name and types of the arguments
  std::unordered_map<const OB_PROTOTYPE*, const Target*> targets_;
  std::unordered_map<Name, ClassPlace> functions_;  // classes of global functions
  std::unordered_map<Name, std::optional<SharedVariable>> globals_;
  std::unordered_map<Name, std::optional<SharedVariable>> object_variables_;
};

}  // namespace kx::compiler

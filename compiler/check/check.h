// Finds out what expressions mean: names, types, which function a call takes, and what is constant.
#pragma once
#include <unordered_set>
#include <vector>

#include "compiler/errors.h"
#include "compiler/check/names.h"

namespace kx::compiler {

// A variable or parameter of the script.
struct Local {
  Name name = nullptr;
  Type type;
  uint16_t index = 0;
  bool reference = false;  // how a parameter is passed
  bool readonly = false;
  bool parameter = false;
  std::u16string_view sql;  // a cursor's or procedure's declaration
};

// Looks at the expressions of one script, in their order.
class Checker {
 public:
  Checker(Model& model, NameTable& names, Arena& arena, Errors& errors);

  // These report what is wrong. An `Expr*&` can be replaced: a constant expression becomes a literal. After an error
  // the type is unknown, and nothing that only follows from the error is reported.
  Type value(Expr*& e, const Type* wanted = nullptr);
  Type call(Expr*& e);  // a statement: there may be no result
  void condition(Expr*& e);
  bool in_object(const Expr&, const char16_t* what);  // false: `what` needs an object, and the script has none
  bool target(Expr*& e);                              // false: nothing can be assigned to it
  bool value_for(Expr*& e, const Type& type, std::u16string_view place);  // false: it can't be had as that type

  bool is_staging(Expr* e);  // a variable with a dynamic staging area, in embedded SQL
  Type declared(const TypeName&, const Bounds&);
  bool fits(const Type& from, const Type& to);  // may be assigned, as far as types tell
  bool convert(Constant&, const Type& to);      // false: not this one; it may have changed then
  Expr* literal(Place, const Constant&);
  Expr* number(Place, int16_t value, const Type& type = type_integer);
  std::u16string type_text(const Type&);
  std::u16string parameters_text(const Target&);

  std::vector<Local> locals;
  const Local* find_local(Name) const;

 private:
  Type name(Expr*& e, const Type* wanted);
  bool variable(Expr& e, Name name, bool objects);
  Type enumerated(Expr*& e, Name name, const Type* of);
  Type unknown_name(Expr& e);
  Type member(Expr& e);
  Type use_field(Expr& e, const Field& field);
  Type item(Expr& e);
  Type list(Expr& e, const Type* wanted);
  Type structure_list(Expr& e, const Type& structure);
  Type creation(Expr& e);
  Type unary(Expr*& e);
  Type binary(Expr*& e);
  Type arithmetic(Expr& e, const Type& a, const Type& b);
  Type logic(Expr& e, const Type& a, const Type& b);
  bool comparable(const Type& a, const Type& b, bool order);
  Type mismatch(Expr& e, const Type& a, const Type& b);
  Type no_object(const Expr& e, const Type& given, const char16_t* members);

  // calls.cpp
  Type any_call(Expr*& e);
  Type bare_call(Expr*& e, std::vector<GivenArgument>& given);
  Type member_call(Expr& e, std::vector<GivenArgument>& given);
  Type called_object(Expr& e);
  Type dynamic_call(Expr& e, const std::vector<GivenArgument>& given, const Type& object);
  Type outside_call(Expr& e, const Type& object);
  Type in_line_call(Expr& e);
  bool can_be_changed(const Expr& e) const;
  bool check_arguments(Expr& e, std::vector<GivenArgument>& given);
  bool use_values_for_names(Expr& e, std::vector<GivenArgument>& given);
  Type bind_call(Expr& e, Binding::Kind kind, const Target& target, uint16_t depth);
  Type no_function(Expr& e, const std::vector<GivenArgument>& given, Miss miss, const Type* object);
  void report_unknown(const Expr& e, const std::u16string& what, const Type& object);
  std::u16string what_would_fit(const Expr& e, const Type* object);
  bool date_literal(Expr*& e);
  bool datetime_literal(Expr*& e);
  bool made_literal(Expr*& e);
  std::optional<Constant> made_decimal(const Expr& given);
  std::optional<Constant> made_moment(std::span<Expr* const> parts, bool date);

  // fold.cpp
  void fold(Expr*& e);
  bool compute(const Expr& e, Constant& result);
  bool fold_numbers(Op op, const Constant& a, const Constant& b, Constant& result);
  bool fold_others(Op op, const Constant& a, const Constant& b, Constant& result);

  // Why nothing can be assigned to a place: it is in a readonly parameter, or in a field that is only to be read here.
  const Local* readonly_parameter(const Expr& e) const;
  static const Field* guarded_field(const Expr& e);
  Binding* bind(Expr& e, Binding::Kind kind);
  bool first_report(Name name) { return reported_.insert(name).second; }

  Model& model_;
  NameTable& names_;
  Arena& arena_;
  Errors& errors_;
  std::unordered_set<Name> reported_;  // unknown names of this script, each of which is reported once
};

}  // namespace kx::compiler

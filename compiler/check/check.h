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
  uint16_t index = 0;      // its number in the routine's table of variables
  bool reference = false;  // a parameter passed by reference
  bool readonly = false;   // a parameter that the script may only read
  bool parameter = false;
  std::u16string_view sql;  // a cursor's or procedure's declaration
};

// Checks the expressions of one script, in their order.
class Checker {
 public:
  Checker(Model& model, NameTable& names, Arena& arena, Errors& errors);

  // These functions report what is wrong. They may replace an `Expr*&`: a constant expression becomes a literal. After
  // an error the type is unknown, and nothing that only follows from the error is reported.
  //
  // `wanted` is the type that is expected where the expression stands; null: none. What a list or the name of an
  // enumerated value means depends on it.
  Type value(Expr*& e, const Type* wanted = nullptr);
  Type call(Expr*& e);  // a call as a statement, which needs no result
  void condition(Expr*& e);
  bool in_object(const Expr&, const char16_t* what);  // false: `what` needs an object, and the script has none
  bool target(Expr*& e);                              // false: nothing can be assigned to it
  // False: the value doesn't fit the type. The error then says that `taker`, such as "a subscript", takes that type.
  bool value_for(Expr*& e, const Type& type, std::u16string_view taker);

  bool is_staging(Expr* e);  // a variable of the class dynamicstagingarea, which holds a prepared SQL statement
  Type declared(const TypeName&, const Bounds&);
  bool fits(const Type& from, const Type& to);  // whether it may be assigned, as far as types tell
  bool convert(Constant&, const Type& to);      // false: the constant can't be of that type, but may have changed
  // An expression with this value. A Place is a position in the source text, which errors name.
  Expr* literal(Place, const Constant&);
  Expr* number(Place, int16_t value, const Type& type = type_integer);
  // Texts for errors. A Target is a function or event that can be called.
  std::u16string type_text(const Type&);
  std::u16string parameters_text(const Target&);

  std::vector<Local> locals;
  const Local* find_local(Name) const;

 private:
  // expressions.cpp: one function for each kind of expression, which answers its type, and their helpers.
  Type name(Expr*& e, const Type* wanted);
  bool variable(Expr& e);
  void bind_global(Expr& e, const SharedVariable& global);
  Type enumerated(Expr*& e, Name name, const Type* of);  // `of`: the enumeration; null: any
  Type unknown_name(Expr& e);
  Type member(Expr& e, bool is_written);  // OBJECT.FIELD
  Type use_field(Expr& e, Binding&, const Field& field);
  bool may_read(const Expr& e);
  Type item(Expr& e, bool is_written);                  // ARRAY[SUBSCRIPTS]
  Type list(Expr& e, const Type* wanted);               // {a, b, c}
  Type structure_list(Expr& e, const Type& structure);  // {a, b, c} for the fields of a structure
  Type creation(Expr& e);                               // create CLASS
  Type unary(Expr*& e);
  Type binary(Expr*& e);
  Type arithmetic(Expr& e, const Type& a, const Type& b);
  Type logic(Expr& e, const Type& a, const Type& b);
  bool comparable(const Type& a, const Type& b, bool order);  // `order`: with < or >, not only with =
  // These two report an error. mismatch(): an operator can't join its operands. no_object(): a dot stands after
  // something that has no members.
  Type mismatch(Expr& e, const Type& a, const Type& b);
  Type no_object(const Expr& e, const Type& given, const char16_t* members);

  // calls.cpp
  Type any_call(Expr*& e);
  Type bare_call(Expr*& e, std::vector<GivenArgument>& given);   // NAME(...)
  Type member_call(Expr& e, std::vector<GivenArgument>& given);  // OBJECT.NAME(...)
  // The class in which a member_call looks for the function.
  Type called_object(Expr& e);
  // With these two, the function is only looked for when the script runs. dynamic_call(): by its name in any object.
  // outside_call(): by an object such as an oleobject, whose members no class declares.
  Type dynamic_call(Expr& e, const std::vector<GivenArgument>& given, const Type& object);
  Type outside_call(Expr& e, const Type& object);
  Type in_line_call(Expr& e);                // a built-in function that is one instruction
  bool can_be_changed(const Expr& e) const;  // whether the argument can be passed by reference
  bool check_arguments(Expr& e, std::vector<GivenArgument>& given);
  // Arguments whose names mean both a variable and an enumerated value become the values. False: there are none.
  bool use_values_for_names(Expr& e, std::vector<GivenArgument>& given);
  // The call means `target`, a function of the object that is `depth` levels around this one.
  Type bind_call(Expr& e, Binding::Kind kind, const Target& target, uint16_t depth);
  // Reports that no function can be called. `miss` is the reason, such as arguments of a wrong type.
  Type no_function(Expr& e, const std::vector<GivenArgument>& given, Miss miss, const Type* object);
  void report_unknown(const Expr& e, const std::u16string& what, const Type& object);
  std::u16string what_would_fit(const Expr& e, const Type* object);
  // These make a literal of a call whose answer is known before the script runs. False: the call stays.
  bool date_literal(Expr*& e);      // date("2004-3-5"), time("9:05:03")
  bool datetime_literal(Expr*& e);  // datetime(DATE, TIME)
  bool made_literal(Expr*& e);      // dec("12.50"), date(2027, 1, 31), time(9, 30, 0)
  std::optional<Constant> made_decimal(const Expr& given);
  std::optional<Constant> made_moment(std::span<Expr* const> parts, bool date);

  // fold.cpp: makes a literal of an operation whose operands are constants
  void fold(Expr*& e);
  bool compute(const Expr& e, Constant& result);
  bool fold_numbers(Op op, const Constant& a, const Constant& b, Constant& result);
  bool fold_others(Op op, const Constant& a, const Constant& b, Constant& result);

  // Why nothing can be assigned to a place: it is in a readonly parameter, or in a field that this script may only
  // read. Null if it isn't.
  const Local* readonly_parameter(const Expr& e) const;
  static const Field* guarded_field(const Expr& e);
  Binding* bind(Expr& e, Binding::Kind kind);                             // notes what the expression means
  bool first_report(Name name) { return reported_.insert(name).second; }  // and notes the name as reported

  Model& model_;
  NameTable& names_;
  Arena& arena_;
  Errors& errors_;
  bool is_written_ = false;            // the expression that is looked at next is given a value, and not read
  std::unordered_set<Name> reported_;  // unknown names of this script, each of which is reported once
};

}  // namespace kx::compiler

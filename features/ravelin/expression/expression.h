// Expressions, compiled to trees whose types are known. Calculator (store/calculator.h) runs them.
#pragma once
#include "features/ravelin/definition/definition.h"
#include "runtime/model/group.h"
#include "runtime/model/native.h"
#include "runtime/values/relation.h"

namespace kx::ravelin {

// What a node of an expression does. The order matters: types.cpp and other files ask for ranges, and the parser finds
// @row and the operators after it, and also the sums, by counting.
enum class Op : uint8_t {
  constant,
  column,  // a column and the next three are known by their `index`
  formula,
  argument,
  variable,
  row,  // @row; from here to `is_changed`: what is known of a row besides its items
  rows,
  page,
  pages,
  is_current,
  is_selected,
  is_new,
  is_changed,
  convert,
  negate,
  add,
  subtract,
  multiply,
  divide,
  power,
  join,  // joins two texts
  equal,
  unequal,
  less,
  at_most,
  greater,
  at_least,
  among,           // X in (A, B)
  among_argument,  // X in (:array)
  both,            // and
  either,          // or
  opposite,        // not
  choose,          // if ... then ... else
  coalesce,
  is_null,
  shown,  // the text that an item is displayed as
  abs,
  mod,
  sqrt,
  log,
  round,       // to some decimal places
  truncate,    // to some decimal places, towards zero
  round_down,  // to a whole number
  cut_off,     // to a whole number, towards zero
  built_in,    // a function that a native computes
  global,      // a function of the application
  sum,
  count,
  average,
  lowest,
  highest,
  running,  // the sum of all rows up to this one; the last of the sums
  sort      // its operands are the keys of the order
};
constexpr bool is_comparison(Op op) { return op >= Op::equal && op <= Op::at_least; }
// For a sum, Expression::index is the level of the group that is summed: 0 for all rows, or `per_page`.
constexpr int per_page = -1;

struct Expression {
  // What the expression looks at besides the items of its row, either itself or through formulas and operands.
  enum Use : uint8_t { uses_order = 1, uses_sums = 2, uses_pages = 4, uses_selection = 8, uses_variables = 16 };

  Op op = Op::constant;
  uint16_t type = type_void;
  std::vector<Expression> operands;
  int index = 0;
  bool descending = false;  // for an operand of a sort
  uint8_t uses = 0;
  int depth = 1;  // of the tree below; leaves have 1
  Kept constant;
  uint64_t serial = 0;  // for a sum: the number by which its results are remembered
  NativeFunction native = nullptr;
  OB_CLASS_HNDL function_class{};  // for a global function, whose slot is `index`
};

// The columns whose items decide what expressions give.
class ColumnsRead {
 public:
  void add(const Definition&, const Expression&);
  void add(const ColumnsRead&);
  // Whether a change of that column may change the results of the expressions. Columns count from 1; 0 stands for any
  // column.
  bool has(int column) const {
    if (all_ || !column) return true;
    return size_t(column) <= fields_.size() && fields_[size_t(column - 1)];
  }

 private:
  bool all_ = false;  // the expressions ask for something that may change with every column
  std::vector<bool> fields_;
};

// A name with a value that whoever calculates the expression supplies.
struct Variable {
  Text name;
  uint16_t type;
};

// What the names in an expression mean.
struct Scope {
  ObThis* session;
  const Definition& definition;
  std::span<const Variable> variables = {};
  // Set while the definition is being made: compiles the formula with this index, if that hasn't been done yet.
  std::function<void(int formula, size_t at)> need_formula = {};
  std::vector<std::u16string>* functions = nullptr;  // gets the names of global functions
};

// These throw a Mistake for a text that is no expression. `at` is where the text begins in the definition.
Expression compile_expression(const Scope&, Text text, size_t at = 0);
Expression compile_condition(const Scope&, Text text, size_t at = 0);
Expression compile_sort(const Scope&, Text text, size_t at = 0);

// The variables that a `displayexpression` can use, in this order.
inline constexpr Variable graph_variables[] = {{u"text", type_string},
                                               {u"series", type_string},
                                               {u"category", type_string},
                                               {u"value", type_double},
                                               {u"percent", type_double}};

// ---- Making nodes (types.cpp, functions.cpp). Each function checks the types of its operands; `at` is the place that
// a Mistake tells.

Expression make_constant(const Value&, uint16_t type);
// Makes a node, or a constant if the result is always the same.
Expression make_node(Op, uint16_t type, std::vector<Expression> operands, size_t at);
bool are_constant(std::span<const Expression>);
Expression converted(Expression, uint16_t type);
void require(const Expression&, uint16_t type, size_t at);  // type_double stands for any number
// Converts all operands to the one type in which they can be combined, and answers this type.
uint16_t unify(std::span<Expression>, size_t at);
Expression make_binary(Op, Expression left, Expression right, size_t at);
Expression make_sum(Op, std::vector<Expression> operands, int level, size_t at);
Expression make_call(const Scope&, Text name, std::vector<Expression> arguments, size_t at);

template <class... Operands>
std::vector<Expression> list_of(Operands&&... operands) {
  std::vector<Expression> list;
  list.reserve(sizeof...(operands));
  (list.push_back(std::move(operands)), ...);
  return list;
}

// ---- Calculating (arithmetic.cpp). Operands are never null. A result that can't be calculated is null. If it exists,
// but no value of the type is as large, `too_large` is set, else it stays as it is.

Value convert_number(const Value&, uint16_t type, bool& too_large);
Value calculate(Op, uint16_t type, const Value& a, const Value& b, bool& too_large);
Value calculate(Op, uint16_t type, const Value& a, bool& too_large);
// Compares values of one type as scripts do: times count in whole seconds.
bool relation_holds(Op, const Value&, const Value&);

// ---- Functions (functions.cpp)

// Calls a built-in or global function. The arguments have the types of the operands. If the answer is a text, `text`
// holds its characters. `too_large` is as above; it also tells of an argument.
Value call_function(ObThis*, const Expression& call, std::span<const Value> arguments, std::u16string& text,
                    bool& too_large);

}  // namespace kx::ravelin

// The syntax tree. Nodes live in the arena of the script or declaration that they belong to and are never freed one by
// one. The checker fills in what a node means; the code writer reads it. A `Name` points into the table of all names
// (scanner.h).
#pragma once
#include <algorithm>
#include <memory_resource>
#include <span>
#include <string_view>
#include <vector>

#include "compiler/parse/scanner.h"
#include "compiler/check/types.h"
#include "platform/date/date.h"
#include "platform/number/number.h"

namespace kx::compiler {

// Memory for trees and their texts. All of it is freed together.
class Arena {
 public:
  template <class T, class... Arguments>
  T* make(Arguments&&... arguments) {
    static_assert(std::is_trivially_destructible_v<T>);
    return new (memory_.allocate(sizeof(T), alignof(T))) T{std::forward<Arguments>(arguments)...};
  }
  template <class T>
  std::span<T> list(const std::vector<T>& items) {
    static_assert(std::is_trivially_destructible_v<T>);
    if (items.empty()) return {};
    T* first = static_cast<T*>(memory_.allocate(sizeof(T) * items.size(), alignof(T)));
    std::uninitialized_copy(items.begin(), items.end(), first);
    return {first, items.size()};
  }
  std::u16string_view text(std::u16string_view s) {
    if (s.empty()) return {};
    char16_t* first = static_cast<char16_t*>(memory_.allocate(s.size() * 2, 2));
    std::copy(s.begin(), s.end(), first);
    return {first, s.size()};
  }

 private:
  std::pmr::monotonic_buffer_resource memory_{4096};
};

struct Place {
  uint32_t line = 0, at = 0;  // `at`: characters from the start of the text
};

struct TypeName {
  Place place;
  Name name = nullptr;  // null when it couldn't be read
  int size = -1;        // decimal(2), blob(16)
};

// `long a`, `long a[]`, `long a[10]`, `long a[0 to 9, 5]`
struct Bounds {
  bool is_array = false;
  std::span<const ArrayBound> fixed;
};

// The value of a constant expression.
struct Constant {
  Type type;
  int64_t whole = 0;  // numbers without fraction, booleans, characters, enumerated values
  double real = 0;
  Decimal decimal{};
  DateTime date{};
  std::u16string_view text;
};

// clang-format off
enum class Op : uint8_t {
  add, subtract, multiply, divide, power,
  equal, not_equal, less, less_equal, greater, greater_equal,
  both, either  // `and`, `or`
};
// clang-format on
constexpr bool is_comparison(Op op) { return op >= Op::equal && op <= Op::greater_equal; }

enum CallFlag : uint8_t { call_post = 1, call_dynamic = 2, call_event = 4 };  // as the call instructions have them

struct Binding;  // names.h: what a name or call was found to mean

struct Expr {
  enum Kind : uint8_t {
    literal,  // constant
    list,     // {items}
    named,    // a variable, an enumerated value, or an object
    self,     // this
    parent,
    ancestor,  // super, super(name): only in front of a call
    member,    // left.name
    index,     // left[items]
    call,      // name(items), left.name(items); flags
    create,    // create name, create using left
    negate,    // - left
    invert,    // not left
    binary     // left op right
  };
  Kind kind = literal;
  Op op = Op::add;
  uint8_t flags = 0;       // of calls
  bool calls_out = false;  // other scripts may run while it is evaluated
  bool checked = false;    // `type` is final
  bool by_ref = false;     // an argument with `ref` in front
  uint16_t height = 0;     // of the tree below it: it has a limit, since trees are walked by recursion
  Place place;
  Name name = nullptr;
  Expr* left = nullptr;
  Expr* right = nullptr;
  std::span<Expr*> items;

  Type type;
  const Constant* constant = nullptr;
  const Binding* binding = nullptr;
};

struct SqlStatement;

struct Variable {
  Place place;
  TypeName type;
  Name name = nullptr;
  Bounds bounds;
  Expr* value = nullptr;
  // Of fields:
  uint8_t access = 0, read = 0, write = 0;  // 0 public, 1 private, 2 protected, 3 system
  bool constant = false;
  Name get = nullptr, set = nullptr;  // functions of a property
  SqlStatement* sql = nullptr;        // declare ... cursor, declare ... procedure
};

struct Statement {
  // clang-format off
  enum Kind : uint8_t {
    declare, evaluate, assign, step, if_statement, while_loop, for_loop, exit_loop, continue_loop, return_statement,
    try_statement, throw_statement, destroy, halt, sql
  };
  // clang-format on
  Kind kind;
  uint32_t line;
  Statement* after = nullptr;  // the next one of its block
};

// clang-format off
struct Declare : Statement { std::span<Variable> variables; };
struct Evaluate : Statement { Expr* value; };
struct Assign : Statement { Expr* target; Expr* value; bool combined; Op op; };  // combined: +=, -=, *=, /=
struct Step : Statement { Expr* target; bool down; };                            // ++, --
struct IfStatement : Statement { Expr* condition; Statement* then; Statement* otherwise; };  // an elseif is `otherwise`
struct WhileLoop : Statement { Expr* condition; Statement* body; };
struct ForLoop : Statement { Expr* variable; Expr* first; Expr* last; Expr* by; Statement* body; };
struct ReturnStatement : Statement { Expr* value; };
struct CatchClause { Place place; TypeName type; Name name; Statement* body; };
struct TryStatement : Statement {
  Statement* body;
  std::span<CatchClause> clauses;
  Statement* finally_part;
  bool has_finally;
};
struct ThrowStatement : Statement { Expr* value; };
struct Destroy : Statement { Expr* value; };
struct Halt : Statement { bool close; };

// A variable of the script in an SQL text, `:name`. `:name:indicator` has a second variable, which tells whether the
// value is null.
struct HostVariable { Expr* value; Expr* indicator; };
// clang-format on

struct SqlStatement {
  // clang-format off
  enum Kind : uint8_t {
    connect, disconnect, commit, rollback, select, select_blob, insert, update, remove, update_blob,
    open, execute, fetch, close, execute_immediate, prepare, describe, declare_cursor, declare_procedure
  };
  // clang-format on
  enum Direction : uint8_t { forward = 0, first = 2, last = 3, prior = 4 };  // as SqlDirection
  Kind kind;
  Place place;
  std::u16string_view text;     // for the database, with ? for each input
  std::span<uint16_t> markers;  // two numbers for each input: where its ? begins and ends
  std::span<HostVariable> inputs;
  std::span<HostVariable> outputs;
  Expr* transaction = nullptr;  // using T; null is sqlca
  Name cursor = nullptr;        // the cursor or procedure that is named, also after `where current of`
  Expr* staging = nullptr;      // sqlsa or the like, with the text of a statement that is only known at run time
  Expr* descriptor = nullptr;   // using descriptor sqlda, into sqlda
  Expr* source = nullptr;       // the text of prepare and execute immediate
  Direction direction = forward;
  std::u16string_view declaration;  // the source of a `declare`
};
struct SqlNode : Statement {
  SqlStatement* sql;
};

struct Parameter {
  enum Mode : uint8_t { by_value = 0, by_reference = 1, open_list = 2, readonly = 3 };  // open_list: `...`
  Place place;
  TypeName type;
  Name name = nullptr;
  Bounds bounds;
  Mode mode = by_value;
};

struct Prototype {
  Place place;
  Name name = nullptr;
  bool event = false;
  bool global = false;
  // Of events: whether a list of parameters and a result are written. Without both, an event has the parameters and the
  // result of its system event or of the event that it overrides.
  bool has_parameters = false;
  bool has_result = false;
  uint8_t access = 0;
  TypeName result;
  std::span<Parameter> parameters;
  std::span<TypeName> throws;
  Name token = nullptr;  // the system event it is bound to
  // Of external functions:
  bool native = false;
  std::u16string_view library;
  std::u16string_view alias;
};

struct Script {
  Prototype header;
  uint32_t last_line = 0;
  Statement* body = nullptr;
};

// `title = "Hello"`, `category.label = "Month"`
struct Property {
  Place place;
  std::span<Name> path;
  Expr* value = nullptr;
  std::u16string_view source;  // all of it, as it was written
};

struct WrittenEnumItem {
  Place place;
  Name name = nullptr;
  Expr* value = nullptr;
};

struct TypeDeclaration {
  Place place;
  Name name = nullptr;
  Name within = nullptr;  // the object around this one: the window of a button
  TypeName ancestor;
  bool global = false;
  bool autoinstantiate = false;
  bool enumerated = false;
  std::span<Variable> fields;
  std::span<Property> properties;
  std::span<Prototype> events;
  std::span<WrittenEnumItem> items;
};

}  // namespace kx::compiler

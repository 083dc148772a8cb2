// Writes the p-code of one script. Types are known before code is written: every operand is converted right after it.
#pragma once
#include "compiler/check/builtins.h"
#include "compiler/check/check.h"
#include "compiler/emit/assembler.h"
#include "runtime/h/statement.h"

namespace kx::compiler {

// The record of a `declare ... cursor` or `declare ... procedure`: its place in the group's constants.
uint32_t declare_statement(ConstPool& group, const SqlStatement& s, bool dynamic, uint32_t identity);

constexpr uint16_t unused_word = 0;  // an operand of the stored format that the machine doesn't read

// An instruction whose result has forms by type, since the interpreter keeps these values in different ways.
struct Forms {
  Opcode plain;
  Opcode dbl;
  Opcode longlong;
  Opcode dec;
  Opcode any;
  Opcode of(const Type&) const;
};

// Writes one script, or one expression. The functions that push a value answer who has to free it.
class CodeWriter {
 public:
  CodeWriter(Model& model, NameTable& names, Arena& arena, Errors& errors, Routine& routine, ConstPool& group);

  // The parameters come first among the variables. `base_line` is the line before the script's own first one.
  void script(const Script& s, std::span<const Argument> parameters, const Type& result, uint32_t base_line);
  // Code without a source text, for constructors: statements that the compiler made itself.
  void body(Statement* first, const Type& result);
  // One value that stays on the stack, computed from a running routine's variables. False after an error.
  bool expression(Expr* e, const std::vector<Local>& variables);

 private:
  // Who has to free what lies on the stack: nobody, since it lies in the slot; a constant pool; a variable; whoever
  // looks at it.
  enum class Hold : uint8_t { word, constant, variable, temporary };
  static Hold held_value(const Type& type);  // of a variable, field or item
  static constexpr int top = 1;              // which slot an instruction means, counted from the top of the stack

  // What the instructions of a family are called: ADD_LONG, ADD_DOUBLE ...
  // clang-format off
  enum class Act : uint8_t {
    add, subtract, multiply, divide, power, negate, equal, not_equal, less, less_equal, greater, greater_equal,
    assign, increment, decrement, add_assign, subtract_assign, multiply_assign, absolute, modulo, minimum, maximum,
    copy_constant, copy_variable, count
  };
  // clang-format on
  static Act act_of(Op op);
  static Opcode opcode(Act act, uint16_t type);
  static Opcode conversion(uint16_t from, uint16_t to);

  // expressions.cpp
  static bool faulty(const Expr& e);
  Hold push(Expr& e, const Type& want);  // to be looked at
  void keep(Expr& e, const Type& want);  // to be taken over by its consumer
  Hold raw(Expr& e);                     // in the expression's own type
  Hold constant(const Constant& c);
  Hold variable(const Binding& b, const Type& type);
  Hold field(Expr& e);
  Hold item(Expr& e);
  Hold list(Expr& e, const Type* want);  // {a, b, c}
  Hold binary(Expr& e);
  Hold compare(Expr& e);
  Hold join(Expr& e);  // two texts or blobs
  void join_top(const Type& type, Hold left, Hold right);
  Hold in_line(Expr& e);  // a built-in function that is an instruction
  Hold create(Expr& e);
  Hold convert(const Type& from, const Type& to, Hold hold, int depth = top);
  Hold convert_array(const Type& from, const Type& to, Hold hold);
  void make_private(const Type& type, Hold hold);
  void receiver(Expr* left, uint16_t depth);
  void subscripts(Expr& e, const Type& array);
  void array_index(Expr& e, const Type& array);
  void array_bounds(const Type& array);

  // calls.cpp
  Hold call(Expr& e);
  Hold call_routine(const Target& target, std::span<Expr*> arguments, uint8_t flags, bool on_class,
                    const Type* version = nullptr);
  uint32_t call_reference(const Target&, uint16_t version);
  Hold outside(Expr& e, const char* function, Expr* value);  // a member that only the object itself knows
  Hold property_value(Expr& e);
  Hold property_item(Expr& e);
  const Target* getter(Expr& property, Name function, std::span<Expr*> arguments);  // null when there is none
  Hold property_call(Expr& property, Name function, std::span<Expr*> arguments, const Type& wanted);
  bool push_reference(Expr& e, bool grows = true);  // true: a package that has to be freed

  // assignments.cpp
  struct Place {
    enum Form : uint8_t { direct = 0, package = 2 };  // as storing instructions take it; they free a package
    Form form = direct;
    Type type;
    bool may_be_narrower = false;  // the caller's variable behind a ref parameter can be of a class further down
  };
  static bool set_by_call(const Expr& e);
  void assign(Expr& target, Expr& value);
  void assign_top(const Place& place, const Type& from);
  void combine(Expr& target, Expr& sum);
  void step(Expr& target, bool down);
  Place push_place(Expr& e);
  Place push_own_place(Expr& e);
  void push_field_reference(const Field&);
  void push_field_item(Expr& e);
  void set_property(Expr& target, Expr& value);
  Expr* appended(const Expr& target, Expr& value);
  Expr* hold_value(Expr& e, const Type& type);  // in a hidden variable from here on
  Expr* hold_objects(Expr& e);
  void let_go();
  Type owner(const Expr& e);

  // statements.cpp
  void block(Statement* s);
  void statement(Statement& s);
  void evaluate(Evaluate& s);
  void assign(Assign& s);
  void step(Step& s);
  void raise(Raise& s);
  void destroy(Destroy& s);
  void declare(Declare& s);
  void choice(Choice& s);
  void loop(Loop& s);
  void count(Count& s);
  bool check_count(Count& s, Type& range);
  Expr* last_but_one(Expr& last, Expr& by, const Type& range);
  void loop_body(Statement* body, PCode::Label again, PCode::Label out);
  void condition(Expr*& e, PCode::Label otherwise);
  Expr* operation(Op op, Expr& left, Expr& right);
  void attempt(Attempt& s);
  void clause(Clause& c, PCode::Label last);
  bool can_be_thrown(const Type& type);
  void give(Give& s);              // `return`
  void leave(const Statement& s);  // `exit` and `continue`
  void leave_tries(size_t down_to);
  uint16_t new_variable(Name name, const Type& type);
  bool add_local(const Variable& v, const Type& type);
  void finish(bool event = false);
  void check_size(uint32_t line);

  // sql.cpp
  struct Cursor {
    const SqlStatement* declaration = nullptr;
    Expr* variable = nullptr;
    bool dynamic = false;
  };
  void sql(SqlStatement& s);
  void sql_for_transaction(const SqlStatement& s, Opcode op);
  void sql_of_cursor(SqlStatement& s);
  void sql_declare(const SqlStatement& s);
  void sql_select(SqlStatement& s);
  void sql_change(SqlStatement& s);
  void sql_open(SqlStatement& s, const Cursor& c);
  void sql_fetch(SqlStatement& s, const Cursor& c);
  void sql_execute_staged(SqlStatement& s);
  std::u16string_view declaration_of(Name cursor);
  std::optional<Cursor> find_cursor(Name name, uint32_t line);
  void push_cursor(const Cursor& c);
  void push_source(const SqlStatement& s, const Cursor& c);  // the transaction or staging area of a cursor
  void push_transaction(Expr* named, uint32_t line);
  void push_object(Expr* e, const char* class_name, std::u16string_view what);
  void push_text(Expr* e);
  bool fits_a_column(const Expr& host_variable);
  uint16_t push_inputs(std::span<HostVariable> inputs);
  uint16_t push_outputs(std::span<HostVariable> outputs, SqlRecord& record);
  void return_indicators();

  uint16_t local_id(const Type& t) { return t.is_class() ? model_.local_id(t) : t.id; }
  Expr* local_variable(const Type& type);

  struct LoopScope {
    PCode::Label again;
    PCode::Label out;
    size_t tries;  // around the loop
  };
  struct TryScope {
    PCode::Label last;  // its `finally` part
    bool has_last;
    bool in_last;  // which is being written
  };

  Model& model_;
  NameTable& names_;
  Arena& arena_;
  Errors& errors_;
  ConstPool& group_;
  PCode code_;
  Checker check_;
  Type result_;
  uint32_t base_line_ = 0;
  bool growing_ = false;  // a[5].x = 1 makes the structure a[5] if need be
  std::vector<LoopScope> loops_;
  std::vector<TryScope> tries_;
  std::vector<Local> named_;                         // every name in the routine's table
  std::vector<std::pair<Expr*, Expr*>> indicators_;  // ref parameters, and what stands for them in the statement
  std::vector<Expr*> held_;                          // hidden variables with objects, to be emptied after the statement
};

}  // namespace kx::compiler

// Turns the pieces of a source text, into which blocks.cpp cuts it, into syntax trees. After an error the parser goes
// on with the next statement.
#pragma once
#include <string_view>
#include <vector>

#include "compiler/errors.h"
#include "compiler/parse/syntax.h"

namespace kx::compiler {

class Parser {
 public:
  // Lines are counted from first_line, in messages and trees alike.
  Parser(NameTable& names, Errors& errors, Arena& arena, std::u16string_view text, uint32_t first_line);

  // There is a function for each kind of piece, which reads to the end of the text. If the result is null, the error
  // has been reported.
  TypeDeclaration* type_declaration();
  std::span<Variable> variables();  // global, shared and instance variables
  std::span<Prototype> prototypes(bool external);
  Script* script();         // a function or event
  Script* script_header();  // the same without its statements, which aren't read
  Statement* statements();  // without a header
  // A single expression, and nothing after it.
  Expr* single_expression();
  // One `declare ... cursor` or `declare ... procedure`, as it was written.
  SqlStatement* sql_declaration();

 private:
  struct Stop {};  // thrown after an error, caught where reading can go on
  // A block that has no end yet.
  struct Open {
    const char16_t* word;  // after its `end`
    uint32_t line;
  };
  // Counts how deeply the text is nested, and stops before the stack is used up.
  struct Nesting {
    explicit Nesting(Parser&);
    ~Nesting() { --depth; }
    int& depth;
  };

  // parser.cpp: words
  const Token& look(int ahead = 0);
  Token take();
  bool at(Tok kind) { return look().kind == kind; }
  bool at_word(std::u16string_view word, int ahead = 0);
  bool accept(Tok kind);
  bool accept_word(std::u16string_view word);
  bool at_statement_end();
  void end_statement(const char16_t* wanted);
  void end_line_after(const char16_t* word);
  void skip_statement();
  void skip_declaration();
  void skip_to_comma();
  void skip_line_ends();
  void move_to(uint32_t at, uint32_t line);
  void need(Tok kind, const char16_t* wanted);
  void need_word(const char16_t* word);
  Name need_name(const char16_t* wanted);
  std::u16string_view need_text(const char16_t* wanted);
  [[noreturn]] void expected(const char16_t* wanted);
  template <class... Values>
  [[noreturn]] void stop(uint32_t line, std::u16string_view format, const Values&... values) {
    errors_.add(line, format, values...);
    throw Stop();
  }
  std::u16string found();      // the next word as a message names it
  std::u16string found_end();  // `end` with the word after it
  Place place() { return {look().line, look().at}; }
  std::u16string_view text_literal(const Token& t);

  // expressions.cpp: a function for each level of operators, from `or` to `^`
  Expr* expression();
  Expr* both();
  Expr* inverted();
  Expr* comparison();
  Expr* sum();
  Expr* product();
  Expr* negated();
  Expr* power();
  Expr* operand();
  Expr* suffixes(Expr* e);
  Expr* member(Expr* object);
  Expr* creation();
  Expr* literal();
  Expr* reference();  // a variable, field or item, for SQL
  std::span<Expr*> arguments(Tok close, const char16_t* wanted);
  Expr* node(Expr::Kind kind, Place place);
  Expr* with_height(Expr* e);  // notes how high the tree below `e` is; a tree that is too high is an error
  Expr* join(Op op, Place place, Expr* left, Expr* right);

  // statements.cpp
  Script* begin_script();
  Statement* body();
  Statement* statement();
  Statement* simple_statement();
  Statement* assignment_or_call();
  Statement* declaration();
  Statement* if_statement();
  bool if_in_one_line(IfStatement&);
  bool is_block();  // whether the `if` of this line has an `end if`, in spite of what stands after `then`
  Statement* while_loop();
  Statement* for_loop();
  Statement* try_statement();
  Statement* block_body(const char16_t* word, uint32_t line);
  void close_block(const char16_t* word, uint32_t line);
  bool at_declaration();
  bool at_sql();
  bool closes_outer();
  bool ends_body();  // reports and skips words that end no block
  bool ends_script();
  bool at_false_end(std::u16string_view block);  // as other languages would end the block: `next`, `wend`, `endif`
  bool at_elseif();                              // takes the `else` of a wrong `else if`, and reports it
  template <class T>
  T* statement_node(Statement::Kind kind, uint32_t line);

  // declarations.cpp
  TypeName type_name();
  Bounds bounds();
  int32_t bound();
  void field(Variable&);
  void variable_list(std::vector<Variable>& list, const Variable& modifiers);
  bool field_modifier(Variable& modifiers);
  bool declared_statement(Variable& cursor);  // `declare NAME cursor ...` among fields and variables
  // `section` has what the last line such as `private:` says of the fields after it.
  void type_line(TypeDeclaration& type, Variable& section, std::vector<Variable>&, std::vector<Property>&,
                 std::vector<Prototype>&, std::vector<WrittenEnumItem>&);
  Prototype event_line();
  Prototype header(bool external);
  std::span<Parameter> parameters();
  Parameter parameter();
  std::span<TypeName> throws_list();
  uint8_t access_word();  // an AccessCode
  bool skip_to_line_with(std::initializer_list<std::u16string_view> words);
  void section_header(const char16_t* word);
  void read_end(const char16_t* word, uint32_t line);
  void report_stray_text();

  // sql.cpp
  SqlStatement* sql();
  friend class SqlReader;

  NameTable& names_;
  Errors& errors_;
  Arena& arena_;
  Scanner scanner_;
  Token ahead_[8];  // a ring of words that were read ahead: `count_` of them, from `first_`
  int first_ = 0;
  int count_ = 0;
  int depth_ = 0;
  uint32_t last_line_ = 0;    // of the word taken last
  Name declaring_ = nullptr;  // the function, event or type whose line is being read
  std::vector<Open> open_;    // blocks around the current statement
};

}  // namespace kx::compiler

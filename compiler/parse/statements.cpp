// Reading the statements of a script.
#include <algorithm>

#include "compiler/parse/parser.h"

namespace kx::compiler {

namespace {
constexpr size_t max_blocks = 100;  // inside each other
// SQL that begins with one of these words can't be embedded.
constexpr std::u16string_view data_definitions[] = {u"create", u"drop", u"alter", u"grant", u"revoke", u"truncate"};
}  // namespace

template <class T>
T* Parser::statement_node(Statement::Kind kind, uint32_t line) {
  T* s = arena_.make<T>();
  s->kind = kind;
  s->line = line;
  return s;
}

bool Parser::at_false_end(std::u16string_view block) {
  if (!at(Tok::name)) return false;
  if (look(1).kind != Tok::line_end && look(1).kind != Tok::semicolon) return false;
  const std::u16string_view word = look().name->text;
  if (word == u"next") return block == u"for";
  if (word == u"wend") return block == u"while";
  return word.starts_with(u"end") && word.substr(3) == block;
}

bool Parser::ends_script() {
  if (at(Tok::end)) return true;
  return at(Tok::kw_end) && (at_word(u"function", 1) || at_word(u"subroutine", 1) || at_word(u"event", 1));
}

// True when the `end` or `else` here belongs to one of the open blocks.
bool Parser::closes_outer() {
  if (ends_script()) return true;
  std::u16string_view divided;
  if (at(Tok::kw_else) || at(Tok::kw_elseif)) divided = u"if";
  if (at(Tok::kw_catch) || at(Tok::kw_finally)) divided = u"try";
  return std::ranges::any_of(open_, [&](const Open& block) {
    if (block.word == divided || at_false_end(block.word)) return true;
    return at(Tok::kw_end) && at_word(block.word, 1);
  });
}

std::u16string Parser::found_end() {
  if (!look(1).name) return u"'end'";
  return u"'end " + look(1).name->text + u"'";
}

// Whether the statements of a body end here. A word that ends or divides no block is reported and passed over.
bool Parser::ends_body() {
  for (;; skip_statement()) {
    skip_line_ends();
    if (closes_outer()) return true;
    const uint32_t line = look().line;
    switch (look().kind) {
      case Tok::kw_else:
      case Tok::kw_elseif: errors_.add(line, u"%s without an 'if' before it", found()); break;
      case Tok::kw_catch:
      case Tok::kw_finally: errors_.add(line, u"%s without a 'try' before it", found()); break;
      case Tok::kw_end:
        if (!open_.empty()) return true;  // close_block() reports the wrong word after this `end`
        errors_.add(line, u"there is nothing for %s to end", found_end());
        break;
      default: return false;
    }
  }
}

// Statements up to a word that ends or divides a block.
Statement* Parser::body() {
  Statement* first = nullptr;
  Statement** last = &first;
  while (!ends_body()) {
    try {
      if (Statement* s = statement()) {
        *last = s;
        last = &s->after;
      }
    } catch (Stop) {
      skip_declaration();  // to the next statement; a name that this one would have declared isn't reported as unknown
    }
  }
  return first;
}

// A declaration that has an error at its end is kept, but its variables have no type, so that their uses aren't errors.
Statement* Parser::statement() {
  switch (look().kind) {
    case Tok::kw_if: return if_statement();
    case Tok::kw_while: return while_loop();
    case Tok::kw_for: return for_loop();
    case Tok::kw_try: return try_statement();
    default: break;
  }
  Statement* s = simple_statement();
  if (s->kind == Statement::sql) return s;  // its end has been read, too
  try {
    end_statement(u"the end of the statement");
  } catch (Stop) {
    if (s->kind != Statement::declare) throw;
    for (Variable& v : static_cast<Declare*>(s)->variables) v.type.name = nullptr;
    skip_statement();
  }
  return s;
}

// The statements within a block, whose beginning is noted for messages.
Statement* Parser::block_body(const char16_t* word, uint32_t line) {
  if (open_.size() >= max_blocks) {
    errors_.add(line, u"blocks are nested too deeply: move some of them into a function");
    skip_statement();
    throw Stop();
  }
  open_.push_back({word, line});
  Statement* s = body();
  open_.pop_back();
  return s;
}

// Reads `end WORD`. If there is a word that belongs to an outer block instead, it isn't taken.
void Parser::close_block(const char16_t* word, uint32_t line) {
  if (at(Tok::kw_end) && at_word(word, 1)) {
    take();
    take();
    if (!at_statement_end()) errors_.add(look().line, u"expected the end of the line but found %s", found());
    skip_statement();
    return;
  }
  if (!at_false_end(word) && closes_outer()) {
    errors_.add(line, u"the '%s' of this line has no 'end %s'", word, word);
    return;
  }

  const bool at_end = at(Tok::kw_end);
  std::u16string instead = found();
  if (at_end && look(1).name) instead = found_end();
  errors_.add(look().line, u"expected 'end %s' but found %s", word, instead);
  const bool ended = at_end || at_false_end(word);
  skip_statement();
  if (ended) return;
  // What follows belongs to the block as well, up to its end.
  body();
  if (at(Tok::kw_end) && at_word(word, 1)) skip_statement();
}

// Takes the `else` of a wrong `else if`, so that `if` is next.
bool Parser::at_elseif() {
  if (!at(Tok::kw_else) || look(1).kind != Tok::kw_if) return at(Tok::kw_elseif);
  errors_.add(take().line, u"write 'elseif' as one word");
  return true;
}

// Whether more blocks end below with an `end if` than have begun. Is asked after an error only, since it reads the rest
// of the script.
bool Parser::is_block() {
  const auto is_if = [](const Open& open) { return std::u16string_view(open.word) == u"if"; };
  ptrdiff_t to_close = std::ranges::count_if(open_, is_if);
  Scanner scanner = scanner_;
  scanner.move_to(look().at, look().line);
  bool in_if = false;  // after an `if`, not an `elseif`
  for (Token before, t = scanner.next(); t.kind != Tok::end && to_close >= 0; before = t, t = scanner.next()) {
    const bool ends_line = t.kind == Tok::line_end || t.kind == Tok::semicolon;
    if (before.kind == Tok::kw_then && ends_line && in_if) ++to_close;
    if (t.kind == Tok::kw_elseif) in_if = false;
    if (t.kind == Tok::kw_if && before.kind != Tok::kw_end) in_if = true;
    if (before.kind != Tok::kw_end) continue;
    if (t.kind == Tok::kw_if) --to_close;
    if (t.kind == Tok::kw_function || t.kind == Tok::kw_subroutine || t.kind == Tok::kw_event) break;
  }
  return to_close < 0;
}

// What follows a `then` in its line. False if that is only a stray word, as in `then begin`, and the parts of the `if`
// have lines of their own.
bool Parser::if_in_one_line(IfStatement& s) {
  try {
    s.then = simple_statement();
    if (at(Tok::kw_else) || at(Tok::kw_elseif))
      stop(look().line,
           u"an 'if' on one line can't have an 'else': put each part on a line of its own, and add 'end if'");
    if (at(Tok::kw_end) && at_word(u"if", 1)) {
      errors_.add(look().line, u"an 'if' on one line has no 'end if'");
      skip_statement();
      return true;
    }
    if (s.then->kind != Statement::sql) end_statement(u"the end of the line");
    return true;
  } catch (Stop) {
    if (!is_block()) throw;
    skip_statement();
    return false;
  }
}

// An `if`, either in one line or with parts that have lines of their own. After an error in its condition, the parts
// are read all the same.
Statement* Parser::if_statement() {
  const uint32_t line = take().line;
  IfStatement* s = statement_node<IfStatement>(Statement::if_statement, line);
  bool block;  // with lines of its own and an `end if`
  try {
    s->condition = expression();
    need(Tok::kw_then, u"'then'");
    block = at_statement_end();
  } catch (Stop) {
    s->condition = nullptr;
    while (!at_statement_end() && !accept(Tok::kw_then)) take();
    block = at_statement_end();
    while (!at_statement_end()) take();
    if (!block) return nullptr;
  }
  if (!block && if_in_one_line(*s)) return s;
  s->then = block_body(u"if", line);
  IfStatement* last = s;
  while (at_elseif()) {
    IfStatement* next = statement_node<IfStatement>(Statement::if_statement, take().line);
    try {
      next->condition = expression();
      need(Tok::kw_then, u"'then'");
      end_statement(u"the end of the line");
    } catch (Stop) {
      skip_statement();
    }
    next->then = block_body(u"if", line);
    last->otherwise = next;
    last = next;
  }
  if (at(Tok::kw_else)) {
    take();
    end_line_after(u"else");
    last->otherwise = block_body(u"if", line);
  }
  close_block(u"if", line);
  return s;
}

Statement* Parser::while_loop() {
  WhileLoop* s = statement_node<WhileLoop>(Statement::while_loop, take().line);
  try {
    s->condition = expression();
    end_statement(u"the end of the line after the condition");
  } catch (Stop) {
    skip_statement();
  }
  s->body = block_body(u"while", s->line);
  close_block(u"while", s->line);
  return s;
}

Statement* Parser::for_loop() {
  ForLoop* s = statement_node<ForLoop>(Statement::for_loop, take().line);
  try {
    s->variable = node(Expr::named, place());
    s->variable->name = need_name(u"the variable that counts");
    need(Tok::equal, u"'=' and the start value");
    s->first = expression();
    need_word(u"to");
    s->last = expression();
    if (accept_word(u"step")) s->by = expression();
    end_statement(u"'step' or the end of the line");
  } catch (Stop) {
    s->variable = nullptr;
    skip_statement();
  }
  s->body = block_body(u"for", s->line);
  close_block(u"for", s->line);
  return s;
}

Statement* Parser::try_statement() {
  TryStatement* s = statement_node<TryStatement>(Statement::try_statement, take().line);
  end_line_after(u"try");
  s->body = block_body(u"try", s->line);
  std::vector<CatchClause> clauses;
  while (at(Tok::kw_catch)) {
    CatchClause clause{};
    clause.place = place();
    take();
    try {
      need(Tok::open_round, u"'(', a class and a name: catch (exception e)");
      clause.type = type_name();
      clause.name = need_name(u"a name for the exception");
      need(Tok::close_round, u"')'");
      end_statement(u"the end of the line");
    } catch (Stop) {
      clause.name = nullptr;
      skip_statement();
    }
    clause.body = block_body(u"try", s->line);
    clauses.push_back(clause);
  }
  s->clauses = arena_.list(clauses);
  if (at(Tok::kw_finally)) {
    s->has_finally = true;
    take();
    end_line_after(u"finally");
    s->finally_part = block_body(u"try", s->line);
  }
  if (clauses.empty() && !s->has_finally && at(Tok::kw_end))
    errors_.add(s->line, u"a 'try' needs a 'catch' or 'finally' part");
  close_block(u"try", s->line);
  return s;
}

// A statement that can stand after `then` in the same line.
Statement* Parser::simple_statement() {
  const uint32_t line = look().line;
  switch (look().kind) {
    case Tok::kw_if: {
      const Nesting nesting(*this);
      take();
      IfStatement* s = statement_node<IfStatement>(Statement::if_statement, line);
      s->condition = expression();
      need(Tok::kw_then, u"'then'");
      if (at_statement_end()) expected(u"a statement");
      s->then = simple_statement();
      return s;
    }
    case Tok::kw_while:
    case Tok::kw_for:
    case Tok::kw_try: stop(line, u"%s needs lines of its own, and the 'if' around it an 'end if'", found());
    case Tok::kw_exit: take(); return statement_node<Statement>(Statement::exit_loop, line);
    case Tok::kw_continue: take(); return statement_node<Statement>(Statement::continue_loop, line);
    case Tok::kw_return: {
      take();
      ReturnStatement* s = statement_node<ReturnStatement>(Statement::return_statement, line);
      if (!at_statement_end() && !at(Tok::kw_else) && !at(Tok::kw_end)) s->value = expression();
      return s;
    }
    case Tok::kw_throw: {
      take();
      ThrowStatement* s = statement_node<ThrowStatement>(Statement::throw_statement, line);
      s->value = expression();
      return s;
    }
    case Tok::kw_destroy: {
      take();
      Destroy* s = statement_node<Destroy>(Statement::destroy, line);
      s->value = expression();
      return s;
    }
    case Tok::kw_halt: {
      take();
      Halt* s = statement_node<Halt>(Statement::halt, line);
      s->close = accept_word(u"close");
      return s;
    }
    case Tok::kw_event: stop(line, u"a call of an event names its object: this.event name(...)");
    case Tok::kw_constant: stop(line, u"constants are declared among the fields of an object, not in a script");
    default: break;
  }
  if (at_sql()) {
    SqlNode* s = statement_node<SqlNode>(Statement::sql, line);
    if (at_word(u"declare")) declaring_ = look(1).name;  // for skip_declaration(), after an error
    s->sql = sql();
    declaring_ = nullptr;
    return s;
  }
  // No declaration and no expression has three names in a row, except for `create using NAME`, which makes an object.
  const bool three_names = look().name && look(1).name && look(2).name;
  if (three_names && !at_word(u"using", 1) && std::ranges::count(data_definitions, look().name->text))
    stop(line, u"SQL that begins with '%s' must be run as a text: execute immediate :text;", look().name->text);
  if (at_declaration()) return declaration();
  return assignment_or_call();
}

// A statement that begins with an SQL word is SQL unless it goes on like a call or an assignment.
bool Parser::at_sql() {
  if (!look().name || !look().name->sql) return false;
  if (at(Tok::kw_select)) return true;
  switch (look(1).kind) {
    case Tok::open_round:
    case Tok::dot:
    case Tok::open_square:
    case Tok::equal:
    case Tok::add_assign:
    case Tok::subtract_assign:
    case Tok::multiply_assign:
    case Tok::divide_assign:
    case Tok::increment:
    case Tok::decrement: return false;
    default: return true;
  }
}

// TYPE NAME, also decimal(2) NAME
bool Parser::at_declaration() {
  if (!at(Tok::name)) return false;
  const Tok next = look(1).kind;
  if (next == Tok::name) {
    const bool may_be_call = at_word(u"post") || at_word(u"dynamic");
    return !may_be_call || look(2).kind != Tok::open_round;
  }
  if (is_keyword(next) && look(2).kind == Tok::equal) return true;  // a keyword as name, which is an error there
  if (next != Tok::open_round || look(2).kind != Tok::whole) return false;
  return look(3).kind == Tok::close_round && look(4).kind == Tok::name;
}

Statement* Parser::declaration() {
  Declare* s = statement_node<Declare>(Statement::declare, look().line);
  std::vector<Variable> list;
  variable_list(list, {});
  s->variables = arena_.list(list);
  return s;
}

// Assignments and calls begin with an operand; the sign after the operand tells which of the two it is.
Statement* Parser::assignment_or_call() {
  const uint32_t line = look().line;
  uint8_t flags = 0;
  while ((at_word(u"post") || at_word(u"dynamic")) && look(1).name) {
    if (look(1).kind == Tok::kw_event) stop(line, u"a call of an event names its object: this.post event name(...)");
    flags |= at_word(u"post") ? call_post : call_dynamic;
    take();
  }
  Expr* target = operand();
  if (flags) {
    const bool is_plain_call = target->kind == Expr::call && !target->left;
    if (!is_plain_call) stop(line, u"expected a function and its arguments after 'post'");
    target->flags |= flags;
  }
  Op op = Op::add;
  switch (look().kind) {
    case Tok::increment:
    case Tok::decrement: {
      Step* s = statement_node<Step>(Statement::step, line);
      s->target = target;
      s->down = take().kind == Tok::decrement;
      return s;
    }
    case Tok::add_assign: break;
    case Tok::subtract_assign: op = Op::subtract; break;
    case Tok::multiply_assign: op = Op::multiply; break;
    case Tok::divide_assign: op = Op::divide; break;
    case Tok::equal: break;
    default: {
      if (target->kind == Expr::named) {
        const std::u16string& name = target->name->text;
        if (name == u"break") stop(line, u"'break' isn't a statement: use 'exit' to leave a loop");
        stop(line, u"'%s' isn't a statement: expected '=', '(' or a name after it", name);
      }
      if (target->kind == Expr::member) expected(u"'=' or '('");
      if (target->kind != Expr::call) expected(u"'='");
      Evaluate* s = statement_node<Evaluate>(Statement::evaluate, line);
      s->value = target;
      return s;
    }
  }
  Assign* s = statement_node<Assign>(Statement::assign, line);
  const Token sign = take();
  s->combined = sign.kind != Tok::equal;
  if (!s->combined && at(Tok::plus) && look().at == sign.stop()) stop(line, u"write += to add");
  s->op = op;
  s->target = target;
  s->value = expression();
  return s;
}

Statement* Parser::statements() {
  Statement* first = body();
  if (!at(Tok::end)) errors_.add(look().line, u"expected a statement but found %s", found());
  return first;
}

// Reads the first line. After an error in it, the script has no name.
Script* Parser::begin_script() {
  if (!skip_to_line_with({u"function", u"subroutine", u"event"})) return nullptr;
  Script* s = arena_.make<Script>();
  s->last_line = look().line;
  try {
    s->header = header(/*external=*/false);
    end_statement(u"the end of the line");
  } catch (Stop) {
    skip_declaration();
    s->header.name = nullptr;
  }
  return s;
}

Script* Parser::script_header() {
  Script* const s = begin_script();
  return s && s->header.name ? s : nullptr;
}

Script* Parser::script() {
  Script* const s = begin_script();
  if (!s) return nullptr;
  const uint32_t line = s->last_line;
  s->body = body();
  const char16_t* word = u"subroutine";
  if (s->header.has_result) word = u"function";
  if (s->header.event) word = u"event";
  s->last_line = look().line;
  if (at(Tok::end)) {
    if (s->header.name) errors_.add(line, u"this script has no 'end %s'", word);
  } else {
    if (s->header.name && !at_word(word, 1)) errors_.add(look().line, u"this script ends with 'end %s'", word);
    take();
    take();
  }
  skip_line_ends();
  if (!at(Tok::end)) report_stray_text();
  if (!s->header.name) return nullptr;
  return s;
}

}  // namespace kx::compiler

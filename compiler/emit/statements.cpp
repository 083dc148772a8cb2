// Writes a script as a whole, and each kind of statement.
#include <algorithm>

#include "compiler/emit/emit.h"

namespace kx::compiler {

// The first operand of SM_RETURN. The second operand says whether a value is lacking, which makes the return an error.
constexpr uint16_t without_value = 0;
constexpr uint16_t with_value = 1;

CodeWriter::CodeWriter(Model& model, NameTable& names, Arena& arena, Errors& errors, Routine& routine, ConstPool& group)
    : model_(model), names_(names), arena_(arena), errors_(errors), group_(group), code_(routine),
      check_(model, names, arena, errors) {}

// Declares the parameters, in the order in which callers pass them, and writes the statements.
void CodeWriter::script(const Script& s, std::span<const Argument> parameters, const Type& result,
                        uint32_t line_before) {
  line_before_ = line_before;
  const Prototype& header = s.header;
  // A type that doesn't exist has been reported, and was declared as any.
  const auto unless_lost = [](const Type& type, const TypeName& written) {
    const bool lost = type.id == type_any && written.name && written.name->text != u"any";
    return lost ? Type(type_unknown) : type;
  };
  result_ = unless_lost(result, header.result);
  std::vector<std::pair<size_t, uint16_t>> rounded;  // readonly parameters by their places in `locals`, and variables
  for (size_t i = 0; i < parameters.size(); ++i) {
    const Argument& declared = parameters[i];
    if (declared.mode == Parameter::open_list) continue;  // "..." has no variable
    // The script of an event may leave out the list of parameters.
    const bool is_written = i < header.parameters.size();
    const Parameter* written = is_written ? &header.parameters[i] : nullptr;
    Local local;
    local.name = written ? written->name : declared.name;
    local.type = written ? unless_lost(declared.type, written->type) : declared.type;
    local.reference = declared.mode == Parameter::by_reference;
    local.readonly = declared.mode == Parameter::readonly;
    local.parameter = true;
    // A copy is rounded as it is made. What is lent isn't, so the script makes a rounded copy of it.
    Type stored = declared.type;
    const bool is_decimal = stored.id == type_decimal && !stored.is_array;
    if (is_decimal && declared.mode != Parameter::by_value) stored.places = any_places;
    if (is_decimal && local.reference) local.type.places = any_places;
    const bool is_copied = local.readonly && local.name && is_decimal && local.type.places != any_places;
    uint16_t mode = 0;
    if (local.reference) mode = mode_reference;
    if (local.readonly) mode = mode_readonly;
    if (local.name && check_.find_local(local.name))
      errors_.add(header.place.line, u"there are two parameters '%s'", local.name->text);
    std::u16string name = u"\1p" + std::u16string(1, char16_t(u'0' + i));  // a name that no script can write
    if (local.name && !is_copied) name = local.name->text;
    local.index = code_.variable(name, stored, local_id(declared.type), mode);
    if (is_copied) rounded.push_back({check_.locals.size(), local.index});
    check_.locals.push_back(local);
  }
  code_.line(header.place.line - line_before);  // lines count from the script's first one
  for (const auto& [parameter, lent] : rounded) {
    Local& local = check_.locals[parameter];
    const Type type = local.type;
    local.index = code_.variable(local.name->text, type, type.id);
    assign(*variable_expression(local.index, type), *variable_expression(lent, type_decimal));
  }
  block(s.body);
  code_.line(s.last_line - line_before);
  return_at_end(header.event);
  complete_code(header.place.line);
}

void CodeWriter::complete_code(uint32_t line) {
  if (code_.has_too_many_variables()) {
    errors_.add(line, u"this script has more than %u variables: split it", most_names);
  } else if (!code_.finish()) {
    errors_.add(line, u"this script is too long: split it");
  }
}

void CodeWriter::body(Statement* first, const Type& result) {
  result_ = result;
  block(first);
  return_at_end();
  complete_code(/*line=*/1);
}

// A function with a result should have returned before, so it is an error when the function gets here. An event then
// answers nothing.
void CodeWriter::return_at_end(bool event) {
  const bool lacks_return = !event && !result_.is_void();
  code_.add(SM_RETURN, without_value, lacks_return);
}

bool CodeWriter::expression(Expr* e, const std::vector<Local>& variables) {
  check_.locals = variables;
  if (!check_.value(e).known() || errors_.count()) return false;
  push_owned(*e, e->type);  // pushes a copy if the value belongs to a variable or constant
  return code_.finish() && !errors_.count();
}

void CodeWriter::block(Statement* s) {
  for (; s; s = s->after) {
    if (s->line > line_before_) code_.line(s->line - line_before_);
    statement(*s);
    if (!held_.empty()) let_go();  // empties the hidden variables that have held objects for this statement
  }
}

// The expression LEFT op RIGHT, as if it stood in a script.
Expr* CodeWriter::operation(Op op, Expr& left, Expr& right) {
  return arena_.make<Expr>(Expr{.kind = Expr::binary, .op = op, .place = left.place, .left = &left, .right = &right});
}

void CodeWriter::statement(Statement& s) {
  switch (s.kind) {
    case Statement::declare: return declare(static_cast<Declare&>(s));
    case Statement::evaluate: return evaluate(static_cast<Evaluate&>(s));
    case Statement::assign: return assign(static_cast<Assign&>(s));
    case Statement::step: return step(static_cast<Step&>(s));
    case Statement::if_statement: return if_statement(static_cast<IfStatement&>(s));
    case Statement::while_loop: return while_loop(static_cast<WhileLoop&>(s));
    case Statement::for_loop: return for_loop(static_cast<ForLoop&>(s));
    case Statement::exit_loop:
    case Statement::continue_loop: return leave_loop(s);
    case Statement::return_statement: return return_statement(static_cast<ReturnStatement&>(s));
    case Statement::try_statement: return try_statement(static_cast<TryStatement&>(s));
    case Statement::throw_statement: return throw_statement(static_cast<ThrowStatement&>(s));
    case Statement::destroy: return destroy(static_cast<Destroy&>(s));
    case Statement::halt: {
      const bool at_once = !static_cast<Halt&>(s).close;  // without the application's event `close`
      return code_.add(SM_HALT, at_once);
    }
    case Statement::sql: return sql(*static_cast<SqlNode&>(s).sql);
  }
}

void CodeWriter::evaluate(Evaluate& s) {
  if (!check_.call(s.value).known()) return;
  push_as_it_is(*s.value);
  code_.add(SM_LVALUE_EXPR);  // drops the result
}

// TARGET = VALUE, or with `combined` TARGET += VALUE and the like.
void CodeWriter::assign(Assign& s) {
  Expr* target = s.target;
  if (!check_.target(target)) {
    check_.value(s.value);  // reports the errors in the value
    return;
  }
  if (!s.combined) {
    const std::u16string name = target->name ? target->name->text : u"this item";
    if (check_.value_for(s.value, target->type, u"'" + name + u"'")) assign(*target, *s.value);
    return;
  }
  Expr* sum = operation(s.op, *target, *s.value);
  const Type type = check_.value(sum);
  if (!type.known()) return;
  if (check_.fits(/*from=*/type, /*to=*/target->type)) return combine(*target, *sum);
  errors_.add(s.line, u"the result is %s, which %s can't take", check_.type_text(type), check_.type_text(target->type));
}

void CodeWriter::step(Step& s) {
  if (!check_.target(s.target) || !check_.value(s.target).known()) return;
  const Type& t = s.target->type;
  if (!t.is_numeric() && !t.is_any()) {
    errors_.add(s.line, u"only numbers can be counted %s, but this is %s", s.down ? u"down" : u"up",
                check_.type_text(t));
  } else if (set_by_call(*s.target)) {  // a property has no place that could be stepped: TARGET = TARGET + 1
    Expr* sum = operation(s.down ? Op::subtract : Op::add, *s.target, *check_.number(s.target->place, 1));
    check_.value(sum);
    combine(*s.target, *sum);
  } else {
    step(*s.target, s.down);
  }
}

void CodeWriter::throw_statement(ThrowStatement& s) {
  const Type t = check_.value(s.value);
  if (!t.known()) return;
  if (!can_be_thrown(t)) {
    errors_.add(s.line, u"only exceptions can be thrown, but this is %s", check_.type_text(t));
    return;
  }
  push(*s.value, t);
  code_.add(SM_THROW_EXCEPTION);
}

void CodeWriter::destroy(Destroy& s) {
  const Type t = check_.value(s.value);
  if (!t.known()) return;
  if (!t.is_object() || t.structure) {
    errors_.add(s.line, u"only objects can be destroyed, but this is %s", check_.type_text(t));
    return;
  }
  push(*s.value, t);
  code_.add(SM_DESTROY);
}

// The variable of a clause, which is known in that clause only. Clauses behind each other share one if they use the
// same name for the same class. But a variable that is known around the clause keeps its value.
uint16_t CodeWriter::caught_variable(Name name, const Type& type) {
  const bool hides_another = check_.find_local(name);
  for (const Local& old : caught_) {
    if (!hides_another && old.name == name && old.type.same(type)) return old.index;
  }
  const uint16_t index = code_.variable(name->text, type, local_id(type));
  caught_.push_back({.name = name, .type = type, .index = index});
  return index;
}

// Makes a variable known from here on. False after an error; then the variable can't get a value.
bool CodeWriter::add_local(const Variable& variable, const Type& type) {
  if (const Local* old = check_.find_local(variable.name)) {
    const char16_t* message = u"'%s' is declared in this script already";
    if (old->parameter) message = u"'%s' is a parameter of this script already";
    errors_.add(variable.place.line, message, variable.name->text);
    return false;
  }
  Local local{.name = variable.name, .type = type};
  if (type.known()) local.index = code_.variable(variable.name->text, type, local_id(type));
  check_.locals.push_back(local);
  return type.known();
}

// A value in a declaration is assigned where the declaration stands.
void CodeWriter::declare(Declare& s) {
  for (Variable& variable : s.variables) {
    const Type type = check_.declared(variable.type, variable.bounds);
    Expr* value = variable.value;
    bool fits = true;
    const bool has_type = variable.type.name;  // else the type couldn't be read, and the value isn't looked at
    if (value && has_type) fits = check_.value_for(value, type, u"'" + variable.name->text + u"'");
    const bool added = add_local(variable, type);
    if (!added || !value || !fits) continue;
    Expr target;
    target.kind = Expr::named;
    target.name = variable.name;
    target.type = type;
    Binding binding;  // a local variable
    binding.index = check_.locals.back().index;
    target.binding = &binding;
    assign(target, *value);
  }
}

// Tests a condition. If it holds, the code goes on here, otherwise at `otherwise`. A condition that couldn't be read is
// null, and its error has been reported.
void CodeWriter::condition(Expr*& e, PCode::Label otherwise) {
  if (!e) return;
  check_.condition(e);
  if (!e->type.known()) return;
  push(*e, type_boolean);
  code_.jump(SM_JUMPFALSE, otherwise);
}

// An `elseif` is an if statement that stands alone in the `else` part of another one.
void CodeWriter::if_statement(IfStatement& first) {
  const PCode::Label end = code_.label();
  for (IfStatement* s = &first;; s = static_cast<IfStatement*>(s->otherwise)) {
    const PCode::Label other = code_.label();
    if (s->line > line_before_) code_.line(s->line - line_before_);
    condition(s->condition, other);
    block(s->then);
    if (s->otherwise) code_.jump(SM_JUMP, end);
    code_.place(other);
    const bool is_elseif = s->otherwise && s->otherwise->kind == Statement::if_statement && !s->otherwise->after;
    if (is_elseif) continue;
    block(s->otherwise);
    return code_.place(end);
  }
}

// The statements of a loop, in which `continue` leads to `again` and `exit` to `out`.
void CodeWriter::loop_body(Statement* body, PCode::Label again, PCode::Label out) {
  loops_.push_back({again, out, tries_.size()});
  block(body);
  loops_.pop_back();
}

void CodeWriter::while_loop(WhileLoop& s) {
  const PCode::Label again = code_.label();
  const PCode::Label out = code_.label();
  code_.place(again);
  condition(s.condition, out);
  loop_body(s.body, again, out);
  code_.jump(SM_JUMP, again);
  code_.place(out);
}

// Checks the parts of a `for` loop. False: there is an error. `range` becomes the type of the last value and the step.
// It is the variable's type or, if that has no sign, a wider type with a sign.
bool CodeWriter::check_for_loop(ForLoop& s, Type& range) {
  if (!s.variable) return false;
  Type type = check_.target(s.variable) ? check_.value(s.variable) : Type(type_unknown);
  const auto refuse = [&](const char16_t* why) {
    errors_.add(s.line, why, s.variable->name->text, check_.type_text(type));
    return false;
  };
  if (type.known() && (!type.is_numeric() || set_by_call(*s.variable))) {
    refuse(u"'%s' can't count: it is %s, not a variable with a number");
    type = type_unknown;
  }
  range = type;
  if (type.id == type_uint) range = type_long;
  if (type.id == type_ulong) range = type_longlong;
  if (!s.by) s.by = check_.number(s.variable->place, 1);
  // The last value as it stands in the script, before it is converted.
  const Constant* last = check_.value(s.last).is_whole() ? s.last->constant : nullptr;
  Expr* converted = s.last;
  bool ok = s.last->type.known() && check_.value_for(converted, range, u"the last value of the loop");
  // What isn't known to be whole, or to fit, is converted when the loop begins.
  if (last || !type.is_whole()) s.last = converted;
  ok &= check_.value_for(s.first, type, u"the first value of the loop");
  ok &= check_.value_for(s.by, range, u"'step'");
  if (!ok || !type.is_whole()) return ok;
  if (s.by->constant && !s.by->constant->whole) return refuse(u"'%s' is %s, so this step is 0 and the loop never ends");
  if (!last) return true;
  // Conversion cuts off what the type can't hold. Counting down may end below 0, also for a variable without a sign.
  Constant held = *last;
  check_.convert(held, last->whole < 0 ? range : type);
  if (held.whole != last->whole) return refuse(u"'%s' is %s and can't hold the last value of the loop");
  return true;
}

namespace {

// What a whole number needs to hold all values of the type, and less than 0. A type that can have fractions needs more
// than any of them.
int width(const Type& type) {
  if (!type.is_whole()) return 4;
  switch (type.id) {
    case type_integer: return 1;
    case type_uint:
    case type_long: return 2;
    default: return 3;
  }
}

struct Ends {
  int64_t least;
  int64_t most;
};

Ends ends_of(const Type& whole) {
  switch (whole.id) {
    case type_integer: return {INT16_MIN, INT16_MAX};
    case type_uint: return {0, UINT16_MAX};
    case type_long: return {INT32_MIN, INT32_MAX};
    case type_ulong: return {0, UINT32_MAX};
    default: return {INT64_MIN, INT64_MAX};
  }
}

}  // namespace

// A call that answers the last value as a whole number, or raises an error when that lies beyond `least` or `most`.
Expr* CodeWriter::last_of_loop(Expr& last, int64_t least, int64_t most, bool down) {
  const GivenArgument given[] = {
      {.type = last.type}, {.type = type_longlong}, {.type = type_longlong}, {.type = type_boolean}};
  Binding* const binding = arena_.make<Binding>();
  binding->kind = Binding::class_function;
  binding->target = model_.find_routine(model_.system_functions(), names_.name_of("__last_of_loop"), given).target;
  const auto number = [&](int64_t whole) {
    return check_.literal(last.place, {.type = type_longlong, .whole = whole});
  };
  Expr* const items[] = {&last, number(least), number(most),
                         check_.literal(last.place, {.type = type_boolean, .whole = down})};
  Expr* const call = arena_.make<Expr>(Expr{.kind = Expr::call, .place = last.place});
  call->items = arena_.list(std::vector<Expr*>(std::begin(items), std::end(items)));
  call->type = type_longlong;
  call->binding = binding;
  return call;
}

// Is for a loop that is about to run, in the direction `down`. When its variable can't reach the last value, the code
// raises an error. Otherwise it puts the last value into `reached`, if that is given; a variable without a sign counts
// down to 0 at most.
void CodeWriter::check_last(Expr& last, Expr* reached, Expr& by, const Type& variable, bool down) {
  const auto raise_if = [&](Expr& left, Act act, Expr& right) {
    const PCode::Label fine = code_.label();
    push(left, right.type);
    push(right, right.type);
    code_.add(opcode(act, right.type.id));
    code_.jump(SM_JUMPFALSE, fine);
    push(*last_of_loop(last, /*least=*/INT64_MAX, /*most=*/INT64_MIN, down), type_longlong);
    code_.add(SM_LVALUE_EXPR);  // drops the result
    code_.place(fine);
  };
  const bool may_stand_still = !by.constant && !down;  // a step of 0 counts as one upwards
  if (may_stand_still) raise_if(by, Act::equal, *check_.number(by.place, 0, by.type));
  if (!reached) return;

  const Ends ends = ends_of(variable);
  const bool has_sign = ends.least < 0;
  const bool ends_at_0 = !has_sign && down;
  Expr* whole = &last;
  if (!last.type.is_whole()) {
    const int64_t least = has_sign ? ends.least : INT64_MIN;
    whole = hold_value(*last_of_loop(last, least, ends.most, down), type_longlong);
  } else if (!ends_at_0) {
    const int64_t end = down ? ends.least : ends.most;
    raise_if(last, down ? Act::less : Act::greater, *check_.literal(last.place, {.type = last.type, .whole = end}));
  }
  if (!ends_at_0) return assign(*reached, *whole);
  const PCode::Label below = code_.label();
  assign(*reached, *check_.number(last.place, 0, reached->type));
  push(*whole, whole->type);
  push(*check_.number(last.place, 0, whole->type), whole->type);
  code_.add(opcode(Act::greater, whole->type.id));
  code_.jump(SM_JUMPFALSE, below);
  assign(*reached, *whole);
  code_.place(below);
}

// The last value less one step, in a type that is wide enough for it. As long as the variable hasn't passed this value,
// there is another round.
Expr* CodeWriter::last_but_one(Expr& last, Expr& by, const Type& range) {
  if (range.is_whole() && last.constant && by.constant) {
    // Unsigned, since the subtraction may overflow.
    const int64_t number = int64_t(uint64_t(last.constant->whole) - uint64_t(by.constant->whole));
    const Constant wide{.type = type_longlong, .whole = number};
    Constant narrow = wide;
    check_.convert(narrow, range);
    return check_.literal(by.place, narrow.whole == wide.whole ? narrow : wide);
  }
  Expr* difference = operation(Op::subtract, last, by);
  difference->type = range.is_whole() ? type_longlong : range;
  return hold_value(*difference, difference->type);
}

// The last value and the step are computed once. The variable is compared before it is stepped, so that a
// loop up to the largest number of its type ends, too.
void CodeWriter::for_loop(ForLoop& s) {
  const PCode::Label body = code_.label();
  const PCode::Label again = code_.label();
  const PCode::Label out = code_.label();
  Type range;
  if (!check_for_loop(s, range)) return loop_body(s.body, again, out);  // this reports the errors in the body
  Expr& variable = *s.variable;
  assign(variable, *s.first);
  // The last value is compared as it is, so it is held in a type that is wide enough for it.
  const bool is_whole = variable.type.is_whole();
  const bool is_settled = s.last->constant && (!is_whole || s.last->type.is_whole());
  Type held = range;
  if (is_whole && width(s.last->type) > width(range)) held = s.last->type.is_whole() ? type_longlong : s.last->type;
  Expr& last = is_settled ? *s.last : *hold_value(*s.last, held);
  Expr& by = s.by->constant ? *s.by : *hold_value(*s.by, range);
  const bool by_one = range.is_whole() && by.constant && by.constant->whole == 1;
  const auto test = [&](Expr& left, Act act, Expr& right) {
    push(left, right.type);
    push(right, right.type);
    code_.add(opcode(act, right.type.id));
  };
  // Writes the code for the direction of the step. If the step is only known when the script runs, writes code for both
  // directions.
  const auto by_direction = [&](auto&& write) {
    if (by.constant) {
      Constant sign = *by.constant;
      check_.convert(sign, type_double);
      return write(sign.real < 0 ? Act::greater_equal : Act::less_equal);
    }
    const PCode::Label down = code_.label();
    const PCode::Label end = code_.label();
    test(by, Act::greater_equal, *check_.number(by.place, 0, range));
    code_.jump(SM_JUMPFALSE, down);
    write(Act::less_equal);
    code_.jump(SM_JUMP, end);
    code_.place(down);
    write(Act::greater_equal);
    code_.place(end);
  };

  // Before the first round, the code tests whether there is one at all.
  by_direction([&](Act within) {
    test(variable, within, last);
    code_.jump(SM_JUMPFALSE, out);
  });
  Expr* reached = &last;
  if (is_settled && is_whole && ends_of(variable.type).least == 0)
    reached = check_.literal(last.place, {.type = range, .whole = std::max<int64_t>(last.constant->whole, 0)});
  const bool may_be_beyond = is_whole && !is_settled && (!variable.type.same(range) || !held.same(range));
  if (may_be_beyond) reached = new_hidden_variable(range);
  if (may_be_beyond || !by.constant) {
    by_direction([&](Act within) {
      check_last(last, may_be_beyond ? reached : nullptr, by, variable.type, within == Act::greater_equal);
    });
  }
  Expr& limit = by_one ? *reached : *last_but_one(*reached, by, range);
  code_.place(body);
  loop_body(s.body, again, out);
  code_.line(s.line - line_before_);
  code_.place(again);

  // After each round: the comparison stays on the stack while the variable is stepped.
  by_direction([&](Act within) {
    test(variable, by_one ? Act::less : within, limit);
    const Place place = push_place(variable);  // `form` says what lies on the stack: an address, or a package
    if (!by_one) push(by, variable.type);
    code_.add(opcode(by_one ? Act::increment : Act::add_assign, variable.type.id), place.form, unused_word);
    code_.jump(SM_JUMPTRUE, body);
  });
  code_.place(out);
}

void CodeWriter::leave_tries(size_t down_to) {
  for (size_t i = tries_.size(); i > down_to; --i) {
    const TryScope& left = tries_[i - 1];
    if (left.has_finally) code_.jump(SM_GOSUB, left.finally_part);  // runs the part and comes back
    code_.add(SM_POP_TRY);
  }
}

void CodeWriter::leave_loop(const Statement& s) {
  const bool exit = s.kind == Statement::exit_loop;
  if (loops_.empty()) {
    errors_.add(s.line, u"'%s' stands only in a loop", exit ? u"exit" : u"continue");
    return;
  }
  const LoopScope& loop = loops_.back();
  for (size_t i = loop.tries; i < tries_.size(); ++i) {
    if (!tries_[i].in_finally) continue;
    errors_.add(s.line, u"a 'finally' part can't be left by '%s'", exit ? u"exit" : u"continue");
    return;
  }
  leave_tries(loop.tries);
  code_.jump(SM_JUMP, exit ? loop.out : loop.again);
}

void CodeWriter::return_statement(ReturnStatement& s) {
  if (std::ranges::any_of(tries_, &TryScope::in_finally)) {
    errors_.add(s.line, u"a 'finally' part can't be left by 'return'");
    if (s.value) check_.value(s.value);
    return;
  }
  if (!s.value) {
    if (!result_.is_void() && result_.known()) {
      errors_.add(s.line, u"'return' needs a value here: %s", check_.type_text(result_));
      return;
    }
    leave_tries(/*down_to=*/0);
    code_.add(SM_RETURN, without_value, /*lacks_value=*/false);
    return;
  }
  if (result_.is_void()) {
    if (check_.value(s.value).known()) errors_.add(s.line, u"this script has no result, so 'return' takes no value");
    return;
  }
  if (!check_.value_for(s.value, result_, u"the result")) return;
  Expr* value = s.value;
  const bool rounds =
      result_.id == type_decimal && result_.places != any_places && result_.places != value->type.places;
  // A variable rounds the value, or keeps it while the `finally` parts run.
  if ((rounds || !tries_.empty()) && !value->constant) value = hold_value(*value, result_);
  leave_tries(/*down_to=*/0);
  push_owned(*value, result_);
  code_.add(SM_RETURN, with_value, /*lacks_value=*/false);
}

bool CodeWriter::can_be_thrown(const Type& type) {
  const auto throwable = model_.find_class(names_.name_of("throwable"));
  if (!type.is_object()) return false;
  return !throwable || model_.descends(type, *throwable);
}

// catch (CLASS NAME): goes to `end` after the clause's code, and to the next clause when the exception is of another
// class. If the first line of the clause couldn't be read, the clause has no name.
void CodeWriter::catch_clause(CatchClause& clause, PCode::Label end) {
  const PCode::Label next = code_.label();
  Type type = clause.name ? check_.declared(clause.type, /*bounds=*/{}) : Type(type_unknown);
  if (type.known() && !can_be_thrown(type)) {
    errors_.add(clause.place.line, u"'%s' is no exception, so it can't be caught", clause.type.name->text);
    type = type_unknown;
  }
  const size_t locals = check_.locals.size();
  Local variable{.name = clause.name, .type = type};
  if (type.known()) {
    variable.index = caught_variable(clause.name, type);
    code_.line(clause.place.line - line_before_);
    code_.add(SM_PUSH_LOCAL_VAR_RP, variable.index);
    code_.add(SM_CATCH_EXCEPTION);
    code_.jump(SM_JUMPFALSE, next);
  }
  if (clause.name) check_.locals.push_back(variable);
  block(clause.body);
  if (clause.name) check_.locals[locals].name = nullptr;  // known in its clause only
  code_.jump(SM_JUMP, end);
  code_.place(next);
}

// The code lies in this order: the body, the clauses, the call of the `finally` part, and the
// `finally` part itself.
void CodeWriter::try_statement(TryStatement& s) {
  const PCode::Label clauses = code_.label();
  const PCode::Label after_clauses = code_.label();
  const PCode::Label finally_part = code_.label();
  const PCode::Label end = code_.label();
  code_.jump(SM_PUSH_TRY, clauses, after_clauses);
  tries_.push_back({.finally_part = finally_part, .has_finally = s.has_finally, .in_finally = false});
  block(s.body);
  code_.jump(SM_JUMP, after_clauses);
  code_.place(clauses);
  for (CatchClause& each : s.clauses) catch_clause(each, after_clauses);
  code_.place(after_clauses);
  if (s.has_finally) code_.jump(SM_GOSUB, finally_part);
  code_.add(SM_POP_TRY);
  if (s.has_finally) {
    code_.jump(SM_JUMP, end);
    code_.place(finally_part);
    tries_.back().in_finally = true;
    block(s.finally_part);
    code_.add(SM_RETURN_SUB);
  }
  tries_.pop_back();
  code_.place(end);
}

}  // namespace kx::compiler

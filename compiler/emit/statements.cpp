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

// The variable of a clause, which is known in that clause only. Clauses that follow each other share one if they use
// the same name for the same class. But a variable that is known around the clause keeps its value.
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
    if (s->otherwise && std::ranges::any_of(tries_, &TryScope::in_finally)) skip_after_error(end);
    const bool is_elseif = s->otherwise && s->otherwise->kind == Statement::if_statement && !s->otherwise->after;
    if (is_elseif) continue;
    block(s->otherwise);
    return code_.place(end);
  }
}

// Within a finally part, a statement that fails is left out by going on as if no condition held (see `next_statement`
// in the runtime). This leads that way to `end`, past the branches that stand here. It costs nothing when the script
// runs.
void CodeWriter::skip_after_error(PCode::Label end) {
  const PCode::Label branches = code_.label();
  code_.add(SM_PUSH_CONST_BOOL, true);
  code_.jump(SM_JUMPTRUE, branches);
  code_.jump(SM_JUMP, end);
  code_.place(branches);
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

// Checks the parts of a `for` loop. False: there is an error. `range` becomes a type that holds all values of the
// variable and, unless the variable takes fractions, has a sign.
bool CodeWriter::check_for_loop(ForLoop& s, Type& range) {
  if (!s.variable) return false;
  Type type = check_.target(s.variable) ? check_.value(s.variable) : Type(type_unknown);
  const auto refuse = [&](const char16_t* why) {
    errors_.add(s.line, why, s.variable->name->text, check_.type_text(type));
    return false;
  };
  if (type.known() && (!type.is_numeric() || set_by_call(*s.variable))) {
    refuse(u"'%s' can't be the counter of a loop: it is %s, not a numeric variable");
    type = type_unknown;
  }
  range = type;
  if (type.id == type_uint) range = type_long;
  if (type.id == type_ulong) range = type_longlong;
  if (type.id == type_decimal) range.places = any_places;  // the last value isn't rounded
  if (!s.by) s.by = check_.number(s.variable->place, 1);
  // The last value as it stands in the script, before it is converted.
  const Constant* last = check_.value(s.last).is_whole() ? s.last->constant : nullptr;
  if (last && type.is_whole()) {
    // Conversion cuts off what the type can't hold. Counting down may end below 0, also for a variable without a sign.
    Constant held = *last;
    check_.convert(held, last->whole < 0 ? range : type);
    if (held.whole != last->whole) return refuse(u"'%s' is %s and can't hold the end value of the loop");
  }
  Expr* converted = s.last;
  bool ok = s.last->type.known() && check_.value_for(converted, range, u"the end value of the loop");
  // What isn't known to be whole, or to fit, is converted when the loop begins.
  if (last || !type.is_whole()) s.last = converted;
  ok &= check_.value_for(s.first, type, u"the start value of the loop");
  ok &= check_.value_for(s.by, type.is_whole() ? Type(type_longlong) : type, u"'step'");
  if (!ok || !type.is_whole()) return ok;
  if (s.by->constant && !s.by->constant->whole) return refuse(u"'%s' is %s, so this step is 0 and the loop never ends");
  return true;
}

namespace {

struct Ends {
  int64_t least;
  int64_t most;
  bool holds(const Ends& other) const { return least <= other.least && most >= other.most; }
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

// Pushes whether the comparison holds, in the type of the right value.
void CodeWriter::push_test(Expr& left, Act act, Expr& right) {
  push(left, right.type);
  push(right, right.type);
  code_.add(opcode(act, right.type.id));
}

// A call that answers the last value as a whole number which the variable can hold: the first one after it, if it has
// a fraction. The answer is null if the loop has no round, and an error is raised if the variable can't get there.
// `down` says whether the loop counts down.
Expr* CodeWriter::last_of_loop(Expr& last, int64_t least, int64_t most, Expr& down) {
  const auto number = [&](int64_t whole) {
    return check_.literal(last.place, {.type = type_longlong, .whole = whole});
  };
  return hidden_call("__last_of_loop", {&last, number(least), number(most), &down});
}

// A call of a built-in function that is only there for the compiler, and answers a longlong.
Expr* CodeWriter::hidden_call(const char* function, const std::vector<Expr*>& arguments) {
  std::vector<GivenArgument> given;
  for (const Expr* argument : arguments) given.push_back({.type = argument->type});
  Binding* const binding = arena_.make<Binding>();
  binding->kind = Binding::class_function;
  binding->target = model_.find_routine(model_.system_functions(), names_.name_of(function), given).target;
  Expr* const call = arena_.make<Expr>(Expr{.kind = Expr::call, .place = arguments[0]->place});
  call->items = arena_.list(arguments);
  call->type = type_longlong;
  call->binding = binding;
  return call;
}

// Raises the error for a loop that would never end.
void CodeWriter::raise_endless(Expr& last) {
  Expr& never = *check_.literal(last.place, {.type = type_boolean, .whole = false});
  push(*last_of_loop(*check_.number(last.place, 0), /*least=*/INT64_MAX, /*most=*/INT64_MIN, never), type_longlong);
  code_.add(SM_LVALUE_EXPR);  // drops the result
}

// Raises it if the comparison holds.
void CodeWriter::refuse_endless(Expr& left, Act act, Expr& right, Expr& last) {
  const PCode::Label fine = code_.label();
  push_test(left, act, right);
  code_.jump(SM_JUMPFALSE, fine);
  raise_endless(last);
  code_.place(fine);
}

// Writes the code for the direction of the step. If the step is only known when the script runs, writes code for both
// directions. `write` gets the comparison that holds between the variable and the last value.
template <class Write>
void CodeWriter::by_direction(Expr& by, Write&& write) {
  if (by.constant) {
    Constant sign = *by.constant;
    check_.convert(sign, type_double);
    return write(sign.real < 0 ? Act::greater_equal : Act::less_equal);
  }
  const PCode::Label down = code_.label();
  const PCode::Label end = code_.label();
  push_test(by, Act::greater_equal, *check_.number(by.place, 0, by.type));
  code_.jump(SM_JUMPFALSE, down);
  write(Act::less_equal);
  code_.jump(SM_JUMP, end);
  code_.place(down);
  write(Act::greater_equal);
  code_.place(end);
}

// The last value and the step are computed once. A loop has a round for each value of its variable that isn't beyond
// the last value, and these are compared as they are, whatever their types.
void CodeWriter::for_loop(ForLoop& s) {
  const LoopScope loop{.again = code_.label(), .out = code_.label(), .tries = 0};
  Type range;
  if (!check_for_loop(s, range)) return loop_body(s.body, loop.again, loop.out);  // this reports the errors in the body
  assign(*s.variable, *s.first);
  if (range.is_whole()) count(s, range, loop);
  else measure(s, range, loop);
  code_.place(loop.out);
}

void CodeWriter::leave_if_null(Expr& value, PCode::Label out) {
  push_test(value, Act::equal, value);  // which doesn't hold for a null
  code_.jump(SM_JUMPFALSE, out);
}

// Goes to `out` unless the variable is within the last value. A null is neither within nor beyond.
void CodeWriter::enter_loop(ForLoop& s, Expr& last, Expr& by, PCode::Label out) {
  by_direction(by, [&](Act within) {
    push_test(*s.variable, within, last);
    code_.jump(SM_JUMPFALSE, out);
  });
}

// A loop of whole numbers. The variable is compared before it is stepped, so that a loop up to the largest number of
// its type ends, too.
void CodeWriter::count(ForLoop& s, const Type& range, const LoopScope& loop) {
  // The last value is computed before the step, and both before anything is compared.
  const bool fits = s.last->type.is_whole() && ends_of(s.variable->type).holds(ends_of(s.last->type));
  if (!(s.last->constant && s.last->type.is_whole())) s.last = hold_value(*s.last, fits ? range : s.last->type);
  Expr* by = s.by;
  if (!by->constant && by->type.is_whole()) {
    by = hold_value(*by, by->type.id == type_ulong || by->type.id == type_longlong ? type_longlong : type_long);
  } else if (!by->constant) {
    by = hold_value(*hidden_call("__step_of_loop", {by}), type_longlong);
  }
  if (!by->constant) leave_if_null(*by, loop.out);

  Expr* const last = enter_count(s, *by, range, fits, loop.out);
  if (!by->constant) refuse_endless(*by, Act::equal, *check_.number(by->place, 0, by->type), *last);
  count_rounds(s, *last, *by, range, loop);
}

// Goes to `out` unless the variable is within the last value, and raises an error if it can never get there. Answers
// the last value in the type with which the variable is compared. `fits`: the variable's type has each of its values.
Expr* CodeWriter::enter_count(ForLoop& s, Expr& by, const Type& range, bool fits, PCode::Label out) {
  const Ends ends = ends_of(s.variable->type);
  Expr* last = s.last;
  const bool is_number = last->constant && last->type.is_whole();
  const bool is_down = by.constant && by.constant->whole < 0;
  const bool ends_below_0 = is_number && last->constant->whole < 0 && ends.least == 0;
  if (ends_below_0 && is_down) last = check_.number(last->place, 0, range);
  const bool is_settled = is_number && (!ends_below_0 || by.constant);
  // Most last values are whole numbers of a wider type, such as upperbound() for an int.
  const bool is_wider = !is_number && !fits && last->type.is_whole() && ends_of(last->type).holds(ends);
  if (is_wider && by.constant && (ends.least < 0 || !is_down)) {
    enter_loop(s, *last, by, out);
    const int64_t end = is_down ? ends.least : ends.most;
    Expr* const bound = check_.literal(last->place, {.type = last->type, .whole = end});
    refuse_endless(*last, is_down ? Act::less : Act::greater, *bound, *last);
    return hold_value(*last, range);
  }
  if (!is_settled && !fits) {
    Expr* down = check_.literal(last->place, {.type = type_boolean, .whole = is_down});
    if (!by.constant) {
      down = operation(Op::less, by, *check_.number(by.place, 0, by.type));
      check_.value(down);
    }
    last = hold_value(*last_of_loop(*last, ends.least, ends.most, *down), range);
  }
  enter_loop(s, *last, by, out);
  return last;
}

// The end of each round: compares the variable, steps it, and goes back.
void CodeWriter::count_rounds(ForLoop& s, Expr& last, Expr& by, const Type& range, const LoopScope& loop) {
  Expr& variable = *s.variable;
  // One step before the last value there is another round. Only numbers of 64 bits may have no such value.
  const bool by_one = by.constant && by.constant->whole == 1;
  const bool is_small = by.constant ? by.constant->whole == int32_t(by.constant->whole) : by.type.id == type_long;
  const bool has_limit = is_small && variable.type.id != type_longlong;
  Expr* limit = &last;
  if (has_limit && !by_one) limit = last_but_one(last, by, range);

  const PCode::Label body = start_body(s, loop);
  by_direction(by, [&](Act within) {
    const auto step = [&](Opcode op, Expr* value) {  // the comparison stays on the stack meanwhile
      const Place place = push_place(variable);      // `form` says what lies on the stack: an address, or a package
      if (value) push(*value, variable.type);
      if (op == opcode(Act::assign, variable.type.id)) code_.add(op, place.form);
      else code_.add(op, place.form, unused_word);
    };
    if (by_one) {
      push_test(variable, Act::less, *limit);
      step(opcode(Act::increment, variable.type.id), nullptr);
    } else if (has_limit) {
      push_test(variable, within, *limit);
      step(opcode(Act::add_assign, variable.type.id), &by);
    } else {
      Expr* sum = operation(Op::add, variable, by);
      sum->type = type_longlong;
      sum = hold_value(*sum, type_longlong);
      const bool up = within == Act::less_equal;
      push_test(variable, up ? Act::less : Act::greater, *sum);  // else it has overflowed
      push_test(last, up ? Act::greater_equal : Act::less_equal, *sum);
      code_.add(SM_AND);
      step(opcode(Act::assign, variable.type.id), sum);
    }
    code_.jump(SM_JUMPTRUE, body);
  });
}

// The last value less one step, in a type that is wide enough for it. As long as the variable hasn't passed this value,
// there is another round.
Expr* CodeWriter::last_but_one(Expr& last, Expr& by, const Type& range) {
  if (last.constant && by.constant) {
    const Constant wide{.type = type_longlong, .whole = last.constant->whole - by.constant->whole};
    Constant narrow = wide;
    check_.convert(narrow, range);
    return check_.literal(by.place, narrow.whole == wide.whole ? narrow : wide);
  }
  Expr* difference = operation(Op::subtract, last, by);
  difference->type = type_longlong;
  return hold_value(*difference, type_longlong);
}

// A loop whose variable can have fractions.
void CodeWriter::measure(ForLoop& s, const Type& range, const LoopScope& loop) {
  Expr& variable = *s.variable;
  Expr& last = s.last->constant ? *s.last : *hold_value(*s.last, range);
  Expr& by = s.by->constant ? *s.by : *hold_value(*s.by, variable.type);
  if (!by.constant) leave_if_null(by, loop.out);
  enter_loop(s, last, by, loop.out);

  // The step may be too small for the variable, which then stays where it is. Only the variable itself knows how it
  // rounds, since it may be another script's.
  const auto step = [&] {
    Expr* sum = operation(Op::add, variable, by);
    sum->type = range;
    assign(variable, *sum);
  };
  Expr& first = *hold_value(variable, range);
  const PCode::Label fine = code_.label();
  step();
  push_test(variable, Act::equal, first);
  assign(variable, first);
  code_.jump(SM_JUMPFALSE, fine);
  raise_endless(last);
  code_.place(fine);

  const PCode::Label body = start_body(s, loop);
  by_direction(by, [&](Act within) {
    step();
    push_test(variable, within, last);
    code_.jump(SM_JUMPTRUE, body);
  });
}

// Writes the statements of a `for` loop, and answers where they begin.
PCode::Label CodeWriter::start_body(ForLoop& s, const LoopScope& loop) {
  held_.clear();  // what the loop holds are numbers, and the body's first statement mustn't empty them
  // A finally part goes on after the loop when something has failed before the first round. The way there is the one
  // of conditions that don't hold, so there has to be one. It costs nothing when the script runs.
  code_.add(SM_PUSH_CONST_BOOL, true);
  code_.jump(SM_JUMPFALSE, loop.out);
  const PCode::Label body = code_.label();
  code_.place(body);
  loop_body(s.body, loop.again, loop.out);
  code_.line(s.line - line_before_);
  code_.place(loop.again);
  return body;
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
    errors_.add(s.line, u"'%s' is only allowed in a loop", exit ? u"exit" : u"continue");
    return;
  }
  const LoopScope& loop = loops_.back();
  for (size_t i = loop.tries; i < tries_.size(); ++i) {
    if (!tries_[i].in_finally) continue;
    errors_.add(s.line, u"'%s' can't leave a 'finally' part", exit ? u"exit" : u"continue");
    return;
  }
  leave_tries(loop.tries);
  code_.jump(SM_JUMP, exit ? loop.out : loop.again);
}

void CodeWriter::return_statement(ReturnStatement& s) {
  if (std::ranges::any_of(tries_, &TryScope::in_finally)) {
    errors_.add(s.line, u"'return' can't leave a 'finally' part");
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
  const bool must_wait = !tries_.empty() && !value->constant;  // while the `finally` parts run
  if (must_wait || would_round(*value, result_)) value = hold_value(*value, result_);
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
    errors_.add(clause.place.line, u"'%s' isn't an exception, so it can't be caught", clause.type.name->text);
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
  empty(tries_.back().held);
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
  const std::vector<Expr*> held = std::move(tries_.back().held);
  tries_.pop_back();
  if (!tries_.empty()) tries_.back().held.insert(tries_.back().held.end(), held.begin(), held.end());
  code_.place(end);
}

}  // namespace kx::compiler

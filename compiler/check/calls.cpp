// Which function or event a call means. A function is looked up in the object, then in the objects around it, then
// among the application's external functions, the global functions and the built-in functions. The first function that
// fits is called.
//
// `post` in front of a call lets it run later, so nobody waits for its result. With `dynamic`, the function is only
// looked for when the call runs. `event` calls an event instead of a function. (These are the flags of a call.)
#include <algorithm>

#include "compiler/check/builtins.h"
#include "compiler/check/check.h"
#include "platform/date/order.h"
#include "runtime/engine/references.h"
#include "runtime/values/dates.h"
#include "runtime/values/text.h"

namespace kx::compiler {

static constexpr std::u16string_view posted_reference =
    u"a posted call can't fill in a ref parameter: nobody waits for it";

// Finds the types of the arguments. False when an argument has no type, which has been reported.
bool Checker::check_arguments(Expr& e, std::vector<GivenArgument>& given) {
  bool known = true;
  for (Expr*& argument : e.items) {
    const Type type = value(argument);
    e.calls_out |= argument->calls_out;  // other scripts may run while it is evaluated
    if (!type.known()) known = false;
    given.push_back({.type = type, .variable = type.known() && can_be_changed(*argument)});
  }
  return known;
}

bool Checker::can_be_changed(const Expr& e) const {
  if (e.constant || is_outside_member(e)) return false;
  if (e.kind != Expr::named && e.kind != Expr::member && e.kind != Expr::index) return false;
  // A property gives a copy, so a change of its value or of a part of that would be lost.
  for (const Expr* part = &e; part; part = container_of(*part)) {
    if (property_of(*part)) return false;
  }
  return !readonly_parameter(e) && !guarded_field(e);
}

bool Checker::use_values_for_names(Expr& e, std::vector<GivenArgument>& given) {
  bool changed = false;
  for (size_t i = 0; i < e.items.size(); ++i) {
    Expr*& argument = e.items[i];
    if (argument->kind != Expr::named || !argument->binding) continue;
    const Type type = enumerated(argument, argument->name, /*of=*/nullptr);
    if (!type.known()) continue;
    given[i] = {.type = type, .variable = false};
    changed = true;
  }
  return changed;
}

Type Checker::call(Expr*& e) {
  if (e->kind != Expr::call) return value(e);
  const Type type = any_call(e);
  e->type = type;
  return type;
}

// The type of a call's result; void for a function without a result.
Type Checker::any_call(Expr*& e) {
  const bool has_object = e->left;  // OBJECT.NAME(...)
  if (!has_object && date_literal(e)) return e->type;
  Type receiver;
  if (has_object && e->left->kind != Expr::ancestor) {  // `super` alone has no value
    receiver = value(e->left);
    e->calls_out |= e->left->calls_out;
  }
  // The numbers of the arguments with `ref` in front. They are kept by number, since checking may replace the nodes.
  // Most calls are refused below if there are any.
  std::vector<size_t> marked;
  for (size_t i = 0; i < e->items.size(); ++i) {
    if (!e->items[i]->by_ref) continue;
    e->items[i]->by_ref = false;
    marked.push_back(i);
  }
  std::vector<GivenArgument> given;
  const bool known = check_arguments(*e, given);
  if (!known || !receiver.known()) return type_unknown;
  if (!has_object && datetime_literal(e)) return e->type;
  const Type result = has_object ? member_call(*e, given) : bare_call(e, given);
  if (marked.empty() || !result.known()) return result;

  // Objects of other systems don't declare their functions, so the call says which arguments they may change.
  const auto automation = model_.find_class(names_.name_of(u"omobject"));
  if (!is_outside_member(*e) || !automation || !model_.descends(e->binding->target->owner, *automation)) {
    errors_.add(e->place.line,
                u"'ref' is only written in calls of an oleobject; other functions declare it themselves");
    return type_unknown;
  }
  for (const size_t i : marked) {
    if (given[i].variable) e->items[i]->by_ref = true;
    else errors_.add(e->place.line, u"'ref' needs a variable, field or item that can be changed");
  }
  return result;
}

Type Checker::bare_call(Expr*& e, std::vector<GivenArgument>& given) {
  if (e->flags & call_dynamic) {
    if (!in_object(*e, u"a dynamic call")) return type_unknown;
    Expr* self = arena_.make<Expr>();
    self->kind = Expr::self;
    self->place = e->place;
    self->type = model_.self();
    e->left = self;
    return member_call(*e, given);
  }
  // The reason for an error: why the built-in function of this name can't be called, or else why the nearest function
  // of the name can't.
  Miss reason = Miss::unknown;
  const std::vector<GivenArgument> variables = given;
  const auto missed = [&](Miss miss) {
    if (reason == Miss::unknown || miss == Miss::hidden) reason = miss;
  };
  // The search goes from near to far. If nothing fits, it begins again, with names taken for enumerated values where
  // they can also mean those.
  for (bool first = true; first || use_values_for_names(*e, given); first = false) {
    uint16_t depth = 0;
    for (Type object = model_.object(); !object.is_void(); object = model_.enclosing(object), ++depth) {
      const Found method = model_.find_routine(object, e->name, given);
      if (method.target) return bind_call(*e, Binding::method, *method.target, depth);
      missed(method.miss);
    }
    const Found function = model_.find_function(e->name, given);
    if (function.target) return bind_call(*e, Binding::class_function, *function.target, /*depth=*/0);
    missed(function.miss);
    if (function.miss == Miss::unknown && find_in_line(e->name->text)) {
      const Type type = in_line_call(*e);
      if (type.known()) return type;
    }
    const Found built_in = model_.find_routine(model_.system_functions(), e->name, given);
    if (built_in.target) {
      if (made_literal(e)) return e->type;
      return bind_call(*e, Binding::class_function, *built_in.target, /*depth=*/0);
    }
    if (first && built_in.miss != Miss::unknown) reason = built_in.miss;
  }
  return no_function(*e, variables, reason, /*object=*/nullptr);
}

// Unknown after an error.
Type Checker::called_object(Expr& e) {
  Type object = e.left->type;
  if (e.left->kind == Expr::ancestor) {
    if (!in_object(e, u"'super'")) return type_unknown;
    object = model_.ancestor(model_.self());
    if (e.left->name) {  // super(ANCESTOR)
      const auto named = model_.find_class(e.left->name);
      if (!named || object.is_void() || !model_.descends(object, *named)) {
        errors_.add(e.place.line, u"'%s' isn't an ancestor of this object", e.left->name->text);
        return type_unknown;
      }
      object = *named;
    }
    e.left->type = object;
  } else if (is_outside_member(*e.left)) {
    object = e.left->binding->target->owner;
  }
  return object.is_object() ? object : no_object(e, object, u"functions");
}

Type Checker::dynamic_call(Expr& e, const std::vector<GivenArgument>& given, const Type& object) {
  const bool posted = e.flags & call_post;
  Target* called = arena_.make<Target>();
  called->name = e.name;
  called->slot = found_by_name;
  called->owner = object;
  // Which parameters are `ref` is only known when the call runs, so every variable is passed by reference.
  std::vector<Argument> arguments;
  for (const GivenArgument& argument : given) {
    const bool by_reference = argument.variable && !posted;
    arguments.push_back({argument.type, by_reference ? Parameter::by_reference : Parameter::by_value});
  }
  called->arguments = arena_.list(arguments);
  called->result = posted ? type_void : type_any;
  bind(e, Binding::method)->target = called;
  return called->result;
}

Type Checker::member_call(Expr& e, std::vector<GivenArgument>& given) {
  const Type object = called_object(e);
  if (!object.known()) return type_unknown;
  e.calls_out = true;
  if (e.flags & call_dynamic) return dynamic_call(e, given, object);
  const bool event = e.flags & call_event;
  Found found = model_.find_routine(object, e.name, given, event);
  const std::vector<GivenArgument> variables = given;
  const Miss reason = found.miss;
  // Perhaps an argument's name means the enumerated value, not the variable.
  while (!found.target && found.miss != Miss::unknown && use_values_for_names(e, given))
    found = model_.find_routine(object, e.name, given, event);
  if (found.target) return bind_call(e, Binding::method, *found.target, /*depth=*/0);
  if (found.miss == Miss::unknown && !event) {
    const Type result = outside_call(e, object);
    if (!result.is_void()) return e.flags & call_post ? Type(type_void) : result;
  }
  return no_function(e, variables, reason, &object);
}

// Its arguments get the types of the parameters.
Type Checker::bind_call(Expr& e, Binding::Kind kind, const Target& target, uint16_t depth) {
  Binding* b = bind(e, kind);
  b->target = &target;
  b->depth = depth;
  e.calls_out = true;
  for (size_t i = 0; i < e.items.size(); ++i) {
    const Argument* argument = target.argument(i);
    if (!argument) {
      // `...` would take the type of a file for the number of a line.
      const bool imports = target.owner.group == model_.system_functions().group && e.name->text.starts_with(u"import");
      if (imports && e.items[i]->type.is_enumerated())
        errors_.add(e.items[i]->place.line, u"'%s' takes the type of a file first", e.name->text);
      continue;
    }
    if (argument->mode != Parameter::by_reference) value_for(e.items[i], argument->type, u"this parameter");
    else if (e.flags & call_post) errors_.add(e.items[i]->place.line, posted_reference);
  }
  if (e.flags & call_post) return type_void;
  // Not every script keeps to the places that were declared: one from an older library does not.
  Type result = target.result;
  if (result.id == type_decimal) result.places = any_places;
  return result;
}

// Binds a call or field to the functions by which an extobject, such as an oleobject, looks up its members. Void for a
// call whose object has no such functions.
Type Checker::outside_call(Expr& e, const Type& object) {
  const bool call = e.kind == Expr::call;
  Type any_list = type_any;
  any_list.is_array = true;
  const GivenArgument to_call[] = {{type_string}, {type_uint}, {any_list}, {type_boolean}};  // name, count, arguments
  const GivenArgument to_read[] = {{type_string}, {type_boolean}};                           // name
  Found found;
  if (call) found = model_.find_routine(object, names_.name_of("__invoke_method"), to_call);
  else found = model_.find_routine(object, names_.name_of("__get_attribute"), to_read);
  if (found.target) {
    bind(e, Binding::outside_member)->target = found.target;
    e.calls_out = true;
    const bool posted = e.flags & call_post;
    for (const Expr* argument : e.items) {
      if (posted && argument->by_ref) errors_.add(argument->place.line, posted_reference);
    }
    return type_any;
  }
  if (call) return type_void;
  errors_.add(e.place.line, u"%s has no field '%s'", type_text(object), e.name->text);
  errors_.about(e.name->text);
  return type_unknown;
}

// The end of an error, such as "; it takes (long) or (string, long)". Functions with about as many parameters as the
// call has arguments come first.
std::u16string Checker::what_would_fit(const Expr& e, const Type* object) {
  std::vector<Type> owners;
  if (object) {
    owners.push_back(*object);
  } else {
    for (Type around = model_.object(); !around.is_void(); around = model_.enclosing(around)) owners.push_back(around);
    if (const auto global = model_.find_class(e.name)) owners.push_back(*global);
    owners.push_back(model_.system_functions());
  }
  std::vector<const Target*> targets;
  for (const Type& owner : owners) {
    const auto named = model_.routines_named(owner, e.name, e.flags & call_event);
    targets.insert(targets.end(), named.begin(), named.end());
  }
  const auto distance = [&](const Target* target) { return std::abs(int(target->arguments.size() - e.items.size())); };
  std::ranges::stable_sort(targets, {}, distance);
  std::vector<std::u16string> lists;
  for (const Target* target : targets) {
    std::u16string list = parameters_text(*target);
    if (!std::ranges::count(lists, list)) lists.push_back(std::move(list));
  }
  constexpr size_t most = 4;  // the rest becomes "or others"
  std::u16string text;
  for (size_t i = 0; i < lists.size() && i <= most; ++i) {
    text += i == 0 ? u"; it takes " : u" or ";
    text += i < most ? lists[i] : u"others";
  }
  return text;
}

// Reports a name that `object` doesn't have, and tells where the name is instead: an event may have been called as a
// function, or a function as an event, or the name may belong to an inner object.
void Checker::report_unknown(const Expr& e, const std::u16string& what, const Type& object) {
  const uint32_t line = e.place.line;
  const std::u16string& name = e.name->text;
  const bool event = e.flags & call_event;
  if (!model_.routines_named(object, e.name, !event).empty()) {
    if (event) errors_.add(line, u"'%s' is a function: call it without 'event'", name);
    else errors_.add(line, u"'%s' is an event: call it as object.event %s(...)", name, name);
    return;
  }
  const Type inner = model_.inner_with(object, e.name, event);
  if (inner.is_void()) return errors_.add(line, u"there is no %s", what);
  errors_.add(line, u"there is no %s, but %s has one: a script belongs to the type block above it", what,
              type_text(inner));
}

Type Checker::no_function(Expr& e, const std::vector<GivenArgument>& given, Miss miss, const Type* object) {
  std::u16string what = e.flags & call_event ? u"event '" : u"function '";
  what += e.name->text + u"'";
  if (object) what += u" of " + type_text(*object);
  std::u16string list;
  for (const GivenArgument& argument : given) {
    if (!list.empty()) list += u", ";
    list += type_text(argument.type);
  }
  const uint32_t line = e.place.line;
  switch (miss) {
    case Miss::unknown:
      if (!first_report(e.name)) return type_unknown;
      report_unknown(e, what, object ? *object : model_.object());
      break;
    case Miss::wrong_count:
      errors_.add(line, u"the %s doesn't take %u argument%s%s", what, given.size(), given.size() == 1 ? u"" : u"s",
                  what_would_fit(e, object));
      break;
    case Miss::not_accessible: errors_.add(line, u"the %s is private or protected", what); break;
    case Miss::not_a_variable:
      errors_.add(line, u"the %s fills in a ref parameter: give it a variable, field or item that may be changed here",
                  what);
      break;
    case Miss::wrong_reference:
    case Miss::narrower_reference:
      errors_.add(line, u"the %s fills in a ref parameter: its variable must be of the very same type, not (%s)%s",
                  what, list, what_would_fit(e, object));
      break;
    case Miss::hidden:
      errors_.add(line, u"an external function of the application hides the global %s: rename one of them", what);
      break;
    case Miss::ambiguous: errors_.add(line, u"more than one %s fits (%s) equally well", what, list); break;
    case Miss::not_loaded: errors_.add(line, u"the %s can't be read from its library", what); break;
    case Miss::conflict:
      errors_.add(line, u"the %s differs from the inherited one in its result or in ref and readonly", what);
      break;
    default: errors_.add(line, u"the %s doesn't take (%s)%s", what, list, what_would_fit(e, object));
  }
  errors_.about(e.name->text);
  return type_unknown;
}

// ---- Built-in functions that are instructions

namespace {
// The type of the instruction's result for these arguments; unknown if the instruction doesn't take them.
Type in_line_result(const InLine& function, std::span<Expr* const> given) {
  const auto is_number = [](const Type& type) { return type.is_numeric() || type.is_any(); };
  const bool two = given.size() == 2;
  if (function.shape == InLine::pair) {
    if (!two || !is_number(given[0]->type) || !is_number(given[1]->type)) return type_unknown;
    if (given[0]->type.is_any() || given[1]->type.is_any()) return function.result;
    return promoted(given[0]->type.id, given[1]->type.id);
  }
  // upperbound(ARRAY, DIMENSION)
  const bool has_dimension = function.shape == InLine::bound && two && is_number(given[1]->type);
  if (given.size() != 1 && !has_dimension) return type_unknown;
  const Type& first = given[0]->type;
  const bool any = first.is_any();
  bool fits = true;
  switch (function.shape) {
    case InLine::plain:
      if (any && function.op == SM_CEILING) return type_any;  // the result has the type of the number in the any
      fits = is_number(first);
      break;
    case InLine::own_type:
      if (first.is_numeric()) return promoted(first.id, type_long);  // at least a long
      fits = any;
      break;
    case InLine::text: fits = any || first.is_text(); break;
    case InLine::length: {
      const bool blob = first.id == type_blob && !first.is_array;
      fits = any || blob || first.is_text();
      break;
    }
    case InLine::object_test: fits = any || first.is_object(); break;
    case InLine::bound: fits = any || first.is_array; break;
    case InLine::null_test:
    case InLine::pair: break;
  }
  return fits ? Type(function.result) : Type(type_unknown);
}
}  // namespace

// Binds the call to a function that is an instruction. If the type is unknown, the caller goes on to the other built-in
// functions.
Type Checker::in_line_call(Expr& e) {
  const InLine& f = *find_in_line(e.name->text);
  Type result = in_line_result(f, e.items);
  if (!result.known()) return result;
  if (result.id == type_real) result = type_double;  // none of these instructions gives a real
  bind(e, Binding::in_line)->index = in_line_index(&f);
  e.type = result;
  return result;
}

// ---- Calls that are constants

// date("2004-3-5") and time("9:5:3") with literal texts are constants. date("3/5/2004") is none: its text is read by
// the order of dates on the machine where the program runs, not where it is compiled.
bool Checker::date_literal(Expr*& e) {
  const bool date = e->name->text == u"date";
  if (!date && e->name->text != u"time") return false;
  if (e->items.size() != 1 || e->items[0]->kind != Expr::literal) return false;
  const Constant* text = e->items[0]->constant;
  if (text->type.id != type_string) return false;
  Constant moment;
  moment.type = date ? type_date : type_time;
  const DateKind kind = date ? DateKind::date : DateKind::time;
  // The first call refuses numbers whose order could be mistaken. The second call refuses names of months that are only
  // known in this country.
  DateTime ignored;
  const bool same_everywhere = datetime_parse(ignored, text->text, kind, DateOrder::year_first) &&
                               datetime_parse(moment.date, text->text, kind, DateOrder::anybody);
  if (same_everywhere) {
    e = literal(e->place, moment);
    return true;
  }
  const bool depends_on_order = date && datetime_parse(ignored, text->text, kind);
  if (depends_on_order) return false;
  const char16_t* const message =
      date ? u"\"%s\" isn't a date; write date(\"2004-3-5\")" : u"\"%s\" isn't a time; write time(\"9:05:03\")";
  errors_.add(e->place.line, message, text->text);
  e->type = type_unknown;
  return true;
}

bool Checker::datetime_literal(Expr*& e) {
  if (e->name->text != u"datetime" || e->items.size() != 2) return false;
  const Constant* day = e->items[0]->constant;
  const Constant* time = e->items[1]->constant;
  if (!day || day->type.id != type_date) return false;
  if (!time || time->type.id != type_time) return false;
  Constant moment{.type = type_datetime, .date = time->date};
  moment.date.year = day->date.year;
  moment.date.month = day->date.month;
  moment.date.day = day->date.day;
  e = literal(e->place, moment);
  return true;
}

// dec("12.50"), date(2027, 1, 31) and time(9, 30, 0) are constants, since their results depend on nothing but the
// arguments. The caller has found out that the built-in functions are meant.
bool Checker::made_literal(Expr*& e) {
  if (e->flags) return false;  // it is a posted call, for example
  const std::u16string& name = e->name->text;
  std::optional<Constant> made;
  if (name == u"dec") made = made_decimal(*e->items[0]);
  else if (name == u"date" || name == u"time") made = made_moment(e->items, name == u"date");
  if (!made) return false;
  e = literal(e->place, *made);
  return true;
}

std::optional<Constant> Checker::made_decimal(const Expr& given) {
  if (!given.constant) return std::nullopt;
  Constant made = *given.constant;
  if (made.type.id == type_string) return Constant{.type = type_decimal, .decimal = decimal_or_zero(made.text)};
  if (!made.type.is_numeric() || !convert(made, type_decimal)) return std::nullopt;
  return made;
}

// A date of year, month and day, or a time of hour, minute, second and perhaps microseconds.
std::optional<Constant> Checker::made_moment(std::span<Expr* const> parts, bool date) {
  if (parts.size() < 3) return std::nullopt;
  int64_t values[4] = {};
  for (size_t i = 0; i < parts.size(); ++i) {
    if (!parts[i]->constant) return std::nullopt;
    Constant part = *parts[i]->constant;
    const Type parameter = i < 3 ? type_integer : type_long;  // only microseconds need a long
    if (!part.type.is_numeric() || !convert(part, parameter)) return std::nullopt;
    values[i] = part.whole;
  }
  Constant made;
  if (date) {
    made.type = type_date;
    made.date = made_date(int16_t(values[0]), int16_t(values[1]), int16_t(values[2]));
  } else {
    made.type = type_time;
    made.date = made_time(int16_t(values[0]), int16_t(values[1]), int16_t(values[2]), int32_t(values[3]));
  }
  return made;
}

}  // namespace kx::compiler

// Which function or event a call means. Functions are looked up in the object, in those around it, then among the
// application's external, the global and the built-in ones; the first that fits is called.
#include <algorithm>

#include "compiler/check/builtins.h"
#include "compiler/check/check.h"
#include "platform/date/order.h"
#include "runtime/values/dates.h"
#include "runtime/values/text.h"

namespace kx::compiler {

static constexpr std::u16string_view posted_reference =
    u"a posted call can't fill in a ref parameter: nobody waits for it";

bool Checker::check_arguments(Expr& e, std::vector<GivenArgument>& given) {
  bool known = true;
  for (Expr*& x : e.items) {
    Type t = value(x);
    known &= t.known();
    e.calls_out |= x->calls_out;
    bool variable = !x->constant && (x->kind == Expr::named || x->kind == Expr::member || x->kind == Expr::index);
    for (const Expr* part = x; variable; part = part->left) {
      if (property_of(*part)) variable = false;
      if (part->kind != Expr::index && !(part->kind == Expr::member && part->left->type.structure)) break;
    }
    if (x->binding && x->binding->kind == Binding::outside_member) variable = false;
    if (t.known() && (lender(*x) || guarded_field(*x))) variable = false;
    given.push_back({t, variable});
  }
  return known;
}

// Arguments that are variables and enumerated values at once become the values; false when there is none.
bool Checker::use_values_for_names(Expr& e, std::vector<GivenArgument>& given) {
  bool changed = false;
  for (size_t i = 0; i < e.items.size(); ++i) {
    Expr*& x = e.items[i];
    if (x->kind != Expr::named || !x->binding) continue;
    Type t = enumerated(x, x->name, nullptr);
    if (!t.known()) continue;
    given[i] = {t, false};
    changed = true;
  }
  return changed;
}

Type Checker::call(Expr*& e) {
  if (e->kind != Expr::call) return value(e);
  return e->type = any_call(e);
}

Type Checker::any_call(Expr*& e) {
  if (!e->left && date_literal(e)) return e->type;
  Type receiver;
  if (e->left && e->left->kind != Expr::ancestor) {
    receiver = value(e->left);
    e->calls_out |= e->left->calls_out;
  }
  std::vector<GivenArgument> given;
  std::vector<size_t> marked;  // with `ref`; checking may put other nodes in their places
  for (size_t i = 0; i < e->items.size(); ++i)
    if (std::exchange(e->items[i]->by_ref, false)) marked.push_back(i);
  bool known = check_arguments(*e, given);
  if (!known || !receiver.known()) return type_unknown;
  if (!e->left && datetime_literal(e)) return e->type;
  const Type result = e->left ? member_call(*e, given) : bare_call(e, given);
  if (marked.empty() || !result.known()) return result;
  const bool outside = e->binding && e->binding->kind == Binding::outside_member;
  const auto automation = model_.find_class(names_.find(u"omobject"));
  if (!outside || !automation || !model_.descends(e->binding->target->owner, *automation)) {
    errors_.add(e->place.line, u"'ref' stands only in calls of an oleobject; other functions declare it themselves");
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
  Miss miss = Miss::unknown;
  do {
    uint16_t depth = 0;
    for (Type object = model_.object(); !object.is_void(); object = model_.enclosing(object), ++depth) {
      Miss here;
      if (const Target* t = model_.find_routine(object, e->name, false, given, here))
        return bind_call(*e, Binding::method, *t, depth);
      if (here != Miss::unknown && miss == Miss::unknown) miss = here;
    }
    Miss here;
    if (const Target* t = model_.find_function(e->name, given, here))
      return bind_call(*e, Binding::class_function, *t, 0);
    if (here != Miss::unknown && miss == Miss::unknown) miss = here;
    if (here == Miss::unknown && find_in_line(e->name->text)) {
      Type type = in_line_call(e);
      if (type.known()) return type;
    }
    if (const Target* t = model_.find_routine(model_.system_functions(), e->name, false, given, here))
      return made_literal(e) ? e->type : bind_call(*e, Binding::class_function, *t, 0);
    if (here != Miss::unknown) miss = here;
  } while (use_values_for_names(*e, given));
  return no_function(*e, given, miss, nullptr);
}

// The class in which the function is looked for. Unknown after an error.
Type Checker::called_object(Expr& e) {
  Type object = e.left->type;
  if (e.left->kind == Expr::ancestor) {
    if (!in_object(e, u"'super'")) return type_unknown;
    object = model_.ancestor(model_.self());
    if (e.left->name) {
      auto named = model_.find_class(e.left->name);
      if (!named || object.is_void() || !model_.descends(object, *named)) {
        errors_.add(e.place.line, u"'%s' is no ancestor of this object", e.left->name->text);
        return type_unknown;
      }
      object = *named;
    }
    e.left->type = object;
  } else if (e.left->binding && e.left->binding->kind == Binding::outside_member) {
    object = e.left->binding->target->owner;
  }
  if (object.is_object()) return object;
  if (object.is_any())
    errors_.add(e.place.line,
                u"assign this value to a variable of its class first: what is in an any is known only when it runs");
  else errors_.add(e.place.line, u"%s has no functions: '%s' can't follow it", type_text(object), e.name->text);
  return type_unknown;
}

// The function is looked for when it runs.
Type Checker::dynamic_call(Expr& e, const std::vector<GivenArgument>& given, const Type& object) {
  const bool posted = e.flags & call_post;
  Target* t = arena_.make<Target>();
  t->name = e.name;
  t->slot = 0xFFFF;
  t->owner = object;
  // Only then does it show which parameters are `ref`, so every variable is handed over itself.
  std::vector<Argument> arguments;
  for (const GivenArgument& g : given)
    arguments.push_back({g.type, g.variable && !posted ? Parameter::by_reference : Parameter::by_value});
  t->arguments = arena_.list(arguments);
  t->result = posted ? type_void : type_any;
  bind(e, Binding::method)->target = t;
  return t->result;
}

Type Checker::member_call(Expr& e, std::vector<GivenArgument>& given) {
  const Type object = called_object(e);
  if (!object.known()) return type_unknown;
  e.calls_out = true;
  if (e.flags & call_dynamic) return dynamic_call(e, given, object);
  const bool event = e.flags & call_event;
  Miss miss;
  do {
    if (const Target* t = model_.find_routine(object, e.name, event, given, miss))
      return bind_call(e, Binding::method, *t, 0);
  } while (miss != Miss::unknown && use_values_for_names(e, given));
  Type outside = miss == Miss::unknown && !event ? outside_call(e, object) : Type(type_void);
  if (!outside.is_void()) return e.flags & call_post ? Type(type_void) : outside;
  return no_function(e, given, miss, &object);
}

Type Checker::bind_call(Expr& e, Binding::Kind kind, const Target& target, uint16_t depth) {
  Binding* b = bind(e, kind);
  b->target = &target;
  b->depth = depth;
  e.calls_out = true;
  for (size_t i = 0; i < e.items.size(); ++i) {
    const Argument* argument = target.argument(i);
    if (!argument) continue;
    if (argument->mode != Parameter::by_reference) value_for(e.items[i], argument->type, u"this parameter");
    else if (e.flags & call_post) errors_.add(e.items[i]->place.line, posted_reference);
  }
  return e.flags & call_post ? Type(type_void) : target.result;
}

// An object of another system takes any member: its class has functions that look them up when it runs.
Type Checker::outside_call(Expr& e, const Type& object) {
  bool call = e.kind == Expr::call;
  Type text = type_string, any_list = type_any;
  any_list.is_array = true;
  const GivenArgument get[] = {{text, false}, {type_boolean, false}};
  const GivenArgument invoke[] = {{text, false}, {type_uint, false}, {any_list, false}, {type_boolean, false}};
  Miss miss;
  Name name = names_.find(call ? "__invoke_method" : "__get_attribute");
  const Target* t = call ? model_.find_routine(object, name, false, invoke, miss)
                         : model_.find_routine(object, name, false, get, miss);
  if (t) {
    bind(e, Binding::outside_member)->target = t;
    e.calls_out = true;
    for (const Expr* x : e.items)
      if (x->by_ref && e.flags & call_post) errors_.add(x->place.line, posted_reference);
    return type_any;
  }
  if (call) return type_void;
  errors_.add(e.place.line, u"%s has no field '%s'", type_text(object), e.name->text);
  errors_.about(e.name->text);
  return type_unknown;
}

// "; it takes (long) or (string, long)": of many functions those with as many parameters as there are arguments.
std::u16string Checker::what_would_fit(const Expr& e, const Type* object) {
  std::vector<Type> owners;
  if (object) {
    owners.push_back(*object);
  } else {
    for (Type t = model_.object(); !t.is_void(); t = model_.enclosing(t)) owners.push_back(t);
    if (const auto global = model_.find_class(e.name)) owners.push_back(*global);
    owners.push_back(model_.system_functions());
  }
  std::vector<const Target*> targets;
  for (const Type& owner : owners)
    for (const Target* t : model_.routines_named(owner, e.name, e.flags & call_event)) targets.push_back(t);
  std::ranges::stable_sort(targets, {},
                           [&](const Target* t) { return std::abs(int(t->arguments.size() - e.items.size())); });
  constexpr size_t most = 4;
  std::vector<std::u16string> lists;
  for (const Target* t : targets)
    if (std::u16string list = parameters_text(*t); !std::ranges::count(lists, list)) lists.push_back(std::move(list));
  std::u16string text;
  for (size_t i = 0; i < lists.size() && i <= most; ++i)
    text += (i ? u" or " : u"; it takes ") + (i < most ? lists[i] : u"others");
  return text;
}

// Says what is there in its place: an event for a function, a function for an event, or one of an inner object.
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
  for (const GivenArgument& g : given) list += (list.empty() ? u"" : u", ") + type_text(g.type);
  uint32_t line = e.place.line;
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

// ---- Built-in functions that are instructions. An unknown type sends the call on to the built-in functions.

Type Checker::in_line_call(Expr*& e) {
  const InLine& f = *find_in_line(e->name->text);
  size_t count = e->items.size();
  auto type = [&](size_t i) -> const Type& { return e->items[i]->type; };
  auto number = [&](size_t i) { return type(i).is_numeric() || type(i).is_any(); };
  Type result = f.result;
  bool ok = count == 1;
  switch (f.shape) {
    case InLine::plain:
      ok = ok && number(0);
      if (ok && type(0).is_any() && f.op == SM_CEILING) result = type_any;  // of the number's own type
      break;
    case InLine::text: ok = ok && (type(0).is_text() || type(0).is_any()); break;
    case InLine::own_type:
      ok = ok && number(0);
      if (ok && !type(0).is_any()) result = promoted(type(0).id, type_long);
      break;
    case InLine::pair:
      ok = count == 2 && number(0) && number(1);
      if (ok && !type(0).is_any() && !type(1).is_any()) result = promoted(type(0).id, type(1).id);
      break;
    case InLine::length:
      ok = ok && !type(0).is_array && (type(0).is_text() || type(0).is_any() || type(0).id == type_blob);
      break;
    case InLine::null_test: break;
    case InLine::object_test: ok = ok && (type(0).is_object() || type(0).is_any()); break;
    case InLine::bound: ok = (ok || (count == 2 && number(1))) && (type(0).is_array || type(0).is_any()); break;
  }
  if (!ok) return type_unknown;
  if (result.id == type_real) result = type_double;
  bind(*e, Binding::in_line)->index = in_line_index(&f);
  return e->type = result;
}

// date("2004-3-5") and time("9:5:3") with literal texts are constants. date("3/5/2004") isn't, since it is read by the
// order of dates where the program runs, not where it is compiled.
bool Checker::date_literal(Expr*& e) {
  bool date = e->name->text == u"date", time = e->name->text == u"time";
  if ((!date && !time) || e->items.size() != 1 || e->items[0]->kind != Expr::literal) return false;
  const Constant* text = e->items[0]->constant;
  if (text->type.id != type_string) return false;
  Constant c;
  c.type = date ? type_date : type_time;
  const DateKind kind = date ? DateKind::date : DateKind::time;
  DateTime ignored;
  const bool lasting = datetime_parse(ignored, text->text, kind, DateOrder::year_first) &&
                       datetime_parse(c.date, text->text, kind, DateOrder::anybody);
  if (!lasting && date && datetime_parse(ignored, text->text, kind)) return false;
  if (!lasting) {
    errors_.add(e->place.line,
                date ? u"\"%s\" is no date; write date(\"2004-3-5\")"
                     : u"\"%s\" is no time; write "
                       u"time(\"9:05:03\")",
                text->text);
    e->type = type_unknown;
    return true;
  }
  e = literal(e->place, c);
  return true;
}

// So is datetime(date, time) of two constants.
bool Checker::datetime_literal(Expr*& e) {
  if (e->name->text != u"datetime" || e->items.size() != 2) return false;
  const Constant *day = e->items[0]->constant, *time = e->items[1]->constant;
  if (!day || !time || day->type.id != type_date || time->type.id != type_time) return false;
  Constant c{.type = type_datetime, .date = time->date};
  c.date.year = day->date.year;
  c.date.month = day->date.month;
  c.date.day = day->date.day;
  e = literal(e->place, c);
  return true;
}

// And so are dec("12.50"), date(2027, 1, 31) and time(9, 30, 0), once it is clear that the built-in functions are
// meant: their arguments alone decide what they answer, whatever the settings.
bool Checker::made_literal(Expr*& e) {
  const bool decimal = e->name->text == u"dec", date = e->name->text == u"date", time = e->name->text == u"time";
  if ((!decimal && !date && !time) || e->flags) return false;
  Constant c;
  if (decimal) {
    const Constant* given = e->items[0]->constant;
    if (!given) return false;
    c = *given;
    if (c.type.id == type_string) c = {.type = type_decimal, .decimal = decimal_or_zero(c.text)};
    else if (!c.type.is_numeric() || !convert(c, type_decimal)) return false;
  } else {
    int64_t parts[4] = {};
    for (size_t i = 0; i < e->items.size(); ++i) {
      if (!e->items[i]->constant) return false;
      Constant part = *e->items[i]->constant;
      if (!part.type.is_numeric() || !convert(part, i < 3 ? type_integer : type_long)) return false;
      parts[i] = part.whole;
    }
    if (e->items.size() < 3) return false;
    c.type = date ? type_date : type_time;
    c.date = date ? made_date(int16_t(parts[0]), int16_t(parts[1]), int16_t(parts[2]))
                  : made_time(uint8_t(parts[0]), uint8_t(parts[1]), uint8_t(parts[2]), int32_t(parts[3]));
  }
  e = literal(e->place, c);
  return true;
}

}  // namespace kx::compiler

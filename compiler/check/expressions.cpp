// Finds out what names, fields, items and operators mean, and which types they have.
#include "compiler/check/check.h"

#include <algorithm>
#include <utility>

#include "runtime/values/values.h"

namespace kx::compiler {

namespace {

// A type for all items of a list: `items` is the type of the items so far, or void if there were none. `next` is the
// type of the next item.
Type common_type(const Type& items, const Type& next) {
  if (items.is_void()) return next;
  if (items.same(next)) {
    Type common = items;
    if (items.id == type_decimal) common.places = std::max(items.places, next.places);  // no item loses digits
    return common;
  }
  if (items.is_numeric() && next.is_numeric()) return promoted(items.id, next.id);
  if (items.is_text() && next.is_text()) return type_string;
  return type_any;
}

bool is_text(const Type& type) { return type.is_text() || type.is_character_array(); }

}  // namespace

Checker::Checker(Model& model, NameTable& names, Arena& arena, Errors& errors)
    : model_(model), names_(names), arena_(arena), errors_(errors) {}

// The caller fills in the rest.
Binding* Checker::bind(Expr& e, Binding::Kind kind) {
  Binding* b = arena_.make<Binding>();
  b->kind = kind;
  e.binding = b;
  return b;
}

// The clauses of a try statement may use a name again, so the latest variable of that name is taken.
const Local* Checker::find_local(Name name) const {
  for (size_t i = locals.size(); i > 0; --i) {
    const Local& local = locals[i - 1];
    if (local.name == name) return &local;
  }
  return nullptr;
}

// The readonly parameter that the expression names, or of which it names an item or field; or null.
const Local* Checker::readonly_parameter(const Expr& e) const {
  const Expr* root = &e;
  while (const Expr* around = container_of(*root)) root = around;
  if (root->kind != Expr::named) return nullptr;
  const Local* local = find_local(root->name);
  if (!local || !local->readonly) return nullptr;
  return local;
}

// The field that this script may only read, if the expression names it or an item or part of it; or null.
const Field* Checker::guarded_field(const Expr& e) {
  for (const Expr* part = &e; part; part = container_of(*part)) {
    const Binding* b = part->binding;
    if (b && b->kind == Binding::member && !b->field->writable) return b->field;
  }
  return nullptr;
}

// The parameters as errors name them: "(long, ref string)".
std::u16string Checker::parameters_text(const Target& target) {
  std::u16string list;
  for (const Argument& argument : target.arguments) {
    if (!list.empty()) list += u", ";
    if (argument.mode == Parameter::by_reference) list += u"ref ";
    list += argument.mode == Parameter::open_list ? u"..." : type_text(argument.type);
  }
  return u"(" + list + u")";
}

// A type as errors name it: "long", "string[3, 0 to 4]".
std::u16string Checker::type_text(const Type& t) {
  std::u16string text = model_.class_name(t);
  if (!t.is_array) return text;
  std::u16string bounds;
  for (const ArrayBound& b : t.bounds) {
    if (!bounds.empty()) bounds += u", ";
    bounds += b.lower == 1 ? format_text(u"%d", b.upper) : format_text(u"%d to %d", b.lower, b.upper);
  }
  return text + u"[" + bounds + u"]";
}

// ---- Types

Type Checker::declared(const TypeName& written, const Bounds& bounds) {
  if (!written.name) return type_unknown;
  Type type;
  constexpr uint16_t no_simple_type = 0xFFFF;
  if (const uint16_t simple = ot_type_srch(written.name->text); simple != no_simple_type) {
    type = simple;
  } else if (const auto found = model_.find_class(written.name)) {
    type = *found;
  } else {
    if (!first_report(written.name)) return type_unknown;
    errors_.add(written.place.line, u"there is no type '%s'", written.name->text);
    // An inner class is written as OUTER`INNER. If an error has kept OUTER from being declared, this one only follows.
    errors_.about(written.name->text.substr(0, written.name->text.find(u'`')));
    return type_unknown;
  }
  const bool has_size = written.size >= 0;  // decimal(2), blob(16)
  if (has_size) {
    if (type.id == type_decimal) {
      if (written.size > 30) errors_.add(written.place.line, u"a decimal has 0 to 30 places");
    } else if (type.id != type_blob || written.size == 0) {
      errors_.add(written.place.line, u"'%s' takes no size", written.name->text);
    }
    constexpr uint8_t fixed_length = 1;  // the `places` of a blob only tell whether its length is fixed
    type.places = type.id == type_blob ? fixed_length : uint8_t(written.size);
    type.size = uint16_t(written.size);
  }
  type.is_array = bounds.is_array;
  type.bounds = bounds.fixed;
  return type;
}

bool Checker::fits(const Type& from, const Type& to) {
  if (!from.known() || !to.known()) return true;
  if (from.is_any() || to.is_any()) return true;
  if (from.is_array != to.is_array) {
    if (from.is_character_array()) return to.id == type_string;
    return to.is_character_array() && from.id == type_string;
  }
  const Type given = from.item();
  const Type taken = to.item();
  if (given.is_any() || taken.is_any()) return true;
  if (given.is_numeric()) return taken.is_numeric();
  if (given.is_text()) return taken.is_text();
  if (!given.is_object() || !taken.is_object()) return given.same_class(taken);
  // A variable of an ancestor's class may hold an object that fits. That is checked when the script runs.
  return model_.descends(given, taken) || model_.descends(taken, given);
}

bool Checker::value_for(Expr*& e, const Type& type, std::u16string_view taker) {
  const Type given = value(e, &type);
  if (!given.known() || !type.known()) return false;
  const bool fills_fields = e->kind == Expr::list && type.structure && !type.is_array;  // s_point p = {1, 2}
  if (!fills_fields && !fits(given, type)) {
    errors_.add(e->place.line, u"%s takes %s, not %s", taker, type_text(type), type_text(given));
    return false;
  }
  if (e->constant && !type.is_any() && !type.is_array) {
    Constant converted = *e->constant;
    if (convert(converted, type)) {
      // Negative numbers are put into types without a sign on purpose, and so is a long's mask of all bits.
      const bool is_cut = given.is_whole() && type.is_whole() && converted.whole != e->constant->whole;
      if (is_cut && e->constant->whole > 0 && e->constant->whole != 0xFFFFFFFF)
        errors_.warn(e->place.line, u"%lld is too large for %s, and becomes %lld", e->constant->whole, type_text(type),
                     converted.whole);
      e = literal(e->place, converted);
    }
  }
  return true;
}

Expr* Checker::literal(Place place, const Constant& value) {
  Expr* e = arena_.make<Expr>();
  e->kind = Expr::literal;
  e->place = place;
  e->constant = arena_.make<Constant>(value);
  e->type = value.type;
  return e;
}

Expr* Checker::number(Place place, int16_t value, const Type& type) {
  Constant number{.type = type_integer, .whole = value};
  convert(number, type);
  return literal(place, number);
}

// ---- Expressions

// What a name or list means depends on the wanted type, so names and lists are checked anew for each caller. All other
// expressions are checked once.
Type Checker::value(Expr*& e, const Type* wanted) {
  const bool is_written = std::exchange(is_written_, false);
  if (e->checked) return e->type;
  Type type = type_unknown;
  switch (e->kind) {
    case Expr::literal: return e->type;
    case Expr::list: type = list(*e, wanted); break;
    case Expr::named: type = name(e, wanted); return is_written || may_read(*e) ? type : Type(type_unknown);
    case Expr::self:
      if (in_object(*e, u"'this'")) type = model_.self();
      break;
    case Expr::parent:
      if (!in_object(*e, u"'parent'")) break;
      type = model_.enclosing(model_.self());
      if (type.is_void()) {
        errors_.add(e->place.line, u"this object isn't within another one, so it has no 'parent'");
        type = type_unknown;
      }
      break;
    case Expr::ancestor: errors_.add(e->place.line, u"'super' is only allowed in front of a function or event"); break;
    case Expr::member: type = member(*e, is_written); break;
    case Expr::index: type = item(*e, is_written); break;
    case Expr::call:
      type = any_call(e);
      if (type.is_void()) {
        errors_.add(e->place.line, u"'%s' doesn't return a value, so it can't be used here", e->name->text);
        type = type_unknown;
      }
      break;
    case Expr::create: type = creation(*e); break;
    case Expr::negate:
    case Expr::invert: type = unary(e); break;
    case Expr::binary: type = binary(e); break;
  }
  e->checked = e->kind != Expr::list && type.known() && !is_written;
  e->type = type;
  return type;
}

bool Checker::may_read(const Expr& e) {
  const Binding* const b = e.binding;
  if (!b || b->kind != Binding::member || b->field->readable) return true;
  Type object = e.kind == Expr::member ? e.left->type : model_.object();
  for (uint16_t i = 0; i < b->depth; ++i) object = model_.enclosing(object);
  errors_.add(e.place.line, u"'%s' of %s can't be used here: it is private or protected", e.name->text,
              type_text(object));
  return false;
}

bool Checker::in_object(const Expr& e, const char16_t* what) {
  if (!model_.object().is_void()) return true;
  errors_.add(e.place.line, u"%s needs an object, and a global function has none", what);
  return false;
}

void Checker::condition(Expr*& e) {
  const Type type = value(e);
  if (type.known() && !type.is_boolean() && !type.is_any())
    errors_.add(e->place.line, u"a condition is true or false, but this is %s", type_text(type));
}

Type Checker::creation(Expr& e) {
  e.calls_out = true;
  if (e.left) {
    value_for(e.left, type_string, u"'create using'");
    // Any class may be named, so the result has the class from which all others descend.
    Type root = model_.self();
    for (Type up = root; !up.is_void(); up = model_.ancestor(up)) root = up;
    return root;
  }
  const Type type = declared({.place = e.place, .name = e.name}, /*bounds=*/{});
  if (!type.known()) return type;
  if (type.is_object() && !type.structure) return type;
  const char16_t* why = u"'%s' isn't a class, so 'create' can't make an object of it";
  if (type.structure) why = u"'%s' needs no 'create': its variables have their object from the start";
  errors_.add(e.place.line, why, e.name->text);
  return type_unknown;
}

// A name stands for a variable, a field, an object or an enumerated value. Where an enumerated value is wanted, such a
// value comes before a variable of another type.
Type Checker::name(Expr*& e, const Type* wanted) {
  const bool wants_value = wanted && wanted->enumerated;
  const Type* enumeration = wants_value ? wanted : nullptr;
  if (variable(*e)) {
    if (!enumeration || e->type.same_class(*enumeration)) return e->type;
    const Type value = enumerated(e, e->name, enumeration);
    return value.known() ? value : e->type;
  }
  Type type = enumerated(e, e->name, enumeration);
  if (!type.known() && enumeration)
    type = enumerated(e, e->name, /*of=*/nullptr);  // the caller reports that it doesn't fit
  return type.known() ? type : unknown_name(*e);
}

// A global variable of this file itself is in the same table as the file's shared variables.
void Checker::bind_global(Expr& e, const SharedVariable& global) {
  bind(e, global.own ? Binding::shared : Binding::global)->index = global.index;
  e.type = global.type;
  e.constant = global.constant;
}

// Looks for a local, shared or global variable, then for a field of the object or of the objects around it, and last
// for the variable that a file has for its object.
bool Checker::variable(Expr& e) {
  if (const Local* local = find_local(e.name)) {
    bind(e, local->reference ? Binding::reference : Binding::local)->index = local->index;
    e.type = local->type;
    return true;
  }
  if (const auto shared = model_.find_shared(e.name)) {
    bind_global(e, *shared);
    return true;
  }
  if (const auto global = model_.find_global(e.name)) {
    bind_global(e, *global);
    return true;
  }
  uint16_t depth = 0;
  for (Type object = model_.object(); !object.is_void(); object = model_.enclosing(object), ++depth) {
    if (const Field* field = model_.find_field(object, e.name)) {
      Binding& binding = *bind(e, Binding::member);
      binding.depth = depth;
      e.type = use_field(e, binding, *field);
      return true;
    }
  }
  const auto object = model_.find_object_variable(e.name);
  if (object) bind_global(e, *object);
  return object.has_value();
}

// An enumerated value, alone or as TYPE`VALUE.
Type Checker::enumerated(Expr*& e, Name name, const Type* of) {
  const size_t quote = name->text.find(u'`');
  std::optional<Type> type;
  if (quote != std::u16string::npos) {
    type = model_.find_class(names_.name_of(name->text.substr(0, quote)));
    if (!type || !type->enumerated) return type_unknown;
    name = names_.name_of(name->text.substr(quote + 1));
    of = &*type;
  }
  const Constant* value = model_.find_value(name, of);
  if (!value) return type_unknown;
  e = literal(e->place, *value);
  return e->type;
}

Type Checker::unknown_name(Expr& e) {
  e.type = type_unknown;
  if (!first_report(e.name)) return e.type;
  const std::u16string& text = e.name->text;
  if (const size_t dash = text.find(u'-'); dash != text.npos) {
    errors_.add(e.place.line, u"there is no '%s'; a minus needs blanks around it: %s - %s", text, text.substr(0, dash),
                text.substr(dash + 1));
  } else if (text == u"null") {
    errors_.add(e.place.line, u"null isn't a value: setnull(x) makes a variable null, and isnull(x) tests for it");
  } else {
    errors_.add(e.place.line, u"there is no variable, field or value '%s'", text);
  }
  errors_.about(text.substr(0, text.find(u'`')));
  return e.type;
}

Type Checker::use_field(Expr& e, Binding& binding, const Field& field) {
  binding.field = &field;
  if (field.constant) e.constant = field.constant;
  if (field.get || field.set) e.calls_out = true;
  return field.type;
}

Type Checker::no_object(const Expr& e, const Type& given, const char16_t* members) {
  if (given.is_any()) {
    errors_.add(
        e.place.line,
        u"assign this value to a variable of its class first: what an any holds isn't known until the script runs");
  } else {
    errors_.add(e.place.line, u"%s has no %s: '%s' can't follow it", type_text(given), members, e.name->text);
  }
  return type_unknown;
}

// With `is_written` the field is given a value, and so is a structure around it.
Type Checker::member(Expr& e, bool is_written) {
  is_written_ = is_written;
  Type object = value(e.left);
  if (is_written && !object.structure && !may_read(*e.left)) return type_unknown;
  e.calls_out = e.left->calls_out;
  if (!object.known()) return object;
  // The value of an oleobject's member is an any. Its members are looked up as if it were an oleobject, too.
  if (is_outside_member(*e.left)) object = e.left->binding->target->owner;
  if (!object.is_object()) return no_object(e, object, u"fields");
  const Field* field = model_.find_field(object, e.name);
  if (!field) return outside_call(e, object);  // perhaps the object looks the field up when the script runs
  const Type type = use_field(e, *bind(e, Binding::member), *field);
  return is_written || may_read(e) ? type : Type(type_unknown);
}

Type Checker::item(Expr& e, bool is_written) {
  is_written_ = is_written;
  const Type array = value(e.left);
  e.calls_out = e.left->calls_out;
  for (Expr*& index : e.items) {
    value_for(index, type_long, u"a subscript");
    e.calls_out |= index->calls_out;
  }
  if (!array.known()) return array;
  if (is_outside_member(*e.left)) return type_any;
  if (array.is_any()) {
    errors_.add(e.place.line,
                u"assign this value to an array first: what an any holds isn't known until the script runs");
    return type_unknown;
  }
  if (!array.is_array) {
    errors_.add(e.place.line, u"%s isn't an array", type_text(array));
    return type_unknown;
  }
  size_t dimensions = std::max<size_t>(array.bounds.size(), 1);
  if (dimensions != e.items.size()) {
    errors_.add(e.place.line, u"this array takes %u subscripts, not %u", dimensions, e.items.size());
    return type_unknown;
  }
  return array.item();
}

// The items get the type that is wanted, or else the type that they have in common, or else any.
Type Checker::list(Expr& e, const Type* wanted) {
  if (wanted && wanted->structure && !wanted->is_array) return structure_list(e, *wanted);
  const bool has_type = wanted && wanted->is_array && wanted->known();
  Type item = has_type ? wanted->item() : Type(type_void);
  for (Expr*& entry : e.items) {
    const Type type = value(entry, has_type ? &item : nullptr);
    e.calls_out |= entry->calls_out;
    const bool fills_structure = has_type && item.structure;  // {{1, 2}, {3, 4}}
    if (!type.known()) {
      item = type_unknown;
    } else if (type.is_array && !fills_structure) {
      errors_.add(entry->place.line, u"a list can't hold arrays");
      item = type_unknown;
    }
    if (item.known() && !has_type) item = common_type(item, type);
  }
  if (!item.known()) return item;
  if (item.is_void()) item = type_any;  // the list is empty
  if (has_type && !wanted->bounds.empty()) {
    size_t room = 1;
    for (const ArrayBound& bound : wanted->bounds) room *= bound.extent();
    if (e.items.size() > room) {
      errors_.add(e.place.line, u"this list has %u items, but the array holds only %u", e.items.size(), room);
      return type_unknown;
    }
  }
  for (Expr*& entry : e.items) {
    if (!value_for(entry, item, u"an item of this list")) return type_unknown;
  }
  item.is_array = true;
  return item;
}

// The machine takes a list for a structure as an array of any.
Type Checker::structure_list(Expr& e, const Type& structure) {
  const std::vector<Type> fields = model_.structure_fields(structure);  // none for a built-in class
  if (!fields.empty() && fields.size() != e.items.size()) {
    errors_.add(e.place.line, u"%s has %u fields, but this list has %u values", type_text(structure), fields.size(),
                e.items.size());
    // If an error has kept any of the fields from being declared, this one only follows.
    errors_.about(fields_of(type_text(structure)));
    return type_unknown;
  }
  for (size_t i = 0; i < e.items.size(); ++i) {
    Expr*& entry = e.items[i];
    const bool takes_any = fields.empty() || entry->kind == Expr::list;  // a list is refused below
    const Type field = takes_any ? Type(type_any) : fields[i];
    if (!value_for(entry, field, format_text(u"field %u of %s", i + 1, type_text(structure)))) return type_unknown;
    e.calls_out |= entry->calls_out;
    if (entry->type.is_array) {
      errors_.add(entry->place.line, u"a list can't hold arrays");
      return type_unknown;
    }
  }
  Type list = type_any;
  list.is_array = true;
  return list;
}

Type Checker::mismatch(Expr& e, const Type& a, const Type& b) {
  // In the order of Op.
  static const char16_t* const signs[] = {u"+", u"-",  u"*", u"/",  u"^",   u"=", u"<>",
                                          u"<", u"<=", u">", u">=", u"and", u"or"};
  const char16_t* hint = u"";
  const bool number_to_text = a.is_text() && b.is_numeric();
  const bool text_to_number = a.is_numeric() && b.is_text();
  if (e.op == Op::add && (number_to_text || text_to_number)) hint = u"; string(...) makes a text of a number";
  errors_.add(e.place.line, u"'%s' can't join %s and %s%s", signs[int(e.op)], type_text(a), type_text(b), hint);
  return type_unknown;
}

Type Checker::unary(Expr*& e) {
  const Type type = value(e->left);
  e->calls_out = e->left->calls_out;
  if (!type.known()) return type;
  const bool minus = e->kind == Expr::negate;
  if (minus && !type.is_numeric() && !type.is_any()) {
    errors_.add(e->place.line, u"only a number can be negative, but this is %s", type_text(type));
    return type_unknown;
  }
  if (!minus && !type.is_boolean() && !type.is_any()) {
    errors_.add(e->place.line, u"'not' takes true or false, but this is %s", type_text(type));
    return type_unknown;
  }
  // The negative of an integer is a long, since 32768, the negative of -32768, is no integer. Only for a constant is it
  // known that the result fits into an integer. That of a uint is a long as well.
  const bool stays_integer = e->left->constant && e->left->constant->whole != INT16_MIN;
  e->type = type;
  if (minus && type.id == type_integer && !stays_integer) e->type = type_long;
  if (minus && type.id == type_uint) e->type = type_long;
  fold(e);
  return e->type;
}

Type Checker::binary(Expr*& e) {
  Type a;
  Type b;
  if (is_comparison(e->op)) {
    // A name can mean a variable and an enumerated value. It means the enumerated value if the other side is one.
    a = value(e->left);
    const bool left_is_enumerated = a.known() && a.enumerated;
    b = value(e->right, left_is_enumerated ? &a : nullptr);
    const bool right_is_enumerated = b.known() && b.enumerated;
    if (right_is_enumerated && !a.same_class(b) && e->left->kind == Expr::named) a = value(e->left, &b);
  } else {
    a = value(e->left);
    b = value(e->right);
  }
  e->calls_out = e->left->calls_out || e->right->calls_out;
  if (!a.known() || !b.known()) return type_unknown;
  if (e->op == Op::both || e->op == Op::either) {
    e->type = logic(*e, a, b);
  } else if (is_comparison(e->op)) {
    const bool order = e->op != Op::equal && e->op != Op::not_equal;
    e->type = comparable(a, b, order) ? Type(type_boolean) : mismatch(*e, a, b);
  } else {
    e->type = arithmetic(*e, a, b);
  }
  if (e->type.known()) fold(e);
  return e->type;
}

Type Checker::logic(Expr& e, const Type& a, const Type& b) {
  const auto may_be_boolean = [](const Type& type) { return type.is_boolean() || type.is_any(); };
  if (!may_be_boolean(a) || !may_be_boolean(b)) return mismatch(e, a, b);
  return type_boolean;
}

Type Checker::arithmetic(Expr& e, const Type& a, const Type& b) {
  if (a.is_numeric() && b.is_numeric()) {
    const Type type = promoted(a.id, b.id);
    if (e.op == Op::divide && type.is_whole()) return type_double;
    return type;
  }
  if (e.op == Op::add) {
    if (is_text(a) && is_text(b)) return type_string;
    if (a.same(b) && a.id == type_blob && !a.is_array) return type_blob;
  }
  // What an any holds is known only when the script runs.
  if (a.is_any() && !b.is_array && !b.is_object()) return type_any;
  if (b.is_any() && !a.is_array && !a.is_object()) return type_any;
  return mismatch(e, a, b);
}

bool Checker::comparable(const Type& a, const Type& b, bool order) {
  if (a.is_any() || b.is_any()) return true;
  if (a.is_numeric() && b.is_numeric()) return true;
  if (is_text(a) && is_text(b)) return true;
  if (a.is_array != b.is_array) return false;
  const bool objects = a.is_object() && b.is_object();
  if (a.is_array || objects) return !order && fits(a, b);
  if (!a.same_class(b)) return false;
  const bool has_order = a.id == type_date || a.id == type_time || a.id == type_datetime;
  return has_order || !order;
}

// Several things look like variables but can't be given a value. Each of them has its own error.
bool Checker::target(Expr*& e) {
  if (e->kind != Expr::named && e->kind != Expr::member && e->kind != Expr::index) {
    errors_.add(e->place.line, u"only a variable, a field or an item of an array can be given a value");
    return false;
  }
  const Place place = e->place;  // kept, since a literal may replace `e`
  const Name name = e->name;
  is_written_ = true;
  if (!value(e).known()) return false;
  if (e->constant) {
    errors_.add(place.line, u"'%s' is constant and can't be given a value", name ? name->text : std::u16string());
    return false;
  }
  if (const Local* local = readonly_parameter(*e)) {
    errors_.add(place.line, u"'%s' is readonly and can't be given a value", local->name->text);
    return false;
  }
  if (const Field* field = guarded_field(*e)) {
    errors_.add(place.line, u"'%s' can't be given a value here: that is private or protected", field->name->text);
    return false;
  }
  // A property gives a copy of its value, so a change of an item or field of this copy would be lost.
  const Expr* root = e;
  while (!property_of(*root) && container_of(*root)) root = container_of(*root);
  const Field* property = property_of(*root);
  if (!property) return true;
  if (root != e) {
    errors_.add(place.line, u"'%s' is a property and can only be set as a whole", root->name->text);
    return false;
  }
  if (!property->set) {
    errors_.add(place.line, u"the property '%s' has no function that sets it", root->name->text);
    return false;
  }
  return true;
}

// Whether the expression is a variable that holds a dynamic staging area. Otherwise it is a name that only the database
// knows. So errors about it are taken back here; if the script uses the name as a variable later, that is reported.
bool Checker::is_staging(Expr* e) {
  if (!e) return false;
  const size_t error_count = errors_.items.size();
  std::unordered_set<Name> reported = reported_;
  const Type type = value(e);
  errors_.items.erase(errors_.items.begin() + ptrdiff_t(error_count), errors_.items.end());
  reported_ = std::move(reported);
  const auto staging = model_.find_class(names_.name_of("dynamicstagingarea"));
  if (!type.known() || !type.is_object() || !staging) return false;
  return model_.descends(type, *staging);
}

}  // namespace kx::compiler

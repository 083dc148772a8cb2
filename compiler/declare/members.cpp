// Declaring fields, variables, functions and events.
#include <algorithm>

#include "compiler/declare/declare.h"
#include "runtime/objmgr/groups/loader.h"
#include "runtime/values/values.h"

namespace kx::compiler {

namespace {

// The value of a field or variable, freed at the end, since declarations copy it.
struct FirstValue : std::optional<OBDATA> {
  explicit FirstValue(ObThis* session) : s(session) {}
  FirstValue(const FirstValue&) = delete;
  ~FirstValue() {
    if (*this) ot_free_out_node(s, **this);
  }
  ObThis* const s;
};

}  // namespace

void GroupCompiler::declare_members(Piece& p) {
  model_.set_self(p.place);
  for (Variable& v : p.type->fields) declare_field(p.place, v);
  for (Property& property : p.type->properties) set_property(p.place, property);
  for (const Prototype& e : p.type->events) declare_event(p.place, e);
}

// ---- Variables

// A constant without a value isn't declared, so that nobody takes it for 0.
bool GroupCompiler::declare_variable(Variable& v, FieldDeclaration& d, std::optional<OBDATA>& value) {
  Type type = check_.declared(v.type, v.bounds);
  if (v.sql) type = v.sql->kind == SqlStatement::declare_procedure ? type_dbproc : type_cursor;
  if (type.known()) {
    if (v.constant && !v.value) errors_.add(v.place.line, u"the constant '%s' has no value", v.name->text);
    else if (v.constant && (type.is_array || type.is_any()))
      errors_.add(v.place.line, u"the constant '%s' can't be an array or any", v.name->text);
    else if (v.value) value = live_value(*v.value, type);
  }
  if (!type.known() || (v.constant && !value)) {
    errors_.lose(v.name->text);
    return false;
  }
  d.name = v.name->text;
  d.type = model_.place(type) ? model_.local_id(type) : type.id;
  d.access = v.access;
  d.read = v.read;
  d.write = v.write;
  d.constant = v.constant;
  if (type.id == type_decimal && type.places < 31) d.places = type.places;
  d.length = type.size;
  if (type.is_array) d.bounds = ArrayBounds{type.bounds.empty(), 0, {type.bounds.begin(), type.bounds.end()}};
  return true;
}

void GroupCompiler::declare_field(const ClassPlace& type, Variable& v) {
  FieldDeclaration d;
  FirstValue value(s_);
  if (!declare_variable(v, d, value)) return errors_.lose(fields_of(type.name()));
  const uint32_t line = v.place.line;
  if (ob_type_field_ref(s_, type, d.name)) {
    const char16_t* const message = ob_type_field_search(s_, type, d.name) ? u"'%s' is declared in this type already"
                                                                           : u"'%s' is declared in an ancestor already";
    return errors_.add(line, message, v.name->text);
  }
  const uint16_t index = ob_type_field_decl(s_, type, d);
  if (index == none) {
    errors_.add(line, u"'%s' can't be declared here: the type has too many fields", v.name->text);
    return errors_.lose(v.name->text);
  }
  if (v.sql) {
    LookupEntry& entry = type.entry->fields.entries[index];
    entry.node.u =
        declare_statement(group_.constants, *v.sql, check_.is_staging(v.sql->staging), model_.next_identity());
    return;
  }
  if (v.get || v.set) {
    std::vector<FieldFunction> functions;
    if (v.get) functions.push_back({v.get->text, 0, FieldFunction::get});
    if (v.set) functions.push_back({v.set->text, 1, FieldFunction::set});
    ob_field_decl_indattr_funcs(type, index, functions);
  } else if (value) {
    ob_set_field_init_value(type, index, *value);
  }
}

void GroupCompiler::declare_variables(const SourceBlock& b) {
  const bool global = b.name == u"global";
  const ClassPlace own = ob_find_class(s_, &group_, ob_type_reference(group_, name_));
  const std::span<Variable> list = parser(b, arena_).variables();
  if (global && !is_a(own, u"application")) {
    errors_.add(b.first_line, u"only an application declares global variables; use shared variables here");
    for (const Variable& v : list) errors_.lose(v.name->text);
    return;
  }
  model_.set_self(own);
  for (Variable& v : list) {
    FieldDeclaration d;
    FirstValue value(s_);
    if (!declare_variable(v, d, value)) continue;
    const uint16_t index = ob_global_var_declare(s_, group_, d);
    if (index == none) {
      errors_.add(v.place.line, u"'%s' is declared in this file already", v.name->text);
      errors_.lose(v.name->text);
      continue;
    }
    if (v.sql)
      group_.shared.entries[index].node.u =
          declare_statement(group_.constants, *v.sql, check_.is_staging(v.sql->staging), model_.next_identity());
    if (global) ob_add_glbsym_var(group_, v.name->text, true, d.type, index);
    if (value) ob_global_set_var(group_, index, *value);
  }
}

// The first value of an inherited field. Those of fields of parts are set when the object is created.
void GroupCompiler::set_property(const ClassPlace& type, Property& p) {
  const Name name = p.path[0];
  if (p.path.size() > 1) {
    if (!is_a(type, u"structure")) parts_.push_back({type, &p});
    else errors_.add(p.place.line, u"a structure can't give first values to the fields of its parts");
    return;
  }
  const Field* f = model_.find_field(model_.type_of(type), name);
  if (!f) {
    errors_.add(p.place.line, u"%s has no field '%s'", model_.class_name(model_.type_of(type)), name->text);
    return errors_.about(name->text);
  }
  auto value = live_value(*p.value, f->type);
  if (!value) return;
  const uint16_t index = ob_type_field_redecl(s_, type, name->text);
  // The properties of a rich text keep what they are given before the control is shown, as its first values.
  if (index == none && is_a(type, u"richtextedit")) parts_.push_back({type, &p});
  else if (index == none) errors_.add(p.place.line, u"'%s' can't be given another first value", name->text);
  else ob_set_field_init_value(type, index, *value);
  ot_free_out_node(s_, *value);
}

// ---- First values

// The value that the object has from the start. Nothing when it isn't constant, which has been reported.
std::optional<OBDATA> GroupCompiler::live_value(Expr& given, const Type& type) {
  Expr* e = &given;
  const size_t before = errors_.count();
  if (!check_.value_for(e, type, u"this field")) return std::nullopt;
  if (type.structure) {
    errors_.add(e->place.line, u"a structure gets its values from a script, such as 'constructor'");
    return std::nullopt;
  }
  if (!type.is_array && e->constant) return live_value(*e->constant);
  const Expr* variable = type.is_array && e->kind == Expr::list ? nullptr : e;
  if (!variable) {
    const auto found = std::ranges::find(e->items, nullptr, &Expr::constant);
    if (found != e->items.end()) variable = *found;
  }
  if (variable) {
    if (errors_.count() == before)
      errors_.add(variable->place.line,
                  u"a first value is a literal, a constant or a list of these; compute others in 'constructor'");
    return std::nullopt;
  }
  const OB_CLASS_HNDL item = class_handle(type.is_class() ? type.group : no_group, type.id);
  const uint16_t flags = ot_type_node_flags(s_, item);
  const uint32_t count = uint32_t(e->items.size());
  ScriptArray* array = type.bounds.empty() ? ot_array_create_unbounded(s_, item, flags, count)
                                           : ot_array_create_bounded(s_, item, flags, type.bounds);
  for (uint32_t i = 0; i < count && i < array->count; ++i) {
    Constant c = *e->items[i]->constant;
    check_.convert(c, type.item());
    ot_set_lvalue(s_, *array->at(i), live_value(c));
  }
  return node_array(array, type.id, type.is_class() ? type.group : no_group);
}

OBDATA GroupCompiler::live_value(const Constant& c) {
  if (c.type.enumerated) {  // the class is named as this group mentions it
    const ClassPlace type = ob_find_class(s_, class_handle(c.type.group, c.type.id));
    return node_enumerated(uint16_t(c.whole), ob_get_local_class(s_, group_, type), group_.id);
  }
  switch (c.type.id) {
    case type_integer: return node_integer(int16_t(c.whole));
    case type_long: return node_long(int32_t(c.whole));
    case type_real: return node_real(float(c.real));
    case type_double: return node_double(c.real);
    case type_decimal: return node_decimal(s_, c.decimal);
    case type_boolean: return node_boolean(c.whole);
    case type_uint: return node_uint(uint16_t(c.whole));
    case type_ulong: return node_ulong(uint32_t(c.whole));
    case type_longlong: return node_longlong(c.whole);
    case type_character: return node_character(char16_t(c.whole));
    case type_date:
    case type_time:
    case type_datetime: return node_date(s_, c.date, c.type.id);
    default: return node_string(s_, c.text);
  }
}

// ---- Functions and events

PrototypeDeclaration GroupCompiler::prototype(const ClassPlace&, const Prototype& p) {
  PrototypeDeclaration d;
  d.name = p.name->text;
  d.event = p.event;
  d.access = p.access;
  const auto id = [&](const Type& t) -> uint16_t {
    if (!t.known()) return type_any;
    return t.is_class() ? model_.local_id(t) : t.id;
  };
  if (p.has_result) d.return_type = id(check_.declared(p.result, {}));
  for (const Parameter& a : p.parameters) {
    ParameterDeclaration parameter;
    parameter.mode = kx::Parameter::Mode(a.mode);
    if (a.mode != Parameter::open_list) {
      const Type t = check_.declared(a.type, a.bounds);
      parameter.name = a.name->text;
      parameter.type = id(t);
      if (a.bounds.is_array) parameter.bounds = ArrayBounds{t.bounds.empty(), 0, {t.bounds.begin(), t.bounds.end()}};
    }
    d.parameters.push_back(parameter);
  }
  for (const TypeName& t : p.throws)
    if (const Type thrown = check_.declared(t, {}); thrown.is_class()) d.exceptions.push_back(model_.local_id(thrown));
  return d;
}

uint16_t GroupCompiler::find_prototype(const ClassPlace& type, std::u16string_view name, bool event) {
  const auto& list = type.entry->prototypes;
  for (size_t i = 0; i < list.size(); ++i)
    if (list[i].is_event() == event && same_name(prototype_name(group_, list[i]), name)) return uint16_t(i);
  return none;
}

void GroupCompiler::declare_event(const ClassPlace& type, const Prototype& e) {
  if (find_prototype(type, e.name->text, true) != none) {
    errors_.add(e.place.line, u"the event '%s' is declared in this type already", e.name->text);
    return;
  }
  const std::u16string_view token = e.token ? std::u16string_view(e.token->text) : std::u16string_view();
  const bool given = e.has_parameters || e.has_result;
  if (ob_new_event(s_, type, prototype(type, e), token, given) != none) return;
  if (e.token) errors_.add(e.place.line, u"there is no system event '%s' for '%s'", token, e.name->text);
  else errors_.add(e.place.line, u"'%s' can't be declared", e.name->text);
  errors_.lose(e.name->text);
}

// The script of an event that is declared above, inherited, or new.
uint16_t GroupCompiler::declare_event_script(const ClassPlace& type, const Prototype& h) {
  const uint16_t own = find_prototype(type, h.name->text, true);
  if (own != none) return own;
  const PrototypePlace inherited = ob_find_first_event(s_, ob_get_parent_class(s_, type), h.name->text);
  if (inherited) return ob_new_event(s_, type, {.name = h.name->text, .event = true});
  if (h.token) {  // its system event would never run it
    errors_.add(h.place.line, u"'event %s %s' belongs into the type block; its script begins with 'event %s'",
                h.name->text, h.token->text, h.name->text);
  } else if (!h.has_parameters && !h.has_result && ob_warns_of_undeclared()) {
    errors_.warn(h.place.line, u"%s has no event '%s'; if a new one is meant, write 'event %s ()'", type.name(),
                 h.name->text, h.name->text);
    errors_.about(h.name->text);
  }
  return ob_new_event(s_, type, prototype(type, h), {}, true);
}

void GroupCompiler::declare_script(Piece& p) {
  const Prototype& h = p.script->header;
  model_.set_self(p.place);
  if (std::ranges::count(h.parameters, Parameter::open_list, &Parameter::mode))
    errors_.add(h.place.line, u"a script can't take '...', only an external function; give it an array of any");
  if (h.event) {
    p.prototype = declare_event_script(p.place, h);
  } else {
    const size_t before = p.place.entry->prototypes.size();
    p.prototype = ob_type_proto_decl(s_, p.place, prototype(p.place, h));
    if (p.prototype != none && p.prototype < before)
      errors_.add(h.place.line, u"there is a function '%s' with these parameters already", h.name->text);
  }
  if (p.prototype == none) {
    errors_.add(h.place.line, u"'%s' can't be declared in this type", h.name->text);
    return errors_.lose(h.name->text);
  }
  if (p.place.entry->prototypes[p.prototype].routine != none && h.event)
    errors_.add(h.place.line, u"the event '%s' has a script already", h.name->text);
  ob_rout_declare(p.place, p.prototype);
}

void GroupCompiler::declare_external(const ClassPlace& type, const Prototype& e) {
  PrototypeDeclaration d = prototype(type, e);
  d.kind = OB_PROTOTYPE::external;
  if (e.library.empty()) d.kind = OB_PROTOTYPE::procedure;
  if (e.native) d.kind = OB_PROTOTYPE::native;
  d.library = e.library;
  d.alias = e.alias;
  const size_t before = type.entry->prototypes.size();
  const uint16_t index = ob_type_proto_decl(s_, type, d);
  if (index == none) errors_.lose(e.name->text);
  if (index == none || index < before)
    errors_.add(e.place.line, u"there is a function '%s' with these parameters already", e.name->text);
}

// A function without a script in this file, such as one of a remote object. With a script this says nothing new.
void GroupCompiler::declare_forward(const ClassPlace& type, const Prototype& f) {
  if (!f.event) ob_type_proto_decl(s_, type, prototype(type, f));
}

}  // namespace kx::compiler

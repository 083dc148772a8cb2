// Declares fields, variables, functions and events.
#include <algorithm>

#include "compiler/declare/declare.h"
#include "runtime/values/values.h"

namespace kx::compiler {

namespace {

// The first value of a field or variable. Declarations copy it, so it is freed at the end of its block.
struct FirstValue : std::optional<OBDATA> {
  explicit FirstValue(ObThis* session) : s(session) {}
  FirstValue(const FirstValue&) = delete;
  ~FirstValue() {
    if (*this) ot_free_out_node(s, **this);
  }
  ObThis* const s;
};

ArrayBounds bounds_of(const Type& array) {
  return {.unbounded = array.bounds.empty(), .bounds = {array.bounds.begin(), array.bounds.end()}};
}

}  // namespace

void GroupCompiler::declare_members(Piece& piece) {
  model_.set_self(piece.place);
  for (Variable& field : piece.type->fields) declare_field(piece.place, field);
  for (Property& property : piece.type->properties) set_property(piece.place, property);
  for (const Prototype& event : piece.type->events) declare_event(piece.place, event);
}

// ---- Variables

// Fills in the parts of a declaration that fields and variables have in common, and the first value. False after an
// error. This includes a constant without a value, which isn't declared, so that nobody takes it for 0.
bool GroupCompiler::describe(Variable& variable, FieldDeclaration& declaration, std::optional<OBDATA>& value) {
  Type type = check_.declared(variable.type, variable.bounds);
  if (variable.sql) type = variable.sql->kind == SqlStatement::declare_procedure ? type_dbproc : type_cursor;
  const uint32_t line = variable.place.line;
  const std::u16string& name = variable.name->text;
  if (type.known()) {
    const bool has_parts = type.is_array || type.is_any();
    if (variable.constant && !variable.value) errors_.add(line, u"the constant '%s' has no value", name);
    else if (variable.constant && has_parts) errors_.add(line, u"the constant '%s' can't be an array or any", name);
    else if (variable.value) value = first_value(*variable.value, type);
  }
  const bool lacks_value = variable.constant && !value;
  if (!type.known() || lacks_value) {
    errors_.lose(name);
    return false;
  }
  declaration.name = name;
  declaration.type = model_.place(type) ? model_.local_id(type) : type.id;  // for a class, its number in this group
  declaration.access = variable.access;
  declaration.read = variable.read;
  declaration.write = variable.write;
  declaration.constant = variable.constant;
  if (type.id == type_decimal && type.places < any_places) declaration.places = type.places;
  declaration.length = type.size;
  if (type.is_array) declaration.bounds = bounds_of(type);
  return true;
}

// Declares a field of a class. A property has the names of its functions instead of a value, and a cursor has a
// statement.
void GroupCompiler::declare_field(const ClassPlace& type, Variable& field) {
  FieldDeclaration declaration;
  FirstValue value(s_);
  // If this field can't be declared, errors about the number of the type's fields only follow from this error.
  if (!describe(field, declaration, value)) return errors_.lose(fields_of(type.name()));
  const uint32_t line = field.place.line;
  const std::u16string& name = field.name->text;
  if (ob_type_field_ref(s_, type, declaration.name)) {
    if (ob_type_field_search(s_, type, declaration.name))
      return errors_.add(line, u"'%s' is declared in this type already", name);
    return errors_.add(line, u"'%s' is declared in an ancestor already", name);
  }
  const uint16_t index = ob_type_field_decl(s_, type, declaration);
  if (index == no_entry) {
    errors_.add(line, u"'%s' can't be declared here: the type has too many fields", name);
    return errors_.lose(name);
  }
  if (field.sql) {
    const bool dynamic = check_.is_staging(field.sql->staging);  // a script will prepare the statement
    const uint32_t identity = model_.next_identity();            // tells apart statements that have the same name
    const uint32_t record = declare_statement(group_.constants, *field.sql, dynamic, identity);
    type.entry->fields.entries[index].node.u = record;  // the field's value says where its statement is
    return;
  }
  if (field.get || field.set) {
    std::vector<FieldFunction> functions;
    if (field.get) functions.push_back({.name = field.get->text, .arguments = 0, .kind = FieldFunction::get});
    if (field.set) functions.push_back({.name = field.set->text, .arguments = 1, .kind = FieldFunction::set});
    ob_field_decl_indattr_funcs(type, index, functions);
  } else if (value) {
    ob_set_field_init_value(type, index, *value);
  }
}

void GroupCompiler::declare_variables(const SourceBlock& block) {
  const bool global = block.name == u"global";
  const ClassPlace own = class_place(s_, &group_, ob_type_reference(group_, name_));
  const std::span<Variable> list = parser(block, arena_).variables();
  if (global && !is_a(own, u"application")) {
    errors_.add(block.first_line, u"only an application declares global variables; use shared variables here");
    for (const Variable& variable : list) errors_.lose(variable.name->text);
    return;
  }
  model_.set_self(own);
  for (Variable& variable : list) {
    const std::u16string& name = variable.name->text;
    FieldDeclaration declaration;
    FirstValue value(s_);
    if (!describe(variable, declaration, value)) continue;
    const uint16_t index = ob_global_var_declare(s_, group_, declaration);
    if (index == no_entry) {
      errors_.add(variable.place.line, u"'%s' is declared in this file already", name);
      errors_.lose(name);
      continue;
    }
    if (variable.sql) {
      const bool dynamic = check_.is_staging(variable.sql->staging);
      const uint32_t record = declare_statement(group_.constants, *variable.sql, dynamic, model_.next_identity());
      group_.shared.entries[index].node.u = record;  // the variable's value says where its statement is
    }
    if (global) ob_add_glbsym_var(group_, name, GlobalSymbol::declaration, declaration.type, index);
    if (value) ob_global_set_var(group_, index, *value);
  }
}

// `title = "Hello"` gives an inherited field another first value. First values for fields of parts, such as
// `category.label`, are set by code when the object is created.
void GroupCompiler::set_property(const ClassPlace& type, Property& property) {
  const Name name = property.path[0];
  if (property.path.size() > 1) {
    if (!is_a(type, u"structure")) parts_.push_back({type, &property});
    else errors_.add(property.place.line, u"a structure can't set initial values for the fields of its parts");
    return;
  }
  const Field* field = model_.find_field(model_.type_of(type), name);
  if (!field) {
    errors_.add(property.place.line, u"%s has no field '%s'", model_.class_name(model_.type_of(type)), name->text);
    return errors_.about(name->text);
  }
  // A field that descendants can read or write may begin with another value there.
  if (!field->readable && !field->writable) {
    errors_.add(property.place.line, u"'%s' can't be given a value here: that is private or protected", name->text);
    return;
  }
  auto value = first_value(*property.value, field->type);
  if (!value) return;
  const uint16_t index = redeclared_field(s_, type, name->text);
  // The properties of a rich text have no stored first values, but keep what code sets before the control is shown.
  if (index == no_entry && is_a(type, u"richtextedit")) parts_.push_back({type, &property});
  else if (index == no_entry)
    errors_.add(property.place.line, u"'%s' can't be given another initial value", name->text);
  else ob_set_field_init_value(type, index, *value);
  ot_free_out_node(s_, *value);
}

// ---- First values

// The first value of a field or variable, as the machine keeps it. There is none if the expression isn't constant,
// which has been reported.
std::optional<OBDATA> GroupCompiler::first_value(Expr& given, const Type& type) {
  Expr* e = &given;
  const size_t errors_before = errors_.count();
  if (!check_.value_for(e, type, u"this field")) return std::nullopt;
  if (type.structure) {
    errors_.add(e->place.line, u"a structure gets its values from a script, such as 'constructor'");
    return std::nullopt;
  }
  if (!type.is_array && e->constant) return first_value(*e->constant);

  // Otherwise the value must be a list of constants.
  const Expr* not_constant = e;
  if (type.is_array && e->kind == Expr::list) {
    const auto found = std::ranges::find(e->items, nullptr, &Expr::constant);
    not_constant = found == e->items.end() ? nullptr : *found;
  }
  if (not_constant) {
    if (errors_.count() == errors_before)
      errors_.add(not_constant->place.line,
                  u"an initial value is a literal, a constant or a list of these; compute others in 'constructor'");
    return std::nullopt;
  }
  const uint16_t item_group = type.is_class() ? type.group : no_group;
  const OB_CLASS_HNDL item = class_handle(item_group, type.id);
  const uint16_t flags = ot_type_node_flags(s_, item);
  const uint32_t count = uint32_t(e->items.size());
  ScriptArray* array;
  if (type.bounds.empty()) array = ot_array_create_unbounded(s_, item, flags, count);
  else array = ot_array_create_bounded(s_, item, flags, type.bounds);
  for (uint32_t i = 0; i < count && i < array->count; ++i) {
    Constant entry = *e->items[i]->constant;
    check_.convert(entry, type.item());
    ot_set_lvalue(s_, *array->at(i), first_value(entry));
  }
  return node_array(array, type.id, item_group);
}

OBDATA GroupCompiler::first_value(const Constant& constant) {
  if (constant.type.enumerated) {  // the value refers to its class by the number in this group
    const ClassPlace type = class_place(s_, class_handle(constant.type.group, constant.type.id));
    return node_enumerated(uint16_t(constant.whole), ob_get_local_class(s_, group_, type), group_.id);
  }
  switch (constant.type.id) {
    case type_integer: return node_integer(int16_t(constant.whole));
    case type_long: return node_long(int32_t(constant.whole));
    case type_real: return node_real(float(constant.real));
    case type_double: return node_double(constant.real);
    case type_decimal: return node_decimal(s_, constant.decimal);
    case type_boolean: return node_boolean(constant.whole);
    case type_uint: return node_uint(uint16_t(constant.whole));
    case type_ulong: return node_ulong(uint32_t(constant.whole));
    case type_longlong: return node_longlong(constant.whole);
    case type_character: return node_character(char16_t(constant.whole));
    case type_date:
    case type_time:
    case type_datetime: return node_date(s_, constant.date, constant.type.id);
    default: return node_string(s_, constant.text);
  }
}

// ---- Functions and events

// The header of a function or event, in the form that the class system takes. Types that don't exist become any.
PrototypeDeclaration GroupCompiler::prototype(const Prototype& header) {
  PrototypeDeclaration declaration;
  declaration.name = header.name->text;
  declaration.event = header.event;
  declaration.access = header.access;
  const auto type_id = [&](const Type& type) -> uint16_t {
    if (!type.known()) return type_any;
    return type.is_class() ? model_.local_id(type) : type.id;
  };
  const auto places_of = [](const Type& type) -> uint8_t {
    return type.id == type_decimal && !type.is_array ? type.places : any_places;
  };
  if (header.has_result) {
    const Type type = check_.declared(header.result, /*bounds=*/{});
    declaration.return_type = type_id(type);
    declaration.return_places = places_of(type);
  }
  for (const Parameter& written : header.parameters) {
    ParameterDeclaration parameter;
    parameter.mode = kx::Parameter::Mode(written.mode);
    if (written.mode != Parameter::open_list) {
      const Type type = check_.declared(written.type, written.bounds);
      parameter.name = written.name->text;
      parameter.type = type_id(type);
      parameter.places = places_of(type);
      if (written.bounds.is_array) parameter.bounds = bounds_of(type);
    }
    declaration.parameters.push_back(parameter);
  }
  for (const TypeName& written : header.throws) {
    const Type thrown = check_.declared(written, /*bounds=*/{});
    if (thrown.is_class()) declaration.exceptions.push_back(model_.local_id(thrown));
  }
  return declaration;
}

// The number of an event that the class itself declares, or no_entry.
uint16_t GroupCompiler::find_event(const ClassPlace& type, std::u16string_view name) {
  const auto& list = type.entry->prototypes;
  for (size_t i = 0; i < list.size(); ++i) {
    if (list[i].is_event() && same_name(prototype_name(group_, list[i]), name)) return uint16_t(i);
  }
  return no_entry;
}

// Declares an event in a type block, perhaps with the system event that runs it (`event NAME SYSTEM_EVENT`).
void GroupCompiler::declare_event(const ClassPlace& type, const Prototype& event) {
  if (find_event(type, event.name->text) != no_entry) {
    errors_.add(event.place.line, u"the event '%s' is declared in this type already", event.name->text);
    return;
  }
  const std::u16string_view system_event = event.token ? std::u16string_view(event.token->text) : std::u16string_view();
  const bool has_parameters = event.has_parameters || event.has_result;
  if (ob_new_event(s_, type, prototype(event), system_event, has_parameters) != no_entry) return;
  if (event.token && ob_resolve_type_name(s_, group_, event.name->text) != no_class)
    errors_.add(event.place.line, result_without_type, event.name->text, system_event);
  else if (event.token)
    errors_.add(event.place.line, u"there is no system event '%s' for '%s'", system_event, event.name->text);
  else errors_.add(event.place.line, u"'%s' can't be declared", event.name->text);
  errors_.lose(event.name->text);
}

// The number of the event to which a script belongs. If neither the type block nor an ancestor declares the event, this
// function makes a new one.
uint16_t GroupCompiler::declare_event_script(const ClassPlace& type, const Prototype& header) {
  const uint16_t own = find_event(type, header.name->text);
  if (own != no_entry) return own;
  const PrototypePlace inherited = ob_find_first_event(s_, ob_get_parent_class(s_, type), header.name->text);
  if (inherited) return ob_new_event(s_, type, {.name = header.name->text, .event = true});
  if (header.token && ob_resolve_type_name(s_, group_, header.name->text) != no_class) {
    errors_.add(header.place.line, result_without_type, header.name->text, header.token->text);
  } else if (header.token) {  // the system event would never run this event
    errors_.add(header.place.line, u"'event %s %s' belongs in the type block; its script begins with 'event %s'",
                header.name->text, header.token->text, header.name->text);
  } else if (!header.has_parameters && !header.has_result && warns_of_undeclared()) {
    errors_.warn(header.place.line, u"%s has no event '%s'; if a new one is meant, write 'event %s ()'", type.name(),
                 header.name->text, header.name->text);
    errors_.about(header.name->text);
  }
  return ob_new_event(s_, type, prototype(header), /*system_event=*/{}, /*has_parameters=*/true);
}

void GroupCompiler::declare_script(Piece& piece) {
  const Prototype& header = piece.script->header;
  model_.set_self(piece.place);
  if (std::ranges::count(header.parameters, Parameter::open_list, &Parameter::mode))
    errors_.add(header.place.line, u"only an external function can take '...'; give a script an array of any");
  if (header.event) {
    piece.prototype = declare_event_script(piece.place, header);
  } else {
    const size_t count_before = piece.place.entry->prototypes.size();
    piece.prototype = ob_type_proto_decl(s_, piece.place, prototype(header));
    const bool was_declared = piece.prototype < count_before;
    if (was_declared)
      errors_.add(header.place.line, u"there is a function '%s' with these parameters already", header.name->text);
  }
  if (piece.prototype == no_entry) {
    errors_.add(header.place.line, u"'%s' can't be declared in this type", header.name->text);
    return errors_.lose(header.name->text);
  }
  if (piece.place.entry->prototypes[piece.prototype].routine != no_entry && header.event)
    errors_.add(header.place.line, u"the event '%s' has a script already", header.name->text);
  ob_rout_declare(piece.place, piece.prototype);
}

// Declares a function without a script: a function of a library, a stored procedure, or a native.
void GroupCompiler::declare_external(const ClassPlace& type, const Prototype& header) {
  PrototypeDeclaration declaration = prototype(header);
  declaration.kind = OB_PROTOTYPE::external;
  if (header.library.empty()) declaration.kind = OB_PROTOTYPE::procedure;
  if (header.native) declaration.kind = OB_PROTOTYPE::native;
  declaration.library = header.library;
  declaration.alias = header.alias;
  const size_t count_before = type.entry->prototypes.size();
  const uint16_t index = ob_type_proto_decl(s_, type, declaration);
  if (index == no_entry) errors_.lose(header.name->text);
  if (index == no_entry || index < count_before)
    errors_.add(header.place.line, u"there is a function '%s' with these parameters already", header.name->text);
}

// Declares a function that may have no script in this file, such as one of a remote object. If there is a script, it
// has declared the same function.
void GroupCompiler::declare_forward(const ClassPlace& type, const Prototype& header) {
  if (!header.event) ob_type_proto_decl(s_, type, prototype(header));
}

}  // namespace kx::compiler

// Declares the types of a file, and puts its group together.
#include "compiler/declare/declare.h"

#include <algorithm>
#include <ctime>

#include "runtime/objmgr/groups/entries.h"
#include "runtime/values/values.h"

namespace kx::compiler {

GroupCompiler::GroupCompiler(ObThis* s, OB_GROUP_DATA& group, NameTable& names, Errors& errors,
                             std::u16string_view name, std::u16string_view text, std::span<const SourceBlock> blocks)
    : s_(s), group_(group), names_(names), errors_(errors), name_(to_lower(name)), text_(text), blocks_(blocks),
      model_(s, group, names, arena_), check_(model_, names, arena_, errors) {}

Parser GroupCompiler::parser(const SourceBlock& b, Arena& arena) {
  return Parser(names_, errors_, arena, text_of(b), b.first_line);
}

// Reads all blocks, and declares the types and global functions among them.
void GroupCompiler::declare_types() {
  for (const SourceBlock& block : blocks_) {
    Piece piece{&block};
    // A continuation is a block that goes on with the declaration before it.
    if (block.kind == SourceKind::type || block.kind == SourceKind::continuation) {
      piece.type = parser(block, arena_).type_declaration();
      if (piece.type) declare_type(piece);
      const bool has_failed = piece.type && !piece.place;
      if (has_failed) errors_.lose(piece.type->name->text);
    } else if (block.kind == SourceKind::script) {
      piece.script = parser(block, arena_).script(/*with_body=*/false);
      if (piece.script && piece.script->header.global && block.owner.empty()) declare_function_class(piece);
    }
    pieces_.push_back(piece);
  }
}

// Finds the type to which the members or scripts in the block belong. If that type isn't declared, the piece gets no
// place. False for blocks that belong to the whole file.
bool GroupCompiler::find_owner(Piece& piece) {
  const SourceKind kind = piece.block->kind;
  const bool prototypes = kind == SourceKind::external_prototypes || kind == SourceKind::forward_prototypes;
  if (!piece.script && !prototypes && kind != SourceKind::instance_variables) return false;
  if (!piece.place) piece.place = class_place(s_, &group_, ob_type_reference(group_, piece.block->owner));
  return true;
}

// The types are declared first, since members may use any of them, and then the members. The tables that scripts and
// other files use come last.
bool GroupCompiler::declare() {
  declare_types();
  const ClassPlace primary = class_place(s_, &group_, ob_type_reference(group_, name_));
  if (!primary) {
    if (!errors_.count())
      errors_.add(/*line=*/1, u"this file declares no 'global type' or 'global function' %s, which its name promises",
                  name_);
    errors_.lose(name_);
    return false;
  }
  for (Piece& piece : pieces_) {
    if (piece.type && piece.place.is_object()) {
      declare_members(piece);
    } else if (piece.block->kind == SourceKind::variables) {
      declare_variables(*piece.block);
    } else if (find_owner(piece) && !piece.place) {
      errors_.add(piece.block->first_line, u"this belongs to no type: 'global type %s ...' comes first", name_);
      errors_.about(piece.block->owner);
    }
  }
  for (Piece& piece : pieces_) {
    if (!piece.place) continue;
    if (piece.script) declare_script(piece);
    if (piece.block->kind == SourceKind::instance_variables) {
      for (Variable& field : parser(*piece.block, arena_).variables()) declare_field(piece.place, field);
    }
    if (piece.block->kind == SourceKind::external_prototypes) {
      for (const Prototype& function : parser(*piece.block, arena_).prototypes(/*external=*/true))
        declare_external(piece.place, function);
    }
  }
  for (Piece& piece : pieces_) {
    if (!piece.place || piece.block->kind != SourceKind::forward_prototypes) continue;
    // Most of these functions have been declared by their scripts already, and stay as they are.
    for (const Prototype& function : parser(*piece.block, arena_).prototypes(/*external=*/false))
      declare_forward(piece.place, function);
  }
  // Each class gets the events `create` and `destroy`, which the compiler makes itself.
  for (Piece& piece : pieces_) {
    if (piece.type && piece.place.is_object()) declare_creation(piece.place);
  }
  for (size_t i = 0; i < group_.types.classes.size(); ++i) {  // by number, since completing a class may declare another
    complete({&group_, group_.types.classes[i].get()});
  }
  stamp();
  model_.forget();
  return true;
}

bool GroupCompiler::check_room() {
  // `type` is the class that has the table; null: the file has it.
  const auto is_full = [&](const SymbolTable& table, const OB_CLASS_ENTRY* type, const char16_t* what) {
    if (table.entries.size() <= most_names) return false;
    uint32_t line = 1;
    std::u16string name = name_;
    for (const Piece& piece : pieces_) {
      if (!piece.type || !type || piece.place.entry != type) continue;
      line = piece.type->place.line;
      name = piece.type->name->text;
      break;
    }
    errors_.items.clear();  // other errors may just follow from this one
    errors_.add(line, u"'%s' has more than %u %s: split it", name, most_names, what);
    return true;
  };
  for (const ClassSlot& type : group_.types.classes) {
    if (is_full(type->fields, type.get(), u"fields")) return false;
    if (is_full(type->modules, type.get(), u"functions and events, with the global functions that it calls"))
      return false;
  }
  if (is_full(group_.shared, /*type=*/nullptr, u"shared and global variables")) return false;
  if (is_full(group_.types.types, /*type=*/nullptr, u"types, with those that it uses")) return false;
  return !is_full(group_.types.enum_values, /*type=*/nullptr, u"enumerated values");
}

// ---- Types

// A class, structure or enumeration. The piece has no place when it couldn't be declared.
void GroupCompiler::declare_type(Piece& piece) {
  TypeDeclaration& declared = *piece.type;
  const uint32_t line = declared.place.line;
  if (declared.global && declared.name->text != name_) {
    errors_.add(line, u"a file's global type has the file's name: '%s', not '%s'", name_, declared.name->text);
    return;
  }
  const auto has_name = [&](const Piece& other) { return other.type && other.type->name == declared.name; };
  if (std::ranges::any_of(pieces_, has_name))
    return errors_.add(line, u"this file has a type '%s' already", declared.name->text);
  if (declared.enumerated) return declare_enumeration(piece);
  uint16_t enclosing = no_class;
  if (declared.within) {
    enclosing = ob_type_reference(group_, declared.within->text);
    if (enclosing == no_class) {
      errors_.add(line, u"there is no '%s' above, which should be around '%s'", declared.within->text,
                  declared.name->text);
      return errors_.about(declared.within->text);
    }
  }
  const auto ancestor = model_.find_class(declared.ancestor.name);
  if (!ancestor || !ancestor->is_class() || ancestor->enumerated) {
    errors_.add(declared.ancestor.place.line, u"there is no class '%s', from which '%s' should descend",
                declared.ancestor.name->text, declared.name->text);
    const std::u16string_view written = declared.ancestor.name->text;
    return errors_.about(written.substr(0, written.find(u'`')));  // in outer`inner, `outer` is the name of a file
  }
  const uint16_t above = ob_get_local_class(s_, group_, model_.place(*ancestor), GlobalSymbol::ancestor);
  const uint16_t id = ob_class_declare(s_, group_, declared.name->text, above, enclosing, declared.autoinstantiate);
  piece.place = class_place(s_, &group_, id);
  if (!piece.place) {
    errors_.add(line, u"'%s' can't be declared: something else has this name", declared.name->text);
    return;
  }
  // A structure has no object of its own: each variable of the type makes one.
  const bool is_structure = piece.place.entry->descriptor.autoinstantiate();
  if (declared.global) declare_global(piece.place, /*object=*/!is_structure);
  model_.forget();
}

std::optional<int16_t> GroupCompiler::enumerated_number(const compiler::EnumItem& item) {
  Expr* e = item.value;
  if (!e) return std::nullopt;
  check_.value(e);
  if (!e->type.known()) return std::nullopt;
  if (e->constant && e->type.is_whole()) {
    const int64_t number = e->constant->whole;
    if (number == int16_t(number)) return int16_t(number);
  }
  errors_.add(item.place.line, u"the number of '%s' must be a whole one from -32768 to 32767", item.name->text);
  return std::nullopt;
}

// An item without a number gets the number of its place in the list, from 0.
void GroupCompiler::declare_enumeration(Piece& piece) {
  TypeDeclaration& declared = *piece.type;
  const uint16_t id = ob_type_declare(s_, group_, declared.name->text, OB_TYPE_DESCRIPT::an_enum);
  std::vector<kx::EnumItem> items;
  for (const compiler::EnumItem& item : declared.items) {
    if (std::ranges::count(items, item.name->text, &kx::EnumItem::name)) {
      errors_.add(item.place.line, u"'%s' has a value '%s' already", declared.name->text, item.name->text);
      continue;
    }
    const std::optional<int16_t> value = enumerated_number(item);
    items.push_back({item.name->text, value});
  }
  piece.place = class_place(s_, &group_, id);
  if (!piece.place || !ob_enum_decl_process(group_, id, items)) {
    errors_.add(declared.place.line, u"one of the values of '%s' belongs to another type of this file already",
                declared.name->text);
    piece.place = {};
    for (const compiler::EnumItem& item : declared.items) errors_.lose(item.name->text);
    return;
  }
  if (declared.global) declare_global(piece.place, /*object=*/false);
  model_.forget();
}

// Lets other files find the class by its name. With `object`, they also find a global variable that is named like the
// class.
void GroupCompiler::declare_global(const ClassPlace& type, bool object) {
  const std::u16string name(type.name());
  const ClassPlace system = ob_get_ancestor_system_class(s_, type);
  ob_add_glbsym_class(group_, name, GlobalSymbol::declared, group_.id, type.id(), system.id());
  if (!object) return;
  const uint16_t index = ob_global_var_declare(s_, group_, {.name = name, .type = type.id(), .variable = false});
  if (index != no_entry) ob_add_glbsym_var(group_, name, GlobalSymbol::declaration, type.id(), index);
}

// `global function TYPE NAME (...)` becomes a class of its own with this one function.
void GroupCompiler::declare_function_class(Piece& piece) {
  const Prototype& header = piece.script->header;
  if (header.name->text != name_) {
    errors_.add(header.place.line, u"a file's global function has the file's name: '%s', not '%s'", name_,
                header.name->text);
    return;
  }
  const uint16_t id =
      ob_class_declare(s_, group_, name_, ob_get_local_class(s_, group_, u"function_object", GlobalSymbol::ancestor));
  piece.place = class_place(s_, &group_, id);
  if (piece.place) declare_global(piece.place, /*object=*/false);
}

void GroupCompiler::complete(const ClassPlace& type) {
  if (!type.is_object()) return;
  if (ob_type_process_protos(s_, type) && ob_build_instance_image(s_, group_, type.id())) return;
  errors_.add(/*line=*/0,
              u"'%s' can't be put together: something that it inherits is missing, or it has more than 65535 "
              u"functions and events with those of its ancestors",
              type.name());
}

// Fills in the group's own record: when it was compiled, which kind of object it has, and which of its functions other
// files may call.
void GroupCompiler::stamp() {
  const uint32_t now = uint32_t(time(nullptr));
  if (!group_.edit_time) group_.edit_time = now;
  group_.compile_time = now;
  group_.set_kind(OB_GROUP_DATA::complete);
  const ClassPlace own = class_place(s_, &group_, ob_type_reference(group_, name_));
  group_.object_type = ob_get_ancestor_system_class(s_, own).id();
  group_.modified = true;
  if (group_.group_name() != name_) group_.name = add_text(group_.constants, name_);
  for (const Piece& piece : pieces_) {
    if (!piece.place || piece.prototype == no_entry) continue;
    const OB_PROTOTYPE& prototype = piece.place.entry->prototypes[piece.prototype];
    const bool is_global_function = piece.script && piece.script->header.global && piece.place == own;
    if (is_global_function) ob_add_glbsym_func(group_, name_, GlobalSymbol::declaration, own.id(), prototype.module);
  }
  if (group_.object_type != kind_application) return;
  // Every object may call an application's external functions.
  for (const OB_PROTOTYPE& prototype : own.entry->prototypes) {
    if (prototype.is_event() || prototype.kind() == OB_PROTOTYPE::script) continue;
    ob_add_glbsym_func(group_, prototype_name(group_, prototype), GlobalSymbol::declaration, own.id(),
                       prototype.module);
  }
}

// ---- Scripts

// `seen` has the types that were looked at already, so that each is looked at once.
bool GroupCompiler::contains(const Type& outer, const Type& wanted, std::vector<Type>& seen) {
  for (const Type& type : seen) {
    if (type.same_class(outer)) return false;
  }
  seen.push_back(outer);
  for (const Type& field : model_.structure_fields(outer)) {
    const bool begins_empty = field.is_array && field.bounds.empty();
    if (!field.structure || begins_empty) continue;
    if (field.same_class(wanted) || contains(field, wanted, seen)) return true;
  }
  return false;
}

// Writes the code of all scripts. By now everything that they may use has been declared. The events that the compiler
// makes itself come last.
void GroupCompiler::scripts() {
  for (Piece& piece : pieces_) {
    const Type type = model_.type_of(piece.place);
    std::vector<Type> seen;
    if (piece.type && type.structure && contains(type, type, seen))
      errors_.add(piece.type->place.line,
                  u"'%s' holds itself, so it would have no end; an array [] of it can be a field",
                  piece.type->name->text);
    if (piece.block->kind == SourceKind::script) write_script(piece);
  }
  write_made_events();
}

// Compares an event's header with the event's declaration, and a function's header with the inherited function that it
// replaces. `target` is the script's own declaration.
void GroupCompiler::check_header(const Prototype& header, const Target& target) {
  if (header.event) {
    const auto same = [&](const Parameter& written, const Argument& declared) {
      const Type type = check_.declared(written.type, written.bounds);
      const bool is_reference = written.mode == Parameter::by_reference;
      const bool was_reference = declared.mode == Parameter::by_reference;
      if (is_reference != was_reference) return false;
      return !type.known() || type.same(declared.type);
    };
    if (header.has_parameters && !std::ranges::equal(header.parameters, target.arguments, same))
      errors_.add(header.place.line, u"the event '%s' is declared with %s", header.name->text,
                  check_.parameters_text(target));
    return;
  }
  if (model_.place(model_.ancestor(model_.self())).is_system()) return;  // no inherited script to compare with

  // A call with exactly these arguments must find this function. If the call finds an inherited function instead, or
  // can't decide between the two, they take the same arguments but differ in something else. find_accessor() makes this
  // search without regard to access rights.
  std::vector<GivenArgument> given;
  for (const Argument& declared : target.arguments) given.push_back({.type = declared.type, .variable = true});
  const Found found = model_.find_accessor(model_.self(), header.name, given);
  if (found.target && found.target->owner.same_class(model_.self())) return;
  const bool is_undecided = found.miss == Miss::conflict || found.miss == Miss::ambiguous;
  if (!found.target && !is_undecided) return;
  errors_.add(header.place.line, u"'%s' differs from the inherited function in its result or in ref and readonly",
              header.name->text);
  errors_.lose(header.name->text);
}

// A script that couldn't be declared is only read, to report its other errors.
void GroupCompiler::write_script(Piece& piece) {
  Arena arena;
  const Script* script = parser(*piece.block, arena).script(/*with_body=*/true);
  if (!script || piece.prototype == no_entry) return;
  OB_CLASS_ENTRY& type = *piece.place.entry;
  const OB_PROTOTYPE& prototype = type.prototypes[piece.prototype];
  Routine* routine = ob_fetch_routine(type, prototype.routine);
  model_.set_self(piece.place);
  const Target& target =
      *model_.target({.owner = piece.place, .prototype = &prototype, .index = piece.prototype, .slot = prototype.slot});
  check_header(script->header, target);
  routine->source = to_utf8(text_of(*piece.block));
  const uint32_t line_before = script->header.place.line - 1;
  CodeWriter(model_, names_, arena, errors_, *routine, group_.constants)
      .script(*script, target.arguments, target.result, line_before);
}

}  // namespace kx::compiler

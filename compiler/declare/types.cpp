// Declaring the types of a file, and putting its group together.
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
  for (const SourceBlock& b : blocks_) {
    Piece piece{&b};
    if (b.kind == SourceKind::type || b.kind == SourceKind::continuation) {
      piece.type = parser(b, arena_).type_declaration();
      if (piece.type) declare_type(piece);
      if (piece.type && !piece.place) errors_.lose(piece.type->name->text);
    } else if (b.kind == SourceKind::script) {
      piece.script = parser(b, arena_).script(false);
      if (piece.script && piece.script->header.global && b.owner.empty()) declare_function_class(piece);
    }
    pieces_.push_back(piece);
  }
}

// The type that a block stands below. False for blocks that belong to the file.
bool GroupCompiler::find_owner(Piece& p) {
  const SourceKind kind = p.block->kind;
  const bool prototypes = kind == SourceKind::external_prototypes || kind == SourceKind::forward_prototypes;
  if (!p.script && !prototypes && kind != SourceKind::instance_variables) return false;
  if (!p.place) p.place = ob_find_class(s_, &group_, ob_type_reference(group_, p.block->owner));
  return true;
}

// All types first, since members may name any of them; then members; then the tables that scripts and others use.
bool GroupCompiler::declare() {
  declare_types();
  const ClassPlace primary = ob_find_class(s_, &group_, ob_type_reference(group_, name_));
  if (!primary) {
    if (!errors_.count())
      errors_.add(1, u"this file declares no 'global type' or 'global function' %s, which its name promises", name_);
    errors_.lose(name_);
    return false;
  }
  for (Piece& p : pieces_) {
    if (p.type && p.place.is_object()) {
      declare_members(p);
    } else if (p.block->kind == SourceKind::variables) {
      declare_variables(*p.block);
    } else if (find_owner(p) && !p.place) {
      errors_.add(p.block->first_line, u"this belongs to no type: 'global type %s ...' comes first", name_);
      errors_.about(p.block->owner);
    }
  }
  for (Piece& p : pieces_) {
    if (!p.place) continue;
    if (p.script) declare_script(p);
    if (p.block->kind == SourceKind::instance_variables)
      for (Variable& v : parser(*p.block, arena_).variables()) declare_field(p.place, v);
    if (p.block->kind == SourceKind::external_prototypes)
      for (const Prototype& e : parser(*p.block, arena_).prototypes(true)) declare_external(p.place, e);
  }
  for (Piece& p : pieces_) {
    if (!p.place || p.block->kind != SourceKind::forward_prototypes) continue;
    for (const Prototype& f : parser(*p.block, arena_).prototypes(false)) declare_forward(p.place, f);
  }
  for (Piece& p : pieces_)
    if (p.type && p.place.is_object()) declare_creation(p.place);
  for (size_t i = 0; i < group_.types.classes.size(); ++i)  // images can declare more
    complete({&group_, group_.types.classes[i].get()});
  stamp();
  model_.forget();
  return true;
}

bool GroupCompiler::check_room() {
  const auto is_full = [&](const SymbolTable& table, const OB_CLASS_ENTRY* type, const char16_t* what) {
    if (table.entries.size() <= most_names) return false;
    uint32_t line = 1;
    std::u16string name = name_;
    for (const Piece& p : pieces_) {
      if (!p.type || !type || p.place.entry != type) continue;
      line = p.type->place.line;
      name = p.type->name->text;
      break;
    }
    errors_.items.clear();
    errors_.add(line, u"'%s' has more than %u %s: split it", name, most_names, what);
    return true;
  };
  for (const ClassSlot& type : group_.types.classes) {
    if (is_full(type->fields, type.get(), u"fields")) return false;
    if (is_full(type->modules, type.get(), u"functions and events, with the global functions that it calls"))
      return false;
  }
  if (is_full(group_.shared, nullptr, u"shared and global variables")) return false;
  if (is_full(group_.types.types, nullptr, u"types, with those that it uses")) return false;
  return !is_full(group_.types.enum_values, nullptr, u"enumerated values");
}

// ---- Types

void GroupCompiler::declare_type(Piece& p) {
  TypeDeclaration& t = *p.type;
  const uint32_t line = t.place.line;
  if (t.global && t.name->text != name_) {
    errors_.add(line, u"a file's global type has the file's name: '%s', not '%s'", name_, t.name->text);
    return;
  }
  if (std::ranges::any_of(pieces_, [&](const Piece& other) { return other.type && other.type->name == t.name; }))
    return errors_.add(line, u"this file has a type '%s' already", t.name->text);
  if (t.enumerated) return declare_enumeration(p);
  uint16_t enclosing = no_class;
  if (t.within) {
    enclosing = ob_type_reference(group_, t.within->text);
    if (enclosing == no_class) {
      errors_.add(line, u"there is no '%s' above, which should be around '%s'", t.within->text, t.name->text);
      return errors_.about(t.within->text);
    }
  }
  const auto ancestor = model_.find_class(t.ancestor.name);
  if (!ancestor || !ancestor->is_class() || ancestor->enumerated) {
    errors_.add(t.ancestor.place.line, u"there is no class '%s', from which '%s' should descend", t.ancestor.name->text,
                t.name->text);
    return errors_.about(t.ancestor.name->text.substr(0, t.ancestor.name->text.find(u'`')));
  }
  const uint16_t above = ob_get_local_class(s_, group_, model_.place(*ancestor), 0);
  const uint16_t id = ob_class_declare(s_, group_, t.name->text, above, enclosing, t.autoinstantiate);
  p.place = ob_find_class(s_, &group_, id);
  if (!p.place) {
    errors_.add(line, u"'%s' can't be declared: something else has this name", t.name->text);
    return;
  }
  if (t.global) declare_global(p.place, !p.place.entry->descriptor.autoinstantiate());
  model_.forget();
}

// The number that is written behind a value of an enumeration.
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

void GroupCompiler::declare_enumeration(Piece& p) {
  TypeDeclaration& t = *p.type;
  const uint16_t id = ob_type_declare(s_, group_, t.name->text, OB_TYPE_DESCRIPT::an_enum);
  std::vector<kx::EnumItem> items;
  for (const compiler::EnumItem& item : t.items) {
    if (std::ranges::count(items, item.name->text, &kx::EnumItem::name)) {
      errors_.add(item.place.line, u"'%s' has a value '%s' already", t.name->text, item.name->text);
      continue;
    }
    const std::optional<int16_t> value = enumerated_number(item);
    items.push_back({item.name->text, value});
  }
  p.place = ob_find_class(s_, &group_, id);
  if (!p.place || !ob_enum_decl_process(group_, id, items)) {
    errors_.add(t.place.line, u"one of the values of '%s' belongs to another type of this file already", t.name->text);
    p.place = {};
    for (const compiler::EnumItem& item : t.items) errors_.lose(item.name->text);
    return;
  }
  if (t.global) declare_global(p.place, false);
  model_.forget();
}

// What others find by name: the class, and for objects a variable that is named like it.
void GroupCompiler::declare_global(const ClassPlace& type, bool object) {
  const std::u16string name(type.name());
  const ClassPlace system = ob_get_ancestor_system_class(s_, type);
  ob_add_glbsym_class(group_, name, true, 3, group_.id, type.id(), system.id());
  if (!object) return;
  const uint16_t index = ob_global_var_declare(s_, group_, {.name = name, .type = type.id(), .variable = false});
  if (index != none) ob_add_glbsym_var(group_, name, true, type.id(), index);
}

// global function TYPE NAME (...): a class of its own with this one function
void GroupCompiler::declare_function_class(Piece& p) {
  const Prototype& h = p.script->header;
  if (h.name->text != name_) {
    errors_.add(h.place.line, u"a file's global function has the file's name: '%s', not '%s'", name_, h.name->text);
    return;
  }
  const uint16_t id = ob_class_declare(s_, group_, name_, ob_get_local_class(s_, group_, u"function_object", 0));
  p.place = ob_find_class(s_, &group_, id);
  if (p.place) declare_global(p.place, false);
}

void GroupCompiler::complete(const ClassPlace& type) {
  if (!type.is_object()) return;
  if (ob_type_process_protos(s_, type) && ob_build_instance_image(s_, group_, type.id())) return;
  errors_.add(0,
              u"'%s' can't be put together: something that it inherits is missing, or it has more than 65535 "
              u"functions and events with those of its ancestors",
              type.name());
}

// Completes the group's own record: when it was compiled, what it is, and which of its functions others may call.
void GroupCompiler::stamp() {
  const uint32_t now = uint32_t(time(nullptr));
  if (!group_.edit_time) group_.edit_time = now;
  group_.compile_time = now;
  group_.flags = uint16_t((group_.flags & ~0x14) | 0x08);  // complete
  const ClassPlace own = ob_find_class(s_, &group_, ob_type_reference(group_, name_));
  group_.object_type = ob_get_ancestor_system_class(s_, own).id();
  group_.modified = true;
  if (group_.group_name() != name_) group_.name = add_text(group_.constants, name_);
  for (const Piece& p : pieces_) {
    if (!p.place || p.prototype == none) continue;
    OB_PROTOTYPE& prototype = p.place.entry->prototypes[p.prototype];
    // The functions of the event scripts that the compiler made are told apart by their symbols.
    if (p.script && p.script->header.global && p.place == own)
      ob_add_glbsym_func(group_, name_, true, own.id(), prototype.module);
  }
  if (group_.object_type != kind_application) return;
  for (const OB_PROTOTYPE& p : own.entry->prototypes) {  // every object may call its external functions
    if (p.is_event() || p.kind() == OB_PROTOTYPE::script) continue;
    ob_add_glbsym_func(group_, prototype_name(group_, p), true, own.id(), p.module);
  }
}

// ---- Scripts

// Whether making the one makes the other, as a field of it or of its fields.
bool GroupCompiler::contains(const Type& outer, const Type& wanted, std::vector<Type>& seen) {
  if (std::ranges::any_of(seen, [&](const Type& t) { return t.same_class(outer); })) return false;
  seen.push_back(outer);
  return std::ranges::any_of(model_.structure_fields(outer), [&](const Type& field) {
    const bool made = field.structure && (!field.is_array || !field.bounds.empty());
    return made && (field.same_class(wanted) || contains(field, wanted, seen));
  });
}

void GroupCompiler::scripts() {
  for (Piece& p : pieces_) {
    const Type type = model_.type_of(p.place);
    std::vector<Type> seen;
    if (p.type && type.structure && contains(type, type, seen))
      errors_.add(p.type->place.line, u"'%s' holds itself, so it would have no end; an array [] of it can be a field",
                  p.type->name->text);
    if (p.block->kind == SourceKind::script) write_script(p);
  }
  write_made_events();
}

// Compares a script's header with the declaration of the event, or with the function that it would replace.
void GroupCompiler::check_header(const Prototype& h, const Target& target) {
  if (h.event) {
    const auto same = [&](const Parameter& p, const Argument& a) {
      const bool both_or_none = (p.mode == Parameter::by_reference) == (a.mode == Parameter::by_reference);
      const Type type = check_.declared(p.type, p.bounds);
      return both_or_none && (!type.known() || type.same(a.type));
    };
    if (h.has_parameters && !std::ranges::equal(h.parameters, target.arguments, same))
      errors_.add(h.place.line, u"the event '%s' is declared with %s", h.name->text, check_.parameters_text(target));
    return;
  }
  if (model_.place(model_.ancestor(model_.self())).is_system()) return;
  std::vector<GivenArgument> given;
  for (const Argument& a : target.arguments) given.push_back({a.type, true});
  const Found found = model_.find_accessor(model_.self(), h.name, given);
  if (found.target && found.target->owner.same_class(model_.self())) return;
  if (!found.target && found.miss != Miss::conflict && found.miss != Miss::ambiguous) return;
  errors_.add(h.place.line, u"'%s' differs from the inherited function in its result or in ref and readonly",
              h.name->text);
  errors_.lose(h.name->text);
}

// A script that couldn't be declared is only read, for what else is wrong with it.
void GroupCompiler::write_script(Piece& p) {
  Arena arena;
  const Script* s = parser(*p.block, arena).script(true);
  if (!s || p.prototype == none) return;
  OB_CLASS_ENTRY& type = *p.place.entry;
  const OB_PROTOTYPE& prototype = type.prototypes[p.prototype];
  Routine* routine = ob_fetch_routine(type, prototype.routine);
  model_.set_self(p.place);
  const Target& target = *model_.target({p.place, &prototype, p.prototype, prototype.slot});
  check_header(s->header, target);
  routine->source = to_utf8(text_of(*p.block));
  CodeWriter(model_, names_, arena, errors_, *routine, group_.constants)
      .script(*s, target.arguments, target.result, s->header.place.line - 1);
}

}  // namespace kx::compiler

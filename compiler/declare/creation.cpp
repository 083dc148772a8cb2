// Writes the events `create` and `destroy`, which no source has to contain. They make and destroy the objects within an
// object, run `constructor` and `destructor` of non-visual objects, and give an application its global objects. The
// compiler writes them as text in the script language, and then compiles this text like any other.
//
// An inner object is one that the source declares `within` another, such as a window's button. A part is an object of a
// built-in class that a field holds, such as a graph's axis.
#include "compiler/declare/declare.h"

#include "runtime/classes/faces.h"

namespace kx::compiler {

// Whether the class descends from the built-in one of that name.
bool GroupCompiler::is_a(const ClassPlace& type, std::u16string_view system_class) {
  if (!type) return false;
  const ClassPlace wanted = class_place(s_, s_->typedef_group, ob_type_reference(*s_->typedef_group, system_class));
  return wanted && ob_is_an_ancestor(s_, type, wanted);
}

// Whether an ancestor that isn't built in has a script for this event, `create` or `destroy`.
bool GroupCompiler::inherits_script(const ClassPlace& type, std::u16string_view event) {
  const std::u16string name = u"+" + std::u16string(event);  // in tables of routines, names of events begin with a plus
  ClassPlace ancestor = ob_get_parent_class(s_, type);
  while (ancestor && !ancestor.is_system()) {
    if (ob_looksym_reference(ancestor.entry->modules, name) != no_entry) return true;
    ancestor = ob_get_parent_class(s_, ancestor);
  }
  return false;
}

void GroupCompiler::declare_creation(const ClassPlace& type) {
  if (is_a(type, u"structure") || is_a(type, u"function_object")) return;
  add_made_event(type, u"create", creation_text(type));
  add_made_event(type, u"destroy", destruction_text(type));
}

// The text of the event `create`; empty when the inherited event does everything.
std::u16string GroupCompiler::creation_text(const ClassPlace& type) {
  std::u16string inner = inner_objects(type) + values_of_parts(type);
  const std::u16string inherited = u"super.event create()\n";
  if (is_a(type, u"application")) return inherited + application_text() + inner;
  if (is_a(type, u"graphicobject")) {
    // If the ancestor isn't built in, its own `create` makes the parts.
    if (ob_get_parent_class(s_, type).is_system()) inner = graph_parts(type, /*path=*/{}) + inner;
    return inner.empty() ? inner : inherited + inner;
  }
  // The ancestor's event runs the constructor, which may use the inner objects. So the inner objects are made first.
  if (inherits_script(type, u"create")) return inner.empty() ? inner : inner + inherited;
  const bool has_constructor = find_event(type, u"constructor") != no_entry;
  if (inner.empty() && !has_constructor) return {};
  return inherited + inner + u"this.event constructor()\n";
}

// The text of the event `destroy`; empty when the inherited event does everything. After the event, the runtime
// destroys the inner objects that are left, also those of an object whose constructor has failed.
std::u16string GroupCompiler::destruction_text(const ClassPlace& type) {
  const std::u16string inherited = u"super.event destroy()\n";
  if (is_a(type, u"application")) {
    std::u16string text;
    // The last inner object is destroyed first. The global objects come after all inner objects, which may use them.
    for (const Piece& piece : pieces_) {
      if (!piece.type || !piece.place || ob_get_within_class(s_, piece.place) != type) continue;
      text.insert(0, u"destroy this." + piece.type->name->text + u"\n");
    }
    for (const std::u16string_view name : globals_of_every_application) {
      if (ob_looksym_reference(group_.shared, name) != no_entry) text += u"destroy " + std::u16string(name) + u"\n";
    }
    return text + inherited;
  }
  // Nothing to write: an ancestor's script does everything, or the source has a script for this event.
  if (inherits_script(type, u"destroy") || find_event(type, u"destroy") != no_entry) return {};
  if (is_a(type, u"window")) return inherited + u"destroy this.menuid\n";
  if (is_a(type, u"graphicobject")) return {};
  if (find_event(type, u"destructor") == no_entry) return {};
  return u"this.event destructor()\n" + inherited;
}

// Creates the inner objects by their names, so that a descendant can have its own version of an inner object.
std::u16string GroupCompiler::inner_objects(const ClassPlace& type) {
  const bool menu = is_a(type, u"menu");
  const bool has_controls = is_a(type, u"window") || is_a(type, u"userobject") || is_a(type, u"tab");
  const bool listed = menu || has_controls;
  const std::u16string list = menu ? u"item" : u"control";
  std::u16string text;
  for (const Piece& piece : pieces_) {
    if (!piece.type || !piece.type->within || !piece.place) continue;
    if (ob_get_within_class(s_, piece.place) != type) continue;
    const std::u16string& name = piece.type->name->text;
    if (ob_type_field_ref(s_, ob_get_parent_class(s_, type), name)) continue;  // the ancestor makes this object
    text += u"this." + name + u" = create using \"" + name + u"\"\n";
    if (listed) text += u"this." + list + u"[upperbound(this." + list + u") + 1] = this." + name + u"\n";
  }
  return is_a(type, u"window") ? text + window_menu(type) : text;
}

// Makes the window's menu, unless a descendant names another menu. The global variable with the menu's name gets the
// menu, too.
std::u16string GroupCompiler::window_menu(const ClassPlace& type) {
  std::u16string name;
  for (const Piece& piece : pieces_) {
    if (!piece.type || piece.place != type) continue;
    for (const Property& property : piece.type->properties) {
      const bool names_menu = property.path.size() == 1 && property.path[0]->text == u"menuname";
      if (names_menu && property.value->constant) name = property.value->constant->text;
    }
  }
  if (name.empty()) return {};
  return format_text(
      u"if this.menuname = \"%s\" and not isvalid(this.menuid) then\n%s = create %s\nthis.menuid = %s\nend if\n", name,
      name, name, name);
}

// The first values that the type block gives to fields of parts, as assignments.
std::u16string GroupCompiler::values_of_parts(const ClassPlace& type) {
  std::u16string text;
  for (const auto& [owner, property] : parts_) {
    if (owner == type) text += u"this." + std::u16string(property->source) + u"\n";
  }
  return text;
}

// Makes the parts of a graph, which are its axes and texts, and the parts of the axes. The class makes them, too, but
// on older machines it doesn't. `path` is the axis whose parts are made; if it is empty, the parts of the graph itself
// are made.
std::u16string GroupCompiler::graph_parts(const ClassPlace& type, std::u16string_view path) {
  const std::u16string before = path.empty() ? u"this." : std::u16string(path) + u".";
  std::u16string text;
  for (const FieldInfo& field : fields_with_slots(s_, type)) {
    const ClassPlace part = class_place(s_, field.type);
    if (!part || !part.is_system()) continue;
    const bool is_axis = part.name() == u"graxis";
    if (!is_axis && part.name() != u"grdispattr") continue;
    const std::u16string place = before + std::u16string(field.name);
    text += place + u" = create " + std::u16string(part.name()) + u"\n";
    if (is_axis) text += graph_parts(part, place);
    // Unlike the other axes, the axis of the values begins with grid lines and without a line of its own.
    if (field.name == u"values")
      text += place + u".majorgridline = linestyle`continuous\n" + place + u".primaryline = linestyle`noline\n";
  }
  return text;
}

// Creates an application's global objects, with the classes that its block `global variables` gives them.
std::u16string GroupCompiler::application_text() {
  // clang-format off
  // The objects of globals_of_every_application, each with its usual class.
  static const struct { std::u16string_view name, type; } globals[] = {
      {u"message", u"message"}, {u"sqlca", u"transaction"}, {u"sqlda", u"dynamicdescriptionarea"},
      {u"sqlsa", u"dynamicstagingarea"}, {u"error", u"error"}};
  // clang-format on
  std::u16string text = u"this.appname = \"" + name_ + u"\"\n";
  for (const auto& global : globals) {
    uint16_t index = ob_looksym_reference(group_.shared, global.name);
    if (index == no_entry) {  // the source has no such variable, so it gets the usual class
      const uint16_t type = ob_get_local_class(s_, group_, global.type);
      if (type == no_class) continue;
      index = ob_global_var_declare(s_, group_, {.name = global.name, .type = type});
      if (index == no_entry) continue;
      ob_add_glbsym_var(group_, global.name, GlobalSymbol::declaration, type, index);
    }
    const ClassPlace type = class_place(s_, &group_, group_.shared.entries[index].node.type);
    text += std::u16string(global.name) + u" = create " + std::u16string(type.name()) + u"\n";
  }
  return text;
}

// Declares an event whose script the compiler has made. The script is compiled after all others.
void GroupCompiler::add_made_event(const ClassPlace& type, std::u16string_view name, std::u16string text) {
  if (text.empty()) return;
  const uint16_t index = ob_new_event(s_, type, {.name = name, .event = true});
  if (index == no_entry) return;
  ob_rout_declare(type, index);
  // Among a class and its ancestors, only one event may run `constructor`, and only one `destructor`. By this mark the
  // runtime can check that when another version of an ancestor is loaded.
  const std::u16string_view life_event = name == u"create" ? u"this.event constructor()" : u"this.event destructor()";
  if (text.find(life_event) != text.npos)
    type.entry->modules.entries[type.entry->prototypes[index].module].attributes |= symbol_runs_life_event;
  made_.push_back({type, index, std::move(text)});
}

// In errors, its first line has the number `line`.
void GroupCompiler::write_made(const ClassPlace& type, std::u16string_view text, uint32_t line, Routine& routine,
                               Errors& errors) {
  Arena arena;
  model_.set_self(type);
  Statement* const statements = Parser(names_, errors, arena, text, line).statements();
  CodeWriter(model_, names_, arena, errors, routine, group_.constants).body(statements, {});
}

// The symbols of these events are marked as having no text, so that the object's source is put together without them.
void GroupCompiler::write_made_events() {
  // A symbol's flags have a number from bit 1 on: 2 for a routine without text, 1 for a routine of another group.
  constexpr uint16_t without_text = 2 << 1;
  // The values that the source gives to parts are compiled one by one first, so that an error has the line of its
  // value.
  for (const auto& [owner, property] : parts_) {
    Routine trial;  // its code isn't kept
    write_made(owner, u"this." + std::u16string(property->source), property->place.line, trial, errors_);
  }
  if (errors_.count()) return;
  for (const Made& made : made_) {
    Errors errors;
    OB_CLASS_ENTRY& type = *made.place.entry;
    const OB_PROTOTYPE& prototype = type.prototypes[made.prototype];
    type.modules.entries[prototype.module].node.flags |= without_text;
    write_made(made.place, made.text, /*line=*/1, *ob_fetch_routine(type, prototype.routine), errors);
    for (const Errors::Item& error : errors.items)
      errors_.add(/*line=*/1, u"the parts of '%s' can't be created: %s", made.place.name(), error.text);
  }
}

}  // namespace kx::compiler

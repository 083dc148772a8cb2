// A compiled group as text: what it declares, its classes with their fields and functions, and the code of the scripts.
#include "runtime/classes/dump/dump.h"

#include "platform/trace/trace.h"
#include "runtime/classes/class_ids.h"
#include "runtime/classes/groups.h"
#include "runtime/classes/internal.h"
#include "runtime/objmgr/groups/loader.h"

namespace kx {
namespace {

// By OB_TYPE_DESCRIPT::Kind, LookupEntry::reference_kind() and TypeCode.
constexpr std::u16string_view type_kinds[] = {u"Class",     u"Enum",      u"Init_Source",   u"Indirect",
                                              u"Var_Block", u"Inherited", u"<UNKNOWN!!!!>", u"<UNKNOWN!!!!>"};
constexpr std::u16string_view reference_kinds[] = {u"Global reference", u"Direct reference", u"Argument reference",
                                                   u"Argument reference (read-only)"};
constexpr std::u16string_view value_kinds[] = {
    u"VOID",   u"INT",  u"LONG", u"FLOAT",    u"DOUBLE", u"DEC",  u"STRING", u"BOOL", u"ANY",    u"UINT",    u"ULONG",
    u"BINARY", u"DATE", u"TIME", u"DATETIME", u"CURSOR", u"PROC", u"BASIC",  u"CHAR", u"HANDLE", u"LONGLONG"};

std::u16string_view symbol_kind(const GlobalSymbol& symbol) {
  constexpr std::u16string_view names[] = {u"variable", u"class", u"function"};
  return symbol.kind() <= GlobalSymbol::function ? names[symbol.kind()] : u"<unknown>";
}

// The wording of the lines is fixed, even the misspelt "symbel"; notes after them say in plain words what the numbers
// mean.
class GroupDump : public DumpWriter {
 public:
  GroupDump(const OB_GROUP_DATA& group, const OB_GROUP_DATA* builtin, DumpLevel level, bool pools)
      : DumpWriter(group, builtin), level_(level), pools_(pools) {}

  void dump(std::string_view library) {
    const std::u16string_view name = group.entry_name.empty() ? group.group_name() : group.entry_name;
    line(dump_groups, u"Group %s(%s): %d", name, library, group.id);
    if (level_ == DumpLevel::group) return;
    ++depth;
    global_symbols();
    variables(group.shared, u"Shared Symbol Table", u"Shared symbel table constant pool", group.constants, dump_groups);
    pool_dump(group.constants, u"group constant pool", dump_groups);
    directory();
    pool_dump(group.types.names, u"typedef constant pool", dump_groups);
    pool_dump(group.types.arguments, u"typedef argument constant pool", dump_groups);
    types();
    --depth;
  }

 private:
  void title(DumpTrace trace, std::u16string_view text) { line(trace, u"****** %s ******", text); }
  void pool_dump(const ConstPool& pool, std::u16string_view name, DumpTrace trace) {
    if (pools_) constants(pool, name, trace);
  }

  void global_symbols() {
    title(dump_groups, u"Global Symbols");
    for (const GlobalSymbol& symbol : group.globals) {
      const std::u16string_view use = symbol.is_declaration() ? u"Global Declaration of" : u"Global Reference to";
      line(dump_groups, u"%s %s %s", use, symbol_kind(symbol), group.constants.text(symbol.name));
    }
  }

  void variables(const SymbolTable& table, std::u16string_view name, std::u16string_view pool_name,
                 const ConstPool& local, DumpTrace trace) {
    title(trace, name);
    for (size_t i = 0; i < table.entries.size(); ++i) {
      const LookupEntry& entry = table.entries[i];
      line(trace, u"%s to %s", reference_kinds[entry.reference_kind()], table.name(uint16_t(i)));
      note(variable_text(table, entry, local));
    }
    pool_dump(table.names, pool_name, trace);
  }

  // "long = 5", "string[10]"
  std::u16string variable_text(const SymbolTable& table, const LookupEntry& entry, const ConstPool& local) const {
    if (!entry.in_use()) return u"not in use";
    std::u16string text = type_text(entry.node.type);
    if (entry.node.is_array()) {
      const std::optional<ArrayBounds> bounds = get_array_bounds(table.names, entry.extra);
      text += bounds_text(bounds ? *bounds : ArrayBounds());
    }
    if (entry.reference_kind()) return text;  // the value belongs to another group, or to a caller
    const std::u16string value = value_text(entry.node, local);
    if (!value.empty()) text += u" = " + value;
    return text;
  }

  static std::u16string bounds_text(const ArrayBounds& bounds) {
    std::u16string text = u"[";
    for (const ArrayBound& b : bounds.bounds) {
      if (text.size() > 1) text += u", ";
      if (b.lower != 1) text += longlong_text(b.lower) + u" to ";
      text += longlong_text(b.upper);
    }
    return text + u"]";
  }

  void directory() {
    title(dump_groups, u"Type symbol table");
    const SymbolTable& types = group.types.types;
    if (types.entries.empty()) line(dump_classes, u"<none>");
    for (size_t i = 0; i < types.entries.size(); ++i) {
      const LookupEntry& entry = types.entries[i];
      const bool is_type = entry.reference_kind() != 3;  // an entry of this kind has no type
      if (entry.in_use() && is_type) directory_entry(uint16_t(i), entry);
    }
  }

  // A name stands for a class of another group, or for a record of this one.
  void directory_entry(uint16_t i, const LookupEntry& entry) {
    if (entry.reference_kind() == refers_to_symbol) {
      if (entry.node.u >= group.globals.size()) return;
      const GlobalSymbol& symbol = group.globals[entry.node.u];
      line(dump_groups, u"(%04x)* Indirect through %d for %s %s", group_class(i), uint32_t(entry.node.u),
           symbol_kind(symbol), group.constants.text(symbol.name));
      return;
    }
    const OB_CLASS_ENTRY* type = nullptr;
    if (entry.node.u < group.types.classes.size()) type = group.types.classes[entry.node.u].get();
    if (!type || !type->descriptor.in_use()) return line(dump_groups, u"(%04x) Unused class entry.", i);
    line(dump_groups, u"(%x)  %s %s", type->descriptor.id, group.types.types.name(i),
         type_kinds[type->descriptor.kind()]);
  }

  void types() {
    title(dump_groups, u"Type details");
    bool any = false;
    for (const auto& type : group.types.classes) {
      const OB_TYPE_DESCRIPT& d = type->descriptor;
      if (!d.in_use()) continue;
      any = true;
      if (d.kind() == OB_TYPE_DESCRIPT::a_class) {
        class_dump(*type);
      } else {
        line(dump_groups, u"%s %s", type_kinds[d.kind()], type_name(group, *type));
        if (d.kind() == OB_TYPE_DESCRIPT::an_enum) note(enum_text(*type));
      }
    }
    if (!any) line(dump_classes, u"<none>");
  }

  // "left = 0, right = 1"
  std::u16string enum_text(const OB_CLASS_ENTRY& type) const {
    std::u16string text;
    for (const EnumValue& value : type.values) {
      if (!text.empty()) text += u", ";
      text += format_text(u"%s = %d", group.types.enum_values.names.text(value.name), value.value);
    }
    return text;
  }

  // ---- One class

  void class_dump(const OB_CLASS_ENTRY& type) {
    const OB_CLASS_HEADER& h = type.header;
    const std::u16string_view kind = type.descriptor.autoinstantiate() ? u"Autoinstantiate" : u"";
    line(dump_classes, u"Class %s  Super(%x) Nested(%x) %s", type_name(group, type), h.ancestor, h.enclosing, kind);
    std::u16string relatives;
    if (h.ancestor != no_class) relatives = u"from " + type_text(h.ancestor);
    if (h.enclosing != no_class) relatives += u" within " + type_text(h.enclosing);
    note(relatives);
    ++depth;
    line(dump_classes, u"Num instance Image\t: %d", type.image.size());
    line(dump_classes, u"Num vtab routs\t\t: %d", h.slots);
    line(dump_classes, u"Num prototypes\t\t: %d", type.prototypes.size());
    line(dump_classes, u"Num functions\t\t: %d", h.functions);
    line(dump_classes, u"Num events\t\t\t: %d", h.events);
    title(dump_classes, u"Instance Image");
    for (size_t i = 0; i < type.image.size(); ++i) {
      const OBDATA& value = type.image[i];
      line(dump_classes, u"%i: %s", i, value.type < type_code_count ? value_kinds[value.type] : u"CLASS");
      note(value_text(value, group.constants));
    }
    fields(type);
    modules(type);
    prototypes(type);
    routines(type);
    --depth;
  }

  void fields(const OB_CLASS_ENTRY& type) {
    title(dump_classes, u"Fields");
    for (size_t i = 0; i < type.fields.entries.size(); ++i) {
      const LookupEntry& entry = type.fields.entries[i];
      if (entry.reference_kind()) {
        line(dump_classes, u"Wrong symbol type");
        continue;
      }
      line(dump_classes, u"Direct reference to %s, field id: %d", type.fields.name(uint16_t(i)), i);
      if (entry.attributes & field_indirect) note(accessor_text(type, uint16_t(i)));
      else note(variable_text(type.fields, entry, type.fields.names));
    }
    pool_dump(type.fields.names, u"Field symbol table constant pool", dump_classes);
  }

  // "string get of_get set of_set"
  std::u16string accessor_text(const OB_CLASS_ENTRY& type, uint16_t field) const {
    std::u16string text = type_text(type.fields.entries[field].node.type);
    for (const FieldFunction& f : ob_field_get_indattr_funcs(group, type, field)) {
      if (f.kind == FieldFunction::get) text.append(u" get ");
      else if (f.kind == FieldFunction::set) text.append(u" set ");
      else text.append(u" through ");  // a function for single items or for the bounds of an array
      text.append(f.name);
    }
    return text;
  }

  // What the text calls modules are the names of the class's functions and events.
  void modules(const OB_CLASS_ENTRY& type) {
    title(dump_classes, u"Modules");
    for (size_t i = 0; i < type.modules.entries.size(); ++i) {
      line(dump_classes, u"Direct reference to %s, module id: %d", type.modules.name(uint16_t(i)), i);
      if (type.modules.entries[i].is_outside_routine()) note(u"declared in another group");
    }
    pool_dump(type.modules.names, u"Module symbol table constant pool", dump_classes);
  }

  void prototypes(const OB_CLASS_ENTRY& type) {
    title(dump_classes, u"Prototypes");
    if (type.prototypes.empty()) line(dump_classes, u"<none>");
    for (size_t i = 0; i < type.prototypes.size(); ++i) {
      const OB_PROTOTYPE& p = type.prototypes[i];
      std::u16string text(group.types.names.text(p.name));
      std::u16string_view alias;
      if (p.alias != no_offset) alias = group.types.names.text(p.alias);
      text += alias.empty() ? u" " : format_text(u"(%s) ", alias);
      text += implementation_text(p);
      text += format_text(u"vtab(%d) mod(%d) proto(%d) args(%d) ", p.slot, p.module, i, p.parameter_count());
      if (p.is_event()) text += format_text(u"eventID(%d) ", p.event_id);
      if (p.state & state_obsolete) text += u"Obsolete ";
      if (p.state & state_local) text += u"Local ";
      if (p.state & state_external) text += u"External ";
      if (p.signature != no_offset) text += group.types.arguments.text(p.signature);
      line(dump_classes, u"%s", text);
      note(declaration_text(p));
    }
  }

  std::u16string implementation_text(const OB_PROTOTYPE& p) const {
    std::u16string_view library;  // also for an extension, which these texts call Zorv
    if (p.library != no_offset) library = group.types.names.text(p.library);
    switch (p.kind()) {
      case OB_PROTOTYPE::external: return format_text(u"Dll(%s) ", library);
      case OB_PROTOTYPE::system_function: return format_text(u"System(%d) ", p.system_id);
      case OB_PROTOTYPE::procedure: return u"Rpc ";
      case OB_PROTOTYPE::native: return format_text(u"SysDll(%s) ", library);
      case OB_PROTOTYPE::extension: return format_text(u"Zorv(%s) ", library);
      default: break;
    }
    return format_text(u"RoutId(%d) ", p.routine == no_entry ? no_entry : routine_index(p.routine));
  }

  // As a script would declare it: "long of_add(long a, ref string b[])".
  std::u16string declaration_text(const OB_PROTOTYPE& p) const {
    constexpr std::u16string_view access[] = {u"", u"private ", u"protected ", u""};  // by AccessCode
    std::u16string text(access[p.access()]);
    if (p.is_event()) text += u"event ";
    if (p.return_type != type_void) text += type_text(p.return_type) + u" ";
    text.append(prototype_name(group, p)).append(u"(");
    for (int i = 0; i < p.parameter_count(); ++i) {
      const Parameter parameter = get_parameter(group, p, i);
      if (i) text += u", ";
      if (parameter.mode() == Parameter::open_list) {
        text += u"...";
        continue;
      }
      if (parameter.mode() == Parameter::by_reference) text += u"ref ";
      if (parameter.mode() == Parameter::readonly) text += u"readonly ";
      text += type_text(parameter.type);
      if (parameter.name != no_offset) text.append(u" ").append(group.types.names.text(parameter.name));
      if (parameter.is_array()) {
        const std::optional<ArrayBounds> bounds = get_array_bounds(group.types.names, parameter.bounds);
        text += bounds_text(bounds ? *bounds : ArrayBounds());
      }
    }
    text += u")";
    std::u16string_view joint = u" throws ";
    for (const uint16_t exception : get_exceptions(group, p)) {
      text.append(joint).append(type_text(exception));
      joint = u", ";
    }
    return text;
  }

  void routines(const OB_CLASS_ENTRY& type) {
    title(dump_classes, u"Routines");
    if (type.routines.empty()) line(dump_classes, u"<none>");
    for (size_t i = 0; i < type.routines.size(); ++i) {
      const Routine& routine = type.routines[i];
      if (!routine.is_script()) continue;  // a free place
      std::u16string_view name;
      uint16_t module = no_entry;
      if (routine.prototype < type.prototypes.size()) {
        const OB_PROTOTYPE& p = type.prototypes[routine.prototype];
        name = group.types.names.text(p.name);
        module = p.module;
      }
      line(dump_classes, u"%s routId(%d) protoId(%d) modId(%d)", name, i, routine.prototype, module);
      if (level_ < DumpLevel::code) continue;
      ++depth;
      line(dump_routines, u"Source code:");
      line(dump_routines, u"%s", routine.source.empty() ? "Empty" : routine.source);
      variables(routine.locals, u"Routine Symbol Table", u"Routine symbel table constant pool", routine.constants,
                dump_routines);
      pool_dump(routine.constants, u"Routine Local Constant Pool", dump_routines);
      code(type, routine, dump_routines);
      --depth;
    }
  }

  const DumpLevel level_;
  const bool pools_;
};

}  // namespace

std::string dump_group(const OB_GROUP_DATA& group, DumpLevel level, const OB_GROUP_DATA* builtin, bool pools) {
  GroupDump dump(group, builtin, level, pools);
  dump.dump("");
  std::string text;
  for (const DumpLine& line : dump.lines) {
    text.append(size_t(line.depth) * 2, ' ').append(to_utf8(line.text)).append("\n");
  }
  return text;
}

void ob_dump_group(ObThis* s, const OB_GROUP_DATA& group, DumpOccasion occasion) {
  DebugTrace& trace = s->debug_trace;
  if (!trace.on(occasion)) return;
  // On request the lines are traced at their own levels. On other occasions all have the level of the occasion.
  const bool at_one_level = occasion != dump_on_request;
  DumpLevel level = trace.on(dump_routines) ? DumpLevel::code : DumpLevel::classes;
  if (!at_one_level && !trace.on(dump_classes)) level = DumpLevel::group;
  GroupDump dump(group, s->typedef_group, level, /*pools=*/true);
  dump.dump(to_utf8(ob_get_group_lib(s, group.id)));
  for (const DumpLine& line : dump.lines) {
    trace.indent(line.depth);
    trace.write(at_one_level ? int(occasion) : int(line.level), u"%s", line.text);
    trace.indent(-line.depth);
  }
}

// A script asks for a group: level 0 tells only its name, 1 also what it declares, 2 also code. The levels of the trace
// that this takes are switched on for as long as the dump is written.
int32_t ob_extern_dump_group(ObThis* session, uint32_t count) {
  bool null;  // whether an argument was null, which then counts as empty or 0
  const std::u16string_view name = string_argument(session, null);
  int32_t level = 0;
  if (count > 1) level = ot_get_longarg(session, null);
  DebugTrace& trace = session->debug_trace;
  const bool were_on[] = {trace.on(dump_groups), trace.on(dump_classes), trace.on(dump_routines)};
  for (int i = 0; i < 3; ++i) trace.set_level(dump_groups + i, i <= level);
  for (const GroupSlot& slot : session->group_table) {
    const std::u16string_view entry = slot.name;  // the group may be asked for with or without its kind: "w_main.win"
    const bool is_named = same_name(entry, name) || same_name(entry.substr(0, entry.rfind(u'.')), name);
    if (slot.data && is_named) ob_dump_group(session, *slot.data, dump_on_request);
  }
  for (int i = 0; i < 3; ++i) trace.set_level(dump_groups + i, were_on[i]);
  ot_set_return_val(session, node_long(0));
  return 1;
}

}  // namespace kx

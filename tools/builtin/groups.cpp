// Makes the library of compiled groups that is part of the machine. One group has all built-in classes. These classes
// are declared by the same functions as any class, and runtime/typedef/builtin/ says what they have. Each further group
// has one object, which is compiled from its source.
//
//   kx_groups LIBRARY DECLARATIONS SOURCE...
#include <algorithm>
#include <filesystem>
#include <iostream>
#include <map>
#include <stdexcept>

#include "platform/library/library.h"
#include "platform/text/text.h"
#include "runtime/classes/classes.h"
#include "runtime/classes/faces.h"
#include "runtime/classes/stored/stored.h"
#include "runtime/objmgr/groups/entries.h"
#include "runtime/objmgr/groups/loader.h"
#include "tools/builtin/declarations.h"
#include "tools/builtin/scripts.h"
#include "runtime/typedef/typedef.h"
#include "runtime/values/values.h"

// This program is the machine without its built-in classes.
std::span<const std::byte> kx::builtin_library_image() { return {}; }

namespace kx::typedefs {
namespace {

// The time that all entries have, 2000-01-01 in seconds from 1970. So the entries don't tell when this machine was
// built.
constexpr int64_t library_time = 946684800;

[[noreturn]] void fail(const std::string& what) { throw std::runtime_error("built-in classes: " + what); }

// The group with all built-in classes, made in a session that has nothing else.
class BuiltinGroup {
 public:
  explicit BuiltinGroup(const Declarations& declarations)
      : declarations_(declarations), session_(std::make_unique<ObThis>(builtin_library)) {
    group_.name = add_text(group_.constants, u"_typedef");
    group_.id = 0;
    session_->group_table.emplace_back().data = &group_;
    session_->typedef_group = &group_;
    session_->current_group = &group_;
  }
  ~BuiltinGroup() { session_->group_table.clear(); }  // it refers to group_, which ends before the session

  // Types come first, since members name them, and scripts last, since they call members.
  std::vector<uint8_t> make() {
    for (const TypeLines& type : declarations_.types) declare_type(type);
    for (const TypeLines& type : declarations_.types) {
      if (type.is_enum) continue;
      declare_members(type);
      complete(type);
    }
    for (const TypeLines& type : declarations_.types) {
      for (size_t i = 0; i < type.functions.size(); ++i) {
        const FunctionLine& f = type.functions[i];
        if (!f.script.empty()) compile_script(session_.get(), place(type), uint16_t(i), script_text(f));
      }
    }
    return ob_group_write(group_);
  }

 private:
  ClassPlace place(const TypeLines& type) { return class_place(session_.get(), &group_, type.id); }
  // The number of a type, simple or declared.
  uint16_t type_id(const std::string& name) {
    if (name == "void") return type_void;
    const uint16_t simple = ot_type_srch(to_utf16(name));
    if (simple != no_entry) return simple;
    return declarations_.type(name).id;
  }
  // An array has bounds, even if these are empty since it can grow; a single value has none.
  static std::optional<ArrayBounds> bounds(const TypeName& type) {
    if (!type.array) return {};
    return ArrayBounds();
  }

  // At first a type has only its name, its ancestor and, if it is an enumeration, its values.
  void declare_type(const TypeLines& type) {
    const auto kind = type.is_enum ? OB_TYPE_DESCRIPT::an_enum : OB_TYPE_DESCRIPT::a_class;
    const uint16_t ancestor = type.ancestor ? type.ancestor->id : no_class;
    const uint16_t id = ob_type_declare(session_.get(), group_, to_utf16(type.name), kind, ancestor);
    if (id != type.id) fail("there are two types '" + type.name + "'");
    // The declaration alone says whether the class is a structure, whatever its ancestor is.
    uint16_t& flags = place(type).entry->descriptor.flags;
    constexpr uint16_t is_structure = 0x100;  // what descriptor.autoinstantiate() looks at
    flags = uint16_t(flags & ~is_structure);
    if (type.structure) flags |= is_structure;
    if (!type.is_enum) return;
    std::vector<std::u16string> names;  // `items` refers to these names
    for (const auto& [name, value] : type.values) names.push_back(to_utf16(name));
    std::vector<EnumItem> items;
    for (size_t i = 0; i < names.size(); ++i) items.push_back({names[i], int16_t(type.values[i].second)});
    if (!ob_enum_decl_process(group_, id, items)) fail("a value of '" + type.name + "' belongs to another type, too");
  }

  // Fields and properties are declared in the order of their lines. Since a type has two lists of them, each property
  // knows how many fields stand in front of it.
  void declare_members(const TypeLines& type) {
    size_t next = 0;  // the next field to declare
    for (const PropertyLine& p : type.properties) {
      for (; next < p.fields_before; ++next) declare_field(type, type.fields[next]);
      declare_property(type, p);
    }
    for (; next < type.fields.size(); ++next) declare_field(type, type.fields[next]);
    for (const FunctionLine& f : type.functions) declare_function(type, f);
  }

  uint16_t add_field(const TypeLines& type, const std::string& name, const TypeName& of) {
    const std::u16string field = to_utf16(name);
    const uint16_t index = ob_type_field_decl(session_.get(), place(type),
                                              {.name = field, .type = type_id(of.name), .bounds = bounds(of)});
    if (index == no_entry) fail(type.name + "." + name + " can't be declared");
    return index;
  }

  void declare_field(const TypeLines& type, const FieldLine& f) {
    const uint16_t index = add_field(type, f.name, f.type);
    if (f.first.empty()) return;
    if (!ob_set_field_init_value(place(type), index, first_value(type, f)))
      fail(type.name + "." + f.name + " can't begin as " + f.first);
  }

  OBDATA first_value(const TypeLines& type, const FieldLine& f) {
    const uint16_t id = type_id(f.type.name);
    if (f.first == "null") return node_null(id);
    if (id == type_boolean) return node_boolean(f.first == "true");
    if (id == type_integer) return node_integer(int16_t(std::stoi(f.first, nullptr, /*base=*/0)));
    if (id == type_long) return node_long(int32_t(std::stol(f.first, nullptr, /*base=*/0)));
    if (id >= first_builtin_id) {
      for (const auto& [name, value] : declarations_.type(f.type.name).values)
        if (name == f.first) return node_enumerated(uint16_t(value), id, group_.id);
    }
    fail(type.name + "." + f.name + ": what is '" + f.first + "'?");
  }

  void declare_property(const TypeLines& type, const PropertyLine& p) {
    static const std::map<std::string, FieldFunction::Kind> kinds = {
        {"get", FieldFunction::get},           {"set", FieldFunction::set},
        {"item", FieldFunction::get_item},     {"setitem", FieldFunction::set_item},
        {"upper", FieldFunction::upper_bound}, {"lower", FieldFunction::lower_bound}};
    std::vector<std::u16string> names;  // to which `functions` refers
    for (const auto& [use, name] : p.functions) names.push_back(to_utf16(name));
    std::vector<FieldFunction> functions;
    for (size_t i = 0; i < names.size(); ++i) {
      const auto kind = kinds.find(p.functions[i].first);
      if (kind == kinds.end()) fail(type.name + "." + p.name + ": what is '" + p.functions[i].first + "'?");
      const uint16_t arguments = kind->second == FieldFunction::set ? 1 : 0;
      functions.push_back({.name = names[i], .arguments = arguments, .kind = kind->second});
    }
    ob_field_decl_indattr_funcs(place(type), add_field(type, p.name, p.type), functions);
  }

  void declare_function(const TypeLines& type, const FunctionLine& f) {
    // The texts to which the declaration refers.
    const std::u16string name = to_utf16(f.name);
    const std::u16string library = to_utf16(f.library);
    const std::u16string alias = to_utf16(f.alias);
    std::vector<std::u16string> names;
    for (const ParameterLine& p : f.parameters) names.push_back(to_utf16(p.name));

    PrototypeDeclaration prototype{.name = name, .event = f.event, .return_type = type_id(f.result)};
    for (size_t i = 0; i < names.size(); ++i) {
      const ParameterLine& p = f.parameters[i];
      if (p.mode == ParameterLine::open_list) {
        prototype.parameters.push_back({.type = type_any, .mode = Parameter::open_list});
      } else {
        prototype.parameters.push_back({names[i], type_id(p.type.name), mode(p), bounds(p.type)});
      }
    }
    prototype.kind = OB_PROTOTYPE::native;
    if (f.alias.empty()) prototype.kind = OB_PROTOTYPE::script;  // the alias is a native's name in C++
    prototype.access = f.is_private ? access_private : access_public;
    prototype.library = library;
    prototype.alias = alias;
    prototype.obsolete = f.obsolete;

    const std::u16string system_event = to_utf16(f.system_event);
    uint16_t index = 0;
    if (system_event.empty()) index = ob_type_proto_decl(session_.get(), place(type), prototype);
    else index = ob_new_event(session_.get(), place(type), prototype, system_event);
    if (index == no_entry) fail(type.name + "." + f.name + " can't be declared");
    if (!f.script.empty()) ob_rout_declare(place(type), index);
  }

  // The script as a developer would have written it. For an event, it has no header: the language has no names for the
  // events that make and end objects.
  static std::u16string script_text(const FunctionLine& f) {
    std::string text;
    for (const std::string& statement : statements_of(f)) text += statement + "\n";
    if (f.event) return to_utf16(text);
    std::string parameters;
    for (const ParameterLine& p : f.parameters) {
      if (!parameters.empty()) parameters += ", ";
      parameters += p.type.name + " " + p.name;
    }
    std::string kind = "function";
    std::string header = "function " + f.result + " " + f.name;
    if (f.result == "void") {
      kind = "subroutine";
      header = "subroutine " + f.name;
    }
    return to_utf16(header + " (" + parameters + ")\n" + text + "end " + kind + "\n");
  }

  static Parameter::Mode mode(const ParameterLine& p) {
    switch (p.mode) {
      case ParameterLine::reference: return Parameter::by_reference;
      case ParameterLine::readonly: return Parameter::readonly;
      default: return Parameter::by_value;
    }
  }

  // Gives the class its slots and the image of its objects, and compares both with what the declarations counted.
  void complete(const TypeLines& type) {
    const ClassPlace declared = place(type);
    const bool has_slots = ob_type_process_protos(session_.get(), declared);
    if (!has_slots || !ob_build_instance_image(session_.get(), group_, type.id))
      fail("'" + type.name + "' can't be put together");

    // Its face is a hash, by which applications find out whether the class has changed since they were compiled.
    const uint32_t face_above = type.ancestor ? place(*type.ancestor).entry->descriptor.face : 0;
    declared.entry->descriptor.face = face_of_class(group_, *declared.entry, face_above);

    // C++ code goes by the numbers that the declarations have counted, so they must be the same here.
    const OB_CLASS_ENTRY& made = *declared.entry;
    bool same = made.vtable.size() == type.slots && made.image.size() == type.field_count;
    if (made.prototypes.size() != type.functions.size()) same = false;
    for (size_t i = 0; same && i < type.functions.size(); ++i) same = made.prototypes[i].slot == type.functions[i].slot;
    if (!same) fail("the slots or fields of '" + type.name + "' are counted differently in declarations.cpp");
  }

  const Declarations& declarations_;
  std::unique_ptr<ObThis> session_;
  OB_GROUP_DATA group_;
};

// What a library has, by the names of its entries.
using Entries = std::map<std::u16string, std::vector<uint8_t>>;

// Whether the library has just these entries.
bool holds(const std::string& path, const Entries& entries) {
  if (!std::filesystem::exists(path)) return false;
  const Library library(path);
  if (library.entries().size() != entries.size()) return false;
  return std::ranges::all_of(entries, [&](const auto& entry) {
    const auto& [name, bytes] = entry;
    return library.find(name) && std::ranges::equal(library.read(name).bytes, std::as_bytes(std::span(bytes)));
  });
}

// A library that stays the same keeps its file's time, so the build makes nothing again because of it.
void write_library(const std::string& path, const Entries& entries) {
  if (holds(path, entries)) return;
  const std::string fresh = path + ".new";
  std::filesystem::remove(fresh);
  Library::create(fresh);
  Library library(fresh, Library::read_write);
  for (const auto& [name, group] : entries)
    library.write(name, std::as_bytes(std::span(group)), /*comment=*/{}, library_time);
  library.commit();
  std::filesystem::rename(fresh, path);
}

// Compiles the source of an object and adds its group. The library has the built-in classes by now; the object can use
// nothing else.
void add_object(Entries& entries, const std::u16string& library, const std::string& source) {
  ObThis s(library);
  if (!ob_open_typedef_group(&s)) throw std::runtime_error("the built-in classes can't be opened");
  const std::u16string name = std::filesystem::path(source).stem().u16string();
  const bool is_application = source.ends_with(".sra");
  const std::u16string entry = ob_get_qualified_name(name, is_application ? kind_application : kind_user_object);
  OB_GROUP_DATA& group = *ob_new_group(&s, library, entry);
  compile_object(&s, group, source);
  group.edit_time = library_time;
  group.compile_time = library_time;
  entries[entry] = ob_group_write(group);
}

}  // namespace
}  // namespace kx::typedefs

int main(int count, char** arguments) try {
  if (count < 3) {
    std::cerr << "kx_groups LIBRARY DECLARATIONS SOURCE...\n";
    return 2;
  }
  using namespace kx::typedefs;
  const Declarations declarations = read_declarations(arguments[2]);
  Entries entries = {{std::u16string(kx::builtin_group), BuiltinGroup(declarations).make()}};

  // The objects are compiled with the built-in classes, so these classes get a library of their own meanwhile.
  const std::string library = arguments[1];
  const std::string classes = library + ".classes";
  write_library(classes, entries);
  for (int i = 3; i < count; ++i) add_object(entries, kx::to_utf16(classes), arguments[i]);
  std::filesystem::remove(classes);

  // A second entry has the lengths of the classes, so that a session can pass over classes that it doesn't use.
  const std::u16string group(kx::builtin_group);
  entries[group + std::u16string(kx::class_sizes_suffix)] = kx::stored_class_sizes(entries[group]);
  write_library(library, entries);
} catch (const std::exception& e) {
  std::cerr << e.what() << "\n";
  return 1;
}

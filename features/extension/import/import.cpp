// Turns a module's description into compiled objects of a library: one for each class and each global function. The
// routines of these objects have no code, but name the module.
#include <glob.h>

#include <algorithm>
#include <filesystem>

#include "features/extension/import/description.h"
#include "features/extension/modules/module.h"
#include "platform/file/paths.h"
#include "platform/library/library.h"
#include "runtime/build/edit.h"
#include "runtime/classes/faces.h"
#include "runtime/objmgr/groups/entries.h"
#include "runtime/objmgr/sessions/sessions.h"
#include "runtime/typedef/ids/types.h"
#include "runtime/typedef/ids/userobject.h"

namespace kx::extension {
namespace {

namespace fs = std::filesystem;

template <class... Values>
void tell(std::u16string_view format, const Values&... values) {
  std::fputs(to_utf8(format_text(format, values...)).c_str(), stdout);
}

struct Refused {};  // thrown when the user has been told why
constexpr char16_t building_failed[] = u"An exception throwed during parsing descriptions or building groups. \n";

template <class... Values>
[[noreturn]] void refuse(std::u16string_view format, const Values&... values) {
  tell(format, values...);
  throw Refused();
}

// Makes the objects of one module, in a session of its own, and writes them into the library: all of them, or none.
// Here a "group" is such an object, and a "symbol" the entry of a name in a table.
class ObZorvImporter {
 public:
  ObZorvImporter(const std::u16string& library, std::u16string module)
      : s_(ob_mgr_init()), library_(library), module_(std::move(module)) {
    ob_set_liblist(s_, {&library_, 1});
    ob_open_typedef_group(s_);  // the built-in classes, from which those of modules descend
  }
  ~ObZorvImporter() { ob_mgr_terminate(s_); }
  ObZorvImporter(const ObZorvImporter&) = delete;

  // Declares all classes first, since routines may name any of them.
  void build(const Description& description) {
    std::vector<ClassPlace> classes;
    for (const ObZorvClassDT& type : description.classes)
      classes.push_back(declare(type.name, type.parent, kind_user_object));
    for (size_t i = 0; i < classes.size(); ++i) fill_class(classes[i], description.classes[i]);
    for (const ObZorvRoutineDesc& function : description.functions) {
      const ClassPlace type = declare(function.name, u"function_object", kind_function);
      const uint16_t symbol = declare_routine(type, function).module;  // the number of its symbol in the class
      complete(type);
      ob_add_glbsym_func(*type.group, function.name, /*declaration=*/true, type.id(), symbol);
    }
  }

  // The new objects get a later time than the old objects that they replace, since scripts that were compiled before
  // must be seen to be older. Times count in seconds, so the clock alone may give old and new objects the same time.
  void save() {
    Library file(native_path(library_), Library::read_write);
    uint32_t now = uint32_t(std::time(nullptr));
    for (OB_GROUP_DATA* group : groups_) {
      const auto old = file.find(group->entry_name) ? ob_read_group_header(file, group->entry_name) : std::nullopt;
      if (old) now = std::max(now, old->compile_time + 1);
      make_face(*group);  // a hash of what the object declares; the loop below needs those of all objects
    }
    for (OB_GROUP_DATA* group : groups_) {
      group->edit_time = now;
      group->compile_time = now;
      note_known_faces(s_, *group);
      if (file.find(ob_src_entry_name(group->entry_name)))
        refuse(u"The library has a source of its own for %s\n", group->group_name());
      ob_group_write_entries(s_, file, *group);
    }
    file.commit();
  }

 private:
  // Makes a new object with one class of the object's name, which descends from `parent`. An object that is no function
  // also has a variable of that name.
  ClassPlace declare(const std::u16string& name, std::u16string_view parent, uint16_t kind) {
    OB_GROUP_DATA* const group = ob_new_group(s_, library_, ob_get_qualified_name(name, kind));
    if (!group) refuse(u"Too many objects: %s\n", name);
    groups_.push_back(group);
    const ClassPlace above = class_place(s_, *group, parent);
    if (!above.is_object() || parent == name) refuse(u"Can not find parent class:%s\n", parent);
    uint16_t id = no_class;  // stays so for the name of a built-in class or type, which is then refused
    const bool is_built_in = ob_is_a_system_class(s_, name) || ot_type_srch(name) != no_entry;
    constexpr int ancestor_level = 0;  // a reference to an ancestor comes before all others
    if (!is_built_in) id = ob_class_declare(s_, *group, name, ob_get_local_class(s_, *group, above, ancestor_level));
    const ClassPlace type = class_place(s_, group, id);
    if (!type) refuse(u"Can not declare class:%s\n", name);
    group->object_type = ob_get_ancestor_system_class(s_, type).id();
    constexpr uint16_t kind_bits = 7 << 2;      // see OB_GROUP_DATA::kind()
    constexpr uint16_t complete_kind = 2 << 2;  // 1 would be a group that is only partially built
    group->flags = uint16_t((group->flags & ~kind_bits) | complete_kind);
    if (group->group_name() != name) group->name = add_text(group->constants, name);
    constexpr int no_reference = 3;  // the levels of references are lower
    ob_add_glbsym_class(*group, name, /*declaration=*/true, no_reference, group->id, id, group->object_type);
    if (kind == kind_function) return type;
    // `.variable` is true only for variables that somebody has declared. This one is made for the object.
    const uint16_t variable = ob_global_var_declare(s_, *group, {.name = name, .type = id, .variable = false});
    if (variable != no_entry) ob_add_glbsym_var(*group, name, /*declaration=*/true, id, variable);
    return type;
  }

  // The number that the object has for a type.
  uint16_t resolve(OB_GROUP_DATA& group, const std::u16string& name) {
    if (name == u"void") return type_void;
    const uint16_t type = ob_resolve_type_name(s_, group, name);
    if (type == no_class) refuse(u"Undeclared type: %s \n%s", name, building_failed);
    return type;
  }

  // Declares a function or event that the module carries out. The module knows a routine by its place in the
  // description. So each routine must get the next prototype, and may not share the prototype of an equal routine.
  const OB_PROTOTYPE& declare_routine(const ClassPlace& type, const ObZorvRoutineDesc& routine) {
    PrototypeDeclaration declaration{
        .name = routine.name, .event = routine.event, .return_type = resolve(*type.group, routine.result)};
    declaration.kind = OB_PROTOTYPE::extension;
    declaration.library = module_;
    for (const ObZorvParamDesc& parameter : routine.parameters) {
      const uint16_t parameter_type = resolve(*type.group, parameter.type);
      if (parameter_type == type_void) refuse(u"Undeclared type: %s \n%s", parameter.type, building_failed);
      declaration.parameters.push_back({parameter.name, parameter_type, parameter.mode, parameter.bounds});
    }
    const size_t place = type.entry->prototypes.size();
    const bool has_parameters = routine.system_event.empty();  // otherwise the event has those of the system event
    uint16_t index = no_entry;
    if (routine.event) index = ob_new_event(s_, type, declaration, routine.system_event, has_parameters);
    else index = ob_type_proto_decl(s_, type, declaration);
    if (index != place) refuse(u"Duplicate routine:%s in class:%s\n", routine.name, type.name());
    if (routine.event) ob_rout_declare(type, index);  // events run only where there is a routine
    return type.entry->prototypes[index];
  }

  // Whether an ancestor that isn't built in declares the event. The names of events begin with "+" in symbols.
  bool has_ancestor_with(const ClassPlace& type, const std::u16string& event) {
    ClassPlace ancestor = ob_get_parent_class(s_, type);
    while (ancestor && !ancestor.is_system()) {
      if (ob_looksym_reference(ancestor.entry->modules, u"+" + event) != no_entry) return true;
      ancestor = ob_get_parent_class(s_, ancestor);
    }
    return false;
  }

  bool descends(const ClassPlace& type, uint16_t system_class) {
    return ob_is_an_ancestor(s_, type, class_place(s_, s_->typedef_group, system_class));
  }

  // Declares the routines that the module describes, and those that every class has.
  void fill_class(const ClassPlace& type, const ObZorvClassDT& described) {
    // Controls begin in a size that can be seen.
    if (described.parent == u"userobject") {
      constexpr int16_t width = 400;  // pixels
      constexpr int16_t height = 200;
      ob_set_field_init_value(type, redeclared_field(s_, type, u"width"), node_integer(width));
      ob_set_field_init_value(type, redeclared_field(s_, type, u"height"), node_integer(height));
    }
    for (const ObZorvRoutineDesc& routine : described.routines) declare_routine(type, routine);
    // The topmost class that has "create" and "destroy" also runs the scripts of "constructor" and "destructor".
    for (const std::u16string event : {u"create", u"destroy"}) {
      const ObZorvRoutineDesc routine{
          .name = event, .result = u"void", .event = true, .system_event = {}, .parameters = {}};
      const uint16_t symbol = declare_routine(type, routine).module;
      const bool is_topmost = descends(type, ids::type::nonvisualobject) && !has_ancestor_with(type, event);
      if (is_topmost) type.entry->modules.entries[symbol].attributes |= symbol_runs_life_event;
    }
    // The routines stay in the list, but are empty: the module has their code.
    for (Routine& routine : type.entry->routines) ob_del_routine(routine);
    complete(type);
  }

  // Makes what objects of the class need: its table of functions and events, and the first values of its fields.
  void complete(const ClassPlace& type) {
    if (!ob_type_process_protos(s_, type) || !ob_build_instance_image(s_, *type.group, type.id()))
      refuse(u"Can not build class:%s\n", type.name());
  }

  ObThis* const s_;
  const std::u16string library_;
  const std::u16string module_;         // the module's file, as the objects name it
  std::vector<OB_GROUP_DATA*> groups_;  // the new objects
};

// The module is loaded only for its description.
std::u16string read_description(const fs::path& path) {
  std::string why;
  const auto module = open_module(to_utf16(fs::absolute(path).string()), &why);
  if (!module) refuse(u"Can not load Dll: %s!\n%s\n", path.string(), why);
  if (!module->description) refuse(u"Can not get function(KXX_GetDescription) entry point.\n");
  std::u16string text;
  const bool read = run_without_session([&] {
    const char16_t* const given = module->description();
    if (module->wide) text = wide_text(given);
    else text = wide_text(reinterpret_cast<const char*>(given));
  });
  if (!read) refuse(building_failed);
  return text;
}

// A module in or below the library's folder is named relative to that folder, so that module and library can be moved
// together.
std::u16string stored_name(const fs::path& module, const fs::path& library) {
  const fs::path whole = fs::absolute(module).lexically_normal();
  const fs::path near = whole.lexically_relative(library.parent_path());
  const bool is_below = !near.empty() && *near.begin() != "..";
  return to_utf16((is_below ? near : whole).string());
}

// False when the user has been told what is wrong.
bool import_module(const fs::path& module, const fs::path& library) {
  try {
    const Description description = parse_description(read_description(module));
    if (!description.error.empty()) {
      const bool has_end = description.error.ends_with(u'\n');
      refuse(has_end ? u"%s" : u"%s\n", description.error);
    }
    ObZorvImporter importer(to_utf16(library.string()), stored_name(module, library));
    importer.build(description);
    importer.save();
    return true;
  } catch (const Refused&) {
  } catch (const std::exception& error) {
    tell(u"%s\n%s", error.what(), building_failed);
  }
  return false;
}

// If there is a file of exactly that name, it is the only one, even if the name has a * in it.
std::vector<std::string> matching_files(const std::string& pattern) {
  std::error_code ignored;
  if (fs::exists(pattern, ignored)) return {pattern};
  glob_t found{};
  glob(pattern.c_str(), /*flags=*/0, /*errfunc=*/nullptr, &found);
  const std::vector<std::string> files(found.gl_pathv, found.gl_pathv + found.gl_pathc);
  globfree(&found);
  return files;
}

// Makes a new library, or takes the one that is there if the user wants to `keep` what it has. A file of that name
// which is no library stays as it is.
bool prepare_library(const fs::path& library, bool keep) {
  try {
    if (!keep) delete_library(library);  // leaves other files alone
    if (!keep && fs::exists(library)) throw LibraryError(LibraryStatus::exists, "another file has this name");
    if (!fs::exists(library)) Library::create(library);
    return true;
  } catch (const std::exception& error) {
    std::fprintf(stderr, "Can not create library: %s, %s\n", library.c_str(), error.what());
    return false;
  }
}

}  // namespace
}  // namespace kx::extension

// The first word can be anything, such as the name of the program. The others are [+] LIBRARY MODULE..., where a module
// may be a pattern. Answers whether any module was imported.
int32_t ob_save_dll_to_kxd(int32_t count, const char16_t* const* words) {
  using namespace kx;
  using namespace kx::extension;
  // With "+" in front of its name, the library keeps what it has.
  const bool keep = count > 1 && wide_text(words[1]) == u"+";
  const int32_t library_word = keep ? 2 : 1;
  if (count <= library_word) return 0;
  std::error_code ignored;
  const fs::path library = fs::absolute(native_path(wide_text(words[library_word])), ignored).lexically_normal();
  const bool is_new = !keep || !fs::exists(library, ignored);
  if (!prepare_library(library, keep)) return 0;
  // Each import makes a session, for which the thread then works. At the end, `binding` has the thread work for the
  // caller's session again.
  const ThreadBinding binding(nullptr);
  bool any = false;
  for (const char16_t* pattern : std::span(words, size_t(count)).subspan(size_t(library_word) + 1)) {
    const std::vector<std::string> files = matching_files(native_path(wide_text(pattern)));
    if (files.empty()) tell(u"File: %s was not found.\n", pattern);
    for (const std::string& file : files) {
      const bool imported = import_module(file, library);
      tell(u"Adding file: %s into KXD:%s ... %s!\n", file, library.string(), imported ? "Succeeded" : "Failed");
      any |= imported;
    }
  }
  if (is_new && !any) delete_library(library);
  std::fflush(stdout);
  return any;
}

// Finds what a group refers to by name, while an application runs and while one is built. Also opens programs that
// carry their libraries at their end.
#include <algorithm>
#include <filesystem>

#include "platform/file/paths.h"
#include "runtime/classes/stored/bytes.h"
#include "runtime/classes/classes.h"
#include "runtime/h/error.h"
#include "runtime/objmgr/groups/entries.h"
#include "runtime/objmgr/groups/group_loader.h"
#include "runtime/objmgr/groups/loader.h"
#include "runtime/objmgr/groups/program.h"
#include "runtime/typedef/binding.h"
#include "runtime/typedef/typedef.h"

namespace kx {
namespace {

// In the flags of a GlobalSymbol: whether it is known what a reference stands for.
constexpr uint16_t resolution_bits = 0x60;
constexpr uint16_t resolved = 0x20;

// Whether the last group that was sought is there, but has to be compiled again.
bool last_was_outdated(const ObThis* s) {
  return s->last_error == group_too_old || s->last_error == group_not_for_mode;
}

}  // namespace

// ---- One reference

bool report_unusable_group(ObThis* s, std::u16string_view name) {
  if (s->engine.pending_exception) return true;
  if (last_was_outdated(s)) {
    rt_error(s, err_outdated_file, name);
    return true;
  }
  const char16_t* text = nullptr;
  if (s->last_error == group_too_new) text = u"The compiled object %s was made by a newer version of kx";
  if (s->last_error == group_damaged || s->last_error == group_incomplete)
    text = u"The compiled object %s is damaged and can't be loaded";
  if (s->last_error == group_without_number) text = u"There is no room for the compiled object %s";
  if (!text) return false;
  raise_error_text(s, err_unresolved, format_text(text, name));
  return true;
}

// To be called when nothing was found for a reference. Answers whether the work goes on: a running application gets an
// error, but a build goes on and tells later what is missing.
static bool ob_link_report_unresolved(ObThis* s, std::u16string_view name) {
  if (s->engine.halt_flag()) return false;
  if (!s->running || (s->liblist && s->liblist->linking)) return true;
  // An object that is there but can't be loaded has an error of its own, which says why.
  if (!report_unusable_group(s, name)) rt_error(s, err_unresolved, name);
  return false;
}

// Looks the name up again, and notes in the reference where its declaration is now: the group, the index in that group
// and, for a function, the class that has it. (The `type_id` of a class is the built-in class from which it descends,
// and stays.)
bool ob_resolve_indirect_ref(ObThis* s, const OB_GROUP_DATA& group, GlobalSymbol& reference) {
  const std::u16string name(group.constants.text(reference.name));
  GlobalDeclaration found;
  switch (reference.kind()) {
    case GlobalSymbol::variable: found = ob_global_decl_search(s, name); break;
    case GlobalSymbol::type: {
      const OB_CLASS_HNDL type = ob_find_class_in_liblist(s, name);
      if (handle_class(type) != no_class) found = {handle_group(type), reference.type_id, handle_class(type)};
      break;
    }
    case GlobalSymbol::function: found = ob_global_func_decl_search(s, name); break;
    default: return false;
  }
  reference.flags &= uint16_t(~resolution_bits);
  reference.group = found.group;
  reference.index = found.index;
  if (reference.kind() != GlobalSymbol::variable) reference.type_id = found.class_id;
  if (found.group == no_group) return ob_link_report_unresolved(s, name);
  reference.flags |= resolved;
  return true;
}

// ---- Everything that a group leads to

namespace {

// Finds what a group refers to, then what the groups found in this way refer to, and so on. A build can have more
// groups than fit into memory at once, so a group is removed from memory when its references are known.
class GroupLinker {
 public:
  explicit GroupLinker(ObThis* s) : s_(s) {}
  bool link(uint16_t group) {
    waiting_ = {group};
    while (!waiting_.empty()) {
      const uint16_t next = waiting_.back();
      waiting_.pop_back();
      if (!group_slot(s_, next).linked && !link_one(next)) return false;
    }
    return true;
  }

 private:
  bool link_one(uint16_t group);
  // Whether the group's library will stand beside the program that is built.
  bool is_separate(uint16_t group) const {
    const std::u16string library = ob_get_group_lib(s_, group);
    for (const std::u16string& other : s_->liblist->separate_libraries)
      if (same_name(library, other)) return true;
    return false;
  }
  // Whether the group can be read again when it is needed.
  bool can_go(uint16_t group) const {
    return s_->group_table[group].lock == GroupSlot::unlocked && !s_->liblist->making.contains(group);
  }

  ObThis* const s_;
  std::vector<uint16_t> waiting_;  // groups to be linked; some of them may be linked already
};

bool GroupLinker::link_one(uint16_t group) {
  const OB_GROUP_DATA* data = ob_group_data_srch(s_, group);
  if (!data) return true;
  s_->group_table[group].linked = true;
  std::vector<GlobalSymbol> symbols = data->globals;
  for (GlobalSymbol& symbol : symbols) {
    if (!symbol.is_reference()) continue;
    if (!ob_resolve_indirect_ref(s_, *data, symbol)) return false;
    if (!symbol.is_resolved()) continue;
    waiting_.push_back(symbol.group);
    if (!is_separate(symbol.group)) continue;
    // The program that is built won't have that group, so it has to look for the name again when it runs.
    symbol.flags &= uint16_t(~resolution_bits);
    symbol.group = no_group;
  }
  s_->group_table[group].globals = std::move(symbols);
  if (can_go(group)) ob_remove_group(s_, group);
  return true;
}

}  // namespace

bool ob_link_group_refs(ObThis* s, uint16_t group) { return GroupLinker(s).link(group); }

void ob_clear_glbsym_ref_marks(ObThis* s) {
  for (GroupSlot& slot : s->group_table) {
    if (!slot.linked) continue;
    slot.linked = false;
    slot.globals.clear();
  }
}

void set_separate_libraries(ObThis* s, std::vector<std::u16string> libraries) {
  library_list(s).separate_libraries = std::move(libraries);
}

bool ob_link_project(ObThis* s, uint16_t application) {
  LibraryList& list = library_list(s);
  list.linking = true;
  ob_clear_glbsym_ref_marks(s);
  s->last_error = group_read;
  const OB_GROUP_DATA* group = ob_group_data_srch(s, application);
  bool linked = group;
  if (group && s->mode == SessionMode::building) {  // otherwise references are resolved when the run gets to them
    linked = ob_link_group_refs(s, application);
  } else if (group) {
    list.appl_library = ob_get_group_lib(s, application);
    list.appl_entry = s->group_table[application].name;
  }
  list.linking = false;
  return linked && !s->engine.halt_flag();
}

// ---- Programs that carry their libraries

namespace {

// The entry "ob.exe": what the builder of the program has written down for its start.
struct ProgramTable {
  bool trace_enabled = true;
  std::u16string application;
  std::vector<std::u16string> libraries;
  std::vector<std::u16string> groups;
  std::u16string module;  // the file beside the program that has machine code for the program's objects
};

// A text ends with a zero. A list of texts begins with the count of its texts.
std::u16string read_text(ByteReader& in) {
  std::u16string text;
  while (const char16_t c = in.get<char16_t>()) text += c;
  return text;
}
std::vector<std::u16string> read_texts(ByteReader& in) {
  std::vector<std::u16string> list;
  for (uint16_t left = in.get<uint16_t>(); left; --left) list.push_back(read_text(in));
  return list;
}

std::optional<ProgramTable> ob_read_exe_table(std::u16string_view path) {
  try {
    const Library program(native_path(path));
    const LibraryData data = program.read(program_entry);
    ByteReader in({reinterpret_cast<const uint8_t*>(data.bytes.data()), data.bytes.size()});
    ProgramTable table;
    table.trace_enabled = in.get<uint16_t>();
    table.application = read_text(in);
    table.libraries = read_texts(in);
    table.groups = read_texts(in);
    if (program.find(program_module_entry)) {
      const LibraryData name = program.read(program_module_entry);
      table.module = to_utf16({reinterpret_cast<const char*>(name.bytes.data()), name.bytes.size()});
    }
    return table;
  } catch (const LibraryError&) {
    return {};  // the file is no library, or lacks the entry
  } catch (const Damaged&) {
    return {};
  }
}

// References within the program name a group by its index in the program's table. So each group gets its index as its
// number. The groups of built-in classes have names with a '_' in front, and lie in the system library, the first of
// every list.
bool number_groups(ObThis* s, std::u16string_view program, const std::vector<std::u16string>& names) {
  GroupLoader& loader = *s->group_loader;
  std::lock_guard lock(loader.mutex);
  for (size_t i = 0; i < names.size(); ++i) {
    const bool built_in = names[i].starts_with(u'_');
    GroupLibrary& library = built_in ? *s->liblist->nodes.front().library : loader.library(program);
    if (loader.number(library, names[i]) != i) return false;
  }
  s->liblist->program_groups = names.size();
  return true;
}

// The application lies in the program, or else in one of the libraries beside it.
OB_CLASS_HNDL find_application(ObThis* s, std::u16string_view program, const std::u16string& entry) {
  std::u16string library(program);
  const OB_GROUP_DATA* group = ob_loader_open_group(s, program, entry);
  if (!group) {
    library = ob_find_lib_of_group(s, entry);
    if (!library.empty()) group = ob_loader_open_group(s, library, entry);
  }
  const uint16_t id = group ? ob_type_reference(*group, object_name(entry)) : no_class;  // the class of that name
  if (id == no_class) {
    if (!report_unusable_group(s, entry)) rt_error(s, err_no_application);
    return class_handle(no_group, no_class);
  }
  ob_set_default_appl(s, library, object_name(entry));
  return class_handle(group->id, id);
}

}  // namespace

// Gives the session a library list that begins with the program and goes on with `libraries`.
static bool open_libraries(ObThis* s, std::u16string_view program, const ProgramTable& table,
                           std::vector<std::u16string> libraries) {
  libraries.insert(libraries.begin(), std::u16string(program));
  ob_set_liblist(s, libraries);
  return number_groups(s, program, table.groups) && ob_open_typedef_group(s);
}

bool open_program(ObThis* s, std::u16string_view path, const std::vector<std::u16string>& libraries) {
  const std::optional<ProgramTable> table = ob_read_exe_table(path);
  return table && open_libraries(s, path, *table, libraries);
}

bool is_program_group(const ObThis* s, uint16_t group) { return s->liblist && group < s->liblist->program_groups; }

// The path of a library that the program uses. Libraries are delivered beside the program, but may also lie in the
// directory in which the program is started.
static std::u16string delivered_library(std::u16string_view program, const std::u16string& name) {
  const std::u16string beside = std::u16string(program.substr(0, program.rfind(u'/') + 1)) + name;
  return std::filesystem::exists(native_path(beside)) ? beside : name;
}

OB_CLASS_HNDL ob_init_executable(ObThis* s, std::u16string_view path) {
  const std::optional<ProgramTable> table = ob_read_exe_table(path);
  if (!table) return class_handle(no_group, no_class);
  s->module_path = path;
  s->trace_disabled |= !table->trace_enabled;
  std::vector<std::u16string> libraries;
  for (const std::u16string& name : table->libraries) {
    libraries.push_back(delivered_library(path, name));
    if (name.ends_with(u".dll")) s->native_mode = true;  // such a library has machine code
  }
  if (!table->module.empty()) {
    s->native_mode = true;
    set_program_module(s, std::u16string(path.substr(0, path.rfind(u'/') + 1)) + table->module);
  }
  if (!open_libraries(s, path, *table, libraries)) {
    rt_error(s, err_no_library);
    return class_handle(no_group, no_class);
  }
  return find_application(s, path, table->application);
}

}  // namespace kx

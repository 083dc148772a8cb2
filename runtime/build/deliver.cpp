#include "runtime/build/deliver.h"

#include <algorithm>
#include <filesystem>

#include "platform/file/paths.h"
#include "platform/file/safe_update.h"
#include "platform/file/whole_file.h"
#include "platform/library/library.h"
#include "platform/text/errors.h"
#include "platform/thread/thread.h"
#include "platform/trace/levels.h"
#include "runtime/build/build_session.h"
#include "runtime/build/compile.h"
#include "runtime/build/definitions.h"
#include "runtime/build/machine_code.h"
#include "runtime/build/resources.h"
#include "runtime/build/stale.h"
#include "runtime/classes/classes.h"
#include "runtime/objmgr/groups/entries.h"
#include "runtime/objmgr/groups/group_loader.h"
#include "runtime/objmgr/groups/loader.h"
#include "runtime/objmgr/groups/program.h"

namespace kx {
namespace {

// An empty entry by which a built library is known if nothing else tells it from one in which people work.
constexpr std::u16string_view built_mark = u"ob.built";

bool can_have_binary(std::u16string_view entry) {
  return same_name(entry_extension(entry), u".udo") || same_name(entry_extension(entry), u".win");
}

// Only windows, user objects and menus have fields that name files; menus have such fields for their buttons in
// toolbars.
bool has_resources(std::u16string_view entry) {
  return can_have_binary(entry) || same_name(entry_extension(entry), u".men");
}

// Whether the entry isn't delivered: sources (such as .srw), and the entries beside them (.prp, .pra).
bool is_source(std::u16string_view entry) {
  const std::u16string extension = to_lower(entry_extension(entry));
  if (extension == u".srp") return false;  // a pipeline runs from its source
  return extension.starts_with(u".pr") || extension.starts_with(u".sr");
}

// What users get of a library; with `extension`, only entries of that kind.
std::vector<std::u16string> delivered_entries(const Library& library, std::u16string_view extension = {}) {
  std::vector<std::u16string> names;
  for (const LibraryEntry& entry : library.entries()) {
    if (is_source(entry.name) || entry.name == built_mark) continue;
    if (extension.empty() || same_name(entry_extension(entry.name), extension)) names.emplace_back(entry.name);
  }
  return names;
}

// Whether the library has something that people have written. Pipelines are delivered as sources, so these only count
// in a .kxl that no build has made.
bool has_sources(const Library& library) {
  const bool is_output = library.find(built_mark) || library.find(program_entry);
  const bool is_delivered = is_output || !same_name(entry_extension(to_utf16(library.path())), u".kxl");
  return std::ranges::any_of(library.entries(), [&](const LibraryEntry& entry) {
    if (is_definition(entry.name)) return is_source(entry.name) || !is_delivered;
    // A source is compiled into an entry of another name. For all other entries that name is empty.
    return !compiled_entry_name(entry.name).empty();
  });
}

// For a new library, so that the next build may replace it.
void mark_as_built(Library& out) {
  if (has_sources(out)) out.write(built_mark, {});
}

// Opens what an earlier build has written. Throws if the file is anything else.
Library earlier_output(const std::string& path) {
  try {
    return Library(path);
  } catch (const LibraryError& error) {
    throw LibraryError(error.status, std::string(error.what()) + ", and a build would lose it");
  }
}

// Where the output goes. It may take the place of an earlier output, but of no other file, and of none of the libraries
// that the build reads.
std::string output_path(const OB_BUILD_REQUEST& request, const std::vector<std::u16string>& libraries) {
  const std::string path = native_path(request.output);
  const auto refuse = [&](const char* why) { throw LibraryError(LibraryStatus::failed, path + why); };
  std::error_code missing;
  if (!std::filesystem::exists(path, missing)) return path;
  if (!std::filesystem::is_regular_file(path, missing)) refuse(" isn't a regular file, so it can't be replaced");
  if (std::filesystem::file_size(path) == 0) return path;  // somebody has only reserved the name
  if (has_sources(earlier_output(path))) refuse(" has sources, which a build would lose");
  const auto is_output = [&](const std::u16string& library) {
    return std::filesystem::equivalent(path, native_path(library), missing);
  };
  if (std::ranges::any_of(libraries, is_output) || std::ranges::any_of(request.separate, is_output))
    refuse(" is one of the libraries from which it would be built");
  return path;
}

// "app.kxd" for "lib/app.kxl"; a library that belongs to a module of machine code stays a .dll.
std::u16string delivered_name(const std::u16string& library) {
  const char* const extension = same_name(entry_extension(library), u".dll") ? ".dll" : ".kxd";
  return to_utf16(std::filesystem::path(native_path(library)).filename().replace_extension(extension).string());
}

void trace_step(ObThis* s, const char16_t* step) {
  s->debug_trace.write(debug_build_times, u"%ld '%s'\n", int32_t(tick_count()), step);
}

// Tells the caller of the build what comes next; without names, it tells that the build begins. Throws Cancelled when
// the caller cancels the build.
void tell(const OB_BUILD_REQUEST& request, std::u16string_view entry, std::u16string_view library) {
  if (request.progress && !request.progress(entry, library)) throw Cancelled();
}

// ---- The objects that an application refers to

// Follows all references, beginning with the application, in a session of its own, and writes the objects that it
// finds.
class LinkedApplication {
 public:
  LinkedApplication(ObThis* from, const OB_BUILD_REQUEST& request)
      : from_(from), build_(from, SessionMode::building), request_(request) {}

  // The steps of a build. Steps that can miss something answer whether they have found everything.
  bool link(BuildResult&);                        // finds the objects
  void take_all_definitions();                    // takes all data-presentation objects, even if no field names them
  bool ob_build_collect_resources(BuildResult&);  // finds the files and data-presentation objects that fields name
  void write(Library&);                           // writes everything into the program
  void write_table(Library&);
  // Names of the linked entries of one library, without the application itself.
  std::vector<std::u16string> entries_of(std::u16string_view library);
  void write_resources(Library&);

 private:
  bool is_separate(std::u16string_view library) {
    return std::ranges::any_of(request_.separate, [&](const auto& one) { return same_path(one, library); });
  }
  bool is_delivered(uint16_t group) {
    if (!s_->group_table[group].linked || build_.is_built_in(group)) return false;
    return !is_separate(ob_get_group_lib(s_, group));
  }
  // Whether the program refers to the group by its number: it carries the group, or the group has the built-in classes.
  // Other groups that come with the runtime are found by name.
  bool has_number(uint16_t group) { return group == s_->typedef_group_id || is_delivered(group); }
  void ob_build_copy_binaries(Library&);
  void tell_unresolved(BuildResult&);
  uint32_t missing(GlobalSymbol::Kind, std::u16string_view name);
  std::vector<GlobalSymbol> linked_symbols(uint16_t group);

  ObThis* const from_;
  const BuildSession build_;
  ObThis* const s_ = build_.s;
  const OB_BUILD_REQUEST& request_;
  Resources resources_;
};

// Reports references that lead nowhere. They stay in the program, since they may find something when it runs.
void LinkedApplication::tell_unresolved(BuildResult& result) {
  for (uint32_t id = 0; id < s_->group_table.size(); ++id) {
    if (!is_delivered(uint16_t(id))) continue;
    const OB_GROUP_DATA* const group = ob_group_data_srch(s_, uint16_t(id));
    if (!group) continue;
    for (const GlobalSymbol& symbol : s_->group_table[id].globals) {
      if (!symbol.is_reference() || symbol.is_resolved()) continue;
      const std::u16string name(group->constants.text(symbol.name));
      const uint32_t message = missing(symbol.kind(), name);
      if (!message) continue;
      result.messages.push_back(format_message(int(message), name) +
                                format_message(int(err_referenced_from), s_->group_table[id].name));
    }
  }
}

// The number of the message about a name that no library has; 0 when a library has it.
uint32_t LinkedApplication::missing(GlobalSymbol::Kind kind, std::u16string_view name) {
  if (kind == GlobalSymbol::type) {
    if (handle_class(ob_find_class_in_liblist(s_, name)) == no_class) return err_unresolved_class;
    return 0;
  }
  if (kind == GlobalSymbol::function) {
    if (ob_global_func_decl_search(s_, name).group == no_group) return err_unresolved_function;
    return 0;
  }
  if (ob_global_decl_search(s_, name).group == no_group) return err_unresolved_variable;
  return 0;
}

// Finds everything that the program needs. False when the application, or something that the request names, is missing.
bool LinkedApplication::link(BuildResult& result) {
  const size_t told_before = result.messages.size();
  set_separate_libraries(s_, request_.separate);
  const uint16_t application = build_.application();
  trace_step(from_, u"Before doing link");
  if (application == no_group || !ob_link_project(s_, application)) {
    result.messages.emplace_back(message_text(err_missing_application));
    if (s_->last_error == group_damaged) result.messages.push_back(s_->liblist->appl_entry + u" is damaged");
    return false;
  }
  // Each of these names belongs to an object, a data-presentation object or a file.
  for (const std::u16string& name : request_.objects) {
    const OB_CLASS_HNDL type = ob_find_class_in_liblist(s_, name);
    if (handle_class(type) != no_class) {
      ob_link_group_refs(s_, handle_group(type));
    } else if (!ob_find_lib_of_group(s_, ob_get_qualified_name(name, kind_data_object)).empty()) {
      ob_collect_data_object(s_, name, resources_);
    } else if (!resource_path(s_, name).empty()) {
      collect_file(s_, name, resources_);
    } else {
      result.messages.push_back(format_message(int(err_unresolved_class), name));
    }
  }
  trace_step(from_, u"After doing link");
  const bool all_found = result.messages.size() == told_before;
  tell_unresolved(result);
  return all_found;
}

// Mostly scripts set `dataobject`, and the references between objects don't show this. So all definitions are taken.
void LinkedApplication::take_all_definitions() {
  for (const std::u16string& name : ob_get_objnames_of_class(s_, kind_data_object))
    ob_collect_data_object(s_, name, resources_);
}

bool LinkedApplication::ob_build_collect_resources(BuildResult& result) {
  trace_step(from_, u"Before resolving resources");
  for (uint32_t id = 0; id < s_->group_table.size(); ++id) {
    if (!is_delivered(uint16_t(id)) || !has_resources(s_->group_table[id].name)) continue;
    OB_GROUP_DATA* const group = ob_group_data_srch(s_, uint16_t(id));
    if (group) ob_collect_object_resources(s_, *group, resources_);
  }
  for (const auto& missing : {resources_.messages, resources_.warnings})
    result.messages.insert(result.messages.end(), missing.begin(), missing.end());
  return resources_.messages.empty();
}

std::vector<std::u16string> LinkedApplication::entries_of(std::u16string_view library) {
  std::vector<std::u16string> names;
  for (uint32_t id = 0; id < s_->group_table.size(); ++id) {
    const std::u16string& name = s_->group_table[id].name;
    if (!is_delivered(uint16_t(id)) || same_name(name, s_->liblist->appl_entry)) continue;
    if (same_path(ob_get_group_lib(s_, uint16_t(id)), library)) names.push_back(name);
  }
  return names;
}

// The entry that a program reads when it starts. Its objects refer to each other by the numbers of their groups, so the
// names of all groups stand there in that order. A group that the program doesn't carry has a name there that nobody
// looks for.
void LinkedApplication::write_table(Library& out) {
  std::u16string table;
  const auto text = [&](const std::u16string& name) { table.append(name).push_back(0); };
  table.push_back(1);  // the program may write traces
  text(s_->liblist->appl_entry);
  table.push_back(char16_t(request_.separate.size()));
  for (const std::u16string& library : request_.separate) text(delivered_name(library));
  table.push_back(char16_t(s_->group_table.size()));
  for (uint32_t id = 0; id < s_->group_table.size(); ++id) {
    const std::u16string& name = s_->group_table[id].name;
    const bool named = !name.empty() && has_number(uint16_t(id));
    text(named ? name : u"_" + to_utf16(std::to_string(id)));
  }
  out.write(program_entry, std::as_bytes(std::span(table)));
}

// The references of the group, as the program gets them. If a reference leads to a group that the program doesn't
// carry, it becomes unresolved again, so that its name is looked up when the program runs.
std::vector<GlobalSymbol> LinkedApplication::linked_symbols(uint16_t group) {
  std::vector<GlobalSymbol> symbols = s_->group_table[group].globals;
  for (GlobalSymbol& symbol : symbols) {
    if (!symbol.is_reference()) continue;
    if (symbol.is_resolved() && has_number(symbol.group)) continue;
    symbol.unresolve();
    symbol.group = no_group;
  }
  return symbols;
}

void LinkedApplication::write(Library& out) {
  trace_step(from_, u"Before writing ob.exe");
  write_table(out);
  trace_step(from_, u"Before writing out all groups");
  for (uint32_t id = 0; id < s_->group_table.size(); ++id) {
    if (!is_delivered(uint16_t(id))) continue;
    const OB_GROUP_DATA* group = ob_group_data_srch(s_, uint16_t(id));
    if (!group) throw LibraryError(LibraryStatus::damaged, to_utf8(s_->group_table[id].name) + " can't be read");
    const std::u16string entry = s_->group_table[id].name;
    tell(request_, entry, ob_get_group_lib(s_, uint16_t(id)));
    const std::vector<GlobalSymbol> symbols = linked_symbols(uint16_t(id));
    const std::vector<uint8_t> bytes = ob_group_write(*group, &symbols);
    out.write(entry, std::as_bytes(std::span(bytes)));
  }
  write_resources(out);
  trace_step(from_, u"After writing out all groups");
  trace_step(from_, u"Before writing out binaries");
  ob_build_copy_binaries(out);
}

// Windows and user objects can have a binary part, in an entry beside their own: "w_main.bin".
void LinkedApplication::ob_build_copy_binaries(Library& out) {
  for (const std::u16string& path : ob_get_liblist(s_)) {
    std::vector<std::u16string> names = entries_of(path);
    if (names.empty()) continue;
    const Library library(native_path(path));
    std::vector<std::u16string> binaries;
    for (const std::u16string& name : names) {
      if (!can_have_binary(name)) continue;
      const std::u16string binary = std::u16string(object_name(name)) + u".bin";
      if (library.find(binary)) binaries.push_back(binary);
    }
    out.copy(library, binaries);
  }
}

void write_file(Library& out, std::u16string_view name, const std::string& path) {
  const std::optional<std::string> bytes = read_whole_file(path);
  if (!bytes) throw LibraryError(LibraryStatus::failed, to_utf8(name) + " can't be read");
  out.write(name, std::as_bytes(std::span(*bytes)));
}

void LinkedApplication::write_resources(Library& out) {
  for (const std::u16string& file : resources_.files) write_file(out, file, resource_path(s_, file));
  for (const auto& entries : {resources_.data_objects, resources_.carried_files}) {
    for (const Resources::Entry& one : entries) {
      if (is_separate(one.library) || out.find(one.entry)) continue;
      out.copy(Library(native_path(one.library)), {&one.entry, 1});
    }
  }
  // Mostly only scripts name the pipelines, and the references between objects don't show this. So all pipelines are
  // taken.
  for (const std::u16string& path : ob_get_liblist(s_)) {
    if (is_separate(path)) continue;
    const Library library(native_path(path));
    std::vector<std::u16string> names = delivered_entries(library, u".srp");
    std::erase_if(names, [&](const std::u16string& name) { return out.find(name); });
    out.copy(library, names);
  }
}

// Carries out a build. If something goes wrong, it becomes a message, and the old output stays.
template <class Work>
BuildResult result_of(Work&& work) {
  BuildResult result;
  try {
    result.done = work(result);
  } catch (const Cancelled&) {
    // the caller has cancelled the build, so no message is needed
  } catch (const std::exception& error) {
    result.messages.push_back(to_utf16(error.what()));
  }
  return result;
}

}  // namespace

BuildResult ob_create_executable(ObThis* from, const OB_BUILD_REQUEST& request) {
  return result_of([&](BuildResult& result) {
    trace_step(from, u"Starting .exe generation");
    tell(request, {}, {});
    std::optional<MachineCode> code;
    if (request.machine_code) code.emplace(from, request, native_path(request.output));
    if (!renew_stale_objects(from, request.separate, result)) return false;
    LinkedApplication application(from, request);
    if (!application.link(result)) return false;
    application.take_all_definitions();
    if (!application.ob_build_collect_resources(result)) return false;

    // The program is written beside the old one (made_by_others: Library makes the file, not FileReplacement). Until
    // the program is complete, the last message is the one for a failure.
    result.messages.emplace_back(message_text(err_no_executable));
    FileReplacement draft = FileReplacement::made_by_others(output_path(request, ob_get_liblist(from)));
    Library::create(draft.path(), /*comment=*/{}, request.launcher);
    Library out(draft.path(), Library::read_write);
    result.messages.back() = message_text(err_objects_not_written);
    application.write(out);
    if (code) out.write(program_module_entry, std::as_bytes(std::span(code->file_name())));
    out.commit();
    result.messages.pop_back();  // the program is whole
    if (code) {
      code->add_program(draft.path(), request.separate);
      code->compile();
      code->commit();
    }
    draft.commit();
    trace_step(from, u"Finished .exe generation");
    return true;
  });
}

// ---- Libraries

namespace {

// Copies objects of several libraries into one. If several objects have the same name, only the first one is taken, and
// a message names the others.
class Consolidation {
 public:
  Consolidation(const OB_BUILD_REQUEST& request, Library& out) : request_(request), out_(out) {}

  void copy(const std::u16string& library, const Library& from, const std::vector<std::u16string>& names) {
    for (const std::u16string& name : names) {
      if (out_.find(name)) {
        duplicates_ += name + u" (" + library + u")\r\n";
        continue;
      }
      tell(request_, name, library);
      out_.copy(from, {&name, 1});
    }
  }
  void tell_duplicates(BuildResult& result) const {
    if (!duplicates_.empty())
      result.messages.push_back(std::u16string(message_text(err_duplicate_objects)) + duplicates_);
  }

 private:
  const OB_BUILD_REQUEST& request_;
  Library& out_;
  std::u16string duplicates_;
};

// The files that objects of whole libraries name. They go along, as they do with a program. One that is missing doesn't
// hold up the build: the application that uses the library may have it.
class FilesOfLibraries {
 public:
  FilesOfLibraries(const ObThis* from, BuildResult& result) : build_(from, SessionMode::building), result_(result) {}

  void add(const std::u16string& path, const Library& library, const std::vector<std::u16string>& entries) {
    for (const std::u16string& entry : entries) {
      if (same_name(entry_extension(entry), u".zqo")) add(names_used_by(build_.s, library.read(entry).bytes));
      else if (has_resources(entry)) add_object(path, entry);
    }
  }
  void write(Library& out) {
    for (const std::u16string& file : found_.files)
      if (!out.find(file)) write_file(out, file, resource_path(build_.s, file));
    if (!unread_.empty()) {
      found_.messages.push_back(
          unread_ + u" can't be read without the library of its ancestor (.kxd), so its pictures aren't taken along");
    }
    result_.messages.insert(result_.messages.end(), found_.messages.begin(), found_.messages.end());
  }

 private:
  void add(const NamesUsed& names) {
    for (const auto& files : {names.files, names.letters})
      for (const std::u16string& file : files) collect_file(build_.s, file, found_);
    for (const std::u16string& name : names.data_objects) find_data_object(build_.s, name, found_);
    for (const std::u16string& name : names.pipelines) find_pipeline(build_.s, name, found_);
  }
  void add_object(const std::u16string& path, const std::u16string& entry) {
    if (OB_GROUP_DATA* const group = ob_loader_open_group(build_.s, path, entry)) add(names_used_by(build_.s, *group));
    else if (unread_.empty()) unread_ = object_name(entry);
  }

  const BuildSession build_;
  BuildResult& result_;
  Resources found_;
  std::u16string unread_;  // the first object that can't be loaded; more of them would only say the same
};

// The module of machine code for a new library, if the request wants one. `sources` are the libraries whose objects the
// new one gets; these objects may refer to the other libraries of the session's list.
class LibraryCode {
 public:
  LibraryCode(ObThis* from, const OB_BUILD_REQUEST& request, std::span<const std::u16string> sources)
      : others_(ob_get_liblist(from)) {
    if (!request.machine_code) return;
    if (!same_name(entry_extension(request.output), u".dll"))
      throw std::runtime_error("a library with machine code needs a name that ends in .dll");
    std::erase_if(others_, [&](const std::u16string& one) {
      return std::ranges::any_of(sources, [&](const std::u16string& source) { return same_name(source, one); });
    });
    code_.emplace(from, request, native_path(request.output));
  }
  // `library` is the new library, which has already been written.
  void make(const std::string& library) {
    if (!code_) return;
    code_->add_library(library, others_);
    code_->compile();
    code_->commit();
  }

 private:
  std::vector<std::u16string> others_;
  std::optional<MachineCode> code_;
};

}  // namespace

BuildResult ob_create_library(ObThis* from_session, const OB_BUILD_REQUEST& request, const std::u16string& source) {
  return result_of([&](BuildResult& result) {
    tell(request, {}, {});
    LibraryCode code(from_session, request, {&source, 1});
    const Library from(native_path(source));
    FilesOfLibraries named(from_session, result);
    named.add(source, from, delivered_entries(from));
    FileReplacement draft = FileReplacement::made_by_others(output_path(request, {source}));
    Library::create(draft.path(), from.comment());
    Library out(draft.path(), Library::read_write);
    Consolidation(request, out).copy(source, from, delivered_entries(from));
    named.write(out);
    mark_as_built(out);
    out.commit();
    code.make(draft.path());
    draft.commit();
    return true;
  });
}

BuildResult ob_create_consolidated_library(ObThis* from, const OB_BUILD_REQUEST& request,
                                           std::span<const ConsolidatedInput> inputs,
                                           std::span<const std::u16string> files) {
  return result_of([&](BuildResult& result) {
    using What = ConsolidatedInput::What;
    // For the linked application, libraries that are taken as a whole count as separate, since their objects needn't be
    // collected one by one.
    OB_BUILD_REQUEST link_request = request;
    for (const ConsolidatedInput& input : inputs) {
      const Library check(native_path(input.library));  // throws when it can't be read, before anything is written
      const bool is_taken_whole = input.what == What::separate || input.what == What::everything;
      if (is_taken_whole) link_request.separate.push_back(input.library);
    }
    const auto takes_what_is_used = [](const ConsolidatedInput& input) {
      return input.what == What::used || input.what == What::used_and_data_objects;
    };
    const bool links = std::ranges::any_of(inputs, takes_what_is_used);
    std::vector<std::u16string> sources;
    for (const ConsolidatedInput& input : inputs)
      if (input.what != What::separate) sources.push_back(input.library);
    LibraryCode code(from, request, sources);

    if (!renew_stale_objects(from, request.separate, result)) return false;
    LinkedApplication application(from, link_request);
    if (links && !application.link(result)) return false;
    if (links && !application.ob_build_collect_resources(result)) return false;

    // Writes the library that has several libraries in one. Whole libraries come first, since of two objects with the
    // same name the first one counts.
    const bool copies = std::ranges::count(inputs, What::everything, &ConsolidatedInput::what) > 0;
    if (links || copies || !files.empty()) {
      FileReplacement draft = FileReplacement::made_by_others(output_path(link_request, sources));
      Library::create(draft.path());
      Library out(draft.path(), Library::read_write);
      Consolidation consolidation(request, out);
      FilesOfLibraries named(from, result);
      for (const ConsolidatedInput& input : inputs) {
        if (input.what != What::everything && input.what != What::used_and_data_objects) continue;
        const Library library(native_path(input.library));
        const std::u16string_view taken = input.what == What::everything ? u"" : u".zqo";
        const std::vector<std::u16string> names = delivered_entries(library, taken);
        consolidation.copy(input.library, library, names);
        named.add(input.library, library, names);
      }
      for (const ConsolidatedInput& input : inputs) {
        if (!takes_what_is_used(input)) continue;
        consolidation.copy(input.library, Library(native_path(input.library)), application.entries_of(input.library));
      }
      if (links) application.write_resources(out);
      named.write(out);
      for (const std::u16string& file : files) write_file(out, file, resource_path(from, file));
      consolidation.tell_duplicates(result);
      mark_as_built(out);
      out.commit();
      code.make(draft.path());
      draft.commit();
    }

    // Builds each separate library as a library of its own. A library that is already a .kxd stays as it is.
    for (const ConsolidatedInput& input : inputs) {
      if (input.what != What::separate) continue;
      OB_BUILD_REQUEST alone;
      alone.output = to_utf16(std::filesystem::path(native_path(input.library)).replace_extension(".kxd").string());
      if (!same_name(alone.output, input.library)) {
        const BuildResult built = ob_create_library(from, alone, input.library);
        if (!built) {  // else the messages name pictures that another library may have
          result.messages.insert(result.messages.end(), built.messages.begin(), built.messages.end());
          return false;
        }
      }
      result.built_libraries.push_back(alone.output);
    }
    return true;
  });
}

}  // namespace kx

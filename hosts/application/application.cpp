#include "hosts/application/application.h"

#include <unistd.h>

#include <algorithm>
#include <cstring>

#include "platform/file/paths.h"
#include "platform/file/whole_file.h"
#include "platform/library/library.h"
#include "platform/library/modules.h"
#include "platform/text/icu.h"
#include "platform/text/text.h"
#include "runtime/build/compile.h"
#include "runtime/build/definitions.h"
#include "runtime/objmgr/groups/entries.h"
#include "runtime/objmgr/groups/loader.h"
#include "runtime/objmgr/sessions/run.h"
#include "runtime/objmgr/sessions/sessions.h"

namespace kx {
namespace {

std::string read_bytes(const std::string& path) {
  std::optional<std::string> bytes = read_whole_file(path);
  if (!bytes) throw CommandError(path + ": can't be read");
  return std::move(*bytes);
}

// Sources are in UTF-8, with or without a mark at the beginning.
std::u16string read_text(const std::string& path) {
  std::string bytes = read_bytes(path);
  if (bytes.starts_with("\xEF\xBB\xBF")) bytes.erase(0, 3);
  std::u16string text = to_utf16(bytes);
  if (to_utf8(text) != bytes) throw CommandError(path + ": isn't UTF-8");
  return text;
}

// The components that a window shows are stored in one file, one after the other, each after its size.
bool holds_components(std::string_view bytes) {
  while (bytes.size() >= sizeof(uint32_t)) {
    uint32_t size;
    std::memcpy(&size, bytes.data(), sizeof size);
    bytes.remove_prefix(sizeof size);
    if (size > bytes.size()) return false;
    bytes.remove_prefix(size);
  }
  return bytes.empty();
}

const CompilerEntries& compiler() {
  const CompilerEntries* entries = load_compiler();
  if (entries) return *entries;
  const std::u16string library = missing_library(u"libkxcmp100.so");  // this name, perhaps with the loader's reason
  throw CommandError("the compiler can't be loaded: " + to_utf8(library));
}

}  // namespace

// ---- Sessions

ApplicationSession::ApplicationSession(const LibraryNames& libraries, std::u16string_view built_in)
    : session_(ob_mgr_init(built_in)) {
  ob_set_liblist(session_, libraries);
  ob_open_typedef_group(session_);
}

ApplicationSession::~ApplicationSession() { ob_mgr_terminate(session_); }

LibraryNames library_names(std::string_view list) {
  LibraryNames names;
  for (size_t at = 0; at <= list.size();) {
    const size_t stop = std::min(list.find(':', at), list.size());
    if (stop == at) throw CommandError("'" + std::string(list) + "' isn't a list of libraries");
    names.push_back(to_utf16(list.substr(at, stop - at)));
    at = stop + 1;
  }
  return names;
}

LibraryNames existing_libraries(std::string_view list) {
  LibraryNames names = library_names(list);
  std::ranges::for_each(names, check_exists);
  return names;
}

void check_exists(const std::u16string& library) {
  if (!std::filesystem::exists(to_utf8(library))) throw CommandError(to_utf8(library) + ": there is no such library");
}

// ---- Sources

std::string SourceFiles::Error::message() const {
  const std::string place = path + ":" + std::to_string(line) + ": ";
  return place + (warning ? "warning: " : "") + to_utf8(text);
}

void SourceFiles::add(const std::string& path, const std::u16string& library) {
  const std::u16string file_name = to_utf16(std::filesystem::path(path).filename().string());
  if (path.ends_with(".bin")) {
    components_.push_back({path, library, file_name, read_bytes(path)});
    if (!holds_components(components_.back().bytes))
      throw CommandError(path + ": isn't a list of stored components, each after its size");
    return;
  }

  std::u16string text = read_text(path);
  const size_t first = files_.size();
  if (path.ends_with(".kxs")) {
    for (const BundleFile& part : compiler().split_bundle(text))
      files_.push_back({path, library, part.name, std::u16string(part.text), part.first_line});
    if (files_.size() == first)
      throw CommandError(path + ": has no line like '-- demo.sra --', with which a source begins");
  } else {
    files_.push_back({path, library, file_name, std::move(text), /*first_line=*/1});
  }

  // Each object may be there only once, and has to be of a known kind: compiled, or the definition of a pipeline or
  // data store.
  for (size_t i = first; i < files_.size(); ++i) {
    const File& file = files_[i];
    const std::u16string object(object_name(file.name));
    const auto [known, is_new] = objects_.emplace(library + u":" + object, i);
    if (!is_new) {
      const std::string& other = files_[known->second].path;
      throw CommandError(path + ": '" + to_utf8(object) + "' is in " + other + ", too");
    }
    if (compiled_entry_name(file.name).empty() && !is_definition(file.name))
      throw CommandError(file.path + ": '" + to_utf8(file.name) +
                         "' isn't a source: its name must end in .sra .srw .sru .srm .srs .srf .srd or .srp");
  }
}

std::u16string SourceFiles::application() const {
  for (const File& file : files_) {
    if (compiled_entry_name(file.name).ends_with(u".apl")) return std::u16string(object_name(file.name));
  }
  return {};
}

// The compiler names libraries, sources and their lines. People have files, in which a bundle's sources begin further
// down.
void SourceFiles::keep_errors(ObThis* s) {
  for (const CompileError& error : compiler().errors(s)) {
    Error told{to_utf8(error.file), error.line, error.warning, error.text};
    for (const File& file : files_) {
      if (!same_name(file.name, error.file) || !same_path(file.library, error.library)) continue;
      told.path = file.path;
      told.line = error.line ? error.line + file.first_line - 1 : 0;
    }
    errors_.push_back(std::move(told));
  }
  compiler().free_error_list(s);
}

bool SourceFiles::compile(const LibraryNames& libraries, std::u16string_view built_in) {
  std::ranges::for_each(components_, [&](const Components& one) { check_owner(one); });
  const ApplicationSession session(libraries, built_in);
  std::vector<ObjectSource> sources;
  for (const File& file : files_) sources.push_back({{file.library, file.name}, file.text});
  const bool compiled = ob_compile_sources(session.get(), sources);
  keep_errors(session.get());
  if (compiled) write_components();
  return compiled;
}

// Stored components belong to a window or user object, which is among the files or already in the library. This is
// checked before anything is written.
void SourceFiles::check_owner(const Components& one) const {
  const std::u16string object(object_name(one.entry));
  const std::u16string window = object + u".win";
  const std::u16string user_object = object + u".udo";
  for (const File& file : files_) {
    const std::u16string compiled = compiled_entry_name(file.name);
    const bool is_owner = same_name(compiled, window) || same_name(compiled, user_object);
    if (is_owner && same_path(file.library, one.library)) return;
  }
  const std::string path = native_path(one.library);
  if (std::filesystem::exists(path)) {
    const Library library(path);
    if (library.find(window) || library.find(user_object)) return;
  }
  throw CommandError(one.path + ": the library has no window or user object '" + to_utf8(object) + "'");
}

void SourceFiles::write_components() const {
  for (const Components& one : components_) {
    Library library(native_path(one.library), Library::read_write);
    library.write(to_lower(one.entry), std::as_bytes(std::span(one.bytes)));
    library.commit();
  }
}

// ---- Running

std::optional<int> run_application(const LibraryNames& libraries, std::u16string_view name,
                                   std::u16string_view command_line, bool machine_code,
                                   std::function<void(ObThis*)> work) {
  if (!has_icu()) return 1;  // standard error has told that it is missing

  // The session is set up as for an application that was delivered to users.
  ObThis* const s = ob_mgr_init();
  s->native_mode = machine_code;
  ob_set_mode(s, SessionMode::deployed);
  rt_init();
  FN_Init(s, /*hosted=*/false);

  std::optional<int> status;
  if (ob_set_liblist(s, libraries) && ob_open_typedef_group(s))
    status = FN_RunApplication(s, {.application = name, .command_line = command_line, .work = std::move(work)});

  FN_Uninit(s);
  ob_mgr_terminate(s);
  return status;
}

}  // namespace kx

#include "runtime/build/machine_code.h"

#include <filesystem>

#include "platform/file/safe_update.h"
#include "platform/library/library.h"
#include "platform/library/modules.h"
#include "platform/text/text.h"
#include "runtime/build/compile.h"
#include "runtime/classes/classes.h"
#include "runtime/engine/machine/machine.h"
#include "runtime/objmgr/groups/entries.h"
#include "runtime/objmgr/groups/loader.h"
#include "runtime/objmgr/groups/program.h"
#include "runtime/objmgr/sessions/sessions.h"

namespace kx {
namespace {

const CompilerEntries& compiler() {
  const CompilerEntries* const entries = load_compiler();
  if (!entries) throw std::runtime_error("the compiler, libkxcmp100.so, is missing");
  return *entries;
}

// "libapp.so" for "app.dll" and for the program "app".
std::string module_of(const std::filesystem::path& output) {
  const std::u16string name = to_utf16(output.filename().string());
  const bool is_library = same_name(entry_extension(name), u".dll");
  return "lib" + to_utf8(is_library ? object_name(name) : name) + ".so";
}

// Where the module goes. Other libraries may have such a name, too, as one with external functions for the same
// application. The module doesn't take their place.
std::string module_path(const std::string& output, const std::string& module) {
  const std::filesystem::path path = std::filesystem::absolute(output).replace_filename(module);
  if (std::filesystem::exists(path) && read_module_note(to_utf16(path.string()), machine_code_note).empty())
    throw std::runtime_error(path.string() + " isn't from a build, which would lose it; the output needs another name");
  return path;
}

}  // namespace

// A session like the one in which the application will run.
class MachineCode::Session {
 public:
  explicit Session(const ObThis* from) : s(ob_mgr_init(from->system_library)) { ob_set_mode(s, SessionMode::deployed); }
  ~Session() { ob_mgr_terminate(s); }
  Session(const Session&) = delete;
  ObThis* const s;
};

MachineCode::MachineCode(ObThis* s, const OB_BUILD_REQUEST& request, const std::string& output)
    : session_(s), compiler_(compiler()), name_(module_of(output)),
      draft_(FileReplacement::made_by_others(module_path(output, name_))) {
  build_.output = draft_.path();
  build_.progress = request.compiling;
  check(compiler_.gen_exe_setup(s, build_));
}

MachineCode::~MachineCode() {
  if (build_.work) compiler_.gen_finish_up(session_, build_, /*failed=*/true);
}

// Is called after each step of the compiler. A step that fails without an error was cancelled.
void MachineCode::check(bool succeeded) {
  if (succeeded) return;
  if (build_.error.empty()) throw Cancelled();
  throw std::runtime_error(to_utf8(build_.error));
}

void MachineCode::add_groups(ObThis* s, const std::string& path) {
  const std::u16string name = to_utf16(path);
  const Library library(path);
  for (const LibraryEntry& entry : library.entries()) {
    // Only the name of a compiled object stays the same when it is turned into the name of its source and back.
    const bool is_object = same_name(compiled_entry_name(ob_src_entry_name(entry.name)), entry.name);
    if (!is_object) continue;
    const OB_GROUP_DATA* const group = ob_loader_open_group(s, name, entry.name);
    if (!group) throw std::runtime_error(to_utf8(entry.name) + " can't be read");
    check(compiler_.gen_group_code(s, build_, group->id));
  }
}

void MachineCode::add_program(const std::string& path, const std::vector<std::u16string>& libraries) {
  const Session session(session_);
  if (!open_program(session.s, to_utf16(path), libraries)) throw std::runtime_error(path + " can't be read");
  add_groups(session.s, path);
}

void MachineCode::add_library(const std::string& path, std::vector<std::u16string> libraries) {
  const Session session(session_);
  libraries.insert(libraries.begin(), to_utf16(path));
  ob_set_liblist(session.s, libraries);
  ob_open_typedef_group(session.s);
  add_groups(session.s, path);
}

void MachineCode::compile() { check(compiler_.gen_finish_up(session_, build_, /*failed=*/false)); }

}  // namespace kx

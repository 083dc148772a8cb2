// kx build: programs and libraries to be given away.
#include <fcntl.h>

#include <cstdio>

#include "hosts/kx/commands.h"
#include "platform/file/safe_update.h"
#include "platform/file/whole_file.h"
#include "platform/library/modules.h"
#include "platform/text/text.h"
#include "runtime/build/deliver.h"
#include "runtime/objmgr/groups/entries.h"
#include "runtime/objmgr/groups/loader.h"
#include "runtime/objmgr/sessions/sessions.h"

namespace kx {
namespace {

int tell(const BuildResult& result) {
  for (const std::u16string& message : result.messages) std::fprintf(stderr, "%s\n", to_utf8(message).c_str());
  return result ? 0 : 1;
}

bool is_delivered(const std::u16string& library) {
  return same_name(entry_extension(library), u".kxd") || same_name(entry_extension(library), u".dll");
}

// A copy of the launcher that also looks for the runtime where this program has it: see hosts/CMakeLists.txt.
std::string launcher_for_this_runtime(const TemporaryFolder& folder) {
  const std::string original = runtime_folder() + "kxlauncher", room = "/nonexistent" + std::string(512, '/');
  std::string here = std::filesystem::canonical(runtime_folder());
  std::optional<std::string> bytes = read_whole_file(original);
  const size_t at = bytes ? bytes->find(room) : here.npos;
  if (at == here.npos || here.size() > room.size() || here.find_first_of(":$") != here.npos) return original;
  here.resize(room.size(), '/');
  const std::string copy = to_utf8(folder.file("kxlauncher"));
  write_at(open_file(copy, O_WRONLY | O_CREAT).get(), std::as_bytes(std::span(bytes->replace(at, room.size(), here))),
           0);
  std::filesystem::permissions(copy, std::filesystem::status(original).permissions());
  return copy;
}

}  // namespace

int build_command(Words words) {
  if (words.size() < 3 || std::string_view(words[0]) != "-o")
    throw CommandError("kx build: -o OUTPUT, libraries and, for a program, its application are needed");
  OB_BUILD_REQUEST request;
  request.output = to_utf16(words[1]);
  const LibraryNames libraries = library_names(words[2]);
  for (const std::u16string& library : libraries)
    if (!std::filesystem::exists(to_utf8(library))) throw CommandError(to_utf8(library) + ": there is no such library");
  const ApplicationSession session(libraries);
  if (words.size() == 3) {
    std::vector<ConsolidatedInput> inputs;
    for (const std::u16string& library : libraries) inputs.push_back({library, ConsolidatedInput::everything});
    return tell(ob_create_consolidated_library(session.get(), request, inputs));
  }
  const TemporaryFolder folder;
  request.launcher = launcher_for_this_runtime(folder);
  for (const std::u16string& library : libraries)
    if (is_delivered(library)) request.separate.push_back(library);
  for (const char* object : words.subspan(4)) request.objects.push_back(to_utf16(object));
  ob_set_default_appl(session.get(), {}, to_utf16(words[3]));
  return tell(ob_create_executable(session.get(), request));
}

}  // namespace kx

// kx build: programs and libraries to be given away.
#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <filesystem>
#include <utility>

#include "hosts/kx/commands.h"
#include "platform/text/text.h"
#include "runtime/build/compile.h"
#include "runtime/build/definitions.h"
#include "runtime/build/deliver.h"
#include "runtime/build/launcher.h"
#include "runtime/objmgr/groups/entries.h"
#include "runtime/objmgr/groups/loader.h"

namespace kx {
namespace {

// Set by Ctrl+C. The build looks at this again and again, and then ends by itself, so that the old output stays and
// nothing is left over.
volatile std::sig_atomic_t interrupted = 0;

// Shows how many parts of the machine code are compiled, which takes a while. Each number is written over the last one.
// The build calls this several times a second, and ends when the answer is false.
size_t parts_shown = SIZE_MAX;  // the number that the line shows; at first none
bool line_is_open = false;      // no line end follows the number yet
bool show_compiling(size_t done, size_t total) {
  if (done != parts_shown && ::isatty(STDERR_FILENO)) {
    parts_shown = done;
    line_is_open = done != total;
    std::fprintf(stderr, "\rcompiling machine code: %zu of %zu%s", done, total, line_is_open ? "" : "\n");
  }
  return !interrupted;
}

// Writes the messages of a build to the error output. Answers the exit status.
int tell(const BuildResult& result) {
  if (line_is_open) std::fputc('\n', stderr);
  if (!result && interrupted) {
    std::fputs("The build was cancelled.\n", stderr);
    return 1;
  }
  for (const std::u16string& message : result.messages) std::fprintf(stderr, "%s\n", to_utf8(message).c_str());
  return result ? 0 : 1;
}

// Whether a library was built already. Such libraries don't go into the output, but are delivered beside it.
bool is_delivered(const std::u16string& library) {
  return same_name(entry_extension(library), u".kxd") || same_name(entry_extension(library), u".dll");
}

}  // namespace

// [--machine-code] -o OUTPUT LIBRARIES [APPLICATION [OBJECT ...]]
int build_command(Words words) {
  OB_BUILD_REQUEST request;
  request.machine_code = !words.empty() && std::string_view(words[0]) == "--machine-code";
  if (request.machine_code) words = words.subspan(1);
  if (words.size() < 3 || std::string_view(words[0]) != "-o" || !*words[1])
    throw CommandError("kx build: -o OUTPUT, libraries and, for a program, its application are needed");
  request.output = to_utf16(words[1]);
  request.compiling = show_compiling;
  request.progress = [](std::u16string_view /*entry*/, std::u16string_view /*library*/) { return !interrupted; };
  for (const int signal : {SIGINT, SIGTERM}) std::signal(signal, [](int) { interrupted = 1; });

  const LibraryNames libraries = existing_libraries(words[2]);
  std::vector<ConsolidatedInput> inputs;
  for (const std::u16string& library : libraries) {
    if (is_delivered(library)) request.separate.push_back(library);
    else inputs.push_back({library, ConsolidatedInput::everything});
  }

  // Without an application the output is a library.
  const ApplicationSession session(libraries);
  if (words.size() == 3) {
    if (inputs.empty()) throw CommandError("kx build: these libraries are built already");
    return tell(ob_create_consolidated_library(session.get(), request, inputs));
  }

  // With an application it is a program. Further words are objects that the program needs although no source names
  // them, or their sources.
  const LocalLauncher launcher;  // the program begins with it, and it starts the application at the end of the file
  request.launcher = launcher.path();
  for (const char* const word : words.subspan(4)) {
    const std::u16string name = to_utf16(std::filesystem::path(word).filename().string());
    const std::u16string_view kind = entry_extension(name);
    if (same_name(kind, u".sra") || same_name(kind, u".srp")) continue;  // it has one application, and all pipelines
    const bool is_source = !compiled_entry_name(name).empty() || is_definition(name);
    request.objects.push_back(is_source ? std::u16string(object_name(name)) : to_utf16(word));
  }
  ob_set_default_appl(session.get(), /*library=*/{}, to_utf16(words[3]));
  return tell(ob_create_executable(session.get(), request));
}

}  // namespace kx

// kx run: runs an application from libraries, or straight from a bundle of sources.
#include <unistd.h>

#include <csignal>

#include "hosts/kx/commands.h"
#include "platform/text/text.h"
#include "runtime/objmgr/groups/entries.h"
#include "runtime/objmgr/sessions/run.h"

namespace kx {

bool has_machine_code(LibraryNames& libraries) {
  bool found = false;
  for (std::u16string& library : libraries) {
    if (!same_name(entry_extension(library), u".dll")) continue;
    library = to_utf16(std::filesystem::absolute(to_utf8(library)).string());
    found = true;
  }
  return found;
}

namespace {

int run(LibraryNames libraries, const std::u16string& application, Words arguments) {
  const bool machine_code = has_machine_code(libraries);
  const std::optional<int> status = run_application(libraries, application, command_line_of(arguments), machine_code);
  if (!status) throw CommandError("kx run: there is no application '" + to_utf8(application) + "'");
  return *status;
}

// What a signal that ends the program would leave behind: the library of a bundle, and its folder. These texts are
// never destroyed, since a signal can come at any time.
auto& left_file = *new std::string;
auto& left_folder = *new std::string;

void clean_up(int signal) {
  ::unlink(left_file.c_str());
  ::rmdir(left_folder.c_str());
  ::raise(signal);  // the handler is gone by now, so the program ends as usual
}

void clean_up_at_signals(const std::filesystem::path& folder, const std::u16string& file) {
  left_file = to_utf8(file);
  left_folder = folder.string();
  struct sigaction once {};
  once.sa_handler = clean_up;
  // The handler runs only once. This flag also tells platform/display that it may still take over SIGTERM, to ask the
  // windows first.
  once.sa_flags = int(SA_RESETHAND);
  // Signals that are ignored or have a handler already stay as they are.
  for (const int signal : {SIGINT, SIGTERM, SIGHUP}) {
    struct sigaction now {};
    if (::sigaction(signal, nullptr, &now) == 0 && now.sa_handler == SIG_DFL) ::sigaction(signal, &once, nullptr);
  }
}

}  // namespace

int run_command(Words words) {
  if (words.empty()) throw CommandError("kx run: which application?");
  const std::string first = words[0];
  if (!first.ends_with(".kxs")) {
    if (words.size() < 2) throw CommandError("kx run: the name of the application is missing");
    return run(existing_libraries(first), to_utf16(words[1]), words.subspan(2));
  }

  // A bundle is compiled first, into a library that lasts as long as the run.
  const TemporaryFolder folder;
  const LibraryNames libraries{folder.file("bundle.kxl")};
  SourceFiles files;
  files.add(first, libraries.front());
  if (files.application().empty()) throw CommandError(first + ": has no application (a part NAME.sra)");
  if (!compile_files(files, libraries)) return 1;
  clean_up_at_signals(folder.path(), libraries.front());
  return run(libraries, files.application(), words.subspan(1));
}

}  // namespace kx

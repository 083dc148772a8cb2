// kx serve ADDRESS ...: serves an application, whose objects clients on other machines use.
#include <csignal>
#include <cstdio>

#include "features/network/network.h"
#include "hosts/kx/commands.h"
#include "platform/memory/reserve.h"
#include "platform/text/text.h"

namespace kx {

// With a handler for SIGPIPE, printing then fails, but the server goes on. If the signal were ignored instead, it would
// also be ignored in the programs that scripts start. A handler isn't passed on to them.
UnreadOutput::UnreadOutput() {
  std::signal(SIGPIPE, [](int) {});
}

UnreadOutput::~UnreadOutput() {
  if (std::fflush(stdout) == 0 && !std::ferror(stdout)) return;
  // Text that couldn't be written is dropped, or the program would end with the status for an output error.
  [[maybe_unused]] const std::FILE* const nowhere = std::freopen("/dev/null", "w", stdout);
}

int serve_application(Words words) {
  use_memory_sparingly();
  const UnreadOutput output;
  // A message box on the server's screen would hold up the client.
  for (const char* screen : {"DISPLAY", "WAYLAND_DISPLAY"}) unsetenv(screen);
  const auto serve =
      reinterpret_cast<decltype(&kx_serve_clients)>(needed_function(u"libkxnetwork.so", "kx_serve_clients"));
  const bool bundle = words.size() > 1 && std::string_view(words[1]).ends_with(".kxs");
  const size_t needed = bundle ? 2 : 3;  // address and bundle; or address, libraries and application
  if (words.size() < needed)
    throw CommandError("kx serve: after the address come the libraries and the name of the application");
  const Words settings = words.subspan(needed);
  if (settings.size() > 1) throw CommandError("kx serve: the settings are one word, in quotes");

  // The application comes from libraries, or from a bundle that is compiled here.
  const TemporaryFolder folder;
  LibraryNames libraries = bundle ? LibraryNames{folder.file("bundle.kxl")} : existing_libraries(words[1]);
  std::u16string application = bundle ? u"" : to_utf16(words[2]);
  if (bundle) {
    SourceFiles files;
    files.add(words[1], libraries.front());
    application = files.application();
    if (!compile_files(files, libraries)) return 1;
  }

  const auto tell_address = [](const std::string& address) {
    std::printf("listening on %s\n", address.c_str());
    std::fflush(stdout);
  };
  std::string failure;
  const ServeOptions options{to_utf16(words[0]), settings.empty() ? u"" : to_utf16(settings[0]), tell_address};
  const bool machine_code = has_machine_code(libraries);
  const std::optional<int> status = run_application(libraries, application, /*command_line=*/u"", machine_code,
                                                    [&](ObThis* s) { serve(s, options, failure); });
  if (!status) throw CommandError("kx serve: there is no application '" + to_utf8(application) + "'");
  if (!failure.empty()) throw CommandError("kx serve: " + failure);
  return *status;
}

}  // namespace kx

// kx: compiles applications, runs them, and shows what compiled libraries hold.
#include <cstdio>
#include <cstring>

#include "hosts/kx/commands.h"
#include "kx_version.h"
#include "platform/file/program.h"
#include "platform/memory/reserve.h"
#include "runtime/objmgr/sessions/run.h"
#include "runtime/version.h"

using namespace kx;

namespace {

constexpr char usage[] =
    "kx compile -o app.kxl[:more.kxl] FILE ...           sources or bundles (.kxs) into a library\n"
    "kx run app.kxl[:more.kxl] APPLICATION [ARGUMENT ...]\n"
    "kx run FILE.kxs [ARGUMENT ...]                      compiles a bundle and runs its application\n"
    "kx dump app.kxl ENTRY                               shows an entry: its code or its text\n"
    "kx dump FILE                                        shows a trace as text\n"
    "kx build -o demo app.kxl[:more.kxl] APPLICATION     a program that needs nothing but the runtime's libraries\n"
    "kx build -o app.kxd app.kxl[:more.kxl]              a library without sources\n"
    "kx build --machine-code -o ...                      the same with scripts as machine code; its library is app.dll\n"
    "kx import -o app.kxl MODULE ...                     the classes of extensions into a library\n"
    "kx register [FILE.reg | LIBRARY.so ...]             registers components; without a file, the machine's own\n"
    "kx members CLASS                                    shows the type library of a registered class\n"
    "kx serve [--running] CLASS                          offers a registered class to other processes\n"
    "kx serve [HOST:]PORT app.kxl[:more.kxl] APPLICATION [SETTINGS]    serves an application's objects to clients;\n"
    "kx serve pipe:NAME FILE.kxs [SETTINGS]                            docs/servers.md has the settings\n"
    "kx proxy -o client.kxl app.kxl[:more.kxl] CLASS ... what clients need to know of these classes\n"
    "kx host ADDRESS FOLDER [SETTINGS]                   serves script classes as components\n"
    "kx version\n";

// KX_SOURCES tells which sources this was made from.
int version_command(Words) {
  std::puts("kx " RUNTIME_VERSION " (" KX_SOURCES ")");
  return 0;
}

int help_command(Words) {
  std::fputs(usage, stdout);
  return 0;
}

// What the first word of the command line can be.
struct Command {
  const char* name;
  int (*run)(Words);
};
constexpr Command commands[] = {
    {"compile", compile_command},   {"run", run_command},         {"dump", dump_command},
    {"build", build_command},       {"import", import_command},   {"proxy", proxy_command},
    {"register", register_command}, {"members", members_command}, {"serve", serve_command},
    {"host", host_command},         {"version", version_command}, {"--version", version_command},
    {"help", help_command},         {"--help", help_command}};

}  // namespace

int main(int count, char** words) {
  occupy_standard_files();
  keep_freed_memory();  // scripts need large blocks again and again
  for (const Command& command : commands) {
    if (count < 2 || std::strcmp(words[1], command.name) != 0) continue;
    // Whatever went wrong is one message and the status 1.
    try {
      const int32_t status = command.run(Words(words + 2, size_t(count) - 2));
      return status_after_output(status);  // 1 if the output couldn't be written
    } catch (const std::exception& error) {
      std::fprintf(stderr, "%s\n", error.what());
    }
    return 1;
  }

  std::fputs(usage, stderr);
  return 2;
}

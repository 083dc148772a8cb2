// Built-in functions that work on folders.
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>

#include "platform/file/shared_file.h"
#include "runtime/sysfuncs/arguments.h"

namespace kx {
namespace {

// For natives with one argument, a path: answers whether the system call `work` has succeeded with it.
int32_t answer_folder(ObThis* s, int (*work)(const char* path)) {
  Arguments arguments(s);
  const std::optional<std::string> path = full_path(arguments.text());
  return arguments.answer_done(path && work(path->c_str()) == 0);
}

}  // namespace

int32_t fnGetCurrentDirectory(ObThis* s, uint32_t) { return Arguments(s).answer_text(current_folder()); }
int32_t fnChangeDirectory(ObThis* s, uint32_t) { return answer_folder(s, ::chdir); }
int32_t fnCreateDirectory(ObThis* s, uint32_t) {
  return answer_folder(s, [](const char* path) { return ::mkdir(path, 0777); });
}
int32_t fnRemoveDirectory(ObThis* s, uint32_t) { return answer_folder(s, ::rmdir); }
int32_t fnDirectoryExists(ObThis* s, uint32_t) {
  Arguments arguments(s);
  const std::optional<std::string> path = full_path(arguments.text());
  std::error_code error;
  return arguments.answer(node_boolean(path && std::filesystem::is_directory(*path, error)));
}

}  // namespace kx

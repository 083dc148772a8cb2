#include "platform/file/program.h"

#include <fcntl.h>
#include <unistd.h>

#include <atomic>
#include <filesystem>
#include <string_view>

namespace kx {

namespace fs = std::filesystem;

static constexpr const char* own_file = "/proc/self/exe";

const std::string& program_path() {
  static const std::string path = [] {
    // The system puts this after the name of a file that is gone, or has been replaced. A file that exists may also
    // have such a name.
    constexpr std::string_view mark = " (deleted)";
    std::error_code error;
    std::string name = fs::read_symlink(own_file, error).native();
    const bool is_gone = name.ends_with(mark) && !fs::equivalent(name, own_file, error);
    if (is_gone) name.resize(name.size() - mark.size());
    return name;
  }();
  return path;
}

std::string file_to_read(const std::string& path) {
  const bool is_own = !path.empty() && path == program_path();
  return is_own ? own_file : path;
}

static std::atomic<bool> program_is_ours = false;
bool is_embedded() { return !program_is_ours; }
void set_own_program() { program_is_ours = true; }

void occupy_standard_files() {
  for (const int fd : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO}) {
    const bool is_open = ::fcntl(fd, F_GETFD) >= 0;
    if (is_open) continue;
    // A new descriptor gets the lowest number that is free, which is this one. It can't be used in its usual direction.
    [[maybe_unused]] const int taken = ::open("/dev/null", fd == STDIN_FILENO ? O_WRONLY : O_RDONLY);
  }
}

}  // namespace kx

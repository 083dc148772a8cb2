#include "runtime/build/launcher.h"

#include <unistd.h>

#include <filesystem>
#include <system_error>

#include "platform/file/safe_update.h"
#include "platform/file/whole_file.h"
#include "platform/library/modules.h"

namespace kx {

LocalLauncher::LocalLauncher() : original_(runtime_folder() + "kxlauncher") {
  const std::string room = "/nonexistent" + std::string(512, '/');
  std::string here = std::filesystem::canonical(runtime_folder());
  std::optional<std::string> bytes = read_whole_file(original_);
  const size_t at = bytes ? bytes->find(room) : here.npos;
  if (at == here.npos || here.size() > room.size() || here.find_first_of(":$") != here.npos) return;
  here.resize(room.size(), '/');
  std::string name = std::filesystem::temp_directory_path() / "kxlauncher-XXXXXX";
  const FileDescriptor file(::mkstemp(name.data()));
  if (!file) throw std::system_error(errno, std::generic_category(), name);
  try {
    write_at(file.get(), std::as_bytes(std::span(bytes->replace(at, room.size(), here))), 0);
    std::filesystem::permissions(name, std::filesystem::status(original_).permissions());
  } catch (...) {
    ::unlink(name.c_str());
    throw;
  }
  copy_ = name;
}

LocalLauncher::~LocalLauncher() {
  if (!copy_.empty()) ::unlink(copy_.c_str());
}

}  // namespace kx

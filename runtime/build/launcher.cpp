#include "runtime/build/launcher.h"

#include <sys/mman.h>

#include <filesystem>
#include <system_error>

#include "platform/file/whole_file.h"
#include "platform/library/modules.h"

namespace kx {

LocalLauncher::LocalLauncher() : path_(runtime_folder() + "kxlauncher") {
  const std::string room = "/nonexistent" + std::string(512, '/');
  std::string here = std::filesystem::canonical(runtime_folder());
  std::optional<std::string> bytes = read_whole_file(path_);
  const size_t at = bytes ? bytes->find(room) : here.npos;
  if (at == here.npos || here.size() > room.size() || here.find_first_of(":$") != here.npos) return;
  here.resize(room.size(), '/');
  copy_ = FileDescriptor(::memfd_create("kxlauncher", MFD_CLOEXEC));
  if (!copy_) throw std::system_error(errno, std::generic_category(), path_);
  write_at(copy_.get(), std::as_bytes(std::span(bytes->replace(at, room.size(), here))), 0);
  path_ = "/proc/self/fd/" + std::to_string(copy_.get());  // may be run by all, as the original
}

}  // namespace kx

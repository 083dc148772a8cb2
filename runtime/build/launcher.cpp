#include "runtime/build/launcher.h"

#include <sys/mman.h>

#include <filesystem>
#include <system_error>

#include "platform/file/whole_file.h"
#include "platform/library/modules.h"

namespace kx {

// The launcher looks for the runtime in folders that are written into its file, separated by colons. One of them is
// only a placeholder (hosts/CMakeLists.txt). It is replaced by the folder of this runtime, so that the program finds
// the runtime without an installation. If that isn't possible, the launcher is taken as it is.
LocalLauncher::LocalLauncher() : path_(runtime_folder() + "kxlauncher") {
  const std::string room = "/nonexistent" + std::string(512, '/');
  std::string here = std::filesystem::canonical(runtime_folder());
  const bool has_special = here.find_first_of(":$") != here.npos;  // these characters have a meaning in such a list
  if (here.size() > room.size() || has_special) return;
  std::optional<std::string> bytes = read_whole_file(path_);
  if (!bytes) return;
  const size_t at = bytes->find(room);
  if (at == room.npos) return;
  here.resize(room.size(), '/');  // further slashes at the end of a folder change nothing
  copy_ = FileDescriptor(::memfd_create("kxlauncher", MFD_CLOEXEC));
  if (!copy_) throw std::system_error(errno, std::generic_category(), path_);
  write_at(copy_.get(), std::as_bytes(std::span(bytes->replace(at, room.size(), here))), 0);
  // Everybody may run this file, like the original. A program that is built with it gets the same permission.
  path_ = "/proc/self/fd/" + std::to_string(copy_.get());
}

}  // namespace kx

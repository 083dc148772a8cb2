#include "runtime/build/launcher.h"

#include <sys/mman.h>

#include <filesystem>
#include <system_error>

#include "platform/file/whole_file.h"
#include "platform/library/modules.h"

namespace kx {

// The launcher looks for the runtime in folders that are written into its file. One of them is only room, into which
// this runtime's folder goes, so that the program finds it without an installation. Where that isn't possible, the
// launcher is taken as it is.
LocalLauncher::LocalLauncher() : path_(runtime_folder() + "kxlauncher") {
  const std::string room = "/nonexistent" + std::string(512, '/');
  std::string here = std::filesystem::canonical(runtime_folder());
  if (here.size() > room.size() || here.find_first_of(":$") != here.npos) return;
  std::optional<std::string> bytes = read_whole_file(path_);
  if (!bytes) return;
  const size_t at = bytes->find(room);
  if (at == room.npos) return;
  here.resize(room.size(), '/');
  copy_ = FileDescriptor(::memfd_create("kxlauncher", MFD_CLOEXEC));
  if (!copy_) throw std::system_error(errno, std::generic_category(), path_);
  write_at(copy_.get(), std::as_bytes(std::span(bytes->replace(at, room.size(), here))), 0);
  path_ = "/proc/self/fd/" + std::to_string(copy_.get());  // may be run by all, as the original
}

}  // namespace kx

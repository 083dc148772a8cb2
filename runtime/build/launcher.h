// The program that stands at the beginning of a built program.
#pragma once
#include <string>

#include "platform/file/descriptor.h"

namespace kx {

// A copy of kxlauncher, in memory, that also looks for the runtime where this process has it (see
// hosts/CMakeLists.txt); the original when that place can't be written into the copy. The path is only valid in this
// process.
class LocalLauncher {
 public:
  LocalLauncher();
  const std::string& path() const { return path_; }

 private:
  std::string path_;
  FileDescriptor copy_;
};

}  // namespace kx

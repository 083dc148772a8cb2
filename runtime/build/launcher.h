// The program that stands in front of what a build makes.
#pragma once
#include <string>

#include "platform/file/descriptor.h"

namespace kx {

// A copy of kxlauncher, in memory, that also looks for the runtime where this process has it (see
// hosts/CMakeLists.txt); the original when that place can't be written into it. Only this process knows the path.
class LocalLauncher {
 public:
  LocalLauncher();
  const std::string& path() const { return path_; }

 private:
  std::string path_;
  FileDescriptor copy_;
};

}  // namespace kx

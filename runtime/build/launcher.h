// The program that stands in front of what a build makes.
#pragma once
#include <string>

namespace kx {

// A temporary copy of kxlauncher that also looks for the runtime where this process has it (see hosts/CMakeLists.txt);
// the original when that place can't be written into it.
class LocalLauncher {
 public:
  LocalLauncher();
  ~LocalLauncher();
  LocalLauncher(const LocalLauncher&) = delete;
  const std::string& path() const { return copy_.empty() ? original_ : copy_; }

 private:
  std::string original_, copy_;
};

}  // namespace kx

// The place where others write the next version of a file: a hidden folder beside it, which each writer has for
// himself. Like FileReplacement, which is for those who write through a descriptor.
#pragma once
#include <string>

#include "platform/file/safe_update.h"

namespace kx {

class Draft {
 public:
  explicit Draft(const std::string& path);
  ~Draft();  // with all that is left in the folder
  Draft(const Draft&) = delete;
  Draft& operator=(const Draft&) = delete;

  const std::string& path() const { return path_; }  // has the name that the file is going to have
  void commit();                                     // the file takes the old one's place

 private:
  std::string target_, folder_, path_;
  FileDescriptor lock_;
};

}  // namespace kx

// Files that a person drags here from another program. A control takes them by being one of these beside a filter; of
// several around the pointer the innermost that wants any.
#pragma once
#include <string>

namespace kx::ui {

class FileTarget {
 public:
  virtual bool wants_files() const = 0;
  virtual bool files_over(bool first) = 0;  // first: they have just come. False: they aren't welcome here now
  virtual void files_left() = 0;
  virtual void files_dropped(const std::string& uris, bool link) = 0;  // one a line; where they were welcome

 protected:
  ~FileTarget() = default;
};

}  // namespace kx::ui

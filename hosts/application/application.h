// What programs that compile and run applications have in common.
#pragma once
#include <filesystem>
#include <functional>
#include <optional>
#include <span>
#include <stdexcept>
#include <string>
#include <unordered_map>
#include <vector>

#include "platform/file/temporary_folder.h"
#include "platform/text/text.h"
#include "runtime/model/session.h"

namespace kx {

// Something that a person has to put right. Programs print its text and end with the status 1.
struct CommandError : std::runtime_error {
  using std::runtime_error::runtime_error;
};

using LibraryNames = std::vector<std::u16string>;
LibraryNames library_names(std::string_view list);       // "app.kxl:more.kxl"
LibraryNames existing_libraries(std::string_view list);  // the same, but throws unless each library exists
void check_exists(const std::u16string& library);        // throws unless the library exists

// A session with these libraries and the built-in classes, in which nothing runs.
class ApplicationSession {
 public:
  // `built_in`: a library with other built-in classes than this machine's.
  explicit ApplicationSession(const LibraryNames& libraries, std::u16string_view built_in = {});
  ~ApplicationSession();
  ApplicationSession(const ApplicationSession&) = delete;
  ApplicationSession& operator=(const ApplicationSession&) = delete;
  ObThis* get() const { return session_; }

 private:
  ObThis* const session_;
};

// The files that are to be compiled together.
class SourceFiles {
 public:
  struct Error {
    std::string path;
    uint32_t line;  // of the file; 0: the error belongs to no certain line
    bool warning;
    std::u16string text;
    std::string message() const;  // FILE:LINE: text
  };

  // Adds a file that is to become part of that library: a source, a bundle of sources (.kxs), or the components that a
  // window shows (.bin; docs/controls.md).
  void add(const std::string& path, const std::u16string& library);
  // Compiles all files into their libraries, which may refer to each other. False after errors.
  bool compile(const LibraryNames& libraries, std::u16string_view built_in = {});
  const std::vector<Error>& errors() const { return errors_; }
  std::u16string application() const;  // the name of the first application object in the files; empty: there is none

 private:
  struct File {
    std::string path;
    std::u16string library;
    std::u16string name;
    std::u16string text;
    uint32_t first_line;  // where the source begins in the file, counted from 1
  };
  struct Components {  // those of one window or user object
    std::string path;
    std::u16string library;
    std::u16string entry;
    std::string bytes;
  };
  void keep_errors(ObThis*);
  void check_owner(const Components&) const;
  void write_components() const;
  std::vector<File> files_;
  std::vector<Components> components_;
  std::unordered_map<std::u16string, size_t, NameHash, NameEqual> objects_;  // indexes of files_, by "library:object"
  std::vector<Error> errors_;
};

// Runs on the calling thread until the application has ended. The answer is its exit status, or nothing when there is
// no such application. `machine_code`: the libraries were built as machine code. `work` is done in place of waiting for
// the application's windows.
std::optional<int> run_application(const LibraryNames& libraries, std::u16string_view name,
                                   std::u16string_view command_line, bool machine_code = false,
                                   std::function<void(ObThis*)> work = {});

}  // namespace kx

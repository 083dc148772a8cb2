// What is given to the people who use an application: programs that carry its compiled objects, and libraries without
// sources. Each is written beside the old one and takes its place when it is whole. A data-presentation object is the
// definition of a data store.
#pragma once
#include <functional>
#include <span>
#include <string>
#include <vector>

#include "runtime/h/session.h"

namespace kx {

struct OB_BUILD_REQUEST {
  std::u16string output;
  // A program that starts the application at the end of its own file. A copy of it begins the output.
  std::string launcher;
  // Libraries of the session's list that are delivered beside the program, as .kxd, or as .dll if they belong to a
  // module of machine code; their objects are found when it runs.
  std::vector<std::u16string> separate;
  // Objects, also data-presentation objects, and files that only scripts name.
  std::vector<std::u16string> objects;
  // Called for each object with its entry and library; false cancels the build.
  std::function<bool(std::u16string_view entry, std::u16string_view library)> progress;
  // Scripts also become machine code, in a module beside the output: docs/machine-code.md.
  bool machine_code = false;
  // Called again and again while the parts of that module are compiled, which takes a while; false cancels.
  std::function<bool(size_t done, size_t of)> compiling;
};

struct BuildResult {
  bool done = false;
  std::vector<std::u16string> messages;  // also warnings of a build that is done
  std::vector<std::u16string> separate;  // libraries that were built, too
  explicit operator bool() const { return done; }
};

// The session's default application with every object that it leads to, and the files that these name.
BuildResult ob_create_executable(ObThis*, const OB_BUILD_REQUEST&);

// A copy of a library without the sources.
BuildResult ob_create_library(ObThis*, const OB_BUILD_REQUEST&, const std::u16string& source);

// Several libraries in one.
struct ConsolidatedInput {
  enum What : uint8_t {
    separate,               // built as a library of its own: app.kxd for app.kxl
    used,                   // the objects that the session's application leads to
    used_and_data_objects,  // and all data-presentation objects
    everything
  };
  std::u16string library;
  What what = everything;
};
// `files` are added as they are. An object that several libraries have is taken from the first one.
BuildResult ob_create_consolidated_library(ObThis*, const OB_BUILD_REQUEST&, std::span<const ConsolidatedInput>,
                                           std::span<const std::u16string> files = {});

}  // namespace kx

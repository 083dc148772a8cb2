// Builds what the users of an application get: programs that carry its compiled objects, and libraries without sources.
// Each new file is written beside the old one, and replaces it when it is complete. A data-presentation object is the
// definition of a data store.
#pragma once
#include <functional>
#include <span>
#include <string>
#include <vector>

#include "runtime/model/session.h"

namespace kx {

struct OB_BUILD_REQUEST {
  std::u16string output;
  // The program with which the output begins. It starts the application that stands after it in the same file. Only
  // for ob_create_executable.
  std::string launcher;
  // Libraries of the session's list that are delivered beside the program, as .kxd, or as .dll if they belong to a
  // module of machine code; their objects are found when the program runs.
  std::vector<std::u16string> separate;
  // Names of objects, data-presentation objects and files that only scripts mention.
  std::vector<std::u16string> objects;
  // Called for each object with its entry and library, and with empty names when the build of a file begins. False
  // cancels the build.
  std::function<bool(std::u16string_view entry, std::u16string_view library)> progress;
  // Scripts also become machine code, in a module beside the output: docs/machine-code.md.
  bool machine_code = false;
  // Called again and again while the parts of that module are compiled, which takes a while; false cancels.
  std::function<bool(size_t done, size_t of)> compiling;
};

struct BuildResult {
  bool done = false;
  std::vector<std::u16string> messages;         // errors, and also warnings of a build that has succeeded
  std::vector<std::u16string> built_libraries;  // besides the output
  explicit operator bool() const { return done; }
};

// Builds a program from the session's default application, with all objects that it refers to, all data-presentation
// objects, and the files that these objects name.
BuildResult ob_create_executable(ObThis*, const OB_BUILD_REQUEST&);

// Builds a copy of a library without the sources, but with the files that its objects name. What is missing of these
// is a warning.
BuildResult ob_create_library(ObThis*, const OB_BUILD_REQUEST&, const std::u16string& source);

// A library that goes into a consolidated library, which has several libraries in one.
struct ConsolidatedInput {
  enum What : uint8_t {
    separate,               // built as a library of its own: app.kxd for app.kxl
    used,                   // the objects that the session's application refers to
    used_and_data_objects,  // the same objects, and all data-presentation objects
    everything
  };
  std::u16string library;
  What what = everything;
};
// `files` are added as they are. An object that several libraries have is taken from the first one.
BuildResult ob_create_consolidated_library(ObThis*, const OB_BUILD_REQUEST&, std::span<const ConsolidatedInput>,
                                           std::span<const std::u16string> files = {});

}  // namespace kx

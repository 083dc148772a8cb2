// Applications that stand in the test itself.
#pragma once
#include <filesystem>
#include <fstream>

#include "hosts/application/application.h"
#include "platform/text/text.h"

namespace kx {

// Compiles the sources of a bundle (.kxs) into the first of the libraries, beside which they are written.
inline void compile_bundle(const LibraryNames& libraries, std::string_view sources) {
  const std::string path = std::filesystem::path(to_utf8(libraries.front())).replace_extension(".kxs");
  std::ofstream(path) << sources;
  SourceFiles files;
  files.add(path, libraries.front());
  if (!files.compile(libraries)) throw CommandError(files.errors().at(0).message());
}

}  // namespace kx

// kx compile: compiles sources into libraries. With `-o app.kxl:more.kxl`, the sources may also use what is in
// more.kxl.
#include <algorithm>
#include <cstdio>
#include <filesystem>

#include "hosts/kx/commands.h"

namespace kx {

bool compile_files(SourceFiles& files, const LibraryNames& libraries) {
  const bool compiled = files.compile(libraries);
  for (const SourceFiles::Error& error : files.errors()) std::fprintf(stderr, "%s\n", error.message().c_str());
  return compiled;
}

// Whether the file is no source. Such files are left out rather than refused, since "FOLDER/*" also names the pictures
// and texts that lie beside the sources.
static bool is_other_file(const std::string& path) {
  const std::string kind = std::filesystem::path(path).extension().string();
  // Sources are .sru, .srw and so on, bundles of them .kxs. A .bin has the components that a window shows.
  return !kind.starts_with(".sr") && kind != ".kxs" && kind != ".bin";
}

int compile_command(Words words) {
  SourceFiles files;
  LibraryNames libraries;  // the libraries into which sources go
  LibraryNames others;     // libraries that are only looked at
  std::u16string output;   // the library of the files that follow
  size_t given = 0;        // how many files were named
  size_t left_out = 0;     // how many of them are no sources
  for (size_t i = 0; i < words.size(); ++i) {
    const std::string word = words[i];

    // -o LIBRARY[:OTHER ...] can come several times.
    if (word == "-o" && i + 1 < words.size()) {
      ++i;
      const LibraryNames named = library_names(words[i]);
      output = named.front();
      libraries.push_back(output);
      others.insert(others.end(), named.begin() + 1, named.end());
      continue;
    }

    // Every other word is a file for the library that was named last.
    if (output.empty()) throw CommandError("kx compile: -o LIBRARY must come first");
    ++given;
    if (is_other_file(word)) {
      ++left_out;
      std::fprintf(stderr, "%s: not a source, left out\n", word.c_str());
    } else {
      files.add(word, output);
    }
  }
  if (!given) throw CommandError("kx compile: -o LIBRARY and the sources are needed");
  if (left_out == given) throw CommandError("there is no source among these files");

  // A library that is only looked at must exist, unless this same command makes it.
  for (const std::u16string& other : others) {
    if (std::ranges::find(libraries, other) == libraries.end()) check_exists(other);
  }
  libraries.insert(libraries.end(), others.begin(), others.end());
  return compile_files(files, libraries) ? 0 : 1;
}

}  // namespace kx

// kx compile: sources into libraries.
#include <cstdio>

#include "hosts/kx/commands.h"
#include "platform/text/text.h"

namespace kx {

bool compile_files(SourceFiles& files, const LibraryNames& libraries) {
  const bool compiled = files.compile(libraries);
  for (const SourceFiles::Error& error : files.errors()) std::fprintf(stderr, "%s\n", error.message().c_str());
  return compiled;
}

int compile_command(Words words) {
  SourceFiles files;
  LibraryNames libraries;
  for (size_t i = 0; i < words.size(); ++i) {
    const std::string word = words[i];
    if (word == "-o" && i + 1 < words.size()) libraries.push_back(to_utf16(words[++i]));
    else if (libraries.empty()) throw CommandError("kx compile: first comes -o LIBRARY");
    else files.add(word, libraries.back());
  }
  return compile_files(files, libraries) ? 0 : 1;
}

}  // namespace kx

// kx compile: sources into libraries. `-o app.kxl:more.kxl` also looks at what more.kxl has.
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
  LibraryNames libraries, others;
  std::u16string output;
  for (size_t i = 0; i < words.size(); ++i) {
    const std::string word = words[i];
    if (word == "-o" && i + 1 < words.size()) {
      const LibraryNames named = library_names(words[++i]);
      libraries.push_back(output = named.front());
      others.insert(others.end(), named.begin() + 1, named.end());
    } else if (output.empty()) {
      throw CommandError("kx compile: first comes -o LIBRARY");
    } else {
      files.add(word, output);
    }
  }
  libraries.insert(libraries.end(), others.begin(), others.end());
  return compile_files(files, libraries) ? 0 : 1;
}

}  // namespace kx

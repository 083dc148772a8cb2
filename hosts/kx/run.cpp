// kx run: an application out of libraries, or straight from a bundle.
#include "hosts/kx/commands.h"
#include "platform/text/text.h"

namespace kx {
namespace {

std::u16string joined(Words words) {
  std::u16string line;
  for (const char* word : words) line += (line.empty() ? u"" : u" ") + to_utf16(word);
  return line;
}

int run(const LibraryNames& libraries, const std::u16string& application, Words arguments) {
  const std::optional<int> status = run_application(libraries, application, joined(arguments));
  if (!status) throw CommandError("kx run: there is no application '" + to_utf8(application) + "'");
  return *status;
}

LibraryNames library_list(std::string_view words) {
  LibraryNames libraries;
  for (size_t at = 0; at <= words.size();) {
    const size_t stop = std::min(words.find(':', at), words.size());
    const std::string path(words.substr(at, stop - at));
    if (!std::filesystem::exists(path)) throw CommandError(path + ": there is no such library");
    libraries.push_back(to_utf16(path));
    at = stop + 1;
  }
  return libraries;
}

}  // namespace

int run_command(Words words) {
  if (words.empty()) throw CommandError("kx run: which application?");
  const std::string first = words[0];
  if (!first.ends_with(".kxs")) {
    if (words.size() < 2) throw CommandError("kx run: the name of the application is missing");
    return run(library_list(first), to_utf16(words[1]), words.subspan(2));
  }
  const TemporaryFolder folder;
  const LibraryNames libraries{folder.file("bundle.kxl")};
  SourceFiles files;
  files.add(first, libraries.front());
  if (files.application().empty()) throw CommandError(first + ": has no application (a part NAME.sra)");
  if (!compile_files(files, libraries)) return 1;
  return run(libraries, files.application(), words.subspan(1));
}

}  // namespace kx

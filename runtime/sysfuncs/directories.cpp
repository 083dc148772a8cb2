// Built-in functions that work on folders.
#include <filesystem>

#include "platform/file/paths.h"
#include "runtime/sysfuncs/arguments.h"

namespace kx {
namespace {

namespace fs = std::filesystem;

template <class Work>
int32_t answer_folder(ObThis* s, std::u16string_view function, Work&& work) {
  if (refused_when_secured(s, function)) return 0;
  Arguments arguments(s);
  const std::string path = native_path(arguments.text());
  std::error_code error;
  const bool done = !arguments.null && !path.empty() && work(path, error) && !error;
  return arguments.answer(node_integer(done ? 1 : -1));
}

}  // namespace

int32_t fnGetCurrentDirectory(ObThis* s, uint32_t) {
  if (refused_when_secured(s, u"GetCurrentDirectory")) return 0;
  std::error_code error;
  return Arguments(s).answer_text(to_utf16(fs::current_path(error).native()));
}
int32_t fnChangeDirectory(ObThis* s, uint32_t) {
  return answer_folder(s, u"ChangeDirectory", [](const fs::path& path, std::error_code& error) {
    fs::current_path(path, error);
    return true;
  });
}
int32_t fnCreateDirectory(ObThis* s, uint32_t) {
  return answer_folder(s, u"CreateDirectory",
                       [](const fs::path& path, std::error_code& error) { return fs::create_directory(path, error); });
}
int32_t fnRemoveDirectory(ObThis* s, uint32_t) {
  return answer_folder(s, u"RemoveDirectory", [](const fs::path& path, std::error_code& error) {
    return fs::is_directory(path, error) && fs::remove(path, error);   // only an empty one
  });
}
int32_t fnDirectoryExists(ObThis* s, uint32_t) {
  if (refused_when_secured(s, u"DirectoryExists")) return 0;
  Arguments arguments(s);
  std::error_code error;
  return arguments.answer(node_boolean(fs::is_directory(native_path(arguments.text()), error)));
}

}  // namespace kx

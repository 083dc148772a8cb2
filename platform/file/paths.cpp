#include "platform/file/paths.h"

#include <algorithm>
#include <filesystem>

#include "platform/text/text.h"

namespace kx {
namespace {

namespace fs = std::filesystem;

// The name in the folder that differs from this one by letter case only, or the name itself.
fs::path existing_name(const fs::path& folder, const fs::path& name) {
  std::error_code error;
  if (fs::exists(folder / name, error)) return name;
  const std::u16string wanted = to_utf16(name.native());
  for (fs::directory_iterator at(folder.empty() ? "." : folder, error), end; !error && at != end; at.increment(error))
    if (same_name(to_utf16(at->path().filename().native()), wanted)) return at->path().filename();
  return name;
}

}  // namespace

std::string native_path(std::u16string_view path) {
  const auto is_letter = [](char16_t c) { return to_lower(c) >= u'a' && to_lower(c) <= u'z'; };
  if (path.size() > 1 && path[1] == u':' && is_letter(path[0])) path.remove_prefix(2);
  std::string text = to_utf8(path);
  std::ranges::replace(text, '\\', '/');
  std::error_code error;
  if (text.empty() || fs::exists(text, error)) return text;
  fs::path found;
  for (const fs::path& part : fs::path(text)) found /= part.empty() ? part : existing_name(found, part);
  return found.native();
}

}  // namespace kx

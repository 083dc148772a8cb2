#include "platform/file/paths.h"

#include <algorithm>
#include <filesystem>
#include <optional>
#include <vector>

#include "platform/file/shortage.h"
#include "platform/text/text.h"

namespace kx {
namespace {

namespace fs = std::filesystem;

std::optional<std::vector<fs::path>> names_in(const fs::path& folder) {
  std::error_code error;
  std::vector<fs::path> names;
  for (fs::directory_iterator at(folder, error), end; !error && at != end; at.increment(error))
    names.push_back(at->path().filename());
  return error ? std::nullopt : std::optional(std::move(names));
}

// The name in the folder that differs from this one by letter case only, or the name itself.
fs::path existing_name(const fs::path& folder, const fs::path& name) {
  std::error_code error;
  if (fs::exists(folder / name, error)) return name;
  const std::u16string wanted = to_utf16(name.native());
  if (const auto names = despite_shortage([&] { return names_in(folder.empty() ? "." : folder); }))
    for (const fs::path& other : *names)
      if (same_name(to_utf16(other.native()), wanted)) return other;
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

std::string file_uri(std::string_view path) {
  const auto is_plain = [](char c) {
    return (c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') ||
           std::string_view("/-_.~").find(c) != std::string_view::npos;
  };
  constexpr char digits[] = "0123456789ABCDEF";
  std::string uri = "file://";
  for (const char c : path)
    if (is_plain(c)) uri += c;
    else uri += {'%', digits[uint8_t(c) >> 4], digits[c & 15]};
  return uri;
}

std::optional<std::string> path_of_uri(std::string_view uri) {
  constexpr std::string_view scheme = "file://";
  const size_t start = uri.starts_with(scheme) ? uri.find('/', scheme.size()) : uri.npos;
  if (start == uri.npos) return {};
  const auto digit = [](char c) {  // 16: it is none
    if (c >= '0' && c <= '9') return c - '0';
    const char small = c | 32;
    return small >= 'a' && small <= 'f' ? small - 'a' + 10 : 16;
  };
  std::string path;
  for (size_t i = start; i < uri.size(); ++i) {
    if (uri[i] != '%') {
      path += uri[i];
      continue;
    }
    if (i + 2 >= uri.size() || digit(uri[i + 1]) > 15 || digit(uri[i + 2]) > 15) return {};
    path += char(digit(uri[i + 1]) * 16 + digit(uri[i + 2]));
    i += 2;
  }
  return path;
}

}  // namespace kx

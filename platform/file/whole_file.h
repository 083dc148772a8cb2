// Reading a file or a pipe to its end.
#pragma once
#include <cstdio>
#include <memory>
#include <optional>
#include <string>

namespace kx {

// Nothing when the file can't be read.
inline std::optional<std::string> read_whole_file(const std::string& path) {
  const auto close = [](std::FILE* file) { std::fclose(file); };
  const std::unique_ptr<std::FILE, decltype(close)> file(std::fopen(path.c_str(), "rbe"));  // "e": no child gets it
  if (!file) return {};
  std::string bytes;
  char buffer[4096];
  while (const size_t count = std::fread(buffer, 1, sizeof buffer, file.get())) bytes.append(buffer, count);
  if (std::ferror(file.get())) return {};
  return bytes;
}

}  // namespace kx

// Library files. An input is a whole file, or with 'd' in front a directory with data, which gets the checksums that
// no mutation would find.
#include <cstring>

#include "platform/library/container.h"
#include "platform/library/library.h"

namespace {

using Bytes = std::vector<std::byte>;

Bytes with_roots(std::span<const std::byte> directory) {
  struct {
    char magic[8] = {'K', 'X', 'L', 'I', 'B', '1', '\r', '\n'};
    uint64_t generation = 1, offset = kx::LibraryFile::first_data + 64, length, directory_sum, root_sum;
  } root;
  root.length = directory.size();
  root.directory_sum = kx::checksum(directory);
  root.root_sum = kx::checksum(std::as_bytes(std::span(&root, 1)).first(offsetof(decltype(root), root_sum)));
  Bytes image(root.offset);
  std::memcpy(image.data(), &root, sizeof root);
  image.insert(image.end(), directory.begin(), directory.end());
  return image;
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  const auto input = std::as_bytes(std::span(data, size));
  const Bytes image = size && data[0] == 'd' ? with_roots(input.subspan(1)) : Bytes(input.begin(), input.end());
  try {
    kx::Library library{std::span(image)};
    for (const kx::LibraryEntry& entry : library.entries()) {
      if (!library.find(entry.name) || entry.comment.size() > size) __builtin_trap();
      try {
        library.read(entry.name);
      } catch (const kx::LibraryError&) {}
    }
  } catch (const kx::LibraryError&) {}
  return 0;
}

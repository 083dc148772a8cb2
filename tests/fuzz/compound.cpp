// Compound files: what is read can be written, and reads the same again.
#include "platform/com/compound/compound.h"

using namespace kx::com;

static std::vector<std::byte> again(std::vector<std::byte> bytes) {
  return compound_bytes(*read_compound(std::make_shared<Source>(std::move(bytes))));
}

// The input is laid over a small file, so that most of it gets past the header.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  static const std::vector<std::byte> sample = [] {
    Element root;
    root.add(u"folder", std::make_shared<Element>());
    for (const size_t length : {0, 100, 4100}) {
      const auto stream = std::make_shared<Element>(Element{.is_storage = false});
      stream->data.resize(length);
      (length ? *root.find(u"folder") : root).add(std::u16string(length % 7 + 1, u's'), stream);
    }
    return compound_bytes(root);
  }();
  std::vector<std::byte> bytes = sample;
  for (size_t i = 0; i + 3 <= size; i += 3) bytes[(data[i] | data[i + 1] << 8) % bytes.size()] = std::byte(data[i + 2]);
  if (size % 3) bytes.resize(bytes.size() - data[size - 1] * 8u);
  try {
    bytes = again(bytes);
  } catch (const DamagedFile&) {
    return 0;
  }
  if (again(bytes) != bytes) __builtin_trap();
  return 0;
}

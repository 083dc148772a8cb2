// The container of a library file: where its directory lies and how it changes.
//
//   0      root record        two of them; the newer one that is whole names the directory
//   4096   root record
//   8192   data of the entries, then the directory; each change appends new data and a new directory
//
// Integers are little-endian; data and directories begin at multiples of 16. A container that lies after another file
// is followed by a tail, which tells its length. Such a container is never changed in place: a changed copy replaces
// the whole file.
#pragma once
#include <array>
#include <functional>

#include "platform/file/descriptor.h"
#include "platform/library/library.h"

namespace kx {

uint64_t checksum(std::span<const std::byte> data);  // XXH64

// Writes the data of a new state, one piece after the other. Small pieces wait until there are enough of them.
class LibraryOutput {
 public:
  // `base` is where the container begins in the file, `end` where the new data begin in the container.
  LibraryOutput(int fd, uint64_t base, uint64_t end) : fd_(fd), base_(base), end_(end) {}
  uint64_t append(std::span<const std::byte> data);  // where the data begins in the container
  void flush();
  uint64_t end() const { return end_; }

 private:
  const int fd_;
  const uint64_t base_;
  uint64_t end_;  // of the container, with what waits in the buffer
  std::vector<std::byte> buffer_;
};

// The file of an open library, or the bytes of one that is part of the program.
class LibraryFile {
 public:
  // A root record. All offsets count from the beginning of the container.
  struct Root {
    std::array<char, 8> magic;
    uint64_t generation;  // one more with each change, so the newer record has the greater number
    uint64_t directory_offset;
    uint64_t directory_length;
    uint64_t directory_checksum;
    uint64_t root_checksum;
    bool operator==(const Root&) const = default;
  };
  static constexpr uint64_t first_data = 8192;

  LibraryFile(const std::string& path, bool writing);
  // `published`: the bytes are part of the program and as sound as its code, so the data of entries aren't checked.
  explicit LibraryFile(std::span<const std::byte> image, bool published = false);

  // Appends the changed entries, or with `all` every entry, and answers the directory for the new state.
  using Save = std::function<std::vector<std::byte>(LibraryOutput& out, bool all)>;

  // Makes a library without entries. If `host` names a program, the file begins with a copy of that program.
  static void create(const std::string& path, std::span<const std::byte> directory, const std::string& host);
  void append(const Save& save);  // writes the new state after the old one
  // Writes a new file, which takes the place of the old one. This object still has the old file open.
  void rewrite(const Save& save);
  bool appendable() const { return base_ == 0; }  // no other file stands before the container

  // The newer root record that is whole. As long as it is the same, the directory is the same.
  const Root& root() const { return root_; }
  std::vector<std::byte> directory() const;
  uint64_t end() const { return root_.directory_offset + root_.directory_length; }  // where the data of root() end
  bool published() const { return published_; }
  bool in_memory() const { return !file_; }
  std::span<const std::byte> view(uint64_t offset, uint64_t length) const { return image_.subspan(offset, length); }
  void read(uint64_t offset, std::span<std::byte> buffer) const;

 private:
  static Root make_root(uint64_t generation, uint64_t offset, std::span<const std::byte> directory);
  static bool valid(const Root& root);
  static void write_root(int fd, uint64_t base, const Root& root);
  static void write_tail(int fd, uint64_t base, uint64_t end);
  void find_container();
  void choose_root();

  std::string path_;
  FileDescriptor file_;               // none if the library is in memory
  std::span<const std::byte> image_;  // the bytes of a library in memory
  uint64_t base_ = 0;                 // the container's place in the file
  uint64_t size_ = 0;                 // of the container
  Root root_{};
  bool published_ = false;
};

}  // namespace kx

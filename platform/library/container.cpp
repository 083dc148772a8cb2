// Reads and writes the container of a library file, whose layout is in the header.
#include "platform/library/container.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <bit>
#include <cstring>
#include <filesystem>
#include <system_error>

#include "platform/file/program.h"
#include "platform/file/safe_update.h"
#include "platform/file/shortage.h"

namespace kx {
namespace {

constexpr std::array<char, 8> root_magic = {'K', 'X', 'L', 'I', 'B', '1', '\r', '\n'};
constexpr std::array<char, 8> tail_magic = {'K', 'X', 'L', 'I', 'B', 'E', 'N', 'D'};
constexpr uint64_t root_distance = 4096;  // a torn write of one disk sector hurts one root only

// The last bytes of a program that has a library after it. They tell where the container begins.
struct Tail {
  uint64_t length;  // of the container
  uint64_t length_checksum;
  std::array<char, 8> magic;
};

template <class T>
std::span<const std::byte> bytes_of(const T& value) {
  return std::as_bytes(std::span(&value, 1));
}

[[noreturn]] void damaged(const std::string& path, const char* what) {
  throw LibraryError(LibraryStatus::damaged, path + ": " + what);
}

LibraryStatus status_of(int code) {
  switch (code) {
    case ENOENT: return LibraryStatus::missing;
    case EEXIST: return LibraryStatus::exists;
    case ETIMEDOUT: return LibraryStatus::busy;  // open_locked has waited for another writer
    default: return is_shortage(code) ? LibraryStatus::too_many_open : LibraryStatus::failed;
  }
}

// Errors name the library.
template <class Action>
auto reporting(const std::string& path, Action action) {
  try {
    return action();
  } catch (const std::system_error& error) {
    const LibraryStatus status = status_of(error.code().value());
    std::string why = error.code().message();
    if (status == LibraryStatus::busy) why = "another program is writing this library";
    throw LibraryError(status, path + ": " + why);
  }
}

}  // namespace

// XXH64 with its five constants, in the form in which it was published. It is quick, which matters since everything
// that is loaded goes through it.
uint64_t checksum(std::span<const std::byte> data) {
  constexpr uint64_t p1 = 0x9E3779B185EBCA87;
  constexpr uint64_t p2 = 0xC2B2AE3D27D4EB4F;
  constexpr uint64_t p3 = 0x165667B19E3779F9;
  constexpr uint64_t p4 = 0x85EBCA77C2B2AE63;
  constexpr uint64_t p5 = 0x27D4EB2F165667C5;

  const std::byte* p = data.data();
  const std::byte* const end = p + data.size();
  // Takes the next number out of the data. The argument's type says how large the number is; its value isn't used.
  const auto word = [&]<class T>(T value) {
    std::memcpy(&value, p, sizeof value);
    p += sizeof value;
    return uint64_t(value);
  };
  const auto round = [](uint64_t sum, uint64_t input) { return std::rotl(sum + input * p2, 31) * p1; };

  // Four sums side by side, 32 bytes at a time.
  uint64_t h = p5;
  if (data.size() >= 32) {
    uint64_t a = p1 + p2;
    uint64_t b = p2;
    uint64_t c = 0;
    uint64_t d = 0 - p1;
    do {
      a = round(a, word(uint64_t()));
      b = round(b, word(uint64_t()));
      c = round(c, word(uint64_t()));
      d = round(d, word(uint64_t()));
    } while (end - p >= 32);
    h = std::rotl(a, 1) + std::rotl(b, 7) + std::rotl(c, 12) + std::rotl(d, 18);
    for (const uint64_t lane : {a, b, c, d}) h = (h ^ round(0, lane)) * p1 + p4;
  }

  // The rest, in ever smaller numbers.
  h += data.size();
  while (end - p >= 8) h = std::rotl(h ^ round(0, word(uint64_t())), 27) * p1 + p4;
  if (end - p >= 4) h = std::rotl(h ^ word(uint32_t()) * p1, 23) * p2 + p3;
  while (p < end) h = std::rotl(h ^ word(uint8_t()) * p5, 11) * p1;

  // The bits are mixed once more, so that each depends on all data.
  h = (h ^ h >> 33) * p2;
  h = (h ^ h >> 29) * p3;
  return h ^ h >> 32;
}

uint64_t LibraryOutput::append(std::span<const std::byte> data) {
  constexpr size_t most_buffered = 64 << 10;     // bytes
  const size_t padding = (16 - end_ % 16) % 16;  // data begin at multiples of 16
  buffer_.resize(buffer_.size() + padding);
  end_ += padding;
  const uint64_t at = end_;
  if (buffer_.size() + data.size() < most_buffered) {
    buffer_.insert(buffer_.end(), data.begin(), data.end());
  } else {
    // Much data is written from where it is. Data that waits in the buffer lies before it in the file, and is written
    // first.
    flush();
    write_at(fd_, data, base_ + at);
  }
  end_ += data.size();
  return at;
}

// The buffer holds the last bytes before `end_`.
void LibraryOutput::flush() {
  write_at(fd_, buffer_, base_ + end_ - buffer_.size());
  buffer_.clear();
}

LibraryFile::LibraryFile(const std::string& path, bool writing) : path_(path) {
  // If the path is that of the running program, file_to_read() finds its own file, even if another one is there now.
  reporting(path_, [&] {
    file_ = writing ? open_locked(path, O_RDWR) : open_file(file_to_read(path), O_RDONLY);
    size_ = file_size(file_.get());
    find_container();
    choose_root();
  });
}

LibraryFile::LibraryFile(std::span<const std::byte> image, bool published)
    : path_("library"), image_(image), size_(image.size()), published_(published) {
  choose_root();
}

// A container begins the file, or lies at the end of a program and is found by its tail.
void LibraryFile::find_container() {
  // One root is enough: the other may have been spoiled.
  for (const uint64_t at : {uint64_t(0), root_distance}) {
    std::array<char, 8> magic;
    const size_t count = read_at(file_.get(), std::as_writable_bytes(std::span(magic)), at);
    if (count == sizeof magic && magic == root_magic) return;
  }

  Tail tail;
  if (size_ < sizeof tail) throw LibraryError(LibraryStatus::failed, path_ + ": this file isn't a library");
  read_at(file_.get(), std::as_writable_bytes(std::span(&tail, 1)), size_ - sizeof tail);
  const uint64_t room = size_ - sizeof tail;
  const bool is_tail = tail.magic == tail_magic && tail.length_checksum == checksum(bytes_of(tail.length));
  if (!is_tail || tail.length > room) throw LibraryError(LibraryStatus::failed, path_ + ": this file isn't a library");
  base_ = room - tail.length;
  size_ = tail.length;
}

// Chooses the newer of the two roots that is whole: a writer that was cut off has spoiled only the other one.
void LibraryFile::choose_root() {
  if (size_ < first_data) damaged(path_, "the library is cut off");
  for (const uint64_t at : {uint64_t(0), root_distance}) {
    Root root;
    read(at, std::as_writable_bytes(std::span(&root, 1)));
    if (valid(root) && root.generation > root_.generation) root_ = root;
  }
  if (root_.generation == 0) damaged(path_, "the library has no valid root record");

  // Only a container that begins its file grows in place. A writer may have appended the data that this root names
  // after the size was taken.
  if (!in_memory() && appendable()) size_ = file_size(file_.get());
  const uint64_t offset = root_.directory_offset;
  const uint64_t length = root_.directory_length;
  const bool begins_inside = offset >= first_data && offset <= size_;
  if (!begins_inside || length > size_ - offset) damaged(path_, "the library is cut off");
}

std::vector<std::byte> LibraryFile::directory() const {
  std::vector<std::byte> bytes(root_.directory_length);
  reporting(path_, [&] { read(root_.directory_offset, bytes); });
  if (checksum(bytes) != root_.directory_checksum) damaged(path_, "the library's directory is damaged");
  return bytes;
}

void LibraryFile::read(uint64_t offset, std::span<std::byte> buffer) const {
  if (in_memory()) {
    std::copy_n(image_.begin() + ptrdiff_t(offset), buffer.size(), buffer.begin());
    return;
  }
  const size_t count = reporting(path_, [&] { return read_at(file_.get(), buffer, base_ + offset); });
  if (count < buffer.size()) damaged(path_, "the library is cut off");
}

LibraryFile::Root LibraryFile::make_root(uint64_t generation, uint64_t offset, std::span<const std::byte> directory) {
  Root root{.magic = root_magic,
            .generation = generation,
            .directory_offset = offset,
            .directory_length = directory.size(),
            .directory_checksum = checksum(directory),
            .root_checksum = 0};
  root.root_checksum = checksum(bytes_of(root).first(offsetof(Root, root_checksum)));
  return root;
}

bool LibraryFile::valid(const Root& root) {
  return root.magic == root_magic &&
         root.root_checksum == checksum(bytes_of(root).first(offsetof(Root, root_checksum)));
}

// The generations take turns at the two places, so the root of the generation before stays as it is.
void LibraryFile::write_root(int fd, uint64_t base, const Root& root) {
  write_at(fd, bytes_of(root), base + (root.generation % 2 ? root_distance : 0));
}

// Only a container after a program has a tail; one that begins its file needs none.
void LibraryFile::write_tail(int fd, uint64_t base, uint64_t end) {
  if (base) write_at(fd, bytes_of(Tail{end, checksum(bytes_of(end)), tail_magic}), base + end);
}

void LibraryFile::append(const Save& save) {
  reporting(path_, [&] {
    const int fd = file_.get();
    Root root;
    // The data are written first: a root that names them must never be on the disk before them.
    try {
      LibraryOutput out(fd, /*base=*/0, end());
      const std::vector<std::byte> directory = save(out, /*all=*/false);  // writes the changed entries only
      root = make_root(root_.generation + 1, out.append(directory), directory);
      out.flush();
      sync_file(fd);
    } catch (...) {
      if (::ftruncate(fd, off_t(end())) != 0) {}  // if this fails, the next writer overwrites these data
      throw;
    }
    write_root(fd, /*base=*/0, root);
    sync_file(fd);
    root_ = root;
  });
}

// The new file has everything that stands before the container, then every entry, and a tail if the old file had one.
void LibraryFile::rewrite(const Save& save) {
  reporting(path_, [&] {
    FileReplacement draft(path_, file_.get());
    copy_start(file_.get(), draft.fd(), base_);
    LibraryOutput out(draft.fd(), base_, first_data);
    const std::vector<std::byte> directory = save(out, /*all=*/true);
    const Root root = make_root(root_.generation + 1, out.append(directory), directory);
    out.flush();
    // Two roots of neighbouring generations name the same directory, so either may be spoiled later.
    write_root(draft.fd(), base_, root);
    write_root(draft.fd(), base_, make_root(root_.generation, root.directory_offset, directory));
    write_tail(draft.fd(), base_, out.end());
    draft.commit();
  });
}

void LibraryFile::create(const std::string& path, std::span<const std::byte> directory, const std::string& host) {
  const std::filesystem::path folder = std::filesystem::absolute(path).parent_path();
  std::error_code ignored;
  if (!std::filesystem::exists(folder, ignored))
    throw LibraryError(LibraryStatus::missing, path + ": there is no folder " + folder.string());
  reporting(path, [&] {
    FileReplacement draft(path);
    uint64_t base = 0;
    if (!host.empty()) {
      const FileDescriptor file = open_file(host, O_RDONLY);
      base = file_size(file.get());
      copy_start(file.get(), draft.fd(), base);
      make_runnable_like(file.get(), draft.fd());
    }
    LibraryOutput out(draft.fd(), base, first_data);
    const uint64_t at = out.append(directory);
    out.flush();
    // One root for each of the two places.
    for (const uint64_t generation : {1, 2}) write_root(draft.fd(), base, make_root(generation, at, directory));
    write_tail(draft.fd(), base, out.end());
    draft.commit();
  });
}

}  // namespace kx

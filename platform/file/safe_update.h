// Changing a file that others read or change at the same time: writers exclude each other, and a new version takes
// the old one's place whole or not at all. What fails throws a std::system_error.
#pragma once
#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <utility>

namespace kx {

class FileDescriptor {
 public:
  explicit FileDescriptor(int fd = -1) : fd_(fd) {}
  FileDescriptor(FileDescriptor&& other) noexcept : fd_(std::exchange(other.fd_, -1)) {}
  FileDescriptor& operator=(FileDescriptor&& other) noexcept {
    std::swap(fd_, other.fd_);
    return *this;
  }
  ~FileDescriptor();
  int get() const { return fd_; }
  explicit operator bool() const { return fd_ >= 0; }

 private:
  int fd_;
};

FileDescriptor open_file(const std::string& path, int flags);

// Waits for whoever holds the lock; errc::timed_out after ten seconds. The lock ends with the descriptor. A program
// that is running can be locked too, but then only be replaced.
FileDescriptor open_locked(const std::string& path, int flags);

uint64_t file_size(int fd);
size_t read_at(int fd, std::span<std::byte> buffer, uint64_t offset);  // fewer bytes only at the end of the file
void write_at(int fd, std::span<const std::byte> data, uint64_t offset);
void sync_file(int fd);
void copy_start(int from, int to, uint64_t length);  // to the same place in the other file
void make_runnable_like(int from, int to);           // for those who may read it

// A new version of a file, written beside it. Without commit() the old one stays.
class FileReplacement {
 public:
  // `old` is the open and locked file that is to be replaced; the new version keeps its permissions. A device or pipe
  // is never replaced: errc::invalid_argument. Without `old` there must be no such file yet, neither now nor at
  // commit(): errc::file_exists; it has `permissions` from the start, less those that the user never gives.
  explicit FileReplacement(const std::string& path, int old = -1, unsigned permissions = 0666);
  ~FileReplacement();
  FileReplacement(const FileReplacement&) = delete;
  FileReplacement& operator=(const FileReplacement&) = delete;

  int fd() const { return file_.get(); }
  void commit();

 private:
  void take_new_name();
  std::string path_, draft_;
  FileDescriptor file_;
  const bool replaces_;
};

}  // namespace kx

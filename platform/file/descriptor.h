// An open file of the system, and functions for the number of such a file. They throw a std::system_error when they
// fail.
#pragma once
#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <utility>

namespace kx {

// The file is closed with the object, and gives up its locks.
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

uint64_t file_size(int fd);
std::string read_all(int fd);
size_t read_at(int fd, std::span<std::byte> buffer, uint64_t offset);  // fewer bytes only at the end of the file
void write_at(int fd, std::span<const std::byte> data, uint64_t offset);
void sync_file(int fd);

}  // namespace kx

#include "platform/file/descriptor.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <system_error>

namespace kx {
namespace {

[[noreturn]] void fail_with(int error, const std::string& what) {
  throw std::system_error(error, std::generic_category(), what);
}

}  // namespace

// Another thread may be starting a program just now, which still has a copy of the descriptor. So closing ours wouldn't
// release the locks at once, and they are released here.
FileDescriptor::~FileDescriptor() {
  if (fd_ < 0) return;
  struct flock all = {};
  all.l_type = F_UNLCK;
  ::fcntl(fd_, F_OFD_SETLK, &all);
  ::flock(fd_, LOCK_UN);
  ::close(fd_);
}

// A new file has the permissions that the user gives to files.
FileDescriptor open_file(const std::string& path, int flags) {
  FileDescriptor file(::open(path.c_str(), flags | O_CLOEXEC, 0666));
  if (!file) fail_with(errno, path);
  return file;
}

uint64_t file_size(int fd) {
  struct stat status;
  if (::fstat(fd, &status) != 0) fail_with(errno, "fstat");
  return uint64_t(status.st_size);
}

size_t read_at(int fd, std::span<std::byte> buffer, uint64_t offset) {
  size_t done = 0;
  while (done < buffer.size()) {
    const ssize_t count = ::pread(fd, buffer.data() + done, buffer.size() - done, off_t(offset + done));
    if (count < 0 && errno == EINTR) continue;
    if (count < 0) fail_with(errno, "read");
    if (count == 0) break;
    done += size_t(count);
  }
  return done;
}

std::string read_all(int fd) {
  std::string bytes(file_size(fd), 0);
  bytes.resize(read_at(fd, std::as_writable_bytes(std::span(bytes)), /*offset=*/0));
  return bytes;
}

void write_at(int fd, std::span<const std::byte> data, uint64_t offset) {
  while (!data.empty()) {
    const ssize_t count = ::pwrite(fd, data.data(), data.size(), off_t(offset));
    if (count < 0 && errno == EINTR) continue;
    if (count <= 0) fail_with(count ? errno : ENOSPC, "write");
    data = data.subspan(size_t(count));
    offset += uint64_t(count);
  }
}

void sync_file(int fd) {
  if (::fdatasync(fd) != 0) fail_with(errno, "sync");
}

}  // namespace kx

#include "platform/file/safe_update.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <climits>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <system_error>
#include <thread>
#include <vector>

namespace kx {
namespace {

[[noreturn]] void fail(int error, const std::string& what) {
  throw std::system_error(error, std::generic_category(), what);
}

// The file itself, not a link to it: a rename must not replace the link.
std::string real_path(const std::string& path) {
  const std::unique_ptr<char, void (*)(void*)> real(::realpath(path.c_str(), nullptr), std::free);
  return real ? real.get() : path;
}

std::string folder_of(const std::string& path) {
  const size_t slash = path.rfind('/');
  return slash == std::string::npos ? "./" : path.substr(0, slash + 1);
}

bool is_file_at(int fd, const std::string& path) {
  struct stat opened, named;
  return ::fstat(fd, &opened) == 0 && ::stat(path.c_str(), &named) == 0 && opened.st_dev == named.st_dev &&
         opened.st_ino == named.st_ino;
}

}  // namespace

// A program that another thread is starting may still have a copy of the descriptor; the locks don't wait for it.
FileDescriptor::~FileDescriptor() {
  if (fd_ < 0) return;
  struct flock all = {};
  all.l_type = F_UNLCK;
  ::fcntl(fd_, F_OFD_SETLK, &all);
  ::flock(fd_, LOCK_UN);
  ::close(fd_);
}

FileDescriptor open_file(const std::string& path, int flags) {
  FileDescriptor file(::open(path.c_str(), flags | O_CLOEXEC, 0666));
  if (!file) fail(errno, path);
  return file;
}

FileDescriptor open_locked(const std::string& path, int flags) {
  const auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(10);
  for (;;) {
    FileDescriptor file(::open(path.c_str(), flags | O_CLOEXEC, 0666));
    if (!file && errno == ETXTBSY) file = FileDescriptor(::open(path.c_str(), O_RDONLY | O_CLOEXEC));
    if (!file) fail(errno, path);
    while (::flock(file.get(), LOCK_EX | LOCK_NB) != 0) {
      if (errno != EWOULDBLOCK && errno != EINTR) fail(errno, path);
      if (std::chrono::steady_clock::now() >= deadline) fail(ETIMEDOUT, path);
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    if (is_file_at(file.get(), path)) return file;  // else the one before us has replaced it
  }
}

uint64_t file_size(int fd) {
  struct stat status;
  if (::fstat(fd, &status) != 0) fail(errno, "fstat");
  return uint64_t(status.st_size);
}

size_t read_at(int fd, std::span<std::byte> buffer, uint64_t offset) {
  size_t done = 0;
  while (done < buffer.size()) {
    const ssize_t count = ::pread(fd, buffer.data() + done, buffer.size() - done, off_t(offset + done));
    if (count < 0 && errno == EINTR) continue;
    if (count < 0) fail(errno, "read");
    if (count == 0) break;
    done += size_t(count);
  }
  return done;
}

void write_at(int fd, std::span<const std::byte> data, uint64_t offset) {
  while (!data.empty()) {
    const ssize_t count = ::pwrite(fd, data.data(), data.size(), off_t(offset));
    if (count < 0 && errno == EINTR) continue;
    if (count <= 0) fail(count ? errno : ENOSPC, "write");
    data = data.subspan(size_t(count));
    offset += uint64_t(count);
  }
}

void sync_file(int fd) {
  if (::fdatasync(fd) != 0) fail(errno, "sync");
}

void copy_start(int from, int to, uint64_t length) {
  std::vector<std::byte> buffer(size_t(std::min<uint64_t>(length, 1 << 20)));
  for (uint64_t at = 0; at < length; at += buffer.size()) {
    buffer.resize(size_t(std::min<uint64_t>(buffer.size(), length - at)));
    if (read_at(from, buffer, at) < buffer.size()) fail(EIO, "read");
    write_at(to, buffer, at);
  }
}

void make_runnable_like(int from, int to) {
  struct stat model, file;
  if (::fstat(from, &model) != 0 || ::fstat(to, &file) != 0 ||
      ::fchmod(to, file.st_mode | (model.st_mode & 0111 & (file.st_mode >> 2))) != 0)
    fail(errno, "chmod");
}

FileReplacement::FileReplacement(const std::string& path, int old, unsigned permissions)
    : path_(real_path(path)), replaces_(old >= 0) {
  static std::atomic<unsigned> last;
  struct stat status;
  if (replaces_ && ::fstat(old, &status) != 0) fail(errno, path_);
  if (replaces_ && !S_ISREG(status.st_mode)) fail(EINVAL, path_);  // nobody would get a device or pipe back
  if (!replaces_ && ::lstat(path_.c_str(), &status) == 0) fail(EEXIST, path_);
  draft_ = folder_of(path_) + "." + path_.substr(path_.rfind('/') + 1) + ".new";
  // While the lock on the old version is held, the name of the draft is ours too: what a killed writer left goes.
  if (!replaces_) draft_ += std::to_string(::getpid()) + "." + std::to_string(++last);
  ::unlink(draft_.c_str());
  // Nobody else may open it before it has the permissions of the old version.
  constexpr int flags = O_RDWR | O_CREAT | O_EXCL | O_NOFOLLOW | O_CLOEXEC;
  file_ = FileDescriptor(::open(draft_.c_str(), flags, replaces_ ? 0600 : permissions));
  if (!file_) fail(errno, path_);  // whoever asked knows nothing of the draft
  if (!replaces_) return;
  const bool same_owner = ::fchown(file_.get(), status.st_uid, status.st_gid) == 0;
  // With another owner a set-user-id bit would mean something else.
  if (::fchmod(file_.get(), status.st_mode & (same_owner ? 07777 : 0777)) != 0) {
    const int error = errno;
    ::unlink(draft_.c_str());
    fail(error, draft_);
  }
}

FileReplacement::~FileReplacement() {
  if (!draft_.empty()) ::unlink(draft_.c_str());
}

void FileReplacement::commit() {
  sync_file(file_.get());
  if (!replaces_) take_new_name();
  else if (::rename(draft_.c_str(), path_.c_str()) != 0) fail(errno, path_);
  draft_.clear();
  // The name is durable only with its folder. The new version is in place already, so a failure here is none.
  const FileDescriptor folder(::open(folder_of(path_).c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  if (folder) ::fsync(folder.get());
  else ::syncfs(file_.get());
}

void FileReplacement::take_new_name() {
  if (::renameat2(AT_FDCWD, draft_.c_str(), AT_FDCWD, path_.c_str(), RENAME_NOREPLACE) == 0) return;
  if (errno != EINVAL && errno != ENOSYS) fail(errno, path_);
  if (::link(draft_.c_str(), path_.c_str()) != 0) fail(errno, path_);  // a file system without that flag
  ::unlink(draft_.c_str());
}

}  // namespace kx

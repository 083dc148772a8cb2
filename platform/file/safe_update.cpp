// Locks, and how a new version takes the place of an old file: mostly by a rename, from a hidden folder beside the
// file. Where that can't be done, the bytes of the new version are copied into the old file (in_place.h).
#include "platform/file/safe_update.h"
#include "platform/file/claims.h"
#include "platform/file/in_place.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <memory>
#include <system_error>
#include <thread>
#include <vector>

namespace kx {
namespace {

[[noreturn]] void fail(int error, const std::string& what) {
  throw std::system_error(error, std::generic_category(), what);
}

// The path of the file itself, not of a link to it: a rename must not replace the link.
std::string real_path(const std::string& path) {
  const std::unique_ptr<char, void (*)(void*)> real(::realpath(path.c_str(), /*buffer=*/nullptr), std::free);
  if (!real) return path;
  return real.get();
}

std::string folder_of(const std::string& path) {
  const size_t slash = path.rfind('/');
  if (slash == std::string::npos) return "./";
  return path.substr(0, slash + 1);
}

using Deadline = std::chrono::steady_clock::time_point;
Deadline in_seconds(int seconds) { return std::chrono::steady_clock::now() + std::chrono::seconds(seconds); }

void wait_a_moment(Deadline deadline, int error, const std::string& path) {
  if (std::chrono::steady_clock::now() >= deadline) fail(error, path);
  std::this_thread::sleep_for(std::chrono::milliseconds(1));
}

void take_lock(int fd, const std::string& path, Deadline deadline) {
  while (::flock(fd, LOCK_EX | LOCK_NB) != 0) {
    if (errno != EWOULDBLOCK && errno != EINTR) fail(errno, path);
    wait_a_moment(deadline, ETIMEDOUT, path);
  }
}

}  // namespace

bool is_file_at(int fd, const std::string& path) {
  struct stat opened;
  struct stat named;
  if (::fstat(fd, &opened) != 0 || ::stat(path.c_str(), &named) != 0) return false;
  return opened.st_dev == named.st_dev && opened.st_ino == named.st_ino;
}

// Whoever had the lock before us may have replaced the file. Then the file that we have opened is the old version, and
// the new one is opened instead.
FileDescriptor open_locked(const std::string& path, int flags) {
  const Deadline for_lock = in_seconds(10);
  const Deadline for_claims = in_seconds(1);
  while (true) {
    FileDescriptor file(::open(path.c_str(), flags | O_CLOEXEC, /*permissions=*/0666));
    // A running program can't be written to, and a network mount of the desktop doesn't open files for both. Locking
    // and replacing them works all the same.
    if (!file && (errno == ETXTBSY || errno == EOPNOTSUPP))
      file = FileDescriptor(::open(path.c_str(), O_RDONLY | O_CLOEXEC));
    if (!file) fail(errno, path);
    take_lock(file.get(), path, for_lock);
    if (!is_file_at(file.get(), path)) continue;
    // Our own claims come first, so that of two who exclude each other at least one sees it.
    const auto is_used = [&] {
      return claimed_by_others(file.get(), Claim::writes) || claimed_by_others(file.get(), Claim::keeps_writers_out);
    };
    if (!is_used()) {
      make_claim(file.get(), Claim::writes);
      make_claim(file.get(), Claim::keeps_writers_out);
      if (!is_used()) return file;
    }
    wait_a_moment(for_claims, EBUSY, path);
  }
}

FileLock::FileLock(int fd, const std::string& path) : fd_(fd) {
  take_lock(fd, path, in_seconds(10));
  if (is_file_at(fd, path)) return;
  ::flock(fd, LOCK_UN);
  fail(EBUSY, path + " has been replaced");
}

FileLock::~FileLock() { ::flock(fd_, LOCK_UN); }

namespace {

// Somebody may keep others out of a file for hours, without writing anything.
bool has_just_changed(int fd) {
  struct stat status;
  if (::fstat(fd, &status) != 0) return false;
  const auto changed = std::chrono::seconds(status.st_mtim.tv_sec) + std::chrono::nanoseconds(status.st_mtim.tv_nsec);
  return std::chrono::abs(std::chrono::system_clock::now().time_since_epoch() - changed) < std::chrono::seconds(1);
}

}  // namespace

std::string read_settled(int fd) {
  // By then the writer has probably been stopped, and the file is read as it is.
  const Deadline deadline = in_seconds(1);
  const auto is_being_written = [&] {
    const bool is_locked = ::flock(fd, LOCK_SH | LOCK_NB) != 0 && errno == EWOULDBLOCK;
    if (is_locked) return true;
    return claimed_by_others(fd, Claim::writes) && claimed_by_others(fd, Claim::keeps_readers_out) &&
           has_just_changed(fd);
  };
  while (is_being_written() && std::chrono::steady_clock::now() < deadline) {
    ::flock(fd, LOCK_UN);  // whoever writes may need it
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  std::string bytes = read_all(fd);
  ::flock(fd, LOCK_UN);
  return bytes;
}

void copy_start(int from, int to, uint64_t length) {
  constexpr uint64_t megabyte = 1 << 20;
  std::vector<std::byte> buffer(size_t(std::min(length, megabyte)));
  uint64_t at = 0;
  while (at < length) {
    buffer.resize(size_t(std::min<uint64_t>(buffer.size(), length - at)));
    if (read_at(from, buffer, at) < buffer.size()) fail(EIO, "read");
    write_at(to, buffer, at);
    at += buffer.size();
  }
}

// Shares that the desktop has mounted keep no permissions, and say so: there is nothing to lose.
static bool set_permissions(int fd, mode_t mode) { return ::fchmod(fd, mode) == 0 || errno == EOPNOTSUPP; }

void make_runnable_like(int from, int to) {
  struct stat model;
  struct stat file;
  if (::fstat(from, &model) != 0 || ::fstat(to, &file) != 0) fail(errno, "chmod");
  const mode_t readers = file.st_mode >> 2;  // the bit for reading in the place of the one for running
  const mode_t runners = model.st_mode & 0111 & readers;
  if (!set_permissions(to, file.st_mode | runners)) fail(errno, "chmod");
}

// ---- Drafts, the hidden folders in which new versions are written. Each has a number, and whoever writes there holds
// the lock on it. A draft without a lock was left by a writer who has died.

namespace {

constexpr int most_drafts = 1000;
constexpr int looked_ahead = 4;  // how many drafts after our own are removed if they were left

std::string draft_name(const std::string& target, int number) {
  return folder_of(target) + ".kx-draft-" + std::to_string(number);
}

// Removes a draft that was left by a writer who didn't finish. False while somebody still writes there.
bool remove_left(const std::string& path) {
  const FileDescriptor draft(::open(path.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
  if (!draft) return errno == ENOENT;
  if (::flock(draft.get(), LOCK_EX | LOCK_NB) != 0) return false;
  std::error_code error;
  // Another writer may have removed it first, and made his own draft of that name.
  if (is_file_at(draft.get(), path)) std::filesystem::remove_all(path, error);
  return !error;
}

// False while somebody has a draft of that name.
bool make_draft(const std::string& path, const std::string& target) {
  while (::mkdir(path.c_str(), 0700) != 0) {
    if (errno != EEXIST) fail(errno, target);  // the error names the file, since its user knows nothing of the draft
    if (!remove_left(path)) return false;
  }
  return true;
}

// A new draft of our own, locked, with its path. Before the lock is there, somebody may take the draft for one that was
// left, and remove it; then the next number is tried.
FileDescriptor new_draft(const std::string& target, std::string& path) {
  for (int number = 1; number <= most_drafts; ++number) {
    path = draft_name(target, number);
    if (!make_draft(path, target)) continue;
    FileDescriptor draft(::open(path.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
    if (!draft && errno != ENOENT) {
      const int error = errno;
      ::rmdir(path.c_str());
      fail(error, target);
    }
    // On a file system without locks, the draft is ours without one.
    const bool locked = draft && (::flock(draft.get(), LOCK_EX | LOCK_NB) == 0 || errno != EWOULDBLOCK);
    if (!locked || !is_file_at(draft.get(), path)) continue;
    // Drafts that were left with the next numbers would stay for ever if there are never so many writers again.
    for (int i = 1; i <= looked_ahead; ++i) remove_left(draft_name(target, number + i));
    return draft;
  }
  fail(EBUSY, target);
}

}  // namespace

// ---- Files that can only be overwritten (in_place.h)

bool is_replaceable(const std::string& path) {
  const std::string file = real_path(path);
  const std::string folder = folder_of(file);
  if (::eaccess(folder.c_str(), W_OK | X_OK) != 0) return false;
  struct stat of_file;
  struct stat of_folder;
  if (::stat(file.c_str(), &of_file) != 0 || ::stat(folder.c_str(), &of_folder) != 0) return true;  // no file yet
  const uid_t self = ::geteuid();
  const bool owners_only = of_folder.st_mode & S_ISVTX;  // as in /tmp: files go only with their owner's will
  const bool is_owner = self == 0 || self == of_file.st_uid || self == of_folder.st_uid;
  if (owners_only && !is_owner) return false;
  struct statx more;
  if (::statx(AT_FDCWD, file.c_str(), /*flags=*/0, /*mask=*/0, &more) != 0) return true;
  const bool is_mounted = more.stx_attributes & STATX_ATTR_MOUNT_ROOT;
  return !is_mounted;
}

namespace {

// Copies the new version into the old file. Whatever can fail for want of room does so before the first byte changes;
// after another failure the old content comes back. Only a crash while bytes are copied can leave parts of both
// versions. `copy` is a free name, for a copy of the old content.
void overwrite(const std::string& target, int new_version, const std::string& copy) {
  const FileDescriptor file = open_file(target, O_RDWR);
  const FileDescriptor before = open_file(copy, O_RDWR | O_CREAT | O_EXCL);
  const uint64_t old_size = file_size(file.get());
  const uint64_t size = file_size(new_version);
  copy_start(file.get(), before.get(), old_size);
  if (size > old_size) {
    const int reserved = ::fallocate(file.get(), FALLOC_FL_KEEP_SIZE, 0, off_t(size));
    if (reserved != 0 && errno != EOPNOTSUPP) fail(errno, target);
  }
  const auto fill = [&](int from, uint64_t length) {
    copy_start(from, file.get(), length);
    if (::ftruncate(file.get(), off_t(length)) != 0) fail(errno, target);
    sync_file(file.get());
  };
  try {
    fill(new_version, size);
  } catch (const std::system_error&) {
    fill(before.get(), old_size);
    throw;
  }
}

// Makes a folder for a new version that will be copied into the old file. It needn't be on the same disk.
std::string folder_elsewhere(const std::string& target) {
  std::string folder = std::filesystem::temp_directory_path() / "kx-XXXXXX";
  if (!::mkdtemp(folder.data())) fail(errno, target);
  return folder;
}

}  // namespace

// ---- Replacing

namespace {

constexpr const char* acl_name = "system.posix_acl_access";

// An access control list, as the system stores it.
struct AclEntry {
  uint16_t tag;
  uint16_t rights;
  uint32_t id;
};
constexpr uint16_t acl_owning_group = 4;  // a tag

// Gives the new version the owner, group and rights of the old one. A user may only give his files to groups to which
// he belongs. Where the group can't be kept, its rights go to no other one: the new one may do what everybody may.
void keep_rights(int old, int fresh, const std::string& path) {
  struct stat status;
  if (::fstat(old, &status) != 0) fail(errno, path);
  const bool same_owner = ::fchown(fresh, status.st_uid, /*group=*/gid_t(-1)) == 0;
  const bool same_group = ::fchown(fresh, /*owner=*/uid_t(-1), status.st_gid) == 0;

  std::vector<std::byte> acl(size_t(std::max<ssize_t>(0, ::fgetxattr(old, acl_name, /*value=*/nullptr, /*size=*/0))));
  const bool has_acl = !acl.empty() && ::fgetxattr(old, acl_name, acl.data(), acl.size()) == ssize_t(acl.size());
  size_t at = sizeof(uint32_t);  // after a version
  while (has_acl && !same_group && at + sizeof(AclEntry) <= acl.size()) {
    AclEntry entry;
    std::memcpy(&entry, &acl[at], sizeof entry);
    if (entry.tag == acl_owning_group) entry.rights = status.st_mode & S_IRWXO;
    std::memcpy(&acl[at], &entry, sizeof entry);
    at += sizeof entry;
  }

  // With another owner or group the bits that lend their rights to who runs the file would mean something else.
  mode_t mode = status.st_mode & 01777;
  if (same_owner) mode |= status.st_mode & S_ISUID;
  if (same_group) mode |= status.st_mode & S_ISGID;
  const mode_t for_others = (mode & ~mode_t(S_IRWXG)) | (mode & S_IRWXO) << 3;
  if (!same_group && !has_acl) mode = for_others;  // with a list, these bits are the most that anybody in it may do
  // The folder may have given the new file a list of its own.
  if (!has_acl) ::fremovexattr(fresh, acl_name);
  if (!set_permissions(fresh, mode)) fail(errno, path);
  if (has_acl && ::fsetxattr(fresh, acl_name, acl.data(), acl.size(), /*flags=*/0) != 0 &&
      !set_permissions(fresh, for_others))
    fail(errno, path);
}

}  // namespace

FileReplacement::FileReplacement(const std::string& path, Over over) : target_(real_path(path)), over_(over) {
  struct stat there;
  if (over == Over::no_file && ::lstat(target_.c_str(), &there) == 0) fail(EEXIST, target_);
  // A device or pipe would be lost if a file took its name.
  if (::stat(target_.c_str(), &there) == 0 && !S_ISREG(there.st_mode)) fail(EINVAL, target_);
  const bool is_writable = ::eaccess(target_.c_str(), W_OK) == 0;  // false also if there is no file
  const bool is_overwritten = over == Over::any_file && is_writable && !is_replaceable(target_);
  if (is_overwritten) folder_ = folder_elsewhere(target_);
  else lock_ = new_draft(target_, folder_);
  path_ = folder_ + "/" + target_.substr(target_.rfind('/') + 1);
}

FileReplacement::FileReplacement(const std::string& path, int old, unsigned permissions)
    : FileReplacement(path, old < 0 ? Over::no_file : Over::any_file) {
  file_ = FileDescriptor(::open(path_.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, permissions));
  if (!file_) fail(errno, target_);
  if (old < 0) return;
  keep_rights(old, file_.get(), target_);
}

FileReplacement::~FileReplacement() {
  file_ = FileDescriptor();  // in a mounted folder an open file would stay under another name
  // Mostly the folder holds the new version alone. Then unlink() and rmdir() are enough, which work even if the process
  // can't open any more files.
  ::unlink(path_.c_str());
  std::error_code ignored;
  if (::rmdir(folder_.c_str()) != 0) std::filesystem::remove_all(folder_, ignored);
}

// The new version is on the disk before it gets its name, so that a crash leaves one version or the other.
void FileReplacement::commit() {
  const bool is_overwritten = !lock_;
  if (is_overwritten) {
    // Without file_, others have made the new version (made_by_others). It is a program or the like, and nobody may
    // overwrite a running program.
    if (!file_) fail(EACCES, target_);
    ::unlink(path_.c_str());  // the new version stays open, and a copy of the old one can take its name
    return overwrite(target_, file_.get(), path_);
  }
  if (!file_) file_ = open_file(path_, O_RDONLY);
  sync_file(file_.get());
  const bool is_new = over_ == Over::no_file;
  const bool is_in_place = is_new ? move_to_free_name(path_, target_) : ::rename(path_.c_str(), target_.c_str()) == 0;
  if (!is_in_place) fail(errno, target_);
  // The name is stored in the folder, so the folder has to reach the disk, too. If that fails, nobody is told, since
  // the new version is in place all the same.
  const FileDescriptor folder(::open(folder_of(target_).c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  if (folder) ::fsync(folder.get());
  else ::syncfs(file_.get());
}

void FileReplacement::commit(std::string_view bytes) {
  write_at(file_.get(), std::as_bytes(std::span(bytes)), /*offset=*/0);
  commit();
}

bool move_to_free_name(const std::string& from, const std::string& to) {
  if (::renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), RENAME_NOREPLACE) == 0) return true;
  if (errno == EEXIST || errno == EXDEV) return false;
  // This file system may not know that flag. A link doesn't replace anything either.
  if (::link(from.c_str(), to.c_str()) == 0) {
    if (::unlink(from.c_str()) == 0) return true;
    ::unlink(to.c_str());
    return false;
  }
  struct stat there;
  if (errno == EEXIST || ::lstat(to.c_str(), &there) == 0) {
    errno = EEXIST;
    return false;
  }
  return ::rename(from.c_str(), to.c_str()) == 0;  // without links, somebody could just have taken the name
}

void replace_or_make(const std::string& path, const std::function<void(FileReplacement&)>& write,
                     unsigned permissions) {
  while (true) {
    FileDescriptor old;
    if (std::filesystem::exists(path)) old = open_locked(path, O_RDWR);
    try {
      FileReplacement file(path, old.get(), permissions);
      write(file);
      return file.commit();
    } catch (const std::system_error& error) {
      const bool was_made_meanwhile = error.code() == std::errc::file_exists && std::filesystem::exists(path);
      if (!was_made_meanwhile) throw;
    }
  }
}

bool replace_file(const std::string& path, std::string_view bytes) try {
  replace_or_make(path, [&](FileReplacement& file) { write_at(file.fd(), std::as_bytes(std::span(bytes)), 0); });
  return true;
} catch (const std::system_error&) {
  return false;
}

}  // namespace kx

#include "platform/file/shared_file.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <system_error>
#include <vector>

#include "platform/file/claims.h"
#include "platform/file/paths.h"
#include "platform/file/program.h"
#include "platform/file/safe_update.h"
#include "platform/file/shortage.h"
#include "platform/text/text.h"

namespace kx {
namespace {

namespace fs = std::filesystem;
constexpr size_t longest_path = 259;  // in UTF-16 units; scripts have no room for more

// Of several who open a file at the same time, one at a time compares his use with those of the others. The turn ends
// with LOCK_UN, or when the file is closed. Where a file system has no such locks, or a foreign program holds one, he
// soon goes on without.
void await_turn(int fd) {
  constexpr int most_waits = 50;
  for (int waits = 0; waits < most_waits; waits++) {
    if (::flock(fd, LOCK_EX | LOCK_NB) == 0 || errno != EWOULDBLOCK) return;
    ::usleep(1000);
  }
}

// Whether this use and those of others go together. The use is announced first, and then the claims of others are
// looked at. So even without turns two that exclude each other are never both let in.
bool agree(int fd, const FileUse& use) {
  struct Rule {
    bool applies;
    Claim own;
    Claim excluded;  // what nobody else may claim at the same time
  };
  // clang-format off
  const Rule rules[] = {
      {use.read,          Claim::reads,             Claim::keeps_readers_out},
      {use.write,         Claim::writes,            Claim::keeps_writers_out},
      {!use.others_read,  Claim::keeps_readers_out, Claim::reads},
      {!use.others_write, Claim::keeps_writers_out, Claim::writes},
  };
  // clang-format on
  await_turn(fd);
  for (const Rule& rule : rules) {
    if (rule.applies) make_claim(fd, rule.own);
  }
  for (const Rule& rule : rules) {
    if (rule.applies && claimed_by_others(fd, rule.excluded)) return false;
  }
  ::flock(fd, LOCK_UN);
  return true;
}

// True also when that can't be found out just now.
bool is_claimed(const std::string& path, std::initializer_list<Claim> claims) {
  constexpr int flags = O_CLOEXEC | O_NONBLOCK;
  FileDescriptor file(::open(path.c_str(), flags | O_RDONLY));
  if (!file && errno == EACCES) file = FileDescriptor(::open(path.c_str(), flags | O_WRONLY));
  if (!file) return is_shortage(errno);  // of file descriptors
  return std::ranges::any_of(claims, [&](Claim claim) { return claimed_by_others(file.get(), claim); });
}
bool in_use(const std::string& path) { return is_claimed(path, {Claim::reads, Claim::writes}); }

bool is_folder(const std::string& path) {
  std::error_code error;
  return fs::is_directory(path, error);
}

unsigned permissions_of(const FileDescriptor& file) {
  struct stat status;
  if (::fstat(file.get(), &status) != 0) return 0600;  // only the user's own
  return status.st_mode & 0777;
}

// Some files don't tell their size, such as those of /proc, so this reads to the end.
void copy_all(int from, int to) {
  std::vector<std::byte> buffer(256 * 1024);
  uint64_t at = 0;
  while (const size_t count = read_at(from, buffer, at)) {
    write_at(to, std::span(buffer).first(count), at);
    at += count;
  }
}

}  // namespace

std::optional<std::string> full_path(std::u16string_view name) {
  if (name.empty()) return {};
  std::error_code error;
  const fs::path path = fs::absolute(native_path(name), error).lexically_normal();
  if (error || to_utf16(path.native()).size() > longest_path) return {};
  return path.native();
}

std::u16string current_folder() {
  std::error_code error;
  const std::u16string path = to_utf16(fs::current_path(error).native());
  if (path.size() > longest_path) return {};
  return path;
}

std::optional<std::string> find_file(std::u16string_view name) {
  std::error_code error;
  const auto existing = [&](std::u16string_view candidate) -> std::optional<std::string> {
    std::optional<std::string> path = full_path(candidate);
    if (!path || !fs::exists(*path, error)) return {};
    return path;
  };
  const bool names_folder = name.find_first_of(u"/\\:") != name.npos;
  if (names_folder) return existing(name);
  const auto in_folder = [&](const fs::path& folder) {
    return existing(to_utf16(folder.native()).append(u"/").append(name));
  };
  if (name.empty()) return {};
  if (auto found = in_folder(fs::path(program_path()).parent_path())) return found;
  if (auto found = existing(name)) return found;
  const char* const all = std::getenv("PATH");
  std::string_view rest = all ? all : "";
  while (!rest.empty()) {
    const std::string_view folder = rest.substr(0, rest.find(':'));
    rest.remove_prefix(std::min(rest.size(), folder.size() + 1));
    if (folder.empty()) continue;
    if (auto found = in_folder(folder)) return found;
  }
  return {};
}

FileDescriptor open_shared(const std::string& path, const FileUse& use) {
  int flags = O_CLOEXEC | O_NONBLOCK;  // nobody waits for the other end of a pipe, which is refused below
  if (use.create) flags |= O_CREAT;
  const int access = use.write ? O_RDWR : O_RDONLY;
  const auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(10);
  while (true) {
    FileDescriptor file(::open(path.c_str(), flags | access, 0666));
    // Some files may only be written. A network mount of the desktop opens files for reading or for appending; whoever
    // does both reads the old version and replaces it.
    if (!file && use.write && (errno == EACCES || errno == EOPNOTSUPP)) {
      int only = O_WRONLY;
      if (errno == EOPNOTSUPP) only = use.read ? O_RDONLY : O_WRONLY | O_APPEND;
      file = FileDescriptor(::open(path.c_str(), flags | only, 0666));
      if (only & O_APPEND) ::fcntl(file.get(), F_SETFL, flags);  // now it can be written everywhere
    }
    struct stat status;
    if (!file || ::fstat(file.get(), &status) != 0) return FileDescriptor();
    if (S_ISDIR(status.st_mode) || S_ISFIFO(status.st_mode)) return FileDescriptor();
    if (!S_ISREG(status.st_mode)) {
      // Everybody may use a device at the same time. Calls wait until the device is ready.
      ::fcntl(file.get(), F_SETFL, ::fcntl(file.get(), F_GETFL) & ~O_NONBLOCK);
      return file;
    }
    const bool agreed = agree(file.get(), use);
    if (agreed && is_file_at(file.get(), path)) return file;
    // Whoever replaces the file has its lock meanwhile, and keeps writers out. The new version is there in a moment.
    const bool is_being_replaced = agreed || (::flock(file.get(), LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK);
    if (!is_being_replaced || std::chrono::steady_clock::now() >= deadline) return FileDescriptor();
    ::usleep(1000);
  }
}

bool delete_file(const std::string& path) {
  if (is_folder(path) || in_use(path)) return false;
  return ::unlink(path.c_str()) == 0;
}

// The copy appears under its name when it is complete.
bool copy_file(const std::string& from, const std::string& to, bool replace) {
  try {
    std::error_code error;
    if (fs::equivalent(from, to, error) || is_folder(to) || !fs::is_regular_file(from, error)) return false;
    const FileDescriptor source = open_shared(from, /*use=*/{});  // to read it
    if (!source) return false;
    const auto fill = [&](FileReplacement& target) { copy_all(source.get(), target.fd()); };
    if (replace) {  // several may do so at a time: each waits for his turn
      if (is_claimed(to, {Claim::reads})) return false;
      replace_or_make(to, fill, permissions_of(source));
    } else {
      FileReplacement target(to, /*old=*/-1, permissions_of(source));
      fill(target);
      target.commit();
    }
    return true;
  } catch (const std::system_error&) {
    return false;
  }
}

bool move_file(const std::string& from, const std::string& to) {
  if (in_use(from)) return false;
  if (move_to_free_name(from, to)) return true;
  const bool is_other_disk = errno == EXDEV;
  if (!is_other_disk || !copy_file(from, to, /*replace=*/false)) return false;
  if (::unlink(from.c_str()) == 0) return true;
  ::unlink(to.c_str());  // the file stays where it can't be removed
  return false;
}

}  // namespace kx

// Changing a file that others read or change at the same time: writers exclude each other, and a new version takes
// the old one's place whole or not at all. What fails throws a std::system_error.
#pragma once
#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

#include "platform/file/descriptor.h"

namespace kx {

// Opens a file to change or replace it. Waits for whoever holds the lock; errc::timed_out after ten seconds. If
// somebody has opened the file to write into it, or keeps writers out (open_shared): errc::device_or_resource_busy
// after a second. The lock ends with the descriptor. A program that is running can be locked too, but then only be
// replaced.
FileDescriptor open_locked(const std::string& path, int flags);
// Whether the name still leads to the open file, and not to a newer version.
bool is_file_at(int fd, const std::string& path);
// Takes the same lock for a file that is open already, for as long as this object lives. errc::device_or_resource_busy:
// another file has its name by now.
class FileLock {
 public:
  FileLock(int fd, const std::string& path);
  ~FileLock();
  FileLock(const FileLock&) = delete;

 private:
  const int fd_;
};
// Reads a whole file that others change, whatever they forbid. Some files can only be overwritten, byte by byte, and
// somebody may write the lines of a new one, with readers kept out: this waits up to a second until that is done.
std::string read_settled(int fd);

// Renames the file if there is none at `to`; false and errno otherwise.
bool move_to_free_name(const std::string& from, const std::string& to);

// Copies the first bytes of an open file to the start of another one.
void copy_start(int from, int to, uint64_t length);
// Whoever may run the file `from` may run the file `to`, too, unless he can't read `to`.
void make_runnable_like(int from, int to);

// The next version of a file. It is written in a hidden folder beside the old version, under the name that it is going
// to have; each writer has such a folder for himself. Without commit() the old version stays.
class FileReplacement {
 public:
  // `old` is the open and locked file that is to be replaced; the new version keeps its owner, group and permissions,
  // as far as the user may give them. A device or pipe is never replaced: errc::invalid_argument. Without `old` there
  // must be no such file yet, neither now nor at commit(): errc::file_exists. The new file has `permissions`, less
  // those that the user never gives.
  explicit FileReplacement(const std::string& path, int old = -1, unsigned permissions = 0666);
  // For programs that make the file themselves, at path(). The new version takes the place of whichever file is there.
  static FileReplacement made_by_others(const std::string& path) { return {path, Over::any_file}; }
  ~FileReplacement();  // removes the hidden folder with all that is left in it
  FileReplacement(const FileReplacement&) = delete;
  FileReplacement& operator=(const FileReplacement&) = delete;

  const std::string& path() const { return path_; }
  int fd() const { return file_.get(); }
  void commit();
  void commit(std::string_view bytes);  // writes them first; they are the whole new version

 private:
  enum class Over { no_file, any_file };  // what the new version may replace
  FileReplacement(const std::string& path, Over);

  const std::string target_;  // the file that is replaced
  const Over over_;
  std::string folder_;   // the hidden folder
  std::string path_;     // of the new version, in that folder
  FileDescriptor lock_;  // on the folder; none if the old file is going to be overwritten (in_place.h)
  FileDescriptor file_;  // the new version, unless others make it
};

// Replaces the file by a new version, which `write` fills, or makes the file. If somebody else makes it meanwhile,
// `write` is called once more, for a version that replaces that one.
void replace_or_make(const std::string& path, const std::function<void(FileReplacement&)>& write,
                     unsigned permissions = 0666);
// The same with these bytes. False: it couldn't be done, and an old version stays as it was.
bool replace_file(const std::string& path, std::string_view bytes);

}  // namespace kx

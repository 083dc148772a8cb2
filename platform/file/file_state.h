// Tells whether a file has been changed or replaced since somebody has read it.
#pragma once
#include <compare>
#include <cstdint>
#include <string>

namespace kx {

// Which file a path leads to, and in which state. Whoever keeps what a file holds asks before reading it, so that a
// change during the reading is noticed later.
struct FileState {
  uint64_t device = 0;
  uint64_t number = 0;  // of the file on its device
  uint64_t size = 0;    // bytes
  int64_t changed = 0;  // when, in nanoseconds
  auto operator<=>(const FileState&) const = default;
  static FileState of(const std::string& path);  // all 0: there is none
  // Files get their times from a clock that ticks every few milliseconds. False: the file was written within this tick,
  // and might be written again without getting another state.
  bool is_settled() const;
};

// A file that somebody reads now, or would like to, and who asks later whether to read it again.
class FileReading {
 public:
  FileReading() = default;
  explicit FileReading(std::string path);
  bool is_outdated() const;  // the file has been written since; one that has gone isn't missed

 private:
  std::string path_;
  FileState state_;  // all 0: whatever is there will be read anew
};

}  // namespace kx

#include "platform/file/file_state.h"

#include <sys/stat.h>

#include <ctime>
#include <utility>

namespace kx {

static int64_t nanoseconds(const timespec& time) { return time.tv_sec * 1'000'000'000LL + time.tv_nsec; }

FileState FileState::of(const std::string& path) {
  struct stat file;
  if (::stat(path.c_str(), &file) != 0) return {};
  return {.device = file.st_dev,
          .number = file.st_ino,
          .size = uint64_t(file.st_size),
          .changed = nanoseconds(file.st_mtim)};
}

bool FileState::is_settled() const {
  constexpr int64_t longest_tick = 10'000'000;  // nanoseconds
  timespec now;
  ::clock_gettime(CLOCK_REALTIME_COARSE, &now);  // the clock of the files
  const int64_t age = nanoseconds(now) - changed;
  return age > 0 || age < -longest_tick;  // the file may also have been made where the clock is ahead
}

FileReading::FileReading(std::string path) : path_(std::move(path)), state_(FileState::of(path_)) {
  if (!state_.is_settled()) state_ = {};
}

bool FileReading::is_outdated() const {
  const FileState now = FileState::of(path_);
  return now != state_ && now != FileState();
}

}  // namespace kx

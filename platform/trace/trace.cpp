#include "platform/trace/trace.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

namespace kx {

bool DebugTrace::open(const std::string& path) {
  // The disk may be slow, so other threads go on writing to the old file meanwhile.
  FileDescriptor file;
  constexpr int flags = O_WRONLY | O_CREAT | O_TRUNC | O_APPEND | O_CLOEXEC;
  if (!path.empty()) file = FileDescriptor(::open(path.c_str(), flags, 0666));
  const std::lock_guard lock(mutex_);
  file_ = std::move(file);
  update();
  return path.empty() || file_;
}

void DebugTrace::set_level(int level, bool on) {
  if (level < 0) return;
  level = std::min(level, 127);  // all higher levels share the last switch
  const std::lock_guard lock(mutex_);
  const uint64_t bit = uint64_t(1) << level % 64;
  uint64_t& levels = levels_[level / 64];
  if (on) levels |= bit;
  else levels &= ~bit;
  update();
}

void DebugTrace::switch_on(bool on) {
  const std::lock_guard lock(mutex_);
  switched_on_ = on;
  update();
}

// on() is asked before each line, so it only has to look the answer up.
void DebugTrace::update() {
  const bool is_active = switched_on_ && file_;
  for (const int i : {0, 1}) active_[i].store(is_active ? levels_[i] : 0, std::memory_order_relaxed);
}

// One write for each line: whole lines from every thread, and nothing is lost when the process dies.
void DebugTrace::write_line(std::u16string_view text) {
  std::string line(size_t(std::clamp(depth_.load(), 0, 100)) * 2, ' ');
  line += to_utf8(text);
  if (!line.ends_with('\n')) line += '\n';
  const std::lock_guard lock(mutex_);
  if (!file_) return;
  const bool is_written = ::write(file_.get(), line.data(), line.size()) >= 0;
  if (!is_written && errno != EINTR) {
    file_ = FileDescriptor();  // the disk is full: the trace ends, the run goes on
    update();
  }
}

}  // namespace kx

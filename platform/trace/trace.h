// The debug trace: what a run does, written line by line to a file for whoever looks for a fault. Each session has
// its own. (Trace files for profiling are another matter: runtime/trace.)
#pragma once
#include <atomic>
#include <cstdint>
#include <mutex>
#include <string>
#include <string_view>

#include "platform/file/descriptor.h"
#include "platform/text/text.h"

namespace kx {

// Levels are switches, not thresholds: each one is switched on by itself. levels.h lists them.
class DebugTrace {
 public:
  bool open(const std::string& path);  // a new file, in UTF-8; "" closes it. False when it can't be written
  void set_level(int level, bool on);
  void switch_on(bool on);
  // Whether a level is written. While it isn't, this question is all that the trace costs a run. Levels are below 128;
  // `& 1` keeps any other number from reading past the two words.
  bool on(int level) const { return active_[level / 64 & 1].load(std::memory_order_relaxed) >> level % 64 & 1; }

  template <class... Values>
  void write(int level, std::u16string_view format, const Values&... values) {
    if (on(level)) write_line(format_text(format, values...));
  }
  void indent(int steps) { depth_ += steps; }  // negative: back

 private:
  void write_line(std::u16string_view text);
  void update();  // after a change of what `active_` depends on

  std::atomic<uint64_t> active_[2] = {};  // one bit for each level that is written
  std::atomic<int> depth_ = 0;
  std::mutex mutex_;         // guards what follows
  uint64_t levels_[2] = {};  // the levels that are wanted, whether the trace is on or not
  bool switched_on_ = false;
  FileDescriptor file_;
};

// Writes a name and indents what is traced until the end of the scope.
class TraceScope {
 public:
  TraceScope(DebugTrace& trace, int level, std::u16string_view name) : trace_(trace), open_(trace.on(level)) {
    if (!open_) return;
    trace_.write(level, u"%s", name);
    trace_.indent(1);
  }
  ~TraceScope() {
    if (open_) trace_.indent(-1);
  }
  TraceScope(const TraceScope&) = delete;
  TraceScope& operator=(const TraceScope&) = delete;

 private:
  DebugTrace& trace_;
  const bool open_;
};

}  // namespace kx

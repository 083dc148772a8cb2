// SMI_TRACE writes down what connections do, line by line, for finding faults. A script turns it on with the property
// `trace` of its connection, for example "ObjectCalls=1, Log='/tmp/calls.log'"; a server with its setting Trace.
#pragma once
#include <atomic>
#include <mutex>
#include <span>
#include <string>
#include <utility>

#include "platform/file/descriptor.h"
#include "platform/text/messages.h"
#include "platform/text/text.h"
#include "platform/trace/log.h"

namespace kx {

// Most steps have two lines: one when the step begins, and one that says how it has ended.
inline constexpr std::u16string_view smi_begins = u"...";
constexpr std::u16string_view outcome_word(uint32_t code) {
  const bool is_failure = int32_t(code) < 0;  // the same test as is_smi_failure() in errors.h
  return is_failure ? u"FAILED" : u"SUCCEEDED";
}

// The trace of one connection, or of a server with all its connections.
class SMI_TRACE {
 public:
  // Each flag belongs to an option (trace.cpp). Most flags say which lines are wanted. With `console`, the lines go to
  // standard error. `log` and `activity_log` are never set: they only mark the two options that name a file.
  // clang-format off
  enum Flag : uint32_t {
    memory = 0x2, connection = 0x4, object_life = 0x8, object_calls = 0x10, ref_count = 0x20, smi_calls = 0x40,
    smi_properties = 0x80, dump_args = 0x100, send_count = 0x400, recv_count = 0x800, send_data = 0x1000,
    recv_data = 0x2000, driver_errors = 0x4000, extended_errors = 0x8000, console = 0x10000, log = 0x20000,
    activity_log = 0x40000, web_kx = 0x80000, any = 0xFFFFFFFF
  };
  // clang-format on

  // Answers what is wrong with the options, or an empty text. Options that are right are set in any case.
  std::u16string setOptions(std::u16string_view);
  std::u16string getOptions() const;

  // The only test that a connection without a trace has to make.
  bool isOn(uint32_t mask) const { return flags_.load(std::memory_order_relaxed) & mask; }

  // Both functions write a line if one of the flags in `mask` is on. `message` is one of the numbers line_... in
  // messages.h.
  template <class... Values>
  void traceFormat(uint32_t mask, std::u16string_view format, const Values&... values) {
    if (isOn(mask)) write(format_text(format, shown(values)...));
  }
  template <class... Values>
  void traceMessage(uint32_t mask, int message, const Values&... values) {
    if (isOn(mask)) write(format_message(message, shown(values)...));
  }
  void hexDump(uint32_t mask, std::span<const uint8_t>);

 private:
  static auto shown(const auto& value) {  // a text may come from the peer
    if constexpr (std::is_convertible_v<decltype(value), std::u16string_view>) return without_controls(value);
    else return value;
  }

  friend class SmiTraceScope;
  friend class SmiTraceBlock;
  void write(std::u16string_view line);

  std::atomic<uint32_t> flags_{0};
  std::atomic<int> depth_{0};  // how far lines are indented, in steps
  mutable std::mutex mutex_;   // guards the members below
  std::u16string options_;
  FileDescriptor log_;
};

// Indents what is traced until the end of the scope.
class SmiTraceScope {
 public:
  SmiTraceScope(SMI_TRACE& trace, uint32_t mask) : trace_(trace), steps_(trace.isOn(mask)) { trace_.depth_ += steps_; }
  ~SmiTraceScope() { trace_.depth_ -= steps_; }
  SmiTraceScope(const SmiTraceScope&) = delete;
  SmiTraceScope& operator=(const SmiTraceScope&) = delete;

 private:
  SMI_TRACE& trace_;
  const int steps_;  // 1, or 0 if such lines aren't wanted
};

// Traces the values of a message: a line that says what they belong to, and below it the values, indented.
class SmiTraceBlock {
 public:
  template <class... Values>
  SmiTraceBlock(SMI_TRACE& trace, std::u16string_view heading, const Values&... values)
      : trace_(trace), step_(trace.isOn(SMI_TRACE::dump_args)) {
    trace_.depth_ += step_;
    trace_.traceFormat(SMI_TRACE::dump_args, heading, values...);
    trace_.depth_ += step_;
  }
  ~SmiTraceBlock() { end(); }
  SmiTraceBlock(const SmiTraceBlock&) = delete;
  SmiTraceBlock& operator=(const SmiTraceBlock&) = delete;
  // Ends the block early; the destructor then does nothing more. The heading is indented by one step, and the values by
  // two.
  void end() { trace_.depth_ -= 2 * std::exchange(step_, 0); }

 private:
  SMI_TRACE& trace_;
  int step_;
};

}  // namespace kx

// A session's trace file, and the functions by which other parts of the runtime write into it. These parts are called
// its sources. They all write on slow paths, so a session that isn't traced pays nothing in the interpreter's loop.
#pragma once
#include <initializer_list>
#include <string_view>
#include <vector>

#include "platform/file/descriptor.h"
#include "platform/trace/levels.h"
#include "runtime/model/session.h"
#include "runtime/trace/format.h"

namespace kx {

// This flag is set while routines are traced, and sends every call of a script to the interpreter's slow path. It is
// the next bit after those of the enumeration Attention.
constexpr auto attention_routines = Attention(8);

constexpr uint32_t activity_bit(Activity kind) { return 1u << uint32_t(kind); }

// Writes a trace file: appends to it through a buffer, and can replace its header. After a failure it drops what it is
// given.
class TraceOutput {
 public:
  explicit TraceOutput(FileDescriptor file) : file_(std::move(file)) {}
  ~TraceOutput() { close(); }
  TraceOutput(const TraceOutput&) = delete;
  TraceOutput& operator=(const TraceOutput&) = delete;

  void put(const void* bytes, size_t size);
  void put_text(std::u16string_view text);  // its length, then its units
  void put_header(const TraceHeader&);      // goes to the beginning of the file, past the buffer
  void flush();
  bool close();
  uint64_t position() const { return written_ + used_; }
  bool failed() const { return failed_; }

 private:
  void write_at(uint64_t offset, const void* bytes, size_t size);

  FileDescriptor file_;
  bool failed_ = false;
  uint64_t written_ = sizeof(TraceHeader);  // the file's length without what is in the buffer
  size_t used_ = 0;                         // bytes of the buffer
  char buffer_[1 << 16];
};

// A session's trace from its opening to its closing.
struct TraceState {
  explicit TraceState(FileDescriptor file) : output(std::move(file)) {}

  bool active = false;                              // between tracebegin and traceend
  uint32_t enabled = activity_bit(Activity::user);  // the kinds that the script wants traced, a bit for each
  uint32_t wanted = 0;                              // `enabled` while the trace is active, else 0
  bool must_report_lines = false;  // the script that has called tracebegin is still to get hooks for its lines
  uint64_t stretch = 0;            // the number of the last tracebegin; each tracebegin in the process has another one
  TraceHeader header;
  uint64_t largest = 0xF000'0000;  // bytes. Offsets have 32 bits, and the tables need room after the records.

  // A running script. If it began before the trace, only its lines are traced, and `type` is root_class.
  struct Call {
    const Frame* frame = nullptr;
    uint32_t type = 0;
    uint32_t slot = 0;
    uint32_t object = 0;  // its trace_identity
    uint16_t line = 0;    // the last line that was written
  };
  std::vector<Call> calls;
  TraceOutput output;
};

TraceResult ob_open_trace(ObThis*, std::u16string_view file, uint32_t timer);
TraceResult ob_close_trace(ObThis*);
TraceResult ob_begin_trace(ObThis*, std::u16string_view title);
TraceResult ob_end_trace(ObThis*);  // closes the trace, too, when what was written doesn't fit on the disk
// Choose what the next tracebegin starts to write; they fail while a trace is active. Numbers that are no Activity
// change nothing.
TraceResult ob_enable_event_trace(ObThis*, uint32_t kind);
TraceResult ob_disable_event_trace(ObThis*, uint32_t kind);

// Writes a record without asking whether it is wanted. A failure closes the trace.
TraceResult ob_trace_event(ObThis*, Activity, TraceCategory, std::initializer_list<uint32_t> words = {},
                           std::u16string_view text = {});

// ---- For the sources

inline bool is_traced(const ObThis* s, Activity kind) { return s->trace && s->trace->wanted & activity_bit(kind); }
inline bool debugs_objects(const ObThis* s) {
  return s->debug_trace.on(debug_objects) || s->debug_trace.on(debug_object_lists);
}
inline bool traces_objects(const ObThis* s) {
  return is_traced(s, Activity::create) || is_traced(s, Activity::destroy) || debugs_objects(s);
}
// The number by which a trace names an object: its address, without the last four bits as they are always 0, and cut to
// 32 bits.
inline uint32_t trace_identity(const OB_OBJECT_BASE* object) {
  return uint32_t(reinterpret_cast<uintptr_t>(object) / 16);
}

constexpr uint32_t no_object = 0;  // in place of a trace_identity

// A class has a target for each of its slots.
inline uint32_t slot_number(const CallTarget& target) { return uint32_t(&target - target.type->targets.data()); }

// Writes the entry of an activity when the span is made, and the exit at the end of the scope, unless tracing has ended
// meanwhile.
class TraceSpan {
 public:
  // `a`, `b` and `c` are what the record says. Of a routine: class, slot, object. Of an object: class, object. Of SQL:
  // the statement's code. Of the collector: nothing.
  TraceSpan(ObThis* s, Activity kind, uint32_t a = 0, uint32_t b = 0, uint32_t c = 0) {
    if (is_traced(s, kind)) [[unlikely]]
      enter(s, kind, a, b, c);
  }
  TraceSpan(Activity kind, const OB_OBJECT_BASE& object) {
    if (debugs_objects(object.session)) [[unlikely]]
      name_object(kind, object);
    if (is_traced(object.session, kind)) [[unlikely]]
      enter(object.session, kind, object.getClassInfo()->handle(), trace_identity(&object), /*c=*/0);
  }
  TraceSpan(ObThis* s, const CallTarget& target, const OB_OBJECT_BASE* object) {
    if (is_traced(s, Activity::routine)) [[unlikely]]
      enter(s, Activity::routine, target.type->handle(), slot_number(target), trace_identity(object));
  }
  ~TraceSpan() {
    if (session_) [[unlikely]]
      leave();
  }
  TraceSpan(const TraceSpan&) = delete;
  TraceSpan& operator=(const TraceSpan&) = delete;

 private:
  static void name_object(Activity, const OB_OBJECT_BASE&);
  void enter(ObThis*, Activity, uint32_t a, uint32_t b, uint32_t c);
  void leave();
  void write(TraceCategory);

  ObThis* session_ = nullptr;  // null: nothing was written, and nothing below is set
  uint64_t stretch_;           // TraceState::stretch at the entry
  Activity kind_;
  uint32_t words_[3];  // a, b, c
};

// The interpreter calls these for the script in the session's innermost frame, while attention_routines is set.
void trace_script_begins(ObThis*, const CallTarget&, const OB_OBJECT_BASE*);
void trace_script_ends(ObThis*);
void trace_script_line(ObThis*, uint16_t line);

inline void trace_error(ObThis* s, int16_t number, std::u16string_view text) {
  if (is_traced(s, Activity::error))
    ob_trace_event(s, Activity::error, TraceCategory::atomic, {uint32_t(number)}, text);
}

}  // namespace kx

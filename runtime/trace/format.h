// The trace file: a header, activity records, the groups that the records refer to, and the application's libraries.
// docs/tracing.md has the layout.
#pragma once
#include <bit>
#include <cstdint>

namespace kx {

// The values of the enumeration errorreturn that tracing and profiling answer.
enum class TraceResult : uint16_t {
  success = 1,
  started = 2,
  not_started = 3,
  close_error = 4,
  open_error = 5,
  read_error = 6,
  write_error = 7,
  not_open = 8,
  already_open = 9,
  no_more_nodes = 10,
  invalid_format = 11,
  no_model = 12,
  model_exists = 13,
  general_error = 14,
  file_not_set = 15,
  no_event = 16,
  wrong_prototype = 17,
  no_libraries = 25
};

// What a record tells of. `begin` stands for tracebegin as well as traceend, and `collect` for a run of the collector.
enum class Activity : uint8_t { routine = 1, line, pcode, esql, create, destroy, user, error, begin, collect };
enum class TraceCategory : uint8_t { entry = 1, exit, atomic };
enum TraceTimer : uint32_t { OB_TIMER_NONE = 1, OB_TIMER_CLOCK, OB_TIMER_PROCESS, OB_TIMER_THREAD };

// Between tracebegin and traceend, a trace has a routine that doesn't exist: all calls lie within it, so that they make
// one tree.
constexpr uint32_t root_class = 0xFFFFFFFF;
constexpr uint32_t root_routine = 0xFFFF;

struct TraceHeader {
  char16_t magic[32] = u"KXTRACE";
  char16_t version[32] = u"INTEL 01 238";  // the same in all files; a reader refuses any other
  char16_t application[32] = {};           // a long name has no terminator
  uint32_t platform = 0;
  uint32_t group_table = 0;   // an offset; this and the next four numbers are 0 until the trace is closed
  uint32_t library_list = 0;  // an offset
  uint32_t libraries = 0;
  uint32_t groups = 0;
  uint32_t group_slots = 0;  // the length of the session's table of groups, with its empty slots
  uint64_t ticks_per_second = 0;
  int64_t skew = 0;  // ticks that were spent on tracing, and are left out of all times
  uint32_t timer = OB_TIMER_NONE;
  uint32_t activities = 0;  // how many records there are
  uint32_t reserved[6] = {};
};
static_assert(sizeof(TraceHeader) == 264 && std::endian::native == std::endian::little);

}  // namespace kx

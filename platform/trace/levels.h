// What the debug trace can write down: the numbers by which people switch it on (docs/tracing.md).
#pragma once

namespace kx {

enum DebugLevel : int {
  debug_faults = 0,
  debug_object_lists = 23,
  debug_objects = 25,
  debug_groups = 27,
  debug_reading = 29,
  debug_calls = 30,
  debug_lines = 31,
  debug_end = 32,  // of an application after an error
  debug_requests = 38,
  debug_what_to_compile = 52,
  debug_entries = 53,
  debug_sources = 56,
  debug_build_times = 91,
  debug_marks = 110,
  debug_collector = 111,
};

}  // namespace kx

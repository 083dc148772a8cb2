// What the debug trace can write down: the numbers by which people switch it on (docs/tracing.md).
#pragma once

namespace kx {

enum DebugLevel : int {
  debug_faults = 0,            // errors that people are shown, and other failures
  debug_object_lists = 23,     // each object that joins or leaves the list of its class's group
  debug_objects = 25,          // each object that is made or ends
  debug_groups = 27,           // compiled objects (groups) that are loaded, shared with another session, or given up
  debug_reading = 29,          // what the bytes of each such object are: code, names, constants ...
  debug_calls = 30,            // calls of scripts
  debug_lines = 31,            // lines of scripts that run
  debug_end = 32,              // how an application ends after an error
  debug_requests = 38,         // the queue of work for a session
  debug_what_to_compile = 52,  // for each object whether it has to be compiled, and why
  debug_entries = 53,          // the objects that are looked at to find that out
  debug_sources = 56,          // into how many pieces each source falls
  debug_build_times = 91,      // when each step of a build begins
  debug_marks = 110,           // objects that the collector finds in use
  debug_collector = 111,       // objects and groups that the collector finds unused
};

}  // namespace kx

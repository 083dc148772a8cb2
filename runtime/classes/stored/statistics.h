// What the bytes of a compiled group are for: a table in the debug trace, for those who wonder why a group is large or
// slow to read.
#pragma once
#include <array>
#include <cstdint>
#include <string>
#include <vector>

#include "runtime/classes/groups.h"

namespace kx {

// The parts of a group's bytes, in the order of the table.
enum class GroupPart : uint8_t {
  group,
  global_symbols,
  constants,
  symbols,
  types,
  classes,
  vtables,
  images,
  routines,
  code,
  event_lookup,
  count
};

// How often each part has been read, and how many bytes that were.
struct ReadStatistics {
  struct Part {
    uint32_t count = 0;
    uint64_t bytes = 0;
  };
  std::array<Part, size_t(GroupPart::count)> parts;
  uint64_t bytes = 0;  // of all parts

  void add(GroupPart part, uint64_t size) {
    ++parts[size_t(part)].count;
    parts[size_t(part)].bytes += size;
    bytes += size;
  }
  std::vector<std::u16string> lines() const;  // of the table
};

// The same as in groups.h, and counts what it reads in `statistics`, unless that is null.
GroupResult ob_read_group(const Library&, std::u16string_view entry, SessionMode, ReadStatistics* statistics);

}  // namespace kx

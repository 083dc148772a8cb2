// Reads a trace file, in memory that doesn't depend on its length. Nothing in it is trusted.
#pragma once
#include <cstdio>
#include <string>
#include <vector>

#include "runtime/trace/format.h"

namespace kx::inspect {

struct TraceActivity {
  Activity kind = Activity::routine;
  TraceCategory category = TraceCategory::atomic;
  int64_t time = 0;
  // Routine: class, slot, object. Creation and destruction: class, object. Else a line, a statement's code or a value.
  uint32_t words[3] = {};
  std::u16string text;
};

struct TraceGroup {
  uint16_t id = 0;
  uint32_t edit_time = 0;
  std::u16string name;
};

size_t word_count(Activity);
bool has_text(const TraceActivity&);

class TraceFile {
 public:
  TraceFile() = default;
  ~TraceFile() { close(); }
  TraceFile(const TraceFile&) = delete;
  TraceFile& operator=(const TraceFile&) = delete;

  TraceResult open(const std::string& path);  // only one that was closed, and whose tables are whole
  // Whatever has a header; the tables are read as far as they go.
  TraceResult open_unchecked(const std::string& path);
  void close();
  bool is_open() const { return file_ >= 0; }

  void rewind();
  bool next(TraceActivity&);                 // false at the end, or at something that is no record
  bool damaged() const { return damaged_; }  // there was such a thing

  // These stay when it is closed.
  const TraceHeader& header() const { return header_; }
  const std::vector<TraceGroup>& groups() const { return groups_; }
  const std::vector<std::u16string>& libraries() const { return libraries_; }
  bool has_whole_tables() const { return whole_tables_; }

 private:
  void limit_to(uint64_t from, uint64_t to);
  uint64_t left() const { return end_ - filled_to_ + (filled_ - used_); }
  bool fill(size_t least);
  bool read(void* to, size_t size);
  bool read_text(std::u16string&);
  bool read_tables();

  int file_ = -1;
  // Places in the file:
  uint64_t size_ = 0;
  uint64_t filled_to_ = 0;
  uint64_t end_ = 0;  // of the part that is read
  std::vector<uint8_t> buffer_;
  size_t used_ = 0;
  size_t filled_ = 0;
  bool damaged_ = false;
  bool whole_tables_ = false;
  TraceHeader header_;
  std::vector<TraceGroup> groups_;
  std::vector<std::u16string> libraries_;
};

// A text field of the header.
std::u16string_view header_text(const char16_t (&field)[32]);

std::u16string activity_text(const TraceActivity&);  // for the debug trace

// A listing for people, of all that can be read.
TraceResult dump_trace(TraceFile&, std::FILE* to);

}  // namespace kx::inspect

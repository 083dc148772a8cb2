// Reads a trace file. The memory that this takes doesn't depend on the file's length. The reader trusts nothing in the
// file.
#pragma once
#include <cstdio>
#include <string>
#include <vector>

#include "runtime/trace/format.h"

namespace kx::inspect {

// A record of the trace: something that began, ended or happened at a time.
struct TraceActivity {
  Activity kind = Activity::routine;
  TraceCategory category = TraceCategory::atomic;
  int64_t time = 0;  // in ticks; the header says how many ticks a second has; 0 in a trace without times
  // The meaning of the words depends on the kind. For a routine, they are its class, slot and object. For a creation or
  // destruction, they are the class and the object. For other kinds, the first word is the line, the code of an SQL
  // statement, or the value that a script has given.
  uint32_t words[3] = {};
  std::u16string text;
};

// A group of the traced application. A class in an activity has only the id of its group, in its low 16 bits; a table
// after the activities has the names.
struct TraceGroup {
  uint16_t id = 0;
  uint32_t edit_time = 0;  // when its source was last changed, in seconds since 1970
  std::u16string name;
};

size_t word_count(Activity);  // how many of the words a record of that kind has
bool has_text(const TraceActivity&);

class TraceFile {
 public:
  TraceFile() = default;
  ~TraceFile() { close(); }
  TraceFile(const TraceFile&) = delete;
  TraceFile& operator=(const TraceFile&) = delete;

  // Opens a trace that was closed in order. A trace that was cut short, or has another version, is refused.
  TraceResult open(const std::string& path);
  // Opens whatever is long enough for a header, and reads its tables as far as they go.
  TraceResult open_unchecked(const std::string& path);
  void close();
  bool is_open() const { return file_ >= 0; }

  void rewind();
  bool next(TraceActivity&);                 // false at the end, or at something that is no record
  bool damaged() const { return damaged_; }  // whether next() has come to something that is no record

  // The header and the tables stay here when the file is closed.
  const TraceHeader& header() const { return header_; }
  const std::vector<TraceGroup>& groups() const { return groups_; }
  const std::vector<std::u16string>& libraries() const { return libraries_; }
  bool has_whole_tables() const { return whole_tables_; }

 private:
  void limit_to(uint64_t from, uint64_t to);  // reads only this part of the file from now on
  // The bytes that are still to be read: those in the file, and those in the buffer.
  uint64_t left() const { return end_ - filled_to_ + (filled_ - used_); }
  bool fill(size_t least);
  bool read(void* to, size_t size);
  bool read_text(std::u16string&);
  bool read_tables();

  int file_ = -1;  // the descriptor
  uint64_t size_ = 0;
  uint64_t filled_to_ = 0;  // up to this place of the file, its bytes have come into the buffer
  uint64_t end_ = 0;        // where the part ends that is read now
  std::vector<uint8_t> buffer_;
  size_t used_ = 0;    // how many bytes of the buffer were read
  size_t filled_ = 0;  // how many bytes the buffer has
  bool damaged_ = false;
  bool whole_tables_ = false;
  TraceHeader header_;
  std::vector<TraceGroup> groups_;
  std::vector<std::u16string> libraries_;
};

// A text field of the header.
std::u16string_view header_text(const char16_t (&field)[32]);

// ---- dump.cpp

std::u16string activity_text(const TraceActivity&);  // for the debug trace

// A listing for people, of all that can be read.
TraceResult dump_trace(TraceFile&, std::FILE* to);

}  // namespace kx::inspect

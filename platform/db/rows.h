// Rows that are kept for later: in memory, and beyond a few megabytes in a temporary file without a name.
#pragma once
#include "platform/db/db.h"

namespace kx::db {

// Rows are added at the end and read from any place on. A place is the number of bytes in front of the row.
class KeptRows {
 public:
  KeptRows() = default;
  KeptRows(const KeptRows&) = delete;
  KeptRows& operator=(const KeptRows&) = delete;
  ~KeptRows();

  uint64_t add(std::span<const Value> row);  // answers its place
  void go_to(uint64_t place) { next_ = place; }
  bool at_end() const { return next_ == in_file_ + latest_.size(); }
  // Reads a row, whose values live until the next one is read. False when the file fails.
  bool next(std::vector<Value>& row);
  static constexpr const char16_t* unreadable = u"Rows that were kept in a temporary file can't be read";

 private:
  void spill();  // moves `latest_` to the end of the file
  bool read(void* to, size_t size);
  bool read_value(Value& value, std::u16string& buffer);

  std::string latest_;  // the rows after those in the file
  int file_ = -1;
  bool no_file_ = false;  // the file can't be made or is full, so the rows stay in memory
  uint64_t in_file_ = 0;  // how many bytes the file has
  uint64_t next_ = 0;     // the place of the row that is read next
  std::string window_;    // the piece of the file that was read last, which begins at `window_at_`
  uint64_t window_at_ = 0;
  std::vector<std::u16string> buffers_;  // the texts and blobs of the row that was read last
};

}  // namespace kx::db

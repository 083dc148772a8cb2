// The blobs that stores exchange: a mark, a version, the contents, and a checksum of all that. Numbers are
// little-endian; values begin with a byte that tells their kind.
#pragma once
#include <vector>

#include "features/ravelin/rows/item.h"

namespace kx::ravelin {

using Bytes = std::vector<uint8_t>;  // owns its bytes, while db::Bytes refers to those of another
enum class BlobKind : uint8_t {
  state = 'S',    // a whole store
  changes = 'C',  // what was changed in a store
  cookie = 'K'    // which changes of other stores a store has already
};

// Writes one part after the other. finish() adds the checksum.
class BlobWriter {
 public:
  explicit BlobWriter(BlobKind);
  void number(uint64_t, size_t bytes);
  void text(Text);
  void value(const Value&);
  Bytes finish();

 private:
  void raw(const void*, size_t);
  std::string bytes_;
};

// Thrown when a blob isn't as it must be.
struct DamagedBlob {};

// Reads the parts in the order in which they were written.
class BlobReader {
 public:
  BlobReader(db::Bytes, BlobKind);
  bool is_older() const { return is_older_; }  // in the form of the version before
  uint64_t number(size_t bytes);
  size_t count(size_t least_bytes_each);  // how many things follow, each of at least so many bytes
  std::u16string text();
  Value value();  // lives until the next one is read
  Value value(const ItemType&);
  void finish() const;       // expects that nothing is left
  static void expect(bool);  // throws DamagedBlob if this isn't true

 private:
  db::Bytes take(size_t);
  db::Bytes rest_;  // what hasn't been read yet
  bool is_older_ = false;
  std::u16string text_;  // the text to which the last value refers
};

void seal(Bytes&);  // adds the checksum, as BlobWriter::finish does

// "KXBLOB" and two digits for each byte.
std::u16string FN_ZQBlobToText(db::Bytes);
std::optional<Bytes> FN_ZQDecodeTextBlob(Text);

}  // namespace kx::ravelin

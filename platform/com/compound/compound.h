// Compound files: a tree of storages and streams in one file. A file is checked as a whole when it is opened, and
// written as a whole when it has changed. Streams stay on the disk until somebody writes to them.
//
// An error of the system is thrown as a std::system_error, and a file that isn't in order throws a DamagedFile.
#pragma once
#include <array>
#include <cstdint>
#include <map>
#include <memory>
#include <span>
#include <stdexcept>
#include <string>
#include <vector>

#include "platform/file/descriptor.h"
#include "platform/file/shared_file.h"

namespace kx::com {

struct DamagedFile : std::runtime_error {
  using runtime_error::runtime_error;
};

// Where the streams of a file that was read lie: the open file, or its bytes.
class Source {
 public:
  explicit Source(FileDescriptor file) : size(file_size(file.get())), file_(std::move(file)) {}
  explicit Source(std::vector<std::byte> bytes) : size(bytes.size()), bytes_(std::move(bytes)) {}
  void read(uint64_t at, std::span<std::byte> into) const;  // fills `into`
  void load();  // takes all bytes into memory, before the file is overwritten
  const uint64_t size;

 private:
  FileDescriptor file_;
  std::vector<std::byte> bytes_;
};

// The bytes of a stream. Copies are independent.
class StreamData {
 public:
  static constexpr uint64_t longest = 0x7FFFFFFF;
  // A run of bytes: where it ends in the stream and where it begins in the source.
  struct Extent {
    uint64_t end;
    uint64_t at;
  };

  StreamData() = default;
  StreamData(std::shared_ptr<const Source> source, std::vector<Extent> extents)
      : source_(std::move(source)), extents_(std::move(extents)) {}

  uint64_t size() const { return extents_.empty() ? bytes_.size() : extents_.back().end; }
  size_t read(uint64_t at, std::span<std::byte> into) const;  // answers how many bytes; fewer at the end
  void write(uint64_t at, std::span<const std::byte>);        // a gap is filled with zeros
  void resize(uint64_t size);

 private:
  std::shared_ptr<const Source> source_;
  std::vector<Extent> extents_;   // where the bytes lie in the source; empty: they are in `bytes_`
  std::vector<std::byte> bytes_;  // the whole stream, after its first change
};

// Shorter names come first; names of one length are compared without regard to case. The file also has the members of a
// storage in this order.
struct MemberOrder {
  using is_transparent = void;
  bool operator()(std::u16string_view a, std::u16string_view b) const;
};
bool is_member_name(std::u16string_view);  // 1 to 31 UTF-16 units, without / \ : !

// A storage or a stream.
struct Element {
  static constexpr uint32_t deepest = 256;  // storages within each other

  bool is_storage = true;
  std::array<uint8_t, 16> class_id{};
  uint32_t state_bits = 0;  // they mean something to the program that made the file; we only keep them
  uint64_t created = 0;     // in 100 ns since 1601
  uint64_t modified = 0;    // likewise
  std::map<std::u16string, std::shared_ptr<Element>, MemberOrder> members;
  StreamData data;

  uint32_t depth = 0;    // in how many storages it lies
  bool in_use = false;   // somebody has the element open, so nobody else may open it
  bool removed = false;  // it was taken out of its tree, while somebody may still have it open

  std::shared_ptr<Element> find(std::u16string_view name) const;
  // False for a wrong name, one that is taken, or a tree that would become too deep.
  bool add(std::u16string_view name, const std::shared_ptr<Element>&);
  bool remove(std::u16string_view name);
  std::shared_ptr<Element> copy() const;
  bool contains(const Element&) const;  // true for the element itself, too
};

bool has_signature(const Source&);  // whether it begins like a compound file
std::shared_ptr<Element> read_compound(std::shared_ptr<const Source>);
std::vector<std::byte> compound_bytes(const Element& root);
void write_compound(const Element& root, int file);

// A tree of elements and, if there is one, the file to which it is written back.
class Document {
 public:
  explicit Document(std::shared_ptr<Element> root = std::make_shared<Element>()) : root(std::move(root)) {}
  ~Document();  // flushes

  // Null when the file exists, but isn't a compound file. With `use.create`, a missing file is made.
  static std::shared_ptr<Document> open(const std::string& path, FileUse use);
  // Makes a new file, in place of an old one unless somebody has that open. Nobody else can open the new file as long
  // as the document lives.
  static std::shared_ptr<Document> create(const std::string& path, std::shared_ptr<Element> root);

  // Replaces the file if something has changed. Throws if somebody else has replaced the file meanwhile.
  void flush();

  const std::shared_ptr<Element> root;
  bool changed = false;  // to be set by whoever changes the tree

 private:
  FileDescriptor replace_file();

  std::string path_;
  FileUse use_;                     // what others may do with the file while the document is open
  FileDescriptor claim_;            // the open file; as long as it is open, others are bound by `use_`
  std::shared_ptr<Source> source_;  // has the bytes of unchanged streams
};

}  // namespace kx::com

// Library files (.kxl, .kxd, executables): named entries in one container. Whoever opens a library sees one whole state
// of it, even while another program writes it, and after a writer was killed or the disk was full.
#pragma once
#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

namespace kx {

enum class LibraryStatus {
  ok,
  failed,
  exists,  // the file exists already, so it can't be created
  damaged,
  busy,           // another program is writing it
  too_many_open,  // the process or the system has no file descriptor left
  missing
};

struct LibraryError : std::runtime_error {
  LibraryError(LibraryStatus why, const std::string& text) : std::runtime_error(text), status(why) {}
  LibraryStatus status;
};

struct LibraryEntry {
  std::u16string_view name;  // valid while the library is open, as the comment is
  std::u16string_view comment;
  int64_t time = 0;  // last change, in seconds since 1970 (UTC)
  uint64_t length = 0;
};

struct LibraryData {
  std::span<const std::byte> bytes;      // aligned to 16 bytes
  std::unique_ptr<std::byte[]> storage;  // null when the bytes are part of the program
};

class LibraryFile;
class LibraryOutput;

// An open library, used by one thread at a time. Names are found without regard to letter case. Functions that can't
// read or write throw a LibraryError that says why.
class Library {
 public:
  enum Mode { read_only, read_write };

  // Opening for writing waits up to ten seconds for another writer. `path` is in UTF-8.
  explicit Library(const std::string& path, Mode mode = read_only);
  explicit Library(std::span<const std::byte> image);  // the bytes of a whole library, which must outlive this object
  ~Library();                                          // changes that were not committed are dropped
  Library(const Library&) = delete;
  Library& operator=(const Library&) = delete;

  // Makes a new, empty library. With `host`, the new file is a copy of that file with the library at its end.
  static void create(const std::string& path, std::u16string_view comment = {}, const std::string& host = {});

  const LibraryEntry* find(std::u16string_view name) const;  // valid until the next change; null when missing
  LibraryData read(std::u16string_view name) const;
  std::vector<LibraryEntry> entries() const;  // in the order of their names
  const std::u16string& comment() const;
  const std::string& path() const { return path_; }

  // Changes. This object sees them at once, and everybody else sees them after commit().
  void write(std::u16string_view name, std::span<const std::byte> data, std::u16string_view comment = {},
             int64_t time = 0);                                           // time 0: now
  bool remove(std::u16string_view name);                                  // false when there is no such entry
  void copy(const Library& from, std::span<const std::u16string> names);  // copies comments and times, too
  void commit();  // all changes or none; then the library is closed and others may write

  // For reading or writing an entry in pieces, one entry at a time. What was written counts once the entry is closed.
  LibraryStatus open_entry(std::u16string_view name, Mode mode, std::u16string_view comment = {});
  size_t read_entry(std::span<std::byte> buffer);
  size_t write_entry(std::span<const std::byte> data);
  void close_entry();

 private:
  struct Item;
  struct Contents;
  struct Current;
  Library(const std::string& path, std::unique_ptr<LibraryFile> file, bool writing);
  static std::shared_ptr<Contents> load(const LibraryFile& file, const std::string& path);
  Item* lookup(std::u16string_view name) const;
  void start_change();
  std::vector<const Item*> sorted() const;
  // Writes the data of all entries, or only those that aren't in the file yet. Answers the directory for the new state.
  std::vector<std::byte> save(LibraryOutput& out, bool all) const;
  bool wasteful() const;  // so much of the file is dead data that a new one is worth it

  std::string path_;
  bool writing_ = false;
  bool changed_ = false;
  std::unique_ptr<LibraryFile> file_;
  std::shared_ptr<Contents> contents_;  // shared by all who read the same state of the file; null after commit()
  std::unique_ptr<Current> current_;    // the entry that is being read or written in pieces
};

// Makes a library that is part of the program known: opening `name` (without a directory) gives this image.
void publish_library(const std::string& name, std::span<const std::byte> image);

// Deletes a library file; false when there is none or the file is no library.
bool delete_library(const std::string& path);

}  // namespace kx

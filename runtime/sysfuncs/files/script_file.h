// A file that a script has open: its encoding, its position, and reading and writing from there. What the system can't
// do throws a std::system_error.
#pragma once
#include <optional>
#include <string>
#include <vector>

#include "platform/file/descriptor.h"
#include "platform/text/text.h"

namespace kx {

class WriteTurn;

// ---- Texts as files have them

// The bytes at the beginning of a file that tell its encoding; none for ANSI. Below they are called its mark.
std::string_view mark_of(Encoding);
inline bool is_wide(Encoding encoding) { return encoding == Encoding::utf16le || encoding == Encoding::utf16be; }
Encoding detect_encoding(const FileDescriptor&);  // by the file's mark

// Bytes without a character in their encoding become U+FFFD instead of ending the text.
std::u16string text_of_bytes(std::string_view bytes, Encoding);
bool is_text(std::string_view bytes, Encoding);  // whether all bytes stand for characters
// The bytes up to the last complete character: the end may have cut one in two.
std::string_view whole_characters(std::string_view bytes, Encoding);
// The bytes of the first `count` characters.
std::string_view first_characters(std::string_view bytes, Encoding, size_t count);
// As many whole characters as fit into `most` bytes. Nothing when the text has a character that the encoding lacks.
std::optional<std::string> bytes_of_text(std::u16string_view text, Encoding, size_t most);

// ---- The file

class ScriptFile {
 public:
  // A script reads and writes a file line by line, as a stream of bytes, or as a text whose lines don't matter.
  enum Mode : uint16_t { line_mode, stream_mode, text_mode };
  enum Lock : uint16_t { lock_read_write, lock_read, lock_write, shared };
  enum Origin : uint16_t { from_beginning, from_current, from_end };
  // How a script wants a file opened. Scripts can give any numbers, so `exist` looks at them first.
  struct Choices {
    uint16_t mode = line_mode;        // a Mode
    uint16_t write = 0;               // 0: only reads, 1: only writes
    uint16_t lock = lock_read_write;  // a Lock: what others may not do while the file is open
    uint16_t replace = 0;             // 0: writes at the end of the file, 1: empties the file first
    // None: the encoding that the file's mark tells. A file whose mark tells another encoding can't be opened.
    std::optional<Encoding> encoding;

    // Whether each number stands for something.
    bool exist() const { return mode <= text_mode && write <= 1 && lock <= shared && replace <= 1; }
  };

  bool open(const std::string& path, const Choices&);
  bool flush() const;  // false: something that was written hasn't arrived

  // The new position, or -1. Except in stream mode, positions count from after the mark.
  int64_t seek(int64_t distance, uint16_t origin);
  void skip_mark();  // moves from the file's beginning to after its mark
  bool at_end() const { return position >= size(); }
  std::string peek(size_t most) const;  // up to `most` bytes from the position on, which stays where it is
  // The next line without its end (CR LF, CR or LF); nothing at the end of the file. Of a line with more than `enough`
  // bytes, maybe only a part is read, with at least `enough` bytes. The answer is valid until the next call.
  std::optional<std::string_view> next_line(size_t enough);
  // At the beginning of the file, both functions write the mark first, except for a blob in stream mode. In line mode,
  // a text gets its line end.
  void write_text(std::string text);  // already in the file's encoding
  void write_blob(std::string_view bytes);

  Mode mode = line_mode;
  bool writes = false;
  Encoding encoding = Encoding::ansi;
  int64_t position = 0;  // where the next reading or writing begins, in bytes from the file's beginning

 private:
  int64_t size() const { return int64_t(file_size(file_.get())); }
  void follow_end(bool);
  void find_end_anew() const;
  std::string_view ahead();
  std::optional<WriteTurn> turn_to_begin() const;
  bool begins_file();
  void write(std::string_view bytes);

  FileDescriptor file_;
  bool alone_ = false;      // nobody else may write into the file
  bool follows_ = false;    // what is written goes after all that others have written
  int64_t written_ = 0;     // the file's length, as far as this writer knows
  std::string buffer_;      // what was read ahead, for reading lines
  int64_t buffer_at_ = 0;   // where the buffer's bytes begin in the file,
  int64_t buffer_end_ = 0;  // and where they end
  std::string line_;        // a line that is longer than the buffer
};

}  // namespace kx

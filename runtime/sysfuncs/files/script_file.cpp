#include "runtime/sysfuncs/files/script_file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <system_error>
#include <tuple>

#include "platform/file/claims.h"
#include "platform/file/shared_file.h"
#include "platform/text/big_endian.h"
#include "platform/text/characters.h"

namespace kx {

// ---- Texts

namespace {

bool stands_for_utf8(Encoding encoding) {
  if (encoding == Encoding::ansi) return ansi_code_page() == "UTF-8";
  return encoding == Encoding::utf8;
}

// The largest length up to `most` that fits. All smaller lengths fit, too, so each step rules out half of the lengths
// that are left.
template <class Fits>
size_t longest(size_t most, Fits&& fits) {
  size_t known = 0;
  while (known < most) {
    const size_t middle = most - (most - known) / 2;
    if (fits(middle)) known = middle;
    else most = middle - 1;
  }
  return known;
}

}  // namespace

// The marks stand in the order of Encoding.
std::string_view mark_of(Encoding encoding) {
  constexpr std::string_view marks[] = {"", "\xFF\xFE", "\xEF\xBB\xBF", "\xFE\xFF"};
  return size_t(encoding) < std::size(marks) ? marks[size_t(encoding)] : "";
}

Encoding detect_encoding(const FileDescriptor& file) {
  std::string start(3, '\0');
  start.resize(read_at(file.get(), std::as_writable_bytes(std::span(start)), 0));
  for (const Encoding encoding : {Encoding::utf16le, Encoding::utf8, Encoding::utf16be}) {
    if (start.starts_with(mark_of(encoding))) return encoding;
  }
  return Encoding::ansi;
}

std::u16string text_of_bytes(std::string_view bytes, Encoding encoding) {
  if (stands_for_utf8(encoding)) return to_utf16(bytes);
  std::u16string text;
  if (!is_wide(encoding)) {
    // The conversion stops at a byte that stands for no character. The sign for what can't be read takes its place.
    for (;;) {
      size_t used = 0;
      text += from_ansi(bytes, &used);
      if (used >= bytes.size()) return text;
      text += u'\xFFFD';
      bytes.remove_prefix(used + 1);
    }
  }
  text.resize(bytes.size() / 2);
  std::copy_n(bytes.data(), text.size() * 2, reinterpret_cast<char*>(text.data()));
  if (encoding == Encoding::utf16be) {
    for (char16_t& c : text) c = from_big_endian(c);
  }
  return text;
}

bool is_text(std::string_view bytes, Encoding encoding) {
  if (is_wide(encoding)) return true;
  if (stands_for_utf8(encoding)) return is_utf8(bytes);
  size_t used = 0;
  from_ansi(bytes, &used);
  return used == bytes.size();
}

std::string_view whole_characters(std::string_view bytes, Encoding encoding) {
  constexpr size_t longest_character = 4;  // bytes
  if (is_wide(encoding)) return bytes.substr(0, bytes.size() / 2 * 2);
  size_t start = bytes.size();  // where the last character begins
  if (!stands_for_utf8(encoding)) {
    from_ansi(bytes, &start);  // stops at the first byte that begins no whole character
    // If more bytes are left than a character can lack, the text is damaged there rather than cut.
    const bool is_cut = start > 0 && bytes.size() - start < longest_character;
    return is_cut ? bytes.substr(0, start) : bytes;
  }
  while (start > 0 && bytes.size() - start < longest_character) {
    --start;
    const bool goes_on = (uint8_t(bytes[start]) & 0xC0) == 0x80;  // else the character begins here
    if (!goes_on) break;
  }
  if (!start) return bytes;
  const uint8_t lead = uint8_t(bytes[start]);  // tells how many bytes the character has
  size_t length = 1;
  if (lead >= 0xF0) length = 4;
  else if (lead >= 0xE0) length = 3;
  else if (lead >= 0xC0) length = 2;
  const bool is_cut = start + length > bytes.size();
  return is_cut ? bytes.substr(0, start) : bytes;
}

std::string_view first_characters(std::string_view bytes, Encoding encoding, size_t count) {
  if (is_wide(encoding)) return bytes.substr(0, count * 2);
  if (bytes.size() <= count) return bytes;
  const auto part = [&](size_t length) {
    return length == bytes.size() ? bytes : whole_characters(bytes.substr(0, length), encoding);
  };
  const auto fits = [&](size_t length) { return text_of_bytes(part(length), encoding).size() <= count; };
  return part(longest(bytes.size(), fits));
}

std::optional<std::string> bytes_of_text(std::u16string_view text, Encoding encoding, size_t most) {
  std::optional<std::string> all = encode(text, encoding);
  if (!all || all->size() <= most) return all;
  const auto part = [&](size_t length) {
    if (length && begins_pair(text[length - 1])) --length;
    return encode(text.substr(0, length), encoding).value_or("");
  };
  const auto fits = [&](size_t length) { return part(length).size() <= most; };
  return part(longest(std::min(text.size(), most), fits));
}

// ---- Opening, closing, positions

// Nothing if there is no file, or an empty one, which has no encoding yet. Whoever writes into a file may be unable to
// read it by the same descriptor. If the system allows only writing, nobody can see the mark, and the file counts as
// ANSI.
static std::optional<Encoding> encoding_at(const std::string& path) {
  const FileDescriptor reader(::open(path.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC));
  if (!reader && errno != ENOENT) return Encoding::ansi;
  if (!reader || !file_size(reader.get())) return {};
  return detect_encoding(reader);
}

bool ScriptFile::open(const std::string& path, const Choices& how) {
  mode = Mode(how.mode);
  writes = how.write;
  alone_ = how.lock == lock_read_write || how.lock == lock_write;
  std::optional<Encoding> found = encoding_at(path);  // on a network mount, reading later would disturb the writing
  file_ = open_shared(path, {.read = !writes,
                             .write = writes,
                             .create = writes,
                             .others_read = how.lock == lock_write || how.lock == shared,
                             .others_write = !alone_});
  if (!file_) return false;
  // Meanwhile another program may have begun the file, or put another one in its place.
  const bool is_readable = (::fcntl(file_.get(), F_GETFL) & O_ACCMODE) != O_WRONLY;
  if (size() && is_readable) found = detect_encoding(file_);
  else if (!found && size()) found = encoding_at(path);
  encoding = how.encoding.value_or(found.value_or(Encoding::ansi));
  if (found && encoding != *found && size()) return false;
  if (!writes) return true;
  if (how.replace) {
    const std::string_view mark = mode == stream_mode ? std::string_view() : mark_of(encoding);
    const std::optional<WriteTurn> turn = turn_to_begin();
    if (!size()) write_at(file_.get(), std::as_bytes(std::span(mark)), 0);
    else if (::ftruncate(file_.get(), off_t(mark.size())) != 0) return false;  // others go on after the mark
  }
  written_ = size();
  position = written_;
  follow_end(true);
  if (how.replace && follows_) find_end_anew();
  return true;
}

// While this is on, the system puts each write at the end that the file has at that moment. Other programs may have
// made the file longer or shorter since the last write, for instance when several write into a log, or when somebody
// puts an old log away.
void ScriptFile::follow_end(bool on) {
  if (!writes || follows_ == on) return;
  struct stat status;
  if (::fstat(file_.get(), &status) != 0 || !S_ISREG(status.st_mode)) return;
  int flags = ::fcntl(file_.get(), F_GETFL) & ~O_APPEND;
  if (on) flags |= O_APPEND;
  if (::fcntl(file_.get(), F_SETFL, flags) == 0) follows_ = on;
}

// A network mount of the desktop takes for the end where it has written last, or where the end was when the file was
// opened. It looks for the end anew once somebody has opened the file to read it.
void ScriptFile::find_end_anew() const {
  const std::string same = "/proc/self/fd/" + std::to_string(file_.get());
  FileDescriptor(::open(same.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC));
}

// Network disks report a failed write only when a descriptor is closed, so a copy of the descriptor is closed here.
bool ScriptFile::flush() const {
  if (!writes) return true;
  const int twin = ::fcntl(file_.get(), F_DUPFD_CLOEXEC, 0);
  if (twin >= 0) return ::close(twin) == 0;
  // There is no free descriptor for a copy.
  return ::fdatasync(file_.get()) == 0 || errno == EINVAL;  // devices have nothing to sync
}

int64_t ScriptFile::seek(int64_t distance, uint16_t origin) {
  if (origin > from_end) return -1;  // no such origin
  const int64_t mark = mode == stream_mode ? 0 : int64_t(mark_of(encoding).size());
  int64_t start = position;
  if (origin == from_beginning) start = mark;
  if (origin == from_end) start = size();
  int64_t target = 0;
  if (__builtin_add_overflow(start, distance, &target) || target < 0) return -1;
  position = target;
  const bool only_asks = origin == from_current && distance == 0;
  const bool goes_to_end = origin == from_end && distance == 0;
  const bool was_elsewhere = !follows_;
  if (!only_asks) follow_end(goes_to_end);
  if (was_elsewhere && follows_) find_end_anew();
  return target - mark;
}

void ScriptFile::skip_mark() {
  if (position != 0) return;
  const std::string_view mark = mark_of(encoding);
  if (!mark.empty() && peek(mark.size()) == mark) position = int64_t(mark.size());
}

// ---- Reading

std::string ScriptFile::peek(size_t most) const {
  const auto left = uint64_t(std::max<int64_t>(size() - position, 0));
  std::string bytes(size_t(std::min<uint64_t>(most, left)), '\0');
  bytes.resize(read_at(file_.get(), std::as_writable_bytes(std::span(bytes)), uint64_t(position)));
  return bytes;
}

// Some bytes from the position on: at least one unit (two bytes in wide encodings, else one), except at the end of the
// file.
std::string_view ScriptFile::ahead() {
  const int64_t unit = is_wide(encoding) ? 2 : 1;
  const bool is_in_buffer = position >= buffer_at_ && buffer_end_ - position >= unit;
  if (!is_in_buffer) {
    buffer_.resize(alone_ ? 64 * 1024 : 1024);  // where others write, too, the buffer serves for one line only
    buffer_at_ = position;
    buffer_end_ = position;  // in case reading fails
    buffer_end_ += int64_t(read_at(file_.get(), std::as_writable_bytes(std::span(buffer_)), uint64_t(position)));
  }
  return {buffer_.data() + (position - buffer_at_), size_t(buffer_end_ - position)};
}

namespace {

// The byte or, in wide encodings, the two bytes at the index `at`.
char16_t unit_at(std::string_view bytes, size_t at, Encoding encoding) {
  if (!is_wide(encoding)) return uint8_t(bytes[at]);
  const uint8_t first = uint8_t(bytes[at]);
  const uint8_t second = uint8_t(bytes[at + 1]);
  if (encoding == Encoding::utf16be) return char16_t(first << 8 | second);
  return char16_t(second << 8 | first);
}

// The index of the first CR or LF; without one, the end of the last whole unit.
size_t find_line_end(std::string_view bytes, Encoding encoding) {
  if (!is_wide(encoding)) {
    constexpr size_t step = 256;  // the search goes in steps: a file without any LF isn't searched far for each line
    for (size_t start = 0; start < bytes.size(); start += step) {
      const std::string_view part = bytes.substr(start, step);
      const size_t lf = part.find('\n');
      const size_t cr = part.substr(0, lf).find('\r');
      const size_t first = std::min(lf, cr);
      if (first != part.npos) return start + first;
    }
    return bytes.size();
  }
  size_t at = 0;
  for (; at + 1 < bytes.size(); at += 2) {
    const char16_t c = unit_at(bytes, at, encoding);
    if (c == u'\r' || c == u'\n') break;
  }
  return at;
}

}  // namespace

std::optional<std::string_view> ScriptFile::next_line(size_t enough) {
  if (!alone_) buffer_end_ = buffer_at_;  // others may have written since, so the buffer is emptied
  skip_mark();
  const size_t unit = is_wide(encoding) ? 2 : 1;
  line_.clear();
  while (line_.size() < enough) {
    std::string_view bytes = ahead();
    if (bytes.size() < unit) break;
    const size_t end = find_line_end(bytes, encoding);
    if (line_.empty() && end + 2 * unit <= bytes.size()) {  // the line and its end are in the buffer
      const bool pair = unit_at(bytes, end, encoding) == u'\r' && unit_at(bytes, end + unit, encoding) == u'\n';
      position += int64_t(end + (pair ? 2 * unit : unit));
      return bytes.substr(0, end);
    }

    // The line or its end may go on after the buffer, so its pieces are put together.
    line_.append(bytes.substr(0, end));
    position += int64_t(end);
    if (end + unit > bytes.size()) continue;
    position += int64_t(unit);
    if (unit_at(bytes, end, encoding) == u'\n') return line_;
    bytes = ahead();
    if (bytes.size() >= unit && unit_at(bytes, 0, encoding) == u'\n') position += int64_t(unit);
    return line_;
  }
  if (line_.empty()) return {};
  return line_;
}

// ---- Writing

// Several programs may begin a file at the same time, such as a log. The encoding's mark must stand at its front alone,
// so nobody writes between another one's look at the empty file and his first text. Later nobody waits: a program that
// has been stopped while it writes would hold up all others.
std::optional<WriteTurn> ScriptFile::turn_to_begin() const {
  if (alone_ || mark_of(encoding).empty() || size()) return {};
  return std::optional<WriteTurn>(std::in_place, file_.get());
}

// Whether the next write is at the beginning of the file, where the encoding's mark must stand.
bool ScriptFile::begins_file() {
  if (follows_) {
    written_ = size();
    position = written_;
  }
  return position == 0;
}

// Each text is written at once. To collect several for a larger write would be several times as fast, but a line must
// be in the file even if the program is killed next, and only the system knows whether it fits on the disk. When only a
// part of the bytes fits, that part is cut off again, unless others may write into the file.
void ScriptFile::write(std::string_view bytes) {
  try {
    write_at(file_.get(), std::as_bytes(std::span(bytes)), uint64_t(position));
  } catch (const std::system_error&) {
    if (alone_) std::ignore = ::ftruncate(file_.get(), written_);
    throw;
  }
  position += int64_t(bytes.size());
  written_ = std::max(written_, position);
}

void ScriptFile::write_text(std::string text) {
  const std::optional<WriteTurn> turn = turn_to_begin();
  if (begins_file()) text.insert(0, mark_of(encoding));
  if (mode == line_mode && is_wide(encoding)) text += *encode(u"\r\n", encoding);
  else if (mode == line_mode) text += "\r\n";
  write(text);
}

void ScriptFile::write_blob(std::string_view bytes) {
  const std::optional<WriteTurn> turn = turn_to_begin();
  if (begins_file() && mode != stream_mode) write(std::string(mark_of(encoding)).append(bytes));
  else write(bytes);
}

}  // namespace kx

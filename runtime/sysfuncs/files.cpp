// Built-in functions that read and write files: by number those that are open, by name all others.
#include "runtime/sysfuncs/files.h"

#include <fcntl.h>
#include <unistd.h>

#include <map>
#include <system_error>

#include "platform/file/shared_file.h"
#include "runtime/sysfuncs/arguments.h"

namespace kx {
namespace {

enum Mode : uint16_t { line_mode, stream_mode, text_mode };
enum Lock : uint16_t { lock_read_write, lock_read, lock_write, shared };
enum Origin : uint16_t { from_beginning, from_current, from_end };

constexpr int16_t end_of_file = -100;
constexpr size_t most_at_once = 32765;         // of FileRead and FileWrite, whose results are small numbers
constexpr size_t unlimited = SIZE_MAX;

std::string_view mark_of(Encoding encoding) {
  constexpr std::string_view marks[] = {"", "\xFF\xFE", "\xEF\xBB\xBF", "\xFE\xFF"};
  return size_t(encoding) < std::size(marks) ? marks[size_t(encoding)] : "";
}
bool is_wide(Encoding encoding) { return encoding == Encoding::utf16le || encoding == Encoding::utf16be; }

// Bytes without a character in their encoding become U+FFFD instead of ending the text.
std::u16string text_of_bytes(std::string_view bytes, Encoding encoding) {
  if (encoding == Encoding::utf8) return to_utf16(bytes);
  std::u16string text;
  if (encoding == Encoding::ansi) {
    for (size_t used = 0; !bytes.empty(); bytes.remove_prefix(std::max<size_t>(used, 1))) {
      text += from_ansi(bytes, &used);
      if (used == bytes.size()) break;
      text += u'\xFFFD';
      ++used;
    }
    return text;
  }
  text.resize(bytes.size() / 2);
  std::memcpy(text.data(), bytes.data(), text.size() * 2);
  if (encoding == Encoding::utf16be)
    for (char16_t& c : text) c = char16_t(c << 8 | c >> 8);
  return text;
}

// ---- An open file

struct ScriptFile {
  FileDescriptor file;
  Mode mode = line_mode;
  bool writes = false, alone = false;          // nobody else changes it
  Encoding encoding = Encoding::ansi;
  int64_t position = 0;
  std::string buffer;                          // what was read ahead, for reading lines
  int64_t buffer_at = 0;
  std::string line;                            // one that is longer than that

  int64_t size() const { return int64_t(file_size(file.get())); }
  std::string_view mark() const { return mark_of(encoding); }

  // Some bytes from the position on; none at the end of the file.
  std::string_view ahead(int64_t at) {
    if (at < buffer_at || at >= buffer_at + int64_t(buffer.size())) {
      const size_t block = alone ? 64 * 1024 : 4 * 1024;
      buffer.resize(block);
      buffer.resize(read_at(file.get(), std::as_writable_bytes(std::span(buffer)), uint64_t(at)));
      buffer_at = at;
    }
    return std::string_view(buffer).substr(size_t(at - buffer_at));
  }
  std::string read(int64_t at, size_t most) const {
    std::string bytes(size_t(std::min<uint64_t>(most, uint64_t(std::max<int64_t>(size() - at, 0)))), '\0');
    bytes.resize(read_at(file.get(), std::as_writable_bytes(std::span(bytes)), uint64_t(at)));
    return bytes;
  }
  void skip_mark() {
    if (position == 0 && !mark().empty() && read(0, mark().size()) == mark()) position = int64_t(mark().size());
  }
};

// Where the first line end in the text is, and its character.
struct LineEnd {
  size_t at;
  char16_t character;                          // 0: there is none
};
LineEnd find_line_end(std::string_view bytes, Encoding encoding) {
  if (!is_wide(encoding)) {
    const std::string_view line = bytes.substr(0, bytes.find('\n'));
    const size_t at = std::min(line.find('\r'), line.size());
    return {at, at < bytes.size() ? char16_t(bytes[at]) : u'\0'};
  }
  const bool big = encoding == Encoding::utf16be;
  for (size_t at = 0; at + 1 < bytes.size(); at += 2)
    if (bytes[at + !big] == 0 && (bytes[at + big] == '\r' || bytes[at + big] == '\n')) return {at, char16_t(bytes[at + big])};
  return {bytes.size() & ~size_t(1), 0};
}

// How long the line is together with its end; 0 when more of the file must be seen to tell.
size_t whole_line(std::string_view ahead, const LineEnd& end, Encoding encoding) {
  const size_t unit = is_wide(encoding) ? 2 : 1, length = end.at + unit;
  if (!end.character || length + unit > ahead.size()) return 0;
  const bool pair = end.character == u'\r' && find_line_end(ahead.substr(length, unit), encoding).character == u'\n';
  return pair ? length + unit : length;
}

// The next line without its end, at most about this many bytes; the position moves behind it. Lines end in CR LF, CR
// or LF. Nothing at the end of the file. The line stays until the next one is read.
std::optional<std::string_view> next_line(ScriptFile& f, size_t most) {
  if (!f.alone) f.buffer.clear();
  f.skip_mark();
  const size_t unit = is_wide(f.encoding) ? 2 : 1;
  f.line.clear();
  for (bool any = false; f.line.size() < most; any = true) {
    const std::string_view ahead = f.ahead(f.position);
    if (ahead.size() < unit) return any ? std::optional<std::string_view>(f.line) : std::nullopt;
    const LineEnd end = find_line_end(ahead, f.encoding);
    if (const size_t length = whole_line(ahead, end, f.encoding)) {
      f.position += int64_t(length);
      if (!any) return ahead.substr(0, end.at);
      f.line.append(ahead.substr(0, end.at));
      return f.line;
    }
    f.line.append(ahead.substr(0, end.at));
    f.position += int64_t(end.at);
    if (!end.character) continue;
    f.position += int64_t(unit);
    if (end.character != u'\r') return f.line;
    if (find_line_end(f.ahead(f.position).substr(0, unit), f.encoding).character == u'\n') f.position += int64_t(unit);
    return f.line;
  }
  return f.line;
}

// The longest part of the text that takes no more bytes, without half of a pair at its end. Nothing when the encoding
// lacks a character.
std::optional<std::string> encoded(std::u16string_view text, Encoding encoding, size_t most) {
  std::optional<std::string> bytes = encode(text, encoding);
  while (bytes && bytes->size() > most) {
    text = text.substr(0, std::min(text.size() - 1, text.size() * most / bytes->size()));
    if (!text.empty() && (text.back() & 0xFC00) == 0xD800) text.remove_suffix(1);
    bytes = encode(text, encoding);
  }
  return bytes;
}

// ---- The files of all sessions; each session has numbers of its own

class FileTable {
 public:
  std::shared_ptr<ScriptFile> find(ObThis* s, int number) {
    std::lock_guard lock(mutex_);
    const auto files = sessions_.find(s);
    if (files == sessions_.end()) return {};
    const auto found = files->second.find(number);
    return found == files->second.end() ? nullptr : found->second;
  }
  // Its number: the smallest one that is free.
  int16_t add(ObThis* s, std::shared_ptr<ScriptFile> file) {
    std::lock_guard lock(mutex_);
    std::map<int, std::shared_ptr<ScriptFile>>& files = sessions_[s];
    int number = 1;
    for (const auto& [taken, other] : files) {
      if (taken != number) break;
      ++number;
    }
    if (number > INT16_MAX) return -1;
    files[number] = std::move(file);
    return int16_t(number);
  }
  void remove(ObThis* s, int number) {
    std::lock_guard lock(mutex_);
    sessions_[s].erase(number);
  }
  void remove_all(ObThis* s) {
    std::lock_guard lock(mutex_);
    sessions_.erase(s);
  }

 private:
  std::mutex mutex_;
  std::map<ObThis*, std::map<int, std::shared_ptr<ScriptFile>>> sessions_;
};
FileTable& open_files() {
  static FileTable& table = *new FileTable;
  return table;
}

Encoding detect_encoding(const FileDescriptor& file) {
  std::string start(3, '\0');
  start.resize(read_at(file.get(), std::as_writable_bytes(std::span(start)), 0));
  for (const Encoding encoding : {Encoding::utf16le, Encoding::utf8, Encoding::utf16be})
    if (start.starts_with(mark_of(encoding))) return encoding;
  return Encoding::ansi;
}

// Runs what reads or writes; -1 when the system can't do it.
template <class Work>
int64_t attempt(Work&& work) {
  try {
    return work();
  } catch (const std::system_error&) {
    return -1;
  }
}

}  // namespace

int FN_FileGetHandle(ObThis* s, int32_t number) {
  const std::shared_ptr<ScriptFile> file = open_files().find(s, number);
  return file ? file->file.get() : -1;
}
void FN_FileCloseAll(ObThis* s) { open_files().remove_all(s); }

// ---- Opening and closing

namespace {

struct OpenChoices {
  uint16_t mode = line_mode, write = 0, lock = lock_read_write, replace = 0;
  std::optional<uint16_t> encoding;
};

std::shared_ptr<ScriptFile> open_script_file(const std::string& path, const OpenChoices& how) {
  auto f = std::make_shared<ScriptFile>();
  const bool exists = ::access(path.c_str(), F_OK) == 0;
  f->mode = Mode(how.mode);
  f->writes = how.write;
  f->alone = how.lock == lock_read_write || how.lock == lock_write;
  f->file = open_shared(path, {.read = !how.write, .write = how.write != 0, .create = how.write != 0,
                               .others_read = how.lock == lock_write || how.lock == shared,
                               .others_write = how.lock == lock_read || how.lock == shared});
  if (!f->file) return {};
  // A file that can only be written has no encoding that could be seen.
  const bool readable = (::fcntl(f->file.get(), F_GETFL) & O_ACCMODE) != O_WRONLY;
  const Encoding found = exists && readable ? detect_encoding(f->file) : Encoding::ansi;
  if (exists && how.encoding && *how.encoding != uint16_t(found)) return {};
  f->encoding = how.encoding ? Encoding(*how.encoding) : found;
  if (!how.write) return f;
  if (!how.replace) {
    f->position = f->size();
    return f;
  }
  if (::ftruncate(f->file.get(), 0) != 0) return {};
  if (how.mode != stream_mode) {
    write_at(f->file.get(), std::as_bytes(std::span(f->mark())), 0);
    f->position = int64_t(f->mark().size());
  }
  return f;
}

}  // namespace

int32_t fnFileOpen(ObThis* s, uint32_t count) {
  if (refused_when_secured(s, u"FileOpen")) return 0;
  Arguments arguments(s, count);
  const std::u16string_view name = arguments.text();
  OpenChoices how;
  for (uint16_t* choice : {&how.mode, &how.write, &how.lock, &how.replace})
    if (arguments.more()) *choice = arguments.choice();
  if (arguments.more()) how.encoding = arguments.choice();
  const bool valid = how.mode <= text_mode && how.write <= 1 && how.lock <= shared && how.replace <= 1;
  const std::optional<std::string> path = full_path(name);
  if (arguments.null || !valid || !path) return arguments.answer(node_integer(-1));
  return arguments.answer(node_integer(int16_t(attempt([&]() -> int64_t {
    std::shared_ptr<ScriptFile> file = open_script_file(*path, how);
    return file ? open_files().add(s, std::move(file)) : -1;
  }))));
}

int32_t fnFileClose(ObThis* s, uint32_t) {
  if (refused_when_secured(s, u"FileClose")) return 0;
  Arguments arguments(s);
  const int16_t number = arguments.integer();
  if (arguments.null || !open_files().find(s, number)) return arguments.answer(node_integer(-1));
  open_files().remove(s, number);
  return arguments.answer(node_integer(1));
}

// ---- Positions. Those of texts count from behind the mark.

namespace {

int64_t seek(ObThis* s, int16_t number, int64_t position, uint16_t origin) {
  const std::shared_ptr<ScriptFile> f = open_files().find(s, number);
  if (!f || origin > from_end) return -1;
  const int64_t mark = f->mode == stream_mode ? 0 : int64_t(f->mark().size());
  const int64_t start = origin == from_beginning ? mark : origin == from_current ? f->position : f->size();
  int64_t target = 0;
  if (__builtin_add_overflow(start, position, &target) || target < 0) return -1;
  f->position = target;
  return target - mark;
}

}  // namespace

int32_t fnFileSeek64(ObThis* s, uint32_t count) {
  if (refused_when_secured(s, u"FileSeek")) return 0;
  Arguments arguments(s, count);
  const int16_t number = arguments.integer();
  const int64_t position = arguments.longlong();
  const uint16_t origin = arguments.more() ? arguments.choice() : uint16_t(from_beginning);
  if (arguments.null) return arguments.answer(node_longlong(-1));
  return arguments.answer(node_longlong(attempt([&] { return seek(s, number, position, origin); })));
}
int32_t fnFileSeek(ObThis* s, uint32_t count) {
  const int32_t status = fnFileSeek64(s, count);
  if (!status) return status;
  OBDATA result = node_long(int32_t(s->call.result.node.i));
  result.flags |= s->call.result.node.flags & flag_null;
  ot_set_return_val(s, result);
  return status;
}

// ---- Reading

namespace {

struct Target {
  RefPackage* ref;
  uint16_t type = type_any;        // string and blob are taken
};
Target next_target(ObThis* s, Arguments& arguments) {
  RefPackage* ref = arguments.place();
  const OBDATA* place = ref ? ot_ref_place(s, *ref) : nullptr;
  return {ref, place && !place->is_array() ? place->type : uint16_t(type_any)};
}
// False when there is more than ASCII characters.
[[gnu::optimize("O3")]] bool widen(std::string_view bytes, char16_t* text) {
  bool other = false;
  for (size_t i = 0; i < bytes.size(); ++i) {
    text[i] = uint8_t(bytes[i]);
    other |= int8_t(bytes[i]) <= 0;
  }
  return !other;
}
void store_text(ObThis* s, RefPackage* ref, std::string_view bytes, Encoding encoding) {
  char16_t* plain = is_wide(encoding) || bytes.empty() ? nullptr : ob_alloc_string(s, bytes.size());
  if (plain && widen(bytes, plain)) {
    ot_assign_ref_any(s, ref, node_string(plain));
    return;
  }
  pool_free(plain);
  const std::u16string text = text_of_bytes(bytes, encoding);
  ot_assign_ref_string(s, ref, std::u16string_view(text).substr(0, text.find(u'\0')));
}
void store(ObThis* s, const Target& target, std::string_view bytes, Encoding encoding) {
  if (target.type == type_string) store_text(s, target.ref, bytes, encoding);
  else ot_assign_ref_blob(s, target.ref, {reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size()});
}

// How many bytes of the text end with a whole character.
size_t whole_characters(std::string_view bytes, Encoding encoding) {
  if (is_wide(encoding)) return bytes.size() & ~size_t(1);
  if (encoding == Encoding::ansi && ansi_code_page() != "UTF-8") return bytes.size();
  size_t start = bytes.size();
  while (start && bytes.size() - start < 4 && (uint8_t(bytes[start - 1]) & 0xC0) == 0x80) --start;
  if (!start) return bytes.size();
  const uint8_t lead = uint8_t(bytes[start - 1]);
  const size_t length = lead >= 0xF0 ? 4 : lead >= 0xE0 ? 3 : lead >= 0xC0 ? 2 : 1;
  return length > bytes.size() - start + 1 && start > 1 ? start - 1 : bytes.size();
}

// Part of a file as it stands. A text begins behind the mark, and a piece of one ends with a whole character.
int64_t read_piece(ObThis* s, ScriptFile& f, const Target& target, size_t most) {
  const bool text = target.type == type_string;
  if (text || f.mode == text_mode) f.skip_mark();
  std::string bytes = f.read(f.position, most);
  if (bytes.empty()) return end_of_file;
  if (text && bytes.size() == most) bytes.resize(whole_characters(bytes, f.encoding));
  f.position += int64_t(bytes.size());
  store(s, target, bytes, f.encoding);
  return int64_t(bytes.size());
}

int64_t read_line(ObThis* s, ScriptFile& f, const Target& target) {
  const std::optional<std::string_view> line = next_line(f, unlimited);
  store_text(s, target.ref, line.value_or(""), f.encoding);
  return line ? int64_t(line->size()) : end_of_file;
}

// A line too long for FileRead comes in several pieces.
int64_t read_short_line(ObThis* s, ScriptFile& f, const Target& target) {
  constexpr size_t bytes_of_character = 4;
  f.skip_mark();
  const int64_t start = f.position;
  const std::optional<std::string_view> line = next_line(f, bytes_of_character * (most_at_once + 1));
  if (!line) return end_of_file;
  if (line->size() <= most_at_once) {
    store_text(s, target.ref, *line, f.encoding);
    return int64_t(line->size());
  }
  std::u16string text = text_of_bytes(*line, f.encoding);
  if (text.size() > most_at_once) {
    text.resize(most_at_once);
    if ((text.back() & 0xFC00) == 0xD800) text.pop_back();
    f.position = start + int64_t(std::min(encode(text, f.encoding).value_or(std::string(*line)).size(), line->size()));
  }
  ot_assign_ref_string(s, target.ref, text);
  return int64_t(std::min(text.size() == most_at_once ? most_at_once : line->size(), most_at_once));
}

}  // namespace

int32_t fnFileRead(ObThis* s, uint32_t) {
  if (refused_when_secured(s, u"FileRead")) return 0;
  Arguments arguments(s);
  const std::shared_ptr<ScriptFile> f = open_files().find(s, arguments.integer());
  const Target target = next_target(s, arguments);
  const bool text = target.type == type_string, fits = text || target.type == type_blob;
  if (arguments.null || !f || f->writes || f->mode == text_mode || !fits || (f->mode == line_mode && !text))
    return arguments.answer(node_integer(-1));
  return arguments.answer(node_integer(int16_t(attempt([&] {
    return f->mode == line_mode ? read_short_line(s, *f, target) : read_piece(s, *f, target, most_at_once);
  }))));
}

int32_t fnFileReadEx(ObThis* s, uint32_t count) {
  if (refused_when_secured(s, u"FileRead")) return 0;
  Arguments arguments(s, count);
  const std::shared_ptr<ScriptFile> f = open_files().find(s, arguments.integer());
  const Target target = next_target(s, arguments);
  const bool text = target.type == type_string, fits = text || target.type == type_blob;
  const int64_t most = arguments.more() && !text ? arguments.longlong() : INT32_MAX;
  const bool mode_fits = f && (f->mode == text_mode || (f->mode == line_mode) == text);
  if (arguments.null || !f || f->writes || !fits || !mode_fits || most < 0 || most > INT32_MAX)
    return arguments.answer(node_long(-1));
  return arguments.answer(node_long(int32_t(attempt([&] {
    return f->mode == line_mode ? read_line(s, *f, target) : read_piece(s, *f, target, size_t(most));
  }))));
}

// ---- Writing. The mark, the data and the line end go out together.

namespace {

int64_t write_data(ScriptFile& f, std::string_view data, bool text, bool marked) {
  std::string bytes(f.position == 0 && marked ? f.mark() : "");
  bytes += data;
  if (text && f.mode == line_mode) bytes += encode(u"\r\n", f.encoding).value_or("\r\n");
  write_at(f.file.get(), std::as_bytes(std::span(bytes)), uint64_t(f.position));
  f.position += int64_t(bytes.size());
  return int64_t(data.size());
}

std::string_view blob_bytes(const OBDATA& value, size_t most) {
  const std::span<const uint8_t> bytes = bytes_of(value);
  return {reinterpret_cast<const char*>(bytes.data()), std::min(most, bytes.size())};
}

}  // namespace

int32_t fnFileWrite(ObThis* s, uint32_t) {
  if (refused_when_secured(s, u"FileWrite")) return 0;
  Arguments arguments(s);
  const std::shared_ptr<ScriptFile> f = open_files().find(s, arguments.integer());
  const OBDATA value = arguments.any();
  const bool text = value.type == type_string, fits = text || (value.type == type_blob && f && f->mode == stream_mode);
  if (arguments.null || !f || !f->writes || f->mode == text_mode || !fits) return arguments.answer(node_integer(-1));
  const std::optional<std::string> data = text ? encoded(text_of(value), f->encoding, most_at_once)
                                               : std::string(blob_bytes(value, most_at_once));
  if (!data) return arguments.answer(node_integer(-1));
  return arguments.answer(node_integer(int16_t(attempt([&] { return write_data(*f, *data, text, text); }))));
}

int32_t fnFileWriteEx(ObThis* s, uint32_t count) {
  if (refused_when_secured(s, u"FileWrite")) return 0;
  Arguments arguments(s, count);
  const std::shared_ptr<ScriptFile> f = open_files().find(s, arguments.integer());
  const OBDATA value = arguments.any();
  const bool text = value.type == type_string, fits = text || value.type == type_blob;
  const int64_t most = arguments.more() && !text ? arguments.longlong() : INT32_MAX;
  const bool mode_fits = f && (f->mode == text_mode || (f->mode == line_mode) == text);
  if (arguments.null || !f || !f->writes || !fits || !mode_fits || most < 0 || most > INT32_MAX)
    return arguments.answer(node_long(-1));
  const std::optional<std::string> data = text ? encoded(text_of(value), f->encoding, unlimited)
                                               : std::string(blob_bytes(value, size_t(most)));
  if (!data) return arguments.answer(node_long(-1));
  return arguments.answer(
      node_long(int32_t(attempt([&] { return write_data(*f, *data, text, f->mode != stream_mode); }))));
}

// ---- Files by name

namespace {

// What `look` finds out about an existing file that may be read; -1 without one.
template <class Look>
int64_t look_into(std::u16string_view name, Look&& look) {
  return attempt([&]() -> int64_t {
    const std::optional<std::string> path = find_file(name);
    const FileDescriptor file = path ? open_shared(*path, {}) : FileDescriptor();
    return file ? int64_t(look(file)) : -1;
  });
}
uint64_t length_of(const FileDescriptor& file) { return file_size(file.get()); }

int32_t answer_moved(ObThis* s, uint32_t count, bool copy) {
  Arguments arguments(s, count);
  const std::optional<std::string> from = full_path(arguments.text()), to = full_path(arguments.text());
  const bool replace = arguments.more() && arguments.any().u;
  if (arguments.null || !from || ::access(from->c_str(), F_OK) != 0) return arguments.answer(node_integer(-1));
  const bool done = to && (copy ? copy_file(*from, *to, replace) : move_file(*from, *to));
  return arguments.answer(node_integer(done ? 1 : -2));
}

}  // namespace

int32_t fnFileLength64(ObThis* s, uint32_t) {
  if (refused_when_secured(s, u"FileLength")) return 0;
  Arguments arguments(s);
  return arguments.answer(node_longlong(look_into(arguments.text(), length_of)));
}
int32_t fnFileLength(ObThis* s, uint32_t) {
  if (refused_when_secured(s, u"FileLength")) return 0;
  Arguments arguments(s);
  return arguments.answer(node_long(int32_t(std::min<int64_t>(look_into(arguments.text(), length_of), INT32_MAX))));
}
int32_t fnFileEncoding(ObThis* s, uint32_t) {
  if (refused_when_secured(s, u"FileEncoding")) return 0;
  Arguments arguments(s);
  const int64_t encoding = look_into(arguments.text(), detect_encoding);
  arguments.null |= encoding < 0;
  return arguments.answer(node_integer(int16_t(encoding)));
}
int32_t fnFileExists(ObThis* s, uint32_t) {
  if (refused_when_secured(s, u"FileExists")) return 0;
  Arguments arguments(s);
  return arguments.answer(node_boolean(find_file(arguments.text()).has_value()));
}
int32_t fnFileDelete(ObThis* s, uint32_t) {
  if (refused_when_secured(s, u"FileDelete")) return 0;
  Arguments arguments(s);
  const std::optional<std::string> path = full_path(arguments.text());
  return arguments.answer(node_boolean(!arguments.null && path && delete_file(*path)));
}
int32_t fnFileCopy(ObThis* s, uint32_t count) {
  return refused_when_secured(s, u"FileCopy") ? 0 : answer_moved(s, count, true);
}
int32_t fnFileMove(ObThis* s, uint32_t count) {
  return refused_when_secured(s, u"FileMove") ? 0 : answer_moved(s, count, false);
}

}  // namespace kx

// Built-in functions for files. Scripts name an open file by the number that FileOpen has given it, and any other file
// by its path.
//
// Where a function can't do its work, `arguments.answer_done(false)` answers -1, or null if an argument was null.
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <system_error>

#include "platform/file/shared_file.h"
#include "runtime/model/feature.h"
#include "runtime/sysfuncs/arguments.h"
#include "runtime/sysfuncs/files/script_file.h"

namespace kx {

struct OpenFiles : FeatureState {
  void application_ends(ObThis*) override { files.clear(); }
  std::vector<std::unique_ptr<ScriptFile>> files;  // the first one has the number 1; null: the number is free
};

namespace {

constexpr int16_t end_of_file = -100;
// How much one call of FileRead or FileWrite can do, since it returns the count as an integer. These are bytes, but
// characters when FileRead reads a line.
constexpr size_t most_at_once = 32765;

ScriptFile* find_open(ObThis* s, int32_t number) {
  const auto& slots = state_of<OpenFiles>(s).files;
  if (number < 1 || size_t(number) > slots.size()) return nullptr;
  return slots[size_t(number) - 1].get();
}

// Gives the file a number: the smallest one that is free.
int16_t add_open(ObThis* s, std::unique_ptr<ScriptFile> file) {
  auto& slots = state_of<OpenFiles>(s).files;
  const size_t index = size_t(std::find(slots.begin(), slots.end(), nullptr) - slots.begin());
  if (index >= INT16_MAX) return -1;
  if (index == slots.size()) slots.emplace_back();
  slots[index] = std::move(file);
  return int16_t(index + 1);
}

// Runs `work`, which reads or writes a file, and answers its result; -1 after an error of the system.
template <class Work>
int64_t attempt(Work&& work) {
  try {
    return work();
  } catch (const std::system_error&) {
    return -1;
  }
}

}  // namespace

// ---- Opening, closing, positions

// (name [, mode] [, access] [, lock] [, append or replace] [, encoding])
int32_t fnFileOpen(ObThis* s, uint32_t count) {
  Arguments arguments(s, count);
  const std::optional<std::string> path = full_path(arguments.text());
  ScriptFile::Choices how;
  for (uint16_t* choice : {&how.mode, &how.write, &how.lock, &how.replace}) {
    if (arguments.more()) *choice = arguments.choice();
  }
  if (arguments.more()) how.encoding = Encoding(arguments.choice());
  const bool has_choices = how.exist();  // scripts can give any numbers
  if (arguments.null || !path || !has_choices) return arguments.answer_done(false);
  const int64_t number = attempt([&] {
    auto file = std::make_unique<ScriptFile>();
    if (!file->open(*path, how)) return int16_t(-1);
    return add_open(s, std::move(file));
  });
  return arguments.answer(node_integer(int16_t(number)));
}

int32_t fnFileClose(ObThis* s, uint32_t) {
  Arguments arguments(s);
  const int16_t number = arguments.integer();
  if (arguments.null || !find_open(s, number)) return arguments.answer_done(false);
  // The number is free from here on, and the file is closed at the end of the function.
  const std::unique_ptr<ScriptFile> file = std::move(state_of<OpenFiles>(s).files[size_t(number) - 1]);
  return arguments.answer_done(file->flush());
}

namespace {

// Moves the position of an open file. Answers the new position, as a longlong if `wide` is set, else as a long.
int32_t answer_sought(ObThis* s, uint32_t count, bool wide) {
  Arguments arguments(s, count);
  ScriptFile* f = find_open(s, arguments.integer());
  const int64_t distance = arguments.longlong();
  const uint16_t origin = arguments.choice_or(ScriptFile::from_beginning);
  int64_t position = -1;
  if (!arguments.null && f) position = attempt([&] { return f->seek(distance, origin); });
  if (wide) return arguments.answer(node_longlong(position));
  return arguments.answer(node_long(int32_t(std::min<int64_t>(position, INT32_MAX))));
}

}  // namespace

int32_t fnFileSeek(ObThis* s, uint32_t count) { return answer_sought(s, count, /*wide=*/false); }
int32_t fnFileSeek64(ObThis* s, uint32_t count) { return answer_sought(s, count, /*wide=*/true); }

// ---- Reading. The variable is assigned last, since that may run scripts, which may close the file.

namespace {

// The variable that gets what is read, and whether it takes a text or a blob.
struct Target {
  ObThis* s;
  RefPackage* ref;
  bool text = false;
  bool blob = false;
};
Target next_target(ObThis* s, Arguments& arguments) {
  RefPackage* ref = arguments.place();
  // The variable is looked up only once. It may be on another machine; and if the lookup raises an error, a second
  // lookup would raise it again.
  const OBDATA* place = ref ? referred_place(s, *ref) : nullptr;
  if (place && place->is_null()) arguments.null = true;
  const bool is_single = place && !place->is_array();
  return {.s = s,
          .ref = ref,
          .text = is_single && place->type == type_string,
          .blob = is_single && place->type == type_blob};
}

// After a failure: a loop that goes on mustn't take what was read before for a further piece of the file.
void empty(const Target& target) {
  if (target.blob) ot_assign_ref_blob(target.s, target.ref, {});
  else ot_assign_ref_string(target.s, target.ref, u"");
}

// As `attempt`, for reading into the variable.
template <class Work>
int64_t attempt_reading(const Target& target, Work&& work) {
  try {
    return work();
  } catch (const std::system_error&) {
    empty(target);
    return -1;
  }
}

// Turns bytes into characters, 16 at a time, so that large files are read quickly. False when a byte is zero or isn't
// ASCII.
bool widen(std::string_view bytes, char16_t* text) {
  using Bytes [[gnu::vector_size(16)]] = int8_t;
  using Units [[gnu::vector_size(32)]] = int16_t;
  if (bytes.size() < sizeof(Bytes)) {
    for (const char c : bytes) {
      if (int8_t(c) <= 0) return false;
      *text = uint8_t(c);
      ++text;
    }
    return true;
  }
  // Marks the places where a block had a byte that is zero or isn't ASCII. As a signed number, such a byte isn't
  // positive.
  Bytes not_ascii{};
  for (size_t next = 0; next < bytes.size(); next += sizeof(Bytes)) {
    // The last block ends with the text, so some of its characters are converted twice.
    const size_t start = std::min(next, bytes.size() - sizeof(Bytes));
    Bytes block;
    std::memcpy(&block, bytes.data() + start, sizeof block);
    not_ascii |= block <= 0;
    const Units units = __builtin_convertvector(block, Units);
    std::memcpy(text + start, &units, sizeof units);
  }
  const auto halves = std::bit_cast<std::array<uint64_t, 2>>(not_ascii);
  return halves[0] == 0 && halves[1] == 0;
}

// Gives the bytes to the variable, and answers how many there are. Those that are no text of this encoding raise an
// error: else a script that doesn't look at each result would lose a line without a word.
int64_t store(const Target& target, std::string_view bytes, Encoding encoding) {
  ObThis* const s = target.s;
  const int64_t count = int64_t(bytes.size());
  if (target.blob) {
    ot_assign_ref_blob(s, target.ref, {reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size()});
    return count;
  }

  // Most texts are plain ASCII, which is the same in all encodings but the wide ones.
  if (!is_wide(encoding) && !bytes.empty()) {
    char16_t* const plain = ob_alloc_string(s, bytes.size());
    if (plain && widen(bytes, plain)) {
      ot_assign_ref_any(s, target.ref, node_string(plain));  // takes `plain` over
      return count;
    }
    pool_free(plain);
  }

  // U+FFFD stands for bytes that are no character, unless the file itself has this character.
  const std::u16string text = text_of_bytes(bytes, encoding);
  const bool may_be_damaged = text.find(u'\xFFFD') != text.npos;
  // A text ends at a zero. If more follows, as where UTF-16 is read as UTF-8, that would be lost.
  const size_t zero = text.find(u'\0');
  const bool goes_on = zero != text.npos && text.find_first_not_of(u'\0', zero) != text.npos;
  if (goes_on || (may_be_damaged && !is_text(bytes, encoding))) {
    empty(target);
    const bool is_ansi = encoding == Encoding::ansi && ansi_code_page() != "UTF-8";
    rt_error(s, err_system_function, format_text(u"Conversion from %s to UTF16LE failed!", is_ansi ? "ANSI" : "UTF8"));
    return -1;
  }
  ot_assign_ref_string(s, target.ref, std::u16string_view(text).substr(0, zero));
  return count;
}

// Reads up to `most` bytes, whatever line ends are among them. A text begins after the byte order mark.
int64_t read_piece(ScriptFile& f, const Target& target, size_t most) {
  if (f.at_end()) return end_of_file;
  if (target.text || f.mode == ScriptFile::text_mode) f.skip_mark();
  const std::string piece = f.peek(most);
  std::string_view bytes = piece;
  // A character that is cut off at the end is left to the next call.
  if (target.text && bytes.size() == most) bytes = whole_characters(bytes, f.encoding);
  f.position += int64_t(bytes.size());
  // A text that is read in stream mode ends before the first zero byte. The file's position still moves behind
  // everything that was read.
  const bool ends_at_zero = target.text && f.mode == ScriptFile::stream_mode && !is_wide(f.encoding);
  if (ends_at_zero) bytes = bytes.substr(0, bytes.find('\0'));
  return store(target, bytes, f.encoding);
}

int64_t read_line(ScriptFile& f, const Target& target) {
  const std::optional<std::string_view> line = f.next_line(SIZE_MAX);
  const int64_t count = store(target, line.value_or(""), f.encoding);  // at the end of the file the variable is emptied
  return line ? count : end_of_file;
}

// Reads a line, or as much of it as one call of FileRead can return. The next call goes on with the rest of the line.
int64_t read_short_line(ScriptFile& f, const Target& target) {
  constexpr size_t most_bytes_of_character = 4;
  f.skip_mark();
  const int64_t start = f.position;
  // This is enough for a few characters more than can be returned, which shows whether the line is longer.
  const std::optional<std::string_view> line = f.next_line(most_bytes_of_character * (most_at_once + 2));
  if (!line) return end_of_file;
  std::string_view piece = *line;
  if (line->size() > most_at_once) piece = first_characters(*line, f.encoding, most_at_once);
  if (piece.size() < line->size()) f.position = start + int64_t(piece.size());
  return std::min<int64_t>(store(target, piece, f.encoding), most_at_once);
}

// Whether FileReadEx and FileWriteEx take such a value in the file's mode: texts in line mode, blobs in stream mode,
// and both in text mode.
bool suits(const ScriptFile& f, bool text, bool blob) {
  if (text && f.mode != ScriptFile::stream_mode) return true;
  return blob && f.mode != ScriptFile::line_mode;
}

// Whether FileRead and FileWrite take such a value in the file's mode: texts in line mode, texts and blobs in stream
// mode, and nothing in text mode.
bool suits_older(const ScriptFile& f, bool text, bool blob) {
  if (f.mode == ScriptFile::stream_mode) return text || blob;
  return f.mode == ScriptFile::line_mode && text;
}

}  // namespace

int32_t fnFileRead(ObThis* s, uint32_t) {
  Arguments arguments(s);
  ScriptFile* f = find_open(s, arguments.integer());
  const Target target = next_target(s, arguments);
  const bool reads = !arguments.null && f && !f->writes;
  if (!reads || !suits_older(*f, target.text, target.blob)) return arguments.answer_done(false);
  const int64_t count = attempt_reading(target, [&] {
    if (f->mode == ScriptFile::line_mode) return read_short_line(*f, target);
    return read_piece(*f, target, most_at_once);
  });
  return arguments.answer(node_integer(int16_t(count)));
}

int32_t fnFileReadEx(ObThis* s, uint32_t count) {
  Arguments arguments(s, count);
  ScriptFile* f = find_open(s, arguments.integer());
  const Target target = next_target(s, arguments);
  int32_t most = INT32_MAX;  // bytes; only a blob has a limit
  if (arguments.more() && !target.text) most = arguments.whole();
  const bool reads = !arguments.null && f && !f->writes;
  if (!reads || !suits(*f, target.text, target.blob) || most < 0) return arguments.answer(node_long(-1));
  try {
    const int64_t read = attempt_reading(target, [&] {
      if (f->mode == ScriptFile::line_mode) return read_line(*f, target);
      return read_piece(*f, target, size_t(most));
    });
    return arguments.answer(node_long(int32_t(read)));
  } catch (const std::bad_alloc&) {
    rt_error(s, err_system_function, u"Memory is not enough!");
    return 0;
  }
}

// ---- Writing

namespace {

// Writes up to `most` bytes of the value. Answers how many bytes it has written, or -1 after a failure.
int64_t write_value(ScriptFile& f, const OBDATA& value, size_t most) {
  return attempt([&]() -> int64_t {
    if (value.type == type_blob) {
      const std::span<const uint8_t> all = bytes_of(value);
      const std::string_view bytes(reinterpret_cast<const char*>(all.data()), std::min(most, all.size()));
      f.write_blob(bytes);
      return int64_t(bytes.size());
    }
    std::optional<std::string> bytes = bytes_of_text(text_of(value), f.encoding, most);
    if (!bytes) return -1;
    const int64_t count = int64_t(bytes->size());
    f.write_text(std::move(*bytes));
    // Applications rely on -1 for an empty text in this encoding, although its line has been written.
    if (count == 0 && f.encoding == Encoding::utf16be) return -1;
    return count;
  });
}

}  // namespace

int32_t fnFileWrite(ObThis* s, uint32_t) {
  Arguments arguments(s);
  ScriptFile* f = find_open(s, arguments.integer());
  const OBDATA value = arguments.any();
  const bool writes = !arguments.null && f && f->writes;
  if (!writes || !suits_older(*f, value.type == type_string, value.type == type_blob))
    return arguments.answer_done(false);
  return arguments.answer(node_integer(int16_t(write_value(*f, value, most_at_once))));
}

int32_t fnFileWriteEx(ObThis* s, uint32_t count) {
  Arguments arguments(s, count);
  ScriptFile* f = find_open(s, arguments.integer());
  const OBDATA value = arguments.any();
  const bool text = value.type == type_string;
  int32_t most = INT32_MAX;  // bytes; only a blob has a limit
  if (arguments.more() && !text) most = arguments.whole();
  const bool writes = !arguments.null && f && f->writes;
  if (!writes || !suits(*f, text, value.type == type_blob) || most < 0) return arguments.answer(node_long(-1));
  return arguments.answer(node_long(int32_t(write_value(*f, value, size_t(most)))));
}

// ---- Files by name

namespace {

// What `look` finds out about an existing file that may be read; -1 when there is no such file.
template <class Look>
int64_t look_into(std::u16string_view name, Look&& look) {
  return attempt([&]() -> int64_t {
    const std::optional<std::string> path = find_file(name);
    if (!path) return -1;
    const FileDescriptor file = open_shared(*path, {});
    if (!file) return -1;
    return int64_t(look(file));
  });
}
uint64_t bytes_in(const FileDescriptor& file) { return file_size(file.get()); }

// (from, to [, replace]): answers 1, -1 when there is no file `from`, or -2 when the file can't be put at `to`.
int32_t answer_moved(ObThis* s, uint32_t count, bool copy) {
  Arguments arguments(s, count);
  const std::optional<std::string> from = full_path(arguments.text());
  const std::u16string_view target = arguments.text();
  std::optional<std::string> to = full_path(target);
  const bool changes_only_case = !copy && to && to == from;
  if (changes_only_case) {
    // Existing files are found whatever the letter case of their names, so `to` has the old spelling of the name. It
    // gets the new spelling here.
    const std::u16string_view name = target.substr(target.find_last_of(u"/\\:") + 1);
    to = to->substr(0, to->rfind('/') + 1) + to_utf8(name);
  }
  const bool replace = arguments.more() && arguments.any().u;  // a boolean's `u` is 0 for false
  if (arguments.null || !from || ::access(from->c_str(), F_OK) != 0) return arguments.answer_done(false);
  bool done = false;
  if (to) done = copy ? copy_file(*from, *to, replace) : move_file(*from, *to);
  return arguments.answer(node_integer(done ? 1 : -2));
}

}  // namespace

int32_t fnFileLength64(ObThis* s, uint32_t) {
  Arguments arguments(s);
  return arguments.answer(node_longlong(look_into(arguments.text(), bytes_in)));
}
int32_t fnFileLength(ObThis* s, uint32_t) {
  Arguments arguments(s);
  return arguments.answer(node_long(int32_t(std::min<int64_t>(look_into(arguments.text(), bytes_in), INT32_MAX))));
}
int32_t fnFileEncoding(ObThis* s, uint32_t) {
  Arguments arguments(s);
  const int64_t encoding = look_into(arguments.text(), detect_encoding);
  if (encoding < 0) arguments.null = true;  // without such a file the answer is null
  return arguments.answer(node_integer(int16_t(encoding)));
}
int32_t fnFileExists(ObThis* s, uint32_t) {
  Arguments arguments(s);
  return arguments.answer(node_boolean(find_file(arguments.text()).has_value()));
}
int32_t fnFileDelete(ObThis* s, uint32_t) {
  Arguments arguments(s);
  const std::optional<std::string> path = full_path(arguments.text());
  return arguments.answer(node_boolean(!arguments.null && path && delete_file(*path)));
}
int32_t fnFileCopy(ObThis* s, uint32_t count) { return answer_moved(s, count, /*copy=*/true); }
int32_t fnFileMove(ObThis* s, uint32_t count) { return answer_moved(s, count, /*copy=*/false); }

}  // namespace kx

// Reads tables from delimited text and XML.
#include <fcntl.h>

#include <algorithm>
#include <system_error>

#include "features/ravelin/files/tables.h"
#include "platform/file/whole_file.h"
#include "platform/library/modules.h"
#include "platform/xml/xml.h"
#include "runtime/sysfuncs/files/script_file.h"

namespace kx::ravelin {
namespace {

// Splits delimited text into records. The text comes in pieces, which may end anywhere.
class DelimitedReader {
 public:
  DelimitedReader(char16_t separator, const RecordSink& sink) : separator_(separator), sink_(sink) {}
  bool feed(Text);  // false: the sink has enough
  void finish();

 private:
  // Where the reader is: at the beginning of a line or field, within plain text or quotes, right after a closing
  // quote, or right after a return, to which a line feed may belong.
  enum class State { line_begins, field_begins, plain, quoted, after_quote, after_return };
  struct Span {
    size_t end;   // where the field ends in `record_`, and the next one begins
    bool quoted;  // a quoted field is a text even when it is empty; without quotes, an empty field is null
  };
  bool ends_field(char16_t c) const { return c == separator_ || c == u'\n' || c == u'\r'; }
  bool end_field(char16_t ending);  // false: the sink has enough

  const char16_t separator_;
  const RecordSink& sink_;
  State state_ = State::line_begins;
  bool quoted_ = false;    // the present field has, or had, an opening quote
  int64_t records_ = 0;    // how many records are done
  std::u16string record_;  // the texts of all fields of the present record
  std::vector<Span> fields_;
  std::vector<Cell> cells_;
};

// Ends a field and, unless a separator follows, also the record, which goes to the sink.
bool DelimitedReader::end_field(char16_t ending) {
  fields_.push_back({record_.size(), quoted_});
  quoted_ = false;
  if (ending == separator_) {
    state_ = State::field_begins;
    return true;
  }
  state_ = ending == u'\r' ? State::after_return : State::line_begins;
  cells_.clear();
  for (size_t begin = 0; const Span& field : fields_) {
    const bool is_null = !field.quoted && field.end == begin;
    if (is_null) cells_.emplace_back();
    else cells_.emplace_back(Text(record_).substr(begin, field.end - begin));
    begin = field.end;
  }
  const bool more = sink_(cells_);
  ++records_;
  record_.clear();
  fields_.clear();
  return more;
}

bool DelimitedReader::feed(Text text) {
  size_t at = 0;
  while (at < text.size()) {
    if (state_ == State::quoted) {
      const size_t quote = text.find(u'"', at);
      if (quote == text.npos) {  // the next piece goes on within the quotes
        record_ += text.substr(at);
        break;
      }
      record_ += text.substr(at, quote - at);
      state_ = State::after_quote;
      at = quote + 1;
    } else if (state_ == State::after_return) {
      if (text[at] == u'\n') ++at;
      state_ = State::line_begins;
    } else if (text[at] == u'"' && state_ != State::plain) {  // amid plain text, a quote is a character like any other
      if (state_ == State::after_quote) record_ += u'"';      // two quotes within a quoted text stand for one
      state_ = State::quoted;
      quoted_ = true;
      ++at;
    } else {
      const size_t start = at;
      while (at < text.size() && !ends_field(text[at])) ++at;
      if (at > start && state_ == State::after_quote)
        throw_file_problem(u"line %lld, column %d: text follows the closing quote", records_ + 1, fields_.size() + 1);
      record_ += text.substr(start, at - start);
      state_ = State::plain;
      if (at == text.size()) break;  // the next piece goes on with this field
      const char16_t ending = text[at];
      ++at;
      if (!end_field(ending)) return false;
    }
  }
  return true;
}

// The text has ended, perhaps without a line feed after the last record.
void DelimitedReader::finish() {
  if (state_ == State::quoted)
    throw_file_problem(u"line %lld, column %d: a quote isn't closed", records_ + 1, fields_.size() + 1);
  const bool record_is_open = state_ != State::line_begins && state_ != State::after_return;
  if (record_is_open) end_field(u'\n');
}

// Takes as much text from the bytes as can be decoded for certain. `all` is true at the end of the file. No encoding
// has a line feed within a character, so whole lines are safe.
std::u16string take_text(std::string& bytes, Encoding encoding, bool all) {
  std::u16string text;
  const size_t whole_lines = bytes.rfind('\n') + 1;  // 0 without a line feed, since npos + 1 is 0
  size_t used = all ? bytes.size() : whole_lines;
  const std::string_view lines(bytes.data(), used);
  if (is_wide(encoding)) {
    used = bytes.size() / 2 * 2;  // lines don't matter here: each unit has two bytes
    const size_t low = encoding == Encoding::utf16be ? 1 : 0;
    const size_t high = 1 - low;
    for (size_t at = 0; at < used; at += 2) text += char16_t(uint8_t(bytes[at + low]) | uint8_t(bytes[at + high]) << 8);
  } else if (encoding == Encoding::ansi) {
    text = from_ansi(lines, &used);
    if (used != lines.size()) throw_file_problem(u"the file isn't in the code page %s", ansi_code_page());
  } else {
    if (!is_utf8(lines)) throw_file_problem(u"the file has bytes that aren't UTF-8");
    to_utf16(lines, text);
  }
  if (all && used != bytes.size()) throw_file_problem(u"the file ends within a character");
  // Strings of scripts end at a zero, and would lose what follows.
  if (text.find(u'\0') != text.npos)
    throw_file_problem(u"the file has a character 0: it isn't a text, or is UTF-16 without a byte order mark");
  bytes.erase(0, used);
  return text;
}

// Reads a file piece by piece, since it may be larger than the memory. Bytes that aren't used yet stay for the next
// round. Each round reads at least as much as is left over, so that a very long line doesn't take too many rounds.
void read_delimited_file(const std::string& path, DelimitedReader reader) try {
  const FileDescriptor file = open_file(path, O_RDONLY);
  const Encoding encoding = detect_encoding(file);
  constexpr size_t least_read = 1 << 16;       // in bytes
  uint64_t offset = mark_of(encoding).size();  // the mark at the beginning, by which the encoding was told, is no text
  std::string bytes;                           // bytes that were read and aren't used yet
  bool more = true;
  while (more) {
    const size_t kept = bytes.size();
    const size_t wanted = std::max(kept, least_read);
    bytes.resize(kept + wanted);
    const size_t count = read_at(file.get(), std::as_writable_bytes(std::span(bytes)).subspan(kept), offset);
    bytes.resize(kept + count);
    offset += count;
    more = count == wanted;  // fewer bytes come only at the end of the file
    // Programs of DOS end texts with this byte.
    if (!more && encoding == Encoding::ansi && bytes.ends_with('\x1A')) bytes.pop_back();
    if (!reader.feed(take_text(bytes, encoding, !more))) return;
  }
  reader.finish();
} catch (const std::system_error& error) {
  throw_file_problem(u"%s can't be read: %s", path, error.code().message());
}

// Reads <rows><row><NAME>text</NAME>...; the names of the outer two elements don't matter. Other elements are passed
// over, but it is a problem if no element fits.
class XmlRows final : public XmlContent {
 public:
  // `names` are the names of the columns, in the order in which records have their fields.
  XmlRows(std::span<const std::u16string> names, const RecordSink& sink) : sink_(sink), fields_(names.size()) {
    for (const std::u16string& name : names) names_.push_back(xml_name(name));
  }
  // `decoded`: the document is UTF-8, whatever it says of itself.
  void read(std::string_view document, bool decoded) {
    // Libraries are found by the names that applications use; this one is libkxxml.so.
    const auto parse = reinterpret_cast<ReadXml>(lasting_function(u"kxxml.dll", "kx_read_xml"));
    if (!parse) throw_file_problem(u"the library for XML is missing: %s", missing_library(u"libkxxml.so"));
    XmlProblem problem;
    if (!parse(document, decoded, *this, problem))
      throw_file_problem(u"line %d, column %d: %s", problem.line, problem.column, problem.text);
    if (has_others_ && !has_known_) throw_file_problem(u"no element has the name of a column");
    if (has_attributes_ && !has_text_)
      throw_file_problem(u"the values are attributes; only texts of elements are read");
  }

 private:
  bool begins(std::string_view name) override {
    ++depth_;
    if (depth_ != in_field) return true;
    const auto known = column(name);
    if (known == names_.end()) {
      has_others_ = true;
      field_ = nullptr;  // so that the element's text is passed over
      return true;
    }
    has_known_ = true;
    std::optional<std::u16string>& field = fields_[size_t(known - names_.begin())];
    if (field) throw_file_problem(u"row %lld has %s twice", row_, *known);
    field_ = &field.emplace();
    return true;
  }
  bool attribute(std::string_view name) override {
    if (depth_ == in_row && column(name) != names_.end())
      throw_file_problem(u"row %lld has %s as an attribute; only texts of elements are read", row_, to_utf16(name));
    if (depth_ >= in_row) has_attributes_ = true;
    return true;
  }
  bool text(std::string_view piece) override {
    if (depth_ >= in_field && field_) {  // texts of elements within the field's element belong to the field, too
      *field_ += to_utf16(piece);
      has_text_ = true;
    } else if (depth_ == in_row && piece.find_first_not_of(" \t\r\n") != piece.npos) {
      has_others_ = true;
    }
    return true;
  }
  bool ends() override {
    const bool row_ends = depth_ == in_row;
    --depth_;
    if (!row_ends) return true;
    const bool more = sink_(std::vector<Cell>(fields_.begin(), fields_.end()));
    std::ranges::fill(fields_, std::nullopt);
    ++row_;
    return more;
  }

  std::vector<std::u16string>::const_iterator column(std::string_view name) const {
    const std::u16string wanted = to_utf16(name);
    return std::ranges::find_if(names_, [&](Text known) { return same_name(known, wanted); });
  }

  const RecordSink& sink_;
  std::vector<std::u16string> names_;
  std::vector<std::optional<std::u16string>> fields_;
  std::u16string* field_ = nullptr;  // gets the texts that follow; null within an element that no column has
  int depth_ = 0;                    // how many elements are open: rows, row, NAME ...
  static constexpr int in_row = 2;
  static constexpr int in_field = 3;
  int64_t row_ = 1;              // the number of the present row, for messages
  bool has_known_ = false;       // the document has elements for columns
  bool has_others_ = false;      // it has elements or texts that belong to no column
  bool has_text_ = false;        // a column got some text
  bool has_attributes_ = false;  // a row, or something in it, has attributes
};

DelimitedReader delimited_reader(FileType type, const RecordSink& sink) {
  if (type != FileType::text && type != FileType::csv) throw_file_problem(u"this type can't be imported");
  return {type == FileType::csv ? u',' : u'\t', sink};
}

}  // namespace

void read_table_file(const std::string& path, FileType type, std::span<const std::u16string> names,
                     const RecordSink& sink) {
  const bool is_dbase = type == FileType::dbase2 || type == FileType::dbase3;
  const bool is_read_whole = type == FileType::xml || is_dbase;  // delimited text is read piece by piece
  if (!is_read_whole) return read_delimited_file(path, delimited_reader(type, sink));
  const std::optional<std::string> bytes = read_whole_file(path);
  if (!bytes) throw_file_problem(u"%s can't be read", path);
  if (type == FileType::xml) XmlRows(names, sink).read(*bytes, /*decoded=*/false);
  else read_dbase(*bytes, sink);
}

void read_table_text(Text text, FileType type, std::span<const std::u16string> names, const RecordSink& sink) {
  if (type == FileType::xml) return XmlRows(names, sink).read(to_utf8(text), /*decoded=*/true);
  DelimitedReader reader = delimited_reader(type, sink);
  if (reader.feed(text)) reader.finish();
}

}  // namespace kx::ravelin

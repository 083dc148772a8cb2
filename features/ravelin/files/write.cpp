// Writes tables as delimited text, XML and HTML.
#include <fcntl.h>

#include <algorithm>
#include <filesystem>
#include <system_error>

#include "features/ravelin/files/tables.h"
#include "platform/file/safe_update.h"
#include "platform/text/code_page.h"
#include "runtime/sysfuncs/files/script_file.h"

namespace kx::ravelin {
namespace {

// Writes a new file beside the old file, with the same permissions, and then replaces the old file by it. The old file
// is locked meanwhile, so that no script can work with it.
void replace_file(const std::string& path, const std::function<void(const ByteSink&)>& write) try {
  std::error_code ignored;
  const bool exists = std::filesystem::exists(path, ignored);
  if (exists && !std::filesystem::is_regular_file(path, ignored)) throw_file_problem(u"%s isn't a regular file", path);
  replace_or_make(path, [&](FileReplacement& draft) {
    uint64_t size = 0;
    write([&](std::string_view bytes) {
      write_at(draft.fd(), std::as_bytes(std::span(bytes)), size);
      size += bytes.size();
    });
  });
} catch (const std::system_error& error) {
  throw_file_problem(u"%s can't be written: %s", path, error.code().message());
}

class TextOutput {
 public:
  // The file begins with a byte order mark, if the encoding has one.
  TextOutput(const ByteSink& sink, Encoding encoding) : sink_(sink), encoding_(encoding) { sink(mark_of(encoding)); }
  void row_ends() {
    constexpr size_t enough = 30'000;  // characters for one piece
    if (text.size() > enough) flush();
  }
  void flush() {
    const std::optional<std::string> bytes = encode(text, encoding_);
    if (!bytes) throw_file_problem(u"a text has characters that the code page lacks");
    sink_(*bytes);
    text.clear();
  }
  std::u16string text;  // the text that waits to be written; the functions below append to it

 private:
  const ByteSink& sink_;
  const Encoding encoding_;
};

// ---- Delimited text

// Whether the field must be quoted, since a reader would otherwise not find the same text in it. For nearly all fields,
// the loop already shows that no quotes are needed. It has no branches, so that the compiler can compare many
// characters at once.
bool needs_quotes(Text field, const Delimiters& with) {
  // The first character of a part. For an empty part it is a line break, which is searched for anyway.
  const auto first = [](Text part) { return part.empty() ? u'\n' : part[0]; };
  const char16_t separator = first(with.separator);
  const char16_t quote = first(with.quote);
  const char16_t end = first(with.line_end);
  bool suspect = false;
  for (const char16_t c : field) suspect |= (c == separator) | (c == quote) | (c == end) | (c == u'\r') | (c == u'\n');
  if (!suspect) return false;

  for (const Text part : {with.separator, with.quote, with.line_end, Text(u"\r"), Text(u"\n")})
    if (!part.empty() && field.find(part) != Text::npos) return true;
  return false;
}

// Quotes within the value are doubled.
void append_field(std::u16string& text, const Value& value, uint16_t type, const Delimiters& with) {
  const size_t start = text.size();
  append_plain(text, value, type);
  if (with.quote.empty()) return;
  const bool looks_like_null = text.size() == start && !is_null(value) && with.null_apart;
  if (!looks_like_null && !needs_quotes(Text(text).substr(start), with)) return;
  const std::u16string field = text.substr(start);
  text.resize(start);
  text += with.quote;
  size_t copied = 0;
  for (size_t at = field.find(with.quote); at != Text::npos; at = field.find(with.quote, copied)) {
    text.append(field, copied, at - copied).append(with.quote).append(with.quote);
    copied = at + with.quote.size();
  }
  text.append(field, copied).append(with.quote);
}

void write_delimited(TextOutput& out, Table& table, const Delimiters& with, bool headings) {
  for (int32_t row = headings ? -1 : 0; row < table.rows; ++row) {  // row -1 has the headings
    for (size_t column = 0; const Table::Heading& heading : table.headings) {
      if (column) out.text += with.separator;
      const Value value = row < 0 ? Text(heading.name) : table.at(row, column);
      append_field(out.text, value, heading.type.type, with);
      ++column;
    }
    out.text += with.line_end;
    out.row_ends();
  }
}

// ---- Markup

std::u16string encoding_name(Encoding encoding) {
  if (encoding == Encoding::ansi) return to_utf16(ansi_code_page_label());
  return encoding == Encoding::utf8 ? u"UTF-8" : u"UTF-16";
}

// <rows><row><NAME>text</NAME>...; a null has no element.
void write_xml(TextOutput& out, Table& table, Encoding encoding) {
  const auto impossible = [](char16_t c) {
    const bool is_space = c == u'\t' || c == u'\n' || c == u'\r';
    return (c < u' ' && !is_space) || c >= 0xFFFE;
  };
  std::vector<std::u16string> names;
  for (const Table::Heading& heading : table.headings) names.push_back(xml_name(heading.name));
  out.text += format_text(u"<?xml version=\"1.0\" encoding=\"%s\"?>\r\n<rows>\r\n", encoding_name(encoding));
  for (int32_t row = 0; row < table.rows; ++row) {
    out.text += u"<row>";
    for (size_t column = 0; column < names.size(); ++column) {
      const Value value = table.at(row, column);
      if (is_null(value)) continue;
      const std::u16string text = plain_text(value, table.headings[column].type.type);
      if (std::ranges::any_of(text, impossible))
        throw_file_problem(u"row %d: %s has a character that XML can't hold", row + 1, names[column]);
      append_escaped(out.text.append(u"<").append(names[column]).append(u">"), text);
      out.text.append(u"</").append(names[column]).append(u">");
    }
    out.text += u"</row>\r\n";
    out.row_ends();
  }
  out.text += u"</rows>\r\n";
}

void append_lines(std::u16string& markup, Text text) {
  for (;;) {
    const size_t end = text.find_first_of(u"\r\n");
    append_escaped(markup, text.substr(0, end));
    if (end == Text::npos) return;
    markup += u"<br>";
    text.remove_prefix(end + (text.substr(end).starts_with(u"\r\n") ? 2 : 1));
  }
}

void write_html(TextOutput& out, Table& table, bool headings, Encoding encoding, Text title) {
  out.text += format_text(u"<!DOCTYPE html>\r\n<html%s>\r\n<head><meta charset=\"%s\"><title>",
                          table.right_to_left ? u" dir=\"rtl\"" : u"", encoding_name(encoding));
  append_escaped(out.text, title);
  out.text += u"</title></head>\r\n<body>\r\n<table>\r\n";
  constexpr Text on_the_right = u" style=\"text-align:right\"";  // in each cell, so that it stays when cells are copied
  for (int32_t row = headings ? -1 : 0; row < table.rows; ++row) {  // row -1 has the headings
    out.text += u"<tr>";
    for (size_t column = 0; const Table::Heading& heading : table.headings) {
      out.text += row < 0 ? u"<th" : u"<td";
      if (heading.shows_numbers) out.text += on_the_right;
      const bool is_number = heading.shows_numbers && row >= 0;
      if (is_number && table.right_to_left) out.text += u" dir=\"ltr\"";  // else its minus would come after it
      out.text += u'>';
      append_lines(out.text, row < 0 ? heading.name : plain_text(table.at(row, column), heading.type.type));
      out.text += row < 0 ? u"</th>" : u"</td>";
      ++column;
    }
    out.text += u"</tr>\r\n";
    out.row_ends();
  }
  out.text += u"</table>\r\n</body>\r\n</html>\r\n";
}

}  // namespace

void append_escaped(std::u16string& markup, Text text) {
  constexpr Text signs = u"&<>\"'\r";
  constexpr Text entities[] = {u"&amp;", u"&lt;", u"&gt;", u"&quot;", u"&#39;", u"&#13;"};
  for (const char16_t c : text) {
    const size_t sign = signs.find(c);
    if (sign == Text::npos) markup += c;
    else markup += entities[sign];
  }
}

// Names of columns may have signs that belong to no alphabet. XML doesn't allow these in the name of an element.
std::u16string xml_name(Text name) {
  const auto is_sign = [](char16_t c) {
    if (c == 0xD7 || c == 0xF7) return true;    // the signs for multiplying and dividing
    if (c >= 0x300 && c <= 0x37E) return true;  // accents without a letter, and a few signs
    return (c >= 0x2000 && c <= 0x3000) || c >= 0xD800;
  };
  std::u16string plain(name);
  std::ranges::replace_if(plain, is_sign, u'_');
  return plain;
}

void save_delimited(const std::string& path, Table& table, const Delimiters& with, bool headings, Encoding encoding) {
  replace_file(path, [&](const ByteSink& sink) {
    TextOutput out(sink, encoding);
    write_delimited(out, table, with, headings);
    out.flush();
  });
}

// Other programs look for the code page in a file of the same name with the ending .cpg, if the table doesn't name it:
// dBASE has no number for UTF-8. One that is there already mustn't contradict the new table.
void save_dbase(const std::string& path, Table& table, bool version_2, Encoding encoding) {
  replace_file(path, [&](const ByteSink& sink) { write_dbase(sink, table, version_2, encoding); });
  const std::string beside = std::filesystem::path(path).replace_extension(".cpg").string();
  if (names_code_page(version_2, encoding) && !std::filesystem::exists(beside)) return;
  replace_file(beside, [&](const ByteSink& sink) { sink(to_utf8(encoding_name(encoding))); });
}

void save_table(const std::string& path, Table& table, FileType type, bool headings, Encoding encoding) {
  if (type == FileType::text) return save_delimited(path, table, {.separator = u"\t"}, headings, encoding);
  if (type == FileType::csv) return save_delimited(path, table, {.separator = u","}, headings, encoding);
  if (type == FileType::dbase2 || type == FileType::dbase3)
    return save_dbase(path, table, type == FileType::dbase2, encoding);
  if (type != FileType::xml && type != FileType::html) throw_file_problem(u"there is no file type %d", type);
  replace_file(path, [&](const ByteSink& sink) {
    TextOutput out(sink, encoding);
    if (type == FileType::xml) write_xml(out, table, encoding);
    else write_html(out, table, headings, encoding, to_utf16(std::filesystem::path(path).stem().string()));
    out.flush();
  });
}

}  // namespace kx::ravelin

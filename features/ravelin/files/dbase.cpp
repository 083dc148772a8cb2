// The files of dBASE II and III: a head, a description of each field, and records of one length. That is so little that
// a library would only add a dependency.
#include <algorithm>
#include <charconv>
#include <cmath>

#include "features/ravelin/files/tables.h"
#include "platform/text/code_page.h"
#include "platform/text/code_pages.h"

namespace kx::ravelin {
namespace {

// The head of a file begins with a byte that names the version. These numbers follow, each with its place and its
// length in bytes:
//   II   1 (2) records, 3 (3) month, day and year, 6 (2) length of a record
//   III  1 (3) year, month and day, 4 (4) records, 8 (2) length of the head with all descriptors, 10 (2) length of a
//        record, 29 (1) code page
// Then comes a descriptor for each field. How the versions differ besides, in bytes:
struct Layout {
  size_t head;
  size_t descriptor;  // of a field
  size_t width_at;    // where the descriptor has the field's width
  size_t places_at;   // where the descriptor says how many digits stand after the point
  size_t most_fields;
  size_t longest_record;
  int64_t most_records;
};
constexpr Layout layout_2{.head = 8,
                          .descriptor = 16,
                          .width_at = 12,
                          .places_at = 15,
                          .most_fields = 32,
                          .longest_record = 1000,
                          .most_records = 65535};
constexpr Layout layout_3{.head = 32,
                          .descriptor = 32,
                          .width_at = 16,
                          .places_at = 17,
                          .most_fields = 255,
                          .longest_record = 65535,
                          .most_records = INT32_MAX};
constexpr size_t kind_at = 11;  // the place of the field's kind in the descriptors of both versions
// In version II the descriptors always have the same room, with the mark `fields_end` after the last one.
constexpr size_t whole_head_2 = layout_2.head + layout_2.most_fields * layout_2.descriptor + 1;
constexpr size_t name_length = 10;
constexpr char fields_end = '\r';  // stands in place of a further descriptor
constexpr char file_end = '\x1A';

struct DbaseField {
  std::string name;
  char kind = 'C';   // C text, N number, D date, L truth value, M memo
  size_t width = 1;  // in bytes
  size_t places = 0;
};

// Numbers begin with their lowest byte. `count` is how many bytes they have.
void put_number(std::string& bytes, size_t at, uint64_t number, size_t count) {
  for (size_t i = 0; i < count; ++i) bytes[at + i] = char(number >> 8 * i);
}

size_t get_number(std::string_view bytes, size_t at, size_t count) {
  size_t number = 0;
  for (size_t i = 0; i < count; ++i) number |= size_t(uint8_t(bytes[at + i])) << 8 * i;
  return number;
}

// The numbers by which dBASE III and its successors know code pages. A file that is written here gets the first number
// in the table for its page.
struct CodePage {
  uint8_t mark;
  int page;
  std::string_view label;  // the page's name, as in ansi_code_page_label()
};
// clang-format off
constexpr CodePage code_pages[] = {
    {0x01, 437, "IBM437"},        {0x02, 850, "IBM850"},        {0x03, 1252, "windows-1252"},
    {0x64, 852, "IBM852"},        {0x65, 866, "IBM866"},        {0x66, 865, "IBM865"},
    {0x67, 861, "IBM861"},        {0x6A, 737, "IBM737"},        {0x6B, 857, "IBM857"},
    {0x78, 950, "Big5"},          {0x79, 949, "EUC-KR"},        {0x79, 949, "KS_C_5601-1987"},
    {0x7A, 936, "GBK"},           {0x7A, 936, "GB2312"},        {0x7B, 932, "Shift_JIS"},
    {0x7C, 874, "TIS-620"},       {0x7C, 874, "windows-874"},   {0x7D, 1255, "windows-1255"},
    {0x7E, 1256, "windows-1256"}, {0xC8, 1250, "windows-1250"}, {0xC9, 1251, "windows-1251"},
    {0xCA, 1254, "windows-1254"}, {0xCB, 1253, "windows-1253"}, {0xCC, 1257, "windows-1257"},
    // Pages of single countries and languages. Their marks are only read, and never written.
    {0x08, 865, {}}, {0x09, 437, {}}, {0x0A, 850, {}}, {0x0B, 437, {}}, {0x0D, 437, {}}, {0x0E, 850, {}},
    {0x0F, 437, {}}, {0x10, 850, {}}, {0x11, 437, {}}, {0x12, 850, {}}, {0x13, 932, {}}, {0x14, 850, {}},
    {0x15, 437, {}}, {0x16, 850, {}}, {0x17, 865, {}}, {0x18, 437, {}}, {0x19, 437, {}}, {0x1A, 850, {}},
    {0x1B, 437, {}}, {0x1C, 863, {}}, {0x1D, 850, {}}, {0x1F, 852, {}}, {0x22, 852, {}}, {0x23, 852, {}},
    {0x24, 860, {}}, {0x25, 850, {}}, {0x26, 866, {}}, {0x37, 850, {}}, {0x40, 852, {}}, {0x4D, 936, {}},
    {0x4E, 949, {}}, {0x4F, 950, {}}, {0x50, 874, {}}, {0x57, 1252, {}}, {0x58, 1252, {}}, {0x59, 1252, {}}};
// clang-format on

// Both answer 0 when the table has none.
uint8_t mark_of_code_page(Encoding encoding) {
  if (encoding != Encoding::ansi) return 0;
  const auto* const found = std::ranges::find(code_pages, ansi_code_page_label(), &CodePage::label);
  return found == std::end(code_pages) ? 0 : found->mark;
}
int page_marked(uint8_t mark) {
  const auto* const found = std::ranges::find(code_pages, mark, &CodePage::mark);
  return found == std::end(code_pages) ? 0 : found->page;
}

// ---- Writing

// A name of ten plain letters at most. If an earlier field has the same name, the name gets a number.
std::string unique_name(Text wanted, std::span<const DbaseField> earlier) {
  std::string plain;
  for (const char16_t c : wanted.substr(0, name_length)) plain += c < 0x80 ? char(to_upper(c)) : '_';
  std::string name = plain;
  for (int number = 2; std::ranges::count(earlier, name, &DbaseField::name); ++number) {
    const std::string suffix = '_' + std::to_string(number);
    name = plain.substr(0, name_length - suffix.size()) + suffix;
  }
  return name;
}

// All values are looked at twice, since the fields' widths must be known before the first record.
class Writer {
 public:
  Writer(Table& table, bool version_2, Encoding encoding)
      : table_(table), version_2_(version_2), layout_(version_2 ? layout_2 : layout_3), encoding_(encoding) {}
  void write(const ByteSink&);

 private:
  std::string cell(int32_t row, size_t column, char kind);
  void measure(size_t column, DbaseField&);
  std::string head(size_t record_length) const;

  Table& table_;
  const bool version_2_;
  const Layout& layout_;
  const Encoding encoding_;
  std::vector<DbaseField> fields_;
};

// The text of a value, without padding. `kind` is the kind of its field.
std::string Writer::cell(int32_t row, size_t column, char kind) {
  const Value value = table_.at(row, column);
  const Table::Heading& heading = table_.headings[column];
  if (const auto* number = std::get_if<double>(&value)) {
    if (!std::isfinite(*number)) throw_file_problem(u"row %d: %s isn't a number", row + 1, heading.name);
    char digits[400];  // the largest double has 309 digits in front of the point, the smallest has some 330 after it
    char* const last = std::end(digits);
    const bool is_real = heading.type.type == type_real;  // a real has the digits of a float
    std::to_chars_result written;
    if (is_real) written = std::to_chars(digits, last, float(*number), std::chars_format::fixed);
    else written = std::to_chars(digits, last, *number, std::chars_format::fixed);
    return {digits, written.ptr};
  }
  std::optional<std::string> bytes = encode(plain_text(value, heading.type.type), encoding_);
  if (!bytes) throw_file_problem(u"row %d: %s has characters that the code page lacks", row + 1, heading.name);
  if (kind == 'D') std::erase(*bytes, '-');  // 20240229
  return std::move(*bytes);
}

// Fields are as wide as their widest value.
void Writer::measure(size_t column, DbaseField& field) {
  const Table::Heading& heading = table_.headings[column];
  const uint16_t type = heading.type.type;
  if (is_numeric(type)) field.kind = 'N';
  else if (type == type_date && !version_2_) field.kind = 'D';
  else field.kind = 'C';
  field.width = field.kind == 'D' ? 8 : 1;  // at least
  field.places = type == type_decimal ? size_t(std::max(heading.type.places, 0)) : 0;
  // At first, `width` counts only the digits in front of the point.
  for (int32_t row = 0; row < table_.rows; ++row) {
    const std::string text = cell(row, column, field.kind);
    const size_t point = field.kind == 'N' ? std::min(text.find('.'), text.size()) : text.size();
    const size_t places = text.size() - std::min(point + 1, text.size());
    field.width = std::max(field.width, point);
    field.places = std::max(field.places, places);
  }
  if (field.places) field.width += field.places + 1;
  if (field.width > 254) throw_file_problem(u"%s is too wide for a field of dBASE", heading.name);
}

std::string Writer::head(size_t record_length) const {
  const DateTime today = datetime_now();
  const size_t own_length = layout_.head + fields_.size() * layout_.descriptor + 1;
  std::string bytes(version_2_ ? whole_head_2 : own_length, '\0');
  const auto day = uint64_t(today.day);
  const auto month = uint64_t(today.month + 1);
  const auto year = uint64_t(today.year);  // since 1900
  bytes[0] = version_2_ ? 2 : 3;
  if (version_2_) {
    put_number(bytes, 1, uint64_t(table_.rows), 2);
    put_number(bytes, 3, month | day << 8 | year % 100 << 16, 3);
    put_number(bytes, 6, record_length, 2);
  } else {
    put_number(bytes, 1, year | month << 8 | day << 16, 3);
    put_number(bytes, 4, uint64_t(table_.rows), 4);
    put_number(bytes, 8, bytes.size(), 2);
    put_number(bytes, 10, record_length, 2);
    put_number(bytes, 29, mark_of_code_page(encoding_), 1);
  }
  size_t at = layout_.head;
  for (const DbaseField& field : fields_) {
    bytes.replace(at, field.name.size(), field.name);
    bytes[at + kind_at] = field.kind;
    bytes[at + layout_.width_at] = char(field.width);
    bytes[at + layout_.places_at] = char(field.places);
    at += layout_.descriptor;
  }
  bytes[at] = fields_end;
  return bytes;
}

void Writer::write(const ByteSink& sink) {
  if (encoding_ != Encoding::ansi && encoding_ != Encoding::utf8) throw_file_problem(u"dBASE can't hold UTF-16");
  if (table_.headings.empty() || table_.headings.size() > layout_.most_fields)
    throw_file_problem(u"this file has 1 to %d fields", layout_.most_fields);
  if (table_.rows > layout_.most_records) throw_file_problem(u"this file has at most %lld rows", layout_.most_records);
  size_t record_length = 1;  // the mark of a deleted record
  for (size_t column = 0; column < table_.headings.size(); ++column) {
    DbaseField field{unique_name(table_.headings[column].name, fields_)};
    measure(column, field);
    record_length += field.width;
    fields_.push_back(std::move(field));
  }
  if (record_length > layout_.longest_record)
    throw_file_problem(u"a row has more than %d bytes", layout_.longest_record);

  std::string bytes = head(record_length);
  for (int32_t row = 0; row < table_.rows; ++row) {
    bytes += ' ';  // not deleted
    for (size_t column = 0; column < fields_.size(); ++column) {
      const DbaseField& field = fields_[column];
      std::string text = cell(row, column, field.kind);
      if (field.places && !text.empty()) {
        if (text.find('.') == text.npos) text += '.';
        text.resize(text.find('.') + 1 + field.places, '0');
      }
      const std::string padding(field.width - text.size(), ' ');
      bytes += field.kind == 'N' ? padding + text : text + padding;
    }
    constexpr size_t enough = 60'000;  // how many bytes are handed on at once
    if (bytes.size() > enough) {
      sink(bytes);
      bytes.clear();
    }
  }
  bytes += file_end;
  sink(bytes);
}

// ---- Reading

[[noreturn]] void no_dbase() { throw_file_problem(u"this isn't a dBASE II or III file, or it is damaged"); }

// Some programs write UTF-8 whatever code page their files name. Text that is UTF-8 would make no sense in most other
// pages, so it is read as UTF-8. But in pages whose characters have two bytes, the same bytes can make sense, and are
// read as the page says. Page 0 is the user's page.
std::u16string decoded(std::string_view bytes, int page, size_t record) {
  const bool has_two_bytes = page == 932 || page == 936 || page == 949 || page == 950;
  if (!has_two_bytes && is_utf8(bytes)) return to_utf16(bytes);
  size_t used = bytes.size();
  std::u16string text = page ? from_code_page(bytes, page) : from_ansi(bytes, &used);
  if (used == bytes.size() && text.find(u'\uFFFD') == text.npos) return text;
  const std::string name = page ? std::to_string(page) : ansi_code_page();
  throw_file_problem(u"line %d: a text isn't in the code page %s", record + 1, name);
}

// The text of a field without its padding; empty for null.
std::u16string field_text(std::string_view bytes, char kind, int page, size_t record) {
  bytes = bytes.substr(0, bytes.find('\0'));
  bytes = bytes.substr(0, bytes.find_last_not_of(' ') + 1);
  if (kind != 'C') bytes.remove_prefix(std::min(bytes.find_first_not_of(' '), bytes.size()));
  if (bytes.empty()) return {};
  if (kind == 'D' && bytes == "00000000") return {};
  if (kind == 'L') {
    if (bytes == "?") return {};  // the field has no answer yet
    const bool is_true = std::string_view("TtYy").find(bytes[0]) != bytes.npos;
    return is_true ? u"1" : u"0";
  }
  std::u16string text = decoded(bytes, page, record);
  if (kind == 'D' && text.size() == 8) text.insert(6, u"-").insert(4, u"-");  // 2024-02-29
  return text;
}

}  // namespace

void write_dbase(const ByteSink& sink, Table& table, bool version_2, Encoding encoding) {
  Writer(table, version_2, encoding).write(sink);
}

bool names_code_page(bool version_2, Encoding encoding) { return !version_2 && mark_of_code_page(encoding); }

void read_dbase(std::string_view bytes, const RecordSink& sink) {
  if (bytes.size() < layout_3.head) no_dbase();
  const bool version_2 = bytes[0] == 2;
  const bool version_3 = (bytes[0] & 7) == 3;  // the other bits tell which other files belong to this one
  if (!version_2 && !version_3) no_dbase();
  const Layout& layout = version_2 ? layout_2 : layout_3;
  const size_t records = version_2 ? get_number(bytes, 1, 2) : get_number(bytes, 4, 4);
  const size_t head_length = version_2 ? whole_head_2 : get_number(bytes, 8, 2);
  const size_t record_length = get_number(bytes, version_2 ? 6 : 10, 2);
  if (head_length > bytes.size() || !record_length) no_dbase();
  if (records > (bytes.size() - head_length) / record_length) no_dbase();

  std::vector<DbaseField> fields;
  size_t used = 1;  // how many bytes of a record are used: the mark of a deleted record, then the fields
  for (size_t at = layout.head; at + layout.descriptor <= head_length; at += layout.descriptor) {
    if (bytes[at] == fields_end) break;
    DbaseField& field = fields.emplace_back();
    field.kind = bytes[at + kind_at];
    field.width = get_number(bytes, at + layout.width_at, 1);
    used += field.width;
  }
  if (fields.empty() || used > record_length) no_dbase();
  if (std::ranges::count(fields, 'M', &DbaseField::kind)) throw_file_problem(u"memo fields can't be imported");

  const int page = version_2 ? 0 : page_marked(uint8_t(bytes[29]));
  std::vector<std::u16string> texts(fields.size());
  std::vector<Cell> cells(fields.size());
  for (size_t record = 0; record < records; ++record) {
    const std::string_view line = bytes.substr(head_length + record * record_length, record_length);
    if (line[0] == '*') continue;  // deleted
    size_t at = 1;
    for (size_t i = 0; i < fields.size(); ++i) {
      texts[i] = field_text(line.substr(at, fields[i].width), fields[i].kind, page, record);
      cells[i] = texts[i].empty() ? Cell() : Cell(texts[i]);
      at += fields[i].width;
    }
    if (!sink(cells)) return;
  }
}

}  // namespace kx::ravelin

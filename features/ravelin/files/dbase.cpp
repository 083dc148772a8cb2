// The files of dBASE II and III: a head, a description of each field, and records of one length.
#include <algorithm>
#include <charconv>
#include <cmath>

#include "features/ravelin/files/tables.h"
#include "platform/text/code_page.h"
#include "platform/text/code_pages.h"

namespace kx::ravelin {
namespace {

struct Layout {
  size_t head, descriptor;  // bytes
  size_t width_at, places_at;
  size_t most_fields, longest_record;
  int64_t most_records;
};
constexpr Layout layout_2{8, 16, 12, 15, 32, 1000, 65535}, layout_3{32, 32, 16, 17, 255, 65535, INT32_MAX};
constexpr size_t whole_head_2 = 8 + 32 * 16 + 1, name_length = 10;
constexpr char fields_end = '\r', file_end = '\x1A';

struct DbaseField {
  std::string name;
  char kind = 'C';
  size_t width = 1, places = 0;
};

// The marks by which dBASE III and its successors know them.
struct CodePage {
  std::string_view label;
  int number;
  uint8_t mark;
};
constexpr CodePage code_pages[] = {
    {"IBM437", 437, 0x01},        {"IBM850", 850, 0x02},        {"windows-1252", 1252, 0x03},
    {"IBM852", 852, 0x64},        {"IBM866", 866, 0x65},        {"IBM865", 865, 0x66},
    {"IBM861", 861, 0x67},        {"IBM737", 737, 0x6A},        {"IBM857", 857, 0x6B},
    {"Big5", 950, 0x78},          {"EUC-KR", 949, 0x79},        {"KS_C_5601-1987", 949, 0x79},
    {"GBK", 936, 0x7A},           {"GB2312", 936, 0x7A},        {"Shift_JIS", 932, 0x7B},
    {"TIS-620", 874, 0x7C},       {"windows-874", 874, 0x7C},   {"windows-1255", 1255, 0x7D},
    {"windows-1256", 1256, 0x7E}, {"windows-1250", 1250, 0xC8}, {"windows-1251", 1251, 0xC9},
    {"windows-1254", 1254, 0xCA}, {"windows-1253", 1253, 0xCB}, {"windows-1257", 1257, 0xCC}};

void put_number(std::string& bytes, size_t at, uint64_t number, size_t count) {
  for (size_t i = 0; i < count; ++i) bytes[at + i] = char(number >> 8 * i);
}

size_t get_number(std::string_view bytes, size_t at, size_t count) {
  size_t number = 0;
  while (count--) number = number << 8 | uint8_t(bytes[at + count]);
  return number;
}

// ---- Writing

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

// Not yet padded.
std::string Writer::cell(int32_t row, size_t column, char kind) {
  const Value value = table_.at(row, column);
  const Table::Heading& heading = table_.headings[column];
  if (const auto* number = std::get_if<double>(&value)) {
    if (!std::isfinite(*number)) file_problem(u"row %d: %s is no number", row + 1, heading.name);
    char digits[400];
    char* const end = heading.type.type == type_real
                          ? std::to_chars(digits, std::end(digits), float(*number), std::chars_format::fixed).ptr
                          : std::to_chars(digits, std::end(digits), *number, std::chars_format::fixed).ptr;
    return {digits, end};
  }
  std::optional<std::string> bytes = encode(plain_text(value, heading.type.type), encoding_);
  if (!bytes) file_problem(u"row %d: %s has characters that the code page lacks", row + 1, heading.name);
  if (kind == 'D') std::erase(*bytes, '-');
  return std::move(*bytes);
}

// Fields are as wide as their widest value.
void Writer::measure(size_t column, DbaseField& field) {
  const Table::Heading& heading = table_.headings[column];
  const uint16_t type = heading.type.type;
  field.kind = is_numeric(type) ? 'N' : type == type_date && !version_2_ ? 'D' : 'C';
  field.width = field.kind == 'D' ? 8 : 1;
  field.places = type == type_decimal ? size_t(std::max(heading.type.places, 0)) : 0;
  for (int32_t row = 0; row < table_.rows; ++row) {
    const std::string text = cell(row, column, field.kind);
    const size_t point = field.kind == 'N' ? std::min(text.find('.'), text.size()) : text.size();
    field.width = std::max(field.width, point);
    field.places = std::max(field.places, text.size() - std::min(point + 1, text.size()));
  }
  if (field.places) field.width += field.places + 1;
  if (field.width > 254) file_problem(u"%s is too wide for a field of dBASE", heading.name);
}

// 0 when files have no mark for it.
uint8_t mark_of_code_page(Encoding encoding) {
  if (encoding != Encoding::ansi) return 0;
  const std::string label = ansi_code_page_label();
  const auto found = std::ranges::find(code_pages, label, &CodePage::label);
  return found == std::end(code_pages) ? 0 : found->mark;
}

std::string Writer::head(size_t record_length) const {
  const DateTime today = datetime_now();
  std::string bytes(version_2_ ? whole_head_2 : layout_.head + fields_.size() * layout_.descriptor + 1, '\0');
  const auto day = uint64_t(today.day), month = uint64_t(today.month + 1), year = uint64_t(today.year);
  bytes[0] = version_2_ ? 2 : 3;
  if (version_2_) {
    put_number(bytes, 1, uint64_t(table_.rows), 2);
    put_number(bytes, 3, month | day << 8 | year % 100 << 16, 3);
    put_number(bytes, 6, record_length, 2);
  } else {
    put_number(bytes, 1, year | month << 8 | day << 16, 3);
    put_number(bytes, 4, uint64_t(table_.rows), 4);
    put_number(bytes, 8, bytes.size() | record_length << 16, 4);
    put_number(bytes, 29, mark_of_code_page(encoding_), 1);
  }
  size_t at = layout_.head;
  for (const DbaseField& field : fields_) {
    bytes.replace(at, field.name.size(), field.name);
    bytes[at + 11] = field.kind;
    bytes[at + layout_.width_at] = char(field.width);
    bytes[at + layout_.places_at] = char(field.places);
    at += layout_.descriptor;
  }
  bytes[at] = fields_end;
  return bytes;
}

void Writer::write(const ByteSink& sink) {
  if (encoding_ != Encoding::ansi && encoding_ != Encoding::utf8) file_problem(u"dBASE can't hold UTF-16");
  if (table_.headings.empty() || table_.headings.size() > layout_.most_fields)
    file_problem(u"this file has 1 to %d fields", layout_.most_fields);
  if (table_.rows > layout_.most_records) file_problem(u"this file has at most %lld rows", layout_.most_records);
  size_t record_length = 1;
  for (size_t column = 0; column < table_.headings.size(); ++column) {
    DbaseField field{unique_name(table_.headings[column].name, fields_)};
    measure(column, field);
    record_length += fields_.emplace_back(field).width;
  }
  if (record_length > layout_.longest_record) file_problem(u"a row has more than %d bytes", layout_.longest_record);
  std::string bytes = head(record_length);
  for (int32_t row = 0; row < table_.rows; ++row) {
    bytes += ' ';
    for (size_t column = 0; const DbaseField& field : fields_) {
      std::string text = cell(row, column++, field.kind);
      if (field.places && !text.empty()) {
        if (text.find('.') == text.npos) text += '.';
        text.resize(text.find('.') + 1 + field.places, '0');
      }
      text.insert(field.kind == 'N' ? 0 : text.size(), field.width - text.size(), ' ');
      bytes += text;
    }
    if (bytes.size() > 60'000) {
      sink(bytes);
      bytes.clear();
    }
  }
  sink(bytes += file_end);
}

// ---- Reading

[[noreturn]] void no_dbase() { file_problem(u"this is no file of dBASE II or III, or a damaged one"); }

// By the code page that the file names, if it names one.
std::u16string field_text(std::string_view bytes, char kind, int page, size_t record) {
  bytes = bytes.substr(0, bytes.find('\0'));
  bytes = bytes.substr(0, bytes.find_last_not_of(' ') + 1);
  if (kind != 'C') bytes.remove_prefix(std::min(bytes.find_first_not_of(' '), bytes.size()));
  if (bytes.empty() || (kind == 'L' && bytes == "?") || (kind == 'D' && bytes == "00000000")) return {};
  if (kind == 'L') return std::string_view("TtYy").find(bytes[0]) == bytes.npos ? u"0" : u"1";
  std::u16string text;
  size_t used = bytes.size();
  if (page && kind == 'C') {
    text = from_code_page(bytes, page);
    if (text.find(u'\uFFFD') != text.npos) used = 0;
  } else {
    text = is_utf8(bytes) ? to_utf16(bytes) : from_ansi(bytes, &used);
  }
  if (used != bytes.size())
    file_problem(u"line %d: a text isn't in the code page %s", record + 1,
                 page ? std::to_string(page) : ansi_code_page());
  if (kind == 'D' && text.size() == 8) text.insert(6, u"-").insert(4, u"-");
  return text;
}

}  // namespace

void write_dbase(const ByteSink& sink, Table& table, bool version_2, Encoding encoding) {
  Writer(table, version_2, encoding).write(sink);
}

void read_dbase(std::string_view bytes, const RecordSink& sink) {
  if (bytes.size() < layout_3.head || (bytes[0] != 2 && (bytes[0] & 7) != 3)) no_dbase();
  const bool version_2 = bytes[0] == 2;
  const Layout& layout = version_2 ? layout_2 : layout_3;
  const size_t records = version_2 ? get_number(bytes, 1, 2) : get_number(bytes, 4, 4);
  const size_t head = version_2 ? whole_head_2 : get_number(bytes, 8, 2),
               length = get_number(bytes, version_2 ? 6 : 10, 2);
  if (head > bytes.size() || !length || records > (bytes.size() - head) / length) no_dbase();
  std::vector<DbaseField> fields;
  size_t used = 1;
  for (size_t at = layout.head; at + layout.descriptor <= head && bytes[at] != fields_end; at += layout.descriptor)
    used += fields.emplace_back(DbaseField{{}, bytes[at + 11], get_number(bytes, at + layout.width_at, 1)}).width;
  if (fields.empty() || used > length) no_dbase();
  if (std::ranges::count(fields, 'M', &DbaseField::kind)) file_problem(u"memo fields can't be imported");

  const auto* const page = std::ranges::find(code_pages, version_2 ? 0 : uint8_t(bytes[29]), &CodePage::mark);
  const int page_number = page == std::end(code_pages) ? 0 : page->number;
  std::vector<std::u16string> texts(fields.size());
  std::vector<Cell> cells(fields.size());
  for (size_t record = 0; record < records; ++record) {
    const std::string_view line = bytes.substr(head + record * length, length);
    if (line[0] == '*') continue;  // deleted
    for (size_t i = 0, at = 1; i < fields.size(); ++i) {
      texts[i] = field_text(line.substr(at, fields[i].width), fields[i].kind, page_number, record);
      cells[i] = texts[i].empty() ? Cell() : Cell(texts[i]);
      at += fields[i].width;
    }
    if (!sink(cells)) return;
  }
}

}  // namespace kx::ravelin
